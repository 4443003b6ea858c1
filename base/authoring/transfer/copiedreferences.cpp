// References in the user properties of what was copied. In a stream they name what lay near their owner
// in the source; here that becomes its copy, as far as there is one.

#include "base/authoring/inner/elements.h"
#include "base/model/containers.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "base/model/userproperties.h"
#include "base/tables/classkinds.h"
#include "platform/text.h"

namespace base {
namespace {

using Near = StoredReference::Near;

// What lay near, but has no copy.
void keepOriginal(const BookEntry* book, StoredReference& reference)
{
    // One that was already Elsewhere depends on nothing near its owner, so its book name stays as
    // it is.
    if (reference.near == Near::Elsewhere)
        return;
    reference.near = Near::Elsewhere;
    if (book)
        reference.book = bookNameIn(*book, reference.book);
}

void nameCopy(StoredReference& reference, OP layer)
{
    reference.near = Near::Elsewhere;
    reference.book.clear();
    reference.owner = StoredReference::partOf(classOf(layer), layerOf(layer).id);
}

}

// The layer stands in for OwnLayer and otherCopy for OtherLayer. When otherCopy is null, a
// reference to the other layer goes to keepOriginal and goes on naming the source. The layer's own
// properties and those of its scripted objects get the same treatment.
void settleReferences(OP layer, OP otherCopy)
{
    const BookEntry* const book = BookFindByNumber(fileOfRecord(layer));
    const EditReference edit = [&](StoredReference& reference) {
        const OP copy = reference.near == Near::OwnLayer ? layer
            : reference.near == Near::OtherLayer         ? otherCopy
                                                         : nullptr;
        copy ? nameCopy(reference, copy) : keepOriginal(book, reference);
    };
    editReferencesInUserProperties(layer, layerOf(layer).userProperties, edit);
    for (const OP object : scriptedObjectsOf(layer))
        editReferencesInUserProperties(object, scriptedOf(object).userProperties, edit);
}

// Call this only when the whole stream has been read. The reader fills objectIds as it gives out
// new ids, and the first object may refer to one that came last.
void settleStreamedReferences(const XFERSTREAM& stream, const std::vector<OP>& objects)
{
    const auto settle = [&](OP object) {
        const OP layer = principalOf(object);
        const BookEntry* const book = BookFindByNumber(fileOfRecord(object));
        editReferencesInUserProperties(object, scriptedOf(object).userProperties, [&](StoredReference& reference) {
            const auto copy = reference.object && reference.near == Near::OwnLayer
                ? stream.objectIds.find(reference.object->id)
                : stream.objectIds.end();
            if (copy == stream.objectIds.end()) {
                keepOriginal(book, reference);
            } else {
                // The old id means nothing in the new layer. If object 12 was read as 40, a
                // reference to 12 now names 40, and nameCopy makes the layer its owner. An id
                // without an entry goes on naming the original.
                reference.object->id = copy->second;
                nameCopy(reference, layer);
            }
        });
        return false;
    };
    for (const OP object : objects) {
        settle(object);
        if (!isHotword(classOf(object)))
            (void)forEachObject(object, {}, settle);
    }
}

}
