// The descriptions of the standard properties: constant data, found by number with one index.

#include "base/classes/properties.h"

#include "common/characters.h"
#include "platform/text.h"
#include "util/config.h"

#include <algorithm>
#include <array>

namespace {

// In the order in which scripts are told them.
constexpr StdPropEnum borderStyleChoices[] = {
    // clang-format off
    {0, "rectangle"},    {1, "none"},        {2, "scrolling"},    {3, "shadowed"},
    {4, "raised"},       {5, "inset"},       {9, "rounded"},      {10, "checkBox"},
    {11, "radioButton"}, {12, "pushButton"}, {13, "checkBox3D"},  {14, "radioButton3D"},
    {20, "thickFrame"},  {21, "thinFrame"},  {22, "dialogFrame"}, {23, "label"}};
constexpr StdPropEnum fieldTypeChoices[] = {
    {1902, "wordWrap"}, {1903, "noWrap"}, {1904, "singleLineWrap"}, {1905, "singleSelect"}, {1906, "multiSelect"}};
constexpr StdPropEnum lineStyleChoices[] = {{1, "none"}, {3, "Dashed"}, {2, "Dotted"}, {0, "0"}, {4, "1"},
                                            {5, "2"},    {6, "3"},      {7, "4"},      {8, "6"}, {9, "8"}};
constexpr StdPropEnum patternChoices[] = {{253, "none"}, {255, "solidStroke"}, {254, "solidFill"}};
constexpr StdPropEnum spacingChoices[] = {{0, "1"}, {1, "1.5"}, {2, "2"}};
constexpr StdPropEnum tabTypeChoices[] = {{0, "left"}, {1, "decimal"}};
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
constexpr StdPropEnum captionBarChoices[] = {{1, "none"}, {2, "normal"}, {3, "thin"}};
constexpr StdPropEnum magnificationChoices[] = {{1, "1"}, {2, "2"}, {4, "4"}, {8, "8"}, {16, "16"}};
constexpr StdPropEnum buildCacheFileChoices[] = {
    {0, "NeverBuildCacheFile"}, {1, "CopyToTempCacheFile"}, {2, "LookForPermCacheFile"}};
constexpr StdPropEnum cacheFileTypeChoices[] = {
    {0, "PlaceNODTreeInCacheFile"}, {1, "PreferedItemsInCacheFile"}, {2, "PreferedAndResourcesInCache"}};
constexpr StdPropEnum controlStyleChoices[] = {{0, "OSDefault"}, {1, "Win3"}, {2, "Win95"}};
constexpr StdPropEnum backdropStyleChoices[] = {{0, "none"},         {1, "center"},         {2, "stretch"},
                                                {3, "tiled"},        {4, "tilecenter"},     {5, "checkeredOne"},
                                                {6, "checkeredTwo"}, {7, "checkeredThree"}, {8, "checkeredFour"}};

constexpr uint16_t readWrite = PROP_READ_WRITE, readOnly = PROP_READ_ONLY;
constexpr uint16_t unlisted = PROP_READABLE | PROP_SETTABLE, unlistedReadOnly = PROP_READABLE;

using enum Property;

constexpr StdPropDesc descriptions[] = {
#define PROPERTY(number, name, type, ...) {{name, number, PropertyType::type, __VA_ARGS__}, uint16_t(nameHash(name))},
#include "base/classes/framework/standardproperties.def"
#undef PROPERTY
    // clang-format on
};
static_assert(std::ranges::is_sorted(descriptions, {}, &StdPropDesc::number));

constexpr uint16_t slotOf(Property number) { return uint16_t(uint16_t(number) - uint16_t(Activated)); }

constexpr auto StdPropTable = [] {
    std::array<const StdPropDesc*, slotOf(MmClipHandle32) + 1> table{};
    for (const StdPropDesc& description : descriptions)
        table[slotOf(description.number)] = &description;
    return table;
}();
static_assert(StdPropTable.size() == 678);

}

const StdPropDesc* StdPropByNumber(Property number)
{
    if (slotOf(number) < StdPropTable.size())
        return StdPropTable[slotOf(number)];
    VellumiaFatal(nullptr, 321, 1);
    return nullptr;
}

uint16_t LookupStdPropByName(STATUS* status, const char* name)
{
    *status = 0;
    if (!name || !*name)
        return noStandardProperty;
    for (const StdPropDesc& description : descriptions)
        if (lstrcmpi(description.name, name) == 0)
            return slotOf(description.number);
    return noStandardProperty;
}
