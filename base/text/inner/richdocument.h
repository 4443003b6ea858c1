// Rich text as far as a field can hold it, read whole before any of it goes in. Needs no book.
#pragma once

#include "base/model/fonts.h"
#include "base/text/rtf.h"
#include "common/result.h"

namespace base {

struct RichFormat {
    FDESC font;
    std::optional<COLORREF> color = {};
    bool doubleUnderline = false, hidden = false;
};

// A text of one format, or a picture.
struct RichPiece {
    RichFormat format;
    std::string text = {};
    std::optional<RtfPicture> picture = {};
};

// Text that is underlined twice, and the hidden text behind it.
struct RichHotword {
    size_t firstPiece = 0, endPiece = 0;
    std::string properties = {};
};

struct RichDocument {
    std::vector<RichPiece> pieces;
    std::vector<RichHotword> hotwords;
    std::optional<RtfParagraph> paragraph;  // at the first text
};

// TextTooLong beyond `room` bytes; BadValue when a group isn't closed, or groups are nested too deeply.
Result<RichDocument> readRichDocument(std::string_view richText, const FDESC& baseFont, int room);

}
