// The stored records of fields, record fields, combo boxes, hotwords and their
// texts, and what the layers that hold them ask of the text engine.
//
// A text lies in the segment of its object. Only a record field's lies in that of a
// page, each of which has its own.
// The bodies lie in base/text/storage/, fields/ and search/.
#pragma once

#include "base/model/graphic.h"
#include "common/result.h"

namespace base {

struct PageSearch;
struct SEARCHCTX;
struct WALKCTX;

struct FieldRecord : GraphicRecord {
    Stored<uint16_t> font;  // in the book's font table
    Stored<uint16_t> text;  // near offset of its TEXTBLOCK; 0: none
    uint8_t alignment, spacing;
    Stored<int16_t> firstIndent, leftIndent, rightIndent, tabSpacing;  // page units
    Stored<uint16_t> lineTable;                                        // not 0: the engine keeps lines for it
    uint8_t baselines : 1;
    uint8_t activated : 1;  // the text can't be edited
    uint8_t drawTextDirect : 1;
    uint8_t overlapped : 1;      // other objects lie over its text
    uint8_t overlapUnknown : 1;  // that must be found out again
    uint8_t layoutStale : 1, layoutComplete : 1;
    uint8_t scrollsSideways : 1;
    uint8_t singleLine : 1, noWrap : 1;
    uint8_t selectsLines : 1, selectsSeveral : 1;
    uint8_t dropDown : 1;
    uint8_t disabled : 1;
    uint8_t tabType : 2;
    Stored<uint16_t> topLine;
    uint8_t border;
    uint8_t kept;
    Stored<uint16_t> hotwordCount, hotwordList;
};
static_assert(liesInPlace<FieldRecord>(60));

struct ComboBoxRecord : FieldRecord {
    Stored<RECT16> savedBounds;    // as they were last set, before the height was cut to one line
    Stored<uint16_t> items;        // near offset of a TEXTBLOCK; 0: none
    Stored<int16_t> selectedItem;  // -1: none
    Stored<uint16_t> lineCount;
    Stored<uint16_t> popup;  // index of its open list in the handle registry; 0: closed
    uint8_t sortItems : 1, scrollable : 1, : 3, popupOpen : 1, : 2;
};
static_assert(liesInPlace<ComboBoxRecord>(77));

// The owner of a record field's hotword is a near offset in the background's segment.
struct HotwordRecord : ScriptedRecord {
    uint8_t highlight : 1, pressed : 1;
    uint8_t style : 5;
    uint8_t disabled : 1;
};
static_assert(liesInPlace<HotwordRecord>(16));

struct TEXTBLOCK {
    Stored<uint16_t> runs, characters;  // near handles
};
static_assert(liesInPlace<TEXTBLOCK>(4));

// A page's text for one record field.
struct RecordTextBlock : TEXTBLOCK {
    Stored<uint32_t> recordFieldId;
    Stored<uint16_t> topLine;
};
static_assert(liesInPlace<RecordTextBlock>(10));

// The characters follow it.
struct TEXTDATA {
    Stored<uint16_t> capacity, length;
};

// The runs follow it.
struct TEXTRUNS {
    Stored<uint16_t> capacity, count;
};

// Characters of one format, up to the start of the next run.
struct TextRun {
    Stored<uint16_t> start;
    Stored<uint16_t> font;     // 1: the record's
    Stored<uint16_t> hotword;  // near offset; 0: none
    uint8_t specialKind : 2, hasColor : 1, isGraphic : 1, : 4;
    Stored<uint32_t> colorOrGraphic;
};
static_assert(liesInPlace<TextRun>(11));

// The argument of Property::ParagraphFormat. Page units.
struct PARAGRAPHFORMAT {
    int16_t leftIndent = 0, rightIndent = 0, firstIndent = 0;
    uint8_t alignment = 0, spacing = 0;
    bool decimalTabs = false;
    uint16_t tabSpacing = 0;
};

inline FieldRecord& fieldOf(OP object) { return *static_cast<FieldRecord*>(object); }
inline ComboBoxRecord& comboBoxOf(OP object) { return *static_cast<ComboBoxRecord*>(object); }

#pragma GCC visibility push(default)

// The holder is the layer in whose segment the block lies.

// Indents and tab spacing become such as the check of a book accepts. The defaults for new fields may be others.
void fitDistances(OP field);
// With its characters, its runs and all that they hold.
Result<void> wwFreeTextBlock(OP holder, uint16_t block);
// Its part in the walk through a book.
Result<void> wwWalkTextBlock(OP holder, uint16_t block, int forRecordField, uint32_t mode, WALKCTX* walk);
// Between the form that it has in layers up to version 512 and the present one; in a later layer both do nothing.
Result<void> wwTextBlockToHandle(OP block);
Result<void> wwTextBlockToNear(OP block);
// Enters its hotwords in the ID table of their layer, all or none, or takes them out.
Result<void> wwRegisterHotwords(OP block, int add);
// The pictures in its text. Without `load` they are only forgotten, after the block was read from a file.
int wwLoadInlineGraphics(OP block, ObjFile file, int load);
void wwFreeInlineGraphics(OP block);

// What the first object that matches has answered, or -1. Each is sent SearchField or SearchObject.
Result<ARG> searchPage(OP page, StoreMessage toObjects, SEARCHCTX* context, PageSearch* search);

#pragma GCC visibility pop

}
