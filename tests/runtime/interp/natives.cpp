/*
 * Replaces built-in routines while a Natives object lives, so that a script under test can run and
 * what it does to objects can be read back as text. The constructor saves the whole routine table,
 * sets the file-wide pointer and enters the functions below. They take answers from that object
 * and add lines to its log. The destructor puts the table back and clears the pointer, so one
 * object at a time may live.
 */
#include "natives.h"

#include "base/value/chunks.h"
#include "base/value/stack.h"
#include "common/characters.h"

namespace {

Natives* natives = nullptr;

// A string_view must not be made from a null pointer, so null becomes empty text.
std::string_view view(const char* text) { return text ? text : ""; }

VALUE newText(const std::string& text)
{
    VALUE value;
    newString(&environment, &value, text);
    return value;
}

std::string textOf(VALUE value)
{
    VALUE text;
    // When the conversion fails, the log shows ? and the test goes on.
    return VALUEtoSTRING(&environment, &text, value) ? std::string(textOf(&environment, text)) : "?";
}

// --- The user, and objects

VALUE ask(const char*, const char* prompt)
{
    natives->log.push_back("ask " + std::string(view(prompt)));
    // at(0) throws when a script asks more often than the test has answers; the question is in the
    // log by then.
    const std::string answer = natives->answers.at(0);
    natives->answers.erase(natives->answers.begin());
    return newText(answer);
}
VALUE request(const char*, const char*, const char*, const char* prompt) { return ask(nullptr, prompt); }

std::string objectText(VALUE object) { return kindOf(object) == KindGraphic ? "self" : textOf(object); }

VALUE named(uint16_t kind, uint32_t name, VALUE)
{
    return newText(std::to_string(kind) + " " + std::string(static_cast<const char*>(PtrOf(name))));
}
VALUE pageNumbered(uint32_t number, VALUE)
{
    natives->log.push_back("page " + std::to_string(number));
    return emptyValue;
}

void setNumber(uint16_t property, uint32_t value, VALUE object)
{
    natives->log.push_back(std::to_string(property) + " of " + objectText(object) + " = " + std::to_string(value));
}
void setText(uint16_t property, const char* value, VALUE object)
{
    natives->log.push_back(std::to_string(property) + " of " + objectText(object) + " = " + std::string(view(value)));
}
VALUE getText(uint16_t property, VALUE object)
{
    return newText(std::to_string(property) + " of " + objectText(object));
}
VALUE getValue(uint16_t, VALUE object) { return object; }
void setCommandWindow(const char* text) { natives->log.push_back(std::string(view(text))); }
void go(VALUE) { natives->log.push_back("go"); }
// The value of how is logged like a page number: 2 gives "page 2".
VALUE nextPage(uint16_t how, VALUE) { return pageNumbered(how, emptyValue); }
void linkLibrary(uint32_t table, const char* library)
{
    natives->log.push_back("link " + std::string(view(library)) + " "
                           + std::to_string(loadNumber<uint16_t>(PtrOf(table))));
}

// In place of what the runtime has.
template<Routine name, auto function> void replace() { const calls::Entry<name, function> entry; }

}

// before_ is copied before the body runs, so it has none of the entries made here.
Natives::Natives() : before_(routineFunctions)
{
    natives = this;
    replace<Routine::Ask, ask>();
    replace<Routine::Request, request>();
    replace<Routine::PageInContainer, pageNumbered>();
    replace<Routine::PageRelative, nextPage>();
    replace<Routine::PropSetDword, setNumber>();
    replace<Routine::PropSetString, setText>();
    replace<Routine::PropGetString, getText>();
    replace<Routine::PropGetValue, getValue>();
    replace<Routine::CommandWindowSet, setCommandWindow>();
    replace<Routine::Go, go>();
    replace<Routine::LinkLibrary, linkLibrary>();
    replace<Routine::GraphicByName, named>();
}

Natives::~Natives()
{
    routineFunctions = before_;
    natives = nullptr;
}
