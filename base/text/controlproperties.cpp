// The properties of the controls that differ from what pcode/properties.def says.

#include "base/model/builtins.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"

namespace base {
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

constexpr PropTemplate hotwordBounds{"bounds", Property::Bounds, PropertyType::Rectangle, PROP_READABLE};

constexpr PropTemplate buttonBorder = borderStyleOf(buttonBorders);
constexpr PropTemplate fieldBorder = borderStyleOf(fieldBorders);
constexpr PropTemplate comboBoxBorder = borderStyleOf(comboBoxBorders);

constexpr PropertyListEntry ofButtons[] = {buttonBorder}, ofFields[] = {fieldBorder}, ofComboBoxes[] = {comboBoxBorder},
                            ofHotwords[] = {hotwordBounds};

}

std::span<const PropertyListEntry> controlProperties(ObjectClass control)
{
    switch (control) {
    case ObjectClass::Button:
        return ofButtons;
    case ObjectClass::Field:
    case ObjectClass::RecordField:
        return ofFields;
    case ObjectClass::ComboBox:
        return ofComboBoxes;
    case ObjectClass::Hotword:
    case ObjectClass::RecordHotword:
        return ofHotwords;
    default:
        return {};
    }
}

}
