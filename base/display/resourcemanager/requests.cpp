// The one entry for requests: most go to the filter of the type, a few the manager answers from
// its tables.

#include "base/display/inner/resources.h"

#include "base/display/embeddedfonts.h"
#include "base/display/resourceproperties.h"
#include "base/display/resourcetransfer.h"
#include "base/model/loaded.h"
#include "base/model/scripthandlers.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

namespace base {
namespace {

using R = ResourceRequest;
using M = FilterMessage;

// Says how passOn fills the filter's call. With Arguments, the three arguments become data, first
// and second. With Resource, the bytes of the resource go along, data is 0, the first two
// arguments become first and second, and the third is dropped.
enum class With : bool { Arguments, Resource };

// One row for each request that a filter can answer. A request without a row ends in passOn as
// NotHandled.
struct Route {
    ResourceRequest request;
    FilterMessage message;
    With with;
};

// clang-format off
constexpr Route routes[] = {
    {R::Render,       M::Render,       With::Resource},
    {R::Preview,      M::Preview,      With::Resource},
    {R::Edit,         M::Edit,         With::Resource},
    {R::Ask,          M::Ask,          With::Resource},
    {R::Print,        M::Print,        With::Resource},
    {R::DropSource,   M::DropSource,   With::Resource},
    {R::RenderBlock,  M::RenderBlock,  With::Arguments},
    {R::Import,       M::Import,       With::Arguments},
    {R::Export,       M::Export,       With::Arguments},
    {R::OwnExport,    M::OwnExport,    With::Arguments},
    {R::OwnImport,    M::OwnImport,    With::Arguments},
    {R::FromStock,    M::FromStock,    With::Arguments},
    {R::Convert,      M::Convert,      With::Arguments},
    {R::MakeEmpty,    M::MakeEmpty,    With::Arguments},
    {R::FromMetafile, M::FromMetafile, With::Arguments},
    {R::ExpandRuns,   M::ExpandRuns,   With::Arguments},
    {R::FromDib,      M::FromDib,      With::Arguments},
    {R::Other,        M::Other,        With::Arguments},
};
// clang-format on

RESREF resourceOf(const RESMSG& request) { return {request.type, request.id, request.book}; }

Result<ARG> passOn(RESMSG& request, ARG first, ARG second, ARG third)
{
    const Route* const route = std::ranges::find(routes, request.request, &Route::request);
    if (route == std::end(routes)) {
        // No error status: the caller learns of it from the request's result.
        request.result = FilterError::NotHandled;
        return 0;
    }
    FILTERPARAM call{.type = request.type, .message = route->message, .source = request.source};
    // Declared out here because the lock or copy in it must last until the filter has returned.
    HeldData data;
    // Id 0 means that there is no resource yet, as when a new one is edited; the filter then gets
    // no bytes.
    if (route->with == With::Resource && request.id != 0) {
        TRY_SET(const Place place, placeOf(resourceOf(request)));
        TRY_SET(data, holdData(place));
        call.resource = data.bytes;
    }
    // Arguments (a, b, c) arrive as data 0, first a, second b with a resource, and as data a,
    // first b, second c without one.
    std::tie(call.data, call.first, call.second) =
        route->with == With::Resource ? std::tuple(ARG(0), first, second) : std::tuple(first, second, third);
    const Result<ARG> result = callFilter(call);
    // Set even when the call failed, so the caller gets the filter's own error beside the status.
    request.result = call.error;
    return result;
}

// What the filter makes takes the place of the resource, or becomes a new one.
Result<ARG> edit(RESMSG& request)
{
    const bool isScript = request.type == ResourceType::SharedScript;
    // For a script the filter gets the third argument in place of the second.
    TRY_SET(const ARG result, passOn(request, request.first, isScript ? request.third : request.second, 0));
    // An existing script with a third argument of 0 yields a result for the caller, not new data
    // for the book. dropScriptSource passes 1 there, so that its result does replace the script.
    const bool isText = isScript && request.third == 0 && request.id != 0;
    if (request.result != FilterError::None || !result || isText)
        return result;

    // Takes over the filter's block and frees it on each way out, after the book has its data.
    const GlobalBlock data{HGLOBAL(result)};
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, request.book));
    // A new resource answers its id, a replaced one answers 1.
    if (request.id == 0) {
        TRY_SET(const uint16_t id, addData(file, request.type, nullptr, data.bytes()));
        return id;
    }
    TRY(replaceData(resourceOf(request), data.handle()));
    return 1;
}

Result<ARG> editOutside(RESMSG& request)
{
    const Result<void> started = ResMgrLaunchEditor(&request);
    // The failure is reported twice, in the request's result and as the status.
    if (!started)
        request.result = FilterError::Failed;
    TRY(started);
    // 0 because nothing in the book has changed yet; the editor has only been started.
    return 0;
}

Result<ARG> duplicate(RESREF& resource)
{
    TRY_SET(Place place, placeOf(resource));
    TRY_SET(const GlobalBlock data, copyData(place));
    // From here the place names the duplicate. The caller's reference follows only after the data
    // was added, so a failure leaves it on the original.
    TRY_SET(place.id, addData(place.file, place.type, nullptr, data.bytes()));
    resource.id = place.id;
    tellViewers(place);
    return 1;
}

Status replaceByOther(const RESREF& resource, const RESREF& other)
{
    // Checked first, as the data of one type means nothing to the filter of another.
    if (other.type != resource.type)
        return Status::WrongResourceType;
    TRY_SET(const Place place, placeOf(other));
    // Copied for the target book, so that scripts which must not leave are refused and clips get a
    // fitting file name.
    TRY_SET(const GlobalBlock data, copyDataFor(resource.book, place));
    return replaceData(resource, data.handle());
}

Result<ARG> askScript(const RESMSG& request)
{
    // Here the request carries a stored id, unlike the other requests: 5 asks for the script with
    // id 4.
    TRY_SET(const Place place, placeOf({ResourceType::SharedScript, uint16_t(request.id - 1), request.book}));
    // Has to stay until the answer is made, since the compiled script is read from these bytes.
    TRY_SET(const HeldData data, holdData(place));
    TRY_SET(const SharedScriptData script, readSharedScriptData(data.bytes));
    switch (ScriptQuestion(request.first)) {
    case ScriptQuestion::HandlerNames:
        return toArg(CdbGetScriptHandlerList(pointerIn<ENVPACKET>(request.third), script.compiled,
                                             pointerIn<const HandlerSelection>(request.second)));
    case ScriptQuestion::Handler: {
        TRY_SET(const int found, findScriptHandler(pointerIn<MSGPACKET>(request.second), script.compiled));
        return found;
    }
    }
    // Reached for a question that is neither of the two.
    return Status::CacheNotReplaced;
}

Result<ARG> changeCount(const RESMSG& request)
{
    TRY_SET(const Place place, placeOf(resourceOf(request)));
    // The table knows the count, so the resource is neither locked nor shown to its filter.
    return sendToTable(place.file, place.type, StoreMessage::GetResourceChanges, place.id);
}

Result<ARG> done(Status status) { return status == Status::Ok ? Result<ARG>(1) : status; }

Result<ARG> asAnswer(Result<uint16_t> storedId) { return storedId ? Result<ARG>(*storedId) : storedId.status(); }

// Sends a request on its way: a few are answered from the tables, edits go through edit or to an
// outside program, and the rest reach the filter through passOn.
Result<ARG> serve(RESMSG& request)
{
    using enum ResourceType;
    // Holds a reference only for the duplicate and replace requests. For others the first argument
    // means something else, and this must not be followed.
    RESREF* const subject = pointerIn<RESREF>(request.first);
    switch (request.request) {
    case R::Edit:
        // These three types are edited by their own filters, all others by the program set up for
        // them.
        return request.type == Font || request.type == Clip || request.type == SharedScript ? edit(request)
                                                                                            : editOutside(request);
    case R::DropSource:
        // The filter answers with a script without source, which edit then stores in place of the
        // old one.
        return edit(request);
    case R::RenderBlock: {
        // The first argument points at an array of three, which passOn gets one by one.
        const ARG* const arguments = pointerIn<const ARG>(request.first);
        return passOn(request, arguments[0], arguments[1], arguments[2]);
    }
    case R::Duplicate:
        return duplicate(*subject);
    case R::Replace:
        return done(ResMgrReplace(subject, pointerIn<const ResourceDataSource>(request.second)).status());
    case R::ReplaceByOther:
        return done(replaceByOther(*subject, *pointerIn<const RESREF>(request.second)));
    case R::ReplaceByBlock:
        return done(replaceByBlock(*subject, HGLOBAL(request.second)));
    case R::FindByContent:
        return asAnswer(ResMgrFindByContent(request.book, pointerIn<const ResourceLikeness>(request.first)));
    case R::FindCopy: {
        // The request names the original and its first argument the target book. In FindByContent
        // the request's own book is the target.
        const RESREF original = resourceOf(request);
        return asAnswer(ResMgrFindCopy(uint16_t(request.first), &original));
    }
    case R::AskScript:
        return askScript(request);
    default:
        // The one question that isn't for the filter.
        if (request.request == R::Ask && request.first == toArg(ResourceQuestion::ChangeCount))
            return changeCount(request);
        return passOn(request, request.first, request.second, request.third);
    }
}

Result<int> exportData(HGLOBAL data, ResourceType type, const ResourceExport& file, ARG extra)
{
    // The reference carries only a type, because the bytes come with the request and need not be
    // in any book.
    TRY(sendRequest(requestAbout({.type = type}, R::Export, data, toArg(&file), extra)));
    return 1;
}

// 0 when the book has none.
Result<HANDLE> paletteOf(const Place& place)
{
    RESREF palette;
    TRY(getProperty(BookRecordOfFile(place.file), Property::Palette, &palette));
    // The caller owns the palette that is made here; null means that the book names none.
    return palette.id ? ask(ResMgrExtractGDI, palette.type, palette.id, palette.book) : HANDLE();
}

}

ARG ResMgrSendMessage(STATUS* status, RESMSG* request)
{
    return answer(status, [&]() -> Result<ARG> {
        // The caller must fill in the size. One that differs means another layout, so no other
        // field is touched.
        if (request->size != sizeof *request)
            return Status::BadArgument;
        // Cleared so that a result from an earlier use of the same request isn't taken for this
        // one's.
        request->result = FilterError::None;
        return serve(*request);
    });
}

int ResMgrExport(STATUS* status, const RESREF* resource, const char* name, const ResourceExport* file)
{
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const Place place, placeOf(*resource));
        TRY_SET(const GlobalBlock data, copyData(place));
        // A GIF without colors of its own takes the book's palette, which goes along as the extra
        // argument.
        if (place.type == ResourceType::Bitmap && file->isGif() && !file->ownColors) {
            TRY_SET(const HANDLE palette, paletteOf(place));
            // Deletes the palette on every way out, after the filter has used it.
            const AtExit deletePalette([&] { DeleteObject(palette); });
            return exportData(data.handle(), place.type, *file, palette);
        }
        // A resource without a name goes by its id, such as "12".
        const std::string named = name && *name ? name : std::to_string(place.id);
        return ask(ResMgrExportByHandle, data.handle(), place.type, named.c_str(), file);
    });
}

int ResMgrExportByHandle(STATUS* status, HGLOBAL data, ResourceType type, const char* name, const ResourceExport* file)
{
    // Only a clip passes its name to the filter; for other types the extra argument is 0.
    return answer(status, [&] { return exportData(data, type, *file, type == ResourceType::Clip ? toArg(name) : 0); });
}

int ResMgrInstall(STATUS* status, const RESREF* font, FontRequest request)
{
    answer(status, [&] { return EmbeddedFontRequestFor(font, request); });
    // The answer is 1 exactly when the status is 0.
    return *status == 0;
}

Result<void> dropScriptSource(const RESREF* script)
{
    return sendRequest(requestAbout(*script, R::DropSource, 0, 0, 1)).status();
}

Result<uint32_t> askResource(const RESREF* resource, ResourceQuestion question, std::span<char> buffer)
{
    // The filter gets the address of the span, not of its characters, so it also learns the size.
    // It may use it only during the call.
    TRY_SET(const ARG answer, sendRequest(requestAbout(*resource, R::Ask, toArg(question), toArg(&buffer))));
    return uint32_t(answer);
}

Result<SIZE> sizeOfPictureResource(const RESREF* resource)
{
    TRY_SET(const uint32_t size, askResource(resource, ResourceQuestion::Size, {}));
    // Both measures share one number, the width in the low half: 0x00640140 is 320 by 100.
    return SIZE{LOWORD(size), HIWORD(size)};
}

Result<uint16_t> changeCountOfResource(const RESREF* resource)
{
    TRY_SET(const uint32_t count, askResource(resource, ResourceQuestion::ChangeCount, {}));
    // Only the low 16 bits are kept, so compare counts for being different, not for being greater.
    return uint16_t(count);
}

Result<int> DIBExpandRLE(HGLOBAL* block)
{
    TRY_SET(const DibView dib, readDib(LockedGlobal(*block).bytes()));
    if (!dib.isRunLengthEncoded)
        return 0;
    TRY_SET(const ARG expanded, sendRequest(requestAbout({.type = ResourceType::Bitmap}, R::ExpandRuns, *block)));
    // The old block is freed only after the expansion succeeded; on an error the caller still has
    // it. Afterwards the caller's handle names the new block.
    GlobalFree(std::exchange(*block, HGLOBAL(expanded)));
    return 1;
}

Result<HGLOBAL> DIBSendToBitmapHandler(const DibView* dib, COLORREF chromaColor, int useChromaKey)
{
    // Goes along even when no key color is wanted, so the filter has to look at isUsed. It lives
    // only until the request returns.
    const CHROMAKEYINFO key{.isUsed = useChromaKey != 0, .color = chromaColor, .reserved = 0};
    TRY_SET(const ARG made,
            sendRequest(requestAbout({.type = ResourceType::Bitmap}, R::FromDib, toArg(dib), 0, toArg(&key))));
    return HGLOBAL(made);
}

}
