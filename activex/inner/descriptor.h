// All that is known about one class of controls or embedded objects, for as long as a book has it.
#pragma once

#include "activex/inner/members.h"
#include "base/model/classes.h"
#include "base/model/client.h"

#include <deque>

namespace activex {

// The messages of the book that a control's mouse and key events become. Their numbers follow those of its own events.
enum class BookMessage : uint16_t {
    ButtonClick,
    ButtonDoubleClick,
    RightButtonDown,
    ButtonDown,
    ButtonUp,
    RightButtonDoubleClick,
    RightButtonUp,
    KeyChar,
    KeyDown,
    KeyUp,
};

class CControlTypeDescriptor {
public:
    // The user is told when the class isn't registered; by the name, if there is one.
    CControlTypeDescriptor(const GUID& id, SourceKind classKind, const char* displayName);
    CControlTypeDescriptor(const CControlTypeDescriptor&) = delete;
    CControlTypeDescriptor& operator=(const CControlTypeDescriptor&) = delete;

    bool IsUsable() const { return !classId.isNull() && !name.empty(); }
    bool isServer() const { return kind == SourceKind::OldEmbedded || kind == SourceKind::Embedded; }

    // New bitmaps, or 0. Only servers have an icon.
    HBITMAP GetIcon() const;
    HBITMAP GetToolboxBitmap() const;

    // For the class's row in a book. There are no messages without an event table.
    std::span<const PropTemplate> propertyTemplates() const { return templates_; }
    std::span<const ClassMessage> messages() const { return messages_; }
    // None: the class has no such message. Restricted events have none.
    std::optional<uint16_t> messageOf(DISPID event) const;
    std::optional<uint16_t> messageOf(BookMessage message) const;

    const GUID classId;
    const SourceKind kind;
    const bool isControl;
    std::string name;
    // None without a type library.
    std::optional<CPropertyTable> propertyTable;
    std::optional<CMemberTable> methodTable, eventTable;

private:
    void BuildPropertyList();
    void MakeEnumerationTable(ITypeInfo& enumeration, PropTemplate& property);
    void BuildEventMessageTable();

    CTypeLibReference library_;
    std::vector<PropTemplate> templates_;
    std::vector<ClassMessage> messages_;
    std::vector<DISPID> events_;  // of the first messages
    // What those point to.
    std::deque<std::string> names_;
    std::deque<std::vector<StdPropEnum>> choices_;
    std::deque<std::vector<VLXARGINFO>> arguments_;
};

// The class's key names a library and the number of a bitmap in it, or a picture's file.
HBITMAP loadToolboxBitmap(const GUID& classId, const char* key);

// Books name a descriptor by a number, their class's own data. It is made of the class and the kind, so it is
// the same in every run. Holding is counted; 0: the class can't be used.
uint32_t holdDescriptor(const GUID& classId, SourceKind kind, const char* displayName);
void releaseDescriptor(uint32_t number);
// Null when nobody holds it.
const CControlTypeDescriptor* findDescriptor(uint32_t number);

}
