// The stored characters and runs of a text, whole and damaged.

#include "tests/base/text/fieldbook.h"

#include "base/model/transfer.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/snapshots.h"
#include "base/text/selection.h"
#include "common/guards.h"
#include "platform/inner/path.h"
#include "tests/base/walker.h"

#include <fstream>
#include <random>
#include <sstream>

namespace {

// Plain, large and red, plain, a hotword, plain.
struct FormattedBook : FieldBook {
    // The text has 18 characters and ends up with five runs, which start at 0, 4, 7, 8 and 13. The
    // tests below count on this: run 3 is the hotword "three", and run 1 is the large red "two".
    FormattedBook() : FieldBook("one two three four")
    {
        // The end is exclusive, so 4 to 7 is just "two". The hotword on the next line is given as
        // start and length instead: 8 and 5 cover 8 to 13.
        format(4, 7, typewriter(20), 255);
        set(*field, Property::MakeHotword, MAKELONG(8, 5));
    }
};

// Puts the text and, for each run, its start, font size, colour and hotword id into one string, so
// that two states can be compared at once. A run without a hotword shows -1. Faces, styles and
// hotword names are left out, so a test that cares for them has to check them itself.
std::string describeRuns(const StoredText& text)
{
    std::string all(text.text());
    for (int run = 0; run < text.runCount(); run++)
        all += Format(" %d:%d,%d,%d", text.runStart(run), text.getFontDesc(text.runFormat(run).font).size,
                      text.runColor(run), text.runHotword(run) ? int(text.runHotword(run)->id) : -1);
    return all;
}

// Steps back from the first run by the size of the header, which works because the TEXTRUNS lies
// directly before its runs. The text must have stored runs. The const is no protection here: the
// reference leads into the block itself, and the damage tests write through it.
TEXTRUNS& runHead(const StoredText& text)
{
    return *reinterpret_cast<TEXTRUNS*>(reinterpret_cast<std::byte*>(text.runs().data()) - sizeof(TEXTRUNS));
}
TEXTDATA& textHead(const StoredText& text)
{
    return *static_cast<TEXTDATA*>(ObjNearHandleToOP(text.holder(), text.textBlock()->characters));
}

}

TEST_CASE("runs follow insertions, deletions and formats, and give their fonts back")
{
    // The model keeps size and colour for each single character and knows nothing of runs. What
    // the runs should be is worked out from it after each step.
    struct Character {
        char byte;
        int size;
        std::optional<COLORREF> color;
    };
    const FieldBook book;
    CurrentText text = book.current();
    // Taken before the first edit, as the number of fonts that must be left once the text is empty
    // again.
    const int fonts = BookFontTableCount(storeContext.book);
    std::vector<Character> model;
    // The generator has its default seed, so a failing step comes back at the same place in the
    // next run.
    std::mt19937 random;
    const auto below = [&](size_t limit) { return int(random() % limit); };

    for (int step = 0; step < 600; step++) {
        // The start may be the very end of the text, which makes an insertion there an append. The
        // added 1 also keeps the modulo from being zero while the model is empty. The range spans
        // at most 11 characters, is cut off at the end of the text, and may be empty.
        const int from = below(model.size() + 1), to = std::min(from + below(12), int(model.size()));
        const FDESC font = FieldBook::typewriter(13 + below(3));
        const auto color = below(3) ? std::nullopt : std::optional<COLORREF>(1 + below(2));
        const std::span range(model.begin() + from, model.begin() + to);
        if (const int kind = below(5); kind < 2) {
            const std::string bytes(size_t(1 + below(5)), char('a' + below(26)));
            // BookFontAddRef takes a reference for the test, and releaseFont gives it back after
            // the insertion. The runs must then hold references of their own, or the count of
            // fonts at the end would not come out.
            const FontId id = font.size == -195 ? defaultFont : must(ask(BookFontAddRef, &font));
            REQUIRE(text.insertFormatted(bytes, from, {.font = id, .color = color}) == Status::Ok);
            releaseFont(id);
            model.insert(model.begin() + from, bytes.size(), {bytes[0], font.size, color});
        } else if (kind == 2) {
            // The bounds go in with the larger one first, while the model erases from the smaller
            // to the larger: deleteRange has to take them in either order.
            REQUIRE(text.deleteRange(to, from) == Status::Ok);
            model.erase(model.begin() + from, model.begin() + to);
        } else if (kind == 3) {
            REQUIRE(changeRangeFonts(text, from, to, [&](FDESC& each) { each = font; }) == Status::Ok);
            for (Character& each : range)
                each.size = font.size;
        } else if (color) {
            // This call takes a start and a length, unlike the two above, which take two
            // positions. When kind is 4 and no colour was drawn, the step edits nothing and merely
            // merges and compares.
            REQUIRE(setRangeColor(text, *color, from, to - from) == Status::Ok);
            for (Character& each : range)
                each.color = color;
        }
        // The comparison below expects the smallest possible number of runs, so neighbours that
        // have become alike must be joined first.
        text.mergeRuns();

        // An empty text still counts as one run, so the expected number starts at 1 for an empty
        // model and at 0 otherwise.
        int runs = model.empty();
        REQUIRE(text.textLength() == int(model.size()));
        for (size_t i = 0; i < model.size(); i++) {
            const RunFormat format = text.runFormat(text.findRun(int(i)).run());
            REQUIRE((text.textCharAt(int(i)) == model[i].byte && text.getFontDesc(format.font).size == model[i].size
                     && format.color == model[i].color));
            // A run begins at the first character and wherever size or colour differs from the
            // character before. Three characters of sizes 13, 13 and 14 in one colour make two
            // runs.
            runs += i == 0 || model[i].size != model[i - 1].size || model[i].color != model[i - 1].color;
        }
        REQUIRE(text.runCount() == runs);
    }
    CHECK(checkBook(book.file()) == "");
    // The end lies far behind the text and is cut to it. With the last character gone, both blocks
    // must be released as well, and with them the references to fonts.
    REQUIRE(text.deleteRange(0, longestText) == Status::Ok);
    CHECK(BookFontTableCount(storeContext.book) == fonts);
    CHECK((text.textBlock()->characters == noNearHandle && text.textBlock()->runs == noNearHandle));
}

TEST_CASE("a range tells what its runs have in common, and formatted back it needs none")
{
    const FieldBook book("one two three");
    book.format(4, 7, FieldBook::typewriter(20, FDESC::Bold), RGB(255, 0, 0));
    CurrentText text = book.current();
    // A selection is packed as start and end, so this is 2 to 6: two plain characters and two of
    // the large bold ones.
    REQUIRE(text.setSelection(MAKELONG(2, 6)) == Status::Ok);
    REQUIRE(changeCharStyle(text, StyleChange::Italic, 1, FormatScope::Selection) == Status::Ok);

    FDESC common;
    // The result names what differs within the range. Where sizes differ the common size is 0, and
    // of the styles only the shared one, italic, remains, since bold belongs to just one of the
    // two runs.
    CHECK(mergeCharFormat(text, 2, 6, common) == (RangeFormat::Size | RangeFormat::Style));
    CHECK((common.face() == "Courier New" && common.size == 0 && common.style == FDESC::Italic));
    CHECK(mergeCharFormat(text, 4, 6, common) == 0);
    // One font and the field's own stroke colour over all 13 characters leave nothing that a run
    // would have to record.
    book.format(0, 13, FieldBook::typewriter(13), text.field().stroke());
    CHECK_FALSE(text.hasRuns());
}

TEST_CASE("undo brings back a hotword that was deleted, with its id and its name")
{
    const FormattedBook book;
    CurrentText text = book.current();
    // The name is set before the deletion and checked apart from the runs, because describeRuns
    // shows just the id.
    must(setProperty(text.runHotword(3), Property::Name, "link"));
    const std::string before = describeRuns(text);
    // From 2 to 15 the whole hotword at 8 to 13 is covered. "on" and "our" stay, with the typed x
    // between them. A single undo must take back both the typing and the deletion.
    book.select(2, 15);
    book.type("x");
    CHECK(text.text() == "onxour");
    must(ask(CdbSendUndo, book.instance, UndoCommand::Undo));
    REQUIRE(describeRuns(text) == before);
    CHECK(book.nameOf(*book.object(ObjectClass::Hotword, text.runHotword(3)->id)) == "link");
    CHECK(book.selection() == std::pair(2, 15));
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("deleted text is in the file no more, however often it was saved")
{
    FieldBook book;
    book.save();
    book.field = book.object(ObjectClass::Field, book.id);
    book.focus(book.instance);
    // Saving after each piece of typing stores the text at several lengths, so that copies from
    // earlier saves could be left behind in the file.
    for (int i = 0; i < 6; i++) {
        book.type("what I think of him, and more of that. ");
        book.save();
    }
    book.select(1, book.current().textLength());
    book.input(FocusCommand::KeyDown, VK_DELETE);
    book.save();
    const std::string saved = (std::ostringstream() << std::ifstream(NativePath(book.path)).rdbuf()).str();
    CHECK(saved.find("think") == saved.npos);
}

TEST_CASE("runs from a stream that is cut short or changed leave a sound text")
{
    const FormattedBook book;
    CurrentText text = book.current();
    const std::string before = describeRuns(text), all(text.text());
    const TextSnapshot snapshot = must(writeSnapshot(text));
    // A snapshot has 8 bytes and then the characters before its runs. With 18 characters, the runs
    // start at byte 26.
    const TextSnapshot runs(snapshot.begin() + ptrdiff_t(8 + all.size()), snapshot.end());
    const int fonts = BookFontTableCount(storeContext.book);

    // Inserts a second copy of the text at 5, inside the red run, and reads runs for it from the
    // given bytes. However the read ends, the copy is taken out again, and runs, fonts and
    // hotwords must be as they were before.
    const auto insert = [&](TextSnapshot bytes) {
        XFERSTREAM stream{.data = bytes.data(), .limit = uint32_t(bytes.size())};
        REQUIRE(text.textInsert(all, 5) == Status::Ok);
        const Status read = XferReadItemTable(text, &stream, 5, int(all.size()));
        if (read == Status::Ok) {
            REQUIRE(checkBook(book.file()) == "");
            REQUIRE(text.deleteRange(5, 5 + int(all.size())) == Status::Ok);
        } else {
            // After a failed read, removing the bare characters must be enough, so the read may
            // not leave any runs of its own behind. textDelete takes the length first and the
            // position second.
            text.textDelete(int(all.size()), 5);
        }
        REQUIRE(describeRuns(text) == before);
        REQUIRE(BookFontTableCount(storeContext.book) == fonts);
        REQUIRE(text.field().hotwordCount == 1);
        return read;
    };
    CHECK(insert(runs) == Status::Ok);
    // Each shorter beginning of the runs must be refused, the empty one included.
    for (size_t i = 0; i < runs.size(); i++) {
        CAPTURE(i);
        CHECK(insert({runs.begin(), runs.begin() + ptrdiff_t(i)}) != Status::Ok);
        TextSnapshot changed = runs;
        // The flipped bits may give runs that are still valid, so the status is not checked here;
        // the checks inside insert hold either way.
        changed[i] ^= std::byte{0x89};
        insert(changed);
    }
}

TEST_CASE("the check of a book finds a damaged text")
{
    // Each case breaks one field directly in the stored blocks, and names a piece of text that the
    // findings of checkBook must contain.
    const struct {
        void (*damage)(StoredText&);
        const char* findings;
    } cases[] = {
        {[](StoredText& text) { runHead(text).capacity = 5958; }, "kind 6 in TextBlock;"},
        {[](StoredText& text) { runHead(text).capacity = 500; }, "kind 1;"},
        {[](StoredText& text) { textHead(text).length = 3000; }, "kind 6 in TextBlock;"},
        {[](StoredText& text) { text.runs()[2].start = 4; }, "kind 6 in FragArray; class 5: kind 9 in TextBlock;"},
        {[](StoredText& text) { text.runs()[1].font = 2; }, "kind 2 in FragArray;"},
        {[](StoredText& text) { text.runs()[1].isGraphic = true; }, "kind 6 in FragArray;"},
        {[](StoredText& text) { text.runs()[0].hotword = nearOffsetOf(&text.field()); }, "kind 1 in FragArray;"},
    };
    for (const auto& c : cases) {
        // A new book for each case keeps the damage of one from showing up in the next.
        const FormattedBook book;
        CurrentText text = book.current();
        c.damage(text);
        const std::string findings = checkBook(book.file());
        CAPTURE(findings);
        CHECK(findings.find(c.findings) != findings.npos);
    }
}

TEST_CASE("whichever byte of its blocks is damaged, a text can be drawn, pointed at and edited")
{
    for (size_t i = 0; i < 2 * sizeof(TEXTRUNS) + sizeof(TEXTBLOCK) + 5 * sizeof(TextRun); i++) {
        const FormattedBook book;
        CurrentText text = book.current();
        // The index runs through three places in turn: below 4 the text block, from 4 to 7 the
        // head of the characters, and from 8 on the head of the runs with the runs behind it. So 5
        // is the second byte of the characters' head.
        auto* const place = i < 4 ? reinterpret_cast<uint8_t*>(text.textBlock()) + i
            : i < 8               ? reinterpret_cast<uint8_t*>(&textHead(text)) + i - 4
                                  : reinterpret_cast<uint8_t*>(&runHead(text)) + i - 8;
        *place ^= 0x1B;
        // Without this, drawing could make do with a layout from before the damage and not look at
        // the changed byte.
        text.markLayoutStale();
        (void)getProperty(book.record(), Property::RenderedBitmap);
        // The results are thrown away, here and below: an error is as good as success, as long as
        // each call returns.
        for (const FocusCommand command : {FocusCommand::MouseDown, FocusCommand::DoubleClick, FocusCommand::MouseUp})
            (void)ask(CdbSendFocus, book.instance, command, book.at(5, 0), 0);
        (void)ask(CdbSendFocus, book.instance, FocusCommand::Character, 'x', 0);
        (void)text.deleteRange(1, 12);
    }
}

TEST_CASE("a text is the same after a turn in the form of old layers")
{
    const FormattedBook book;
    CurrentText text = book.current();
    const std::string before = describeRuns(text);
    {
        // The older version number holds for this block, so both conversions run under it, and the
        // layer has its own version back before the runs are compared.
        const Replaced old(layerOf(text.holder()).version, Stored(LAYERREC::lastNearVersion));
        must(wwTextBlockToNear(text.textBlock()));
        CHECK(must(storedNear<TEXTDATA>(text.holder(), text.textBlock()->characters))->length == 18);
        must(wwTextBlockToHandle(text.textBlock()));
    }
    CHECK(describeRuns(text) == before);
    CHECK(checkBook(book.file()) == "");
}
