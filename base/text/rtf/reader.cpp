// Reads rich text, a unit at a time.
//
// Groups that hold a table, a picture or the information never show. Of every other group the caller hears
// both ends or neither, so that he can keep a stack of formats.

#include "base/text/rtf.h"

#include "base/text/inner/rtfscanner.h"
#include "base/text/inner/rtfwords.h"

#include <sstream>
#include <utility>

namespace base {

namespace rtf {
namespace {

// What goes beyond these lengths is still taken from the input, but dropped.
constexpr size_t longestFontName = 31, longestInformation = 63, longestNumbers = 31, longestBookName = 1024;
// The size after a reset, 12 points.
constexpr int plainHalfPoints = 24;

// False for a word that the table doesn't have.
template<class Format, size_t count>
bool apply(const FormatWord<Format> (&table)[count], const Token& token, Format& to)
{
    const FormatWord<Format>* const word = findWord(table, token.word);
    if (!word)
        return false;
    to.given |= word->bit;
    // A choice stands for its own value and only a parameter of 0 turns it off. Switches and flags
    // become 0 or 1, and other words store their parameter as it is.
    if (word->form == Form::Choice)
        to.*word->member = token.parameter ? word->value : 0;
    else
        to.*word->member =
            word->form == Form::Switch || word->form == Form::Flag ? token.parameter != 0 : token.parameter;
    return true;
}

// Made anew for each unit. All that must last from one call to the next, such as the place in the
// input and the current formats, lives in the context and its scanner.
class Reader {
public:
    explicit Reader(RTFCTX& context) : context_(context), scanner_(*context.scanner) {}

    RtfUnit next(RtfUnit last)
    {
        context_.groupsOpened = 0;
        context_.resets = context_.breaks = 0;
        context_.text.clear();
        context_.isSymbol = false;
        // Only the marks are cleared. The values stay, so each format goes on from the unit
        // before, and `given` tells what this one has changed.
        context_.character.given = context_.paragraph.given = context_.section.given = context_.document.given = 0;

        // Fonts and colours are handed out from inside their table, so the next call must go on
        // there. Once the table has been left, nothing is found and the ordinary steps take over.
        std::optional<RtfUnit> unit = last == RtfUnit::Font ? readFont() : last == RtfUnit::Color ? readColor() : none;
        while (!unit)
            unit = step();
        return *unit;
    }

private:
    using Found = std::optional<RtfUnit>;
    static constexpr Found none = std::nullopt;

    Found step()
    {
        const Token& token = scanner_.peek();
        if (token.kind == Token::End) {
            // A well-formed document ends in closeGroup, at its last brace. Input that runs out at
            // a greater depth than 0 was cut off.
            context_.cutShort |= scanner_.depth() > 0;
            return RtfUnit::End;
        }
        if (token.kind == Token::Open)
            return openGroup();
        if (token.kind == Token::Close)
            return closeGroup();
        // Symbols and breaks are words too, but belong to the text.
        if (token.kind == Token::Word && !findWord(symbols, token.word) && !findWord(breakWords, token.word))
            return readFormat();
        return readText();
    }

    Found openGroup()
    {
        scanner_.take();
        const Token& first = scanner_.peek();
        const Word<Destination>* const known = findWord(destinations, first.word);
        // An unknown destination is skipped with all it holds if it is starred; otherwise its word
        // is passed over and its content read as ordinary text.
        switch (known ? known->value : first.starred ? Destination::Skipped : Destination::Entered) {
        case Destination::Document:
            readRun([&](const Token& token) { return apply(headerWords, token, context_.header); });
            [[fallthrough]];
        case Destination::Entered:
            return enterGroup();
        case Destination::Fonts:
            // The table's own word is still ahead; readFont takes it as something that is no font.
            return readFont();
        case Destination::Colors:
            scanner_.take();
            return readColor();
        case Destination::Information:
            return readInformation();
        case Destination::Picture:
            return readPicture();
        case Destination::Unreadable:
            scanner_.stop();
            return RtfUnit::Stopped;
        case Destination::Better:
            // Cleared so that a later Spare group can tell whether this one brought a picture.
            // Without it, the marks of an earlier picture would count.
            context_.picture.given = 0;
            return enterGroup();
        case Destination::Spare:
            // The spare version is only skipped when the last picture read was a PNG or JPEG file;
            // otherwise both are entered.
            if (!(context_.picture.given & RtfPicture::File))
                return enterGroup();
            break;
        case Destination::Value:
            // Only a value that begins with a group is entered; a plain one is skipped.
            scanner_.take();
            if (scanner_.peek().kind == Token::Open)
                return enterGroup();
            break;
        case Destination::Skipped:
            break;
        }
        scanner_.leaveGroup(scanner_.depth());
        return none;
    }

    Found enterGroup()
    {
        // The outermost group isn't counted, because its end comes as End and not as a GroupEnd.
        context_.groupsOpened += scanner_.depth() > 1;
        return none;
    }

    Found closeGroup()
    {
        scanner_.take();
        // The brace that closes the document ends the reading, whatever follows it.
        if (scanner_.depth() == 0) {
            scanner_.stop();
            return RtfUnit::End;
        }
        // The group was opened since the last unit and has brought nothing, so its opening is
        // taken back and the caller hears of neither end. Otherwise he knows of the group, and
        // gets an empty text with GroupEnd.
        if (context_.groupsOpened > 0) {
            context_.groupsOpened--;
            return none;
        }
        context_.breaks = RTFCTX::GroupEnd;
        return RtfUnit::Text;
    }

    // Takes words for as long as the function knows them. False: not even one.
    bool readRun(auto applyWord)
    {
        bool any = false;
        for (; scanner_.peek().kind == Token::Word && applyWord(scanner_.peek()); any = true)
            scanner_.take();
        return any;
    }

    // A unit is one run of words of the same kind, and the first word of another kind begins the
    // next: bold, italic, centred gives a Character with two bits and then a Paragraph.
    Found readFormat()
    {
        if (readRun([&](const Token& token) { return apply(documentWords, token, context_.document); }))
            return RtfUnit::Document;
        if (readRun([&](const Token& token) {
                return resets(token, RTFCTX::ResetSection) || apply(sectionWords, token, context_.section);
            }))
            return RtfUnit::Section;
        if (readRun([&](const Token& token) { return applyCharacterWord(token); }))
            return RtfUnit::Character;
        if (readParagraph())
            return RtfUnit::Paragraph;
        // Other programs put the default font behind words of their own.
        (void)apply(headerWords, scanner_.take(), context_.header);
        return none;
    }

    bool resets(const Token& token, uint32_t what)
    {
        // The caller learns of a reset from the context's resets, as `given` can't show that all
        // else went back to its default.
        const bool isMeant = token.word == nameOf(resetWords, what);
        context_.resets |= isMeant ? what : 0;
        return isMeant;
    }

    bool applyCharacterWord(const Token& token)
    {
        RtfCharacter& format = context_.character;
        if (resets(token, RTFCTX::ResetCharacter)) {
            // Also wipes what earlier words of this unit have set. The size is marked as given
            // because its default isn't the 0 of the struct.
            format = {.given = RtfCharacter::Size, .halfPoints = plainHalfPoints};
            return true;
        }
        if (const auto* const word = findWord(characterWords, token.word);
            word && word->bit & (RtfCharacter::Up | RtfCharacter::Down | RtfCharacter::Script))
            format.up = format.down = format.script = 0;
        return apply(characterWords, token, format);
    }

    bool readParagraph()
    {
        RtfParagraph& format = context_.paragraph;
        // Kept from the margin, but counted from the left indent by the words. With 720 left and
        // 360 first this gives -360; a new left indent of 1440 then makes the first 1080. If no
        // word belongs to a paragraph, the sum below restores the old value.
        format.firstIndent -= format.leftIndent;  // as the words count it
        int tabKind = RtfTab::Left;
        const bool any = readRun([&](const Token& token) {
            if (resets(token, RTFCTX::ResetParagraph)) {
                // The tabs go as well; without a reset, new ones are added to those already there.
                format = {.given = RtfParagraph::Alignment};
            } else if (const Word<int>* const kind = findWord(tabKinds, token.word)) {
                tabKind = kind->value;
            } else if (token.is("tx")) {
                format.given |= RtfParagraph::Tabs;
                // Tabs beyond the limit are dropped, but their words still count as known, so that
                // the run goes on.
                if (format.tabs.size() < RtfParagraph::mostTabs)
                    format.tabs.push_back({tabKind, token.parameter});
                // A kind holds for the next tab only.
                tabKind = RtfTab::Left;
            } else {
                return apply(paragraphWords, token, format) || apply(borderWords, token, format);
            }
            return true;
        });
        // Added in 64 bits, as the sum of two large parameters could overflow an int. It must come
        // before the left indent is clamped: -200 left and 500 first make 300, not 500.
        format.firstIndent = int(std::clamp<int64_t>(int64_t{format.firstIndent} + format.leftIndent, 0, INT16_MAX));
        format.leftIndent = std::max(format.leftIndent, 0);
        format.rightIndent = std::max(format.rightIndent, 0);
        return any;
    }

    Found readText()
    {
        // A break is the last thing in its unit. A text that reaches the limit simply goes on in
        // the next one.
        while (context_.text.size() < RTFCTX::longestText && !context_.breaks) {
            const Token& token = scanner_.peek();
            const Word<char>* const symbol = findWord(symbols, token.word);
            if (symbol || token.kind == Token::Character) {
                // A unit is wholly in the Symbol font or wholly outside it, since isSymbol speaks
                // for all its text.
                if (!context_.text.empty() && token.isSymbol != context_.isSymbol)
                    break;
                context_.isSymbol = token.isSymbol;
                // A symbol whose character is 0 is taken without adding anything.
                if (const char character = symbol ? symbol->value : token.character)
                    context_.text += character;
            } else if (const Word<uint32_t>* const word = findWord(breakWords, token.word)) {
                // An inner group's end is reported along with the text before it. The brace of the
                // outermost group is left for closeGroup, which ends the document.
                context_.breaks = word->value;
            } else if (token.kind == Token::Close && scanner_.depth() > 1) {
                context_.breaks = RTFCTX::GroupEnd;
            } else {
                break;
            }
            scanner_.take();
        }
        return context_.text.empty() && !context_.breaks ? none : RtfUnit::Text;
    }

    // Up to a brace or a word, or up to and with a ";".
    std::string readPlainText(size_t longest)
    {
        std::string text;
        while (scanner_.peek().kind == Token::Character) {
            const Token token = scanner_.take();
            // An escaped ";" belongs to the text.
            if (token.character == ';' && !token.escaped)
                break;
            if (uint8_t(token.character) >= ' ' && text.size() < longest)
                text += token.isSymbol ? '?' : token.character;
        }
        return text;
    }

    void skipGroup()
    {
        // The depth is read after the brace is taken, so it is that of the group to be skipped and
        // not of the one around it.
        scanner_.take();
        scanner_.leaveGroup(scanner_.depth());
    }

    // Inside the table, whose entries may do without braces. None: it has been left.
    Found readFont()
    {
        while (!scanner_.peek().endsGroup()) {
            // The second comparison is there to take the brace, once the first has seen it.
            const bool inBraces = scanner_.peek().kind == Token::Open && scanner_.take().kind == Token::Open;
            const size_t depth = scanner_.depth();
            const bool isFont = scanner_.peek().is("f");
            if (isFont)
                readFontEntry();
            // Leaves whatever the entry still holds before the font is handed out, so the next
            // call starts at the next entry. Outside braces, a token that is no font must be
            // taken, or the loop would never move on.
            if (inBraces)
                scanner_.leaveGroup(depth);
            else if (!isFont)
                scanner_.take();
            if (isFont)
                return RtfUnit::Font;
        }
        scanner_.leaveGroup(scanner_.depth());
        return none;
    }

    void readFontEntry()
    {
        RtfFont& font = context_.font;
        font.number = scanner_.take().parameter;
        // Only looked at here; the loop below takes it together with the other words.
        const Word<uint8_t>* const family = findWord(families, scanner_.peek().word);
        font.family = family ? family->value : 0;
        // Groups, words and spaces may stand before the name, which begins at the first other
        // character. For \f0\fswiss Arial; that is the A.
        for (const Token* token = &scanner_.peek(); !token->endsGroup(); token = &scanner_.peek()) {
            if (token->kind == Token::Open)
                skipGroup();
            else if (token->kind == Token::Word || token->character == ' ')
                scanner_.take();
            else
                break;
        }
        font.name = readPlainText(longestFontName);
    }

    // Inside the table. None: it has been left.
    Found readColor()
    {
        // An entry that is just a ";" therefore has nothing given, which is the automatic colour.
        // One that the table ends without a ";" isn't handed out.
        context_.color = {};
        while (!scanner_.peek().endsGroup()) {
            if (scanner_.peek().kind == Token::Open)
                skipGroup();
            else if (const Token token = scanner_.take(); token.character == ';')
                return RtfUnit::Color;
            else
                (void)apply(colorWords, token, context_.color);
        }
        scanner_.leaveGroup(scanner_.depth());
        return none;
    }

    // Hands each group inside the present one to the function, and leaves both.
    void readGroups(auto readGroup, auto takeOther)
    {
        const size_t depth = scanner_.depth();
        while (!scanner_.peek().endsGroup()) {
            if (const Token token = scanner_.take(); token.kind != Token::Open) {
                takeOther(token);
                continue;
            }
            if (scanner_.peek().kind == Token::Word)
                readGroup(scanner_.take());
            // Leaves the inner group wherever its reader stopped, or at once if it doesn't begin
            // with a word.
            scanner_.leaveGroup(depth + 1);
        }
        scanner_.leaveGroup(depth);
    }

    Found readPicture()
    {
        RtfPicture& picture = context_.picture = {};
        // The first digit of a byte waits here for the second; -1 means none does. The digits 4
        // and a make 4 * 16 + 10 = 74, and a last digit without a partner is dropped.
        int upperHalf = -1;
        bool dataEnded = false;
        readGroups(
            [&](const Token& first) {
                if (first.is("brisres"))
                    readResource(picture.resource);
            },
            [&](const Token& token) {
                const int digit = hexDigit(token.character);
                if (token.kind == Token::Word)
                    (void)apply(pictureWords, token, picture);
                else if (digit < 0 || dataEnded)
                    dataEnded |= token.character != ' ';
                else if (upperHalf < 0)
                    upperHalf = digit;
                else
                    picture.data += char(std::exchange(upperHalf, -1) * 16 + digit);
            });
        // The digits found beside binary data wouldn't be the picture.
        if (picture.given & RtfPicture::Binary)
            picture.data.clear();
        return RtfUnit::Picture;
    }

    void readResource(RtfResource& resource)
    {
        while (scanner_.peek().kind == Token::Word) {
            const Token token = scanner_.take();
            if (token.is("resbookname")) {
                resource.given |= RtfResource::BookName;
                resource.bookName = readPlainText(longestBookName);
            } else if (token.is("resbookid")) {
                resource.given |= RtfResource::BookId;
                std::istringstream(readPlainText(longestNumbers)) >> resource.bookId;
            } else if (token.is("resmagic")) {
                resource.given |= RtfResource::Magic;
                std::istringstream numbers(readPlainText(longestNumbers));
                // Where there are fewer numbers than places, the rest stay 0.
                for (int32_t& number : resource.magic)
                    numbers >> number;
            } else if (!apply(resourceWords, token, resource)) {
                // The first unknown word ends the resource; readGroups then skips what remains of
                // its group.
                return;
            }
        }
    }

    Found readInformation()
    {
        RtfInformation& information = context_.information = {};
        // The reading function only runs if the word was found, so a table that lacks it takes
        // nothing from the input and the next can be tried.
        const auto take = [&](const auto* word, auto read) {
            if (word) {
                information.given |= word->bit;
                information.*word->member = read();
            }
        };
        readGroups(
            [&](const Token& first) {
                take(findWord(informationTexts, first.word), [&] { return readPlainText(longestInformation); });
                take(findWord(informationNumbers, first.word), [&] { return first.parameter; });
                take(findWord(informationTimes, first.word), [&] { return readTime(); });
            },
            [](const Token&) {});
        return RtfUnit::Information;
    }

    std::time_t readTime()
    {
        std::tm local{};
        // Leaves it to mktime to find out whether summer time applied, as the words are taken for
        // local time.
        local.tm_isdst = -1;
        readRun([&](const Token& token) {
            const DateWord* const word = findWord(dateWords, token.word);
            if (word)
                local.*word->member = token.parameter - word->origin;
            return word != nullptr;
        });
        return std::mktime(&local);
    }

    RTFCTX& context_;
    // Owned by the context, which must outlive the reader.
    Scanner& scanner_;
};

}

}

RtfUnit rtfReadText(RtfUnit last, RTFCTX* context)
{
    // A Header starts the input afresh, as does a context that has no scanner yet. The formats in
    // the context aren't touched, so they keep the values they have.
    if (last == RtfUnit::Header || !context->scanner) {
        context->scanner = std::make_shared<rtf::Scanner>(context->getChar);
        context->cutShort = false;
    }
    return rtf::Reader(*context).next(last);
}

}
