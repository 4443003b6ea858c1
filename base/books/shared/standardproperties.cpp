// What classes tell of the standard properties, and which classes have them.

#include "base/model/properties.h"

#include "base/model/builtins.h"
#include "base/tables/classkinds.h"
#include "common/characters.h"
#include "pcode/propertyrows.h"
#include "platform/text.h"
#include "util/config.h"

#include <algorithm>
#include <array>

using namespace pcode;

namespace base {
namespace {

// In the order in which scripts are told them.
constexpr StdPropEnum borderStyleChoices[] = {
    {0, "rectangle"},    {1, "none"},        {2, "scrolling"},    {3, "shadowed"},
    {4, "raised"},       {5, "inset"},       {9, "rounded"},      {10, "checkBox"},
    {11, "radioButton"}, {12, "pushButton"}, {13, "checkBox3D"},  {14, "radioButton3D"},
    {20, "thickFrame"},  {21, "thinFrame"},  {22, "dialogFrame"}, {23, "label"}};
// The numbers run without a gap from 1902 to 1906, the same range that choicesOf gives for numbers
// from scripts.
constexpr StdPropEnum fieldTypeChoices[] = {
    {1902, "wordWrap"}, {1903, "noWrap"}, {1904, "singleLineWrap"}, {1905, "singleSelect"}, {1906, "multiSelect"}};
// The names look like numbers but aren't the stored ones: "1" stands for 4, "4" for 7 and "8" for
// 9. Never convert such a name to a number; look it up here.
constexpr StdPropEnum lineStyleChoices[] = {{1, "none"}, {3, "Dashed"}, {2, "Dotted"}, {0, "0"}, {4, "1"},
                                            {5, "2"},    {6, "3"},      {7, "4"},      {8, "6"}, {9, "8"}};
// These three lie above the range 1 to 128 that choicesOf allows as plain numbers, so a named
// pattern and a numbered one can't be mistaken for each other.
constexpr StdPropEnum patternChoices[] = {{253, "none"}, {255, "solidStroke"}, {254, "solidFill"}};
// The number isn't the name here either: "1" is stored as 0, "1.5" as 1, and only "2" as itself.
constexpr StdPropEnum spacingChoices[] = {{0, "1"}, {1, "1.5"}, {2, "2"}};
constexpr StdPropEnum tabTypeChoices[] = {{0, "left"}, {1, "decimal"}};
// The order of telling differs from that of the numbers: center is 2 and comes before right, which
// is 1. Sorting the row would change what scripts are told.
constexpr StdPropEnum textAlignmentChoices[] = {{0, "left"}, {2, "center"}, {1, "right"}, {3, "justify"}};
constexpr StdPropEnum hotwordStyleChoices[] = {{0, "bookDefault"}, {1, "none"},      {2, "frame"},
                                               {3, "color"},       {4, "Underline"}, {5, "Dotted"}};
constexpr StdPropEnum captionPositionChoices[] = {{0, "auto"}, {2, "bottom"}, {1, "top"},
                                                  {3, "left"}, {4, "right"},  {5, "center"}};
constexpr StdPropEnum tileChoices[] = {{0, "none"}, {1, "top"}, {2, "left"}, {3, "bottom"}, {4, "right"}};
constexpr StdPropEnum stateChoices[] = {{0, "normal"}, {1, "maximized"}, {2, "minimized"}};
constexpr StdPropEnum typeChoices[] = {{0, "popup"}, {1, "child"}};
constexpr StdPropEnum updateTypeChoices[] = {{0, "automatic"}, {1, "manual"}};
constexpr StdPropEnum saveOnCloseChoices[] = {{0, "system"}, {1, "yes"}, {2, "no"}, {3, "ask"}};
constexpr StdPropEnum defaultStateChoices[] = {
    {0, "normal"}, {1, "maximized"}, {2, "minimized"}, {3, "lockMinimized"}, {4, "none"}};
constexpr StdPropEnum stageSizingChoices[] = {
    {0, "stretchMedia"}, {1, "clipMedia"}, {2, "centerMedia"}, {3, "stretchStage"}};
constexpr StdPropEnum stageAnchorChoices[] = {
    {0, "center"}, {1, "topLeft"}, {2, "topRight"}, {3, "bottomLeft"}, {4, "bottomRight"}};
// The numbers begin at 1, so 0 names no choice, and the row in choicesOf has 1 as its low end.
constexpr StdPropEnum captionBarChoices[] = {{1, "none"}, {2, "normal"}, {3, "thin"}};
constexpr StdPropEnum magnificationChoices[] = {{1, "1"}, {2, "2"}, {4, "4"}, {8, "8"}, {16, "16"}};
constexpr StdPropEnum controlStyleChoices[] = {{0, "OSDefault"}, {1, "Win3"}, {2, "Win95"}};
constexpr StdPropEnum backdropStyleChoices[] = {{0, "none"},         {1, "center"},         {2, "stretch"},
                                                {3, "tiled"},        {4, "tilecenter"},     {5, "checkeredOne"},
                                                {6, "checkeredTwo"}, {7, "checkeredThree"}, {8, "checkeredFour"}};

// One row for each property that is described as Enumerated. describe finds the row by its
// property, so the order of rows has no meaning, and of two rows for one property only the first
// would count.
struct Choices {
    Property property;
    std::span<const StdPropEnum> choices;
    // Kept apart from the numbers in choices, for the two needn't agree: Pattern has names for 253
    // to 255 but takes the numbers 1 to 128.
    int16_t low, high;  // the numbers that a script may give in place of a name
    // Becomes PROP_HAS_RANGE in the description. ImageBuffers needs it because it has no names at
    // all: its range of 0 to 2 is everything there is to tell.
    bool tellsRange = false;
};
// clang-format off
constexpr Choices choicesOf[] = {
    {Property::BorderStyle,     borderStyleChoices,      0, 23},
    {Property::FieldType,       fieldTypeChoices,     1902, 1906},
    {Property::LineStyle,       lineStyleChoices,        0, 4},
    {Property::Pattern,         patternChoices,          1, 128, true},
    {Property::Spacing,         spacingChoices,          0, 2},
    {Property::TabType,         tabTypeChoices,          0, 1},
    {Property::TextAlignment,   textAlignmentChoices,    0, 3},
    {Property::HotwordStyle,    hotwordStyleChoices,     0, 5},
    {Property::CaptionPosition, captionPositionChoices,  0, 5},
    {Property::Tile,            tileChoices,             0, 4},
    {Property::State,           stateChoices,            0, 2},
    {Property::Type,            typeChoices,             0, 1},
    {Property::DefaultType,     typeChoices,             0, 1},
    {Property::UpdateType,      updateTypeChoices,       0, 1},
    {Property::SaveOnClose,     saveOnCloseChoices,      0, 3},
    {Property::DefaultState,    defaultStateChoices,     0, 4},
    {Property::StageSizing,     stageSizingChoices,      0, 3},
    {Property::StageAnchor,     stageAnchorChoices,      0, 4},
    {Property::ImageBuffers,    {},                      0, 2, true},
    {Property::CaptionBar,      captionBarChoices,       1, 3},
    {Property::Magnification,   magnificationChoices,    1, 2},
    {Property::ControlStyle,    controlStyleChoices,     0, 2},
    {Property::BackdropStyle,   backdropStyleChoices,    0, 8},
};
// clang-format on

// As what classes describe a value of scripts, unless the property's row says otherwise.
constexpr PropertyType toldAs(int scriptType)
{
    using namespace pcode::type;
    // The sign is part of the type here. Most cases match the negated constant, while Rect, Stack
    // and Value are matched as they stand, so adding or dropping a minus sign sends a property to
    // the default.
    switch (scriptType) {
    case -Bool:
        return PropertyType::Logical;
    case -String:
        return PropertyType::Text;
    case -Int:
    case -Word:
    case -PlusInt:
        return PropertyType::Number;
    case -Dword:
        return PropertyType::Handle;
    case -Color:
        return PropertyType::Color;
    case -RgbColor:
        return PropertyType::RgbColor;
    case -Point:
        return PropertyType::Pair;
    case Rect:
        return PropertyType::Rectangle;
    case Stack:
        return PropertyType::List;
    case Value:
        return PropertyType::Resource;
    default:
        // Any other negative type is taken for one with a few named values, and describe then
        // demands a row in choicesOf. What is left, zero included, may hold values of several
        // sorts.
        return scriptType < 0 ? PropertyType::Enumerated : PropertyType::Mixed;
    }
}

// Chosen when a row of properties.def ends with a PropertyType of its own. That type wins, and the
// script type is ignored.
constexpr PropertyType toldAs(int, PropertyType own) { return own; }

// Builds one description from the property's row and the type already chosen by toldAs. It is
// evaluated while compiling, as part of the table of descriptions.
constexpr StdPropDesc describe(Property property, PropertyType type)
{
    const PropertyRow& row = rowOf(property);
    // The hash is cut to its low 16 bits, as it is for the entries of toldOtherwise, so hashes
    // compared with it must be cut in the same way.
    StdPropDesc description{{row.name.data(), property, type}, uint16_t(nameHash(row.name.data()))};
    // Each property from a row is readable. It is listed unless its row has Unlisted, and settable
    // only when the row's access is ReadWrite.
    description.flags = uint16_t(PROP_READABLE | (row.has(Unlisted) ? 0 : PROP_LISTED)
                                 | (row.access == Access::ReadWrite ? PROP_SETTABLE : 0)
                                 | (property == Property::OpenReadOnly ? PROP_INTERNAL : 0));
    // Logical properties need no row in choicesOf: they all share falseOrTrue and end at 1.
    if (type == PropertyType::Logical) {
        description.choices = falseOrTrue;
        description.high = 1;
    } else if (type == PropertyType::Enumerated) {
        const auto* const found = std::ranges::find(choicesOf, property, &Choices::property);
        // Reaching a throw during constant evaluation is an error of compilation. So a new
        // property with few values can't be built until choicesOf has its row.
        if (found == std::end(choicesOf))
            throw "this property has a few values only, but no row in choicesOf says which";
        description.choices = found->choices;
        description.low = found->low;
        description.high = found->high;
        description.flags |= found->tellsRange ? PROP_HAS_RANGE : 0;
    }
    description.info = property == Property::LockScreen ? 5 : property == Property::ShownBy ? 2 : 1;
    return description;
}

// The index of a property in descriptions and owners. The subtraction is unsigned, so a number
// below firstProperty wraps to a very large one: one less than firstProperty gives 4294967295 with
// 32 bits. A single comparison with the table's size therefore refuses numbers on both sides.
constexpr size_t placeOf(Property property) { return unsigned(property) - firstProperty; }

// What extensions are told of numbers that no class here lists, where that isn't what their rows say.
constexpr PropTemplate toldOtherwise[] = {
    {"", Property::Nameless, PropertyType::Number},
    {"npoints", Property::Npoints, PropertyType::Number, PROP_READ_ONLY},
    {"object", Property::ClassNumber, PropertyType::Number, PROP_READ_ONLY},
    {"upToDate", Property::UpToDate, PropertyType::Logical, PROP_READ_ONLY, falseOrTrue, 0, 1},
    {"reference", Property::Reference, PropertyType::Text, PROP_READ_WRITE, {}, 0, 0, 0},
    {"action", Property::Action, PropertyType::Any},
    {"textFragments", Property::TextFragments, PropertyType::TextFragments,
     PROP_READABLE | PROP_SETTABLE | PROP_INTERNAL},
    {"FileVersionInfo", Property::FileVersionInfo, PropertyType::Text, 0},
    {"extraBits", Property::ChangedBits, PropertyType::Number, PROP_READ_WRITE | PROP_INTERNAL},
};

// The table is filled by expanding properties.def with a macro that makes each PROPERTY row an
// assignment to its own place. Rows may thus stand in any order.
constexpr auto descriptions = [] {
    std::array<StdPropDesc, propertyRows.size()> all;
// The optional last argument of a row is handed on as a second argument of toldAs. With it the
// overload that takes the row's own type is called, without it the one with the switch.
#define PROPERTY(name, number, value, access, facts, classes, ...) \
    all[placeOf(Property::name)] = \
        describe(Property::name, toldAs(rowOf(Property::name).type __VA_OPT__(, PropertyType::__VA_ARGS__)));
// Rows of this kind and of the next expand to nothing. Their places keep a default description,
// which StdPropByNumber reports as absent when it has no name, unless toldOtherwise fills the
// place.
#define WORDPROPERTY(...)
#define INNERPROPERTY(...)
#include "pcode/properties.def"
    // This runs after the rows, so an entry of toldOtherwise replaces whatever a row has put in
    // the same place.
    for (const PropTemplate& own : toldOtherwise)
        all[placeOf(own.number)] = {own, uint16_t(nameHash(own.name))};
    return all;
}();

// Kinds of classes.
struct KindSet {
    // One bit for each kind: the kind with number 3 is bit 3, the value 8. Kinds must stay below
    // 32 to fit.
    uint32_t bits = 0;

    constexpr bool has(ClassKind one) const { return bits >> unsigned(one) & 1; }
    friend constexpr KindSet operator+(KindSet a, KindSet b) { return {a.bits | b.bits}; }
    // Takes kinds out and ignores those that aren't in a: bits 0111 minus 0010 give 0101, and
    // minus 1000 still 0111.
    friend constexpr KindSet operator-(KindSet a, KindSet b) { return {a.bits & ~b.bits}; }
};
// With a kind numbered 32 or more the shift would be invalid, which the compiler refuses for the
// constants below.
constexpr KindSet only(ClassKind kind) { return {1u << unsigned(kind)}; }

using K = ClassKind;
constexpr KindSet None;  // or classes that list a template of their own
// The classes column of properties.def is pasted into owners as an expression, so a row can use
// these sets and join or subtract them with + and -. Renaming one means changing the rows that use
// it.
constexpr KindSet Books = only(K::Book), Viewers = only(K::Viewer), Pages = only(K::Page),
                  Backgrounds = only(K::Background), Layers = Pages + Backgrounds;
constexpr KindSet Shapes = only(K::Shape), Lines = only(K::Line), PaintObjects = only(K::PaintObject),
                  Pictures = only(K::Picture), Embedded = only(K::Embedded), Stages = only(K::Stage),
                  Groups = only(K::Group);
// Fields covers record fields too, so a property given to Fields or Controls reaches both kinds.
constexpr KindSet Buttons = only(K::Button), ComboBoxes = only(K::ComboBox),
                  Fields = only(K::Field) + only(K::RecordField), Controls = Buttons + ComboBoxes + Fields;
// FieldHotwords leaves out the hotwords of record fields; Hotwords has both kinds.
constexpr KindSet FieldHotwords = only(K::Hotword), Hotwords = FieldHotwords + only(K::RecordHotword);
constexpr KindSet Drawn = Shapes + Lines + PaintObjects + Pictures + Embedded + Stages + Groups + Controls;
// Books are not among the Objects. A property that a book shares with them needs Objects + Books.
constexpr KindSet Objects = Drawn + Hotwords + Layers + Viewers;

// A second expansion of the same rows, this time keeping only the classes column. Places without a
// PROPERTY row keep an empty set, so no class is said to have them.
constexpr auto owners = [] {
    std::array<KindSet, propertyRows.size()> all;
#define PROPERTY(name, number, value, access, facts, classes, ...) all[placeOf(Property::name)] = classes;
#define WORDPROPERTY(...)
#define INNERPROPERTY(...)
#include "pcode/properties.def"
    return all;
}();

}

// Accepts any number, also one outside the table, for which the answer is false.
bool hasStandardProperty(ObjectClass objectClass, Property property)
{
    // The size has to be compared first, for the index may be far beyond the array.
    return placeOf(property) < owners.size() && owners[placeOf(property)].has(kindOfClass(objectClass));
}

const StdPropDesc* StdPropByNumber(Property number)
{
    // A place inside the table but without a name is an ordinary miss and gives null quietly. A
    // number outside the table is reported as an internal error before null is returned.
    if (placeOf(number) < descriptions.size())
        return descriptions[placeOf(number)].name ? &descriptions[placeOf(number)] : nullptr;
    internalError(321);
    return nullptr;
}

// Goes through the table in order and compares without regard to case. The result is the place
// counted from firstProperty, not the Property number itself, and noStandardProperty when the name
// is null or unknown.
uint16_t LookupStdPropByName(const char* name)
{
    // A number that scripts can't name takes no name away from their own properties.
    for (const StdPropDesc& description : descriptions)
        if (name && rowOf(description.number).has(Described) && lstrcmpi(description.name, name) == 0)
            return uint16_t(placeOf(description.number));
    return noStandardProperty;
}

// The entries come in ascending order of their property numbers, because the table is read from
// its beginning. A class whose kind is in no set gets an empty list.
std::vector<PropertyListEntry> standardPropertiesOf(ObjectClass objectClass)
{
    std::vector<PropertyListEntry> properties;
    for (size_t place = 0; place < owners.size(); place++)
        if (owners[place].has(kindOfClass(objectClass)))
            properties.emplace_back(Property(firstProperty + place));
    return properties;
}

}
