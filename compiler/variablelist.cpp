// Variables of a suspended handler as the debugger shows and changes them. The
// slots belong to the machine; whatever lies in them is looked at before it is
// taken for a value.

#include "compiler/inner/variablelist.h"

#include "base/value/convert.h"
#include "base/value/heap.h"
#include "compiler/inner/conversions.h"
#include "platform/window.h"

namespace compiler {
namespace {

// The client whose heap it is keeps the system variables.
constexpr uint32_t readVariable = 2, writeVariable = 5;

VALUE systemValue(ENVPACKET* packet, const NamedVariable& variable)
{
    const std::string key = systemVariableKey(variable.record.type, variable.name);
    uint32_t handle = 0xFFFFFFFF;
    const HEAPCALLBACK client = heapCallbackOf(packet->heap);
    return {client ? uint32_t(client(readVariable, ARG(key.data()), ARG(&handle))) : emptyValue.word};
}

// Into a native slot, in the form that compiled code uses.
void storeNative(int type, std::byte* cell, const CDatum& datum)
{
    switch (valueType(type).family) {
    case TypeClass::Number:
        storeNumber<uint64_t>(cell, datum.either.isLong != 0);
        if (datum.either.isLong)
            storeNumber<int64_t>(cell + 8, datum.either.integer);
        else
            storeNumber<double>(cell + 8, datum.either.real);
        break;
    case TypeClass::Floating:
        storeNumber<double>(cell, datum.real);
        break;
    case TypeClass::Object:
        storeNumber<uint32_t>(cell, uint32_t(packPoint(int(datum.point.x), int(datum.point.y))));
        break;
    default:
        storeNumber<uint32_t>(cell, uint32_t(datum.number));
    }
}

}

void addRow(ENVPACKET* packet, HWND list, const char* label, VALUE text, VALUE value)
{
    const char* const characters = VALUEstringPOINTER(packet, text);
    const VariableRow row{label, characters ? characters : "", value};
    const LRESULT index = SendMessage(list, addRowMessage, 0, LPARAM(&row));
    SendMessage(list, showRowMessage, WPARAM(index), 1);
}

void listVariable(ENVPACKET* packet, HWND list, const NamedVariable& variable, const std::byte* cells)
{
    const StoredVariable& record = variable.record;
    const std::string label = std::string(1, "ALS"[int(record.storage())]) + "  " + std::string(variable.name);
    const std::byte* const cell = cells + record.slot;
    VALUE value = noValue, text;
    if (record.storage() == Storage::Local && record.type < 0) {
        text = nativeCellText(packet, record.type, cell);
    } else {
        value = record.storage() == Storage::System ? systemValue(packet, variable) : VALUE{loadNumber<uint32_t>(cell)};
        const bool valid = record.storage() != Storage::Local || VALUEvalidate(packet, value);
        text = valid ? shownText(packet, value) : emptyValue;
        value = valid ? value : noValue;
    }
    addRow(packet, list, label.c_str(), text, value);
}

bool setVariable(ENVPACKET* packet, const NamedVariable& variable, std::byte* cells, VALUE value)
{
    const StoredVariable& record = variable.record;
    const auto code = uint16_t(valueType(record.type).code);
    if (record.storage() == Storage::System) {
        const HEAPCALLBACK client = heapCallbackOf(packet->heap);
        return client && client(writeVariable, ARG(systemVariableKey(type::Value, variable.name).data()), value.word);
    }

    std::byte* const cell = cells + record.slot;
    if (record.storage() == Storage::Local && record.type < 0) {
        CDatum datum;
        if (!VALUEasC(packet, code, &datum, value))
            return false;
        storeNative(record.type, cell, datum);
        return true;
    }
    const bool any = record.type == type::Void || record.type == type::Value || record.type == type::String;
    if (!any && !VALUEas(packet, code, &value, value))
        return false;
    storeNumber<uint32_t>(cell, value.word);
    return true;
}

}
