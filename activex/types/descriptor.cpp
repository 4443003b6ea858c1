// Describes a class from the registry and its type library, in the words of the store.

#include "activex/inner/descriptor.h"

#include "activex/inner/error.h"
#include "base/value/typecodes.h"
#include "platform/choose.h"
#include "platform/text.h"
#include "util/language.h"

#include <bit>
#include <map>

namespace activex {
namespace {

// A class's messages are numbered upwards from here in the order of messages_, so a number is also
// an index.
constexpr uint16_t firstMessage = 0x8000;

constexpr VLXARGINFO mouseArguments[] = {{VLXARGINFO::scriptValue, 1}, {TypeCode::Logical, 1}, {TypeCode::Logical, 1}};
constexpr VLXARGINFO keyArguments[] = {{TypeCode::Word, 1}, {TypeCode::Logical, 1}, {TypeCode::Logical, 1}};
// The order must be that of BookMessage, whose values index this table. The assertion below only
// notices a wrong count, not a swapped pair.
constexpr const char* bookMessageNames[] = {
    "ButtonClick",   "ButtonDoubleClick", "RightButtonDown", "ButtonDown", "ButtonUp", "RightButtonDoubleClick",
    "RightButtonUp", "KeyChar",           "KeyDown",         "KeyUp"};
static_assert(std::size(bookMessageNames) == size_t(BookMessage::KeyUp) + 1);

// How the runtime reads an argument that CopyEventArgument has made. None: it can't.
std::optional<uint16_t> messageArgumentType(VARTYPE type)
{
    // A type that isn't listed gives no result, and BuildEventMessageTable then drops the messages
    // of the whole class, not just that event.
    switch (type) {
    case VT_I1:
    case VT_UI1:
    case VT_UI2:
    case VT_CF:
        return TypeCode::Word;
    case VT_I2:
        return TypeCode::Int;
    case VT_ERROR:
    case VT_UI4:
    case VT_UINT:
    case VT_HRESULT:
        return TypeCode::Dword;
    case VT_I4:
    case VT_INT:
        return TypeCode::Long;
    case VT_R4:
        return TypeCode::Float;
    case VT_R8:
        return KindDouble;
    case VT_BOOL:
        return TypeCode::Logical;
    // Texts too: so a null one, or one that a control leaves out, is never read as characters.
    case VT_BSTR:
    case VT_DISPATCH:
    case VT_VARIANT:
    case VT_UNKNOWN:
    case VT_CARRAY:
    case VT_SAFEARRAY:
    case VT_ARRAY:
    case VT_USERDEFINED:
        return VLXARGINFO::scriptValue;
    default:
        return {};
    }
}

void tellNotRegistered(const GUID& classId, const char* displayName)
{
    constexpr uint32_t byName = 1155, byId = 1149;
    const bool hasName = displayName && *displayName;
    const std::string text =
        Format(localizedString(hasName ? byName : byId), hasName ? displayName : StringFromCLSID(classId));
    MessageBox(0, text.c_str(), localizedString(captionText).c_str(), MB_SYSTEMMODAL | MB_ICONHAND);
}

// "Maker.Thing.1" is a Thing.
std::string nameInProgId(const std::string& progId)
{
    const size_t point = progId.find('.');
    // A name without a point is taken whole. Otherwise the part after the first point ends at the
    // first character that is no ASCII letter or digit, and it may be empty.
    if (point == progId.npos)
        return progId;
    const auto isPlain = [](char c) {
        return (c >= '0' && c <= '9') || (AsciiLower(c) >= 'a' && AsciiLower(c) <= 'z');
    };
    const auto first = progId.begin() + ptrdiff_t(point) + 1;
    return {first, std::find_if_not(first, progId.end(), isPlain)};
}

// The count is raised by holdDescriptor and lowered by releaseDescriptor, which destroys the
// descriptor when it reaches 0.
struct Held {
    std::unique_ptr<CControlTypeDescriptor> descriptor;
    uint32_t count = 0;
};

// It never ends: books may close behind this library's end.
std::map<uint32_t, Held>& descriptors()
{
    static auto& all = *new std::map<uint32_t, Held>;
    return all;
}

uint32_t numberOf(const GUID& classId, SourceKind kind)
{
    // The kind goes into the number too, so one class gets separate descriptors as a control and
    // as a server. The arithmetic is unsigned and simply wraps around.
    auto number = uint32_t(kind);
    for (const uint32_t part : std::bit_cast<std::array<uint32_t, 4>>(classId))
        number = number * 16777619 + part;
    const auto isAnothers = [&](const CControlTypeDescriptor* other) {
        return other && (other->classId != classId || other->kind != kind);
    };
    // Zero is kept for "no descriptor". A number that another class or kind holds is passed over:
    // if 7 is taken, 8 is tried. The loop also stops at this class's own entry, which is how it is
    // found again.
    while (number == 0 || isAnothers(findDescriptor(number)))
        ++number;
    return number;
}

}

CControlTypeDescriptor::CControlTypeDescriptor(const GUID& id, SourceKind classKind, const char* displayName)
    : classId(id), kind(classKind), isControl(ClassKeyExists(id, "Control"))
{
    std::string progId;
    // A missing registration is reported, but the descriptor is still built; holdDescriptor asks
    // afterwards whether it is usable.
    if (FAILED(ProgIDFromCLSID(id, &progId)))
        tellNotRegistered(id, displayName);
    if (const std::string library = ClassKeyValue(id, "TypeLib"); IsGuidText(library) && !GuidOfText(library).isNull())
        library_ = MakeTypeLibReference(id, nullptr);
    // Without a default interface the tables stay unset, and the lists built from them stay empty.
    if (const CTypeInfoHolder members = findDefaultInterface(library_, DefaultOf::Members)) {
        propertyTable.emplace(members);
        methodTable.emplace(members);
        BuildPropertyList();
    }
    if (const CTypeInfoHolder events = findDefaultInterface(library_, DefaultOf::Events)) {
        eventTable.emplace(events);
        BuildEventMessageTable();
    }
    // A control is named after its coclass. A server, or a control whose type library gives no
    // name, gets one from its ProgID below.
    if (const ComPtr<ITypeInfo> coclass = isServer() ? nullptr : library_.GetClassTypeInfo())
        name = coclass->GetTypeAttr().name;
    std::ranges::replace(name, ' ', '_');
    if (name.empty())
        name = nameInProgId(progId);
}

std::optional<uint16_t> CControlTypeDescriptor::messageOf(DISPID event) const
{
    const auto found = std::ranges::find(events_, event);
    // Relies on events_ and the start of messages_ running in step: the third event has the
    // message 0x8002.
    return found != events_.end() ? std::optional<uint16_t>(firstMessage + (found - events_.begin())) : std::nullopt;
}

std::optional<uint16_t> CControlTypeDescriptor::messageOf(BookMessage message) const
{
    // The book's messages follow those of the events. With five events, KeyUp, the tenth of them,
    // is entry 14 and has the number 0x800E.
    return messages_.empty() ? std::nullopt : std::optional(messages_[events_.size() + size_t(message)].number);
}

void CControlTypeDescriptor::BuildPropertyList()
{
    for (const CPropertyDescriptor& property : propertyTable->properties()) {
        // The template keeps a bare pointer to this text, so the strings in names_ must stay where
        // they are while more are added.
        const char* const scriptName = names_.emplace_back(std::string(namePrefix) + property.name).c_str();
        // Taken before the template is added, so the first property gets firstNumber itself and
        // each later one the next number.
        const auto number = Property(CPropertyTable::firstNumber + templates_.size());
        // The store takes no property without a type.
        const auto type =
            PropertyType(property.typeCode == ArgumentType::None ? ArgumentType::Variant : property.typeCode);
        templates_.push_back({scriptName, number, type, property.flags()});
        // The template is completed in place, through a reference that holds only until the next
        // one is added.
        if (const ComPtr<ITypeInfo> enumeration = findEnumeration(propertyTable->typeInfo(), property.type))
            MakeEnumerationTable(*enumeration, templates_.back());
    }
}

void CControlTypeDescriptor::MakeEnumerationTable(ITypeInfo& enumeration, PropTemplate& property)
{
    std::vector<StdPropEnum>& choices = choices_.emplace_back();
    // Starting from the opposite extremes lets the first constant set both limits.
    property.low = INT16_MAX;
    property.high = INT16_MIN;
    for (const VARDESC& constant : enumeration.GetTypeAttr().variables) {
        const auto value = int16_t(constant.value);
        choices.push_back({value, names_.emplace_back(constant.name).c_str()});
        property.low = std::min(property.low, value);
        property.high = std::max(property.high, value);
    }
    // The upper limit is never left at 0: constants -1 and 0 give a range from -1 to 1.
    if (property.high == 0)
        property.high = 1;
    property.choices = choices;
}

void CControlTypeDescriptor::BuildEventMessageTable()
{
    const auto add = [&](std::string messageName, std::span<const VLXARGINFO> arguments) {
        // The number comes from the count before the entry is added. Only the address of the
        // arguments is kept, so an event's list has to be complete by now and must not grow or
        // move later.
        messages_.push_back({std::move(messageName), uint16_t(firstMessage + messages_.size()),
                             uint16_t(arguments.size()), arguments.data()});
    };
    for (const FUNCDESC& event : eventTable->functions()) {
        // Restricted events get neither a message nor an entry in events_, so they leave no gap in
        // the numbering.
        if (event.flags & MEMBERFLAG_RESTRICTED)
            continue;
        std::vector<VLXARGINFO>& arguments = arguments_.emplace_back();
        for (const PARAMDESC& parameter : event.parameters) {
            const std::optional<uint16_t> type = messageArgumentType(ValueType(eventTable->typeInfo(), parameter.type));
            if (!type) {
                // One argument that can't be read gives up the whole table. Both lists are emptied
                // together, so both forms of messageOf answer with nothing, for the book's
                // messages too.
                messages_.clear();
                events_.clear();
                return;
            }
            arguments.push_back({*type});
        }
        // Each event is added to both lists in the same pass; messageOf depends on their equal
        // order.
        events_.push_back(event.memid);
        add(std::string(namePrefix) + event.name, arguments);
    }
    // These must come after the last event, since messageOf looks for them from events_.size() on.
    // Those before KeyChar are about the mouse, the rest about keys.
    for (size_t i = 0; i < std::size(bookMessageNames); ++i)
        add(bookMessageNames[i], BookMessage(i) < BookMessage::KeyChar ? mouseArguments : keyArguments);
}

uint32_t holdDescriptor(const GUID& classId, SourceKind kind, const char* displayName)
{
    if (!findDescriptor(numberOf(classId, kind))) {
        auto made = std::make_unique<CControlTypeDescriptor>(classId, kind, displayName);
        // An unusable descriptor is thrown away and 0 returned. As it isn't remembered, the next
        // request builds it anew.
        if (!made->IsUsable())
            return 0;
        descriptors().try_emplace(numberOf(classId, kind), std::move(made));
    }
    const uint32_t number = numberOf(classId, kind);
    // Every successful call adds one count, for a new descriptor as for an old one, and needs its
    // own releaseDescriptor.
    ++descriptors()[number].count;
    return number;
}

void releaseDescriptor(uint32_t number)
{
    const auto found = descriptors().find(number);
    // An unknown number, 0 included, is ignored. The last release destroys the descriptor and with
    // it the names and argument lists that its tables point to.
    if (found != descriptors().end() && --found->second.count == 0)
        descriptors().erase(found);
}

const CControlTypeDescriptor* findDescriptor(uint32_t number)
{
    // The pointer is only lent: it holds no count and lasts as long as someone holds the number.
    const auto found = descriptors().find(number);
    return found != descriptors().end() ? found->second.descriptor.get() : nullptr;
}

}
