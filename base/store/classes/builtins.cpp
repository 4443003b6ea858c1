// Enters the classes that every book has into its table: the rows of classes.def, and those of the table itself.

#include "base/model/builtins.h"

#include "base/model/book.h"
#include "base/model/button.h"
#include "base/model/controls.h"
#include "base/model/group.h"
#include "base/model/hitrules.h"
#include "base/model/hostedcontrol.h"
#include "base/model/layer.h"
#include "base/model/shapes.h"
#include "base/model/stage.h"
#include "base/model/textrecords.h"
#include "base/model/vertices.h"
#include "base/model/viewer.h"
#include "base/store/classtableparts.h"
#include "base/tables/classkinds.h"

namespace base {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
template<> constexpr ClassConstants constantsOf<BackgroundRecord>(HitRule)
{
    return {.pattern = offsetof(BackgroundRecord, pattern), .patternIndex = offsetof(BackgroundRecord, patternBrush)};
}
#pragma GCC diagnostic pop

namespace {

// Those that differ from what pcode/properties.def says.
std::span<const PropertyListEntry> ownProperties(ObjectClass objectClass)
{
    return objectClass == ObjectClass::Book  ? bookProperties()
        : objectClass == ObjectClass::Viewer ? viewerProperties()
                                             : controlProperties(objectClass);
}

constexpr Behaviours behavioursOf(ClassKind kind)
{
    using enum Behaviour;
    switch (kind) {
    case ClassKind::Background:
        return {Backs, HearsAuthorMode, PlacesWindow, HearsProgramFocus};
    case ClassKind::Page:
        return {ClipsToView, HearsAuthorMode, PlacesWindow, HearsProgramFocus};
    case ClassKind::Hotword:
    case ClassKind::RecordHotword:
        return {HearsAuthorMode, HearsProgramFocus};
    case ClassKind::Shape:
    case ClassKind::Embedded:
        return {Graphic, HearsAuthorMode};
    case ClassKind::Line:
        return {Graphic, HearsAuthorMode, SolidArrowheads};
    case ClassKind::PaintObject:
    case ClassKind::Picture:
    case ClassKind::Stage:
        return {Graphic, HearsAuthorMode, PlacesWindow, HearsProgramFocus};
    case ClassKind::Group:
        return {Graphic, HearsAuthorMode, PlacesWindow, HearsProgramFocus, DrawsMembers};
    case ClassKind::Button:
        return {Graphic, HearsAuthorMode, SolidColors};
    case ClassKind::ComboBox:
        return {Graphic, HearsAuthorMode, SolidColors, Text};
    case ClassKind::Field:
        return {Graphic, HearsAuthorMode, SolidColors, Text, HearsProgramFocus};
    case ClassKind::RecordField:
        return {Graphic, HearsAuthorMode, SolidColors, Text, HearsProgramFocus, PageDependent};
    default:
        return {};
    }
}

struct BuiltInClass {
    ObjectClass number;
    const char* name;
    ClassHandlers handlers;
    Behaviours behaviours = {};
    ClassConstants constants = {};
};

constexpr BuiltInClass rows[] = {
#define CLASS(number, name, word, kind, draw, pen, record, hit, messages, gets, sets) \
    {ObjectClass::name, word, {messages, gets, sets}, behavioursOf(ClassKind::kind), constantsOf<record>(hit)},
#define RECORD(number, name, word, ...) {ObjectClass::name, word, {__VA_ARGS__}},
#define WORD(...)
#include "base/tables/classes.def"
};
static_assert(std::ranges::is_sorted(rows, std::less_equal(), &BuiltInClass::number),
              "classes.def: the numbers must rise, each there once");
static_assert(std::ranges::all_of(rows, [](const BuiltInClass& row) { return isBuiltIn(row.number); }),
              "classes.def: numbers above LastBuiltIn belong to extensions");
#define CLASS(number, name, word, kind, draw, pen, record, hit, ...) \
    static_assert(!behavioursOf(ClassKind::kind).has(Behaviour::Graphic) || ClassKind::kind == ClassKind::Group \
                      || std::string_view(#hit) != "HitNothing", \
                  "classes.def: " #name " needs a rule by which clicks hit it"); \
    static_assert((ClassKind::kind != ClassKind::Shape && ClassKind::kind != ClassKind::Line) \
                      || constantsOf<record>().penStyle, \
                  "classes.def: the record of " #name " needs a member pen");
#define RECORD(...)
#define WORD(...)
#include "base/tables/classes.def"

ARG refuseProperty(STATUS* status, OP, Property, ARG, ARG)
{
    *status = STATUS(Status::Damaged);
    return 0;
}

Result<void> registerTableClasses(CLASSDESC& desc)
{
    const CLASSINFO table{.version = ClassTableRecord::currentVersion,
                          .name = "*ClassTbl*",
                          .handlers = {classTableMessage, refuseProperty, refuseProperty}};
    const CLASSINFO entry{.version = CLASSENTRY::currentVersion, .name = "*ClassEntry*"};
    TRY(CdbRegisterBuiltinClass(&desc, table, ObjectClass::ClassTable));
    return CdbRegisterBuiltinClass(&desc, entry, ObjectClass::ClassEntry);
}

Result<void> registerRows(CLASSDESC& desc)
{
    for (const BuiltInClass& row : rows) {
        const CLASSINFO info{.name = row.number == ObjectClass::MemoryBlock ? "" : row.name,
                             .properties = ownProperties(row.number),
                             .handlers = row.handlers};
        TRY(CdbRegisterBuiltinClass(&desc, info, row.number, row.behaviours, row.constants));
    }
    return {};
}

Result<void> registerPlaceholderBase(CLASSTABLE& table)
{
    STATUS status;
    const auto properties = standardPropertiesOf(ObjectClass::Rectangle);
    CLASSDESC desc{.table = &table, .behaviours = {Behaviour::Graphic}, .constants = constantsOf<ExtensionRecord>()};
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

Result<void> registerStandardClasses(CLASSTABLE& table)
{
    CLASSDESC desc{.table = &table};
    TRY(registerTableClasses(desc));
    TRY(registerRows(desc));
    return registerPlaceholderBase(table);
}

}
