// Windows that are more than a rectangle with a text: a combo box is one object made of several windows,
// the buttons of a tool bar are objects without any, lists have items and buttons a state.

#include "capture/inner/steps.h"

#include "capture/inner/texts.h"
#include "platform/text.h"

namespace capture {
namespace {

// Bits of the captured windows' styles and states.
constexpr uint32_t comboHasList = 0x0001, editIsReadOnly = 0x0800, buttonIsSeparator = 0x0001;

// One flag to write for the bits of a mask. With meaning false the flag is the reverse of the bit,
// as for Visible: a button state of 0x0C gives Enabled true and Visible false.
struct StateBit {
    const char* name;
    uint32_t mask;
    bool meaning = true;  // of the bit when it is set
};
// These are styles of the bar, though each button writes them. MapToolBarButton doesn't look at
// meaning for them, so a reversed entry here would need a change there.
constexpr StateBit toolBarStyles[] = {
    {"BRIS_WID_FlatStyle", 0x0800}, {"BRIS_WID_ListStyle", 0x1000}, {"Transparent", 0x8000}};
constexpr StateBit toolButtonStates[] = {
    {"Checked", 0x01}, {"Invert", 0x02}, {"Enabled", 0x04}, {"Visible", 0x08, false}};
constexpr StateBit buttonStates[] = {{"Checked", 0x01}, {"Invert", 0x04}};

constexpr char comboBox[] = "ComboBox", toolBar[] = "ToolbarWindow32", toolButton[] = "TBButton";

// The result may be a view of name itself, so name must live longer than the result.
std::string_view NormalizeClassName(const std::string& name)
{
    if (name == "ThunderRT6ComboBox" || name == "WindowsForms10.COMBOBOX")
        return comboBox;
    return name == "ThunderRT6ListBox" ? std::string_view("ListBox") : name;
}

bool IsImageIndex(const std::string& text)
{
    constexpr int lastImage = 32768;
    // An empty text is allowed: text[0] is then the terminating null, which is no digit. Testing
    // the first character also keeps out negative numbers such as -1.
    return text[0] >= '0' && text[0] <= '9' && IntegerOfText(text) <= lastImage;
}

XmlNode partOf(XmlNode window, std::string_view windowClass)
{
    return window.firstWith("Window", "ClassName", windowClass);
}

void writeStates(AnalysisWriter& writer, XmlNode state, std::span<const StateBit> bits)
{
    // When the state element is missing, no flags are written at all, rather than flags that say
    // false.
    if (state)
        for (const StateBit& bit : bits)
            writer.flag(bit.name, StyleHas(state.text(), bit.mask) == bit.meaning);
}

}

// Fills an object that the caller has opened and will close. True means that the window is
// finished with its children, so walkWindow must not go through them again: MapToolBar walks them
// itself, and a combo box takes its inner windows into its own object. False means that nothing
// has been written yet.
bool StepAnalyzer::MapSpecialControl(XmlNode window, const std::string& windowClass, const ControlMapping* control,
                                     int step)
{
    if (NormalizeClassName(windowClass) == comboBox) {
        MapComboBox(window, control, false);
    } else if (windowClass == "ComboBoxEx32") {
        // The object is written as a plain ComboBox, so the mapping of that class comes first. The
        // window's own mapping counts only when there is none.
        const ControlMapping* const ofInnerBox = mapping_.FindControlMapping(comboBox);
        MapComboBox(window, ofInnerBox ? ofInnerBox : control, true);
    } else if (windowClass == toolBar) {
        MapToolBar(window, control, step);
    } else {
        return false;
    }
    return true;
}

void StepAnalyzer::MapComboBox(XmlNode outer, const ControlMapping* control, bool hasInnerBox)
{
    // When no inner box is found, the outer window stands in for it, and everything below reads
    // from that.
    const XmlNode box = hasInnerBox && partOf(outer, comboBox) ? partOf(outer, comboBox) : outer;
    // A style of 3 has this bit and looks for the list, a style of 2 hasn't. The empty node then
    // leaves out the three list properties further down.
    const XmlNode list = StyleHas(box.text("Style"), comboHasList) ? partOf(box, "ComboLBox") : XmlNode();
    const XmlNode edit = partOf(box, "Edit");
    std::string merged = edit.text("hWnd");
    // An inner box 12 with an edit 34 gives "12,34", and without an edit just "12". A plain combo
    // box lists its edit alone, as its own handle is already the object's.
    if (hasInnerBox)
        merged = box.text("hWnd") + (merged.empty() ? "" : ",") + merged;

    // Handle and parent are those of the outer window, while styles, bounds and items are read
    // from the box inside.
    WriteObjectHeader(outer.text("hWnd"), outer.text("hParentWnd"), comboBox);
    writer_.element("MergedChildHwnds", merged);
    writer_.flag("VLKisMapped", control);
    if (control) {
        writer_.open("Properties");
        writeControlProperties(box, *control);
        if (StyleHas(edit.text("Style"), editIsReadOnly))
            writer_.WriteProperty("editable", "false");
        if (list) {
            writer_.WriteProperty("BRIS_MR_ListboxBounds", textOf(rectangleOf(list)));
            writer_.WriteProperty("BRIS_MR_ListboxhWnd", list.text("hWnd"));
            writer_.WriteProperty("BRIS_MR_EdithWnd", edit.text("hWnd"));
        }
        writer_.close("Properties");
    }
    WriteBounds(box, Extend::Yes);
    // The inner box may have no text of its own; the outer window's is taken then.
    writer_.element("Text", escaped((box.text("Text").empty() ? outer : box).text("Text")));
    WriteItems(box, "ComboBox/ItemData/Item", "ComboBox/CurSel");
}

void StepAnalyzer::MapToolBar(XmlNode bar, const ControlMapping* control, int step)
{
    WriteObjectHeader(bar.text("hWnd"), bar.text("hParentWnd"), toolBar);
    writer_.flag("VLKisMapped", control);
    if (control) {
        writer_.open("Properties");
        writeControlProperties(bar, *control);
        writer_.close("Properties");
    }
    WriteBounds(bar, Extend::Yes);
    writer_.element("Text", escaped(bar.text("Text")));
    // The buttons learn the bar's style only if the bar is mapped, and get an empty one otherwise.
    for (const XmlNode button : bar.all("Buttons/ToolBarButton"))
        MapToolBarButton(button, bar.text("hWnd"), control ? bar.text("Style") : "");
    // These objects are nested in the bar's, which is still open. MapSpecialControl returns true
    // for a bar, so this is the one place where its child windows are walked.
    for (const XmlNode child : bar.all("Window"))
        walkWindow(child, step);
}

// A button is no window and has no handle, so one is made from the bar's handle and the button's
// index: bar 500 and index 3 give "500_3". The bar is named as its parent.
void StepAnalyzer::MapToolBarButton(XmlNode button, const std::string& barHandle, const std::string& barStyle)
{
    const std::string style = button.text("TBBUTTONINFO/fsStyle"), index = button.text("Index");
    // This has to come before the object is opened, or a skipped button would leave an element
    // without its end.
    if (StyleHas(style, buttonIsSeparator) || !isRenderable(button))
        return;
    const ControlMapping* const control = mapping_.FindControlMapping(toolButton);
    writer_.open("Object");
    WriteObjectHeader(barHandle + "_" + index, barHandle, toolButton);
    writer_.element("Index", index);
    writer_.element("VLKisMapped", control ? "true" : "FALSE");
    writer_.open("Properties");
    if (control)
        WriteStyleProperties(*control, style);
    WriteExtendedStyleProperties(button);
    writer_.WriteProperty("BRIS_ToolTip", escaped(button.text("TBTOOLINFO/lpszText")));
    for (const StateBit& bit : toolBarStyles)
        writer_.WriteProperty(bit.name, AnalysisWriter::textOf(StyleHas(barStyle, bit.mask)));
    writer_.close("Properties");
    // Buttons don't widen the bounding box; the bar has done so with its own bounds.
    WriteBounds(button, Extend::No);
    WriteStateElements(button, toolButton);
    writer_.flag("BitBltImage", IsImageIndex(button.text("TBBUTTONINFO/iImage")));
    writer_.element("Text", escaped(button.text("TBBUTTONINFO/pszText")));
    writer_.close("Object");
}

// Unlike other windows, these have their extended styles first, and class styles from an element of their own.
void StepAnalyzer::writeControlProperties(XmlNode window, const ControlMapping& control)
{
    WriteStyleProperties(control, window.text("Style"));
    WriteExtendedStyleProperties(window);
    writeMatching(mapping_.classStyles, window.text("ClassStyle"));
}

// Adds what only some classes have; for others it writes nothing. Only the list box is compared by
// its normalized name, so a ThunderRT6ListBox is treated as a ListBox, while a button's class must
// be exactly "Button".
void StepAnalyzer::WriteStateElements(XmlNode node, const std::string& windowClass)
{
    if (windowClass == toolButton)
        writeStates(writer_, node.first("TBBUTTONINFO/fsState"), toolButtonStates);
    else if (windowClass == "Button")
        writeStates(writer_, node.first("State"), buttonStates);
    else if (NormalizeClassName(windowClass) == "ListBox")
        WriteItems(node, "ListBox/ItemData/Item", "ListBox/Selection");
}

void StepAnalyzer::WriteItems(XmlNode node, std::string_view itemPath, std::string_view selectionPath)
{
    // Counted from 1, and the first when none is selected.
    const std::string selection = node.text(selectionPath);
    // The sum is made in 64 bits, since adding 1 to the largest int would overflow. A selection of
    // 2 is written as 3.
    writer_.element("SelectedItems", std::to_string(selection == "-1" ? 1 : int64_t{IntegerOfText(selection)} + 1));
    const std::vector<XmlNode> items = node.all(itemPath);
    // SelectedItems has been written by now, so an empty list has that element but no Items.
    if (items.empty())
        return;
    writer_.open("Items");
    for (const XmlNode item : items) {
        writer_.open("Item");
        if (const XmlNode number = item.first("ItemNo"))
            writer_.element("ItemNo", number.text());
        writer_.element("ItemText", escaped(item.text("Text")));
        writer_.close("Item");
        watcher_.tellStep("Analyzing items");
    }
    writer_.close("Items");
}

}
