// What travels with the messages of containers: layers, their tables, groups, and
// fields, which contain their hotwords. The book's own are in pagerequests.h.
// The bodies lie in base/books/layers/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

#include <span>
#include <string>

namespace base {

struct ENVPACKET;

// First argument of FindMember and FindMemberId; the second is the position, the id or the name.
enum class FindBy : uint16_t { Position = 0, Id = 1, Name = 2 };

// Second argument of ReorderMember, lower half of the first of ReorderById.
enum class Reorder : uint16_t { ToFront = 0, ToBack = 1, Closer = 2, Farther = 3 };

// GroupObjects and Ungroup take a SELECTIONLIST, and the handle of the thread that is to undo them, or 0.

// First argument of AddObject.
constexpr uint16_t inFrontOfAll = 0xFFFF;

// First argument of CountOfClass, besides a class.
constexpr ARG everyClass = -1, graphicsOnly = 0;

// First argument of EnumObjects; the second is handed to visit. The message answers 1 when a visit
// has stopped it.
struct ObjectEnumeration {
    // When the contents of groups and fields are visited.
    enum class Descent : uint8_t { AtOnce, AfterLevel, Never };

    bool (*visit)(OP object, void* context) = nullptr;  // true stops
    Descent descent = Descent::AtOnce;
    bool backwards = false;  // from the front to the back
    bool skipHotwords = false;
};

// Second argument of ListMembers, filled for each member before the call-back, the first argument,
// gets it.
struct MemberListing {
    bool wantsName = false;
    ENVPACKET* packet = nullptr;  // not null: the reference is wanted, as a value of this client
    void* context = nullptr;      // the caller's

    uint32_t id = 0;
    ObjectClass objectClass{};
    bool shown = false;
    bool hasMembers = false;  // a group, or a field with hotwords
    std::string name;
    VALUE reference;
};
using MemberCallback = bool (*)(MemberListing* member);  // false stops

// An element of the arrays that the property objects and the message LayerListClass fill.
struct ListedObject {
    ObjectClass objectClass{};
    uint32_t id = 0;
};

// Of Property::InputFlags: the object takes keys and mnemonics, and hears of AmbientChanged.
constexpr ARG takesInput = 0x10;

// In place of a class in LayerListClass.
constexpr uint16_t fieldsAndRecordFields = 32;

// Second argument of GroupByIds; the first is their number.
struct IdList {
    const uint32_t* ids = nullptr;
};

// First argument of EnterView. The windows of objects are placed from the front to the back.
struct WindowOrder {
    bool allLayers = false;  // the background is new in the view too
    HWND placedLast = 0;     // 0: the next one goes on top
};

// First argument of RebindToBook: the record that gets the message has been copied into another book.
struct RebindRequest {
    ObjFile sourceFile = 0, targetFile = 0;
    OP targetBook = nullptr;
    OP copy = nullptr;
};

// Second argument of SearchPage, and of SearchPageObjects, where null means all objects. Each object is
// sent the search context and the position in its text from which to search.
struct PageSearch {
    struct Place {
        ObjectClass objectClass{};  // MemoryBlock: none
        uint32_t id = 0;
        bool onBackground = false;

        friend bool operator==(const Place&, const Place&) = default;
    };

    Place start;               // none: from the first object on
    uint16_t startOffset = 0;  // in the text of that object
    Place stop;                // the last object to search; none: to the end
    bool backgroundFields = false, pageFields = false;
    bool recordFields = false;
    std::span<const uint32_t> recordFieldIds;  // empty: all of them
    bool visibleOnly = false;
    Place match;  // filled
};

// Second argument of Property::LayerObjects; the first is the ENVPACKET.
struct ObjectFilter {
    std::span<const uint8_t> classes;  // by class number; not 0: wanted
    bool onlyWithScript = false;
    VALUE stack;  // gets the references
};

#pragma GCC visibility push(default)

// Adds the layer's or group's objects that pass the filter to its stack. 0 while another enumeration runs.
Result<int> CdbEnumLayerObjects(OP container, ENVPACKET* packet, ObjectFilter* filter);

// Sends EnumObjects. True when a visit has stopped it.
Result<bool> enumerateObjects(OP container, const ObjectEnumeration& how, void* context);

#pragma GCC visibility pop

// The same for a function of one object:
//     forEachObject(layer, {.skipHotwords = true}, [&](OP object) { return found(object); });
template<class Visit> Result<bool> forEachObject(OP container, ObjectEnumeration how, Visit visit)
{
    how.visit = [](OP object, void* context) -> bool { return (*static_cast<Visit*>(context))(object); };
    return enumerateObjects(container, how, &visit);
}

}
