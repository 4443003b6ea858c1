// The selected lines of lists. They are marks in the line table, and so are not saved.

#include "base/text/inner/caret.h"

#include "base/text/inner/linetable.h"

#include <algorithm>

namespace base {
namespace {

// Without their line breaks.
std::vector<std::string_view> textLines(std::string_view text)
{
    // Two breaks give three lines, so an empty text has one empty line. The views point into the
    // given text, which must stay in place while they are used.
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

void TextLines::setLineSelected(int number, bool selected)
{
    if (number < 0 || number >= lineCount() || line(number).selected == selected)
        return;
    ensureLineTable().lines[size_t(number)].selected = selected;
}

void TextLines::clearSelectedLines(std::span<const uint32_t> lines)
{
    // An empty list stands for all lines, not for none.
    if (lines.empty())
        forgetChosenLines(*record_, holder_);
    for (const uint32_t line : lines)
        setLineSelected(LOWORD(line), false);
}

int TextLines::firstSelectedLine() const
{
    for (int number = 0; number < lineCount(); number++)
        if (line(number).selected)
            return number;
    return -1;
}

Status keepChosenLines(TextLines& text, const std::function<Status()>& change)
{
    const std::vector<size_t> chosen = text.chosenLines();
    if (chosen.empty())
        return change();
    // A copy, because the change may move or overwrite the characters that the views of the old
    // lines point at.
    const std::string textBefore(text.text());
    const std::vector<std::string_view> before = textLines(textBefore);
    TRY(change());
    const std::vector<std::string_view> now = textLines(text.text());
    const size_t same = size_t(std::ranges::mismatch(before, now).in1 - before.begin());
    const auto fromEnd = std::mismatch(before.rbegin(), before.rend(), now.rbegin(), now.rend()).first;
    // Lines counted from the front must not count again from the end. From "a, a" to "a, a, a"
    // both counts are 2, and the one from the end is cut to 0.
    const size_t sameAtEnd = std::min(size_t(fromEnd - before.rbegin()), std::min(before.size(), now.size()) - same);

    std::vector<size_t> kept;
    for (const size_t line : chosen)
        if (line < same)
            kept.push_back(line);
        else if (line + sameAtEnd >= before.size())
            kept.push_back(line + now.size() - before.size());
    text.chooseLines(kept);
    return Status::Ok;
}

int CurrentText::selectLines(std::span<const uint32_t> lines)
{
    const int before = firstSelectedLine();
    const bool takesOne = !record_->selectsSeveral;
    clearSelectedLines();
    int chosen = -1;
    // Numbers behind the last line are passed over. A list with one choice takes the first that
    // fits; with several, the last one is answered.
    for (const uint32_t line : lines)
        if (LOWORD(line) < lineCount() && !(takesOne && chosen >= 0))
            setLineSelected(chosen = LOWORD(line), true);

    // An empty request sends the caret line to the top line, while one without a usable number
    // leaves it alone.
    if (isFocusField() && (chosen >= 0 || lines.empty())) {
        const int caretLine = selection().caretLine;
        selectCaretLine(chosen >= 0 ? chosen : topLine());
        if (caretLine != selection().caretLine)
            damageFocusLine(caretLine, selection().caretLine);
    }
    if (!takesOne || !actsAsList())
        damageAll();
    else if (chosen != before)
        damageFocusLine(before, chosen);
    return chosen;
}

void CurrentText::selectCaretLine(int number)
{
    if (!isFocusField())
        return;
    // The selection covers the line with its break. This moves the caret line and leaves the marks
    // of chosen lines as they are.
    selection().anchor = uint16_t(line(number).first);
    selection().caret = uint16_t(nextLineStart(number));
    orderSelection();
    placeCaret(number);
}

void CurrentText::moveFocusLine(int line)
{
    const int old = selection().caretLine;
    selectCaretLine(line);
    setTopLine(topLineShowing(line));
    if (line != old)
        damageFocusLine(old, line);
}

Result<VALUE> selectedLinesToStack(const TextLines& text, ENVPACKET* packet)
{
    std::vector<int32_t> numbers;
    for (int line = 0; line < text.lineCount(); line++)
        if (text.line(line).selected)
            numbers.push_back(line + 1);
    return listOfNumbers(packet, numbers);
}

}
