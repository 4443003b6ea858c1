// Typing, formats, hotwords, the clipboard and undo in a field, beside a plain list of characters.

#include "tests/base/text/fieldbook.h"

#include "base/model/resources.h"
#include "base/model/transfer.h"
#include "base/model/userproperties.h"
#include "base/store/classfacts.h"
#include "base/store/screen.h"
#include "base/store/trust.h"
#include "base/text/inner/hotwords.h"
#include "base/text/selection.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/image.h"
#include "tests/base/walker.h"
#include "tools/longloops.h"

#include <random>

namespace {

// The block goes to the clipboard, which owns it from then on; that is why it is released here and
// not freed. Windows may make the block larger than asked, and GHND fills it with zeros, so a
// reader can find zeros behind the bytes.
void putOnClipboard(uint32_t format, std::string_view bytes)
{
    GlobalBlock block(GlobalAlloc(GHND, bytes.size()));
    bytes.copy(reinterpret_cast<char*>(block.bytes().data()), bytes.size());
    const OpenedClipboard clipboard(0);
    REQUIRE(EmptyClipboard());
    REQUIRE(SetClipboardData(format, block.release()));
}

std::string onClipboard(uint32_t format)
{
    const OpenedClipboard clipboard(0);
    const LockedGlobal block(GetClipboardData(format));
    // The string is copied before the block is unlocked and the clipboard closed. Its length is
    // that of the memory, which can be more than what was put there.
    return {reinterpret_cast<const char*>(block.bytes().data()), block.bytes().size()};
}

// A hotword in two parts is worth a warning, and no more.
std::string damageIn(const TestBook& book)
{
    std::string findings = checkBook(book.file());
    const std::string warning = "class 5: kind 9 in FragArray; ";
    // Takes the warning away just at the front, as often as it is repeated. One that stands behind
    // another finding stays in the result.
    while (findings.starts_with(warning))
        findings.erase(0, warning.size());
    return findings;
}

// A paragraph's end is one character, '\r'.
struct Cell {
    char character = 0;
    // Also the size of a character typed where no other stands before it, so it has to agree with
    // the font of the empty field.
    int pixels = 13;
    std::optional<COLORREF> color;
    int hotword = 0;
};
using Cells = std::vector<Cell>;

// Hotwords are numbered as they come.
std::string described(const Cells& cells)
{
    // The book and the model number their hotwords differently, so both are renumbered in order of
    // appearance: 7 7 0 3 becomes 1 1 0 2. The number 0 stays 0, and a hotword in two parts keeps
    // one number.
    std::map<int, int> numbers{{0, 0}};
    std::string all;
    for (const Cell& cell : cells)
        all +=
            Format("%c%d/%d/%d ", cell.character == '\r' ? '$' : cell.character, cell.pixels,
                   int(cell.color.value_or(0)), numbers.try_emplace(cell.hotword, int(numbers.size())).first->second);
    return all;
}

// The plain list that the field is measured against. Each editing method first calls step, which
// keeps the state for undo, and then changes the cells; replace does the splicing for typing,
// erasing, cutting and pasting.
class Model {
public:
    // Anchor and caret are indices into cells, from 0 to their number, and either may be the
    // smaller. They are kept with the text so that undo restores the selection too.
    struct State {
        Cells cells;
        int anchor = 0, caret = 0;
    } now;

    int size() const { return int(now.cells.size()); }
    int from() const { return std::min(now.anchor, now.caret); }
    int to() const { return std::max(now.anchor, now.caret); }
    // Turns an index into a position in the field, where a paragraph's end takes two bytes: in
    // "a\rb" index 2 is position 3.
    int bytesBefore(int index) const
    {
        return index + int(std::count_if(now.cells.begin(), now.cells.begin() + index, [](const Cell& cell) {
                   return cell.character == '\r';
               }));
    }

    // Moving the selection ends the run of typing and forgets the format and hotword that the next
    // letter would have taken.
    void select(int anchor, int caret)
    {
        now.anchor = anchor;
        now.caret = caret;
        typing_ = false;
        pending_.reset();
        goingOn_.reset();
    }
    void type(char character)
    {
        // A return begins a new step for undo, unless the current step began with a selection.
        // before_ can be read here because typing_ is true only after step has filled it.
        typing_ = typing_ && (character != '\r' || before_->anchor != before_->caret);
        step(true);
        // The format comes from the first selected character or, without a selection, from the one
        // before the caret.
        Cell cell = from() < to() ? at(from()) : at(from() - 1);
        // Right after a deletion the format of what was deleted wins, but a missing color is taken
        // from the neighbor.
        if (from() == to() && pending_)
            cell = {0, pending_->pixels, pending_->color ? pending_->color : cell.color};
        // At the edge of a hotword, letters and characters just deleted from it go on with it,
        // while a new space or tab doesn't. After a deletion in no hotword, goingOn_ is 0, and
        // letters stay outside.
        const bool isItsOwn = std::isalpha(character) || deleted_.contains(character);
        cell.hotword = from() == to() && goingOn_ && isItsOwn ? *goingOn_ : hotwordInPlace();
        cell.character = character;
        if (goingOn_ != cell.hotword)
            deleted_.clear();
        // replace clears goingOn_, so the new value has to be stored after it.
        replace({cell});
        goingOn_ = cell.hotword;
    }
    void erase(int direction)
    {
        const bool single = from() == to();
        const int anchor = single ? std::clamp(now.caret + direction, 0, size()) : now.anchor;
        // At either end of the text there is nothing to erase, and the step for undo stays as it
        // was.
        if (anchor == now.caret)
            return;
        // Before the anchor moves, so that undo gives back the plain caret and not a selection of
        // the erased character.
        step(true);
        now.anchor = anchor;
        remove();
    }
    void format(int pixels, std::optional<COLORREF> color)
    {
        step(false);
        for (Cell& cell : selected())
            cell = {cell.character, pixels, color ? color : cell.color, cell.hotword};
    }
    // False when the selection is of several kinds.
    bool switchHotword()
    {
        // The first selected character decides the direction: from a hotword it is switched off,
        // from plain text on.
        const int old = at(from()).hotword;
        if (std::ranges::any_of(selected(), [&](const Cell& cell) { return cell.hotword != old; }))
            return false;
        step(false);
        lastHotword_++;
        // Switching off reaches the hotword's cells in the whole text, also those outside the
        // selection. Switching on gives the selected cells a new number.
        for (Cell& cell : old ? std::span(now.cells) : selected())
            cell.hotword = cell.hotword != old ? cell.hotword : old ? 0 : lastHotword_;
        return true;
    }
    void copy() { clipboard_.assign(selected().begin(), selected().end()); }
    void cut()
    {
        copy();
        step(false);
        remove();
    }
    // The limit keeps repeated pasting from letting the text grow without end.
    bool canPaste() const { return !clipboard_.empty() && size() < 150; }
    void paste(bool plain)
    {
        step(false);
        Cells cells = clipboard_;
        const int hotword = hotwordInPlace();
        std::map<int, int> copies{{0, 0}};
        for (Cell& cell : cells) {
            // Each hotword on the clipboard becomes a new one, and its cells stay together. With
            // lastHotword_ at 9, the hotwords 4 4 0 6 become 10 10 0 11.
            if (copies.try_emplace(cell.hotword, lastHotword_ + 1).second)
                lastHotword_++;
            if (plain)
                cell = {cell.character, at(from() - 1).pixels, {}};
            // What is pasted inside a hotword joins it and gives up its own hotwords. Plain text
            // elsewhere belongs to none.
            cell.hotword = hotword || plain ? hotword : copies[cell.hotword];
        }
        replace(cells);
    }
    void undo()
    {
        if (before_) {
            // The swap keeps the undone state, so a second undo brings it back.
            std::swap(now, *before_);
            select(now.anchor, now.caret);
        }
    }

private:
    // Outside the text this gives a default cell without a hotword, so callers can ask for the
    // neighbors at both ends.
    Cell at(int index) const { return index >= 0 && index < size() ? now.cells[size_t(index)] : Cell(); }
    std::span<Cell> selected() { return std::span(now.cells).subspan(size_t(from()), size_t(to() - from())); }
    // Tells which hotword new text belongs to if it replaces the selection. With hotwords 1 1 1 0,
    // selecting the first two gives 1, because a cell of it remains; selecting three gives 0,
    // because none does.
    int hotwordInPlace()
    {
        const auto isSame = [&](const Cell& cell) { return cell.hotword == at(from()).hotword; };
        if (from() < to() && std::ranges::all_of(selected(), isSame)
            && std::ranges::count_if(now.cells, isSame) > to() - from() && at(from()).hotword)
            return at(from()).hotword;
        // Otherwise both neighbors have to be of the same hotword. A caret at its beginning or end
        // is therefore outside.
        return at(from() - 1).hotword == at(to()).hotword ? at(to()).hotword : 0;
    }
    void step(bool typing)
    {
        // Typing and erasing that follow each other share one step, so the state from before the
        // first of them is kept.
        if (!typing || !typing_)
            before_ = now;
        typing_ = typing;
    }
    void replace(const Cells& cells)
    {
        now.cells.insert(now.cells.erase(now.cells.begin() + from(), now.cells.begin() + to()), cells.begin(),
                         cells.end());
        // from() is worked out before either end is assigned, so it still gives the start of the
        // old selection.
        now.anchor = now.caret = from() + int(cells.size());
        pending_.reset();
        goingOn_.reset();
    }
    void remove()
    {
        // Format and hotword are read while the cells are still there, and stored after replace,
        // which resets both.
        const Cell first = at(from());
        const int hotword = hotwordInPlace();
        // Several deletions from the same hotword add to one set; a deletion elsewhere begins a
        // new one.
        if (goingOn_ != hotword)
            deleted_.clear();
        for (const Cell& cell : selected())
            deleted_.insert(cell.character);
        replace({});
        pending_ = first;
        goingOn_ = hotword;
    }

    std::optional<State> before_;
    std::optional<Cell> pending_;
    std::optional<int> goingOn_;  // the hotword that letters go on with; 0: none
    std::set<char> deleted_;      // just now of that one: what comes back goes on, too
    Cells clipboard_;
    bool typing_ = false;
    // Only rises, and undo doesn't turn it back, so a number is never given twice.
    int lastHotword_ = 0;
};

// Does the same random steps in a real window and in the model, and then compares the two. Each
// branch of step has to change both sides alike. The seed decides the whole sequence, so a failing
// one can be repeated.
class Session {
public:
    Session(unsigned seed, ObjectClass kind)
        : random_(seed), book_("", 5, kind), window_(book_, {120, 110}, ImageModel::OneImage)
    {
        book_.focus(window_.instance);
        must(ask(CdbDisplayState, window_.instance, DISPLAY_SET | DISPLAY_HOTWORDS_SHOWN, 0));
        // Taken while the text is empty; compareText expects this many fonts plus those that the
        // text has brought in.
        fontsBefore_ = BookFontTableCount(book_.enter().book);
    }

    void step()
    {
        const bool selects = model_.from() < model_.to();
        // Typing has 6 chances in 20, erasing 2, pasting 2 and changes to a selection 6. A choice
        // whose condition fails falls through to the last branch, which selects at random.
        const int choice = pick(0, 19);
        log += " " + std::to_string(choice);
        if (choice < 6) {
            const char character = "abc  \t\r"[pick(0, 6)];
            send(FocusCommand::Character, character);
            model_.type(character);
        } else if (choice < 8) {
            send(FocusCommand::KeyDown, choice == 6 ? VK_BACK : VK_DELETE);
            model_.erase(choice == 6 ? -1 : 1);
        } else if (choice == 8 && model_.size() > 0) {
            moveByKey();
        } else if (choice == 9) {
            must(ask(CdbSendUndo, window_.instance, UndoCommand::Undo));
            model_.undo();
        } else if (choice < 12 && model_.canPaste()) {
            // Format 0 leaves the choice to the field, and the model then expects fonts, colors
            // and hotwords to come along. CF_TEXT brings bare characters.
            const PASTEINFO request{.format = choice == 10 ? CF_TEXT : uint16_t{0}};
            send(FocusCommand::PasteText, toArg(&request));
            model_.paste(choice == 10);
        } else if (selects && choice >= 14) {
            changeSelection(choice);
        } else {
            const int anchor = pick(0, model_.size());
            // The caret stays within 6 characters of the anchor, so selections are short and often
            // empty.
            model_.select(anchor, std::clamp(anchor + pick(-6, 6), 0, model_.size()));
            must(set(Property::CaretAndAnchor,
                     MAKELONG(model_.bytesBefore(anchor), model_.bytesBefore(model_.now.caret))));
        }
    }

    void compare()
    {
        const TEXTSELSTATE& state = findInstance(window_.instance)->text;
        REQUIRE(state.anchor == model_.bytesBefore(model_.now.anchor));
        REQUIRE(state.caret == model_.bytesBefore(model_.now.caret));
        compareText();
        REQUIRE(damageIn(book_) == "");

        // Taken before the whole window is marked as damaged. What was drawn piece by piece has to
        // equal a complete drawing.
        const TestPicture shown = window_.pixels();
        must(ask(CdbDisplayState, window_.instance, DISPLAY_SET | DISPLAY_DAMAGE_ALL, 0));
        window_.uncover();
        // The second parentheses make this a plain bool, so a failure doesn't print both pictures.
        REQUIRE((shown.pixels == window_.pixels().pixels));
    }

    std::string log;

private:
    int pick(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
    void send(FocusCommand command, ARG first = 0, ARG keys = 0)
    {
        must(ask(CdbSendFocus, window_.instance, command, first, keys));
    }
    // Returns the result unchecked, since a refusal can be the right answer, as for a hotword over
    // a mixed selection.
    Result<ARG> set(Property property, Argument first = {}, Argument second = {})
    {
        return ask(CdbSetFocusProp, window_.instance, property, first.word, second.word);
    }

    void moveByKey()
    {
        const bool right = pick(0, 1), shift = pick(0, 1);
        send(FocusCommand::KeyDown, right ? VK_RIGHT : VK_LEFT, shift ? MK_SHIFT : 0);
        // Without shift an arrow key leaves a selection at its edge instead of moving one further:
        // from 2 to 5, right gives 5. With shift the caret moves and the anchor stays.
        const bool leaves = model_.from() < model_.to() && !shift;
        const int caret = leaves ? (right ? model_.to() : model_.from())
                                 : std::clamp(model_.now.caret + (right ? 1 : -1), 0, model_.size());
        model_.select(shift ? model_.now.anchor : caret, caret);
    }

    void changeSelection(int choice)
    {
        if (choice < 16) {
            const int pixels = pick(12, 15);
            const FDESC font = FieldBook::typewriter(pixels);
            // One of 0, 100 and 200, where 0 means that no color is passed and the characters keep
            // theirs.
            const COLORREF color = COLORREF(pick(0, 2) * 100);
            must(set(Property::SelectionFormat, &font, color ? &color : nullptr));
            model_.format(pixels, color ? std::optional(color) : std::nullopt);
        } else if (choice < 18) {
            // Both sides of the comparison run, so the model is switched along with the field, and
            // the field must refuse just where the model does.
            REQUIRE(bool(set(Property::SelectedHotword)) == model_.switchHotword());
        } else {
            send(choice == 18 ? FocusCommand::CopyText : FocusCommand::CutText);
            choice == 18 ? model_.copy() : model_.cut();
        }
    }

    void compareText()
    {
        CurrentText text = book_.current();
        Cells cells;
        std::map<FontId, uint32_t> uses;
        std::set<uint16_t> hotwords;
        for (int run = 0; run < text.runCount(); run++) {
            const RunFormat format = text.runFormat(run);
            uses[format.font]++;
            hotwords.insert(format.hotword);
            for (const char character : textOf(text, {text.runStart(run), text.runEnd(run)}))
                if (character != '\n')
                    cells.push_back(
                        {character, text.getFontDesc(format.font).size / -15, format.color, format.hotword});
        }
        REQUIRE(described(cells) == described(model_.now.cells));

        uses.erase(defaultFont);
        for (const auto& [font, count] : uses) {
            // Counting up and down again leaves the font as it was and gives its count: one for
            // each run, and one more if it is the field's own font.
            BookFontIncRef(font);
            REQUIRE(BookFontDecRef(font) == count + (font == text.field().font));
        }
        // The field's own font was in the table from the beginning, so it must not be added to
        // fontsBefore_ again.
        uses.erase(text.field().font);
        REQUIRE(BookFontTableCount(storeContext.book) == fontsBefore_ + uses.size());

        hotwords.erase(0);
        const bool isField = classOf(&text.field()) == ObjectClass::Field;
        // The holder of a field has an entry for the field itself besides the hotwords; that of a
        // record field has hotwords alone.
        REQUIRE(IdTableCount(text.holder()) == hotwords.size() + isField);
        REQUIRE(text.field().hotwordCount == (isField ? hotwords.size() : 0));
        REQUIRE(must(countObjectsOfClass(text.holder(), isField ? ObjectClass::Hotword : ObjectClass::RecordHotword))
                == hotwords.size());
    }

    std::mt19937 random_;
    FieldBook book_;
    PageWindow window_;
    Model model_;
    size_t fontsBefore_ = 0;
};

Status paste(const FieldBook& book, uint16_t format = 0)
{
    const PASTEINFO request{.format = format};
    return ask(CdbSendFocus, book.instance, FocusCommand::PasteText, toArg(&request), 0).status();
}

}

TEST_CASE("any typing, formatting, cutting, pasting and undoing leaves what it leaves of a list of characters")
{
    // Six seeds a day, and none shared with the next: day 10 has 60 to 65. Of any six, two run
    // with a record field.
    for (unsigned seed = daySeed() * 6; seed < (daySeed() + 1) * 6; seed++) {
        CAPTURE(seed);
        Session session(seed, seed % 3 ? ObjectClass::Field : ObjectClass::RecordField);
        for (int i = 0; i < stepsOr(400); i++) {
            session.step();
            // The last 40 characters of the log are enough to see what led up to the failure; min
            // covers a log that is still shorter.
            INFO("step ", i, ", after",
                 session.log.substr(session.log.size() - std::min<size_t>(session.log.size(), 40)));
            session.compare();
        }
    }
}

TEST_CASE("keys move the caret by characters, words, lines and pages")
{
    constexpr ARG shift = MK_SHIFT, control = MK_CONTROL;
    // Lines begin at 0, 8, 15, 18 and 28; two of them show.
    const struct {
        int start, key;
        ARG modifiers;
        // Anchor and caret in bytes. Going left from 15 gives 13, across both bytes of the
        // paragraph's end. Down from 12, column 4, gives 16, because the line "x" ends there. A
        // page is two lines: from 1 to 16.
        std::pair<int, int> selection;
    } cases[] = {
        // clang-format off
        {15, VK_LEFT, 0, {13, 13}},      {13, VK_RIGHT, shift, {13, 15}},  {6, VK_LEFT, control, {4, 4}},
        {4, VK_LEFT, control, {0, 0}},   {9, VK_RIGHT, control, {15, 15}}, {29, VK_RIGHT, control, {31, 31}},
        {2, VK_DOWN, 0, {10, 10}},       {12, VK_DOWN, 0, {16, 16}},       {20, VK_UP, shift, {20, 16}},
        {2, VK_UP, 0, {2, 2}},           {10, VK_HOME, 0, {8, 8}},         {10, VK_END, 0, {13, 13}},
        {10, VK_END, control, {33, 33}}, {20, VK_HOME, control | shift, {20, 0}},
        {1, VK_NEXT, 0, {16, 16}},       {10, VK_PRIOR, 0, {0, 0}},        {3, VK_ESCAPE, 0, {3, 3}},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.start);
        CAPTURE(c.key);
        const FieldBook book("one two three\r\nx\r\nfour-five\nsix  ", 2);
        book.select(c.start, c.start);
        book.input(FocusCommand::KeyDown, c.key, c.modifiers);
        CHECK(book.selection() == c.selection);
        CHECK(findInstance(book.instance)->text.caretSize.cy > 0);
    }
}

TEST_CASE("a character that a line refuses leaves the selection as it was")
{
    const FieldBook book("0123456789");
    book.set(*book.field, Property::FieldType, 1903);
    book.select(10, 10);
    book.type("x");
    book.select(2, 4);
    book.type("abc");
    // The a replaces the two selected characters and b fills the line up to ten again, so c is
    // refused, as x was at the end.
    CHECK(book.text() == "01ab456789");

    book.set(*book.field, Property::FieldType, 1904);
    book.select(0, 2);
    book.type("\r");
    CHECK(book.text() == "01ab456789");
    book.select(10, 10);
    book.input(FocusCommand::Character, ' ', MK_SHIFT | MK_CONTROL);
    CHECK(book.text() == "01ab456789\xA0");
}

TEST_CASE("a paste that fails or finds nothing keeps the selected text")
{
    const FieldBook book("one two three");
    book.format(0, 3, FieldBook::typewriter(20));
    book.set(*book.field, Property::MakeHotword, MAKELONG(4, 3));
    book.select(0, 7);
    book.input(FocusCommand::CopyText, 0);
    std::string stream = onClipboard(storeFormats.text);
    // The first four bytes hold the length of the stream. Cutting to it drops what the clipboard's
    // memory has behind.
    stream.resize(loadNumber<uint32_t>(stream.data()));  // its code page stands behind it, and may be missing

    CHECK(paste(book, CF_PALETTE) == Status::Ok);
    putOnClipboard(CF_TEXT, std::string(longestText, 'x'));
    book.select(2, 9);
    CHECK(paste(book) == Status::TextTooLong);
    for (size_t length = 1; length < stream.size(); length++) {
        CAPTURE(length);
        std::string cut = stream.substr(0, length);
        // The shortened length is written in as well, so the stream agrees with itself and the
        // error has to come from content that breaks off.
        if (length >= 4)
            storeNumber<uint32_t>(cut.data(), uint32_t(length));
        putOnClipboard(storeFormats.text, cut);
        CHECK(paste(book) == Status::EndOfStream);
        REQUIRE(book.text() == "one two three");
        CHECK(book.selection() == std::pair(2, 9));
    }
    CHECK(fieldOf(book.record()).hotwordCount == 1);

    for (size_t place = 0; place < stream.size(); place++) {
        CAPTURE(place);
        std::string changed = stream;
        // Flips one bit in each byte in turn, a different one each time: bit 0 in byte 0, bit 1 in
        // byte 9. The paste may succeed or fail, but the book must stay sound.
        changed[place] ^= char(1 << place % 8);
        putOnClipboard(storeFormats.text, changed);
        book.select(0, 7);
        (void)paste(book);
        REQUIRE(damageIn(book) == "");
    }
}

TEST_CASE("what a book copies that isn't trusted has no scripts for others")
{
    const FieldBook book("one two");
    book.set(*book.field, Property::MakeHotword, MAKELONG(4, 3));
    {
        // The plus turns the lambda into a function pointer, which can take the place of the old
        // one. The old one is back at the closing brace, before the checks.
        const Replaced secureMode(
            bookTrust.allowsLibraries, +[] { return false; });
        book.select(0, 7);
        book.input(FocusCommand::CopyText, 0);
    }
    CHECK_FALSE(IsClipboardFormatAvailable(storeFormats.text));
    CHECK(IsClipboardFormatAvailable(storeFormats.richText));
}

TEST_CASE("a field takes 255 hotwords, also by paste")
{
    const FieldBook book(std::string(300, 'a'));
    for (int i = 0; i < mostHotwords; i++)
        book.set(*book.field, Property::MakeHotword, MAKELONG(i, 1));
    CHECK(setProperty(book.instance, *book.field, Property::MakeHotword, MAKELONG(299, 1)).status()
          == Status::TooManyHotwords);
    book.select(0, 2);
    book.input(FocusCommand::CopyText, 0);
    // The selection holds the last hotword and five plain characters, and the clipboard has two
    // hotwords. Replacing would give 254 + 2, one too many, so nothing may be changed.
    book.select(254, 260);
    CHECK(paste(book) == Status::TooManyHotwords);
    CHECK(book.text().size() == 300);
    CHECK(fieldOf(book.record()).hotwordCount == mostHotwords);
}

TEST_CASE("a full text takes a replacement of the same length, in its format")
{
    const FieldBook book(std::string(longestText, 'a'));
    book.format(5, 6, FieldBook::typewriter(20));
    // Two characters for one would pass the limit. One for one has to be accepted although the
    // text is full, and takes the size of what it replaces: 20 * -15 is -300.
    CHECK(setProperty(book.instance, *book.field, Property::TextRange, MAKELONG(5, 1), "xy").status()
          == Status::TextTooLong);
    book.set(*book.field, Property::TextRange, MAKELONG(5, 1), "x");
    RangeFormat format{RangeFormat::Size};
    book.get(*book.field, Property::RangeFontSize, MAKELONG(5, 1), &format);
    CHECK(format.font.size == -300);
    CHECK(book.text().substr(4, 3) == "axa");

    // The old text must not count towards the limit when the whole is replaced.
    book.set(*book.field, Property::Text, std::string(longestText, 'b').c_str());
    CHECK(book.text() == std::string(longestText, 'b'));
}

TEST_CASE("a hotword takes its name, style and user properties from pieces of rich text")
{
    const FieldBook book("word");
    const auto id = uint32_t(book.set(*book.field, Property::MakeHotword, MAKELONG(0, 4)));
    const Reference reference = book.object(ObjectClass::Hotword, id);
    const OP hotword = findObjectOfLayer(book.enter().page, id);
    std::string unfinished;
    // The value "sh" ends with its piece, and "ort" isn't added to it. The value of both ends in
    // an escaped semicolon and is carried on in unfinished, so it becomes "a;b=c". Spaces around a
    // name and its case don't matter.
    for (const char* const piece : {"  NAME = first ; hotwordStyle=lundl; cut=sh", "ort; both=a\\;", "b\\=c"})
        CHECK(wwApplyHotwordProps(hotword, piece, unfinished) == Status::Ok);

    const auto value = [&](const char* name) {
        const auto stream = UserPropGetText(hotword, scriptedOf(hotword).userProperties, name);
        // The text begins behind the first four bytes; a stream no longer than that has none.
        return stream.size() > 4 ? std::string(reinterpret_cast<const char*>(&stream[4])) : "";
    };
    CHECK(book.nameOf(*reference) == "first");
    CHECK(book.get(*reference, Property::HotwordStyle) == 4);
    CHECK(value("cut") == "sh");
    CHECK(value("both") == "a;b=c");
}

TEST_CASE("a picture from the clipboard becomes an inline graphic, and goes back there as it came")
{
    const BITMAPINFOHEADER header{.biWidth = 1, .biHeight = 1, .biBitCount = 24, .biSizeImage = 4};
    // A pixel has three bytes, and the row is filled up to four. The zero is added as a character
    // because a string literal "\0" would add nothing.
    const std::string dib = std::string(reinterpret_cast<const char*>(&header), sizeof header) + "\x10\x20\x30" + '\0';
    const FieldBook book("abc");
    book.select(1, 2);
    putOnClipboard(CF_DIB, dib.substr(0, 30));
    CHECK(paste(book) != Status::Ok);
    CHECK(book.text() == "abc");

    for (const uint16_t format : {CF_DIB, CF_BITMAP, CF_METAFILEPICT}) {
        CAPTURE(format);
        // The metafile is that of the copy before.
        if (format != CF_METAFILEPICT)
            putOnClipboard(CF_DIB, dib);
        // In the first round this selects the b, and later the picture of the round before.
        book.select(1, 2);
        REQUIRE(paste(book, format) == Status::Ok);
        CHECK(book.text() == "a\1c");
        book.select(1, 2);
        book.input(FocusCommand::CopyText, 0);
        // Compares just the three bytes of the pixel, since the memory may have more behind them.
        CHECK(onClipboard(CF_DIB).substr(sizeof header, 3) == "\x10\x20\x30");
        CHECK(IsClipboardFormatAvailable(storeFormats.hasChromaKey));
    }

    const RESREF letter{plainCharacter, 'x'};
    // The same property that holds a picture can turn it back into a letter, and one undo restores
    // the picture.
    must(ask(CdbSetFocusProp, book.instance, Property::Graphic, toArg(&letter), selectedCharacter));
    CHECK(book.text() == "axc");
    must(ask(CdbSendUndo, book.instance, UndoCommand::Undo));
    CHECK(book.text() == "a\1c");
    CHECK(damageIn(book) == "");
}

TEST_CASE("a picture in copied rich text arrives as a bitmap where its book is out of reach")
{
    std::string richText;
    {
        const BITMAPINFOHEADER header{.biWidth = 1, .biHeight = 1, .biBitCount = 24, .biSizeImage = 4};
        putOnClipboard(CF_DIB,
                       std::string(reinterpret_cast<const char*>(&header), sizeof header) + "\x10\x20\x30" + '\0');
        const FieldBook source("ab");
        source.select(1, 1);
        REQUIRE(paste(source) == Status::Ok);
        source.select(0, 3);
        source.input(FocusCommand::CopyText, 0);
        // Kept in a string, because the source book closes at the end of this block and its
        // picture can't be fetched from there afterwards.
        richText = onClipboard(storeFormats.richText);
    }
    const FieldBook book("[x]");
    const PageWindow window(book, {150, 80}, ImageModel::TwoImages);
    putOnClipboard(storeFormats.richText, richText);
    book.select(1, 2);
    REQUIRE(paste(book) == Status::Ok);
    CHECK(book.text() == "[a\1b]");
    window.sync();
    // The bytes 10, 20 and 30 are blue, green and red, so the pixel reads 0x302010. The mask drops
    // the highest byte.
    CHECK(std::ranges::count_if(window.pixels().pixels, [](uint32_t pixel) { return (pixel & 0xFFFFFF) == 0x302010; })
          == 1);
    CHECK(damageIn(book) == "");
}
