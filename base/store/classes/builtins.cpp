// The classes that every book has, in the order in which they are entered.

#include "base/store/builtins.h"

#include "base/classes/book.h"
#include "base/classes/viewer.h"
#include "base/store/inner/classtable.h"
#include "util/names.h"

using namespace store;

namespace {

// clang-format off

struct BuiltinClass {
    ObjectClass number;
    ClassHandlers handlers = {};
    Behaviours behaviours = {};
    ClassConstants constants = {};
};

using enum Behaviour;
constexpr Behaviours drawn = {Graphic, HearsAuthorMode};
constexpr Behaviours stroked = {Graphic, HearsAuthorMode, SolidArrowheads};
constexpr Behaviours placed = {Graphic, HearsAuthorMode, PlacesWindow, HearsProgramFocus};
constexpr Behaviours ofPages = {ClipsToView, HearsAuthorMode, PlacesWindow, HearsProgramFocus};
constexpr Behaviours ofBackgrounds = {Backs, HearsAuthorMode, PlacesWindow, HearsProgramFocus};
constexpr Behaviours ofGroups = {DrawsMembers, Graphic, HearsAuthorMode, PlacesWindow, HearsProgramFocus};

// The constants: size; pen and its index; pattern and its index; count, block and frame of the vertices.
std::span<const BuiltinClass> builtinClasses()
{
    using C = ObjectClass;
    static const BuiltinClass classes[] = {
        {C::MemoryBlock},
        {C::PageList,         {PTableMsgProc, PTableGetProp}},
        {C::WindowSegment,    {WindowSegMsgProc, WindowSegGetProp, WindowSegSetProp}},
        {C::ResourceTable,    {IconResTabMsgProc}},
        {C::ResourceSegment,  {IconResSegMsgProc}},
        {C::Resource,         {IconResMsgProc, IconResGetProp, IconResSetProp}},
        {C::Page,             {PageMsgProc, PageGetProp, PageSetProp}, ofPages},
        {C::Background,       {BackgroundMsgProc, BackgroundGetProp, BackgroundSetProp}, ofBackgrounds, {0, 0, 0, 75, 73}},
        {C::ObjectTable,      {ObjTableMsgProc, ObjTableGetProp, ObjTableSetProp}},
        {C::IdTable,          {IdTableMsgProc}},
        {C::NameTable,        {NameTableMsgProc}},

        {C::Rectangle,        {RectangleMsgProc, GraphicGetProp, GraphicSetProp},        drawn,    {40, 34, 35, 37, 38}},
        {C::Ellipse,          {EllipseMsgProc, GraphicGetProp, GraphicSetProp},          drawn,    {40, 34, 35, 37, 38}},
        {C::RoundedRectangle, {RoundedRectangleMsgProc, GraphicGetProp, GraphicSetProp}, drawn,    {44, 34, 35, 37, 38}},
        {C::Pie,              {ArcMsgProc, ArcGetProp, ArcSetProp},                      drawn,    {57, 34, 35, 54, 55}},
        {C::Arc,              {ArcMsgProc, ArcGetProp, ArcSetProp},                      stroked,  {59, 34, 35}},
        {C::Polygon,          {PolygonMsgProc, GraphicGetProp, PolygonSetProp},          drawn,    {52, 34, 35, 37, 38, 48, 50, 40}},
        {C::IrregularPolygon, {PolygonMsgProc, GraphicGetProp, PolygonSetProp},          drawn,    {52, 34, 35, 37, 38, 48, 50, 40}},
        {C::Line,             {LineMsgProc, LineGetProp, LineSetProp},                   stroked,  {51, 34, 35}},
        {C::AngledLine,       {AngledLineMsgProc, AngledLineGetProp, AngledLineSetProp}, stroked,  {54, 34, 35, 0, 0, 45, 47, 37}},
        {C::Curve,            {CurveMsgProc, AngledLineGetProp, CurveSetProp},           stroked,  {54, 34, 35, 0, 0, 45, 47, 37}},
        {C::PaintObject,      {PictureMsgProc, PictureGetProp, PictureSetProp},          placed,   {87, 35, 36, 38, 39, 0, 0, 61}},
        {C::Picture,          {PictureMsgProc, PictureGetProp, PictureSetProp},          placed,   {87, 35, 36, 38, 39, 0, 0, 61}},
        {C::Group,            {GroupMsgProc, GroupGetProp, GroupSetProp},                ofGroups, {48}},
        {C::Ole,              {GraphicMsgProc, GraphicGetProp, GraphicSetProp},          drawn,    {61}},
        {C::Stage,            {StageMsgProc, StageGetProp, StageSetProp},                placed,   {256, 35, 36, 38, 39, 0, 0, 61}},
    };
    return classes;
}

// clang-format on

template<int number> ARG refuseProperty(STATUS*, OP, Property, ARG, ARG)
{
    internalError(number);
    return 0;
}

Result<void> registerTableClasses(CLASSDESC& desc)
{
    const CLASSINFO table{.version = ClassTableRecord::currentVersion,
                          .name = "*ClassTbl*",
                          .handlers = {classTableMessage, refuseProperty<5538>, refuseProperty<5578>}};
    const CLASSINFO entry{.version = CLASSENTRY::currentVersion, .name = "*ClassEntry*"};
    TRY(ask(CdbRegisterBuiltinClass, &desc, table, ObjectClass::ClassTable, Behaviours(), ClassConstants()));
    return ask(CdbRegisterBuiltinClass, &desc, entry, ObjectClass::ClassEntry, Behaviours(), ClassConstants()).status();
}

Result<void> registerListedClasses(CLASSDESC& desc)
{
    for (const BuiltinClass& builtin : builtinClasses()) {
        char name[32];
        const bool hasName = builtin.number != ObjectClass::MemoryBlock
            && SymLookupName(SYM_CLASSES, uint16_t(builtin.number), name, sizeof name);
        const CLASSINFO info{.name = hasName ? name : "", .handlers = builtin.handlers};
        TRY(ask(CdbRegisterBuiltinClass, &desc, info, builtin.number, builtin.behaviours, builtin.constants));
    }
    return {};
}

Result<void> registerDescribedClasses(CLASSDESC& desc)
{
    for (const auto enter :
         {BookRegisterClass, ButtonRegisterClass, ViewerRegisterClass, ComboBoxRegisterClass, FieldRegisterClass,
          RecordFieldRegisterClass, HotwordRegisterClass, RecordHotwordRegisterClass})
        TRY(ask(enter, &desc));
    return {};
}

Result<void> registerPlaceholderBase(CLASSTABLE& table)
{
    STATUS status;
    const auto properties = standardPropertiesOf(ObjectClass::Rectangle);
    CLASSDESC desc{.table = &table, .behaviours = {Graphic}, .constants = {56, 34, 35, 37, 38}};
    CLASSINFO info{.version = 1,
                   .name = placeholderBaseName,
                   .properties = properties,
                   .handlers = {LinkDefSend, LinkDefGet, LinkDefSet},
                   .isTool = true,
                   .status = &status};
    CdbClassTblRegister(0, &info, &desc);
    return Status(status);
}

}

Result<void> store::registerStandardClasses(CLASSTABLE& table)
{
    CLASSDESC desc{.table = &table};
    TRY(registerTableClasses(desc));
    TRY(registerListedClasses(desc));
    TRY(registerDescribedClasses(desc));
    return registerPlaceholderBase(table);
}
