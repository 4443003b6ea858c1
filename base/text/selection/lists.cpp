// The selected lines of lists. They are marks in the line table, and so are not saved.

#include "base/text/inner/caret.h"

#include "base/text/inner/linetable.h"
#include "base/text/inner/painting.h"
#include "base/text/inner/scrolling.h"
#include "platform/text.h"

#include <algorithm>

namespace text {

namespace {

// Without their line breaks.
std::vector<std::string_view> textLines(std::string_view text)
{
    std::vector<std::string_view> lines;
    while (true) {
        const size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        line.remove_suffix(line.ends_with('\r'));
        lines.push_back(line);
        if (end == text.npos)
            return lines;
        text.remove_prefix(end + 1);
    }
}

}

void wwSetLineSelected(int line, bool selected)
{
    if (line < 0 || line >= wwLineCount() || wwLine(line).selected == selected)
        return;
    ensureLineTable().lines[size_t(line)].selected = selected;
}

void wwClearSelectedLines(std::span<const uint32_t> lines)
{
    if (lines.empty())
        forgetChosenLines();
    for (const uint32_t line : lines)
        wwSetLineSelected(LOWORD(line), false);
}

Status keepChosenLines(const std::function<Status()>& change)
{
    const std::vector<size_t> chosen = chosenLines();
    if (chosen.empty())
        return change();
    const std::string textBefore(wwText());
    const std::vector<std::string_view> before = textLines(textBefore);
    TRY(change());
    const std::vector<std::string_view> now = textLines(wwText());
    const size_t same = size_t(std::ranges::mismatch(before, now).in1 - before.begin());
    const auto fromEnd = std::mismatch(before.rbegin(), before.rend(), now.rbegin(), now.rend()).first;
    const size_t sameAtEnd = std::min(size_t(fromEnd - before.rbegin()), std::min(before.size(), now.size()) - same);

    std::vector<size_t> kept;
    for (const size_t line : chosen)
        if (line < same)
            kept.push_back(line);
        else if (line + sameAtEnd >= before.size())
            kept.push_back(line + now.size() - before.size());
    chooseLines(kept);
    return Status::Ok;
}

int wwSelectLines(std::span<const uint32_t> lines)
{
    const int before = wwFirstSelectedLine();
    const bool takesOne = !wwField().selectsSeveral;
    wwClearSelectedLines();
    int chosen = -1;
    for (const uint32_t line : lines)
        if (LOWORD(line) < wwLineCount() && !(takesOne && chosen >= 0))
            wwSetLineSelected(chosen = LOWORD(line), true);

    if (wwIsFocusField() && (chosen >= 0 || lines.empty())) {
        const int caretLine = wwSelection().caretLine;
        wwSelectCaretLine(chosen >= 0 ? chosen : wwField().topLine.get());
        if (caretLine != wwSelection().caretLine)
            wwDamageFocusLine(caretLine, wwSelection().caretLine);
    }
    if (!takesOne || !wwActsAsList())
        wwDamageAll();
    else if (chosen != before)
        wwDamageFocusLine(before, chosen);
    return chosen;
}

void wwSelectCaretLine(int line)
{
    if (!wwIsFocusField())
        return;
    wwSelection().anchor = uint16_t(wwLine(line).first);
    wwSelection().caret = uint16_t(wwNextLineStart(line));
    wwOrderSelection();
    wwPlaceCaret(line);
}

void wwMoveFocusLine(int line)
{
    const int old = wwSelection().caretLine;
    wwSelectCaretLine(line);
    wwSetTopLine(wwTopLineShowing(line));
    if (line != old)
        wwDamageFocusLine(old, line);
}

VALUE wwSelectedLinesToStack(STATUS* status, ENVPACKET* packet)
{
    std::vector<int32_t> numbers;
    for (int line = 0; line < wwLineCount(); line++)
        if (wwLine(line).selected)
            numbers.push_back(line + 1);
    return listOfNumbers(status, packet, numbers);
}

int wwFirstSelectedLine()
{
    for (int line = 0; line < wwLineCount(); line++)
        if (wwLine(line).selected)
            return line;
    return -1;
}

int wwFindLineByChar(uint8_t character, int from)
{
    for (int step = 1; step < wwLineCount(); step++)
        if (const int line = (from + step) % wwLineCount();
            CharUpper(char(wwTextCharAt(wwLine(line).first))) == CharUpper(char(character)))
            return line;
    return from;
}

}
