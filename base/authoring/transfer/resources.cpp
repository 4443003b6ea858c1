// A resource in a transfer stream: the book that it comes from, its name, and its data. The
// reader takes the one that its book has already, and makes a new one only when there is none.

#include "base/model/transfer.h"

#include "base/authoring/inner/elements.h"
#include "base/display/resourceproperties.h"
#include "base/display/resourcetransfer.h"
#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/model/resourcerecords.h"
#include "base/store/screen.h"
#include "common/globalblock.h"
#include "platform/text.h"

namespace base {
namespace {

// Stands in front of the book. A reader that finds another value takes it that no book is given.
constexpr uint16_t bookIsNamed = 1;
// In place of the length of its path.
constexpr uint16_t neverSaved = 0xFFFF;

Result<GlobalBlock> readData(XFERSTREAM* stream)
{
    TRY_SET(const uint32_t size, XferReadLong(stream));
    // A resource without data is refused as well.
    if (size == 0 || size > stream->limit - stream->position)
        return Status::EndOfStream;
    GlobalBlock data(CdbGlobalAlloc(GHND, size));
    if (!data)
        return Status::NoMemory;
    // Can't run short, as the size was checked above.
    XferRead(stream, data.bytes().data(), size);
    return data;
}

Result<std::string> nameOf(const RESREF& resource)
{
    char name[256] = "";
    TRY(ask(ResMgrGetName, name, uint32_t(sizeof name), resource.type, resource.id, resource.book));
    return std::string(name);
}

// The stored id of a resource of the book that can stand for this one.
Result<uint16_t> findEqual(const RESREF& old, bool sameBook, const std::string& name, const GlobalBlock& data)
{
    // In the same book it is enough that the old id still has the same name, in capitals or not;
    // the data isn't compared. The stored id is one above the id: 4 is stored as 5.
    if (const auto present = sameBook ? nameOf(old) : Status::NotFound; present && lstrcmpi(*present, name) == 0)
        return uint16_t(old.id + 1);
    // Scripts aren't looked for by content, so one that isn't found by its id is made anew.
    if (old.type == ResourceType::Script || old.type == ResourceType::ScriptText)
        return Status::NotFound;
    const ResourceLikeness like{old.type, name.c_str(), data.bytes()};
    return ResMgrFindByContent(old.book, &like);
}

}

// A book without a file is known only to this run of this process.
Status writeBook(XFERSTREAM* stream, const BookEntry& book)
{
    if (!book.path.empty())
        return writeString(stream, book.path);
    // A reader sees this word where a length would be and then expects the stamp of the run and
    // the serial of the book.
    TRY(written(XferWriteWord(stream, neverSaved)));
    TRY(writeBytes(stream, storeStartStamp.data(), sizeof storeStartStamp));
    return written(XferWriteLong(stream, book.serial));
}

// Reads all that writeBook wrote, whatever the answer, unless the stream ends too soon. So the
// stream stands behind it either way.
Result<bool> comesFrom(XFERSTREAM* stream, const BookEntry& book)
{
    TRY_SET(const uint16_t length, XferReadWord(stream));
    if (length != neverSaved) {
        TRY_SET(const std::string path, readCharacters(stream, length));
        // Paths are compared without regard to capitals, and an empty one equals none.
        return !path.empty() && lstrcmpi(path, book.path) == 0;
    }
    StartStamp stamp;
    if (!XferRead(stream, stamp.data(), sizeof stamp))
        return Status::EndOfStream;
    TRY_SET(const uint32_t serial, XferReadLong(stream));
    // A book that has been saved since the stream was written has a path now and no longer counts
    // as the same.
    return book.path.empty() && stamp == storeStartStamp && serial == book.serial;
}

Result<void> XferWriteResource(XFERSTREAM* stream, const RESREF* resource)
{
    // The file, the name and the data are fetched before the first word is written, so an error in
    // these leaves the stream as it was.
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, resource->book));
    TRY_SET(const std::string name, nameOf(*resource));
    TRY_SET(const HGLOBAL extracted, ask(ResMgrExtract, resource->type, resource->id, resource->book));
    // Takes over the extracted block, which is thereby freed on every way out.
    const GlobalBlock data(extracted);
    TRY(written(XferWriteWord(stream, bookIsNamed)));
    TRY(writeBook(stream, *BookFindByNumber(file)));
    TRY(writeString(stream, name));
    return written(XferWriteBlock(stream, data.bytes().data(), uint32_t(data.bytes().size())));
}

// The resource returned carries a reference in this book, taken here for one that was found or
// made with a new one.
Result<RESREF> XferReadResource(XFERSTREAM* stream, ResourceType type, uint16_t oldStoredId)
{
    const BookEntry& book = *BookFindByNumber(storeContext.file);
    TRY_SET(const uint16_t flag, XferReadWord(stream));
    TRY_SET(const bool sameBook, flag == bookIsNamed ? comesFrom(stream, book) : false);
    TRY_SET(const std::string name, readString(stream));
    TRY_SET(const GlobalBlock data, readData(stream));

    // The stored id is one above the id, so 5 asks for 4. A stored id of 0 would become 65535, so
    // at least 1 is expected.
    const Result<uint16_t> equal = findEqual({type, uint16_t(oldStoredId - 1), book.number}, sameBook, name, data);
    if (equal) {
        TRY(ask(ResMgrAddRef, book.file, type, *equal));
        return RESREF{type, uint16_t(*equal - 1), book.number};
    }
    // Only a plain "not found" leads to a new resource. After another error nobody knows whether
    // there is one.
    if (equal.status() != Status::NotFound)
        return equal.status();

    TRY_SET(const uint16_t storedId, remapResourceBlock(book.file, stream->remap, type, oldStoredId, data.handle()));
    const RESREF made{type, uint16_t(storedId - 1), book.number};
    // A resource without a name needs no call. When naming fails, the reference just made is given
    // back, or nobody would ever release it.
    if (const auto named = name.empty() ? Result<void>() : ask(ResMgrSetName, name.c_str(), type, made.id, made.book);
        !named) {
        (void)ask(ResMgrReleaseRef, book.file, type, storedId, 1);
        return named.status();
    }
    return made;
}

}
