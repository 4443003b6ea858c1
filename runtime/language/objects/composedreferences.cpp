// References that are put together from their parts: to backgrounds, objects and resources, to objects of classes that
// only a book knows, and to any object of which a script only wants to know whether it is there. Those to pages are in
// books/pagereferences.cpp.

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

// classNumberByName answers this when it finds no class, and ObjectRefMake takes it as a class
// whose objects aren't there.
constexpr uint16_t noClass = 0xFFFF;

// Layers and objects by their id or name, in the book or layer that has them.
template<class By>
VALUE made(int (*maker)(ENVPACKET*, VALUE*, VALUE, ObjectClass, By, ARG), By how, const Naming& naming)
{
    return findNamed(naming, [&] {
        // A maker that fails and leaves reference alone thus yields noValue.
        VALUE reference = noValue;
        // The last argument carries a pointer or a number, and how tells the maker which. The
        // length of the name isn't passed, so its text must end in a zero.
        maker(&environment, &reference, naming.container, naming.objectClass, how,
              naming.by == Naming::Name ? ARG(naming.name.data()) : ARG(naming.number));
        return reference;
    });
}

Naming byName(VALUE container, ObjectClass objectClass, uint32_t address)
{
    // Text that can't be read becomes an empty name.
    return {container, objectClass, Naming::Name, 0, TextAt(address, slotBytes).value_or(std::string_view())};
}

// This and the three below leave errors on, unlike ObjectRefMake.
VALUE backgroundById(uint32_t id, VALUE book)
{
    return made(VALUEnewLAYER, PageBy::BackgroundId, {book, ObjectClass::Background, Naming::Id, id});
}
VALUE backgroundByName(uint32_t name, VALUE book)
{
    return made(VALUEnewLAYER, PageBy::BackgroundName, byName(book, ObjectClass::Background, name));
}
VALUE graphicById(uint16_t objectClass, uint32_t id, VALUE layer)
{
    return made(VALUEnewGRAPHIC, ObjectBy::Id, {layer, ObjectClass(objectClass), Naming::Id, id});
}
VALUE graphicByName(uint16_t objectClass, uint32_t name, VALUE layer)
{
    return made(VALUEnewGRAPHIC, ObjectBy::Name, byName(layer, ObjectClass(objectClass), name));
}

VALUE findPage(Form form, uint32_t key, VALUE container)
{
    // form decides how key is read: for Ordinal and Relative only its low 16 bits count, for
    // NameOrNumber and Id the whole.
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
    // Reached when compiled code brings a number that Form doesn't have.
    return noValue;
}

// The key is an id, or the address of a name.
VALUE findObject(Form form, ObjectClass objectClass, uint32_t key, VALUE container)
{
    // Books have no id here: whatever the form, their key is read as a name.
    const bool byId = form == Form::Id && objectClass != ObjectClass::Book;
    const auto name = key == 0 ? "" : TextAt(key, slotBytes);
    // An unreadable name matters only if the key is meant as one. Past this check name holds a
    // value wherever byId is false, and *name below relies on that.
    if (!byId && !name)
        return noValue;
    if (objectClass == ObjectClass::Book) {
        VALUE book = noValue;
        // Key 0 passes null, not an empty text. The container plays no part for a book.
        VALUEnewBOOK(&environment, &book, key ? name->data() : nullptr);
        return book;
    }
    const Naming naming =
        byId ? Naming{container, objectClass, Naming::Id, key} : Naming{container, objectClass, Naming::Name, 0, *name};
    return objectClass == ObjectClass::Background
        ? made(VALUEnewLAYER, byId ? PageBy::BackgroundId : PageBy::BackgroundName, naming)
        : made(VALUEnewGRAPHIC, byId ? ObjectBy::Id : ObjectBy::Name, naming);
}

VALUE ObjectRefMake(uint16_t form, uint16_t objectClass, uint32_t key, VALUE container)
{
    // This lets calls be nested: if a background isn't there, its empty value comes in as the
    // container of the button on it, and the answer is empty again.
    if (container == emptyValue || objectClass == noClass)
        return emptyValue;
    // In force until the return: a failed lookup is an ordinary answer here, the empty value, and
    // must not stop the script.
    const ErrorsOff quietly;
    const VALUE object = ObjectClass(objectClass) == ObjectClass::Page
        ? findPage(Form(form), key, container)
        : findObject(Form(form), ObjectClass(objectClass), key, container);
    return object == noValue ? emptyValue : object;
}

VALUE findResource(uint16_t type, ResourceBy by, Argument key, VALUE book)
{
    VALUE resource;
    // Done first, since it may raise an error; the severity then keeps VALUEnewRESOURCE from being
    // tried.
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
    // Only an unknown class is reported as a missing name; other failures keep their own status.
    // In both cases the answer is noClass.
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
    // The book's answer for an unknown name is turned into a status here, so that callers don't
    // take 0xFFFF for a class.
    if (uint16_t(number) == noClass)
        return Status::UnknownClass;
    return ObjectClass(number);
}

BUILTIN(BackgroundById, backgroundById)
BUILTIN(BackgroundByName, backgroundByName)
BUILTIN(GraphicById, graphicById)
BUILTIN(GraphicByName, graphicByName)
BUILTIN(ObjectRefMake, ObjectRefMake)
BUILTIN(ResourceById, resourceById)
BUILTIN(ResourceByName, resourceByName)
BUILTIN(ClassNumberByName, classNumberByName)

}
