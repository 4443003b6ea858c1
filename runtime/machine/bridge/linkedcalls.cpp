// Calls of linked functions. The stub that the compiler made converts the arguments to words on the
// machine's stack, and names the function by a number. What the words are, we read from the stub too.
//
// No address in a book is ever called, and no pointer of a library reaches a script: one that leads
// outside the address region becomes a small number, which only linked functions understand.

#include "runtime/machine/inner/linked.h"

#include "base/value/typecodes.h"
#include "common/guards.h"
#include "pcode/block.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/quickvalues.h"
#include "runtime/shared/needs.h"
#include "util/resultblocks.h"

#include <algorithm>
#include <map>

using namespace pcode;

namespace runtime {
namespace {

std::map<uint32_t, std::weak_ptr<LinkedFunction>>& functionsByNumber()
{
    // Never destroyed: the functions strike themselves out when they go.
    static auto& functions = *new std::map<uint32_t, std::weak_ptr<LinkedFunction>>;
    return functions;
}

uint32_t lastNumber = 0;

// Number n + 1 stands for the n-th. The addresses of the region begin above these numbers.
std::vector<void*> foreignPointers;

// Nothing, with an error: all numbers are taken, until no library is linked any more.
std::optional<Addr32> addressForScripts(void* pointer)
{
    if (!pointer || PtrOf(AddrOf(pointer)) == pointer)
        return AddrOf(pointer);
    const auto index = size_t(std::ranges::find(foreignPointers, pointer) - foreignPointers.begin());
    if (index + 1 >= slotBytes) {
        raiseError(SeverityNumber, ScriptError::NoMemory);
        return std::nullopt;
    }
    if (index == foreignPointers.size())
        foreignPointers.push_back(pointer);
    return Addr32(index + 1);
}

// Nothing: it names no memory.
std::optional<void*> pointerAt(Addr32 address)
{
    if (address == 0 || InRegion(address, 1))
        return PtrOf(address);
    return address <= foreignPointers.size() ? std::optional(foreignPointers[address - 1]) : std::nullopt;
}

// 0 for what no linked function takes or answers.
char letterOf(uint8_t typeCode)
{
    switch (typeCode) {
    case TypeCode::Long:
        return 'i';
    case TypeCode::Dword:
        return 'u';
    case TypeCode::Float:
        return 'f';
    case KindDouble:
        return 'd';
    case TypeCode::Pointer:
        return 'p';
    case KindString:
        return 't';
    default:
        return 0;
    }
}

// The result's type stands in the place of the function's number: 0 in old books, else the number of its word in
// words.def and 1 more, but for FLOAT.
uint32_t resultType(const uint8_t* call) { return loadNumber<uint32_t>(call + 1); }

// By the instruction behind the call. That for a number with a fraction doesn't tell its width.
char resultLetter(const uint8_t* call)
{
    const uint8_t* const next = call + opcodes[OP_CALL_NATIVE32].length();
    switch (*next) {
    case OP_PUSH_DWORD:
        return 'v';
    case OP_ADJUST_STACK:
        return resultType(call) == TypeCode::Float ? 'f' : 'd';
    case OP_STRING_RESULT:
        return 't';
    case OP_FROM_NATIVE32:
        return letterOf(next[1]);
    default:
        return 0;
    }
}

// What C leaves in the upper bits of a small result means nothing.
uint32_t cutToType(uint32_t result, uint32_t type)
{
    constexpr uint32_t character = 1, byte = 2, word = 4;
    switch (type) {
    case character:
        return uint32_t(int8_t(result));
    case byte:
        return uint8_t(result);
    case word:
        return uint16_t(result);
    default:
        return result;
    }
}

// The stub's arguments stand in the running frame behind three words.
VALUE givenArgument(size_t index) { return {static_cast<const uint32_t*>(PtrOf(environment.framePointer))[3 + index]}; }

// The variable that an instruction of the caller puts on the stack; null: it does something else.
VALUE* variableLoadedAt(uint32_t at)
{
    const Call& caller = *topCall;
    const uint8_t* const operands = &caller.code->bytes[at + 1];
    uint8_t* const inFrame = caller.frame + loadNumber<int16_t>(operands);
    switch (operands[-1]) {
    case OP_LOAD_LOCAL32:
        return reinterpret_cast<VALUE*>(inFrame);
    case OP_LOAD_OUTER32:
        return static_cast<VALUE*>(PtrOf(loadNumber<uint32_t>(inFrame) + uint32_t(loadNumber<int16_t>(operands + 2))));
    case OP_LOAD_SYSVAR:
        return findVariable(*placeIn(*caller.code, at).next);
    default:
        return nullptr;
    }
}

// Which arguments are variables, and no more than that. The caller's code tells, by what each instruction leaves on the
// stack: the last one before the call pushed the objects that it goes to, those before them the first argument.
std::vector<VALUE*> variablesGiven(size_t count)
{
    const Code& caller = *topCall->code;
    const auto before = [&](uint32_t at) {
        while (at > 0 && !caller.checked.startsAt(--at)) {}
        return at;
    };
    std::vector<VALUE*> variables;
    int above = sizeof(MessageObjects);
    for (uint32_t at = before(caller.placeOf(topCall->next)); variables.size() < count && at > 0;) {
        at = before(at);
        const Effect effect = effectOf(&caller.bytes[at], {});
        if (above == 0 && effect.leaves && caller.bytes[at] != OP_COPY_IF_SHARED) {
            VALUE* const variable = variableLoadedAt(at);
            variables.push_back(variable && *variable == givenArgument(variables.size()) ? variable : nullptr);
            above = sizeof(VALUE);
        }
        above += effect.takes - effect.leaves;
    }
    variables.resize(count);
    return variables;
}

// Characters that a text in the heap has room for.
uint32_t roomOfText(const char* object) { return std::min(roomOfObject(object) - lengthWord - 1, longestString); }

// With all its room: scripts fill a variable with blanks once, and let functions write into it again and again.
VALUE copyWithRoom(VALUE text)
{
    VALUE copy;
    const char* const object = findText(text);
    if (!object)
        return VALUEcopy(&environment, &copy, currentFrame, text) ? copy : VALUE();
    const bool isGlobal = HeapValueToFrame(environment.heap, text) == 0;
    const Replaced frame(environment.frame, isGlobal ? uint16_t{0} : environment.frame);
    char* const characters = reserveString(&environment, &copy, roomOfText(object));
    if (!characters)
        return {};
    std::memcpy(characters - lengthWord, object, lengthWord + roomOfText(object));
    return copy;
}

// A function may write into its text. That changes the variable that was given, and nothing else. False: memory is
// short.
bool giveOwnText(VALUE given, VALUE* variable, void** text)
{
    VALUE own = variable ? *variable : given;
    // One that is given twice has its own already.
    if (own == given && (own = copyWithRoom(given)) == VALUE())
        return false;
    if (variable)
        *variable = own;
    *text = const_cast<char*>(textOf(&environment, own).data());
    return true;
}

// Where the function has ended it. What stands behind that stays, for the next function.
void endText(void* text)
{
    auto* const characters = static_cast<char*>(text);
    char* const object = characters - lengthWord;
    const size_t length = strnlen(characters, roomOfText(object));
    characters[length] = 0;
    store(object, uint16_t(length));
}

// In every form that the function may want it in.
std::optional<NativeValue> takeArgument(char letter, const uint32_t*& words)
{
    NativeValue value;
    if (letter == 'f' || letter == 'd') {
        value.real = letter == 'f' ? loadNumber<float>(words) : loadNumber<double>(words);
        value.integer = int64_t(std::clamp<double>(value.real == value.real ? value.real : 0, INT32_MIN, UINT32_MAX));
    } else {
        value.integer = letter == 'i' ? int64_t{int32_t(*words)} : int64_t{*words};
        value.real = double(value.integer);
    }
    if (letter == 'p' || letter == 't') {
        const std::optional<void*> pointer = pointerAt(*words);
        if (!pointer)
            return std::nullopt;
        // The machine has an empty text as address 0. An earlier function may have written into this one.
        static char emptyText;
        emptyText = 0;
        value.pointer = letter == 't' && !*pointer ? &emptyText : *pointer;
    }
    words += letter == 'd' ? 2 : 1;
    return value;
}

// Libraries of the system answer a result block or an error number, which 32 bits hold; others the text.
uint32_t textResult(const NativeValue& result)
{
    if (uint64_t(result.integer) <= UINT32_MAX)
        return uint32_t(result.integer);
    return OSSTRING32_Create(static_cast<const char*>(result.pointer), 0, nullptr);
}

}

std::shared_ptr<LinkedFunction> LinkedFunction::make(std::shared_ptr<LinkedLibrary> library, const LinkedEntry& entry)
{
    auto function = std::make_shared<LinkedFunction>();
    if (!function->readSignature(entry))
        return nullptr;
    function->stub_ = GlobalBlock(GlobalAlloc(GHND, entry.stub.size()));
    if (!function->stub_)
        return nullptr;
    function->library_ = std::move(library);
    function->address_ = entry.address;
    function->number_ = ++lastNumber;
    std::ranges::copy(entry.stub, function->stub_.bytes().begin());
    storeNumber<uint32_t>(&function->stub_.bytes()[entry.numberAt], function->number_);
    functionsByNumber()[function->number_] = function;
    return function;
}

LinkedFunction::~LinkedFunction() { functionsByNumber().erase(number_); }

bool LinkedFunction::readSignature(const LinkedEntry& entry)
{
    const std::span code(reinterpret_cast<const uint8_t*>(entry.stub.data()), entry.stub.size());
    const Result<CheckedCode> checked = checkCode(code, CodeOrigin::Stub);
    const auto callAt = uint32_t(entry.numberAt - 1);
    if (!checked || !checked->startsAt(callAt) || code[callAt] != OP_CALL_NATIVE32)
        return false;
    // The last argument is converted first.
    for (size_t at = 0; at < callAt; at += opcodes[code[at]].length())
        if (code[at] == OP_TO_NATIVE)
            declared_.insert(declared_.begin(), letterOf(code[at + 1]));
    declared_.insert(declared_.begin(), resultLetter(&code[callAt]));
    actual_ = entry.signature ? entry.signature : declared_;
    std::ranges::replace(actual_, 't', 'p');
    resultType_ = resultType(&code[callAt]);
    return declared_.find('\0') == declared_.npos;
}

bool LinkedFunction::call(LinkedCall& call) const
{
    const std::string_view letters = std::string_view(declared_).substr(1);
    const std::vector<VALUE*> variables = variablesGiven(letters.size());
    const uint32_t* words = call.stack;
    std::vector<NativeValue> arguments;
    std::vector<void*> ownTexts;
    for (const char letter : letters) {
        std::optional<NativeValue> argument = takeArgument(letter, words);
        if (!argument)
            return false;
        if (const VALUE given = givenArgument(arguments.size()); letter == 't' && isString(given)) {
            if (!giveOwnText(given, variables[arguments.size()], &argument->pointer))
                return false;
            ownTexts.push_back(argument->pointer);
        }
        arguments.push_back(*argument);
    }
    const std::optional<NativeValue> result = CallNative(address_, actual_.c_str(), arguments);
    if (!result)
        return false;
    std::ranges::for_each(ownTexts, endText);
    const bool isFloating = actual_[0] == 'f' || actual_[0] == 'd';
    call.argumentBytes = uint32_t(words - call.stack) * sizeof *words;
    call.floating = isFloating ? result->real : double(result->integer);
    if (declared_[0] == 'p' && actual_[0] == 'p') {
        const std::optional<Addr32> address = addressForScripts(result->pointer);
        call.result = address.value_or(0);
        return address.has_value();
    }
    if (declared_[0] == 't')
        call.result = actual_[0] == 'p' ? textResult(*result) : uint32_t(result->integer);
    else
        call.result = cutToType(uint32_t(result->integer), resultType_);
    return true;
}

void forgetForeignPointers() { foreignPointers.clear(); }

int callLinkedFunction(uint32_t number, LinkedCall* call)
{
    const auto known = functionsByNumber().find(number);
    if (known == functionsByNumber().end())
        return 0;
    // It may run scripts that unlink it. The machine runs the rest of the stub from its own translation.
    const std::shared_ptr<LinkedFunction> function = known->second.lock();
    const HeapSection section(environment.heap);
    if (function->call(*call))
        return 1;
    raiseError(SeverityNumber, ScriptError::WrongLinkedArgument);
    return 0;
}

int IsLinkedStubPointer(Addr32 address)
{
    return std::ranges::any_of(functionsByNumber(),
                               [&](const auto& known) { return known.second.lock()->holds(address); });
}

}
