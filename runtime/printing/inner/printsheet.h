// Paper, the sheets that are drawn for printer and preview alike, and the pages that go on them.
#pragma once

#include "base/model/store.h"
#include "platform/print.h"
#include "runtime/printing/inner/printrecords.h"
#include "util/units.h"

#include <deque>
#include <memory>

namespace runtime {

constexpr int twipsPerInch = 1440;

constexpr int widthOf(const RECT& rect) { return rect.right - rect.left; }
constexpr int heightOf(const RECT& rect) { return rect.bottom - rect.top; }

struct Paper {
    SIZE perInch;
    SIZE pixels;
    RECT printablePixels;  // from the paper's corner
};

// These answer page units.
SIZE GetPrinterPageSize(const Paper& paper);
// What can't be printed on.
Margins GetPrinterMargins(const Paper& paper);
// The custom ones, or else the printer's.
Margins EffectiveMargins(const Paper& paper);
// What they leave, from the paper's corner.
RECT insideMargins(const Paper& paper, const Margins& margins);

// In whole inches.
bool IsPortraitPaper(const Paper& paper);

// Owns a printer's context.
class PrinterDevice {
public:
    enum class Use { Measuring, Printing };

    explicit PrinterDevice(HDC context);
    ~PrinterDevice() { DeleteDC(context_); }
    PrinterDevice(const PrinterDevice&) = delete;
    PrinterDevice& operator=(const PrinterDevice&) = delete;

    HDC context() const { return context_; }
    const Paper& paper() const { return paper_; }

private:
    HDC context_;
    Paper paper_;
};

// The printer that the profile names. Null: there is none, and the user has been told.
std::unique_ptr<PrinterDevice> OpenPrinterDC(PrinterDevice::Use use);
// "Office", or "PDF on /home/anna/may.pdf". Other ports tell people nothing.
std::string FormatPrinterName(const PrinterEntry& printer);

// As the user has chosen them in Print Setup; nothing: the printer's defaults.
extern std::optional<DEVMODE> printerSettings;

std::optional<Paper> currentPaper();

// A further instance of the store for the current book, so that the viewer's own keeps its page.
class ClonedView {
public:
    explicit ClonedView(CDBCLIENTPROC client);
    ~ClonedView();
    ClonedView(const ClonedView&) = delete;
    ClonedView& operator=(const ClonedView&) = delete;

    explicit operator bool() const { return instance_ != 0; }
    CDBID operator*() const { return instance_; }

private:
    CDBID instance_;
};

// Before a job or a preview: the view that it draws through. Nothing can be undone afterwards.
Result<std::unique_ptr<ClonedView>> PreparePrinting();

// Puts the metrics of util/units.h back at the end of a scope.
class [[nodiscard]] MetricsKept {
public:
    MetricsKept() { GetGDIMetrics(&before_); }
    ~MetricsKept() { RestoreGDIMetrics(&before_); }
    MetricsKept(const MetricsKept&) = delete;
    MetricsKept& operator=(const MetricsKept&) = delete;

private:
    GDIMETRICS before_;
};

// While it lives, texts are laid out and drawn with fonts of their own. Nothing may paint a window meanwhile.
class [[nodiscard]] PrinterFonts {
public:
    PrinterFonts();
    ~PrinterFonts();
    PrinterFonts(const PrinterFonts&) = delete;
    PrinterFonts& operator=(const PrinterFonts&) = delete;

    explicit operator bool() const { return made_; }

private:
    MetricsKept metrics_;
    HDC screen_;
    bool made_;
};

struct Sheet {
    HDC device = 0;
    Paper paper;
    RECT area;  // where the paper lies, in the device's pixels
    OutputMode mode = OutputMode::Printer;
    CDBID view = 0;
    int number = 1;
    // Of the pages or records on it: wider than those of the settings where header or footer need more room.
    Margins margins = EffectiveMargins(paper);

    bool isPreview() const { return mode != OutputMode::Printer; }
    // From page units to the device's pixels.
    int width(int twips) const { return MulDiv(twips, widthOf(area), GetPrinterPageSize(paper).cx); }
    int height(int twips) const { return MulDiv(twips, heightOf(area), GetPrinterPageSize(paper).cy); }
    int x(int twips) const { return area.left + width(twips); }
    int y(int twips) const { return area.top + height(twips); }
    SIZE gutters() const { return {width(settings.gutterWidth), height(settings.gutterHeight)}; }
    // What the margins leave, in page units from the corner of the paper, and in the pixels of the device.
    RECT inside() const { return insideMargins(paper, margins); }
    RECT printable() const;
};

// What is printed on one sheet after the other.
class Printout {
public:
    virtual ~Printout() = default;

    // Whether another sheet follows. It may run scripts.
    virtual Result<bool> prepareSheet() = 0;
    // PrintingFailed: the settings leave no room.
    virtual Status draw(Sheet& sheet) = 0;
};

// The pages of the current book that the settings select, in their order.
class PageSelection {
public:
    static constexpr int noLimit = 0x10000;

    ~PageSelection();

    // An empty reference at the end. Failed: the user has been told that the condition is none.
    Result<Reference> NextSelectedPage();

private:
    friend Result<std::unique_ptr<PageSelection>> BeginPageSelection(int mostPages);

    PageSelection() = default;
    Reference NextPageRef();
    Result<bool> PageMatchesCondition(VALUE page) const;

    Reference book_;
    int next_ = 0, last_ = 0, pagesLeft_ = 0;
    std::optional<uint32_t> background_;
    HGLOBAL condition_ = 0;
};

// BadValue: the book has no such range. The limit counts the pages that fail the condition too.
Result<std::unique_ptr<PageSelection>> BeginPageSelection(int mostPages = PageSelection::noLimit);

// 0 when it can't be told.
int pageCount();

// How the pages of one sheet lie on it.
struct SheetFit {
    int down = 0, across = 0;
    SIZE cell;  // the device's pixels, for the largest page
};

// Pictures of pages, several on a sheet.
class PagePrintout : public Printout {
public:
    enum class Drawn : bool { Pages, FramesOnly };

    explicit PagePrintout(std::unique_ptr<PageSelection> selection, Drawn drawn = Drawn::Pages)
        : selection_(std::move(selection)), drawn_(drawn)
    {
    }

    Result<bool> prepareSheet() override;
    Status draw(Sheet& sheet) override;

    // Of the last sheet.
    const SheetFit& arrangement() const { return arrangement_; }

private:
    struct SheetSlot {
        Reference page;
        SIZE size;  // page units
    };

    Status drawSlot(const Sheet& sheet, const SheetSlot& slot, const RECT& cell, int zoom) const;

    std::unique_ptr<PageSelection> selection_;
    Drawn drawn_;
    std::deque<SheetSlot> slots_;  // those that a sheet has no room for begin the next
    SheetFit arrangement_;
};

// Whether there is the memory for a bitmap of the current page, as the preview draws it.
bool hasRoomForPageBitmap();

}
