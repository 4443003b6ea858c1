// The classes that every book has, in the order in which they are entered.

#include "base/store/builtins.h"

#include "base/classes/book.h"
#include "base/classes/viewer.h"
#include "base/store/inner/classtable.h"
#include "util/names.h"

using namespace store;

namespace {

// clang-format off

// The properties that each class lists.
namespace listed {

using enum Property;

constexpr PropertyListEntry page[] = {
    DefaultAllowDrop, IdNumber, ImageInvalid, Name, Object, ObjectCount, Objects, PageNumber, Parent,
    PercentFreeSpace, Script, SkipNavigation, StoredImages, StoreImage, UniqueName, UserProperties, ShownBy,
    SharedScript,
};
constexpr PropertyListEntry background[] = {
    FillColor, IdNumber, ImageInvalid, Name, NotifyObjects, Object, ObjectCount, Objects, PageCount, Parent,
    Pattern, PercentFreeSpace, RgbFill, RgbStroke, Script, Size, StoredImages, StoreImage, StrokeColor, UniqueName,
    UserProperties, UseWindowsColors, BackdropStyle, Backdrop, UseDialogColor, SharedScript,
};
constexpr PropertyListEntry shape[] = {
    Bounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, DrawDirect, FillColor, IdNumber, Layer, LineStyle, Name,
    NoDropImage, NotifyAfterMessages, NotifyBeforeMessages, Object, Parent, Pattern, Position, RgbFill, RgbStroke,
    Script, Size, StrokeColor, Transparent, UniqueName, UserProperties, UseWindowsColors, Vertices, Visible,
    SharedScript,
};
constexpr PropertyListEntry arc[] = {
    Bounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, DrawDirect, FillColor, IdNumber, Layer, LineEndStyle,
    LineEndSize, LineStyle, Name, NoDropImage, NotifyAfterMessages, NotifyBeforeMessages, Object, Parent, Position,
    RgbFill, RgbStroke, Script, Size, StrokeColor, Transparent, UniqueName, UserProperties, UseWindowsColors,
    Vertices, Visible, SharedScript,
};
constexpr PropertyListEntry line[] = {
    Bounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, DrawDirect, FillColor, IdNumber, Layer, LineEndStyle,
    LineEndSize, LineStyle, Name, NoDropImage, NotifyBeforeMessages, NotifyAfterMessages, Object, Parent, Position,
    RgbFill, RgbStroke, Script, Size, StrokeColor, Transparent, UniqueName, UserProperties, UseWindowsColors,
    Vertices, Visible, SharedScript,
};
constexpr PropertyListEntry paintObject[] = {
    Bounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, DrawDirect, FillColor, IdNumber, Layer, LineStyle, Name,
    NoDropImage, NotifyBeforeMessages, NotifyAfterMessages, Object, Parent, Position, RgbFill, RgbStroke, Script,
    Size, StrokeColor, Transparent, UniqueName, UserProperties, UseWindowsColors, Vertices, Visible, UseChromakey,
    SharedScript,
};
constexpr PropertyListEntry picture[] = {
    Bounds, DefaultAllowDrag, DefaultAllowDrop, DragImage, DrawDirect, FillColor, IdNumber, Layer, LineStyle, Name,
    NoDropImage, NotifyBeforeMessages, NotifyAfterMessages, Object, Parent, Position, RgbFill, RgbStroke, Script,
    Size, StrokeColor, UniqueName, UserProperties, Vertices, Visible, SharedScript,
};
constexpr PropertyListEntry group[] = {
    AutoRadioButtons, Bounds, DragImage, DrawDirect, IdNumber, Layer, Name, NoDropImage, NotifyAfterMessages,
    NotifyBeforeMessages, Object, Objects, Parent, Position, Script, Size, Transparent, UniqueName, UserProperties,
    Vertices, Visible, SharedScript,
};
constexpr PropertyListEntry ole[] = {
    Bounds, FillColor, IdNumber, Layer, LineStyle, Name, Object, Parent, Position, Script, Size, StrokeColor,
    UseWindowsColors, Vertices, Visible, SharedScript,
};
constexpr PropertyListEntry stage[] = {
    Bounds, DragImage, DrawDirect, IdNumber, InnerBevelWidth, Layer, MediaSize, Name, NoDropImage,
    NotifyAfterMessages, NotifyBeforeMessages, Object, OuterBevelWidth, Outline, Parent, Position, ReaderVisible,
    RoundedCorners, Script, Size, StageAnchor, StageSizing, Transparent, UniqueName, UserProperties, Vertices,
    Visible, DefaultAllowDrop, DefaultAllowDrag, FillColor, RgbFill, RgbStroke, StrokeColor, UseWindowsColors,
    OverlayOpen, InnerBounds, MediaBounds, BorderWidth, MediaOpen, PreEffect, PostEffect, OverlayAlias,
    SharedScript,
};

}

struct BuiltinClass {
    ObjectClass number;
    ClassHandlers handlers = {};
    std::span<const PropertyListEntry> properties = {};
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
        {C::Page,             {PageMsgProc, PageGetProp, PageSetProp}, listed::page, ofPages},
        {C::Background,       {BackgroundMsgProc, BackgroundGetProp, BackgroundSetProp}, listed::background, ofBackgrounds, {0, 0, 0, 75, 73}},
        {C::ObjectTable,      {ObjTableMsgProc, ObjTableGetProp, ObjTableSetProp}},
        {C::IdTable,          {IdTableMsgProc}},
        {C::NameTable,        {NameTableMsgProc}},

        {C::Rectangle,        {RectangleMsgProc, GraphicGetProp, GraphicSetProp},        listed::shape,       drawn,    {40, 34, 35, 37, 38}},
        {C::Ellipse,          {EllipseMsgProc, GraphicGetProp, GraphicSetProp},          listed::shape,       drawn,    {40, 34, 35, 37, 38}},
        {C::RoundedRectangle, {RoundedRectangleMsgProc, GraphicGetProp, GraphicSetProp}, listed::shape,       drawn,    {44, 34, 35, 37, 38}},
        {C::Pie,              {ArcMsgProc, ArcGetProp, ArcSetProp},                      listed::shape,       drawn,    {57, 34, 35, 54, 55}},
        {C::Arc,              {ArcMsgProc, ArcGetProp, ArcSetProp},                      listed::arc,         stroked,  {59, 34, 35}},
        {C::Polygon,          {PolygonMsgProc, GraphicGetProp, PolygonSetProp},          listed::shape,       drawn,    {52, 34, 35, 37, 38, 48, 50, 40}},
        {C::IrregularPolygon, {PolygonMsgProc, GraphicGetProp, PolygonSetProp},          listed::shape,       drawn,    {52, 34, 35, 37, 38, 48, 50, 40}},
        {C::Line,             {LineMsgProc, LineGetProp, LineSetProp},                   listed::line,        stroked,  {51, 34, 35}},
        {C::AngledLine,       {AngledLineMsgProc, AngledLineGetProp, AngledLineSetProp}, listed::line,        stroked,  {54, 34, 35, 0, 0, 45, 47, 37}},
        {C::Curve,            {CurveMsgProc, AngledLineGetProp, CurveSetProp},           listed::line,        stroked,  {54, 34, 35, 0, 0, 45, 47, 37}},
        {C::PaintObject,      {PictureMsgProc, PictureGetProp, PictureSetProp},          listed::paintObject, placed,   {87, 35, 36, 38, 39, 0, 0, 61}},
        {C::Picture,          {PictureMsgProc, PictureGetProp, PictureSetProp},          listed::picture,     placed,   {87, 35, 36, 38, 39, 0, 0, 61}},
        {C::Group,            {GroupMsgProc, GroupGetProp, GroupSetProp},                listed::group,       ofGroups, {48}},
        {C::Ole,              {GraphicMsgProc, GraphicGetProp, GraphicSetProp},          listed::ole,         drawn,    {61}},
        {C::Stage,            {StageMsgProc, StageGetProp, StageSetProp},                listed::stage,       placed,   {256, 35, 36, 38, 39, 0, 0, 61}},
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
        const CLASSINFO info{
            .name = hasName ? name : "", .properties = builtin.properties, .handlers = builtin.handlers};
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
    CLASSDESC desc{.table = &table, .behaviours = {Graphic}, .constants = {56, 34, 35, 37, 38}};
    CLASSINFO info{.version = 1,
                   .name = placeholderBaseName,
                   .properties = listed::shape,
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
