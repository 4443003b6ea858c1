// Resources come into a book, get other data, and go. Whoever shows the book is told last,
// when all is in order again.

#include "base/display/inner/resources.h"

#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/resourceusers.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// A block that a filter has made, or one of the caller's.
struct SourceData {
    // Empty when the block is the caller's, so that dropping a SourceData doesn't free what it
    // doesn't own.
    GlobalBlock made;
    HGLOBAL block = 0;
};

Result<SourceData> madeByFilter(const FILTERPARAM& call)
{
    TRY_SET(GlobalBlock made, blockFromFilter(call));
    // The handle is read before the move, because afterwards made no longer holds the block.
    const HGLOBAL block = made.handle();
    return SourceData{std::move(made), block};
}

Result<SourceData> given(HGLOBAL block)
{
    if (!block)
        return Status::BadResource;
    return SourceData{{}, block};
}

// A path takes precedence: when there is one, the block in the source is ignored.
Result<SourceData> dataFrom(ResourceType type, const ResourceDataSource& source)
{
    if (!source.path)
        return given(source.block);
    // It is as if there were none: whether there is one is nothing for whoever may not read it.
    if (!bookTrust.mayBeRead(source.path))
        return Status::BadPath;
    return madeByFilter(
        {.type = type, .message = FilterMessage::Import, .data = toArg(source.path), .second = toArg(source.packet)});
}

Result<SourceData> dataFrom(ResourceType type, const ResourceConversion& source)
{
    // A finished picture is already in the form that is stored, so no filter is called and the
    // block remains the caller's.
    if (source.form == PictureForm::Finished)
        return given(source.source);
    return madeByFilter({.type = type,
                         .message = FilterMessage::Convert,
                         .data = toArg(source.source),
                         .first = toArg(source.form),
                         .second = toArg(source.palette)});
}

Result<SourceData> emptyData(ResourceType type)
{
    HGLOBAL block = 0;
    // The filter returns the new handle through this pointer; the block gets an owner once the
    // call has succeeded.
    FILTERPARAM call{.type = type, .message = FilterMessage::MakeEmpty, .data = toArg(&block)};
    TRY(callFilter(call));
    return SourceData{GlobalBlock(block), block};
}

// The kind decides how source is read: as a pointer to one of two structures, as a value for the
// filter, or not at all. OtherBook is dealt with in add and would be a bad value here.
Result<SourceData> dataFrom(ResourceType type, ResourceSource kind, ARG source)
{
    switch (kind) {
    case ResourceSource::BlockOrFile:
        return dataFrom(type, *pointerIn<const ResourceDataSource>(source));
    case ResourceSource::Stock:
        return madeByFilter({.type = type, .message = FilterMessage::FromStock, .data = source});
    case ResourceSource::Converted:
        return dataFrom(type, *pointerIn<const ResourceConversion>(source));
    case ResourceSource::Empty:
        return emptyData(type);
    default:
        return Status::BadValue;
    }
}

// Name and data are read from the original before the target's file is opened, so an unreadable
// original adds nothing.
Result<uint16_t> copyInto(uint16_t book, ResourceType type, const RESREF& source)
{
    if (source.book == book)
        return Status::ResourceInSameBook;
    if (source.type != type)
        return Status::BadResource;
    TRY_SET(const Place original, placeOf(source));
    TRY_SET(const std::string name, nameOf(original));
    TRY_SET(const GlobalBlock data, copyDataFor(book, original));
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, book));
    return addData(file, type, name.c_str(), data.bytes());
}

Result<RESREF> add(uint16_t book, ResourceType type, const char* name, ResourceSource kind, ARG source)
{
    if (kind == ResourceSource::OtherBook) {
        TRY_SET(const uint16_t id, copyInto(book, type, *pointerIn<const RESREF>(source)));
        return RESREF{type, id, book};
    }
    TRY_SET(SourceData data, dataFrom(type, kind, source));
    // Such a clip isn't stored in the book. The result has id 0 and carries the block itself, so
    // made must let go of it or the caller would get a freed handle.
    if (type == ResourceType::Clip && kind == ResourceSource::BlockOrFile) {
        data.made.release();
        return RESREF{type, 0, book, data.block};
    }
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, book));
    TRY_SET(const uint16_t id, addData(file, type, name, LockedGlobal(data.block).bytes()));
    return RESREF{type, id, book};
}

}

// The notice goes to the viewers of the current book, so that book is made current for the length
// of the call. A file without a book entry has nobody to tell.
void tellViewers(const Place& place)
{
    if (const BookEntry* const book = BookFindByNumber(place.file)) {
        const SavedContext saved;
        setContextBook(*book);
        InstNotifyCurBookViewers(Notice::ResourceChanged, place.type, place.id);
    }
}

// The table comes first: if it refuses the data, no cache is touched and nobody is told. The
// viewers come last, because they may draw at once and must not meet the old picture.
Status replaceData(const RESREF& resource, HGLOBAL data)
{
    TRY_SET(const Place place, placeOf(resource));
    TRY(sendToTable(place.file, place.type, StoreMessage::ReplaceResourceData, place.id, data));
    // Handlers that are running go on in their copies.
    if (place.type == ResourceType::SharedScript)
        HCacheSharedScriptPurge(&resource);
    // Stored ids are one higher than ids: resource 4 is flushed as 5. A 0 would make every picture
    // of the type in this file stale.
    ResMgrFlushGDICache(place.file, place.type, place.storedId());
    LayerPurgeAll();
    tellViewers(place);
    return Status::Ok;
}

Status replaceByBlock(const RESREF& resource, HGLOBAL data)
{
    const LockedGlobal locked(data);
    const auto* const header = recordIn<RESDATAHEADER>(locked.bytes());
    // There is no header when the block is too short for one; that counts as a wrong type.
    return header && header->type == resource.type ? replaceData(resource, data) : Status::WrongResourceType;
}

Result<uint16_t> addData(ObjFile file, ResourceType type, const char* name, Bytes data)
{
    return IconResNew(file, type, name, uint32_t(data.size()), data.data());
}

// Unlike ResMgrImport, this tells no viewers and passes each status on unchanged.
int ResMgrAddResource(STATUS* status, RESREF* out, uint16_t book, ResourceType type, const char* name,
                      ResourceSource kind, ARG source)
{
    return answer(status, [&]() -> Result<int> {
        TRY_SET(*out, add(book, type, name, kind, source));
        return 1;
    });
}

int ResMgrImport(STATUS* status, RESREF* out, uint16_t book, ResourceType type, const char* name, ResourceSource kind,
                 ARG source)
{
    return answer(status, [&]() -> Result<int> {
        const Result<RESREF> added = add(book, type, name, kind, source);
        // Importers get the status for too many resources in place of the one for too large.
        if (!added)
            return added.status() == Status::TooLarge ? Status::TooManyResources : added.status();
        *out = *added;
        // The import has succeeded by now, so a resource without a place merely goes unannounced.
        if (const Result<Place> place = placeOf(*added))
            tellViewers(*place);
        return 1;
    });
}

void ResMgrReplaceData(STATUS* status, const RESREF* resource, HGLOBAL data)
{
    answer(status, [&]() -> Result<void> { return replaceData(*resource, data); });
}

Result<RESREF> importResourceFile(uint16_t book, ResourceType type, const char* name, const char* path)
{
    const ResourceDataSource file{.path = path};
    RESREF added;
    TRY(ask(ResMgrImport, &added, book, type, name, ResourceSource::BlockOrFile, toArg(&file)));
    return added;
}

uint16_t ResMgrCopy(STATUS* status, uint16_t book, const RESREF* source)
{
    return answer(status, [&] { return copyInto(book, source->type, *source); });
}

Result<void> ResMgrReplace(const RESREF* resource, const ResourceDataSource* source)
{
    // The source's block is taken over whatever happens, even if a path is used instead or the
    // replacement fails. When data refers to the same block, its made is empty and the block is
    // freed once.
    const GlobalBlock taken(source->block);
    TRY_SET(const SourceData data, dataFrom(resource->type, *source));
    return replaceData(*resource, data.block);
}

void ResMgrDelete(STATUS* status, const RESREF* resource)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(const Place place, placeOf(*resource));
        // Kept as a function because it may have to run twice.
        const auto remove = [&] { return sendToTable(place.file, place.type, StoreMessage::DeleteResource, place.id); };
        auto removed = remove();
        // The only ones that use it may be deleted objects, which undo keeps.
        if (const OP book = BookRecordOfFile(place.file);
            book && removed.status() == Status::ResourceInUse && !hasResourceUsers(*resource)) {
            TRY(sendMessage(book, StoreMessage::DiscardUndoLogs));
            removed = remove();
        }
        // Judges the last attempt, so viewers hear of a deletion that has taken place.
        TRY(removed);
        tellViewers(place);
        return {};
    });
}

}
