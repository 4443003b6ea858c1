#include "natives.h"

#include "base/value/chunks.h"
#include "base/value/stack.h"
#include "tests/compiler/compile.h"

namespace {

Natives* natives = nullptr;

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
    return VALUEtoSTRING(&environment, &text, value) ? std::string(textOf(&environment, text)) : "?";
}

// --- The user, and objects

VALUE ask(const char*, const char* prompt)
{
    natives->log.push_back("ask " + std::string(view(prompt)));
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
VALUE getText(uint16_t property, VALUE object) { return newText(std::to_string(property) + " of " + objectText(object)); }
VALUE getValue(uint16_t, VALUE object) { return object; }
void setCommandWindow(const char* text) { natives->log.push_back(std::string(view(text))); }
void go(VALUE) { natives->log.push_back("go"); }
VALUE nextPage(uint16_t how, VALUE) { return pageNumbered(how, emptyValue); }
void linkLibrary(uint32_t table, const char* library)
{
    natives->log.push_back("link " + std::string(view(library)) + " " + std::to_string(loadNumber<uint16_t>(PtrOf(table))));
}

// --- Texts that run

uint32_t runText(uint32_t flags, uint32_t resume, const char* text, uint32_t table, uint32_t itSlot, uint32_t recordSlot)
{
    auto* const frame = regionBase + environment.framePointer;
    const std::byte* const code = regionBase + HeapGetHandler(environment.heap, environment.frame);
    const HandlerHeader header = *readRecord<HandlerHeader>({code - handlerHeaderBytes, handlerHeaderBytes});
    compiler::RunningHandler running{
        .packet = &environment,
        .variables = reinterpret_cast<compiler::VariablesRecord*>(frame + int16_t(recordSlot)),
        .variablesSlot = int16_t(recordSlot),
        .itSlot = int16_t(itSlot),
        .messageSlot = int16_t(header.messageSlot),
        .resume = resume,
    };
    if (table)
        running.table = {regionBase + table, loadNumber<uint16_t>(regionBase + table)};
    const compiler::CompiledScript script = compiler::compileScript(view(text), flags | compiler::COMPILE_IN_HANDLER, &running);
    if (!script.block) {
        natives->log.push_back(script.error);
        interp::raiseError(SeverityNumber, 8005);
        return 0;
    }
    return script.code();
}

uint32_t execute(uint32_t resume, const char* text, uint32_t table, uint32_t itSlot, uint32_t recordSlot, uint32_t)
{
    return runText(2, resume, text, table, itSlot, recordSlot);
}
VALUE evaluate(uint32_t resume, const char* text, uint32_t table, uint32_t itSlot, uint32_t recordSlot, uint32_t)
{
    return {runText(3, resume, text, table, itSlot, recordSlot)};
}

// In place of what the runtime has.
template<Routine name, auto function> void replace() { const calls::Entry<name, function> entry; }

}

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
    replace<Routine::CFUNexecute, execute>();
    replace<Routine::CFUNevaluate, evaluate>();
    replace<Routine::GraphicByName, named>();
}

Natives::~Natives()
{
    routineFunctions = before_;
    natives = nullptr;
}
