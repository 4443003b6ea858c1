// The format that all paragraphs of a text share, and its numbers as scripts have them.

#include "base/text/inner/lines.h"

#include "base/model/stored.h"
#include "base/text/inner/linetable.h"
#include "base/value/errors.h"
#include "base/value/stack.h"
#include "generated/scripterror.h"

namespace base {

// Carries the paragraph settings that a whole text shares between its field record, a
// PARAGRAPHFORMAT and number lists for scripts. New indents are put into the format read from the
// record and the whole format is stored again, so that they take the one path that also marks the
// layout stale. Both lists for scripts are built by one helper, which gives the empty value for no
// numbers and NoMemory when the list cannot be made.
Result<VALUE> listOfNumbers(ENVPACKET* packet, std::span<const int32_t> numbers)
{
    VALUE list = emptyValue;
    const bool made =
        numbers.empty() || VALUEstackFromIntegerArray(packet, &list, numbers.data(), uint16_t(numbers.size()), 4, 1);
    return made ? Result(list) : Status::NoMemory;
}

PARAGRAPHFORMAT getParaFormat(const StoredText& text)
{
    const FieldRecord& field = text.field();
    return {field.leftIndent,           field.rightIndent,  field.firstIndent,         uint8_t(field.alignment & 3),
            uint8_t(field.spacing & 3), field.tabType == 1, uint16_t(field.tabSpacing)};
}

void setParaFormat(StoredText& text, const PARAGRAPHFORMAT& format)
{
    FieldRecord& field = text.field();
    field.leftIndent = format.leftIndent;
    field.rightIndent = format.rightIndent;
    field.firstIndent = format.firstIndent;
    // Text that does not wrap is stored with alignment 0, so an alignment asked for here is lost
    // and does not come back when wrapping is turned on.
    field.alignment = field.noWrap ? 0 : format.alignment & 3;
    field.spacing = format.spacing & 3;
    field.tabType = format.decimalTabs;
    field.tabSpacing = int16_t(format.tabSpacing);
    text.markLayoutStale();
    touch(&field);
}

Result<VALUE> indentsToStack(const StoredText& text, ENVPACKET* packet)
{
    // First, left, right: indentsFromStack expects the same order.
    const int32_t indents[] = {text.field().firstIndent, text.field().leftIndent, text.field().rightIndent};
    return listOfNumbers(packet, indents);
}

bool indentsFromStack(StoredText& text, ENVPACKET* packet, VALUE list)
{
    int32_t indents[3];
    // The count must match before the numbers are copied, as the array has room for just three.
    if (kindOf(list) != KindStack || STACKgetSize(packet, list) != std::size(indents)) {
        CDBsetPLErr(packet, SeverityValue, ScriptError::ValueNotValidHere, list);
        return false;
    }
    if (!VALUEstackToIntegerArray(packet, list, indents, sizeof *indents, 1, std::size(indents)))
        return false;
    PARAGRAPHFORMAT format = getParaFormat(text);
    format.firstIndent = clamp16(indents[0]);
    format.leftIndent = clamp16(indents[1]);
    format.rightIndent = clamp16(indents[2]);
    setParaFormat(text, format);
    return true;
}

Result<VALUE> lineStartsToStack(const StoredText& text, ENVPACKET* packet)
{
    std::vector<int32_t> starts;
    // Scripts count characters from 1, so a run at offset 0 is given as 1.
    for (int run = 0; run < text.runCount(); run++)
        starts.push_back(text.runStart(run) + 1);
    return listOfNumbers(packet, starts);
}

}
