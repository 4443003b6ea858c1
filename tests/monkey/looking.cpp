// What is on the screen, and where a click is worth trying.

#include "tests/monkey/monkey.h"

#include "base/tables/objectclass.h"
#include "platform/control.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

#include <fstream>
#include <sstream>

using namespace runtime;

namespace monkey {
namespace {

// Tells from the reader's windows and state what scene is on the screen, and picks screen points
// for the monkey's clicks. lookAround asks the reader's own script expressions about the main
// viewer's page and keeps the answers in `page`; aim draws from that store and from the list of
// shown windows. The store is refilled only at rest, so in between the rectangles may be older
// than the screen. The scene decides both when to refill and when to aim at objects.
constexpr std::string_view dialogClass = "#32770", menuClass = "#32768", droppedListClass = "ComboLBox";

// How often objects are aimed at, beside a shape's 2.
const std::map<std::string, size_t> attractions = {
    {"button", 12}, {"combobox", 24}, {"field", 6}, {"recordfield", 16}, {"hotword", 24}};

// The id is empty until the first look, so that look finds a new page whatever its id is.
struct {
    std::optional<uint32_t> id;
    std::string name;
    int count = 0;              // in its book
    std::vector<RECT> targets;  // page units; each as often as it attracts
} page;

// fail does not return, so the value is there when it is read.
std::string valueOf(const std::string& expression)
{
    const std::optional<std::string> value = evaluate(expression);
    if (!value)
        fail(expression + ": " + lastErrorText());
    return *value;
}

size_t attractionOf(const std::string& object, const std::string& kind)
{
    // A page that turns with an effect takes as long as a thousand other events.
    const std::string script = valueOf("script of " + object);
    // This comes before the table: a button with such a script counts 1 instead of 12.
    if (script.find("transition") != script.npos || script.find("fxDissolve") != script.npos)
        return 1;
    return attractions.contains(kind) ? attractions.at(kind) : 2;
}

// Works from the inside out: what lies in a group or field is added before the object itself. Each
// rectangle is stored as often as it attracts, so an even draw is weighted: with one button and
// one shape, 12 of 14 draws hit the button. An object whose bounds aren't four numbers adds
// nothing.
void addTargetsIn(const std::string& owner)
{
    std::istringstream objects(valueOf("objects of " + owner));
    for (std::string object; std::getline(objects, object, ',');) {
        const std::string kind = AsciiLower(valueOf("object of " + object));
        if (kind == "group" || kind == "field")
            addTargetsIn(object);
        RECT r;
        if (std::sscanf(valueOf("bounds of " + object).c_str(), "%d,%d,%d,%d", &r.left, &r.top, &r.right, &r.bottom)
            == 4)
            page.targets.insert(page.targets.end(), attractionOf(object, kind), r);
    }
}

HWND shownOfClass(std::string_view name)
{
    for (const HWND window : shownWindows())
        if (GetClassName(window) == name)
            return window;
    return 0;
}

// Short texts begin at the left, at the top.
POINT pointIn(const RECT& r)
{
    // One time in three only the first third of each side counts: 300 units wide gives offsets 0
    // to 99. An inverted rectangle counts as empty, since a negative side would become a huge
    // size_t. Braces evaluate from left to right, so x is always drawn before y.
    const int part = oneIn(3) ? 3 : 1;
    return {r.left + below(size_t(std::max(0, r.right - r.left) / part)),
            r.top + below(size_t(std::max(0, r.bottom - r.top) / part))};
}

POINT onAnObject()
{
    // Needs a target in the store, which aim checks first. The point is drawn in page units and
    // then taken to the client area and to the screen.
    POINT point = clientPointOf(mainViewer(), pointIn(anyOf(page.targets)));
    ClientToScreen(mainViewer().hwndClient, &point);
    return point;
}

POINT onAControlOf(HWND window)
{
    std::vector<HWND> controls = shownWindows(window);
    std::erase_if(controls,
                  [](HWND control) { return !IsWindowEnabled(control) || GetClassName(control) == "Static"; });
    for (const HWND control : controls)
        if (GetWindowText(control).ends_with("view") && oneIn(4))  // the way to the print preview
            return anywhereIn(control);
    return anywhereIn(controls.empty() ? window : anyOf(controls));
}

}

Scene sceneNow()
{
    const HWND front = frontWindow();
    // Menus are asked first, because frontWindow skips them and would name the window beneath.
    if (shownOfClass(menuClass) || (GetCapture() && !(GetWindowLong(GetCapture(), GWL_STYLE) & WS_CHILD)))
        return Scene::Menu;
    if (!front || !GetActiveWindow() || IsIconic(GetActiveWindow()))
        return Scene::Away;
    if (GetClassName(front) == dialogClass)
        return Scene::Dialog;
    if (state.previewed != nullptr)
        return Scene::Preview;
    const ObjectClass focus = currentViewer().focus.objectClass;
    return focus == ObjectClass::Field || focus == ObjectClass::RecordField ? Scene::Text : Scene::Page;
}

bool isAtRest()
{
    return isOnPage() && environment.frame == 0 && !GetCapture() && IsWindowEnabled(mainFrame()) && !state.printing;
}

std::vector<HWND> allWindows(HWND parent)
{
    std::vector<HWND> windows;
    // Returning true keeps the enumeration going. The lambda captures nothing, as it must become a
    // plain function pointer, so the list travels in the LPARAM.
    const WNDENUMPROC add = [](HWND window, LPARAM list) {
        reinterpret_cast<std::vector<HWND>*>(list)->push_back(window);
        return true;
    };
    if (parent)
        EnumChildWindows(parent, add, reinterpret_cast<LPARAM>(&windows));
    else
        EnumThreadWindows(GetCurrentThreadId(), add, reinterpret_cast<LPARAM>(&windows));
    return windows;
}

std::vector<HWND> shownWindows(HWND parent)
{
    std::vector<HWND> windows = allWindows(parent);
    std::erase_if(windows, std::not_fn(IsWindowVisible));
    return windows;
}

HWND frontWindow()
{
    for (const HWND window : shownWindows())
        if (IsWindowEnabled(window) && GetClassName(window) != menuClass && GetClassName(window) != droppedListClass)
            return window;
    return 0;
}

const std::string& pageName() { return page.name; }

void lookAround()
{
    if (sceneNow() == Scene::Dialog)
        noteMet("dialogs", toUtf8(GetWindowText(frontWindow())));
    else if (sceneNow() == Scene::Preview || &currentViewer() != &mainViewer())
        noteMet("other views", toUtf8(GetWindowText(currentViewer().hwndFrame)));

    // Scripts may have moved something.
    constexpr size_t eventsToLookAgain = 200;
    const uint32_t id = mainViewer().pageQuery;
    // While the page stays the same, one look in 200 on average refills the store. A changed page
    // needs no draw.
    if (!isAtRest() || &currentViewer() != &mainViewer() || (id == page.id && !oneIn(eventsToLookAgain)))
        return;
    const int count = std::stoi(valueOf("pageCount of this book"));
    // Must come before the store is overwritten, as it needs the old count and name. A fall from
    // 12 pages to 11 leaves the mark; the first look can't, as it compares with 0.
    if (count < page.count)
        std::ofstream(inHome(spoiltFile)) << page.name << '\n';
    page = {id, valueOf("name of this page"), count, {}};
    if (page.name.empty())
        page.name = Format("id %u", id);
    noteMet("pages", page.name);
    addTargetsIn("this page");
    addTargetsIn("this background");
}

POINT aim()
{
    const std::vector<HWND> windows = shownWindows();
    if (windows.empty() || oneIn(50))
        return pointIn({0, 0, GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)});
    if (oneIn(15))
        return anywhereIn(anyOf(windows));
    for (const std::string_view popsUp : {menuClass, droppedListClass})
        if (const HWND window = shownOfClass(popsUp))
            return anywhereIn(window);
    // With the main frame in front, nine of ten such clicks go to objects, otherwise half.
    if (isOnPage() && !page.targets.empty() && (frontWindow() == mainFrame() ? !oneIn(10) : oneIn(2)))
        return onAnObject();
    // When no window takes input, the foremost shown one serves; the list isn't empty here.
    return onAControlOf(frontWindow() ? frontWindow() : windows.front());
}

POINT anywhereIn(HWND window)
{
    RECT r;
    GetWindowRect(window, &r);
    return pointIn(r);
}

}
