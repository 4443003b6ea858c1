// The desktop's look.

#include "platform/inner/look.h"

#include "platform/inner/bar.h"
#include "platform/inner/font.h"
#include "platform/inner/wide.h"
#include "platform/input.h"
#include "platform/text.h"

#include <QApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QFontInfo>
#include <QPainter>
#include <QTimer>

#include <utility>

namespace platform {
namespace {

// Gives windows and controls the fonts, colours and shapes of the user's desktop by way of Qt.
// followLookOfDesktop sets the font and asks the settings portal over D-Bus; the answer comes
// later, and takeColours makes the application's palette from it. DesktopColours objects switch
// isApplied for a scope on their thread: while it is on, desktopColour answers from that palette,
// and while it is off, paintStyled uses the fixed palette for pages. What noteUnderPointer keeps
// in lit decides which parts are drawn as under the pointer.
thread_local bool isApplied = false;

// Where the pointer is.
struct Spot {
    HWND window = 0;
    int part = HTNOWHERE, item = -1;
    // All three fields count, so going from one item of a menu bar to the next is a change.
    bool operator==(const Spot&) const = default;
} lit;

bool draws(uint32_t message)
{
    return message == WM_PAINT || message == WM_NCPAINT || message == WM_ERASEBKGND || message == WM_DRAWITEM
        || (message >= WM_CTLCOLORMSGBOX && message <= WM_CTLCOLORSTATIC);
}

QColor colourOf(COLORREF colour) { return {GetRValue(colour), GetGValue(colour), GetBValue(colour)}; }

// One part in share comes from some, the rest from most, in whole numbers. With share 4, 58 and
// 255 give (3 * 58 + 255) / 4 = 107.
QColor mixed(const QColor& most, const QColor& some, int share)
{
    const auto part = [&](int a, int b) { return ((share - 1) * a + b) / share; };
    return {part(most.red(), some.red()), part(most.green(), some.green()), part(most.blue(), some.blue())};
}

bool isDark(const QPalette& palette) { return palette.color(QPalette::Window).lightness() < 128; }

QPalette darkPalette()
{
    QPalette palette(QColor(0x3A, 0x3A, 0x3A));
    palette.setColor(QPalette::Base, QColor(0x1E, 0x1E, 0x1E));
    for (const QPalette::ColorRole text : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, text, QColor(0x80, 0x80, 0x80));
    palette.setColor(QPalette::Highlight, QColor(0x30, 0x8C, 0xC6));
    return palette;
}

// What hangs over a page, such as the list of its combo boxes, is as light as the page in any desktop.
const QPalette& palettePages()
{
    // Made once and kept, so isApplied is off meanwhile: desktopColour then answers nothing, and
    // the result can't hang on the scope of the first caller.
    static const QPalette palette = [] {
        const DesktopColours none(false);
        QPalette made(colourOf(GetSysColor(COLOR_BTNFACE)));
        made.setColor(QPalette::Highlight, colourOf(GetSysColor(COLOR_HIGHLIGHT)));
        return made;
    }();
    return palette;
}

// Qt takes its colours from some desktops only. All tell whether windows shall be dark, and many the accent.
void takeColours(const QVariantMap& wishes)
{
    // The palette from before the first change made below. Wishes are measured against it and not
    // against the current one, or there would be no way back from dark.
    static const QPalette systems = QApplication::palette();
    constexpr uint dark = 1, light = 2;
    const uint scheme = wishes.value("color-scheme").toUInt();
    QPalette palette = scheme == dark && !isDark(systems) ? darkPalette()
        : scheme == light && isDark(systems)              ? QApplication::style()->standardPalette()
                                                          : systems;
    if (const QVariant accent = wishes.value("accent-color"); accent.canConvert<QDBusArgument>()) {
        // Starting at -1 makes parts that weren't read fail the test below, and the highlight then
        // stays as it was.
        double red = -1, green = -1, blue = -1;
        const auto parts = accent.value<QDBusArgument>();
        parts.beginStructure();
        parts >> red >> green >> blue;
        parts.endStructure();
        if (std::min({red, green, blue}) >= 0 && std::max({red, green, blue}) <= 1)
            palette.setColor(QPalette::Highlight, QColor::fromRgbF(float(red), float(green), float(blue)));
    }
    if (palette == QApplication::palette())
        return;
    QApplication::setPalette(palette);
    for (Window* const top : topWindows())
        if (top->surface)
            addUpdate(*top, top->surface->rect(), true, Children::All);
}

QDBusMessage portalCall(const char* method)
{
    return QDBusMessage::createMethodCall("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                          "org.freedesktop.portal.Settings", method);
}

void askForColours()
{
    constexpr const char* appearance = "org.freedesktop.appearance";
    const QDBusMessage question = portalCall("ReadAll") << QStringList(appearance);
    // It has to outlive this function, as the answer comes later. A new question destroys the
    // watcher of the one before, so an old answer can't undo a newer one.
    static std::unique_ptr<QDBusPendingCallWatcher> answer;
    answer = std::make_unique<QDBusPendingCallWatcher>(QDBusConnection::sessionBus().asyncCall(question));
    QObject::connect(answer.get(), &QDBusPendingCallWatcher::finished, [](QDBusPendingCallWatcher* call) {
        if (call->isError())
            return;
        QMap<QString, QVariantMap> all;
        call->reply().arguments().value(0).value<QDBusArgument>() >> all;
        takeColours(all.value(appearance));
    });
}

// The option comes by reference because draw refers to the same one: the palette, state and
// rectangle set here are what the style sees when draw runs at the end.
template<class Draw> void paintStyled(HDC dc, QStyleOption& option, RECT r, QStyle::State state, Draw draw)
{
    const std::shared_ptr<Context> context = ContextOf(dc);
    if (!context)
        return;
    // From here on r counts from the surface's corner. The option's rectangle starts at 0, 0, and
    // translate further down makes up for the difference.
    OffsetRect(&r, context->origin.x, context->origin.y);
    option.rect = QRect(0, 0, r.right - r.left, r.bottom - r.top);
    if (!isApplied)
        option.palette = palettePages();
    // The style does so, too, but hardly to be seen.
    if (state & QStyle::State_MouseOver)
        option.palette.setColor(
            QPalette::Button,
            mixed(option.palette.color(QPalette::Button), option.palette.color(QPalette::Highlight), 8));
    // The style makes frames darker than the ground: on a dark one nobody sees them.
    const bool isFramed = option.type != QStyleOption::SO_MenuItem && option.type != QStyleOption::SO_Slider;
    // With the ground of darkPalette, 58 mixed with white becomes 107, and lighter(140) makes
    // about 150 of it.
    if (isFramed && isDark(option.palette))
        option.palette.setColor(QPalette::Window,
                                mixed(option.palette.color(QPalette::Window), Qt::white, 4).lighter(140));
    option.palette.setCurrentColorGroup(state & QStyle::State_Enabled ? QPalette::Active : QPalette::Disabled);
    option.state = state | QStyle::State_Active;
    context->paint(r, [&](QPainter& painter) {
        // The style draws some parts by way of pictures, which are as fine as it believes the surface to be.
        const auto& picture = static_cast<const QImage&>(*painter.device());
        // Wraps the pixels of the painter's surface without a copy, so the style draws straight
        // into it. The cast isn't checked: the painter has to work on a QImage.
        QImage fine(const_cast<uchar*>(picture.constBits()), picture.width(), picture.height(), picture.bytesPerLine(),
                    picture.format());
        fine.setDevicePixelRatio(painter.transform().m11());
        QPainter styled(&fine);
        styled.setFont(desktopQtFont());
        styled.setClipRegion(painter.clipRegion());
        styled.translate(r.left, r.top);
        draw(*QApplication::style(), styled);
    });
}

}

void followLookOfDesktop()
{
    if (!desktopFrames())
        return;
    QApplication::setFont(desktopQtFont());
    // Any change is a reason to ask for all.
    static QTimer* const change = new QTimer(qApp);
    // The interval is 0, so the timer fires when the event loop is reached again. A burst of
    // signals just restarts it and leads to one question.
    change->setSingleShot(true);
    QObject::connect(change, &QTimer::timeout, askForColours);
    QDBusConnection::sessionBus().connect({}, "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings",
                                          "SettingChanged", change, SLOT(start()));
    askForColours();
}

// Keeps the value from before, so that scopes can nest. They have to end in reverse order, on the
// thread they began on.
DesktopColours::DesktopColours(bool apply) : before_(std::exchange(isApplied, apply)) {}

// A message that doesn't draw turns the colours off even inside a scope that has them on, such as
// one sent while WM_PAINT is handled.
DesktopColours::DesktopColours(HWND window, uint32_t message) : before_(isApplied)
{
    const Window* const w = draws(message) ? ownWindow(window) : nullptr;
    isApplied = w && w->hasDesktopLook;
}

DesktopColours::~DesktopColours() { isApplied = before_; }

std::optional<COLORREF> desktopColour(int index)
{
    if (!isApplied)
        return std::nullopt;
    const QPalette palette = QApplication::palette();
    const QColor ground = palette.color(QPalette::Window), ink = palette.color(QPalette::WindowText);
    // Lines are mixed from ground towards ink, so they show on light and dark. Ground 240 and ink
    // 0 give 200 for COLOR_3DLIGHT and 160 for the shadows; ground 58 and ink 255 give 90 and 123.
    const QColor colour = [&] {
        switch (index) {
        case COLOR_WINDOW:
            return palette.color(QPalette::Base);
        case COLOR_WINDOWTEXT:
            return palette.color(QPalette::Text);
        case COLOR_MENUTEXT:
        case COLOR_BTNTEXT:
            return ink;
        case COLOR_GRAYTEXT:
            return palette.color(QPalette::Disabled, QPalette::WindowText);
        case COLOR_HIGHLIGHT:
            return palette.color(QPalette::Highlight);
        case COLOR_HIGHLIGHTTEXT:
            return palette.color(QPalette::HighlightedText);
        case COLOR_3DLIGHT:  // parts things without catching the eye
            return mixed(ground, ink, 6);
        case COLOR_BTNSHADOW:
        case COLOR_WINDOWFRAME:
        case COLOR_3DDKSHADOW:
            return mixed(ground, ink, 3);
        default:
            return ground;
        }
    }();
    return RGB(colour.red(), colour.green(), colour.blue());
}

const LOGFONT& desktopFont()
{
    static const LOGFONT font = [] {
        LOGFONT made{.lfHeight = -11, .lfWeight = FW_NORMAL, .lfPitchAndFamily = VARIABLE_PITCH | FF_SWISS};
        std::string face = "MS Shell Dlg";
        if (desktopFrames()) {
            const QFontInfo users(QApplication::font());
            // A negative height is that of the characters without the leading. The user's 10
            // pixels become -13, and 16 become -16.
            made.lfHeight = -std::max(13, users.pixelSize());
            face = Bytes(users.family().toStdU16String());
        }
        CopyText(made.lfFaceName, sizeof made.lfFaceName, face);
        return made;
    }();
    return font;
}

const QFont& desktopQtFont()
{
    static const QFont font = [] {
        QFont made(familyOfFace(desktopFont().lfFaceName));
        made.setPixelSize(-desktopFont().lfHeight);
        return made;
    }();
    return font;
}

bool isLit(Window& w, int part, int item)
{
    // Asking signs the window up: noteUnderPointer redraws just those that have asked, so drawing
    // code has to ask even while the pointer is elsewhere.
    w.lightsUp = true;
    return lit == Spot{w.id, part, item};
}

void noteUnderPointer(HWND window, int part, POINT screen)
{
    const Spot now{window, part, part == HTMENU ? MenuInBarAt(window, screen) : -1};
    if (now == lit)
        return;
    // lit holds the new spot before anything is redrawn. Going from one button to another redraws
    // both: the first loses its light and the second gains it.
    for (const Spot& spot : {std::exchange(lit, now), now})
        if (Window* const w = ownWindow(spot.window); w && w->lightsUp) {
            if (spot.part == HTCLIENT)
                InvalidateRect(w->id, nullptr, false);
            else
                frameOutdated(*w);
        }
}

QStyle::State stateOf(HWND control)
{
    Window& w = *ownWindow(control);
    return (w.has(WS_DISABLED) ? QStyle::State_None : QStyle::State_Enabled)
        | (GetFocus() == control ? QStyle::State_HasFocus | QStyle::State_KeyboardFocusChange : QStyle::State_None)
        | (isLit(w) ? QStyle::State_MouseOver : QStyle::State_None);
}

void drawPart(HDC dc, QStyle::PrimitiveElement part, QStyleOption&& option, RECT r, QStyle::State state)
{
    paintStyled(dc, option, r, state,
                [&](const QStyle& style, QPainter& painter) { style.drawPrimitive(part, &option, &painter); });
}

void drawPart(HDC dc, QStyle::ControlElement part, QStyleOption&& option, RECT r, QStyle::State state)
{
    paintStyled(dc, option, r, state,
                [&](const QStyle& style, QPainter& painter) { style.drawControl(part, &option, &painter); });
}

void drawPart(HDC dc, QStyle::ComplexControl part, QStyleOptionComplex&& option, RECT r, QStyle::State state)
{
    paintStyled(dc, option, r, state,
                [&](const QStyle& style, QPainter& painter) { style.drawComplexControl(part, &option, &painter); });
}

}
