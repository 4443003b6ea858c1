// The book record: its properties, its older forms, its part in the walk.

#include "tests/base/books/openbook.h"

#include "base/books/inner/pagelist.h"
#include "base/model/userproperties.h"
#include "platform/memory.h"
#include "platform/test.h"

#include <functional>

namespace {

// Checks the book record from two sides: through its properties, set and read back across saves,
// and through its raw bytes, which the helpers here reach by near offset or near handle to make
// old or damaged forms. Sound books are judged by checkBook, which returns an empty text when it
// finds nothing. TestWalker goes through the records that belong to a book, in order to check
// them, to collect their handles or to translate these to new ones. The last case changes the
// records byte by byte and asks only that each use comes to an end.
BookExtra& extraOf(OP book) { return *static_cast<BookExtra*>(ObjNearHandleToOP(book, bookOf(book).extra)); }

// The offset counts within the book's own segment. Nothing checks that an R lies there, so the
// caller must know what the offset leads to.
template<class R> R& nearRecord(OP book, uint16_t nearOffset)
{
    return *static_cast<R*>(ObjNearToOP(book, nearOffset));
}

// A script of nothing but its two sizes.
void giveScript(OP book, uint16_t compiledSize, uint16_t sourceSize)
{
    // The 4 extra bytes are two length words. Sizes of 1000 and 360 make a block of 1364 bytes,
    // with the second length at offset 1002, right behind the compiled part.
    bookOf(book).script = must(ask(ObjNewNear, book, 0, compiledSize + sourceSize + 4));
    auto* const block = &nearRecord<std::byte>(book, bookOf(book).script);
    storeNumber<uint16_t>(block, compiledSize);
    storeNumber<uint16_t>(block + 2 + compiledSize, sourceSize);
}

}

TEST_CASE("a new book is complete, and counts as unchanged")
{
    OpenBook book;
    // ControlStyle 0 means that none has been chosen, and EffectiveControlStyle gives what then
    // applies, 2.
    const std::pair<Property, ARG> expected[] = {
        // clang-format off
        {Property::PageCount, 1},    {Property::BackgroundCount, 1},       {Property::ViewerCount, 1},
        {Property::HotwordStyle, 3}, {Property::HotwordColor, 255},        {Property::ControlStyle, 0},
        {Property::ChangedBits, 0xFFFF}, {Property::EffectiveControlStyle, 2}, {Property::IsChanged, 0},
        // clang-format on
    };
    for (const auto& [property, value] : expected) {
        CAPTURE(int(property));
        CHECK(book.get(property) == value);
    }
    CHECK(book.text(Property::HDMediaPath) == "<BookPath>");
    CHECK(book.text(Property::UserProperties) == "");
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("each setting of a book is saved by itself")
{
    // What is read may differ from what was set: a size has its height in the upper word, a
    // hotword style of 0 goes back to the default 3, and switches given as 7 or 4 read as 1. The
    // stamp of 70000 needs more than 16 bits.
    const struct {
        Property property;
        ARG first, second, read;
    } cases[] = {
        {Property::Size, 800, 600, 600 << 16 | 800},
        {Property::HotwordStyle, 5, 0, 5},
        {Property::HotwordStyle, 0, 0, 3},
        {Property::HotwordColor, 0x123456, 0, 0x123456},
        {Property::CaptionShown, 1, 0, 1},
        {Property::SaveOnClose, 2, 0, 2},
        {Property::SolidColorsEnabled, 7, 0, 1},
        {Property::KeepMenuBar, 1, 0, 1},
        {Property::WordWrapUnits, 0x000C0034, 0, 0x000C0034},
        {Property::ControlStyle, 1, 0, 1},
        {Property::WidgetStamp, 70000, 0, 70000},
        {Property::ChangedBits, 9, 0, 9},
        {Property::SaveOptionB, 4, 0, 1},
        {Property::OpenReadOnly, 4, 0, 1},
    };
    OpenBook book;
    // Gives the book a file first, so that the saves in the loop go to an existing one.
    book.saveAndReopen();
    for (const auto& c : cases) {
        CAPTURE(int(c.property));
        // One setting for each save: if it failed to mark the book as changed, it would be missing
        // after reopening. The book is the same throughout, so the style 0 follows a stored 5 and
        // really resets it.
        book.set(c.property, c.first, c.second);
        book.saveAndReopen();
        CHECK(book.get(c.property) == c.read);
    }
    // These two share a word with the last one, and count only for a save that writes the book anew.
    book.set(Property::BuildCacheFile, 1);
    book.set(Property::CacheFileType, 2);
    CHECK((book.get(Property::BuildCacheFile) == 1 && book.get(Property::CacheFileType) == 2));
    // Left by the last case of the loop. Setting its two neighbours in the word must not disturb
    // it.
    CHECK(book.get(Property::OpenReadOnly) == 1);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("values that a book can't have are refused, and what stays the same is no change")
{
    OpenBook book;
    // setProperty is called directly, since OpenBook's own set() would fail the test at the first
    // refusal.
    CHECK(setProperty(book.op(), Property::ControlStyle, 3).status() == Status::PropertyFailed);
    CHECK(setProperty(book.op(), Property::CacheFileType, 3).status() == Status::BadValue);
    CHECK(setProperty(book.op(), Property::Password, 4, "x").status() == Status::BadValue);
    CHECK(setProperty(book.op(), Property::BookURL, "x").status() == Status::NotSupported);
    // 3 is what a new book has already, so the book must still count as unchanged.
    book.set(Property::HotwordStyle, 3);
    CHECK(book.get(Property::IsChanged) == 0);
}

TEST_CASE("texts and blocks of a book come back as they were given")
{
    OpenBook book;
    book.saveAndReopen();
    // The top byte is no part of the colour and must be gone when it is read: 0xFF010203 comes
    // back as 0x010203.
    COLORREF colors[64] = {0xFF010203};
    colors[63] = 0x040506;
    book.set(Property::CustomColors, colors);
    book.set(Property::Password, PasswordKind::Open, "scrambled");
    book.set(Property::PrintCondition, "one", 3);
    // Replaces the first text, and has a zero inside, so it comes back whole only if its length is
    // stored with it.
    book.set(Property::PrintCondition, "a\0b!", 4);
    book.set(Property::Caption, "Birds");
    const FDESC font{"Courier New", 240};
    book.send(StoreMessage::SetDefaultFont, &font);
    // The same font again must find its entry in the font table and not add one; the count of 1
    // below depends on it.
    book.send(StoreMessage::SetDefaultFont, &font);
    book.send(StoreMessage::SetDefaultStrokeColor, 0x0000AA);
    book.saveAndReopen();

    COLORREF readColors[64], stroke;
    book.get(Property::CustomColors, readColors);
    CHECK((readColors[0] == 0x010203 && readColors[63] == 0x040506));
    char password[33] = "";
    // The low word is the kind of password and the high word the size of the buffer. Only the one
    // for opening was set, so the one for saving gives 0.
    CHECK(book.get(Property::Password, MAKELONG(uint16_t(PasswordKind::Save), 33), password) == 0);
    book.get(Property::Password, MAKELONG(uint16_t(PasswordKind::Open), 33), password);
    CHECK(std::string(password) == "scrambled");
    PrintBlock print;
    book.get(Property::PrintCondition, 0, &print);
    CHECK(std::string_view(static_cast<char*>(GlobalLock(print.block)), print.length) == std::string_view("a\0b!", 4));
    // The property hands out a global block that belongs to the caller.
    GlobalFree(print.block);
    CHECK(book.text(Property::Caption) == "Birds");
    FDESC readFont;
    book.send(StoreMessage::GetDefaultFont, &readFont);
    book.send(StoreMessage::GetDefaultStrokeColor, &stroke);
    CHECK((readFont.face() == "Courier New" && stroke == 0x0000AA));
    CHECK(BookFontTableCount(book.op()) == 1);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("an old extra structure is brought up to date without changing the book")
{
    OpenBook book;
    // The fives stand in fields that the old form did not have. The block is then cut to 8 bytes,
    // which leaves the version, the control style and the stamp, so a 5 that turns up later would
    // come from beyond its end.
    extraOf(book.op()) = {2, 1, 77, 5, 5, 5, 5};
    must(ObjReallocNearHandle(book.op(), bookOf(book.op()).extra, 8));
    // Clears the mark that the preparation may have left, so that IsChanged below tells of the
    // update alone.
    book.set(Property::ClearChanged);

    CHECK(book.get(Property::ControlStyle) == 1);
    const BookExtra expected{.controlStyle = 1, .widgetStamp = 77, .defaultFont = 0, .defaultStrokeColor = 0};
    // Compares all bytes, the version too: the old values are kept, and the new fields are 0 and
    // not 5.
    CHECK(std::memcmp(&extraOf(book.op()), &expected, sizeof expected) == 0);
    CHECK(book.get(Property::IsChanged) == 0);
}

TEST_CASE("a book record from before near handles gets them when it is loaded, once")
{
    OpenBook book;
    const OH handle = must(ask(ObjNewSeg, book.file(), uint16_t(ObjectClass::Book), sizeof(BookRecord)));
    const RecordLock old = must(lockRecord(book.file(), handle));
    // Copies the words into a new near block and returns its offset. The address is looked up only
    // after the allocation.
    const auto nearBlock = [&](std::initializer_list<uint16_t> words) {
        const uint16_t offset = must(ask(ObjNewNear, old.op(), 0, uint32_t(2 * words.size())));
        std::memcpy(ObjNearToOP(old.op(), offset), words.begin(), 2 * words.size());
        return offset;
    };
    // An offset where today's record has a near handle; the same goes for the user properties
    // below.
    bookOf(old.op()).extra = nearBlock({1, 2});
    bookOf(old.op()).userProperties =
        nearBlock({1, 1, 0, nearBlock({2, 'v'}), nearBlock({'n'}), uint16_t(nameHash("n"))});

    // The second pass must see that the handles exist already, and not take them for offsets once
    // more.
    for (int i = 0; i < 2; i++)
        must(sendMessage(old.op(), StoreMessage::Loaded));
    CHECK(must(getProperty(old.op(), Property::ControlStyle)) == 2);
    // Asked for as "N" though stored as "n": names of user properties are found in either case.
    CHECK(UserPropGetText(old.op(), bookOf(old.op()).userProperties, "N").front() == std::byte{'v'});
}

TEST_CASE("the check finds what is wrong with a book record, and repairs what it may")
{
    // An empty finding means a sound record. isRepaired tells whether the record passes once
    // repairs are allowed, which is also true of a sound one. Script sizes of 1000 and 360 pass,
    // while one byte more of source does not.
    const struct {
        std::string_view finding;
        bool isRepaired;
        std::function<void(OP, BookRecord&)> spoil;
    } cases[] = {
        {"", true, [](OP op, BookRecord&) { giveScript(op, 1000, 360); }},
        {"kind 6 in NearScript", false, [](OP op, BookRecord&) { giveScript(op, 1000, 361); }},
        {"kind 6 in NearScript", false, [](OP op, BookRecord&) { giveScript(op, 8, 0); }},
        {"kind 4 in NearScript", false, [](OP, BookRecord& b) { b.scriptForm = 2, b.script = 101; }},
        {"kind 6 in ExtraBookStruct", false, [](OP op, BookRecord&) { extraOf(op).version = 6; }},
        {"kind 6 in STAB", false,
         [](OP op, BookRecord& b) { nearRecord<DirectoryHead>(op, b.pages.directory).capacity = 10922; }},
        {"kind 1 in STAB", false,
         [](OP op, BookRecord& b) { nearRecord<DirectoryHead>(op, b.pages.directory).capacity = 40; }},
        {"kind 1 in NSTAB", false, [](OP, BookRecord& b) { b.backgrounds.nameIndex = 0; }},
        {"kind 1 in PrintProp", false, [](OP, BookRecord& b) { b.printBlocks[2] = 0xF000; }},
        {"kind 3", false, [](OP, BookRecord& b) { b.hiddenPage = 0x77770014; }},
        {"kind 6", false, [](OP, BookRecord& b) { b.mainViewer = 5; }},
        {"kind 6", true, [](OP, BookRecord& b) { b.hotwordStyle = 9; }},
        {"kind 4", true, [](OP, BookRecord& b) { b.palette = 101; }},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        // A new book for each row, because most of the damage is never undone.
        OpenBook book;
        c.spoil(book.op(), bookOf(book.op()));
        TestWalker walker(book.file());
        const OH record = handleOfRecord(book.op());
        CHECK(walker.walk(record, WalkMode::Check) == c.finding.empty());
        // Compared before the next walk, since the walker may add to its findings. The text begins
        // with the class of the record, 1 for a book.
        CHECK(walker.findings == (c.finding.empty() ? "" : "class 1: " + std::string(c.finding) + "; "));
        CHECK(walker.walk(record, WalkMode::Check, WALK_MAY_REPAIR) == c.isRepaired);
        // Without leave to repair, the walk passes only if the walk before has really changed the
        // record.
        CHECK(walker.walk(record, WalkMode::Check) == c.isRepaired);
    }
}

TEST_CASE("a book whose segments are all renumbered is whole after the translation")
{
    OpenBook book;
    book.addPages(2);
    book.rename(1, "second");
    must(setProperty(book.file(), book.background(), Property::Name, "plain"));
    book.send(StoreMessage::FindPage, PageBy::Hidden);
    // Too large for the records themselves, it is kept as huge data, which is known by an id and
    // not by a handle. The walker must collect that one too.
    const std::string large(40000, 'x');
    const auto request = USERPROPREQ::ofBytes("large", large.data(), large.size());
    book.set(Property::UserProperty, &request);

    // Within the same file: what is not translated then points into the old half.
    TestWalker old(book.file());
    REQUIRE(old.walk(handleOfRecord(book.op()), WalkMode::Collect));
    REQUIRE(old.hugeData.size() == 1);
    // All the copies are made before any is translated, because a record may point to any other
    // and the map of new handles has to be complete by then.
    for (const auto& [record, times] : old.segments)
        old.newHandles[record] = must(ObjCopySeg(book.file(), record, book.file()));
    // Any unused number will do: only the reference is translated, and no data is stored under it.
    old.newHugeIds[*old.hugeData.begin()] = 77;
    for (const auto& [from, to] : old.newHandles)
        REQUIRE(old.walk(to, WalkMode::Translate));

    // A fresh walker that starts from the copied book. A handle that was not translated would lead
    // it back to an old segment, which the comparison below would show.
    TestWalker copy(book.file());
    const OH newBook = old.newHandles[handleOfRecord(book.op())];
    REQUIRE(copy.walk(newBook, WalkMode::Collect));
    CHECK(copy.segments.size() == old.segments.size());
    CHECK(std::ranges::none_of(copy.segments, [&](const auto& met) { return old.segments.contains(met.first); }));
    CHECK(copy.hugeData == std::set<uint16_t>{77});
    const RecordLock lock = must(lockRecord(book.file(), newBook));
    // The name index lives in segments of its own, so the search works only if these were
    // translated as well.
    CHECK(must(NameTableFind(lock.op(), LayerList::Pages, "second")) == old.newHandles[book.page(1)]);
}

TEST_CASE("whichever byte of a book's own records is wrong, using them ends")
{
    OpenBook book;
    book.addPages(2);
    book.rename(1, "second");
    book.set(Property::Caption, "Birds");
    // Message boxes are allowed and answered, but none may speak of an internal error.
    const auto answers = TestAnswer([](const TestQuestion& question) {
        CHECK(question.text.find("internal error") == question.text.npos);
        return 1;  // OK
    });
    const OP op = book.op();
    // A copy from before any damage, so that the places below are worked out from sound offsets.
    const BookRecord record = bookOf(op);
    // The locks are held to the end of the test, as the loops below keep writing through plain
    // pointers into these records.
    const RecordLock viewer = book.mainViewer();
    const RecordLock chunk =
        must(lockRecord(book.file(), must(PageList::of(op, LayerList::Pages)).directory()[0].chunk));
    // Past the first two bytes the name index is a table of 32 bucket handles, and the hash of the
    // name selects one. This is the bucket that the search for "second" goes through.
    const OH bucketHandle = (&nearRecord<Stored<OH>>(op, record.pages.nameIndex + 2))[NameHash("second") % 32];
    const RecordLock bucket = must(lockRecord(book.file(), bucketHandle));
    // The results are thrown away: a failure is a good answer to a damaged record, as long as the
    // call returns.
    const auto use = [&] {
        checkBook(book.file());
        for (const PageBy by : {PageBy::Index, PageBy::Id, PageBy::BackgroundId, PageBy::PreviousOfBackground})
            (void)sendMessage(op, StoreMessage::FindPage, by, 2);
        (void)sendMessage(op, StoreMessage::FindPage, PageBy::Name, "second");
        (void)sendMessage(op, StoreMessage::NavigatePages, PageBy::PreviousUnskipped, 1);
        for (const Property property : {Property::Caption, Property::HDMediaPath, Property::UserProperties})
            (void)getProperty(op, property, book.packet());
    };

    const std::pair<OP, size_t> places[] = {
        // clang-format off
        {op, sizeof record}, {ObjNearToOP(op, record.pages.directory), 12}, {ObjNearHandleToOP(op, record.userProperties), 12},
        {chunk.op(), 44},    {viewer.op(), sizeof(ViewerRecord)},              {principalOf(viewer.op()), sizeof(WindowSegmentRecord)},
        {bucket.op(), 4},    {ObjNearToOP(bucket.op(), nearRecord<Stored<uint16_t>>(bucket.op(), nearOffsetOf(bucket.op()) + 2)), 4},
        // clang-format on
    };
    for (const auto& [place, size] : places) {
        const std::vector before(static_cast<uint8_t*>(place), static_cast<uint8_t*>(place) + size);
        for (size_t i = 0; i < size; i++) {
            // One low bit, one higher bit and all bits: a byte of 0x02 becomes 0x03, 0x12 and
            // 0xFD. XOR with these can't leave a byte as it was.
            for (const int change : {0x01, 0x10, 0xFF}) {
                static_cast<uint8_t*>(place)[i] ^= uint8_t(change);
                use();
                // Puts back the whole place and not only the one byte, since the calls may have
                // written to it themselves.
                std::ranges::copy(before, static_cast<uint8_t*>(place));
            }
        }
    }
    TestAnswer(answers);
    // Shows that the calls made on damaged records have done no lasting harm outside the places
    // that were put back.
    CHECK(checkBook(book.file()) == "");
}
