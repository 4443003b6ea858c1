// References that are put together from their parts: of resources, of classes that only a book knows, and of any
// object of which a script only wants to know whether it is there.

#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/references.h"
#include "runtime/language/subject.h"
#include "runtime/machine/known.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// How the script has named the object. Compiled code holds these numbers.
enum class Form : uint16_t { Ordinal, NameOrNumber, Relative, Id };

constexpr uint16_t noClass = 0xFFFF;

VALUE findPage(Form form, uint32_t key, VALUE container)
{
    switch (form) {
    case Form::Ordinal:
        return pageByOrdinal(uint16_t(key), container);
    case Form::NameOrNumber:
        return pageInContainer(key, container);
    case Form::Relative:
        return pageRelative(uint16_t(key), container);
    case Form::Id:
        return pageById(key, container);
    }
    return noValue;
}

// The key is an id, or the address of a name.
VALUE findObject(Form form, ObjectClass objectClass, uint32_t key, VALUE container)
{
    const bool byId = form == Form::Id && objectClass != ObjectClass::Book;
    const auto name = key == 0 ? "" : TextAt(key, slotBytes);
    if (!byId && !name)
        return noValue;
    const ARG which = byId ? ARG(key) : toArg(name->data());
    VALUE object = noValue;
    if (objectClass == ObjectClass::Book) {
        VALUEnewBOOK(&environment, &object, key ? name->data() : nullptr);
        return object;
    }
    const Naming naming =
        byId ? Naming{container, objectClass, Naming::Id, key} : Naming{container, objectClass, Naming::Name, 0, *name};
    return findNamed(naming, [&] {
        if (objectClass == ObjectClass::Background)
            VALUEnewLAYER(&environment, &object, container, objectClass,
                          byId ? PageBy::BackgroundId : PageBy::BackgroundName, which);
        else
            VALUEnewGRAPHIC(&environment, &object, container, objectClass, byId ? ObjectBy::Id : ObjectBy::Name, which);
        return object;
    });
}

VALUE ObjectRefMake(uint16_t form, uint16_t objectClass, uint32_t key, VALUE container)
{
    if (container == emptyValue || objectClass == noClass)
        return emptyValue;
    const ErrorsOff quietly;
    const VALUE object = ObjectClass(objectClass) == ObjectClass::Page
        ? findPage(Form(form), key, container)
        : findObject(Form(form), ObjectClass(objectClass), key, container);
    return object == noValue ? emptyValue : object;
}

VALUE findResource(uint16_t type, ResourceBy by, Argument key, VALUE book)
{
    VALUE resource;
    const VALUE place = referenceToName(book);
    const bool isFound =
        !environment.severity && VALUEnewRESOURCE(&environment, &resource, place, ResourceType(type), by, key.word);
    return isFound ? resource : noValue;
}

VALUE resourceById(uint16_t type, uint32_t id, VALUE book) { return findResource(type, ResourceBy::Id, id, book); }

VALUE resourceByName(uint16_t type, const char* name, VALUE book)
{
    return findResource(type, ResourceBy::Name, name ? name : "", book);
}

uint16_t classNumberByName(const char* name, VALUE book)
{
    name = name ? name : "";
    const Result<ObjectClass> found = findClass(book, name);
    if (!found)
        raiseError(SeverityText,
                   found.status() == Status::UnknownClass ? ErrorCode(ScriptError::NoObjectNamed) : found.status(),
                   name);
    return found ? uint16_t(*found) : noClass;
}

}

Result<ObjectClass> findClass(VALUE book, const char* name)
{
    TRY_SET(const ARG number, getProperty(environment.instance, referenceToName(book), Property::ClassOfName, 0, name));
    if (uint16_t(number) == noClass)
        return Status::UnknownClass;
    return ObjectClass(number);
}

BUILTIN(ObjectRefMake, ObjectRefMake)
BUILTIN(ResourceById, resourceById)
BUILTIN(ResourceByName, resourceByName)
BUILTIN(ClassNumberByName, classNumberByName)

}
