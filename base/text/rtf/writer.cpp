// Writes rich text, a unit at a time. No line is longer than 256 characters, and none ends inside a control word.

#include "base/text/rtf.h"

#include "base/text/inner/rtfwords.h"
#include "platform/codepage.h"
#include "platform/symbolfont.h"
#include "platform/text.h"

#include <cctype>
#include <utility>

namespace base {

namespace rtf {

// Each call of rtfWriteText() hands one unit to writeUnit(), which writes the matching part of the
// context through an Output. That object gathers pieces in a buffer, breaks lines between them and
// holds a table's group open across its entries. Most formats are written from tables whose
// entries join a control word to a member and to the bit that tells whether it was given. The
// header unit must come first, for it creates the Output, and the end unit last, for it closes the
// outer group, flushes the rest to putString and lets the Output go.
class Output {
public:
    explicit Output(std::function<void(std::string_view)> putString) : putString_(std::move(putString)) {}

    // In one line.
    void put(std::string_view piece)
    {
        // The break goes before a piece and not into it, so a control word or an escape must be
        // passed whole. At column 250 a piece of 6 still fits, and one of 7 starts a new line.
        if (column_ + piece.size() > longestLine)
            endLine();
        buffer_ += piece;
        column_ += piece.size();
        // column_ stays as it is, because the line goes on in the next buffer.
        if (buffer_.size() >= bufferSize)
            flush();
    }
    void endLine()
    {
        buffer_ += "\r\n";
        column_ = 0;
    }
    // The buffer is emptied before putString_ runs, and the view it gets is good only during that
    // call.
    void flush() { putString_(std::exchange(buffer_, {})); }

    // The blank ends the word, so that letters or digits behind it aren't read as part of it.
    // Readers swallow it.
    void word(std::string_view name) { put('\\' + std::string(name) + ' '); }
    void word(std::string_view name, int parameter) { word(std::string(name) + std::to_string(parameter)); }

    // Lines end behind a blank where there is one.
    void letters(std::string_view text)
    {
        while (text.size() > longestLine) {
            // With the last blank at 249, 250 characters go out, the blank among them. Without a
            // blank rfind() gives npos, and the minimum makes it 256.
            const size_t length = std::min(text.rfind(' ', longestLine - 1), longestLine - 1) + 1;
            put(text.substr(0, length));
            endLine();
            text.remove_prefix(length);
        }
        put(text);
    }

    // A table stays open for as long as its entries follow each other.
    void enter(RtfUnit unit)
    {
        if (unit == unit_)
            return;
        // Font, Font, Style opens \fonttbl once and closes it before \stylesheet. This relies on a
        // call for every unit before anything of it is written.
        if (!nameOf(tables, std::exchange(unit_, unit)).empty())
            put("}");
        if (const std::string_view table = nameOf(tables, unit); !table.empty()) {
            put("{");
            word(table);
        }
    }

private:
    static constexpr size_t longestLine = 256, bufferSize = 1024;
    static constexpr Word<RtfUnit> tables[] = {
        {"fonttbl", RtfUnit::Font}, {"stylesheet", RtfUnit::Style}, {"colortbl", RtfUnit::Color}};

    std::function<void(std::string_view)> putString_;
    std::string buffer_;
    size_t column_ = 0;
    // Header has no table, so the first enter() closes nothing.
    RtfUnit unit_ = RtfUnit::Header;
};

namespace {

constexpr size_t pictureBytesInLine = 32;
constexpr int symbolCharset = 2;  // its characters are no letters of the code page
// The mask for formats that are written whole, without asking which members were given.
constexpr uint32_t everything = ~0u;

template<class Format, size_t count>
void writeWords(Output& out, const FormatWord<Format> (&table)[count], const Format& format, uint32_t wanted)
{
    for (const FormatWord<Format>& word : table) {
        const int value = format.*word.member;
        // Several Choice entries may share a bit, one for each value; those with another value are
        // passed over.
        if (!(wanted & word.bit) || word.form == Form::OnlyRead || (word.form == Form::Choice && value != word.value))
            continue;
        // A Switch is written bare when on and with 0 when off. A Number is written whatever it
        // is, and the remaining forms only when they aren't 0.
        if (word.form == Form::Number || (word.form == Form::Switch && !value))
            out.word(word.name, value);
        else if (word.form == Form::Choice || value)
            out.word(word.name);
        // The choice is made, so later entries with this bit are skipped.
        if (word.form == Form::Choice)
            wanted &= ~word.bit;
    }
}

template<size_t count> void writeFlags(Output& out, const Word<uint32_t> (&table)[count], uint32_t flags)
{
    for (const Word<uint32_t>& word : table)
        if (flags & word.value)
            out.word(word.name);
}

std::string inHex(uint8_t byte)
{
    constexpr char digits[] = "0123456789abcdef";
    return {digits[byte >> 4], digits[byte & 15]};
}

// Marks that scripts set, which are no part of rich text. And quotes, dashes and the like: other programs take them for
// control characters when they come as they are.
bool looksLikeControl(uint8_t byte)
{
    // "\r" passes, because the caller decides about it by the list of characters to escape. A lead
    // byte passes since it begins a double-byte letter.
    return (byte < ' ' && byte != '\r') || (byte >= 0x80 && byte < 0xA0 && !platform::IsDBCSLeadByte(byte));
}

// A ";" would end a name.
void writeEscaped(Output& out, std::string_view text, std::string_view escaped = "{}\\\t\n;")
{
    // Where the text begins that hasn't been written yet.
    size_t written = 0;
    for (size_t at = 0; at < text.size(); at++) {
        const bool isControl = looksLikeControl(uint8_t(text[at]));
        if (!isControl && escaped.find(text[at]) == escaped.npos)
            continue;
        out.letters(text.substr(written, at - written));
        written = at + 1;
        // A named symbol goes first. "\;" is no escape for a semicolon, so "a;b" becomes a\'3bb,
        // while a brace just gets a backslash.
        if (const std::string_view symbol = nameOf(symbols, text[at]); !symbol.empty())
            out.word(symbol);
        else if (isControl || text[at] == ';')
            out.put("\\'" + inHex(uint8_t(text[at])));
        else
            out.put(std::string{'\\', text[at]});
    }
    out.letters(text.substr(written));
}

// Other programs have such a font seldom, but the letters in some font nearly always. Behind each stands its character.
void writeSymbols(Output& out, std::string_view text, std::string_view escaped)
{
    // Tells the scanner to take the substitute characters instead of the letters; other readers
    // ignore the word and use the letters.
    out.word(symbolWord);
    for (const char& character : text) {
        const uint8_t byte = uint8_t(character);
        // symbolLetters begins at the blank, so lower bytes have no entry and are written like
        // ordinary text.
        if (byte < ' ') {
            writeEscaped(out, {&character, 1}, escaped);
            continue;
        }
        out.word("u", platform::symbolLetters[byte - ' ']);
        out.put(byte < 0x80 && std::isalnum(byte) ? std::string(1, character) : "\\'" + inHex(byte));
    }
    out.word(symbolWord, 0);
}

void writeParagraph(Output& out, RtfParagraph format)
{
    // Rich text counts the first indent from the left one: 0 with a left indent of 360 is written
    // as -360. The format is a copy, so the context keeps its own value.
    format.firstIndent -= format.leftIndent;
    writeWords(out, paragraphWords, format, format.given);
    // Tabs that weren't given are dropped here, and surplus ones beyond mostTabs cut off.
    format.tabs.resize(format.given & RtfParagraph::Tabs ? std::min(format.tabs.size(), format.mostTabs) : 0);
    for (const RtfTab& tab : format.tabs) {
        // The kind applies to the next \tx, so it has to stand before it.
        if (const std::string_view kind = nameOf(tabKinds, tab.kind); !kind.empty())
            out.word(kind);
        out.word("tx", tab.position);
    }
    writeWords(out, borderWords, format, format.given);
}

void writeFont(Output& out, const RtfFont& font)
{
    out.put("{");
    out.word("f", font.number);
    if (const std::string_view family = nameOf(families, font.family); !family.empty())
        out.word(family);
    if (platform::lstrcmpi(font.name, platform::symbolFace) == 0)
        out.word("fcharset", symbolCharset);
    writeEscaped(out, font.name);
    out.put(";}");
}

void writeStyle(Output& out, const RTFCTX& context)
{
    out.put("{");
    out.word("s", context.style.number);
    RtfParagraph paragraph = context.paragraph;
    // The number of this style is written above; the paragraph's own must not follow it as a
    // second one.
    paragraph.given &= ~RtfParagraph::Style;
    writeParagraph(out, paragraph);
    writeWords(out, characterWords, context.character, context.character.given);
    out.word("sbasedon", context.style.basedOn);
    out.word("snext", context.style.next);
    writeEscaped(out, context.style.name);
    out.put(";}");
}

void writeResource(Output& out, const RtfResource& resource)
{
    // The star lets readers that don't know the word skip the whole group.
    out.put("{\\*\\brisres ");
    writeWords(out, resourceWords, resource, resource.given);
    if (resource.given & RtfResource::BookName) {
        out.word("resbookname");
        writeEscaped(out, resource.bookName);
    }
    if (resource.given & RtfResource::BookId) {
        out.word("resbookid");
        // The id is text behind the word's blank, not its parameter.
        out.put(std::to_string(resource.bookId));
    }
    if (resource.given & RtfResource::Magic) {
        std::string numbers;
        for (const int32_t number : resource.magic)
            numbers.append(numbers.empty() ? "" : " ").append(std::to_string(number));
        out.word("resmagic");
        out.put(numbers);
    }
    out.put("}");
}

void writePicture(Output& out, const RtfPicture& picture)
{
    out.put("{\\pict ");
    if (picture.resource.given)
        writeResource(out, picture.resource);
    writeWords(out, pictureWords, picture, picture.given);
    // 70 bytes give lines of 64, 64 and 12 digits. Data marked as binary are left out, though the
    // words of the picture are written.
    for (size_t at = 0; !(picture.given & RtfPicture::Binary) && at < picture.data.size(); at += pictureBytesInLine) {
        std::string line;
        for (const uint8_t byte : std::string_view(picture.data).substr(at, pictureBytesInLine))
            line += inHex(byte);
        out.put(line);
        out.endLine();
    }
    out.put("}");
}

void writeInformation(Output& out, const RtfInformation& information)
{
    // Each entry that was given gets a group of its own; write fills it from the member.
    const auto writeGroups = [&](const auto& table, auto write) {
        for (const auto& word : table) {
            if (information.given & word.bit) {
                out.put("{");
                write(word.name, information.*word.member);
                out.put("}");
            }
        }
    };
    out.put("{\\info ");
    writeGroups(informationTexts, [&](std::string_view name, const std::string& text) {
        out.word(name);
        writeEscaped(out, text);
    });
    writeGroups(informationNumbers, [&](std::string_view name, int number) { out.word(name, number); });
    writeGroups(informationTimes, [&](std::string_view name, std::time_t time) {
        std::tm local{};
        localtime_r(&time, &local);
        out.word(name);
        // A tm counts years from 1900 and months from 0, so the origin of each word is added.
        for (const DateWord& word : dateWords)
            out.word(word.name, local.*word.member + word.origin);
    });
    out.put("}");
}

void writeText(Output& out, RTFCTX& context)
{
    // Counts down in the context itself, so the same groups aren't opened again by the next text.
    for (; context.groupsOpened > 0; context.groupsOpened--)
        out.put("{");
    // Resets go before the character words, which they would otherwise undo.
    writeFlags(out, resetWords, context.resets);
    writeWords(out, characterWords, context.character, context.character.given);
    (context.isSymbol ? writeSymbols : writeEscaped)(out, context.text, context.escapesCr ? "{}\\\t\n\r" : "{}\\\t\n");
    if (context.breaks)
        out.endLine();
    writeFlags(out, breakWords, context.breaks);
    if (context.breaks & RTFCTX::GroupEnd)
        out.put("}");
}

void writeUnit(Output& out, RtfUnit unit, RTFCTX& context)
{
    // For the end unit too, since a table still open must be closed before the outer group.
    out.enter(unit);
    // Text writes its resets itself, because they belong inside the groups it opens.
    if (unit == RtfUnit::Section || unit == RtfUnit::Paragraph || unit == RtfUnit::Character)
        writeFlags(out, resetWords, context.resets);
    switch (unit) {
    case RtfUnit::Header:
        // Text goes out as bytes of the system code page, so that is the page to name.
        context.header.codePage = int(platform::GetACP());
        out.put("{");
        return writeWords(out, headerWords, context.header, everything);
    case RtfUnit::Font:
        return writeFont(out, context.font);
    case RtfUnit::Style:
        return writeStyle(out, context);
    case RtfUnit::Color:
        // A colour that wasn't given leaves a lone ";", the entry for the automatic colour.
        writeWords(out, colorWords, context.color, context.color.given ? everything : 0);
        return out.put(";");
    case RtfUnit::Picture:
        return writePicture(out, context.picture);
    case RtfUnit::Information:
        return writeInformation(out, context.information);
    case RtfUnit::Document:
        return writeWords(out, documentWords, context.document, context.document.given);
    case RtfUnit::Section:
        return writeWords(out, sectionWords, context.section, context.section.given);
    case RtfUnit::Paragraph:
        return writeParagraph(out, context.paragraph);
    case RtfUnit::Character:
        return writeWords(out, characterWords, context.character, context.character.given);
    case RtfUnit::Text:
        return writeText(out, context);
    case RtfUnit::End:
        out.put("}");
        out.endLine();
        return out.flush();
    case RtfUnit::Stopped:
        return;
    }
}

}

}

int rtfWriteText(RtfUnit unit, RTFCTX* context)
{
    // A header in the middle of a text starts afresh, and what the former Output still held is
    // dropped.
    if (unit == RtfUnit::Header)
        context->output = std::make_shared<rtf::Output>(context->putString);
    // Before a header, and again after the end unit.
    if (!context->output)
        return -1;
    rtf::writeUnit(*context->output, unit, *context);
    if (unit == RtfUnit::End)
        context->output.reset();
    return 1;
}

}
