// The format that all paragraphs of the current text share, and its numbers as scripts have them.

#include "base/text/inner/lines.h"

#include "base/store/stored.h"
#include "base/text/inner/linetable.h"
#include "base/value/errors.h"
#include "base/value/stack.h"
#include "generated/scripterror.h"

namespace text {

VALUE listOfNumbers(STATUS* status, ENVPACKET* packet, std::span<const int32_t> numbers)
{
    VALUE list = emptyValue;
    const bool made =
        numbers.empty() || VALUEstackFromIntegerArray(packet, &list, numbers.data(), uint16_t(numbers.size()), 4, 1);
    *status = STATUS(made ? Status::Ok : Status::NoMemory);
    return made ? list : emptyValue;
}

PARAGRAPHFORMAT wwGetParaFormat()
{
    const FieldRecord& field = wwField();
    return {field.leftIndent,           field.rightIndent,  field.firstIndent,         uint8_t(field.alignment & 3),
            uint8_t(field.spacing & 3), field.tabType == 1, uint16_t(field.tabSpacing)};
}

void wwSetParaFormat(const PARAGRAPHFORMAT& format)
{
    FieldRecord& field = wwField();
    field.leftIndent = format.leftIndent;
    field.rightIndent = format.rightIndent;
    field.firstIndent = format.firstIndent;
    field.alignment = field.noWrap ? 0 : format.alignment & 3;
    field.spacing = format.spacing & 3;
    field.tabType = format.decimalTabs;
    field.tabSpacing = int16_t(format.tabSpacing);
    wwMarkLayoutStale();
    touch(&field);
}

VALUE wwIndentsToStack(STATUS* status, ENVPACKET* packet)
{
    const int32_t indents[] = {wwField().firstIndent, wwField().leftIndent, wwField().rightIndent};
    return listOfNumbers(status, packet, indents);
}

bool wwIndentsFromStack(ENVPACKET* packet, VALUE list)
{
    int32_t indents[3];
    if (kindOf(list) != KindStack || STACKgetSize(packet, list) != std::size(indents)) {
        CDBsetPLErr(packet, SeverityValue, ScriptError::ValueNotValidHere, list);
        return false;
    }
    if (!VALUEstackToIntegerArray(packet, list, indents, sizeof *indents, 1, std::size(indents)))
        return false;
    PARAGRAPHFORMAT format = wwGetParaFormat();
    format.firstIndent = clamp16(indents[0]);
    format.leftIndent = clamp16(indents[1]);
    format.rightIndent = clamp16(indents[2]);
    wwSetParaFormat(format);
    return true;
}

VALUE wwLineStartsToStack(STATUS* status, ENVPACKET* packet)
{
    std::vector<int32_t> starts;
    for (int run = 0; run < wwRunCount(); run++)
        starts.push_back(wwRunStart(run) + 1);
    return listOfNumbers(status, packet, starts);
}

}
