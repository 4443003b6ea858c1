// Classes: what a record does with a message, and with the reading and setting
// of a property. Who writes a class reads this, then stored.h (its records),
// context.h (what is current), loaded.h (books and layers), instance.h (views).
// Clients of the store read store.h.
//
// The word in front of a record is its class. Each open book has a table with a
// row for each class. Delivery calls the handler in the row and no other: a class
// hands what it doesn't know to its base class itself. The root answers 0 to a
// message and NotSupported to a property.
// The bodies lie in base/store/classes/.
#pragma once

#include "base/model/arguments.h"
#include "base/model/properties.h"
#include "base/model/stored.h"
#include "common/result.h"

#include <array>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

namespace base {

struct CLASSENTRY;
struct CLASSTABLE;
struct VLXARGINFO;

// *status is 0 when a handler is called. The record is locked.
using MessageHandler = ARG (*)(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);
using PropertyHandler = ARG (*)(STATUS* status, OP record, Property property, ARG first, ARG second);

struct ClassHandlers {
    MessageHandler message = nullptr;
    PropertyHandler get = nullptr;
    PropertyHandler set = nullptr;
};

enum class Behaviour : uint8_t {
    ClipsToView = 0,   // pages
    Backs = 1,         // backgrounds
    DrawsMembers = 2,  // groups
    SolidColors = 3,
    Text = 4,
    PageDependent = 5,  // record fields
    SolidArrowheads = 6,
    TakesFocus = 7,
    ForcesFocus = 8,
    Graphic = 9,             // all that is drawn on a layer
    HearsAuthorMode = 10,    // gets AuthorModeChanged
    PlacesWindow = 11,       // gets EnterView, LeaveView, MappingChanged
    HearsProgramFocus = 12,  // gets ProgramFocusChanged
    NativeMouse = 13,
    HitByRectangle = 14,
    WindowAbove = 15,  // lives in a window of its own, at levels 6 and 7
    WindowBelow = 16,  // ... at levels 4 and 5
};
constexpr int behaviourCount = 17;

class Behaviours {
public:
    constexpr Behaviours() = default;
    constexpr Behaviours(std::initializer_list<Behaviour> all)
    {
        for (const Behaviour one : all)
            add(one);
    }

    constexpr void add(Behaviour one) { bits_ |= 1u << int(one); }
    constexpr bool has(Behaviour one) const { return bits_ >> int(one) & 1; }

private:
    uint32_t bits_ = 0;
};

struct Probe;
// Whether a point lies on an object (base/model/hitrules.h).
using HitRule = bool (*)(OP object, const Probe& probe);

// The size of a new record, and the offsets of what code for all classes must
// find in it; 0: the class has no such thing.
struct ClassConstants {
    uint16_t instanceSize = 0;
    uint8_t penStyle = 0;      // a byte
    uint8_t penIndex = 0;      // 16 bits
    uint8_t pattern = 0;       // a byte
    uint8_t patternIndex = 0;  // 16 bits
    uint8_t vertices = 0;      // a VertexList
    uint8_t lineEnds = 0;      // a LINENDINFO
    HitRule hit = nullptr;     // null: by its behaviours
};

// A message that the class sends to scripts. The arguments' descriptions belong
// to its library, which is loaded as long as the row lives.
struct ClassMessage {
    std::string name;
    uint16_t number = 0;
    uint16_t argumentCount = 0;
    const VLXARGINFO* arguments = nullptr;
};

struct CLSID {
    std::array<uint8_t, 16> bytes = {};

    bool isNull() const { return *this == CLSID(); }
    friend bool operator==(const CLSID&, const CLSID&) = default;
};

// Where a class comes from. From 4 on: controls, named by a CLSID.
enum class SourceKind : int32_t {
    Any = -1,
    BuiltIn = 0,
    SystemBook = 1,
    OldLibrary = 2,
    Library = 3,
    OldControl = 4,  // these and OldEmbedded are kept as placeholders
    Control = 5,
    OldEmbedded = 6,
    Embedded = 7,
};

// What is filled for one registration.
struct CLASSDESC {
    CLASSTABLE* table = nullptr;
    const char* sourceName = nullptr;  // file of the library or system book
    ObjectClass number = {};           // given with `fixed`, else answered
    Behaviours behaviours = {};
    ClassConstants constants = {};
    bool linked = false;  // not built in
    bool fixed = false;
    bool storedIsOlder = false;  // answered: the book's objects are older than the code
    bool iconEnabled = false;
    CLSID clsid = {};
    const char* controlFile = nullptr;
    SourceKind sourceKind = SourceKind::BuiltIn;
};

// What a class says about itself. The row keeps copies.
struct CLASSINFO {
    uint16_t version = 0;
    uint16_t extraBytes = 0;  // that its records have beyond the parent's
    const char* name = "";
    const char* parentName = nullptr;
    std::span<const PropertyListEntry> properties = {};
    std::span<const ClassMessage> messages = {};
    std::span<const std::byte> ownData = {};  // kept in the book
    ClassHandlers handlers = {};

    bool isTool = false;     // shown on the tool palette
    bool isControl = false;  // its row gets the handlers of hosted controls
    bool option = false;
    std::array<uint16_t, 2> toolWords = {};
    HBITMAP toolBitmap = 0;  // goes with the row

    CLASSDESC* desc = nullptr;
    STATUS* status = nullptr;  // where a registration tells why it failed
};

struct CLASSROW {
    ClassHandlers handlers;
    Behaviours behaviours;
    ClassConstants constants;

    bool inUse = false;
    bool linked = false;  // not built in; such classes are all drawn
    bool isTool = false;
    bool isControl = false;
    bool option = false;
    bool iconEnabled = false;  // and its objects can be made from a list of points

    std::string name;  // in small letters
    uint16_t nameHash = 0;
    std::vector<std::shared_ptr<const StdPropDesc>> properties;  // none is null
    std::vector<ClassMessage> messages;
    std::span<std::byte> ownData;
    CLASSENTRY* entry = nullptr;
    ARG linkArgument = 0;
    std::array<uint16_t, 2> toolWords = {};
    HBITMAP toolBitmap = 0;
    ClassHandlers ownHandlers;  // differ from `handlers` for controls

    bool has(Behaviour behaviour) const { return behaviours.has(behaviour); }
};

struct CLASSTABLE {
    struct LoadedSource {
        std::string name;
        CLASSTABLE* table = nullptr;  // of a bound system book
    };

    std::vector<CLASSROW> rows;  // by class number; they never move
    OP record = nullptr;         // the stored table, locked
    ObjFile file = 0;
    std::vector<HMODULE> modules;  // of extensions, each loaded once for this table
    std::vector<LoadedSource> loadedSources;
    bool hasLostSources = false;  // when it was loaded, by the user's wish

    // Null when no class has the number.
    const CLASSROW* find(ObjectClass number) const
    {
        return size_t(number) < rows.size() && rows[size_t(number)].inUse ? &rows[size_t(number)] : nullptr;
    }
};

enum class Slot : uint8_t { Message = 0, Get = 1, Set = 2 };

#pragma GCC visibility push(default)

// Delivery. A class without that handler answers 0. Call the typed forms below.
ARG ObjSendMsgOP(STATUS* status, Slot slot, OP record, uint16_t number, ARG first, ARG second);
ARG ObjSendMsgOH(STATUS* status, Slot slot, ObjFile file, OH record, uint16_t number, ARG first, ARG second);
ARG ObjSendMsgNear(STATUS* status, Slot slot, OP anyOfSegment, uint16_t nearOffset, uint16_t number, ARG first,
                   ARG second);
ARG ObjExportMsgNear(STATUS* status, OP anyOfSegment, uint16_t nearOffset, uint16_t number, ARG first, ARG second,
                     Slot slot);

// The class of a record. Without a table or a class the row is an empty one, not in use.
CLASSTABLE* ClassTblOfObject(const void* record);
const CLASSROW& ClassRowOfObject(const void* record);
int ClassRowFlag(const CLASSTABLE* table, ObjectClass number);
int ClassRowFlagOfObject(const void* record);
// Where the data of a class begin in a record, behind those of its parent. Class 0: the record's.
void* ClassInstanceData(OP record, ObjectClass number);

// Enters a class into desc->table. 1, or 0 with the reason in *info->status.
int CdbClassTblRegister(ARG linkArgument, CLASSINFO* info, CLASSDESC* desc);
// The same for a built-in class, which has its number in every book, and the properties that pcode/properties.def says.
// For the functions of builtins.h.
Result<void> CdbRegisterBuiltinClass(CLASSDESC* desc, CLASSINFO info, ObjectClass number, Behaviours behaviours = {},
                                     ClassConstants constants = {});

#pragma GCC visibility pop

// To a locked record ...

inline Result<ARG> sendMessage(OP record, StoreMessage message, Argument first = {}, Argument second = {})
{
    return ask(ObjSendMsgOP, Slot::Message, record, uint16_t(message), first.word, second.word);
}

inline Result<ARG> getProperty(OP record, Property property, Argument first = {}, Argument second = {})
{
    return ask(ObjSendMsgOP, Slot::Get, record, uint16_t(property), first.word, second.word);
}

inline Result<ARG> setProperty(OP record, Property property, Argument first = {}, Argument second = {})
{
    return ask(ObjSendMsgOP, Slot::Set, record, uint16_t(property), first.word, second.word);
}

// ... to one that is locked for the call ...

inline Result<ARG> sendMessage(ObjFile file, OH record, StoreMessage message, Argument first = {}, Argument second = {})
{
    return ask(ObjSendMsgOH, Slot::Message, file, record, uint16_t(message), first.word, second.word);
}

inline Result<ARG> getProperty(ObjFile file, OH record, Property property, Argument first = {}, Argument second = {})
{
    return ask(ObjSendMsgOH, Slot::Get, file, record, uint16_t(property), first.word, second.word);
}

inline Result<ARG> setProperty(ObjFile file, OH record, Property property, Argument first = {}, Argument second = {})
{
    return ask(ObjSendMsgOH, Slot::Set, file, record, uint16_t(property), first.word, second.word);
}

// ... and to another of the same segment. Damaged when no record begins at the offset.

inline Result<ARG> sendMessage(OP anyOfSegment, uint16_t nearOffset, StoreMessage message, Argument first = {},
                               Argument second = {})
{
    return ask(ObjSendMsgNear, Slot::Message, anyOfSegment, nearOffset, uint16_t(message), first.word, second.word);
}

inline Result<ARG> getProperty(OP anyOfSegment, uint16_t nearOffset, Property property, Argument first = {},
                               Argument second = {})
{
    return ask(ObjSendMsgNear, Slot::Get, anyOfSegment, nearOffset, uint16_t(property), first.word, second.word);
}

inline Result<ARG> setProperty(OP anyOfSegment, uint16_t nearOffset, Property property, Argument first = {},
                               Argument second = {})
{
    return ask(ObjSendMsgNear, Slot::Set, anyOfSegment, nearOffset, uint16_t(property), first.word, second.word);
}

}
