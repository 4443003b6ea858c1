// Pop-up notes: their layout, their window and its painting. A window holds the mouse for as long as it lives.

#include "ext/shared/poptext.h"

#include "ext/shared/pointtexts.h"
#include "ext/shared/waiting.h"
#include "platform/endrequest.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "platform/text.h"
#include "platform/windowshape.h"
#include "util/language.h"
#include "util/runtimewindow.h"
#include "util/scriptresults.h"

#include <cmath>
#include <map>
#include <memory>

namespace {

constexpr const char* windowClass = "BrisPopText";
constexpr uint32_t takeMouseMessage = WM_USER + 42;

// In pixels.
constexpr int margin = 9, titleGap = 6, shadowWidth = 12, narrowestText = 200;
constexpr int aroundTexts = 2 * margin + shadowWidth;
constexpr SIZE screenMargin{2, 6};

constexpr int titleFontKind = 6, bodyFontKind = 7;

class Paragraph {
public:
    Paragraph(HDC screen, const char* text, int weight, int fontKind) : text_(orEmpty(text))
    {
        // A note has no keys to mark, but some authors have written "&&" for one.
        for (size_t at = 0; (at = text_.find("&&", at)) != text_.npos; at++)
            text_.erase(at, 1);
        constexpr int points = 10;
        LOGFONT description{
            .lfHeight = -GetDeviceCaps(screen, LOGPIXELSY) * points / 72, .lfWeight = weight, .lfFaceName = "Arial"};
        LocalizeLogFont(fontKind, &description);
        font_ = CreateFontIndirect(&description);
    }
    ~Paragraph() { DeleteObject(font_); }
    Paragraph(const Paragraph&) = delete;
    Paragraph& operator=(const Paragraph&) = delete;

    SIZE extentInOneLine(HDC context) const
    {
        SIZE extent;
        const HGDIOBJ before = SelectObject(context, font_);
        if (!text_.empty())
            GetTextExtentPoint32(context, text_.c_str(), int(text_.size()), &extent);
        SelectObject(context, before);
        return extent;
    }

    void draw(HDC context, uint32_t format)
    {
        const HGDIOBJ before = SelectObject(context, font_);
        DrawText(context, text_.c_str(), int(text_.size()), &place, format | DT_NOPREFIX);
        SelectObject(context, before);
    }

    RECT place;

private:
    std::string text_;
    HFONT font_;
};

struct Note {
    Note(HDC screen, const char* titleText, const char* bodyText)
        : title(screen, titleText, FW_BOLD, titleFontKind), body(screen, bodyText, FW_NORMAL, bodyFontKind)
    {
    }

    Paragraph title, body;
    RECT onScreen;
    HWND frame = 0;
    bool isSettled = false;  // the script that shows it has ended, or waits for the user
};

std::map<HWND, std::unique_ptr<Note>> shownNotes;

// Answers the size of the window. The body is wrapped to about six times as wide as high, but within the screen.
SIZE layOut(Note& note, HDC screen)
{
    constexpr int aspect = 6;
    const SIZE title = note.title.extentInOneLine(screen), line = note.body.extentInOneLine(screen);
    note.title.place = {margin, margin, margin + title.cx, margin + title.cy};
    if (line.cx == 0)
        return {title.cx + aroundTexts, title.cy + aroundTexts};

    const RECT monitor = MonitorOf(GetActiveWindow());
    const int widest = monitor.right - monitor.left - 2 * screenMargin.cx - aroundTexts;
    const int width =
        std::min(std::max({aspect * int(std::sqrt(line.cx * line.cy / aspect)), narrowestText, title.cx}), widest);
    const int top = margin + (title.cy ? title.cy + titleGap : 0);
    RECT& body = note.body.place = {margin, top, margin + width, top + width / aspect};
    note.body.draw(screen, DT_CALCRECT | DT_WORDBREAK);
    return {std::max(title.cx, body.right - margin) + aroundTexts, body.bottom - margin + aroundTexts};
}

// Of a note that is larger than the screen, the top left corner shows.
RECT fittedToScreen(POINT corner, SIZE size)
{
    const RECT screen = MonitorOf(GetActiveWindow());
    const int left =
        std::max(std::min(corner.x, screen.right - screenMargin.cx - size.cx), screen.left + screenMargin.cx);
    const int top =
        std::max(std::min(corner.y, screen.bottom - screenMargin.cy - size.cy), screen.top + screenMargin.cy);
    return {left, top, std::min(left + size.cx, screen.right), std::min(top + size.cy, screen.bottom)};
}

// Only numbers go into the expression, never the script's own text. Without the runtime's help they count as pixels.
std::optional<POINT> screenPointOf(const char* position)
{
    POINT point;
    if (!PointFromString(&point, position))
        return std::nullopt;
    // Scripts have no larger points.
    const std::string expression =
        Format("PageUnitsToScreen(\"%d,%d\",this window)", std::clamp(point.x, INT16_MIN, INT16_MAX),
               std::clamp(point.y, INT16_MIN, INT16_MAX));
    if (const auto converted = evaluateInRuntime(findRuntimeWindows().main, expression))
        PointFromString(&point, converted->c_str());
    return point;
}

// Of the viewer whose script runs. Another window may be active.
HWND frameOfScript()
{
    const auto handle = evaluateInRuntime(findRuntimeWindows().main, "windowHandle of this window");
    return handle ? HWND(std::strtoul(handle->c_str(), nullptr, 10)) : GetActiveWindow();
}

std::unique_ptr<Note> makeNote(const char* title, const char* text, const char* position)
{
    const std::optional<POINT> corner = screenPointOf(position);
    if (!corner || !GetActiveWindow())
        return nullptr;
    const HDC screen = GetDC(0);
    auto note = std::make_unique<Note>(screen, title, text);
    note->onScreen = fittedToScreen(*corner, layOut(*note, screen));
    ReleaseDC(0, screen);
    return note;
}

HWND showNote(std::unique_ptr<Note> note)
{
    [[maybe_unused]] static const ATOM registered = [] {
        const WNDCLASS description{.lpfnWndProc = PopTextProc,
                                   .hCursor = LoadCursor(0, IDC_ARROW),
                                   .hbrBackground = GetStockObject(GRAY_BRUSH),  // the shadow
                                   .lpszClassName = windowClass};
        return RegisterClass(&description);
    }();
    if (!note)
        return 0;
    note->frame = frameOfScript();
    const auto [left, top, right, bottom] = note->onScreen;
    const HWND window = CreateWindowEx(WS_EX_TOOLWINDOW | WS_EX_TOPMOST, windowClass, "", WS_POPUP, left, top,
                                       right - left, bottom - top, 0, 0, 0, nullptr);
    if (!window)
        return 0;
    shownNotes[window] = std::move(note);
    LeaveOutShadowCorners(window, shadowWidth, shadowWidth);
    SendMessage(GetActiveWindow(), WM_CANCELMODE, 0, 0);
    ShowWindow(window, SW_SHOW);
    UpdateWindow(window);
    // The click that led here is not over yet, and whoever follows it lets the mouse go at its end.
    PostMessage(window, takeMouseMessage, 0, 0);
    return window;
}

void paintFrame(HDC context, const RECT& client)
{
    const HGDIOBJ pen = SelectObject(context, CreatePen(PS_SOLID, 2, GetSysColor(COLOR_WINDOWFRAME)));
    const HGDIOBJ brush = SelectObject(context, GetSysColorBrush(COLOR_WINDOW));
    Rectangle(context, 1, 1, client.right - shadowWidth, client.bottom - shadowWidth);
    SelectObject(context, brush);
    DeleteObject(SelectObject(context, pen));
}

void paint(HWND window, Note& note)
{
    PAINTSTRUCT painting;
    const HDC context = BeginPaint(window, &painting);
    RECT client;
    GetClientRect(window, &client);
    SetBkColor(context, GetSysColor(COLOR_WINDOW));
    SetTextColor(context, GetSysColor(COLOR_WINDOWTEXT));
    paintFrame(context, client);
    note.title.draw(context, DT_LEFT);
    note.body.draw(context, DT_WORDBREAK);
    EndPaint(window, &painting);
}

// Not only from the note: he means a menu, which gets no clicks while a note shows, or is tired of it.
bool wantsAway(uint32_t message, WPARAM key)
{
    if (message == WM_KEYDOWN || message == WM_SYSKEYDOWN)
        return message == WM_SYSKEYDOWN || key == VK_ESCAPE;
    POINT at;
    GetCursorPos(&at);
    const HWND window = WindowFromPoint(at);
    return !window || SendMessage(window, WM_NCHITTEST, 0, MAKELONG(at.x, at.y)) != HTCLIENT;
}

// The click that ends a note also leads him to the window that lies there. Else he would type on in the one before.
void activateClicked()
{
    POINT at;
    GetCursorPos(&at);
    const HWND window = GetTopLevelWindow(WindowFromPoint(at));
    if (window && window != GetActiveWindow() && IsWindowEnabled(window))
        SetActiveWindow(window);
}

}

int PopText(const char* title, const char* text, const char* position)
{
    return showNote(makeNote(title, text, position)) != 0;
}

int ModalPopText(const char* title, const char* text, const char* position)
{
    const HWND window = showNote(makeNote(title, text, position));
    // One after the other would keep the user for ever: no script runs meanwhile that both Shift keys could stop.
    const auto isOpen = [&] { return IsWindow(window) && !UserWantsBreak(); };
    ext::serveMessagesWhile(isOpen);
    if (IsWindow(window))
        DestroyWindow(window);
    return window != 0;
}

OSSTRING32 PopTextGetBounds(const char* title, const char* text, const char* position)
{
    const std::unique_ptr<Note> note = makeNote(title, text, position);
    if (!note)
        return codeResult(-1);
    const auto [left, top, right, bottom] = note->onScreen;
    const std::string expression = Format("ScreenToPageUnits(\"%d,%d,%d,%d\",this window)", left, top, right, bottom);
    return textResult(evaluateInRuntime(findRuntimeWindows().main, expression).value_or(""));
}

LRESULT PopTextProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const auto shown = shownNotes.find(window);
    if (shown == shownNotes.end())
        return DefWindowProc(window, message, wParam, lParam);
    Note& note = *shown->second;
    // A script may show a note and turn the page itself.
    static const uint32_t pageTurned = RegisterWindowMessage(pageTurnedMessage);
    if (message == pageTurned && note.isSettled && (HWND(wParam) == note.frame || !IsWindowVisible(note.frame)))
        message = WM_CANCELMODE;
    switch (message) {
    case WM_SHOWWINDOW:
    case takeMouseMessage:
        note.isSettled = message == takeMouseMessage;
        if (wParam || message == takeMouseMessage) {
            SetCapture(window);
            SetCursor(LoadCursor(0, IDC_ARROW));
        }
        return 0;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
    case WM_LBUTTONDOWN:
    case WM_RBUTTONDOWN:
    case WM_MBUTTONDOWN:
        if (wantsAway(message, wParam))
            CountClosedPopUp();
        [[fallthrough]];
    case WM_CANCELMODE:
        ReleaseCapture();
        DestroyWindow(window);
        if (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST)
            activateClicked();
        return 0;
    case WM_PAINT:
        paint(window, note);
        return 0;
    case WM_DESTROY:
        shownNotes.erase(shown);
        UpdateWindow(GetActiveWindow());
        return 0;
    default:
        return DefWindowProc(window, message, wParam, lParam);
    }
}
