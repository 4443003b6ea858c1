// The resources of a book counted, listed and chosen among, and their pictures as handles for libraries.

#include "base/model/storedclip.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "platform/text.h"
#include "runtime/books/clips.h"
#include "runtime/language/inner/references.h"
#include "runtime/language/listings.h"
#include "runtime/language/subject.h"
#include "runtime/machine/storerequests.h"
#include "runtime/resourcedialogs/resourcedialogs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// None after a script error.
std::vector<RESREF> resourcesOf(VALUE book, ResourceType type)
{
    std::vector<RESREF> all;
    // ResourceListEnum fills the vector one resource at a time. If the enumeration fails halfway,
    // what it has gathered is thrown away, so callers never work on part of a list.
    if (!succeeded(ask(ResMgrEnum, type, bookNumberOf(book), ResourceListEnum, &all, false).status()))
        all.clear();
    return all;
}

// The count and the list for scripts both come through here, so they agree on leaving out hidden
// clips. ClipQueryForWindows calls resourcesOf directly and gets the hidden ones too.
std::vector<RESREF> resourcesForScripts(VALUE book, uint16_t type)
{
    std::vector<RESREF> resources = resourcesOf(book, ResourceType(type));
    std::erase_if(resources, isHiddenClip);
    return resources;
}

// Each is pushed in its turn, so the last one comes first.
VALUE pushed(std::vector<VALUE> values)
{
    // Values a, b, c go to listValue as c, b, a. The vector is a copy, so the caller's order stays
    // as it was.
    std::ranges::reverse(values);
    return listValue(values);
}

uint16_t resourceCount(VALUE book, uint16_t type) { return uint16_t(resourcesForScripts(book, type).size()); }

VALUE resourceList(VALUE book, uint16_t type)
{
    // Resources of the current book are named by ids alone, those of another book together with
    // their book. The argument goes through storeReference first, so that it compares with
    // currentBook as a reference.
    const uint16_t form = storeReference(book) == environment.currentBook ? NameByIds : NameWithBook;
    std::vector<VALUE> names;
    // The slot is added before its name is known, and OBJECTname writes straight into it. One name
    // that fails gives up the whole list.
    for (const RESREF& resource : resourcesForScripts(book, type))
        if (!OBJECTname(&environment, &names.emplace_back(), resourceValue(resource), form))
            return emptyValue;
    return pushed(names);
}

VALUE chooseResource(VALUE book, VALUE types)
{
    // The thread may have no active window; then the dialog gets the general owner instead of
    // none.
    const HWND active = GetActiveWindow();
    return ChooseResource(active ? active : GetDialogOwnerWindow(), storeReference(book), types);
}

// It is the script's to delete.
HANDLE gdiHandle(VALUE value)
{
    constexpr ResourceType drawable[] = {ResourceType::Bitmap, ResourceType::Palette, ResourceType::Cursor,
                                         ResourceType::Icon};
    // Two different mistakes get two errors: a value that is no resource is shown in the message,
    // while a resource of a type not listed above gives a status number.
    if (kindOf(value) != KindResource)
        return raiseError(SeverityValue, ScriptError::NotAResource, value), 0;
    const RESREF resource = resourceOfValue(&environment, value);
    if (!std::ranges::count(drawable, resource.type))
        return raiseError(SeverityNumber, Status::NotForThisResource), 0;
    const Result<HANDLE> handle = ask(ResMgrExtractGDI, resource.type, resource.id, resource.book);
    return succeeded(handle.status()) ? *handle : 0;
}

// Still callable by scripts, but it raises an error whatever the argument is.
uint16_t resourceHandle(VALUE) { return raiseError(SeverityNumber, Status::NoLongerSupported), 0; }

}

BUILTIN(ResourceCount, resourceCount)
BUILTIN(ResourceList, resourceList)
BUILTIN(ResourceChoose, chooseResource)
BUILTIN(GDIhandle, gdiHandle)
BUILTIN(GdiHandle32, gdiHandle)
BUILTIN(ResourceHandle, resourceHandle)
// The store keeps no figures about its caches.
BUILTIN_WITHOUT_ACTION(SystemMetrics)

ARG ClipQueryForWindows(const ClipQuery* query)
{
    const VALUE name = textValue(query->book);
    VALUE book;
    if (ObjectArgResolve(name, &book, false) == ResolvedObject::Failed)
        return toArg(name);
    if (!Subject(book).isBook())
        return raiseError(SeverityValue, ScriptError::NotABookOrBackground, book), 0;

    // Lists the sources of the clips with the wanted media type, in lower case. A clip that can't
    // be loaded is passed over without an error, and two clips with the same source make two
    // entries, so they count as 2.
    std::vector<VALUE> sources;
    for (const RESREF& resource : resourcesOf(book, query->type))
        if (const auto clip = StoredClip::load(resource); clip && clip->stored.mediaType == query->mediaType)
            sources.push_back(textValue(CharLower(clip->source)));
    if (query->kind == ClipQuery::Kind::Count)
        return std::ssize(sources);
    return query->kind == ClipQuery::Kind::List ? toArg(pushed(sources)) : 0;
}

// Called back by ResMgrEnum. The untyped list must be the vector that resourcesOf passed in, as
// the cast can't check it. The reference is copied, so the vector doesn't depend on the
// enumerator's memory.
int ResourceListEnum(const RESREF* resource, void* list, VALUE)
{
    static_cast<std::vector<RESREF>*>(list)->push_back(*resource);
    return 1;
}

}
