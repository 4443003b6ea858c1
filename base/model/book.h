// The book record: the root of a book file. It owns the lists of pages and backgrounds
// with their name indexes, the window segment with the viewers (viewer.h), fonts, print
// settings and whatever else the whole book has. Its messages: pagerequests.h.
// The bodies lie in base/books/book/.
#pragma once

#include "base/model/fonts.h"
#include "base/model/pagerequests.h"
#include "common/result.h"

#include <array>
#include <string>

namespace base {

struct BookEntry;

enum class LayerList : uint16_t { Pages, Backgrounds };

// One of the book's two lists.
struct LayerListHead {
    Stored<uint32_t> nextNumber;
    Stored<uint16_t> count;
    Stored<uint16_t> directory;  // near offset
    Stored<uint16_t> nameIndex;  // near offset
};

enum class SaveOnClose : uint8_t { System, Yes, No, Ask };

// Fields without another word are near offsets, with 0 for none.
struct BookRecord {
    Stored<uint16_t> passwords[3];
    Stored<OH> hiddenPage;  // holds header and footer; 0 until it is asked for
    LayerListHead pages, backgrounds;
    Stored<int16_t> height, width;  // of the pages, page units
    uint8_t scriptForm : 2;
    uint8_t captionShown : 1;
    uint8_t : 1;
    SaveOnClose saveOnClose : 2;
    uint8_t solidColorsEnabled : 2;
    uint8_t hotwordStyle : 5;
    uint8_t keepMenuBar : 1;
    uint8_t : 2;
    Stored<uint16_t> script;
    Stored<uint16_t> userProperties;  // near handle
    Stored<uint16_t> fontTable;
    Stored<uint16_t> customColors;  // CustomColors
    Stored<uint16_t> wordWrapUnitsLow;
    Stored<OH> windowSegment;
    uint8_t reserved[2];
    Stored<uint16_t> palette;        // stored id of a resource
    Stored<uint16_t> wordWrapUnits;  // page units to the pixel that fonts are made for; 0: the screen's
    Stored<COLORREF> hotwordColor;
    Stored<uint16_t> printBlocks[3];  // each a length of 16 bits and that many bytes
    uint8_t reservedToo[8];
    Stored<uint16_t> sharedScript;  // StoredResourceRef
    Stored<uint16_t> extra;         // near handle of a BookExtra
    Stored<uint32_t> mainViewer;    // its id

    LayerListHead& list(LayerList which) { return which == LayerList::Pages ? pages : backgrounds; }
};
static_assert(liesInPlace<BookRecord>(82));

inline BookRecord& bookOf(OP book) { return *static_cast<BookRecord*>(book); }

using CustomColors = std::array<Stored<COLORREF>, 64>;

// What later versions have added to a book. BookExtraEnsure brings it up to date.
struct BookExtra {
    static constexpr uint16_t currentVersion = 5;

    Stored<uint16_t> version = currentVersion;
    Stored<uint16_t> controlStyle;
    // Version 2
    Stored<uint32_t> widgetStamp;
    // 3
    Stored<FontId> defaultFont;
    // 4
    Stored<COLORREF> defaultStrokeColor, defaultFillColor = 0xFFFFFF;
    // 5
    Stored<uint16_t> extraBits = 0xFFFF;
    uint8_t saveOptionA : 1 = 0, saveOptionB : 1 = 0, : 6;
    uint8_t unused = 0;
};
static_assert(liesInPlace<BookExtra>(22));

// What a new book starts with.
struct BookDefaults {
    int16_t width = 0, height = 0;  // page units
    FDESC font;
    COLORREF strokeColor = 0, fillColor = 0xFFFFFF;
};

// First argument of Initialise to a book.
struct BookCreation {
    ObjFile file = 0;
    OH book = 0;
    const BookDefaults* defaults = nullptr;
};

// Property::Password. A get takes buffer size << 16 | kind and the buffer, a set the kind and the text.
enum class PasswordKind : uint16_t { Author = 1, Save, Open };

// Second argument of a get of PrintSettings, PrintCondition or ReportFields. A set takes bytes and their count.
struct PrintBlock {
    uint32_t length = 0;
    HGLOBAL block = 0;  // the caller's to free; 0: the book has none
};

// Lower half of the first argument of Property::FontList, which answers a new global block.
enum class FontListKind : uint16_t { Used = 1, Embedded };

#pragma GCC visibility push(default)

ARG BookMsgProc(STATUS* status, OP book, StoreMessage message, ARG first, ARG second);
ARG BookGetProp(STATUS* status, OP book, Property property, ARG first, ARG second);
ARG BookSetProp(STATUS* status, OP book, Property property, ARG first, ARG second);

// With one page, its background and the main viewer. The file's class table must be there.
Result<OH> BookNewRecord(ObjFile file, const BookDefaults* defaults);

// Rebuilds the lists of a book that still has them in their first form.
Result<void> upgradeBookLists(OP book);

Result<uint32_t> BookExtraSize(const void* extra);
// Good until the book's segment changes. A book that was unchanged still is.
Result<BookExtra*> BookExtraEnsure(OP book);
// Raises the widget stamp, and tells the book's loaded layers.
Result<void> BookBumpCounter(OP book);

// The lists. Whoever inserts or removes keeps the count and the next number right himself, afterwards.
Result<void> BookListInsert(OP book, const LayerCreation* layer, LayerList list, uint16_t position);
Result<int> BookListRemove(OP book, LayerList list, uint16_t position);
Result<void> BookListEntryAt(OP book, LayerList list, ListEntry* out, uint16_t position);
// A new list of values for scripts; emptyValue when the book isn't loaded. Pages may be those of one background.
Result<VALUE> listBookLayers(OP book, ENVPACKET* packet, LayerList list, uint32_t background);
// Counted afresh.
Result<uint32_t> countPagesOf(OP book, uint32_t background);

// The name indexes. Only 32 characters of a name count, and case doesn't. Of several layers with
// one name the one that was entered first is found.
uint32_t NameHash(const char* name);
Result<OH> NameTableFind(OP book, LayerList list, const char* name);
Result<void> NameTableAdd(OP book, LayerList list, OP layer, const char* name);
// From the name that the layer's record has now; the caller then puts the new one there. Each may be empty.
Result<void> NameTableRename(OP book, LayerList list, OP layer, const char* newName);

// The records that lists and indexes consist of.
ARG PTableMsgProc(STATUS* status, OP chunk, StoreMessage message, ARG first, ARG second);
ARG PTableGetProp(STATUS* status, OP chunk, Property property, ARG first, ARG second);
ARG NameTableMsgProc(STATUS* status, OP bucket, StoreMessage message, ARG first, ARG second);

// Puts the book's folder and the roots of the CD drives in the place of "<BookPath>" and "<CDROM>",
// and turns all to lower case.
int ConvertToRuntimeMediaPath(STATUS* status, const char* bookFolder, char* paths, uint32_t size);

// The file that a clip names, as the book finds it when its own lies at `place`: along its media path, or beside
// itself, whatever the current folder is. "": none.
std::string fileOfClip(const BookEntry& book, const std::string& place, const std::string& name);
// How the book names, from `place`, the file that a clip of the book `holder` names so. What isn't found may still
// come.
std::string clipFileFrom(const BookEntry& book, const std::string& place, const BookEntry& holder,
                         const std::string& name);

// Counts its calls for Property::ViewerCount.
bool EnumWinsOfBook(OP viewer, void* context);

#pragma GCC visibility pop

constexpr uint32_t mediaPathSize = 1000;  // with its NUL

}
