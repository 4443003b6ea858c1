// Writes a part of a text as rich text.

#include "base/text/inner/richtext.h"

#include "base/model/classes.h"
#include "base/model/userproperties.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/lines.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/text.h"

#include <algorithm>

namespace base {
namespace {

// A FieldWriter walks the runs of a stored text and hands them as rich text units to rtfWriteText,
// which sends its output to a string. All units go through one shared context: a method fills in
// the part that its unit needs and then calls put. The font and colour tables must be written
// before any formatting, because formatOf looks up its numbers in them. Hotwords appear as double
// underlined text followed by hidden text with their properties, the same pattern that the
// Collector in richdocument.cpp recognizes.
constexpr size_t longestHotwordName = 32, longestValue = 65535;
constexpr int hiddenHalfPoints = 20;
constexpr int fillColorIndex = 0, textColorIndex = 1;
// Colour and script position are left out here: formatOf adds them itself, and writeHidden does
// without them.
constexpr uint32_t wholeLook = RtfCharacter::Bold | RtfCharacter::Italic | RtfCharacter::Strike | RtfCharacter::Font
    | RtfCharacter::Size | RtfCharacter::Underline;

// Puts a backslash before the characters that give the list of items its structure, so "a;b=c"
// becomes "a\;b\=c".
void addEscaped(std::string& items, std::string_view text)
{
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == ';' || text[i] == '=' || text[i] == '\\')
            items += '\\';
        items += text[i];
        // The second byte of a double-byte character can have the value of a backslash. It is
        // copied together with the lead byte, untested, since an escape between the two would tear
        // the character apart.
        if (IsDBCSLeadByte(uint8_t(text[i])) && i + 1 < text.size())
            items += text[++i];
    }
}

// Appends for example "Name=intro; ". An empty value leaves out the whole item, key included.
void addItem(std::string& items, std::string_view key, std::string_view value)
{
    if (value.empty())
        return;
    addEscaped(items, key);
    items += '=';
    addEscaped(items, value);
    items += "; ";
}

Result<std::string> propertyText(ENVPACKET* packet, HotwordRecord& hotword)
{
    std::string items;
    // Starts out empty, so if no name is filled in, addItem drops the item.
    char name[longestHotwordName + 1] = "";
    (void)getProperty(&hotword, Property::Name, name, sizeof name);
    addItem(items, "Name", name);
    addItem(items, "HotwordStyle", hotwordStyleWords[size_t(styleOf(hotword))]);
    // Captures nothing, because the plus sign below has to turn it into a plain function pointer;
    // the string to append to comes in through the last argument instead.
    const auto addProperty = [](STATUS*, const char* key, const char* value, uint32_t length, void* to) {
        addItem(*static_cast<std::string*>(to), key, {value, length});
        return 1;
    };
    TRY(UserPropEnumText(packet, &hotword, hotword.userProperties, +addProperty, &items));
    return items;
}

class FieldWriter {
public:
    // Keeps references to both arguments: the text and the output string must outlive the writer.
    FieldWriter(const StoredText& text, std::string& output) : text_(text)
    {
        context_.putString = [&output](std::string_view piece) { output += piece; };
        context_.escapesCr = true;
    }

    Status write(ENVPACKET* packet, TextRange range, PictureData data)
    {
        put(RtfUnit::Header);
        writeFonts();
        writeColors();
        writeParagraphFormat();
        // The opening look is that of a default RunFormat. Script is taken out, since formatOf
        // would have its raised or lowered letters end with a group and none is opened here; the
        // background is the field's fill.
        context_.character = formatOf({});
        context_.character.given &= ~RtfCharacter::Script;
        context_.character.given |= RtfCharacter::Background | RtfCharacter::Up | RtfCharacter::Down;
        context_.character.background = fillColorIndex;
        put(RtfUnit::Character);

        // Starts with the run that holds range.from. As the loop goes on, from moves to the end of
        // the part just written, so each run contributes only what lies inside the range: for 5 to
        // 12 with runs ending at 8 and 20, the parts are 5 to 8 and 8 to 12.
        for (int from = range.from, run = text_.findRun(from).run(); from < range.to && run < text_.runCount(); run++) {
            const int to = std::clamp(text_.runEnd(run), from, range.to);
            // The braces guarantee evaluation from left to right: the old value of from becomes
            // the start of the part before to is read as its end.
            writeRun(run, textOf(text_, {std::exchange(from, to), to}), data);
            // A hotword can cover several runs, and its properties must follow the last of them,
            // or the last inside the range. The next run is looked at only while some of the range
            // is left.
            if (HotwordRecord* const hotword = text_.runHotword(run);
                hotword && (to == range.to || hotword != text_.runHotword(run + 1))) {
                TRY_SET(std::string items, propertyText(packet, *hotword));
                writeHidden(std::move(items));
            }
        }
        put(RtfUnit::End);
        return Status::Ok;
    }

private:
    void put(RtfUnit unit) { rtfWriteText(unit, &context_); }

    // Compares faces without regard to case. For a face that isn't listed yet the result equals
    // the size of the list, which is also the number that writeFonts gives it next.
    int numberOf(const FDESC& font) const
    {
        const auto isFace = [&](const std::string& face) { return lstrcmpi(face, font.face()) == 0; };
        return int(std::ranges::find_if(faces_, isFace) - faces_.begin());
    }

    // Lists the faces of the whole text, even if only a part is written. The loop begins at -1, so
    // the format before the first run is asked for too, and its face gets number 0.
    void writeFonts()
    {
        for (int run = -1; run < text_.runCount(); run++) {
            const FDESC font = text_.getFontDesc(text_.runFormat(run).font);
            if (const int number = numberOf(font); number == std::ssize(faces_)) {
                // The mask drops the low four bits, which hold the pitch, and keeps the font
                // family.
                context_.font = {number, uint8_t(font.pitchAndFamily & 0xF0), faces_.emplace_back(font.face())};
                put(RtfUnit::Font);
            }
        }
    }

    // The field's text colour has an entry of its own even when it equals the fill.
    int numberOf(COLORREF color) const
    {
        // The search skips the fill at index 0. With a white fill and black text, a white run
        // isn't found at first, gets index 2, and so keeps a number apart from the background's.
        // An unknown colour yields the size of the list.
        return int(std::find(colors_.begin() + textColorIndex, colors_.end(), color) - colors_.begin());
    }

    void writeColors()
    {
        // The order must agree with fillColorIndex and textColorIndex.
        colors_ = {text_.field().fill(), text_.field().stroke()};
        for (int run = 0; run < text_.runCount(); run++)
            if (numberOf(text_.runColor(run)) == std::ssize(colors_))
                colors_.push_back(text_.runColor(run));
        for (const COLORREF color : colors_) {
            context_.color = {RtfColor::Red | RtfColor::Green | RtfColor::Blue, GetRValue(color), GetGValue(color),
                              GetBValue(color)};
            put(RtfUnit::Color);
        }
    }

    void writeParagraphFormat()
    {
        const PARAGRAPHFORMAT format = getParaFormat(text_);
        // Adding the stored alignment to Left relies on both enumerations running in the same
        // order. One format serves the whole text, so this unit is written once, ahead of the
        // runs.
        context_.paragraph = {.given = RtfParagraph::Alignment | RtfParagraph::FirstIndent | RtfParagraph::LeftIndent
                                  | RtfParagraph::RightIndent | RtfParagraph::LineSpacing | RtfParagraph::Tabs,
                              .alignment = RtfParagraph::Left + format.alignment,
                              .firstIndent = format.firstIndent,
                              .leftIndent = format.leftIndent,
                              .rightIndent = format.rightIndent,
                              .lineSpacing = lineSpacingOf(text_, format.spacing),
                              .tabs = {{format.decimalTabs ? RtfTab::Decimal : RtfTab::Left, format.tabSpacing}}};
        put(RtfUnit::Paragraph);
    }

    // A hotword gets the double underline by which it is found again on reading, and that takes
    // precedence over an underline of its font. The script value means something only if the
    // Script bit is given, so the Subscript that normal letters get here has no effect. A run
    // without a colour of its own refers to the field's text colour.
    RtfCharacter formatOf(const RunFormat& run) const
    {
        const FDESC font = text_.getFontDesc(run.font);
        const int position = font.style & FDESC::ScriptPosition;
        return {.given = wholeLook | RtfCharacter::Color | (position ? RtfCharacter::Script : 0u),
                .font = numberOf(font),
                .halfPoints = 2 * pointsOf(font),
                .bold = bool(font.style & FDESC::Bold),
                .italic = bool(font.style & FDESC::Italic),
                .strike = bool(font.style & FDESC::Strikeout),
                .underline = run.hotword            ? RtfCharacter::Double
                    : font.style & FDESC::Underline ? RtfCharacter::Single
                                                    : RtfCharacter::None,
                .script = position == FDESC::Superscript ? RtfCharacter::Superscript : RtfCharacter::Subscript,
                .color = run.color ? numberOf(*run.color) : textColorIndex};
    }

    void writeRun(int run, std::string_view characters, PictureData data)
    {
        context_.character = formatOf(text_.runFormat(run));
        // Raised and lowered letters stand in a group, and with that they end.
        const bool isGroup = context_.character.given & RtfCharacter::Script;
        if (const RESSLOT* const graphic = text_.runGraphic(run)) {
            // Script would call for a group, and none is opened for a picture. A graphic that
            // describePicture can't describe leaves nothing but its character format.
            context_.character.given &= ~RtfCharacter::Script;
            put(RtfUnit::Character);
            if (std::optional<RtfPicture> picture = describePicture(*graphic, data)) {
                context_.picture = std::move(*picture);
                put(RtfUnit::Picture);
            }
            return;
        }
        context_.groupsOpened = isGroup;
        const Replaced symbol(context_.isSymbol, text_.isRunInSymbol(run));
        // Cuts the run at its line ends: "ab\r\ncd" gives "ab" with a paragraph break and "cd"
        // without, while "ab\r\n" gives a single piece. The group ends with the last piece,
        // whichever break that one has.
        while (!characters.empty()) {
            const size_t end = characters.find("\r\n");
            context_.text = characters.substr(0, end);
            context_.breaks = end == characters.npos ? 0u : RTFCTX::Par;
            characters = end == characters.npos ? "" : characters.substr(end + 2);
            context_.breaks |= isGroup && characters.empty() ? RTFCTX::GroupEnd : 0u;
            put(RtfUnit::Text);
            // The format goes out with the first piece; the later ones of the run carry on with
            // it.
            context_.character.given = 0;
        }
    }

    // The hidden text stands in a group of its own, so that the hidden attribute ends with it and
    // doesn't spread to the run that follows.
    void writeHidden(std::string items)
    {
        context_.character = {.given = wholeLook | RtfCharacter::Hidden, .halfPoints = hiddenHalfPoints, .hidden = 1};
        context_.groupsOpened = 1;
        context_.text = std::move(items);
        context_.breaks = RTFCTX::GroupEnd;
        put(RtfUnit::Text);
    }

    const StoredText& text_;
    RTFCTX context_;
    std::vector<std::string> faces_;
    std::vector<COLORREF> colors_;
};

}

// Turns twentieths of a point into whole points, rounded, whatever the sign: -240 gives 12, 230
// gives 12 and 229 gives 11.
int pointsOf(const FDESC& font) { return (std::abs(font.size) + 10) / 20; }

int lineSpacingOf(const StoredText& text, int spacing)
{
    // The mask keeps the index within the four entries. With a default font of 10 points, spacing
    // 1 gives 300 and spacing 2 gives 400; 0 and 3 give 0.
    constexpr int unitsToThePoint[] = {0, 30, 40, 0};
    return unitsToThePoint[spacing & 3] * pointsOf(text.getFontDesc(defaultFont));
}

// An empty text gives an empty string, without even a header. A failure while the properties of a
// hotword are collected makes the whole conversion fail.
Result<std::string> fieldToRtf(const StoredText& text, ENVPACKET* packet, TextRange range, PictureData data)
{
    std::string output;
    if (!text.text().empty())
        TRY(FieldWriter(text, output).write(packet, range, data));
    return output;
}

Result<VALUE> getRichText(const StoredText& text, ENVPACKET* packet)
{
    // Pictures are written as references to their resources, without data. The length is checked
    // before the value is made, and a text beyond 65535 bytes is refused rather than cut.
    TRY_SET(const std::string richText, fieldToRtf(text, packet, wholeText(text), PictureData::LeftOut));
    if (richText.size() > longestValue)
        return Status::TextTooLong;
    VALUE value;
    return newString(packet, &value, richText) ? value : emptyValue;
}

}
