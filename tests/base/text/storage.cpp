// The stored characters and runs of a text, whole and damaged.

#include "tests/base/text/fieldbook.h"

#include "base/graphics/transfer.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"
#include "tests/base/walker.h"

#include <random>

using namespace text;

namespace {

// Plain, large and red, plain, a hotword, plain.
struct FormattedBook : FieldBook {
    FormattedBook() : FieldBook("one two three four")
    {
        format(4, 7, typewriter(20), 255);
        set(*field, Property::MakeHotword, MAKELONG(8, 5));
    }
};

std::string describeRuns()
{
    std::string all(wwText());
    for (int run = 0; run < wwRunCount(); run++)
        all += Format(" %d:%d,%d,%d", wwRunStart(run), wwGetFontDesc(wwRunFormat(run).font).size, wwRunColor(run),
                      wwRunHotword(run) ? int(wwRunHotword(run)->id) : -1);
    return all;
}

TEXTRUNS& runHead()
{
    return *reinterpret_cast<TEXTRUNS*>(reinterpret_cast<std::byte*>(wwRuns().data()) - sizeof(TEXTRUNS));
}
TEXTDATA& textHead() { return *static_cast<TEXTDATA*>(ObjNearHandleToOP(wwHolder(), wwTextBlock()->characters)); }

}

TEST_CASE("runs follow insertions, deletions and formats, and give their fonts back")
{
    struct Character {
        char byte;
        int size;
        std::optional<COLORREF> color;
    };
    const FieldBook book;
    const CurrentText text = book.current();
    const int fonts = BookFontTableCount(storeContext.book);
    std::vector<Character> model;
    std::mt19937 random;
    const auto below = [&](size_t limit) { return int(random() % limit); };

    for (int step = 0; step < 600; step++) {
        const int from = below(model.size() + 1), to = std::min(from + below(12), int(model.size()));
        const FDESC font = FieldBook::typewriter(13 + below(3));
        const auto color = below(3) ? std::nullopt : std::optional<COLORREF>(1 + below(2));
        const std::span range(model.begin() + from, model.begin() + to);
        if (const int kind = below(5); kind < 2) {
            const std::string bytes(size_t(1 + below(5)), char('a' + below(26)));
            const FontId id = font.size == -195 ? defaultFont : must(ask(BookFontAddRef, &font));
            REQUIRE(wwInsertFormatted(bytes, from, {.font = id, .color = color}) == Status::Ok);
            releaseFont(id);
            model.insert(model.begin() + from, bytes.size(), {bytes[0], font.size, color});
        } else if (kind == 2) {
            REQUIRE(wwDeleteRange(to, from) == Status::Ok);
            model.erase(model.begin() + from, model.begin() + to);
        } else if (kind == 3) {
            REQUIRE(wwChangeRangeFonts(from, to, [&](FDESC& each) { each = font; }) == Status::Ok);
            for (Character& each : range)
                each.size = font.size;
        } else if (color) {
            REQUIRE(wwSetRangeColor(*color, from, to - from) == Status::Ok);
            for (Character& each : range)
                each.color = color;
        }
        wwMergeRuns();

        int runs = model.empty();
        REQUIRE(wwTextLength() == int(model.size()));
        for (size_t i = 0; i < model.size(); i++) {
            const RunFormat format = wwRunFormat(wwFindRun(int(i)).run());
            REQUIRE((wwTextCharAt(int(i)) == model[i].byte && wwGetFontDesc(format.font).size == model[i].size
                     && format.color == model[i].color));
            runs += i == 0 || model[i].size != model[i - 1].size || model[i].color != model[i - 1].color;
        }
        REQUIRE(wwRunCount() == runs);
    }
    CHECK(checkBook(book.file()) == "");
    REQUIRE(wwDeleteRange(0, longestText) == Status::Ok);
    CHECK(BookFontTableCount(storeContext.book) == fonts);
    CHECK((wwTextBlock()->characters == noNearHandle && wwTextBlock()->runs == noNearHandle));
}

TEST_CASE("a range tells what its runs have in common, and formatted back it needs none")
{
    const FieldBook book("one two three");
    book.format(4, 7, FieldBook::typewriter(20, FDESC::Bold), RGB(255, 0, 0));
    const CurrentText text = book.current();
    REQUIRE(wwSetSelection(MAKELONG(2, 6)) == Status::Ok);
    REQUIRE(wwChangeCharStyle(StyleChange::Italic, 1, FormatScope::Selection) == Status::Ok);

    FDESC common;
    CHECK(wwMergeCharFormat(2, 6, common));
    CHECK((common.face() == "Courier New" && common.size == 0 && common.style == FDESC::Italic));
    CHECK_FALSE(wwMergeCharFormat(2, 6, common, FORMAT_FACE));
    CHECK_FALSE(wwMergeCharFormat(4, 6, common));
    book.format(0, 13, FieldBook::typewriter(13), wwField().stroke());
    CHECK_FALSE(wwHasRuns());
}

TEST_CASE("undo brings back a hotword that was deleted, with its id and its name")
{
    const FormattedBook book;
    const CurrentText text = book.current();
    must(setProperty(wwRunHotword(3), Property::Name, "link"));
    const std::string before = describeRuns();
    book.select(2, 15);
    book.type("x");
    CHECK(wwText() == "onxour");
    must(ask(CdbSendUndo, book.instance, UndoCommand::Undo));
    REQUIRE(describeRuns() == before);
    CHECK(book.nameOf(*book.object(ObjectClass::Hotword, wwRunHotword(3)->id)) == "link");
    CHECK(book.selection() == std::pair(2, 15));
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("runs from a stream that is cut short or changed leave a sound text")
{
    const FormattedBook book;
    const CurrentText text = book.current();
    const std::string before = describeRuns(), all(wwText());
    const TextSnapshot snapshot = must(wwWriteSnapshot());
    const TextSnapshot runs(snapshot.begin() + ptrdiff_t(8 + all.size()), snapshot.end());
    const int fonts = BookFontTableCount(storeContext.book);

    const auto insert = [&](TextSnapshot bytes) {
        XFERSTREAM stream{.data = bytes.data(), .limit = uint32_t(bytes.size())};
        REQUIRE(wwTextInsert(all, 5) == Status::Ok);
        const Status read = XferReadItemTable(&stream, 5, int(all.size()));
        if (read == Status::Ok) {
            REQUIRE(checkBook(book.file()) == "");
            REQUIRE(wwDeleteRange(5, 5 + int(all.size())) == Status::Ok);
        } else {
            wwTextDelete(int(all.size()), 5);
        }
        REQUIRE(describeRuns() == before);
        REQUIRE(BookFontTableCount(storeContext.book) == fonts);
        REQUIRE(wwField().hotwordCount == 1);
        return read;
    };
    CHECK(insert(runs) == Status::Ok);
    for (size_t i = 0; i < runs.size(); i++) {
        CAPTURE(i);
        CHECK(insert({runs.begin(), runs.begin() + ptrdiff_t(i)}) != Status::Ok);
        TextSnapshot changed = runs;
        changed[i] ^= std::byte{0x89};
        insert(changed);
    }
}

TEST_CASE("the check of a book finds a damaged text")
{
    const struct {
        void (*damage)();
        const char* findings;
    } cases[] = {
        {[] { runHead().capacity = 5958; }, "kind 6 in TextBlock;"},
        {[] { runHead().capacity = 500; }, "kind 1;"},
        {[] { textHead().length = 3000; }, "kind 6 in TextBlock;"},
        {[] { wwRuns()[2].start = 4; }, "kind 6 in FragArray; class 5: kind 9 in TextBlock;"},
        {[] { wwRuns()[1].font = 2; }, "kind 2 in FragArray;"},
        {[] { wwRuns()[1].isGraphic = true; }, "kind 6 in FragArray;"},
        {[] { wwRuns()[0].hotword = nearOffsetOf(&wwField()); }, "kind 1 in FragArray;"},
    };
    for (const auto& c : cases) {
        const FormattedBook book;
        const CurrentText text = book.current();
        c.damage();
        const std::string findings = checkBook(book.file());
        CAPTURE(findings);
        CHECK(findings.find(c.findings) != findings.npos);
    }
}

TEST_CASE("whichever byte of its blocks is damaged, a text can be drawn, pointed at and edited")
{
    for (size_t i = 0; i < 2 * sizeof(TEXTRUNS) + sizeof(TEXTBLOCK) + 5 * sizeof(TextRun); i++) {
        const FormattedBook book;
        const CurrentText text = book.current();
        auto* const place = i < 4 ? reinterpret_cast<uint8_t*>(wwTextBlock()) + i
            : i < 8               ? reinterpret_cast<uint8_t*>(&textHead()) + i - 4
                                  : reinterpret_cast<uint8_t*>(&runHead()) + i - 8;
        *place ^= 0x1B;
        wwMarkLayoutStale();
        (void)getProperty(book.record(), Property::RenderedBitmap);
        for (const FocusCommand command : {FocusCommand::MouseDown, FocusCommand::DoubleClick, FocusCommand::MouseUp})
            (void)ask(CdbSendFocus, book.instance, command, book.at(5, 0), 0);
        (void)ask(CdbSendFocus, book.instance, FocusCommand::Character, 'x', 0);
        (void)wwDeleteRange(1, 12);
    }
}

TEST_CASE("a text is the same after a turn in the form of old layers")
{
    const FormattedBook book;
    const CurrentText text = book.current();
    const std::string before = describeRuns();
    {
        const Replaced old(layerOf(wwHolder()).version, Stored(LAYERREC::lastNearVersion));
        must(ask(wwTextBlockToNear, wwTextBlock()));
        CHECK(must(storedNear<TEXTDATA>(wwHolder(), wwTextBlock()->characters))->length == 18);
        must(ask(wwTextBlockToHandle, wwTextBlock()));
    }
    CHECK(describeRuns() == before);
    CHECK(checkBook(book.file()) == "");
}
