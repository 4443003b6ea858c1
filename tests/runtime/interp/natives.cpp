#include "natives.h"

#include "base/value/array.h"
#include "base/value/chunks.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "tests/compiler/compile.h"

#include <cmath>

using interp::Number;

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

std::string folded(std::string_view text)
{
    std::string all(text);
    for (char& c : all)
        c = char(characterTable[uint8_t(c)].folded);
    return all;
}

// --- Numbers and texts

Number divide(Number b, Number a) { return Number::of(a.asReal() / b.asReal()); }
Number integerDivide(Number b, Number a) { return Number::of(std::trunc(a.asReal() / b.asReal())); }
Number modulo(Number b, Number a) { return Number::of(a.asReal() - std::floor(a.asReal() / b.asReal()) * b.asReal()); }
Number power(Number b, Number a) { return Number::of(std::pow(a.asReal(), b.asReal())); }
Number add(Number b, Number a) { return Number::of(a.asReal() + b.asReal()); }
Number decrement(Number a) { return Number::of(a.asReal() - 1); }
Number sum(VALUE list)
{
    double all = 0;
    for (uint32_t n = 0; n < STACKgetSize(&environment, list); n++) {
        VALUE item;
        STACKelement(&environment, &item, list, n);
        all += std::stod(textOf(item));
    }
    return Number::of(all);
}

VALUE concatenate(const char* b, const char* a) { return newText(std::string(view(a)).append(view(b))); }
VALUE concatenateWithBlank(const char* b, const char* a) { return newText(std::string(view(a)).append(" ").append(view(b))); }
bool isIn(const char* b, const char* a) { return folded(view(b)).find(folded(view(a))) != std::string::npos; }
bool contains(const char* b, const char* a) { return isIn(a, b); }
bool textsEqual(const char* b, const char* a) { return folded(view(a)) == folded(view(b)); }
bool textsDiffer(const char* b, const char* a) { return !textsEqual(b, a); }
bool valuesEqual(VALUE b, VALUE a) { return folded(textOf(a)) == folded(textOf(b)); }
bool valuesDiffer(VALUE b, VALUE a) { return !valuesEqual(b, a); }
bool isEmpty(VALUE value) { return textOf(value).empty(); }
bool isNotEmpty(VALUE value) { return !isEmpty(value); }

uint16_t countOf(uint16_t type, const char* text)
{
    CHUNKLAST last;
    CdbCHUNKlast(type, text ? text : "", uint16_t(view(text).size()), &last);
    return last.count;
}
int16_t charCount(const char* text) { return int16_t(view(text).size()); }
int16_t wordCount(const char* text) { return int16_t(countOf(ChunkWord, text)); }

VALUE formatNumber(uint16_t mode, const char* to, const char* from, VALUE value)
{
    natives->log.push_back("format " + textOf(value) + " " + std::to_string(mode) + " <" + std::string(view(from)) + "> <"
        + std::string(view(to)) + ">");
    return value;
}

// --- Arrays

uint16_t elementBytes(uint16_t type) { return type ? interp::nativeSize(uint8_t(type)).width : uint16_t{4}; }

VALUE createArray(uint16_t type, uint16_t count, const uint32_t* more)
{
    std::vector<uint16_t> sizes(more, more + (count & 0xFF));
    VALUE array;
    VALUEnewArray(&environment, &array, type, elementBytes(type), count & 0xFF, sizes[0] ? sizes.data() : nullptr);
    return array;
}

VALUE redeclareArray(VALUE array, uint16_t, uint16_t, const uint32_t*) { return array; }

template<class T> T getElement(VALUE array, uint16_t count, const uint32_t* more)
{
    const std::vector<uint16_t> indexes(more, more + (count & 0xFF));
    T element{};
    ValueArrayGet(&environment, &element, array, uint16_t(indexes.size()), indexes.data());
    return element;
}

template<class T> void setElement(VALUE array, T element, uint16_t count, const uint32_t* more)
{
    const std::vector<uint16_t> indexes(more, more + (count & 0xFF));
    ValueArraySet(&environment, array, uint16_t(indexes.size()), indexes.data(), &element);
}
void setWord(VALUE array, VALUE element, uint16_t count, const uint32_t* more)
{
    setElement(array, uint16_t(element.word), count, more);
}

template<class Action> void eachElement(VALUE array, Action&& action)
{
    ARRAYINFO info;
    ValueArrayInfo(&environment, array, &info);
    std::vector<uint16_t> indexes(info.sizes.size(), 1);
    for (size_t n = 0; n < indexes.size();) {
        action(indexes);
        for (n = 0; n < indexes.size() && indexes[n]++ == info.sizes[n]; n++)
            indexes[n] = 1;
    }
}

void copyArray(VALUE to, VALUE from)
{
    eachElement(from, [&](const std::vector<uint16_t>& indexes) {
        uint64_t element[2] = {};
        ValueArrayGet(&environment, element, from, uint16_t(indexes.size()), indexes.data());
        ValueArraySet(&environment, to, uint16_t(indexes.size()), indexes.data(), element);
    });
}

void fillArray(VALUE value, VALUE array)
{
    const int32_t number = std::stoi(textOf(value));
    eachElement(array, [&](const std::vector<uint16_t>& indexes) {
        ValueArraySet(&environment, array, uint16_t(indexes.size()), indexes.data(), &number);
    });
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

template<Routine name, auto function> void provide()
{
    if (!routineFunctions[size_t(name)])
        replace<name, function>();
}

}

Natives::Natives() : before_(routineFunctions)
{
    natives = this;
    provide<Routine::Add, add>();
    provide<Routine::Divide, divide>();
    provide<Routine::IntegerDivide, integerDivide>();
    provide<Routine::Modulo, modulo>();
    provide<Routine::Power, power>();
    provide<Routine::Decrement, decrement>();
    provide<Routine::Sum, sum>();
    provide<Routine::Concatenate, concatenate>();
    provide<Routine::ConcatenateWithBlank, concatenateWithBlank>();
    provide<Routine::IsIn, isIn>();
    provide<Routine::Contains, contains>();
    provide<Routine::TextsEqual, textsEqual>();
    provide<Routine::TextsNotEqual, textsDiffer>();
    provide<Routine::ValuesEqual, valuesEqual>();
    provide<Routine::ValuesNotEqual, valuesDiffer>();
    provide<Routine::IsEmpty, isEmpty>();
    provide<Routine::IsNotEmpty, isNotEmpty>();
    provide<Routine::CharCount, charCount>();
    provide<Routine::WordCount, wordCount>();
    provide<Routine::ConvertNumber, formatNumber>();
    provide<Routine::ArrayCreate, createArray>();
    provide<Routine::ArrayRedeclare, redeclareArray>();
    provide<Routine::ArrayGetWord, getElement<uint16_t>>();
    provide<Routine::ArrayGetDword, getElement<uint32_t>>();
    provide<Routine::ArrayGetNumber, getElement<Number>>();
    provide<Routine::ArrayGetValue, getElement<VALUE>>();
    provide<Routine::ArraySetWord, setWord>();
    provide<Routine::ArraySetDword, setElement<uint32_t>>();
    provide<Routine::ArraySetNumber, setElement<Number>>();
    provide<Routine::ArraySetValue, setElement<VALUE>>();
    provide<Routine::ArrayCopy, copyArray>();
    provide<Routine::FillWithValue, fillArray>();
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
