// Resources come into a book, change, leave it and go; and scripts lose their text.

#include "base/display/resourcerequests.h"
#include "base/model/loaded.h"
#include "base/store/objectvalues.h"
#include "base/tables/storemessage.h"
#include "pcode/routinecalls.h"
#include "runtime/books/clips.h"
#include "runtime/books/mediapaths.h"
#include "runtime/exchange/importgraphic.h"
#include "runtime/language/inner/references.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// Counted in bytes without the closing zero: a bitmap name of 32 is accepted and one of 33
// refused. importResource applies it to bitmaps only.
constexpr int longestName = 32;

Result<std::string> nameOf(const RESREF& resource)
{
    // The size is passed along as the limit for the write, and the text is copied out before the
    // buffer goes out of scope.
    char name[bookPathSize] = "";
    TRY(ask(ResMgrGetName, name, uint32_t{sizeof name}, resource.type, resource.id, resource.book));
    return std::string(name);
}

// Can refuse clips only; a resource of another type passes without a look. Removal and replacement
// ask this first, so neither touches a clip that is open.
Status requireClosed(const RESREF& resource)
{
    return resource.type == ResourceType::Clip && isClipOpen(resource) ? Status::MediaAlreadyOpen : Status::Ok;
}

// A script can read the text of another, and "import" reads no text in secure mode either.
bool mayImport(ResourceType type) { return type != ResourceType::SharedScript || !refusedInSecureMode(); }

// Nothing: the file is none for the importer of pictures.
std::optional<Status> importPicture(RESREF& resource, const char* file, const char* name, ImportAs as)
{
    return resource.type == ResourceType::Bitmap ? ImportGraphicFile(&resource, file, name, as) : std::nullopt;
}

// The reference is taken by value because the import gets its address and may fill it in. The clip
// that is registered at the end is this local one, not the caller's.
Status import(RESREF resource, const char* name, const char* file)
{
    if (!file)
        return Status::BadPath;
    if (!mayImport(resource.type))
        return Status::Failed;
    // Whatever status the picture importer gives ends the import, a failure too. Just the empty
    // answer, for a file it doesn't take or a resource that is no bitmap, goes on to the general
    // import below.
    if (const std::optional<Status> imported = importPicture(resource, file, name, ImportAs::New))
        return *imported;
    const ResourceDataSource source{.path = file, .packet = &environment};
    TRY(ask(ResMgrImport, &resource, resource.book, resource.type, name, ResourceSource::BlockOrFile, toArg(&source)));
    return resource.type == ResourceType::Clip ? registerNewClip(&resource, name).status() : Status::Ok;
}

void importResource(const char* name, const char* file, uint16_t type)
{
    const RESREF resource{.type = ResourceType(type), .book = bookNumberOf(environment.currentBook)};
    // A null name is allowed and has no length to test. A name that is too long is refused before
    // the file is looked at.
    if (resource.type == ResourceType::Bitmap && name && std::strlen(name) > longestName)
        raiseError(SeverityNumber, ScriptError::ResourceNameTooLong, longestName);
    else
        succeeded(import(resource, name, file));
}

void removeResource(VALUE value)
{
    const RESREF resource = resourceOfValue(&environment, value);
    // An open clip raises its error here, and the deletion is then not tried.
    if (succeeded(requireClosed(resource)))
        succeeded(ask(ResMgrDelete, &resource).status());
}

void copyResource(VALUE book, VALUE value)
{
    const RESREF resource = resourceOfValue(&environment, value);
    succeeded(ask(ResMgrCopy, bookNumberOf(book), &resource).status());
}

void exportResource(uint16_t mode, std::string_view file, VALUE value)
{
    const RESREF resource = resourceOfValue(&environment, value);
    // A view need not end in a zero, and the request holds a bare pointer. This copy supplies the
    // zero and must live until the export is done.
    const std::string path(file);
    const ResourceExport to{.path = path.c_str(), .interlaced = state.gifInterlaced, .ownColors = mode != 0};
    // The name is fetched first because the export needs it. If that fails, its error is the one
    // raised and no export starts.
    if (const Result<std::string> name = nameOf(resource); succeeded(name.status()))
        succeeded(ask(ResMgrExport, &resource, name->c_str(), &to).status());
}

void exportResourceShort(std::string_view file, VALUE value) { exportResource(0, file, value); }

// An open clip is reported before a missing file name, and both before the secure mode test. As in
// import, the picture importer has the first try and the general replacement follows if it
// declines.
Status replace(RESREF resource, const char* file)
{
    TRY(requireClosed(resource));
    if (!file)
        return Status::BadPath;
    if (!mayImport(resource.type))
        return Status::Failed;
    if (const std::optional<Status> imported = importPicture(resource, file, nullptr, ImportAs::Replacement))
        return *imported;
    const ResourceDataSource source{.path = file, .packet = &environment};
    return ResMgrReplace(&resource, &source).status();
}

void replaceResource(const char* file, VALUE value) { succeeded(replace(resourceOfValue(&environment, value), file)); }

// Takes an object or a shared script; a resource of another type raises an error. The result tells
// whether the text was dropped, and for an object without an answer from the store it is false
// with no error raised here.
bool removeScriptText(VALUE object)
{
    if (kindOf(object) != KindResource)
        return storeSend(object, StoreMessage::DropScriptSource).has_value();
    const RESREF script = resourceOfValue(&environment, object);
    if (script.type == ResourceType::SharedScript)
        return succeeded(dropScriptSource(&script).status());
    raiseError(SeverityValue, ScriptError::NotAScriptResource, object);
    return false;
}

// A list is worked through item by item with the function that also serves a single value.
void removeScript(VALUE objects)
{
    if (kindOf(objects) == KindStack)
        ForEachListItem(objects, removeScriptText);
    else
        removeScriptText(objects);
}

}

// Gives 0 for a value without a book entry. The requests here and in the neighbouring files name a
// book by this number, not by its reference.
uint16_t bookNumberOf(VALUE book)
{
    const BookEntry* const entry = bookEntryOf(storeReference(book));
    return entry ? entry->number : 0;
}

BUILTIN(ImportResource, importResource)
BUILTIN(RemoveResource, removeResource)
BUILTIN(CopyResource, copyResource)
BUILTIN(ExportResource, exportResource)
BUILTIN(ExportResourceShort, exportResourceShort)
BUILTIN(ReplaceResource, replaceResource)
BUILTIN(RemoveScript, removeScript)

}
