// The box of the command request: a text and one to three buttons, in a dialog that is
// made to fit them.

#include "runtime/dialogs/prompts.h"

#include "common/guards.h"
#include "platform/font.h"
#include "platform/monitor.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/viewers/modaldialogs.h"

#include <algorithm>
#include <vector>

namespace runtime {
namespace {

// Measures a prompt and its button captions in the dialog's font, sizes and places the controls to
// suit, and returns the caption that was pressed. The request lives in the function that opens the
// dialog: the captions go in through it, and the answer comes back the same way. The dialog's
// result tells a pressed button from a closed box.
constexpr int promptLabel = 3802, firstButton = 3803;
// Each starts a row of templates for one, two and three buttons, so 722 has two and 789 has three.
constexpr uint16_t oneButtonTemplate = 721, oneButtonWideTemplate = 787;
constexpr size_t longestPrompt = 32767;

struct Request {
    std::string prompt;
    std::vector<std::string> captions;
    std::string answer;
};

// All in pixels.
struct Measures {
    // The unit is the average character width of the system font, a quarter of which is one
    // horizontal dialog unit.
    int unit, line;
    SIZE room;
};

int widthOf(HDC dc, std::string_view text)
{
    SIZE extent;
    GetTextExtentPoint(dc, text.data(), int(text.size()), &extent);
    return extent.cx;
}

int widestWord(HDC dc, std::string_view text)
{
    int widest = 0;
    for (size_t at = 0; at < text.size();) {
        // Without a further separator the word runs to the end of the text. Separators in a row
        // give empty words of width 0.
        const size_t end = std::min(text.find_first_of(" \t\r\n\v\f", at), text.size());
        widest = std::max(widest, widthOf(dc, text.substr(at, end - at)));
        at = end + 1;
    }
    return widest;
}

// A block about four times as wide as it is high; each line end counts like a row of buttons.
SIZE textArea(HDC dc, const std::string& prompt, int buttonRow, const Measures& m)
{
    const int leastWidth = 35 * m.unit, lineEnds = int(std::ranges::count(prompt, '\n'));
    const int total = lineEnds * buttonRow + widthOf(dc, prompt) + leastWidth;
    // At least 2, so the division by lines - 1 below is never by zero.
    int lines = total / buttonRow + 2;
    while (lines > 2 && total / lines <= (lines - 1) * 4 * m.line)
        lines--;
    const int perLine = total / lines;
    // Halfway between the widths for this count and for one line fewer: 320 and 426 give 373. The
    // widest word must fit, or it would be broken or cut.
    const int wanted = std::max({(total / (lines - 1) - perLine) / 2 + perLine, widestWord(dc, prompt), leastWidth});
    const int width = std::min(wanted, m.room.cx - 4 * m.unit);

    RECT needed{0, 0, width, 0};
    DrawText(dc, prompt.c_str(), -1, &needed, DT_CALCRECT | DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX);
    const int height = needed.bottom + m.line / 2;
    // Text that is too high is cut to leave the five lines that layOut adds for margins and
    // buttons.
    return {width, height + 4 * m.line > m.room.cy ? m.room.cy - 5 * m.line : height};
}

// Around the middle of the window below, as every dialog.
void layOut(HWND dialog, const Request& request)
{
    const RECT work = WorkAreaOf(dialog);
    const HDC dc = GetDC(dialog);
    const AtExit release([&] { ReleaseDC(dialog, dc); });
    // Widths hold only for the font with which the controls draw, so it is selected before
    // anything is measured.
    SelectObject(dc, HFONT(SendMessage(dialog, WM_GETFONT, 0, 0)));
    TEXTMETRIC font;
    GetTextMetrics(dc, &font);
    const Measures m{LOWORD(GetDialogBaseUnits()),
                     font.tmHeight + font.tmExternalLeading - 1,
                     {work.right - work.left, work.bottom - work.top}};

    const int count = int(request.captions.size()), gap = 2 * m.unit;
    int button = 42 * m.unit / 4;
    for (const std::string& caption : request.captions)
        button = std::max(button, widthOf(dc, caption) + gap);
    // Computed anew at each call, as the button width may still shrink below.
    const auto row = [&] { return count * button + (count - 1) * gap; };
    // Buttons that do not fit share the width of the screen. Three of them on 800 pixels with unit
    // 8 get 266 - 72 = 194 each, and their row takes 614.
    if (row() + 5 > m.room.cx)
        button = std::max(1, m.room.cx / count - 3 * count * m.unit);

    const SIZE text = textArea(dc, request.prompt, row(), m);
    const SIZE whole{std::min(5 * m.unit + std::max(text.cx, row()), m.room.cx),
                     std::min(text.cy + 5 * m.line, m.room.cy)};
    SetDlgItemText(dialog, promptLabel, request.prompt.c_str());
    MoveWindow(GetDlgItem(dialog, promptLabel), gap, 6 * m.line / 8, text.cx, text.cy, false);
    for (int i = 0; i < count; i++) {
        SetDlgItemText(dialog, firstButton + i, request.captions[size_t(i)].c_str());
        MoveWindow(GetDlgItem(dialog, firstButton + i), (button + gap) * i + (whole.cx - row()) / 2 - 1,
                   text.cy + m.line, button, 3 * m.line / 2, false);
    }
    RECT place;
    GetWindowRect(dialog, &place);
    // The size was limited to the work area above, so the upper bound of each clamp is not below
    // the lower one, as std::clamp requires.
    MoveWindow(dialog, std::clamp((place.left + place.right - whole.cx) / 2, work.left, work.right - whole.cx),
               std::clamp((place.top + place.bottom - whole.cy) / 2, work.top, work.bottom - whole.cy), whole.cx,
               whole.cy, false);
}

// Takes out the first mark only: "&Yes" becomes "Yes" and "A && B" becomes "A & B". A mark at the
// very end stays.
std::string withoutAccessMark(std::string caption)
{
    if (const size_t mark = caption.find('&'); mark != caption.npos && mark + 1 < caption.size())
        caption.erase(mark, 1);
    return caption;
}

}

Result<std::string> RequestPrompt(uint16_t templateId, const RequestArguments& arguments)
{
    Request request;
    request.prompt = std::string_view(arguments.prompt ? arguments.prompt : "").substr(0, longestPrompt);
    const size_t count =
        templateId + 1u - (templateId >= oneButtonWideTemplate ? oneButtonWideTemplate : oneButtonTemplate);
    // Without a first caption the others are ignored. A later one that is null still gets its
    // button, with no text.
    for (const char* caption : arguments.buttons)
        if (arguments.buttons.front() && request.captions.size() < count)
            request.captions.emplace_back(caption ? caption : "");
    if (request.captions.empty())
        request.captions.push_back(runtimeText(RuntimeText::Ok));
    TRY(runPrompt(PLRequestDialogProc, templateId, &request));
    return request.answer;
}

intptr_t PLRequestDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Request* const request = dataOf<Request>(dialog, message, lParam);
    if (message == WM_INITDIALOG) {
        layOut(dialog, *request);
        closeWithBothShiftKeys(dialog);
    }
    if (message != WM_COMMAND)
        return message == WM_INITDIALOG;
    // IDOK stands for the first button. An id below firstButton turns into a huge number when it
    // is made unsigned, and so fails the comparison with the number of captions.
    const auto pressed = size_t(LOWORD(wParam) == IDOK ? 0 : LOWORD(wParam) - firstButton);
    if (pressed < request->captions.size()) {
        request->answer = withoutAccessMark(request->captions[pressed]);
        EndDialog(dialog, 1);
    } else if (LOWORD(wParam) == IDCANCEL) {
        EndDialog(dialog, 0);
    }
    return 1;
}

}
