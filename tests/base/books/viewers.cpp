// Viewers as a book stores them.

#include "tests/base/books/openbook.h"

#include "base/model/userproperties.h"
#include "base/store/classfacts.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"

namespace {

// The message answers with the id of the new viewer, which is then locked by that id.
RecordLock addViewer(OpenBook& book)
{
    return book.viewer(uint32_t(book.send(StoreMessage::NewViewer, ObjectClass::Viewer)));
}

}

TEST_CASE("a new viewer has the stored bytes that books have, and the main viewer its own settings")
{
    OpenBook book;
    const RecordLock viewer = addViewer(book);
    // Compares the stored bytes and not the fields, so a field that moved or changed its width
    // would be noticed.
    const auto* const bytes = static_cast<const uint8_t*>(viewer.op());
    CHECK(std::vector(bytes + 52, bytes + 56) == std::vector<uint8_t>{0x31, 0x11, 0x25, 0});
    CHECK(std::vector(bytes + 66, bytes + 82)
          == std::vector<uint8_t>{20, 0, 30, 0, 0, 0, 0, 0, 0xC4, 0, 0, 0, 0x80, 0x80, 0x80, 0});

    char caption[4];
    // The caller tells how large its caption buffer is. Four bytes take three letters and the
    // closing zero, so "Birds" arrives as "Bir".
    ViewerSettings settings{.caption = caption, .captionSize = sizeof caption};
    book.set(Property::Caption, "Birds");
    must(sendMessage(book.mainViewer().op(), StoreMessage::GetWindowSettings, &settings));
    CHECK((settings.imageBuffers == 2 && settings.defaultState == ViewerState::None && settings.authorStatusBar));
    CHECK(std::string(caption) == "Bir");

    // Searches the text of the property names. An added viewer lists the setting and the main
    // viewer doesn't.
    const auto listsAutoShow = [&](OP op) {
        return book.values.text(valueIn(must(getProperty(op, Property::PropertyNames, book.packet())))).find("autoShow")
            != std::string::npos;
    };
    CHECK(listsAutoShow(viewer.op()));
    CHECK(!listsAutoShow(book.mainViewer().op()));
}

// Each row is set once and must be told as its change number, if it has one. All rows are read
// back together after a save, so no setting may disturb an earlier one. That is why the maximum of
// 0x400 by 0x300 is not below the minimum of 0x10 by 0x20: the limits would otherwise change each
// other.
TEST_CASE("each setting of a viewer is its own, is saved, and is told to the windows that can follow it")
{
    using enum Property;
    const struct {
        Property property;
        ARG value;
        int change;  // 0: no window hears of it
    } cases[] = {
        // clang-format off
        {BorderStyle, 3, 1},        {Style, 7, 1},           {CaptionBar, 3, 1},
        {AlwaysReader, 1, 3},       {AlwaysOnTop, 1, 4},     {Tile, 4, 5},
        {MatColor, 0x112233, 6},    {RevertFocus, 1, 7},     {CenterClient, 0, 8},
        {AuthorStatusBar, 0, 9},    {ReaderStatusBar, 1, 10}, {ImageBuffers, 0, 11},
        {UseWindowsColors, 1, 12},  {AutoClose, 1, 13},      {MinimumSize, 0, 0},
        {MinimumSizeValue, 0x00200010, 14}, {MaximumSizeValue, 0x03000400, 0}, {MaximumSize, 0, 0},
        {AutoShow, 1, 0},           {HideOnDeactivate, 0, 0}, {HideOnReader, 1, 0},
        {AutoSize, 0, 0},           {DefaultType, 1, 0},     {DefaultState, 2, 0},
        {DefaultPosition, 0, 0},    {DefaultPositionValue, 0xFFF00005, 0},
        {DefaultClientSize, 2, 0},  {DefaultClientSizeValue, 0x01000200, 0},
        // clang-format on
    };
    OpenBook book;
    {
        const auto shown =
            must(askReference(CdbCreateGraphicRef, *book.reference(), ObjectClass::Viewer, ObjectBy::Id, 0));
        // The instance's window is registered as showing the main viewer while the settings
        // change, and is taken off again before the book is reopened.
        const HWND window = findInstance(book.instance())->window;
        must(ask(CdbRegisterInstWindow, book.instance(), window, *shown));
        for (const auto& c : cases) {
            CAPTURE(int(c.property));
            // Drops what was heard before, so that the count below belongs to this setting alone.
            book.forgetNotices();
            must(setProperty(book.mainViewer().op(), c.property, c.value));
            const auto told = book.heard(Notice::ViewerSettingChanged);
            // The comparison gives 0 or 1, so a notice that is sent twice fails as well as one
            // that is missing.
            REQUIRE(told.size() == (c.change != 0));
            if (c.change)
                CHECK(told[0]
                      == std::pair<ARG, ARG>(c.change, c.change == 1 ? c.value << 16 | ARG(c.property) : c.value));
        }
        book.forgetNotices();
        // The value is already 4, and setting the same value again must tell nobody.
        must(setProperty(book.mainViewer().op(), Tile, 4));
        CHECK(book.heard(Notice::ViewerSettingChanged).empty());
        must(ask(CdbRegisterInstWindow, book.instance(), window, noValue));
    }
    book.saveAndReopen();
    for (const auto& c : cases) {
        CAPTURE(int(c.property));
        CHECK(must(getProperty(book.mainViewer().op(), c.property)) == c.value);
    }
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("a viewer's limits give way to each other, and what it can't have is refused")
{
    OpenBook book;
    const RecordLock viewer = book.mainViewer();
    ViewerLimits limits;
    // The low word is the width. A minimum of 9000 by 10 has to take the maximum with it, to 9000
    // by 10.
    must(setProperty(viewer.op(), Property::MinimumSizeValue, MAKELONG(9000, 10)));
    must(sendMessage(viewer.op(), StoreMessage::GetSizeLimits, &limits));
    CHECK((limits.maximumWidth == 9000 && limits.maximumHeight == 10));
    // The other way round the minimum becomes the whole new maximum: its height goes from 10 up to
    // 400, although 10 would have fitted.
    must(setProperty(viewer.op(), Property::MaximumSizeValue, MAKELONG(500, 400)));
    CHECK(must(getProperty(viewer.op(), Property::MinimumSizeValue)) == MAKELONG(500, 400));

    CHECK(setProperty(viewer.op(), Property::ImageBuffers, 3).status() == Status::OutOfRange);
    // Border style 3 is accepted in the test above, so the allowed values have a gap at 2.
    CHECK(setProperty(viewer.op(), Property::BorderStyle, 2).status() == Status::OutOfRange);
    CHECK(getProperty(viewer.op(), Property::IsOpen).status() == Status::NotSupported);

    char name[33];
    // Forty letters are cut to 32. With the closing zero that takes 33 bytes, so a buffer of 32 is
    // refused.
    must(setProperty(viewer.op(), Property::Name, std::string(40, 'n').c_str()));
    CHECK(getProperty(viewer.op(), Property::Name, name, 32).status() == Status::BufferTooSmall);
    CHECK(must(getProperty(viewer.op(), Property::Name, name, 33)) == 33);
}

TEST_CASE("a removed viewer leaves nothing behind, and its id is not used again")
{
    OpenBook book;
    const RecordLock viewer = addViewer(book);
    must(setProperty(viewer.op(), Property::Caption, "gone"));
    // Large enough to get a huge block of its own, which the removal must free too.
    const std::string large(40000, 'x');
    const auto request = USERPROPREQ::ofBytes("large", large.data(), large.size());
    must(setProperty(viewer.op(), Property::UserProperty, &request));
    // The address of the caption is worked out while the viewer still exists, since its record
    // holds the handle.
    const OP segment = principalOf(viewer.op()), caption = ObjNearToOP(segment, viewerOf(viewer.op()).caption);
    TestWalker walker(book.file());
    // Notes the ids of the huge blocks before the removal. The one for the large value is looked
    // for again afterwards.
    walker.collect();

    must(sendMessage(segment, StoreMessage::RemoveObject, nearOffsetOf(viewer.op())));
    CHECK(storedBytesFrom(caption) == 0);
    CHECK(!walker.hasHugeData(*walker.hugeData.begin(), 1));
    // The main viewer is left. The removed one had id 1, and yet the next gets 2.
    CHECK(must(countObjectsOfClass(segment, ObjectClass::Viewer)) == 1);
    CHECK(book.send(StoreMessage::NewViewer, ObjectClass::Viewer) == 2);
    CHECK(book.get(Property::ViewerCount) == 2);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("viewers of older versions are brought up to date when they are asked")
{
    const struct {
        uint16_t version, style;
        // What the converted viewer must answer. Every record below stores autoClose as true, but
        // versions 512 and 513 must still answer 0.
        ARG autoClose, captionBar, type;
    } cases[] = {
        {512, 0x21, 0, 3, 1}, {513, 0x01, 0, 2, 1}, {514, 0x1E, 1, 1, 1}, {515, 0x21, 1, 2, 1}, {516, 0, 1, 2, 0}};
    OpenBook book;
    for (const auto& c : cases) {
        CAPTURE(c.version);
        const RecordLock viewer = addViewer(book);
        ViewerRecord& old = viewerOf(viewer.op());
        const auto request = USERPROPREQ::ofBytes("kept", "abc", 3);
        // Set while the record is still of the present version. The list is then turned into its
        // near form, and the version is lowered last, because a request to an old record converts
        // it.
        must(setProperty(&old, Property::UserProperty, &request));
        old.userProperties = must(UserPropListToNear(&old, old.userProperties));
        old.version = c.version;
        old.style = c.style;
        old.autoClose = true;
        old.sharedScript = c.version <= 515;

        // The first request brings the record up to date, and the property must come through that
        // with its three bytes.
        CHECK(must(getProperty(&old, Property::UserPropertySize, "kept")) == 3);
        CHECK(must(getProperty(&old, Property::AutoClose)) == c.autoClose);
        CHECK(must(getProperty(&old, Property::CaptionBar)) == c.captionBar);
        CHECK(must(getProperty(&old, Property::DefaultType)) == c.type);
    }
    CHECK(checkBook(book.file()) == "");
    // A version above the known ones isn't converted: requests fail as damaged, and the check
    // reports the book.
    viewerOf(book.mainViewer().op()).version = 518;
    CHECK(getProperty(book.mainViewer().op(), Property::AutoClose).status() == Status::Damaged);
    CHECK(checkBook(book.file()) != "");
}
