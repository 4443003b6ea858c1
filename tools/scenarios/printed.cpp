// Asks poppler's programs what a PDF holds.

#include "tools/scenarios/printed.h"

#include "platform/text.h"

#include <cmath>
#include <sstream>

using platform::Format;

namespace scenarios {
namespace {

// Each question runs one of poppler's programs through the shell on print.pdf in the folder
// VELLUMIA_HOME, and picks the answer out of what the program prints. Nothing is kept between
// calls, so each sees the document as it is then. Errors of the programs are dropped: a missing
// document shows as an empty answer.
std::string askPoppler(const std::string& command, const char* output = "")
{
    FILE* const answer = popen((command + R"( "$VELLUMIA_HOME/print.pdf" 2>/dev/null )" + output).c_str(), "r");
    std::string text;
    for (int c; (c = std::fgetc(answer)) != EOF;)
        text += char(c);
    pclose(answer);
    return text;
}

// Gives 0 when the label is missing. The number ends where its digits do, so "595 x 842" gives
// 595.
double numberBehind(const std::string& text, std::string_view label, size_t from = 0)
{
    const size_t at = text.find(label, from);
    return at == text.npos ? 0 : std::atof(&text[at + label.size()]);
}

}

std::string wordsOf(const std::string& text)
{
    std::istringstream in(text);
    std::string words;
    for (std::string word; in >> word;)
        words += (words.empty() ? "" : " ") + word;
    return words;
}

std::string printedSheets()
{
    const std::string facts = askPoppler("pdfinfo");
    if (facts.empty())
        return "nothing";
    // The height is looked for from the page size on, as a title may hold " x " too.
    return Format("%d sheets of %d,%d", int(numberBehind(facts, "Pages:")), int(numberBehind(facts, "Page size:")),
                  int(numberBehind(facts, " x ", facts.find("Page size:"))));
}

std::string printedWords(int sheet)
{
    return wordsOf(askPoppler(Format("pdftotext -raw -f %d -l %d", sheet, sheet), "-"));
}

std::string printedPlace(const std::string& word)
{
    const std::string boxes = askPoppler("pdftotext -raw -bbox -r 300", "-");
    // The brackets make it a whole word; its edges stand in the tag that opens just before.
    const size_t at = boxes.find('>' + word + '<');
    if (at == boxes.npos)
        return "nowhere";
    const auto edge = [&](const char* name) {
        return int(std::lround(numberBehind(boxes, name, boxes.rfind('<', at))));
    };
    return Format("%d,%d", edge("xMin=\""), edge("xMax=\""));
}

std::string printedPixel(int sheet, int x, int y)
{
    const std::string picture =
        askPoppler(Format("pdftoppm -r 300 -aaVector no -f %d -l %d -x %d -y %d -W 1 -H 1", sheet, sheet, x, y));
    // However long the picture's header is, its one pixel is the last three bytes.
    if (picture.size() < 3)
        return "nothing";
    const auto* const colour = reinterpret_cast<const uint8_t*>(&picture[picture.size() - 3]);
    return Format("%d,%d,%d", colour[0], colour[1], colour[2]);
}

}
