// The fonts of a book. Each is described once, in the book's own segment, and
// counts the texts and objects that use it; these keep only its id. Fonts to
// measure and draw with come from the cache: base/display/fontcache.h.
//
// Functions without a book work on the current one. An id that names no font of
// it (a damaged book can hold one) reads as an empty description and is never
// written to.
// The bodies lie in base/books/fonts/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

#include <cstring>
#include <string_view>

namespace base {

struct BookEntry;
struct WALKCTX;

struct FDESC {
    enum Style : uint8_t {
        Bold = 1,
        Italic = 2,
        Underline = 4,
        Strikeout = 8,
        Scalable = 0x10,  // what the face's look-up found; no part of the font's identity
        Subscript = 0x20,
        Superscript = 0x40,

        Emphasis = Bold | Italic | Underline | Strikeout,
        ScriptPosition = Superscript | Subscript,
    };

    char faceName[32] = {};
    int16_t size = 0;  // page units, 20 to the point; below 0: of the characters alone
    uint8_t pitchAndFamily = 0;
    uint8_t charset = 0;
    uint8_t style = 0;

    static constexpr void layout(auto& bytes, auto& f)
    {
        bytes.fields(f.faceName, f.size, f.pitchAndFamily, f.charset, f.style);
    }

    // At most 31 bytes, whatever a file holds.
    std::string_view face() const { return {faceName, strnlen(faceName, sizeof faceName - 1)}; }
    void setFace(std::string_view name)
    {
        char padded[sizeof faceName] = {};
        name.copy(padded, sizeof padded - 1);
        std::memcpy(faceName, padded, sizeof padded);
    }
};

// The near offset of a font's record; 0 is none.
using FontId = uint16_t;

// A face that a book uses, as the list of its fonts tells it.
struct FontListEntry {
    enum Uses : uint8_t { Plain = 1, Bold = 2, Italic = 4, BoldItalic = 8 };

    uint8_t uses = 0;
    char faceName[32] = {};

    static constexpr void layout(auto& bytes, auto& e)
    {
        bytes.unused(1);
        bytes.fields(e.uses, e.faceName);
        bytes.unused(2);
    }
};

#pragma GCC visibility push(default)

// Finds or adds the font, and counts one more use.
FontId BookFontAddRef(STATUS* status, const FDESC* description);
// The uses that are left; the last one takes the font along.
uint32_t BookFontRelease(FontId id);
FontId BookFontFind(const FDESC* description);
// Both only count, and answer the new count.
uint32_t BookFontIncRef(FontId id);
uint32_t BookFontDecRef(FontId id);

void BookFontGetDesc(FontId id, FDESC* description);
// Its index in the font cache, while the book is open.
uint16_t BookFontGetHandle(FontId id);

uint16_t BookFontTableCount(OP book);

// When a book opens and closes.
Result<void> BookFontLockAll(BookEntry* entry, OP book);
void BookFontUnlockAll(OP book);

// A new global block: a count of 16 bits and that many FontListEntry; 0 for a book without a table.
Result<void> BookFontListToGlobal(HGLOBAL* list);

// For the book's check: an id that a record holds, and the table itself.
Result<void> BookFontCheckRef(OP record, FontId id, uint32_t mode, WALKCTX* walk);
Result<void> checkFontTable(OP book, uint32_t mode, WALKCTX* walk);

// Puts the face into the description, with pitch, family, character set and Scalable of the installed
// font of that name. 0 when there is none.
int wwFontFaceLookup(STATUS* status, FDESC* description, const char* face, HWND window);

#pragma GCC visibility pop

}
