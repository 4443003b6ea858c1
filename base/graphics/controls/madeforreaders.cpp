// The controls that were put into their books for a reader since the program started. They are noted by ids and
// by the book's path, which outlast the unloading of a page, a compaction and the closing of the book.
// Nothing of this gets into a file.

#include "base/model/hostedcontrol.h"

#include "base/model/graphic.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "platform/text.h"

#include <map>
#include <set>

namespace base {
namespace {

struct ObjectInBook {
    ObjectClass layerClass;
    uint32_t layerId, id;

    explicit ObjectInBook(OP object)
        : layerClass(classOf(principalOf(object))), layerId(layerOf(principalOf(object)).id), id(scriptedOf(object).id)
    {
    }
    auto operator<=>(const ObjectInBook&) const = default;
};

std::map<std::string, std::set<ObjectInBook>> madeForReaders;

std::set<ObjectInBook>& madeIn(const BookEntry& book)
{
    return madeForReaders[book.path.empty() ? std::to_string(book.serial) : CharUpper(book.path)];
}

}

bool isMadeForReader(OP object)
{
    const BookEntry* const book = BookFindByNumber(fileOfRecord(object));
    return book && madeIn(*book).contains(ObjectInBook(object));
}

void setMadeForReader(OP object, bool isSo)
{
    const BookEntry* const book = BookFindByNumber(fileOfRecord(object));
    if (book && isSo)
        madeIn(*book).emplace(object);
    else if (book)
        madeIn(*book).erase(ObjectInBook(object));
}

void noteControlsSavedAs(const BookEntry& book, const std::string& path)
{
    madeForReaders[CharUpper(path)] = madeIn(book);
}

}
