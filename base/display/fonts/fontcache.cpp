// The table of fonts, and the printer's fonts beside it: as many, but only those that were
// made for the printer so far.

#include "base/display/fontcache.h"

#include "base/display/inner/fontmaking.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "common/guards.h"
#include "platform/font.h"
#include "platform/text.h"
#include "util/config.h"
#include "util/units.h"

#include <deque>
#include <optional>

namespace base {
namespace {

// Gives a font to each pair of description and book and counts its uses; the index is the position
// in the table plus 1. Locking only reserves an entry, and the first call that needs the font or
// its measures has it made through ensureScreenEntry. For a print job CreatePrinterFontCache comes
// first, then CreatePrinterFont for each index, and FreePrinterFonts at the end; SwapSavedFonts
// changes sides in between. Both tables are kept in step, so that one index serves for both.
constexpr size_t mostFonts = UINT16_MAX;  // that an index names

struct FontTables {
    std::deque<FONTENTRY> screen;  // entries never move
    std::optional<std::vector<PrinterFont>> printer;
    bool swappedBack = false;  // the screen's fonts are current although there are the printer's
    uint8_t waitingLeadByte = 0;
} tables;

// Index 0, one past the end and one whose last use has ended all give null, so callers need no
// checks of their own.
FONTENTRY* findScreenEntry(uint16_t index)
{
    const bool inUse = index >= 1 && index <= tables.screen.size() && tables.screen[index - 1].uses > 0;
    return inUse ? &tables.screen[index - 1] : nullptr;
}

// The index fits the printer's table as well, because FontTableLock lengthens it before the
// screen's.
PrinterFont* findPrinterFont(uint16_t index)
{
    return tables.printer && findScreenEntry(index) ? &(*tables.printer)[index - 1] : nullptr;
}

void freeEntry(FONTENTRY& entry)
{
    DeleteObject(entry.screenFont);
    // Sets uses to 0 too, which marks the entry as free for FontTableLock.
    entry = {};
}

void freePrinterFont(PrinterFont& font)
{
    DeleteObject(font.font);
    DeleteObject(font.pageFont);
    font = {};
}

FONTENTRY* ensureScreenEntry(uint16_t index)
{
    FONTENTRY* entry = findScreenEntry(index);
    if (!entry || entry->screenFont)
        return entry;

    const HDC dc = CreateCompatibleDC(0);
    if (!dc)
        return nullptr;
    GDIMETRICS before;
    GetGDIMetrics(&before);
    // InitMetrics changes the conversion of units for the whole process, so the earlier state is
    // put back on every way out.
    AtExit putBack([&] {
        RestoreGDIMetrics(&before);
        DeleteDC(dc);
    });
    // The entry outlives a print job, whose zoom must not stay in it.
    InitMetrics(dc, 0, 0, 100, 0);
    // After a failure screenFont is still 0, and the next call tries again.
    return makeScreenFont(*entry, dc) ? entry : nullptr;
}

}

uint16_t CdbLockFont(STATUS* status, uint16_t instance, const FDESC* description)
{
    return answer(status, [&]() -> Result<uint16_t> {
        TRY(enterContext(instance));
        if (!storeContext.book || storeContext.thread->attached == Attached::NoBook)
            return Status::WrongState;
        return FontTableLock(storeContext.book, description);
    });
}

uint16_t FontTableLock(OP book, const FDESC* description)
{
    auto& entries = tables.screen;
    auto entry = std::ranges::find_if(entries, [&](const FONTENTRY& e) {
        return e.uses > 0 && e.owner == book && FontDescEqual(description, &e.description);
    });
    // A freed entry is taken before the table grows, so an index may come to name another font
    // once its last use has ended.
    if (entry == entries.end())
        entry = std::ranges::find(entries, 0, &FONTENTRY::uses);
    if (entry == entries.end()) {
        if (entries.size() == mostFonts)
            return 0;
        if (tables.printer)
            tables.printer->resize(entries.size() + 1);
        entries.emplace_back();
        // Adding to a deque makes its iterators invalid, though not the addresses of entries, so
        // the position is taken anew.
        entry = entries.end() - 1;
    }
    if (entry->uses++ == 0) {
        entry->description = *description;
        entry->description.setFace(description->face());
        entry->owner = book;
    }
    return uint16_t(entry - entries.begin() + 1);
}

void UnlockFont(uint16_t index)
{
    FONTENTRY* const entry = findScreenEntry(index);
    // Must be looked up before the entry is freed, since findPrinterFont finds nothing for an
    // entry without uses.
    PrinterFont* const printed = findPrinterFont(index);
    if (!entry || --entry->uses > 0)
        return;
    freeEntry(*entry);
    if (printed)
        freePrinterFont(*printed);
}

const FONTENTRY* GetFontEntry(uint16_t index) { return ensureScreenEntry(index); }

HFONT GetFontHandle(uint16_t index)
{
    // Printer fonts aren't made on demand: until CreatePrinterFont has been called for the index,
    // the answer is 0.
    if (PrinterFontsActive()) {
        const PrinterFont* const font = findPrinterFont(index);
        return font ? font->font : 0;
    }
    const FONTENTRY* const entry = ensureScreenEntry(index);
    return entry ? entry->screenFont : 0;
}

HFONT FmGetPageFontHandle(uint16_t index)
{
    const PrinterFont* const font = PrinterFontsActive() ? findPrinterFont(index) : nullptr;
    if (const FONTENTRY* const entry = findScreenEntry(index); entry && !entry->screenFont && !PrinterFontsActive())
        internalError(2643);
    return font ? font->pageFont : 0;
}

int FontAscent(uint16_t index)
{
    const FONTENTRY* const entry = GetFontEntry(index);
    return entry ? entry->ascent : 0;
}

int FontDescent(uint16_t index)
{
    const FONTENTRY* const entry = GetFontEntry(index);
    return entry ? entry->descent : 0;
}

// The waiting byte is shared by all indexes, so both calls for a character must follow each other.
// For 0x8A 0xBF, where 0x8A is a lead byte, the first call answers 0 and the second the width of
// the pair. The exchange clears the byte, so the call after that starts afresh.
int FontCharWidth(uint16_t index, uint8_t byte)
{
    const uint8_t lead = std::exchange(tables.waitingLeadByte, 0);
    if (!lead && IsDBCSLeadByte(byte)) {
        tables.waitingLeadByte = byte;
        return 0;
    }
    const char character[] = {char(lead ? lead : byte), char(byte)};
    const FONTENTRY* const entry = GetFontEntry(index);
    return entry ? FontEntryGetCharWidth(entry, character, WidthSet::Screen) : 0;
}

int FontEntryGetCharWidth(const FONTENTRY* entry, const char* bytes, WidthSet set)
{
    const FontWidths& widths = entry->widths[size_t(set)];
    const uint8_t first = uint8_t(bytes[0]);
    if (widths.fixed)
        return widths.fixed;
    if (!IsDBCSLeadByte(first))
        return widths.single[first];
    // Rows have 256 widths. A lead byte two above firstLeadByte with second byte 0x40 is found at
    // 2 * 256 + 64 = 576.
    return widths.pairs.empty() ? widths.sample : widths.pairs[(first - firstLeadByte) * 256 + uint8_t(bytes[1])];
}

bool FontDescEqual(const FDESC* a, const FDESC* b)
{
    constexpr uint8_t styleThatCounts = FDESC::Emphasis | FDESC::ScriptPosition;
    // Pitch and charset don't count for dialog faces, because makeFont ignores them there.
    return a->size == b->size && ((a->style ^ b->style) & styleThatCounts) == 0 && lstrcmpi(a->face(), b->face()) == 0
        && (isDialogFace(a->face()) || (a->pitchAndFamily == b->pitchAndFamily && a->charset == b->charset));
}

void FontTableRebuildForScreen(OP book)
{
    // Entries whose font hasn't been made yet aren't marked scalable. They take the new resolution
    // when they are made.
    for (FONTENTRY& entry : tables.screen)
        if (entry.uses > 0 && entry.owner == book && entry.scalable)
            measureAtPageResolution(entry);
}

void measureFontsAnew()
{
    for (FONTENTRY& entry : tables.screen) {
        // Description, owner and uses survive, so indexes stay good. With screenFont back at 0,
        // the next call of ensureScreenEntry makes and measures the font again.
        FONTENTRY unmeasured;
        unmeasured.description = entry.description;
        unmeasured.owner = entry.owner;
        unmeasured.uses = entry.uses;
        freeEntry(entry);
        entry = std::move(unmeasured);
    }
}

int CreatePrinterFontCache(HDC screen)
{
    FreePrinterFonts(screen);
    tables.printer.emplace(tables.screen.size());
    return 1;
}

int CreatePrinterFont(HDC printer, uint16_t index, int match)
{
    PrinterFont* const font = findPrinterFont(index);
    if (!font)
        return 0;
    if (font->font)
        return 1;

    const int level = SaveDC(printer);
    AtExit restore([&] { RestoreDC(printer, level); });
    // makePrinterFont converts heights to pixels of the conversion device, so that must be the
    // printer by now. The mapping is restored on return, but the conversion device stays until
    // FreePrinterFonts.
    SetMapMode(printer, MM_TEXT);
    SetConversionDC(printer);

    *font = makePrinterFont(*findScreenEntry(index), printer);
    if (font->font && font->pageFont && (!match || matchPageFont(*font, printer)))
        return 1;
    // A half-made pair is dropped, so font->font is 0 and a later call starts over.
    freePrinterFont(*font);
    return 0;
}

int SwapSavedFonts()
{
    if (!tables.printer)
        return 0;
    tables.swappedBack = !tables.swappedBack;
    return 1;
}

bool PrinterFontsActive() { return tables.printer && !tables.swappedBack; }

int FreePrinterFonts(HDC screen)
{
    if (!tables.printer)
        return 0;
    std::ranges::for_each(*tables.printer, freePrinterFont);
    tables.printer.reset();
    tables.swappedBack = false;
    SetConversionDC(screen);
    return 1;
}

}
