// The objects that running scripts have met, and the names by which they have found them.

#include "runtime/machine/known.h"

#include "base/tables/classkinds.h"
#include "base/value/convert.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/leftpages.h"
#include "runtime/shared/storecalls.h"

#include <algorithm>

namespace runtime {

// Gives store references a slot in the outermost handler's frame and remembers which names led to
// them. findNamed asks recallNamed first, runs its search on a miss and offers the result to
// learnNamed, which stores it only if both the object and its container get a place through
// ensureLasting. forgetLastingObjects empties these places and counts a change of structure, so
// that remembered names stop matching without being cleared.
LastingObject lastingObjects[16384];
uint64_t classesOfType[256];

namespace {

// Each keeps its page loaded.
constexpr size_t mostLasting = 4096;
std::vector<LastingObject*> filled;

// A page that was shown keeps its pictures too.
constexpr int mostLeftPages = 8;
int leftPages = 0;

const Roots lastingRoots([](const KeepValue& keep) {
    for (const LastingObject* object : filled)
        keep(object->value);
});

struct KnownName {
    uint64_t changes = 0;
    uint64_t where = 0;
    uint32_t number = 0;  // or the length of the name
    VALUE found;
    // Not ended by NUL, since a name may fill all 48 characters; its length is in number.
    char name[longestName];
};
KnownName knownNames[8192];

// The container counts as the reference that it holds, so two slots of one object ask the same
// question.
uint64_t whereOf(const Naming& naming)
{
    return uint64_t{naming.by} << 48 | uint64_t(naming.objectClass) << 32
        | heldBy(environment.heap, naming.container).word;
}

uint32_t numberOf(const Naming& naming) { return naming.number + uint32_t(naming.name.size()); }

KnownName& placeOf(const Naming& naming, uint64_t where)
{
    uint64_t hash = where * 1021 + naming.number;
    for (const char c : naming.name)
        hash = hash * 33 + uint8_t(c);
    return knownNames[scattered(hash) % std::size(knownNames)];
}

void learnType(uint8_t type, VALUE value)
{
    const VALUE reference = heldBy(environment.heap, value);
    if (isStoreReference(reference) && isBuiltIn(classOfReference(reference)))
        classesOfType[type] |= uint64_t{1} << int(classOfReference(reference));
}

}

VALUE ensureLasting(VALUE reference)
{
    if (!isStoreReference(reference))
        return {};
    // A place that another reference holds isn't given up, as remembered names may lead to its
    // slot. The newcomer gets {} until all is forgotten.
    if (const LastingObject& known = lastingPlaceOf(reference); known.reference != VALUE())
        return findLasting(reference);
    VALUE value;
    if (environment.frame == 0 || environment.heap->frameCount < 2 || filled.size() >= mostLasting
        || !HeapFindCDBValue(environment.heap, 1, reference, &value))
        return {};
    filled.push_back(&(lastingPlaceOf(reference) = {reference, value}));
    // leaveFrame compares sharedLevel with the frame it leaves; were it 0, the outermost one would
    // be passed over.
    sharedLevel = std::max<uint16_t>(sharedLevel, 1);
    return value;
}

bool hasLastingObjects() { return !filled.empty(); }

void forgetLastingObjects()
{
    leftPages = 0;
    if (filled.empty())
        return;
    for (LastingObject* const object : filled)
        *object = {};
    filled.clear();
    countChangeOfStructure();
}

void noteLeftPage()
{
    // Seven pages are only counted, the eighth lets go.
    if (filled.empty() || ++leftPages < mostLeftPages)
        return;
    // The places are emptied before the collection, or lastingRoots would still keep their values.
    forgetLastingObjects();
    CollectRunningFrame();
}

bool isSimpleObject(VALUE reference)
{
    const ObjectClass objectClass = classOfReference(reference);
    return isStoreReference(reference) && !isForeign(objectClass) && objectClass != ObjectClass::Viewer
        && objectClass != ObjectClass::Stage && !isHotword(objectClass);
}

VALUE recallNamed(const Naming& naming)
{
    const uint64_t where = whereOf(naming);
    const KnownName& known = placeOf(naming, where);
    // The length is compared before the characters, or "But" would pass for a remembered "Button"
    // in the same place.
    if (known.changes != bookChanges.ofStructure || known.where != where || known.number != numberOf(naming))
        return {};
    // Too short for a call.
    for (size_t i = 0; i < naming.name.size(); i++)
        if (known.name[i] != naming.name[i])
            return {};
    return known.found;
}

void learnNamed(const Naming& naming, VALUE found)
{
    if (!isSlot(found) || naming.name.size() > longestName || isHotword(classOfReference(referenceToName(found))))
        return;
    // Taken before ensureLasting, so that a change which it brings on leaves the entry out of date
    // from the start.
    const uint64_t changes = bookChanges.ofStructure;
    const VALUE lasting = ensureLasting(referenceToName(found));
    // The container's word is part of the key, so its reference mustn't come to name something
    // else while the entry holds.
    if (lasting == VALUE() || ensureLasting(referenceToName(naming.container)) == VALUE())
        return;
    const uint64_t where = whereOf(naming);
    KnownName& known = placeOf(naming, where);
    known = {changes, where, numberOf(naming), lasting, {}};
    std::ranges::copy(naming.name, known.name);
}

bool convertToType(uint16_t type, VALUE* out, VALUE value)
{
    // What stands in quotes may be the path of a book, which is looked for anew each time.
    const std::string_view text = isObjectType(type) && isString(value) ? textOf(&environment, value) : "";
    if (!text.empty() && text.size() <= longestName && text.find('"') == text.npos) {
        // Scripts may run while a page is loaded, and collect the text.
        char kept[longestName];
        std::ranges::copy(text, kept);
        bool isDone = true;
        *out = findNamed({environment.currentPage, ObjectClass(type), Naming::Text, 0, {kept, text.size()}}, [&] {
            isDone = VALUEas(&environment, type, out, value);
            return *out;
        });
        return isDone;
    }
    if (!VALUEas(&environment, type, out, value))
        return false;
    // A value that comes back unchanged was of the type already, so isKnownToBe can answer for its
    // whole class from now on.
    if (*out == value)
        learnType(uint8_t(type), value);
    return true;
}

}
