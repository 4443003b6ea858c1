// User properties that an instruction has met before are read and replaced where they lie in the book.
//
// Replacing one counts as no change: all who remember it look at the same bytes. The first set goes
// through the store, which marks the book as changed; so does the first after a save.

#include "runtime/interp/inner/known.h"

#include "base/classes/userproperties.h"
#include "base/store/loaded.h"
#include "base/value/storedreferences.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/interp/inner/subject.h"
#include "runtime/interp/monitor.h"
#include "runtime/shell/storecalls.h"

namespace interp {

KnownUserProperty knownUserProperties[8192];

namespace {

constexpr size_t lengthBytes = sizeof(uint16_t);
// What a shorter value may leave unused.
constexpr size_t mostSpareBytes = 32;

// False: only the store can get at it.
bool ensurePlace(KnownUserProperty& known, const char* name)
{
    if (known.changes == bookChanges.all)
        return true;
    const uint64_t changes = bookChanges.all;
    auto request = USERPROPREQ::ofBytes(name, nullptr, 0);
    request.mode = USERPROPREQ::Mode::Place;
    // The system's own stand behind other properties.
    if (*name == ':' || !getProperty(environment.instance, known.object, Property::UserProperty, &request))
        return false;
    known.changes = changes;
    known.block = static_cast<std::byte*>(request.data);
    known.room = request.length;
    return changes == bookChanges.all;
}

bool replace(const KnownUserProperty& known, VALUE value)
{
    if (!isNumber(value) && !isString(value) && !known.isWord(value))
        return false;
    const size_t length = VALUEstreamSize(&environment, value);
    if (length == 0 || lengthBytes + length > known.room || lengthBytes + length + mostSpareBytes < known.room)
        return false;
    const std::span room(known.block + lengthBytes, known.room - lengthBytes);
    if (!VALUEstoreToStream(&environment, value, room.first(length)))
        return false;
    storeNumber<uint16_t>(known.block, uint16_t(length));
    std::ranges::fill(room.subspan(length), std::byte{});
    return true;
}

}

KnownUserProperty* learnUserProperty(const Instruction* site, VALUE object)
{
    // The store's cache of handlers holds the reference for as long as the generation lasts.
    const VALUE reference = storeReference(object);
    if (!isSimpleObject(reference) || isMonitored())
        return nullptr;
    return &(userPropertyPlaceOf(site, reference) = {site, reference, handlerGeneration});
}

VALUE getUserProperty(KnownUserProperty& known, VALUE object, const char* name)
{
    // A copy: making the value may take the memory of the page.
    std::byte stream[256];
    if (!ensurePlace(known, name) || known.room > sizeof stream)
        return getUserProperty(Subject(object), name);
    if (!known.block)
        return emptyValue;
    const size_t length = loadNumber<uint16_t>(known.block);
    std::memcpy(stream, known.block + lengthBytes, length);
    const Replaced<const BookEntry*> holder(bookOfStoredValues, BookEntryOfVALUE(known.object));
    return VALUEloadFromStream(&environment, {stream, length});
}

void setUserProperty(KnownUserProperty& known, VALUE object, const char* name, VALUE value)
{
    const uint64_t structure = bookChanges.ofStructure;
    if (known.markedAt == structure && ensurePlace(known, name) && known.markedAt == bookChanges.ofStructure
        && replace(known, value))
        return;
    setUserProperty(Subject(object), name, value);
    // Had scripts run meanwhile and taken the entry for another, the count would have gone up.
    if (!environment.severity && structure == bookChanges.ofStructure)
        known.markedAt = structure;
}

}
