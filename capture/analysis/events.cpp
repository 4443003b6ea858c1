// The input that led from one state to the next: the last click or key between them.

#include "capture/inner/steps.h"

#include "platform/input.h"
#include "platform/text.h"
#include "platform/window.h"

#include <ranges>
#include <unordered_set>

namespace capture {
namespace {

// Finds the input that ended a step and writes it as the step's trigger. The constructor sorts the
// capture's events by state and by ID. writeTrigger then goes through a state's events from the
// last to the first and has examine look at them until one sets a type. They share one Trigger,
// and an empty type means that the search goes on.
constexpr int lastCoordinate = 2000;

struct Trigger {
    std::string type, position, modifier;
    std::string message, handle, code, wParam, lParam;
};

// What an event lacks stays as the one looked at before has left it.
void takeTexts(Trigger& trigger, XmlNode event)
{
    constexpr std::pair<const char*, std::string Trigger::*> texts[] = {
        // clang-format off
        {"message", &Trigger::message}, {"hWnd", &Trigger::handle},   {"nCode", &Trigger::code},
        {"wParam", &Trigger::wParam},   {"lParam", &Trigger::lParam},
        // clang-format on
    };
    for (const auto& [name, text] : texts)
        if (const XmlNode child = event.first(name))
            trigger.*text = child.text();
}

void takeClick(Trigger& trigger, XmlNode event, uint32_t message)
{
    const int x = IntegerOfText(event.text("pt/x")), y = IntegerOfText(event.text("pt/y"));
    // A click without both coordinates, or with one outside 0 to 2000, leaves the type empty, so
    // an earlier event may become the trigger.
    if (!event.first("pt/x") || !event.first("pt/y") || std::min(x, y) < 0 || std::max(x, y) > lastCoordinate)
        return;
    const auto keys = uint32_t(IntegerOfText(trigger.wParam, 10, nullptr, Excess::LowBits));
    // The messages are numbered in a row, left button before right. So a left button's release is
    // a click too, and a double click of the right button is a rightclick.
    trigger.type = message >= WM_RBUTTONDOWN ? "rightclick" : message == WM_LBUTTONDBLCLK ? "doubleclick" : "click";
    trigger.position = Format("%d,%d", x, y);
    // The brackets are entities already, which wellFormed leaves alone when the element is
    // written. A wParam of 12 has both MK_SHIFT (4) and MK_CONTROL (8), and gives both names.
    trigger.modifier =
        std::string(keys & MK_SHIFT ? "&lt;Shift&gt;" : "") + (keys & MK_CONTROL ? "&lt;control&gt;" : "");
}

void examine(Trigger& trigger, XmlNode event)
{
    takeTexts(trigger, event);
    const auto message = uint32_t(IntegerOfText(trigger.message));
    if (message >= WM_LBUTTONDOWN && message <= WM_RBUTTONDBLCLK) {
        // Of the system keys only the release counts. The position stays empty for a key.
        takeClick(trigger, event, message);
    } else if ((message >= WM_KEYDOWN && message <= WM_CHAR) || message == WM_SYSKEYUP) {
        trigger.type = "key";
        trigger.modifier = event.text("VirtualKeyCode");
    }
}

// Each once; the one that came last to the list stands first.
std::string windowsOf(const std::vector<XmlNode>& events)
{
    // Handles 10, 20, 10 give "20,10": the insert comes before the size is read, so only the first
    // handle goes without a comma.
    std::unordered_set<std::string> listed;
    std::string list;
    for (const XmlNode event : events)
        for (const XmlNode handle : event.all("hWnd"))
            if (listed.insert(handle.text()).second)
                list.insert(0, handle.text() + (listed.size() > 1 ? "," : ""));
    return list;
}

}

Events::Events(XmlNode root)
{
    // The lists keep the order of the file, on which the search for the last event relies. If an
    // ID is repeated, its first event stays.
    for (const XmlNode event : root.all("Events/Event")) {
        byState_[event.attribute("StateID")].push_back(event);
        if (const XmlNode id = event.first("ID"))
            byId_.emplace(id.text(), event);
    }
}

const std::vector<XmlNode>& Events::after(int step) const
{
    // The result is a reference, so the empty case needs a vector that outlives the call.
    static const std::vector<XmlNode> none;
    // Step 3 is ended by the events of state 4. The key is compared as text.
    const auto found = byState_.find(std::to_string(step + 1));
    return found == byState_.end() ? none : found->second;
}

void Events::writeTrigger(AnalysisWriter& writer, int step) const
{
    Trigger trigger;
    // Events without an ID are passed over. The lookup by ID finds an entry, since the constructor
    // has entered the ID of each event that has one.
    for (const XmlNode event : std::views::reverse(after(step)))
        if (trigger.type.empty() && event.first("ID"))
            examine(trigger, byId_.at(event.text("ID")));
    writer.open("TriggerEvent");
    writer.element("EventType", trigger.type.empty() ? "NO_EVENT" : trigger.type);
    if (!trigger.type.empty()) {
        writer.element("TargetObject", trigger.handle);
        writer.element("Position", trigger.position);
        writer.element("Modifier", trigger.modifier);
        writer.element("nCode", trigger.code);
        writer.element("lParam", trigger.lParam);
        writer.element("WParam", trigger.wParam);
    }
    writer.element("EventObjects", windowsOf(after(step)));
    writer.close("TriggerEvent");
}

}
