// Rich text: what the reader makes of it, what the writer puts out, and a field that is given bad text.

#include "base/text/inner/richtext.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/richdocument.h"
#include "tests/base/text/fieldbook.h"

namespace {

// Each piece as [face, points, style and colour]text, of the format only what differs from the base.
std::string describe(std::string_view richText)
{
    // The base has a face that no case uses and a size of 10 points, so whatever differs from it
    // was set by the rich text.
    const RichDocument document = must(readRichDocument(richText, {.faceName = "Base", .size = -200}, longestText));
    std::string all;
    for (const auto& [format, text, picture] : document.pieces) {
        std::string look(format.font.face() == "Base" ? "" : format.font.face());
        look += format.font.size == -200 ? "" : std::to_string(pointsOf(format.font));
        // Bits 0 to 6 of the style each have a letter here, in that order: bit 0 is b for bold,
        // bit 5 the underscore for subscript, bit 6 the caret for superscript.
        for (int bit = 0; bit < 7; bit++)
            look += format.font.style >> bit & 1 ? std::string(1, "bius?_^"[bit]) : "";
        // The colour is written as the plain number, with red in the lowest byte: red 1 and green
        // 1 give 1 + 256 = 257.
        look += format.color ? "#" + std::to_string(*format.color) : "";
        all += "[" + look + "]" + (picture ? "<" + picture->data + ">" : text);
    }
    // The end piece isn't part of the hotword: 1-3 means pieces 1 and 2.
    for (const RichHotword& hotword : document.hotwords)
        all += " hotword " + std::to_string(hotword.firstPiece) + "-" + std::to_string(hotword.endPiece)
            + hotword.properties;
    return all;
}

std::string repeated(std::string_view piece, int times)
{
    std::string all;
    while (times-- > 0)
        all += piece;
    return all;
}

// Answers only the status, so that refused text can be compared with the expected reason.
Status setRichText(const FieldBook& book, const std::string& richText)
{
    return setProperty(book.instance, *book.field, Property::RichText, richText.c_str(), 0).status();
}

}

TEST_CASE("rich text is read into pieces")
{
    using namespace std::string_literals;
    const std::pair<std::string, std::string> cases[] = {
        {R"({\rtf1 })", ""},
        {"no braces", "[]no braces"},
        {R"({\rtf1\b a\b0 b\B1 c\plain d\fs e}behind)", "[b]a[]b[b]c[12]d[1]e"},
        {R"({\rtf1 a\~\_\|\:\-\'e9\{\\\tab\line\kpcr\rquote\par b})", "[]a -\xE9{\\\t\r\n\r\x92\r\nb"},
        {R"({\rtf1 a{\*\xyz b{c\}}}\xyz12 d{\footnote e}{\field{\*\fldinst f}{\fldrslt g}}{\*\hotword h}i})", "[]adg"},
        {R"({\rtf1\i{{{{{{{\b a}}}}}}}b{}{{\ul c\ul0 d}}{\super e\sub f\up-2 g\dn0 h\super i\nosupersub j}})",
         "[bi]a[i]b[iu]c[i]d[i^]e[i_]fg[i]h[i^]i[i]j"},
        {R"({\rtf1\deff1{\fonttbl{\f0\fswiss\fcharset0{\*\panose 02}One\'3b;}{junk}\f1\froman Two;}a\f0 b\f7 c})",
         "[Two]a[One;]bc"},
        {R"({\rtf1{\colortbl;\red1\green1\blue0;}\cf1 a\cf0 b\cf9 c})", "[#257]a[]bc"},
        {R"({\rtf1 \u233?\u8364 \'80\u26085?{\uc0\u228 b}\u246?c})",
         "[]\xE9\x80?\xE4"
         "b\xF6"
         "c"},
        {"{\\rtf1 a{\\pict\\bin4 }\0{\\}b{\\pict\\wmetafile8 41\r\n4a}}"s, "[]a[]<>[]b[]<AJ>"},
        // As converters write it.
        {R"({\rtf1\ansi\deff0{\fonttbl{\f0 \fswiss Sans;}{\f1 \fmodern Mono;}}
{\colortbl;\red255\green0\blue0;}
\widowctrl\hyphauto
{\pard \ql \f0 \sa180 \outlinelevel0 \b \fs36 T\u237?tulo\par}
{\pard \li360 \fi-360 \bullet \tx360\tab \u8220"{\f1\cf1 a}{\field{\*\fldinst{HYPERLINK "x"}}{\fldrslt{\ul
link
}}}\sa180\par}
})",
         "[Sans18b]T\xEDtulo\r\n[Sans]\x95\t\x93[Mono#255]a[Sansu]link[Sans]\r\n"},
        // Word processors name a character of such a font by its place there.
        {R"({\rtf1{\fonttbl{\f1 Signs;}}\f1 \u-3999\'3f\u61527 ?\u945 ?})", "[Signs]aW[Symbol]a"},
        {R"({\rtf1\ansi\ansicpg932\deff0 a\'83\'bf\'81\'8bC\u241\'3f\rquote})",
         "[]a[Symbol]a[]\xB0"
         "C\xF1\x92"},
        // A paragraph may end with its cell, and an empty cell stand behind a text.
        {R"({\rtf1 a\par{\trowd{{\pard\intbl b\par}{\pard\intbl c\par}\cell}{{\pard\intbl d\par}\cell}\row}\pard\intbl\cell e\cell\row})",
         "[]a\r\nb\r\nc\td\r\n\te\r\n"},
        {R"({\rtf1 a\uldb b\b c{\v x=1;}\b0 d{\v y=}{\v 2;}\ulnone e{\v f}})",
         "[]a[]b[b]c[]d[]e hotword 1-3x=1; hotword 3-4y=2;"},
    };
    for (const auto& [richText, pieces] : cases) {
        CAPTURE(richText);
        CHECK(describe(richText) == pieces);
    }
}

TEST_CASE("all units come back as they were written, in short lines")
{
    std::string output;
    RTFCTX out;
    out.putString = [&](std::string_view piece) { output += piece; };
    // The flags in "given" tell the writer which of the values are set. Colours and styles are
    // left empty here.
    out.information.given = RtfInformation::Title | RtfInformation::Words | RtfInformation::Created;
    out.information.title = "a;{b}";
    out.information.words = 7;
    out.information.created = 1'000'000'020;
    out.document = {.given = RtfDocument::Margins | RtfDocument::Footnotes, .marginTop = 5, .footnotes = 4};
    out.section = {.given = RtfSection::NumberFormat | RtfSection::Columns, .numberFormat = 3, .columns = 2};
    // Seventeen tabs are one more than come back below.
    out.paragraph = {
        .given = ~0u, .firstIndent = 10, .leftIndent = 30, .tabs = std::vector(17, RtfTab{RtfTab::Right, 9})};
    // The braces have to be escaped and the byte 0x93 encoded, and 600 letters without a blank
    // force a line break inside a word.
    out.text = repeated("word {\x93", 200) + repeated("x", 600);
    using enum RtfUnit;
    for (const RtfUnit unit : {Header, Color, Style, Information, Document, Section, Paragraph, Text, End})
        REQUIRE(rtfWriteText(unit, &out) == 1);
    CHECK(output.starts_with(R"({\rtf1 \ansi \ansicpg1252 \deff0 {\colortbl ;}{\stylesheet {\s0 )"));
    // Looks at each line without its line end. None may be longer than 256 characters.
    for (size_t at = 0, end; (end = output.find("\r\n", at)) != output.npos; at = end + 2)
        CHECK(end - at <= 256);

    RTFCTX in;
    // The position lives in the lambda, so each call goes on where the last one stopped. The cast
    // keeps a byte such as 0x93 from turning negative, where it could be taken for a special
    // value.
    in.getChar = [&, at = size_t{0}]() mutable {
        return at < output.size() ? uint8_t(output[at++]) : RTFCTX::endOfInput;
    };
    RtfUnit unit = Header;
    // The reader is given the unit it answered last and answers the next one, starting from
    // Header. The style sheet is written but never reported as a unit.
    for (const RtfUnit expected : {Color, Information, Document, Section, Paragraph, Text})
        REQUIRE((unit = rtfReadText(unit, &in)) == expected);
    CHECK(in.text == out.text);
    CHECK(rtfReadText(unit, &in) == End);
    CHECK((in.information.title == "a;{b}" && in.information.words == 7 && in.information.created == 1'000'000'020));
    CHECK((in.document.marginTop == 5 && in.document.footnotes == 4 && in.section.numberFormat == 3));
    // Only 16 tabs are kept, and the surplus one must not harm those before it.
    CHECK((in.paragraph.firstIndent == 10 && in.paragraph.tabs.size() == 16
           && in.paragraph.tabs[15].kind == RtfTab::Right));
}

TEST_CASE("rich text that can't go in whole leaves the field as it was")
{
    const FieldBook book;
    REQUIRE(setRichText(book, R"({\rtf1\qr one {\b\uldb two}{\v Name=h;}})") == Status::Ok);
    // The field is compared as rich text, so formats, alignment and the hotword have to survive a
    // failure as well as the letters.
    const auto contents = [&] {
        CurrentText text = book.current();
        return must(fieldToRtf(text, nullptr, wholeText(text), PictureData::LeftOut));
    };
    const std::string before = contents();
    // The first three are malformed: a group that isn't closed, more binary data announced than
    // follows, and groups nested too deeply. The last two exceed their limit by exactly one, in
    // characters and in hotwords.
    const std::pair<std::string, Status> cases[] = {
        {R"({\rtf1 cut {\b short})", Status::BadValue},
        {R"({\rtf1 a{\pict\bin999999999999 }})", Status::BadValue},
        {repeated("{", 5000) + "deep" + repeated("}", 5000), Status::BadValue},
        {"{\\rtf1 " + repeated("x", longestText + 1) + "}", Status::TextTooLong},
        {"{\\rtf1 " + repeated(R"({\uldb a}{\v b})", mostHotwords + 1) + "}", Status::TooManyHotwords},
    };
    for (const auto& [richText, status] : cases) {
        // Only the beginning is reported, because some of these texts are very long.
        CAPTURE(richText.substr(0, 30));
        CHECK(setRichText(book, richText) == status);
        CHECK(contents() == before);
    }
}

TEST_CASE("rich text inside a hotword joins it, and makes no other")
{
    const FieldBook book;
    REQUIRE(setRichText(book, R"({\rtf1{\uldb ab}{\v Name=h;}c})") == Status::Ok);
    CurrentText text = book.current();
    // The empty range {1, 1} lies between "a" and "b", inside the hotword. The answer is the
    // number of characters that went in, here 1.
    CHECK(must(rtfToField(text, {1, 1}, R"({\rtf1{\uldb X}{\v Name=i;}})")) == 1);
    CHECK(text.text() == "aXbc");
    CHECK(countHotwords(text) == 1);
    // The hotword has grown from "ab" to "aXb", so the first three characters all belong to this
    // one.
    CHECK(rangeHotwordState(text, {0, 3}) == HotwordState::One);
}

TEST_CASE("a text is written as HTML with its formats, and none of its characters is markup")
{
    const FieldBook book("a<b> &\r\nc");
    // Only the "&" at position 5 has another format. Its 20 pixels are 15 points, and its colour
    // is written with red first, as #0102ff.
    book.format(5, 6, FieldBook::typewriter(20, FDESC::Bold | FDESC::Italic), RGB(1, 2, 255));
    CurrentText text = book.current();
    const std::string plain = "<span style=\"font-family:'Courier New';font-size:10pt;color:#000000\">";
    // The range leaves out the "a" at the start. Each change of format begins a new span, and the
    // line end, two characters in the field, becomes one break element.
    CHECK(fieldToHtml(text, {1, 9})
          == "<div style=\"white-space:pre-wrap\">" + plain
              + "&lt;b> </span><span style=\"font-family:'Courier New';"
                "font-size:15pt;color:#0102ff;font-weight:bold;font-style:italic\">&amp;</span>"
              + plain + "<br>c</span></div>");
}
