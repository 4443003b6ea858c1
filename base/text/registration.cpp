// Enters the classes of the controls into a book's class table.

#include "base/store/builtins.h"

#include "base/classes/properties.h"
#include "base/text/button.h"
#include "base/text/controls.h"
#include "base/text/records.h"
#include "pcode/property.h"

namespace {

// A constant Control record describes each control class, and the functions at the end hand one of
// these records to enter, which builds a CLASSINFO from it and registers the class under the
// record's number. The record field and the record hotword borrow parts from the field and the
// hotword, so a change to those can reach two classes. A status that is already set stops a
// registration before it does anything.
constexpr StdPropEnum buttonBorders[] = {
    {0, "rectangle"},    {1, "none"},        {3, "shadowed"},    {9, "rounded"},        {10, "checkBox"},
    {11, "radioButton"}, {12, "pushButton"}, {13, "checkBox3D"}, {14, "radioButton3D"}, {23, "label"},
};
constexpr StdPropEnum fieldBorders[] = {{0, "rectangle"}, {1, "none"},   {2, "scrolling"},
                                        {3, "shadowed"},  {4, "raised"}, {5, "inset"}};
constexpr StdPropEnum comboBoxBorders[] = {{0, "rectangle"}, {4, "raised"}, {5, "inset"}};

// The returned template refers to the caller's array through a span and copies nothing, so the
// choices need static storage, as the tables above have.
constexpr PropTemplate borderStyleOf(std::span<const StdPropEnum> choices)
{
    return {"borderStyle", Property::BorderStyle, PropertyType::Enumerated, PROP_READ_WRITE, choices};
}

// Shared by both hotword classes. The bounds can be read but not set, unlike the border style of
// the other controls.
constexpr PropTemplate hotwordBounds{"bounds", Property::Bounds, PropertyType::Rectangle, PROP_READABLE};

struct Control {
    ObjectClass number;
    const char* name;
    // Size in bytes of the record that an instance occupies; enter passes it on as instanceSize.
    uint16_t size;
    PropTemplate own;  // the one property that differs from what pcode/properties.def says
    ClassHandlers handlers;
    Behaviours behaviours;
};

namespace controls {

using enum Behaviour;

// clang-format off
constexpr Control button{ObjectClass::Button, "Button", sizeof(ButtonRecord), borderStyleOf(buttonBorders),
    {ButtonMsgProc, ButtonGetProp, ButtonSetProp}, {SolidColors, Graphic, HearsAuthorMode}};
constexpr Control comboBox{ObjectClass::ComboBox, "ComboBox", sizeof(ComboBoxRecord), borderStyleOf(comboBoxBorders),
    {ComboBoxMsgProc, ComboBoxGetProp, ComboBoxSetProp}, {SolidColors, Text, Graphic, HearsAuthorMode}};
constexpr Control field{ObjectClass::Field, "Field", sizeof(FieldRecord), borderStyleOf(fieldBorders),
    {FieldMsgProc, FieldGetProp, FieldSetProp}, {SolidColors, Text, Graphic, HearsAuthorMode, HearsProgramFocus}};
// Takes its property from field, so the same six border styles apply, and its size from the same
// FieldRecord. The handlers are its own, and PageDependent is added to the behaviours of a field.
constexpr Control recordField{ObjectClass::RecordField, "RecordField", sizeof(FieldRecord), field.own,
    {RecordFieldMsgProc, RecordFieldGetProp, RecordFieldSetProp},
    {SolidColors, Text, PageDependent, Graphic, HearsAuthorMode, HearsProgramFocus}};
constexpr Control hotword{ObjectClass::Hotword, "Hotword", sizeof(HotwordRecord), hotwordBounds,
    {HotwordMsgProc, HotwordGetProp, HotwordSetProp}, {HearsAuthorMode, HearsProgramFocus}};
// Differs from hotword in number and name alone; size, property, handlers and behaviours follow
// whatever hotword has.
constexpr Control recordHotword{ObjectClass::RecordHotword, "*RHOTWORD*", hotword.size, hotwordBounds,
    hotword.handlers, hotword.behaviours};
// clang-format on

}

int enter(STATUS* status, CLASSDESC* desc, const Control& control)
{
    // After an earlier failure the status keeps its first error, and 0 is returned without
    // touching the class table.
    if (*status)
        return 0;
    // CLASSINFO takes a list of properties, so the single one of the control is wrapped in an
    // array of one entry.
    const PropertyListEntry own[] = {control.own};
    const CLASSINFO info{.name = control.name, .properties = own, .handlers = control.handlers};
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
