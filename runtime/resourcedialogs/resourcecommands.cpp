// Resources come into a book from files and other books, and leave it, at the user's word.

#include "runtime/resourcedialogs/inner/resourcechooser.h"

#include "base/display/resourcerequests.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/loaded.h"
#include "base/model/undo.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/books/books.h"
#include "runtime/books/clips.h"
#include "runtime/books/mediapaths.h"
#include "runtime/exchange/importgraphic.h"
#include "runtime/machine/routines.h"
#include "runtime/resourcedialogs/resourcedialogs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/help.h"

namespace runtime {
namespace {

// Carries out the import, duplication, replacement, export and removal of a resource, and reports
// each outcome as a Status. Import and replacement go through the same stages: a font has its own
// chooser, then the filter may offer a dialog of its own, and after that the user picks a file.
// That file may be a book, from which a resource is chosen in turn, or a picture or other data.
// Errors already shown to the user come back as Cancelled.
constexpr uint16_t importHelp = 6, resourceHelp = 1102;

// Nothing: the filter has no dialogs of its own for that.
std::optional<Result<ARG>> offerToFilter(HWND dialog, const RESREF& resource, ResourceRequest what)
{
    RESMSG request = requestAbout(resource, what);
    request.source = dialog;
    const Result<ARG> result = sendRequest(request);
    // A failure or a cancelled dialog of the filter is an answer too, and ends the command; just
    // NotForThisResource sends the caller on to the file dialog.
    return result.status() == Status::NotForThisResource ? std::nullopt : std::optional(result);
}

// Among those of the machine. Cancelled: there is no new one.
Result<GlobalBlock> chooseFont(HWND dialog, uint16_t book)
{
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, book));
    // Fetches one of the book's two font lists as a global block. The property's argument packs
    // the kind into the low word and the book into the high word.
    const auto fontList = [&](FontListKind kind) -> Result<GlobalBlock> {
        TRY_SET(const ARG list,
                getProperty(BookRecordOfFile(file), Property::FontList, MAKELONG(uint16_t(kind), book)));
        return GlobalBlock(HGLOBAL(list));
    };
    TRY_SET(const GlobalBlock used, fontList(FontListKind::Used));
    TRY_SET(const GlobalBlock embedded, fontList(FontListKind::Embedded));
    // The request carries bare handles, so both lists must stay alive until the filter has
    // answered.
    RESMSG request = requestAbout({.type = ResourceType::Font, .book = book}, ResourceRequest::OwnImport, used.handle(),
                                  embedded.handle());
    request.source = dialog;
    TRY_SET(const ARG data, sendRequest(request));
    return data ? Result(GlobalBlock(HGLOBAL(data))) : Status::Cancelled;
}

struct ChosenFile {
    std::string path;
    bool interlaced;
};

Result<ChosenFile> chooseFile(HWND dialog, ResourceType type, RuntimeText title)
{
    const HelpContextKept help;
    CxtHelpSetContext(importHelp, resourceHelp);
    const std::string caption = runtimeText(title);
    // The title also sets the direction: with the export title the dialog is for saving, with
    // those of import and replacement it is for opening.
    const bool saves = title == RuntimeText::ExportResourceTitle;
    ResourceFileChoice choice{dialog, type, caption.c_str(), saves, saves, state.gifInterlaced};
    TRY_SET(const int chosen, ask(ResMgrChooseFile, &choice));
    // A failed call has already left through TRY_SET; zero from one that worked means that the
    // user chose nothing.
    if (!chosen)
        return Status::Cancelled;
    return ChosenFile{choice.path, choice.interlaced};
}

// Whether a file is a book is found by asking for its book version, not from its extension; a call
// that fails means that it isn't one.
bool isBook(const std::string& path) { return bool(ask(ObjBookVersion, path.c_str())); }

// The other book is open while the resource that the user chooses there is used.
Status withResourceOfBook(HWND dialog, const std::string& path, ResourceType type, auto use)
{
    const OnBehalf whose(OnBehalf::OfUser, path);
    VALUE opened;
    // The reason is shown at once, so the caller gets Cancelled and not an error to report a
    // second time.
    if (!ZaCdbCreateBookRef(&opened, currentViewer().instance, path.c_str()))
        return complainOfScriptError(), Status::Cancelled;
    // Holds the other book until this function returns. That is why the work comes in as a
    // callable: the chosen reference names a resource by that book's number and is of use while
    // the book is open.
    const Reference book(opened);
    const std::optional<RESREF> chosen =
        runChooser(dialog, ChooserKind::OfOtherBook, {type, 0, bookEntryOf(*book)->number}, {type});
    // Id 0 is the entry "no resource"; there is nothing to copy from it, so it counts as
    // cancelling.
    return chosen && chosen->id != 0 ? use(*chosen) : Status::Cancelled;
}

// What is wrong with a picture or a script is told here.
Status afterComplaint(Status status)
{
    // Looks at the severity left in the environment, not at the status: when it is set, the
    // message is shown here and the status becomes Cancelled.
    return environment.severity ? (complainOfScriptError(), Status::Cancelled) : status;
}

// Nothing: the file is of a kind that the resource manager reads itself.
std::optional<Status> importPicture(RESREF& resource, const std::string& path, ImportAs as)
{
    if (resource.type != ResourceType::Bitmap)
        return std::nullopt;
    const auto imported = ImportGraphicFile(&resource, path.c_str(), nullptr, as);
    return imported ? std::optional(afterComplaint(*imported)) : std::nullopt;
}

Status importFile(RESREF& resource, const std::string& path)
{
    const WaitCursor wait;
    if (const std::optional<Status> imported = importPicture(resource, path, ImportAs::New))
        return *imported;
    // The environment goes along as the packet, and afterComplaint then reads the severity from
    // there.
    const ResourceDataSource source{.path = path.c_str(), .packet = &environment};
    // An import that failed leaves here, so that a clip is registered only once its data is in the
    // book.
    TRY(afterComplaint(
        ask(ResMgrImport, &resource, resource.book, resource.type, nullptr, ResourceSource::BlockOrFile, toArg(&source))
            .status()));
    return resource.type == ResourceType::Clip ? registerNewClip(&resource, nullptr).status() : Status::Ok;
}

}

Status ImportResource(HWND dialog, RESREF& resource)
{
    // The resource is to be a new one, whatever the caller had selected. When the user cancels the
    // choice of a font or a file, the id stays 0 and doesn't return to its former value.
    resource.id = 0;
    if (resource.type == ResourceType::Font) {
        TRY_SET(const GlobalBlock font, chooseFont(dialog, resource.book));
        const ResourceDataSource source{.block = font.handle()};
        return ask(ResMgrImport, &resource, resource.book, resource.type, nullptr, ResourceSource::BlockOrFile,
                   toArg(&source))
            .status();
    }
    if (const auto own = offerToFilter(dialog, resource, ResourceRequest::OwnImport))
        return own->status();
    TRY_SET(const ChosenFile choice, chooseFile(dialog, resource.type, RuntimeText::ImportResourceTitle));
    const std::string& path = choice.path;
    if (isBook(path)) {
        return withResourceOfBook(dialog, path, resource.type, [&](const RESREF& other) {
            // The id becomes that of the copy in this book, not the id that the resource has in
            // the other.
            TRY_SET(resource.id, ask(ResMgrCopy, resource.book, &other));
            return Status::Ok;
        });
    }
    return importFile(resource, path);
}

Status duplicateResource(HWND, RESREF& resource)
{
    return sendRequest(requestAbout(resource, ResourceRequest::Duplicate, toArg(&resource))).status();
}

Status ReplaceResource(HWND dialog, RESREF& resource)
{
    // Checked before any dialog appears, so that the user doesn't choose a file for a clip that
    // can't be replaced now.
    if (resource.type == ResourceType::Clip && isClipOpen(resource))
        return Status::MediaAlreadyOpen;
    if (resource.type == ResourceType::Font) {
        TRY_SET(const GlobalBlock font, chooseFont(dialog, resource.book));
        return ask(ResMgrReplaceData, &resource, font.handle()).status();
    }
    if (const auto own = offerToFilter(dialog, resource, ResourceRequest::OwnImport))
        return own->status();
    // Sends the replacement to the resource's filter. What the source points to depends on the
    // request: another RESREF for ReplaceByOther, a ResourceDataSource for Replace.
    const auto replace = [&](ResourceRequest how, const void* source) {
        return sendRequest(requestAbout(resource, how, toArg(&resource), toArg(source))).status();
    };
    TRY_SET(const ChosenFile choice, chooseFile(dialog, resource.type, RuntimeText::ReplaceResourceTitle));
    const std::string& path = choice.path;
    if (isBook(path))
        return withResourceOfBook(dialog, path, resource.type, [&](const RESREF& other) {
            return replace(ResourceRequest::ReplaceByOther, &other);
        });
    if (resource.type == ResourceType::Clip) {
        // Only a clip of the book can be tried out, and the old one must outlast a file that is no good.
        RESREF trial{resource.type, 0, resource.book};
        TRY(importFile(trial, path));
        // Set up after the import has succeeded, when there is a trial clip to delete. It then
        // goes on either outcome of the replacement, and after the filter has read from it.
        const AtExit remove([&] { (void)ask(ResMgrDelete, &trial); });
        return replace(ResourceRequest::ReplaceByOther, &trial);
    }
    const WaitCursor wait;
    // Pictures are imported straight over the existing resource; nothing here means that the file
    // goes to the filter as raw data instead.
    if (const std::optional<Status> imported = importPicture(resource, path, ImportAs::Replacement))
        return *imported;
    const ResourceDataSource source{.path = path.c_str(), .packet = &environment};
    return afterComplaint(replace(ResourceRequest::Replace, &source));
}

Status ExportResource(HWND dialog, RESREF& resource)
{
    // Comes first, so that in secure mode neither the filter's own export dialog nor the file
    // dialog opens.
    if (refusedInSecureMode())
        return complainOfScriptError(), Status::Cancelled;
    if (const auto own = offerToFilter(dialog, resource, ResourceRequest::OwnExport))
        return own->status();
    TRY_SET(const ChosenFile choice, chooseFile(dialog, resource.type, RuntimeText::ExportResourceTitle));
    // Borrows the characters of the chosen path, so the choice must outlast the export.
    const ResourceExport file{.path = choice.path.c_str(), .interlaced = choice.interlaced};
    return ask(ResMgrExport, &resource, nameOfResource(resource).c_str(), &file).status();
}

Status RemoveResource(HWND, RESREF& resource)
{
    // What could be undone may still use it.
    (void)ask(CdbSendUndo, currentViewer().instance, UndoCommand::Discard);
    // The undo information is gone by now even if the deletion fails, for the two calls don't
    // depend on each other.
    return ask(ResMgrDelete, &resource).status();
}

}
