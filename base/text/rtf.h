// Rich Text Format, version 1, a unit at a time: a font, a colour, a format, a piece of text. Nothing here
// knows about fields; inner/richtext.h does.
//
// To write, pass Header, then any units with their part of the context filled in, then End. To read, pass
// Header once and then each answer, until it is End or Stopped. Lengths are twips.
#pragma once

#include <array>
#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace base {

namespace rtf {
class Output;
class Scanner;
}

enum class RtfUnit : int {
    End = -2,
    Stopped = -1,  // at a destination that can't be read
    Header = 1,
    Font = 2,
    Style = 3,  // only written
    Color = 4,
    Picture = 5,
    Information = 9,
    Document = 14,
    Section = 15,
    Paragraph = 16,
    Character = 18,
    Text = 19,
};

// In each of these, `given` tells which members the unit brings.

struct RtfHeader {
    enum CharacterSet { Ansi = 1, Mac, Pc, Pca };

    uint32_t given = 0;
    int version = 1, characterSet = Ansi, defaultFont = 0;
    int codePage = 0;  // written as that of all texts; what is read has been converted
};

struct RtfFont {
    int number = 0;
    uint8_t family = 0;  // the upper half of a font's pitch and family
    std::string name;
};

// With nothing given, the automatic colour.
struct RtfColor {
    enum : uint32_t { Red = 1, Green = 2, Blue = 4 };

    uint32_t given = 0;
    int red = 0, green = 0, blue = 0;
};

struct RtfCharacter {
    // clang-format off
    enum : uint32_t {
        Bold = 1, Italic = 2, Strike = 4, Caps = 8, Font = 16, Size = 32, Underline = 64, Up = 128, Down = 256,
        Script = 512, Color = 1024, Background = 2048, Hidden = 4096,
    };
    // clang-format on
    enum Underlining { None = 0, Single = 1, Double = 12 };
    enum ScriptPosition { Subscript = -1, OnLine = 0, Superscript = 1 };

    uint32_t given = 0;
    int font = 0, halfPoints = 0;
    int bold = 0, italic = 0, strike = 0, caps = 0, hidden = 0;
    int underline = None;
    int script = OnLine;            // in smaller letters
    int up = 0, down = 0;           // half points, in letters as large
    int color = 0, background = 0;  // in the colour table
};

struct RtfTab {
    enum Kind { Left = 1, Right, Center, Decimal };

    int kind = Left, position = 0;
};

struct RtfParagraph {
    // clang-format off
    enum : uint32_t {
        Style = 1, Alignment = 2, FirstIndent = 4, LeftIndent = 8, RightIndent = 16, SpaceBefore = 32, SpaceAfter = 64,
        LineSpacing = 128, Keep = 256, Tabs = 512, Borders = 1024, Box = 2048, InTable = 4096,
    };
    // clang-format on
    enum Aligned { Left = 1, Right, Centered, Justified };
    enum Kept { Together = 1, WithNext, OnNewPage };
    static constexpr size_t mostTabs = 16;

    uint32_t given = 0;
    int style = 0, alignment = Left;
    int firstIndent = 0, leftIndent = 0, rightIndent = 0;  // each from its margin
    int spaceBefore = 0, spaceAfter = 0, lineSpacing = 0;
    int keep = 0, inTable = 0;
    int borderLeft = 0, borderTop = 0, borderRight = 0, borderBottom = 0, box = 0;
    std::vector<RtfTab> tabs = {};
};

// Its formats are the context's.
struct RtfStyle {
    int number = 0, basedOn = 0, next = 0;
    std::string name;
};

struct RtfDocument {
    // clang-format off
    enum : uint32_t {
        Width = 1, Height = 2, Margins = 4, FacingPages = 8, Gutter = 16, WidowControl = 32, Landscape = 64,
        Footnotes = 128, FirstPage = 256, FirstLine = 512, FirstFootnote = 1024,
    };
    // clang-format on

    uint32_t given = 0;
    int width = 0, height = 0;
    int marginLeft = 0, marginTop = 0, marginRight = 0, marginBottom = 0, gutter = 0;
    int facingPages = 0, widowControl = 0, landscape = 0;
    int footnotes = 0;  // see documentWords
    int firstPage = 0, firstLine = 0, firstFootnote = 0;
};

struct RtfSection {
    // clang-format off
    enum : uint32_t {
        Break = 1, FirstPage = 2, NumberFormat = 4, NumberPlace = 8, Header = 16, Footer = 32, Columns = 64,
        ColumnSpacing = 128,
    };
    // clang-format on

    uint32_t given = 0;
    int breakKind = 0, numberFormat = 0;  // see sectionWords
    int firstPage = 0, numberX = 0, numberY = 0;
    int headerDistance = 0, footerDistance = 0;
    int columns = 0, columnSpacing = 0;
};

struct RtfInformation {
    // clang-format off
    enum : uint32_t {
        Title = 1, Subject = 2, Author = 4, Operator = 8, Keywords = 16, Comment = 32, Version = 64,
        DocumentComment = 128, Created = 256, Revised = 512, Pages = 1024, Words = 2048, Characters = 4096,
    };
    // clang-format on

    uint32_t given = 0;
    std::string title, subject, author, editor, keywords, comment, documentComment;
    int version = 0, pages = 0, words = 0, characters = 0;
    std::time_t created = 0, revised = 0;
};

// Our own addition to a picture: the resource of a book that it shows.
struct RtfResource {
    enum : uint32_t { Type = 1, Id = 2, BookName = 4, BookId = 8, Magic = 16 };

    uint32_t given = 0;
    int type = 0, id = 0;
    std::string bookName = {};
    int32_t bookId = 0;
    std::array<int32_t, 7> magic{};
};

struct RtfPicture {
    // clang-format off
    enum : uint32_t {
        Metafile = 1, Width = 2, Height = 4, GoalWidth = 8, GoalHeight = 16, ScaleX = 32, ScaleY = 64, CropTop = 128,
        CropBottom = 256, CropLeft = 512, CropRight = 1024, Binary = 2048, File = 4096,
    };
    // clang-format on

    uint32_t given = 0;
    int mapMode = 0;
    int width = 635, height = 635;  // hundredths of a millimetre
    int goalWidth = 0, goalHeight = 0;
    int scaleX = 100, scaleY = 100;  // per cent
    int cropTop = 0, cropBottom = 0, cropLeft = 0, cropRight = 0;
    int binaryLength = 0;  // such data are neither read nor written
    int isFile = 0;        // the data are those of a PNG or JPEG file; only read
    std::string data = {};
    RtfResource resource = {};
};

struct RTFCTX {
    enum Resets : uint32_t { ResetParagraph = 1, ResetSection = 2, ResetCharacter = 4 };
    enum Breaks : uint32_t { Par = 1, Sect = 2, Page = 4, Column = 8, Line = 16, Cell = 32, Row = 64, GroupEnd = 128 };
    static constexpr int endOfInput = -1;
    static constexpr size_t longestText = 4095;  // of one unit that is read

    std::function<int()> getChar;
    std::function<void(std::string_view)> putString;

    // Of the present unit: before it groups open and formats are reset. Breaks follow a text.
    int groupsOpened = 0;
    uint32_t resets = 0, breaks = 0;
    std::string text;
    bool isSymbol = false;   // the text is in the font "Symbol"; when read, as the code page lacks its letters
    bool escapesCr = false;  // else a CR in a text doesn't survive
    bool cutShort = false;   // the input has ended inside a group

    RtfHeader header;
    RtfFont font;
    RtfColor color;
    RtfStyle style;
    RtfCharacter character;  // also written with a text
    RtfParagraph paragraph;
    RtfSection section;
    RtfDocument document;
    RtfInformation information;
    RtfPicture picture;

    // The engine's own, from Header on.
    std::shared_ptr<rtf::Output> output;
    std::shared_ptr<rtf::Scanner> scanner;
};

#pragma GCC visibility push(default)

// 1, or -1 without a Header before.
int rtfWriteText(RtfUnit unit, RTFCTX* context);
RtfUnit rtfReadText(RtfUnit last, RTFCTX* context);

#pragma GCC visibility pop

}
