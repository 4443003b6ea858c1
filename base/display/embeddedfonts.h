// Fonts that books carry as resources. They are written out as files and added to
// the fonts of the process while a book that has them is open. A private font goes
// again with the last such book; a public one stays among the user's fonts. All of a
// guest's reader are private, and those of books that are only data.
//
// A `book` is the handle of a loaded book.
#pragma once

#include "base/model/fonts.h"
#include "base/model/resources.h"
#include "common/result.h"

#include <vector>

namespace base {

// What the data of a font resource begins with. Names and font lie behind it.
struct FontResourceHead {
    static constexpr uint16_t privateKind = 1;
    static constexpr uint8_t scrambleKey = 0xA7;  // we write with this one, and read any

    uint8_t resourceHeader[8];
    Stored<uint16_t> installOnOpen;
    Stored<uint16_t> kind;
    Stored<uint16_t> scrambled;  // each byte of the font is XORed with a key
    Stored<uint32_t> fontSize;
    uint8_t charset, italic;
    Stored<uint16_t> weight;
    Stored<uint16_t> faceOffset, styleOffset;  // from the end of this head
    uint8_t unused[2];
    Stored<uint16_t> fontOffset;
};
static_assert(liesInPlace<FontResourceHead>(30));

// The block of BookFontResourceList: this, and an entry for each font.
struct EmbeddedFontList {
    struct Entry {
        Stored<uint32_t> isPrivate, installed;
        char face[34], style[26];
        uint8_t unused[8];
    };

    uint8_t unused[4];
    Stored<uint32_t> count;
};
static_assert(liesInPlace<EmbeddedFontList>(8) && liesInPlace<EmbeddedFontList::Entry>(76));

enum class FontRequest : uint16_t {
    InstallAll,  // of the book, as far as they ask to be installed when it opens
    InstallOne,
    InstallReferenced,  // all that open books have brought and that are not installed
    Remove,             // those of the book; with book 0, of all
};

#pragma GCC visibility push(default)

Result<void> InstallBookFonts(uint16_t book);
Result<void> RemoveBookFonts(uint16_t book);
Result<void> EmbeddedFontRequestFor(const RESREF* font, FontRequest request);
// Of a resource whose data the caller has.
Result<void> InstallFontResource(const RESREF* font, std::span<const std::byte> data, FontRequest request);
// The font's file as it was imported.
Result<std::vector<std::byte>> fontFileInResource(std::span<const std::byte> data);

// The clip precision to make a font with: 0x80 for one that a book has installed privately, else 0.
uint8_t FontIsEmbedded(const FDESC* description);

#pragma GCC visibility pop

}
