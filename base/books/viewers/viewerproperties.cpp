// The stored properties of viewers. Windows that show a viewer are told of the changes that
// they can follow.

#include "base/books/inner/viewerparts.h"

#include "base/books/inner/scriptproperties.h"
#include "base/model/answer.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/graphic.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/root.h"
#include "base/model/storedreferences.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// When windows hear of a field that was set: not at all, even if the value is the same as before,
// or only if the stored value differs afterwards.
enum class Tell : uint8_t { Never, Always, WhenChanged };

// A property that is one field of the record, and takes as many bits of a value as that has.
struct Field {
    Property property;
    // Values pass through here as 32 bits, whatever the width of the field, so that one table can
    // serve numbers, flags, enumerations and points.
    uint32_t (*get)(const ViewerRecord& viewer);
    void (*set)(ViewerRecord& viewer, uint32_t value);
    // A row that leaves this out is only stored; its change is then not looked at.
    Tell tell = Tell::Never;
    ViewerChange change = {};
};

// The first parameter serves only to find the type of the field, and its value isn't used. A bit
// field can be passed too, as it binds through a temporary.
template<class T> T narrowed(const T&, uint32_t value) { return T(value); }
template<class T> T narrowed(const Stored<T>&, uint32_t value)
{
    // A point travels as one packed number, so it has to be taken apart rather than cast.
    if constexpr (std::is_same_v<T, POINT16>)
        return unpackPoint(value);
    else
        return T(value);
}

uint32_t numberOf(Argument field) { return uint32_t(field.word); }
// Both coordinates are packed into the 32 bits that a Field carries; narrowed undoes this when the
// value is set.
uint32_t numberOf(Stored<POINT16> field) { return uint32_t(packPoint(field)); }

// Bit fields have no pointers to members.
#define FIELD(member) \
    [](const ViewerRecord& viewer) { return numberOf(viewer.member); }, \
        [](ViewerRecord& viewer, uint32_t value) { viewer.member = narrowed(viewer.member, value); }

// MatColor and RgbMat are two names for the same field. Some rows serve only one direction: get
// settles CaptionBar before it looks here, and set sends the two size limits through setLimit.
constexpr Field fields[] = {
    {Property::BorderStyle, FIELD(borderStyle), Tell::Always, ViewerChange::Frame},
    {Property::Style, FIELD(style), Tell::WhenChanged, ViewerChange::Frame},
    {Property::CaptionBar, FIELD(captionBar), Tell::Always, ViewerChange::Frame},
    {Property::Tile, FIELD(tile), Tell::WhenChanged, ViewerChange::Tile},
    {Property::RevertFocus, FIELD(revertFocus), Tell::WhenChanged, ViewerChange::RevertFocus},
    {Property::AlwaysOnTop, FIELD(alwaysOnTop), Tell::WhenChanged, ViewerChange::AlwaysOnTop},
    {Property::AlwaysReader, FIELD(alwaysReader), Tell::WhenChanged, ViewerChange::AlwaysReader},
    {Property::ImageBuffers, FIELD(imageBuffers), Tell::WhenChanged, ViewerChange::ImageBuffers},
    {Property::CenterClient, FIELD(centerClient), Tell::Always, ViewerChange::CenterClient},
    {Property::MatColor, FIELD(matColor), Tell::Always, ViewerChange::MatColor},
    {Property::RgbMat, FIELD(matColor), Tell::Always, ViewerChange::MatColor},
    {Property::UseWindowsColors, FIELD(useWindowsColors), Tell::Always, ViewerChange::UseWindowsColors},
    {Property::AutoClose, FIELD(autoClose), Tell::Always, ViewerChange::AutoClose},
    {Property::AuthorStatusBar, FIELD(authorStatusBar), Tell::Always, ViewerChange::AuthorStatusBar},
    {Property::ReaderStatusBar, FIELD(readerStatusBar), Tell::Always, ViewerChange::ReaderStatusBar},
    {Property::AutoShow, FIELD(autoShow)},
    {Property::HideOnDeactivate, FIELD(hideOnDeactivate)},
    {Property::HideOnReader, FIELD(hideOnReader)},
    {Property::AutoSize, FIELD(autoSize)},
    {Property::DefaultType, FIELD(defaultType)},
    {Property::DefaultState, FIELD(defaultState)},
    {Property::DefaultPosition, FIELD(defaultPositionKind)},
    {Property::DefaultPositionValue, FIELD(defaultPosition)},
    {Property::DefaultClientSize, FIELD(defaultClientSizeKind)},
    {Property::DefaultClientSizeValue, FIELD(defaultClientSize)},
    {Property::MinimumSize, FIELD(minimumSizeKind)},
    {Property::MinimumSizeValue, FIELD(minimumSize)},
    {Property::MaximumSize, FIELD(maximumSizeKind)},
    {Property::MaximumSizeValue, FIELD(maximumSize)},
};

#undef FIELD

// Null isn't an error: get and set then pass the property on to those of scripts.
const Field* findField(Property property)
{
    const auto* const found = std::ranges::find(fields, property, &Field::property);
    return found != std::end(fields) ? found : nullptr;
}

// Those that older versions keep elsewhere, or differently.
bool needsCurrentVersion(Property property)
{
    using enum Property;
    // Setting SharedScript in a record of version 515, for example, would overwrite the viewer
    // type that is still kept there, so the upgrade has to come first.
    constexpr Property moved[] = {DefaultType,  AutoClose,      CaptionBar,       SharedScript,    HideOnReader,
                                  UserProperty, UserProperties, UserPropertyTwin, UserPropertySize};
    return std::ranges::count(moved, property) != 0;
}

Result<ViewerRecord*> openFor(OP record, Property property)
{
    auto viewer = storedAt<ViewerRecord>(record);
    // Other properties lie in the same place in all versions, so they can be read without an
    // upgrade and don't fail when one isn't possible.
    if (viewer && needsCurrentVersion(property))
        TRY(ViewerUpgrade(record));
    return viewer;
}

// The result is used without a test, so the viewer's file must belong to a book that is open.
const BookEntry& holderOf(const ViewerRecord& viewer) { return *BookFindByNumber(fileOfRecord(&viewer)); }

Answer textValue(ViewerRecord& viewer, uint16_t nearOffset, ENVPACKET* packet)
{
    TRY_SET(const std::string_view text, storedText(ObjNearToOP(&viewer, nearOffset)));
    // Only the address is passed on, so this relies on the zero that ends the stored text.
    return StrToVALUE(packet, text.data());
}

// The main viewer is the program's own window: it can't hide or close by itself.
Answer listProperties(ViewerRecord& viewer, ARG packet, const Property* except)
{
    std::vector<Property> leftOut;
    // The caller's list may be null; otherwise it ends with an empty Property.
    for (; except && *except != Property{}; except++)
        leftOut.push_back(*except);
    if (const OP book = BookRecordOfFile(fileOfRecord(&viewer)); book && bookOf(book).mainViewer == viewer.id) {
        using enum Property;
        leftOut.insert(leftOut.end(), {AutoClose, HideOnDeactivate, RevertFocus, AlwaysReader, AutoShow});
    }
    // The end mark for RootGetProp, which is given the same form of list. A caller's list of one
    // name makes 2 elements for an ordinary viewer and 7 for the main one.
    leftOut.emplace_back();
    return relay(RootGetProp, &viewer, Property::PropertyNames, packet, toArg(leftOut.data()));
}

Answer get(OP record, Property property, ARG first, ARG second)
{
    TRY(openFor(record, property));
    // The reference is taken after openFor, so it is to the record as the upgrade left it.
    ViewerRecord& viewer = viewerOf(record);
    // What the first argument points to depends on the property: a packet for values, a buffer for
    // the name and the caption text, a RESREF for the icon and the menu bar.
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case Property::IdNumber:
        return viewer.id;
    case Property::ClassNumber:
        return ObjectClass::Viewer;
    case Property::SegmentChanged:
        return ObjIsSegDirty(record);
    case Property::CaptionBar:
        // An older record may still be undecided, and the bare field would let that out.
        return decideCaptionBar(viewer);
    case Property::Name: {
        // A name that fills its field has no zero at the end, so it is copied with a bounded
        // length before it is used as a C string.
        const std::string name(viewer.name, strnlen(viewer.name, sizeof viewer.name));
        return relay(StrCopyToBuffer, pointerIn<char>(first), name.c_str(), LOWORD(second));
    }
    case Property::Caption:
        return textValue(viewer, viewer.caption, packet);
    case Property::CaptionText: {
        TRY_SET(const std::string_view caption, storedText(ObjNearToOP(record, viewer.caption)));
        // The low word of the second argument is the size of the caller's buffer.
        return relay(StrCopyToBuffer, pointerIn<char>(first), caption.data(), LOWORD(second));
    }
    case Property::DefaultPage: {
        TRY_SET(const std::string_view page, storedText(ObjNearToOP(record, viewer.defaultPage)));
        // The page is stored in relation to the viewer's book, as set does with pageNameIn; this
        // turns it back into text for the caller.
        return StrToVALUE(packet, pageTextFrom(holderOf(viewer), page, OwnBook::LeftOut).c_str());
    }
    case Property::Icon:
        return ResMgrMakeRef(fileOfRecord(record), ResourceType::Icon, viewer.icon, pointerIn<RESREF>(first));
    case Property::MenuBar:
        return ResMgrMakeRef(fileOfRecord(record), ResourceType::Menu, viewer.menuBar, pointerIn<RESREF>(first));
    case Property::PropertyNames:
        return listProperties(viewer, first, pointerIn<const Property>(second));
    default:
        const Field* const field = findField(property);
        return field ? field->get(viewer) : getOfScripts(viewer, property, first, second);
    }
}

void tellWindows(ViewerRecord& viewer, ViewerChange change, Argument value)
{
    InstNotifyObjectViewers(&viewer, Notice::ViewerSettingChanged, change, value);
}

Status setField(ViewerRecord& viewer, const Field& field, uint32_t value)
{
    const uint32_t before = field.get(viewer);
    field.set(viewer, value);
    // The record is marked as changed even if the value is the old one; the comparison below
    // decides only about telling the windows.
    touch(&viewer);
    // The value is read back because the field may be narrower: in one of 16 bits, 65537 has
    // become 1. Windows then hear what is stored, not what was asked for.
    value = field.get(viewer);
    // Three properties share the Frame change, so for it the property goes in the low word and the
    // value in the high word. The other changes name their setting themselves and carry the plain
    // value.
    if (field.tell == Tell::Always || (field.tell == Tell::WhenChanged && value != before))
        tellWindows(viewer, field.change,
                    field.change == ViewerChange::Frame ? MAKELONG(uint16_t(field.property), value) : value);
    return Status::Ok;
}

// The other limit gives way.
Status setLimit(ViewerRecord& viewer, ViewerChange which, POINT16 size)
{
    const bool isMinimum = which == ViewerChange::MinimumSize;
    (isMinimum ? viewer.minimumSize : viewer.maximumSize) = size;
    // If the limits cross on either axis, both take the new size on both axes. With a maximum of
    // 640 by 480, a minimum of 800 by 50 makes both limits 800 by 50.
    if (viewer.minimumSize->x > viewer.maximumSize->x || viewer.minimumSize->y > viewer.maximumSize->y)
        viewer.minimumSize = viewer.maximumSize = size;
    touch(&viewer);
    // The size counts for the windows only while its kind is 0; with another kind it is stored for
    // later.
    if ((isMinimum ? viewer.minimumSizeKind : viewer.maximumSizeKind) == 0)
        tellWindows(viewer, which, packPoint(size));
    return Status::Ok;
}

// A null text gives back the string that is held, as freeContents does. The field gets the new
// offset only when the string has been stored.
Status setText(ViewerRecord& viewer, Stored<uint16_t>& nearOffset, const char* text)
{
    TRY_SET(nearOffset, ObjSetNearString(&viewer, nearOffset, text));
    touch(&viewer);
    return Status::Ok;
}

// The arguments come straight from ViewerSetProp: the first says whether to force a copy, the
// second points to the resource or is null. Windows are told after the new id is in the record.
Status setResource(ViewerRecord& viewer, ResourceType type, Stored<uint16_t>& storedId, ARG forceCopy, ARG resource)
{
    TRY_SET(storedId, ViewerSetResourceRef(&viewer, type, storedId, pointerIn<const RESREF>(resource), int(forceCopy)));
    touch(&viewer);
    InstNotifyObjectViewers(&viewer, Notice::ResourceChanged, type, storedId);
    return Status::Ok;
}

Answer set(OP record, Property property, ARG first, ARG second)
{
    constexpr uint32_t mostImageBuffers = 2;
    TRY(openFor(record, property));
    // The undo record needs the old value, so this must stay ahead of every change below.
    TRY(UndoRecordProperty(record, classOf(record), property, first));
    ViewerRecord& viewer = viewerOf(record);
    const char* const text = pointerIn<const char>(first);
    switch (property) {
    case Property::Name: {
        // The rest of the field is filled with zeros, so nothing of a longer old name remains. A
        // longer text is cut, one that fits exactly leaves no zero at the end, and null gives an
        // empty name.
        char padded[sizeof viewer.name] = {};
        std::string_view(text ? text : "").copy(padded, sizeof padded);
        std::ranges::copy(padded, viewer.name);
        touch(record);
        return 0;
    }
    case Property::Caption:
        TRY(setText(viewer, viewer.caption, text));
        tellWindows(viewer, ViewerChange::Caption, text);
        return 0;
    case Property::DefaultPage:
        // The temporary string lives until setText has returned, by which time the text is stored.
        // Null clears the default page.
        return setText(viewer, viewer.defaultPage, text ? pageNameIn(holderOf(viewer), text).c_str() : nullptr);
    case Property::Icon:
        return setResource(viewer, ResourceType::Icon, viewer.icon, first, second);
    case Property::MenuBar:
        return setResource(viewer, ResourceType::Menu, viewer.menuBar, first, second);
    case Property::MinimumSizeValue:
        return setLimit(viewer, ViewerChange::MinimumSize, unpackPoint(first));
    case Property::MaximumSizeValue:
        return setLimit(viewer, ViewerChange::MaximumSize, unpackPoint(first));
    case Property::BorderStyle:
        // Numbers between the known borders, such as 2, are refused before anything in the record
        // changes.
        if (!isViewerBorder(first))
            return Status::OutOfRange;
        break;
    case Property::ImageBuffers:
        // The comparison is unsigned, so a negative number is refused as well: -1 becomes
        // 4294967295.
        if (uint32_t(first) > mostImageBuffers)
            return Status::OutOfRange;
        break;
    case Property::HideOnReader:
        // Reduced to 0 or 1 before it goes into the field, so that a true value such as 2 can't
        // lose its set bit there.
        first = first != 0;
        break;
    default:
        break;
    }
    const Field* const field = findField(property);
    // Properties that break out of the switch are stored through the table, with the checked or
    // adjusted value of the first argument.
    return field ? setField(viewer, *field, uint32_t(first)) : setOfScripts(viewer, property, first, second);
}

}

ARG ViewerGetProp(STATUS* status, OP viewer, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return get(viewer, property, first, second); });
}

ARG ViewerSetProp(STATUS* status, OP viewer, Property property, ARG first, ARG second)
{
    // Errors that set returns early, such as OutOfRange, reach the caller through the status.
    return deliver(status, [&] { return set(viewer, property, first, second); });
}

}
