// Enters the classes of the controls into a book's class table, with the properties
// that each of them lists.

#include "base/store/builtins.h"

#include "base/classes/properties.h"
#include "base/text/button.h"
#include "base/text/controls.h"
#include "base/text/records.h"

namespace {

constexpr StdPropEnum buttonBorders[] = {
    {0, "rectangle"},    {1, "none"},        {3, "shadowed"},    {9, "rounded"},        {10, "checkBox"},
    {11, "radioButton"}, {12, "pushButton"}, {13, "checkBox3D"}, {14, "radioButton3D"}, {23, "label"},
};
constexpr StdPropEnum fieldBorders[] = {{0, "rectangle"}, {1, "none"},   {2, "scrolling"},
                                        {3, "shadowed"},  {4, "raised"}, {5, "inset"}};
constexpr StdPropEnum comboBoxBorders[] = {{0, "rectangle"}, {4, "raised"}, {5, "inset"}};

constexpr PropTemplate borderStyleOf(std::span<const StdPropEnum> choices)
{
    return {"borderStyle", Property::BorderStyle, PropertyType::Enumerated, PROP_READ_WRITE, choices};
}

constexpr PropTemplate buttonBorder = borderStyleOf(buttonBorders);
constexpr PropTemplate fieldBorder = borderStyleOf(fieldBorders);
constexpr PropTemplate comboBoxBorder = borderStyleOf(comboBoxBorders);
constexpr PropTemplate hotwordBounds{"bounds", Property::Bounds, PropertyType::Rectangle, PROP_READABLE};

using enum Property;

// clang-format off
constexpr PropertyListEntry buttonProperties[] = {
    buttonBorder, Bounds, Caption, CaptionPosition, Checked, CheckedGraphic, DefaultAllowDrag, DefaultAllowDrop,
    DisabledGraphic, DragImage, DrawDirect, Enabled, ExcludeTab, FillColor, FontFace, FontSize, FontStyle, Highlight,
    IdNumber, Invert, InvertGraphic, Layer, Name, NoDropImage, NormalGraphic, NotifyAfterMessages,
    NotifyBeforeMessages, Object, Parent, Position, RgbFill, RgbStroke, Script, SharedScript, Size, StretchGraphic,
    StrokeColor, TextOverflow, TextUnderflow, Transparent, UniqueName, UserProperties, UseWindowsColors, Vertices,
    Visible,
};

constexpr PropertyListEntry fieldProperties[] = {
    DefaultAllowDrop, Activated, Baselines, fieldBorder, Bounds, DefaultAllowDrag, DragImage, DrawDirect,
    DrawTextDirect, Enabled, FieldType, FillColor, FontFace, FontSize, FontStyle, IdNumber, Indents, Layer, Name,
    NoDropImage, NotifyAfterMessages, NotifyBeforeMessages, Object, Objects, Parent, Position, RgbFill, RgbStroke,
    RichText, Script, Scroll, SelectedTextlines, SharedScript, Size, Spacing, StrokeColor, TabSpacing, TabType, Text,
    TextAlignment, TextOverflow, TextRightOverflow, TextUnderflow, Transparent, UniqueName, UserProperties,
    UseWindowsColors, Vertices, Visible,
};

constexpr PropertyListEntry comboBoxProperties[] = {
    comboBoxBorder, Bounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, DrawDirect, LineCount, Editable, FillColor,
    FontFace, FontSize, FontStyle, IdNumber, Layer, Enabled, Name, NoDropImage, NotifyAfterMessages,
    NotifyBeforeMessages, Object, Parent, Position, RgbFill, RgbStroke, Script, Scrollable, SelectedItem,
    SharedScript, Size, SortItems, StrokeColor, Text, TextOverflow, TextUnderflow, Transparent, UniqueName,
    UserProperties, UseWindowsColors, Vertices, Visible, DropDownItems,
};

constexpr PropertyListEntry hotwordProperties[] = {
    hotwordBounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, Highlight, HotwordStyle, IdNumber, Invert, Name,
    NoDropImage, NotifyAfterMessages, NotifyBeforeMessages, Object, Parent, Script, SharedScript, Text, TextOffset,
    UniqueName, UserProperties,
};

constexpr PropertyListEntry recordHotwordProperties[] = {
    hotwordBounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, Highlight, HotwordStyle, IdNumber, Invert, Name,
    NoDropImage, Object, Parent, Script, SharedScript, Text, TextOffset, UniqueName, UserProperties,
};
// clang-format on

struct Control {
    ObjectClass number;
    const char* name;
    uint16_t size;
    std::span<const PropertyListEntry> properties;
    ClassHandlers handlers;
    Behaviours behaviours;
};

namespace controls {

using enum Behaviour;

// clang-format off
constexpr Control button{ObjectClass::Button, "Button", sizeof(ButtonRecord), buttonProperties,
    {ButtonMsgProc, ButtonGetProp, ButtonSetProp}, {SolidColors, Graphic, HearsAuthorMode}};
constexpr Control comboBox{ObjectClass::ComboBox, "ComboBox", sizeof(ComboBoxRecord), comboBoxProperties,
    {ComboBoxMsgProc, ComboBoxGetProp, ComboBoxSetProp}, {SolidColors, Text, Graphic, HearsAuthorMode}};
constexpr Control field{ObjectClass::Field, "Field", sizeof(FieldRecord), fieldProperties,
    {FieldMsgProc, FieldGetProp, FieldSetProp}, {SolidColors, Text, Graphic, HearsAuthorMode, HearsProgramFocus}};
constexpr Control recordField{ObjectClass::RecordField, "RecordField", sizeof(FieldRecord), fieldProperties,
    {RecordFieldMsgProc, RecordFieldGetProp, RecordFieldSetProp},
    {SolidColors, Text, PageDependent, Graphic, HearsAuthorMode, HearsProgramFocus}};
constexpr Control hotword{ObjectClass::Hotword, "Hotword", sizeof(HotwordRecord), hotwordProperties,
    {HotwordMsgProc, HotwordGetProp, HotwordSetProp}, {HearsAuthorMode, HearsProgramFocus}};
constexpr Control recordHotword{ObjectClass::RecordHotword, "*RHOTWORD*", hotword.size, recordHotwordProperties,
    hotword.handlers, hotword.behaviours};
// clang-format on

}

int enter(STATUS* status, CLASSDESC* desc, const Control& control)
{
    if (*status)
        return 0;
    const CLASSINFO info{.name = control.name, .properties = control.properties, .handlers = control.handlers};
    return CdbRegisterBuiltinClass(status, desc, info, control.number, control.behaviours,
                                   {.instanceSize = control.size});
}

}

int ButtonRegisterClass(STATUS* status, CLASSDESC* desc) { return enter(status, desc, controls::button); }
int ComboBoxRegisterClass(STATUS* status, CLASSDESC* desc) { return enter(status, desc, controls::comboBox); }
int FieldRegisterClass(STATUS* status, CLASSDESC* desc) { return enter(status, desc, controls::field); }
int RecordFieldRegisterClass(STATUS* status, CLASSDESC* desc) { return enter(status, desc, controls::recordField); }
int HotwordRegisterClass(STATUS* status, CLASSDESC* desc) { return enter(status, desc, controls::hotword); }
int RecordHotwordRegisterClass(STATUS* status, CLASSDESC* desc) { return enter(status, desc, controls::recordHotword); }
