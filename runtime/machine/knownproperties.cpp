// The values of properties that running scripts have read since the last change to any book.

#include "runtime/machine/known.h"

#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "pcode/propertyrows.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/properties.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/storecalls.h"

using pcode::Routine;

namespace runtime {

// Keeps what property routines have answered, for as long as the count of all changes stays the
// same. learnProperty takes an answer only for a simple object whose property stands in its
// record, and makeLasting copies a text or rectangle into the outermost frame before the entry is
// written. knownTextOf reads a field's text through the same entries, and fills them itself when
// asked again without a change in between.
KnownProperty knownProperties[8192];

namespace {

// The texts and rectangles of the entries that were made at one count of changes.
struct {
    uint64_t changes = 0;
    std::vector<VALUE> values;
    size_t bytes = 0;
} kept;
constexpr size_t mostKeptBytes = 1 << 20, bytesOfEach = 256;

const Roots keptRoots([](const KeepValue& keep) {
    // After a change no entry can be recalled, so the old copies may be collected even before
    // makeLasting clears the list.
    if (kept.changes == bookChanges.all)
        std::ranges::for_each(kept.values, keep);
});

bool standsInRecords(Property property, VALUE reference)
{
    if (kindOf(reference) == KindCdbBook)
        return property == Property::PageCount || property == Property::BackgroundCount;
    return pcode::rowOf(property).has(pcode::InRecord);
}

// {}: there is no room, or it is of a kind that isn't kept.
VALUE makeLasting(VALUE value)
{
    if (isImmediate(value))
        return value;
    if (isSlot(value))
        return ensureLasting(referenceToName(value));
    if (kindOf(value) != KindString && kindOf(value) != KindRect)
        return {};
    if (std::exchange(kept.changes, bookChanges.all) != bookChanges.all) {
        kept.values.clear();
        kept.bytes = 0;
    }
    // Tested before adding, so the last copy may go beyond the limit. Texts of length 1000 count
    // 1256 each: 835 of them make 1048760, and the next is refused.
    if (kept.bytes > mostKeptBytes)
        return {};
    const ErrorsOff quietly;
    const Replaced outermost(environment.frame, uint16_t{1});
    VALUE copy;
    if (!VALUEcopy(&environment, &copy, currentFrame, value))
        return {};
    kept.values.push_back(copy);
    kept.bytes += bytesOfEach + (kindOf(copy) == KindString ? VALUEstringLENGTH(&environment, copy) : 0u);
    return copy;
}

}

void learnProperty(VALUE object, Property property, Routine getter, uint32_t word, uint64_t changes)
{
    const VALUE reference = referenceToName(object);
    // An entry that still holds is left alone, or its text would be copied and counted again.
    if (environment.severity || changes != bookChanges.all || !isSimpleObject(reference)
        || !standsInRecords(property, reference) || recallProperty(environment.heap, reference, property)
        || ensureLasting(reference) == VALUE())
        return;
    // With a result above 0 the word is a script value, which has to outlive the running handler.
    // Other words are stored as they are.
    if (pcode::getCfun(getter).result > 0) {
        word = makeLasting({word}).word;
        if (word == 0)
            return;
    }
    propertyPlaceOf(reference, property) = {reference, property, changes, word};
}

std::string_view knownTextOf(VALUE field)
{
    const KnownProperty* known = recallProperty(environment.heap, field, Property::Text);
    const VALUE reference = heldBy(environment.heap, field);
    if (classOfReference(reference) != ObjectClass::Field && classOfReference(reference) != ObjectClass::RecordField)
        return {};
    // A script that changes the field between its looks at it would copy all of the text each time.
    static uint64_t lastAsked = 0;
    // At count 7 the first question only sets lastAsked to 7, and the second reads the text. All
    // fields share lastAsked, so the two questions needn't be about the same one.
    if (const uint64_t changes = bookChanges.all; !known && std::exchange(lastAsked, changes) == changes
        && (kept.changes != changes || kept.bytes <= mostKeptBytes) && isSlot(field) && mayScriptAsk(reference)
        && ensureLasting(referenceToName(field)) != VALUE()) {
        const HeapSection section(environment.heap);
        const ErrorsOff quietly;
        if (const auto text = getProperty(environment.instance, reference, Property::Text, &environment); text && *text)
            learnProperty(field, Property::Text, Routine::PropGetString, valueIn(*text).word, changes);
        // learnProperty may have declined, so only the entry itself tells.
        known = recallProperty(environment.heap, field, Property::Text);
    }
    const auto* const text = known && kindOf({known->word}) == KindString
        ? static_cast<const char*>(HeapFindObject(environment.heap, {known->word}))
        : nullptr;
    return text ? std::string_view(text + 2, loadNumber<uint16_t>(text)) : std::string_view();
}

}
