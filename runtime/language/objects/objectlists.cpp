// The objects below and above an object, chosen by their classes, and those that use a resource.

#include "base/model/properties.h"
#include "base/model/requests.h"
#include "base/store/resourceusers.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/inner/references.h"
#include "runtime/language/inner/wordlist.h"
#include "runtime/language/subject.h"
#include "runtime/language/values.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// By class number; not 0: wanted.
using ClassFilter = std::vector<uint8_t>;

// Without names: every class. Nothing: see the script error.
std::optional<ClassFilter> ClassFilterBuild(std::string_view names)
{
    // getObjectList writes and reads two class numbers in the filter without a check, so this
    // least size must stay above both.
    constexpr size_t fewest = 115;
    const auto highest = storeGet(environment.currentBook, Property::HighestClass);
    if (!highest)
        return {};
    WordList words(names);
    // With a highest class of 40 there are 115 entries, with 200 there are 201. They start as 1
    // when no class is named, else as 0.
    ClassFilter filter(std::max(fewest, size_t(*highest) + 1), words.atEnd());
    for (bool more = !words.atEnd(); more; more = words.after() == WordList::After::Comma) {
        const std::string name = words.next();
        if (name.empty() || words.after() == WordList::After::Word)
            return words.refuse();
        // An unknown name or a class number beyond the filter is refused as a bad text; other
        // failures end the search without that refusal.
        const Result<ObjectClass> found = findClass(environment.currentBook, name.c_str());
        if (found ? size_t(*found) >= filter.size() : found.status() == Status::UnknownClass)
            return words.refuse();
        if (!succeeded(found.status()))
            return {};
        filter[size_t(*found)] = true;
    }
    return filter;
}

VALUE ListObjectsByClass(const Subject& container, const ClassFilter& classes, bool onlyWithScript)
{
    // What is found gathers on the stack in this filter, so the list is read from there and not
    // from the property's value.
    ObjectFilter filter{classes, onlyWithScript, listValue({})};
    const bool listed = !environment.severity && container.get(Property::LayerObjects, &environment, &filter);
    return listed && !environment.severity ? filter.stack : emptyValue;
}

// Most objects lack most properties, which is no error here.
bool hasValueFor(VALUE object, const std::string& property)
{
    const ErrorsOff quietly;
    const Subject subject(object);
    const auto number = quietlyGet(subject.reference, Property::PropertyOfName, 0, property.c_str());
    // A failed lookup, 0 and noStandardProperty all send the name to the user properties.
    const bool isUsers = !number || *number == 0 || uint16_t(*number) == noStandardProperty;
    const VALUE value =
        isUsers ? getUserProperty(subject.given, property.c_str()) : getByText(textValue(property), object);
    // A property that is there but empty counts as lacking.
    return value != noValue && !isEmpty(value);
}

// The selector says whether only objects with a script are wanted, or names a property that they must have.
VALUE getObjectList(VALUE selector, std::string_view classNames, VALUE object)
{
    if (ObjectArgResolve(object, &object, false) == ResolvedObject::Failed)
        return emptyValue;
    auto classes = ClassFilterBuild(classNames);
    if (!classes)
        return emptyValue;
    (*classes)[size_t(ObjectClass::RecordHotword)] = (*classes)[size_t(ObjectClass::Hotword)];
    if (selector != emptyValue && !isString(selector) && kindOf(selector) != KindKeyword)
        return raiseError(SeverityValue, ScriptError::InvalidParameter, selector), emptyValue;

    // The word decides: "true" wants objects with a script, "false" or no word wants them all, and
    // anything else names a property to test on each object listed.
    const std::string word = textOfValue(selector);
    const bool onlyWithScript = lstrcmpi(word, "true") == 0;
    const VALUE list = ListObjectsByClass(Subject(object), *classes, onlyWithScript);
    if (list == emptyValue || word.empty() || onlyWithScript || lstrcmpi(word, "false") == 0)
        return list;
    // Each is pushed in front of those before it.
    std::vector<VALUE> chosen;
    ForEachListItem(list, [&](VALUE each) {
        if (hasValueFor(each, word))
            chosen.push_back(each);
        return true;
    });
    // From a,b,c with b failing the test the answer is c,a.
    std::ranges::reverse(chosen);
    return listValue(chosen);
}

VALUE objectContainer(std::string_view classNames, VALUE value)
{
    VALUE object = value;
    if (isString(value)) {
        // A text that names no object raises nothing here; the test below then reports it as it
        // was given.
        const ErrorsOff quietly;
        VALUEas(&environment, TypeCode::Object, &object, value);
    }
    if (!Subject(object).isInStore() && !Subject(object).isBar())
        return raiseError(SeverityValue, ScriptError::ValueNotValidHere, value), emptyValue;
    // Built before a bar is answered, so a wrong class name is an error for bars too.
    const auto classes = ClassFilterBuild(classNames);
    if (!classes || Subject(object).isBar())
        return emptyValue;
    // Starts at the parent, so an object isn't taken for its own container. The climb ends at the
    // first wanted class, or at an emptyValue or noValue that comes in place of a parent.
    for (;;) {
        object = parentOfObject(object);
        const auto objectClass = size_t(Subject(object).objectClass());
        if (object == emptyValue || object == noValue || (objectClass < classes->size() && (*classes)[objectClass]))
            return object;
    }
}

VALUE resourceUsedBy(VALUE book, VALUE resource)
{
    return CdbResourceUsedBy(resource, storeReference(book), &environment, environment.instance);
}

}

BUILTIN(GetObjectList, getObjectList)
BUILTIN(ObjectContainer, objectContainer)
BUILTIN(ResourceUsedBy, resourceUsedBy)

}
