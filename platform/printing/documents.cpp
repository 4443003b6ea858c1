// Printers' contexts and their documents. Each call draws on a surface of the sheet's size, which
// raster operations read, and on a PDF in memory. Only EndDoc lets that out: Qt neither tells
// of a full disk nor takes back what it has begun to write or spool.

#include "platform/inner/printer.h"

#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/inner/answer.h"
#include "platform/inner/dialog.h"
#include "platform/inner/filenames.h"
#include "platform/inner/made.h"
#include "platform/inner/pdf.h"
#include "platform/inner/profile.h"
#include "platform/inner/queue.h"
#include "platform/inner/surface.h"
#include "platform/inner/thread.h"
#include "platform/inner/wide.h"
#include "platform/input.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <QBuffer>
#include <QPainter>
#include <QProcess>

#include <algorithm>
#include <cstring>

namespace platform {
namespace {

// Takes a document from StartDoc through its pages to EndDoc or AbortDoc. It belongs to the Sheet,
// the surface of the printer's context, whose page points at the document's painter between
// StartPage and EndPage. The abort procedure runs inside these calls and may end the document, so
// StartPage and EndPage go on only when goesOn() still finds one. EndDoc takes the document off
// the sheet, completes the PDF and then writes it to a file or pipes it to lp.
TypedOn typedOn;  // while a document is printed

constexpr int rasterPrinter = 2;
constexpr int printerRasterCaps = 0x6A81;

QString qtText(std::string_view bytes) { return QString::fromStdU16String(Wide(bytes)); }

struct Document {
    std::string title;
    std::string path;  // empty: for the desktop's spooler
    // The order of these three matters. They are destroyed from the last to the first: the painter
    // before the writer it paints on, and that before the buffer it writes to.
    QBuffer bytes;
    Pdf writer{&bytes};
    QPainter painter;  // active from the first page on
};

// The surface of a printer's context. So the document ends with that, when nobody has ended it.
struct Sheet : Surface {
    Printer printer;
    DEVMODE settings;
    // False for a context that only answers questions; StartDoc refuses it.
    bool forOutput = false;
    ABORTPROC mayGoOn = nullptr;
    std::unique_ptr<Document> document;

    // Whitens the rectangle around all that was drawn since the last call and empties the dirty
    // region in the same step. With nothing drawn, the rectangle is empty and the loop doesn't
    // run.
    void wipe()
    {
        const QRect used = std::exchange(dirty, {}).boundingRect() & rect();
        for (int y = used.top(); y <= used.bottom(); y++)
            std::memset(row(y) + used.left(), 0xFF, size_t(used.width()) * sizeof(uint32_t));  // white
    }

    std::unique_ptr<Document> takeDocument()
    {
        // This points into the document, so it must not outlive it. A caller that drops the result
        // throws the document away.
        page = nullptr;
        return std::move(document);
    }

    // The procedure reads messages, whose handlers may end the document too.
    bool goesOn(HDC self)
    {
        // A refusal drops the document. The answer then depends on whether there still is one, not
        // on what the procedure said, for it may answer true after a handler has called AbortDoc.
        if (mayGoOn && !mayGoOn(self, 0))
            takeDocument();
        return document != nullptr;
    }
};

// Null for all but a printer's own context. Memory contexts are left out because their surface
// need not be a Sheet, which the cast relies on. The caller's shared pointer keeps the sheet alive
// even if a message handler deletes the context meanwhile.
std::shared_ptr<Sheet> sheetOf(HDC handle)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    const bool isPrinter =
        context && context->measures.technology == rasterPrinter && context->kind != Context::Kind::Memory;
    return isPrinter ? std::static_pointer_cast<Sheet>(context->surface) : nullptr;
}

QPageLayout layoutOf(const DEVMODE& settings)
{
    return {QPageSize(paperOf(settings).size),
            settings.dmOrientation == DMORIENT_LANDSCAPE ? QPageLayout::Landscape : QPageLayout::Portrait,
            {}};
}

// The printable area is the sheet less the border on each side. Letter at 300 pixels to the inch
// is 2550 by 3300; with a border of 75 that leaves 2400 by 3150, starting at 75, 75. In landscape
// the sheet's sides are swapped first.
Measures measuresOf(const Printer& printer, const DEVMODE& settings)
{
    const QSize paper = layoutOf(settings).fullRectPixels(printerPixelsPerInch).size();
    const int border = printer.borderPixels;
    return {.dpiX = printerPixelsPerInch,
            .dpiY = printerPixelsPerInch,
            .width = paper.width() - 2 * border,
            .height = paper.height() - 2 * border,
            .bits = 24,
            .colours = settings.dmColor == DMCOLOR_MONOCHROME ? 2 : -1,
            .rasterCaps = printerRasterCaps,
            .technology = rasterPrinter,
            .paperWidth = paper.width(),
            .paperHeight = paper.height(),
            .offsetX = border,
            .offsetY = border};
}

// "": the user has cancelled.
std::string askForFile(std::string_view title)
{
    if (isAnsweredByTest())
        return "C:" + GetEnvironmentVariable("VELLUMIA_HOME") + "/print.pdf";
    QString proposed = WithTrueNames(title);
    // Only ASCII letters that a file name can't have are dropped. If nothing is left of the title,
    // "print" is proposed.
    proposed.removeIf([](QChar letter) { return letter < u'\x80' && !isInNames(letter.toLatin1()); });
    // Takes the proposal into the dialog and brings the chosen path back.
    char path[MAX_PATH];
    CopyText(path, sizeof path, FileNameFromUtf8((proposed.isEmpty() ? "print" : proposed).toStdString() + ".pdf"));
    OPENFILENAME request{.hwndOwner = GetActiveWindow(),
                         .lpstrFilter = "PDF Files (*.pdf)\0*.pdf\0",
                         .lpstrFile = path,
                         .nMaxFile = sizeof path,
                         .lpstrTitle = "Print to File",
                         .Flags = OFN_OVERWRITEPROMPT | OFN_NOCHANGEDIR,
                         .lpstrDefExt = "pdf"};
    return GetSaveFileName(&request) ? path : "";
}

int writeToFile(const Document& document)
{
    const QByteArray& bytes = document.bytes.data();
    // Fewer bytes written than asked for count as a failure too. The last error has to be read
    // right afterwards, before another call can change it.
    const bool written = ReplaceFile(document.path, [&](HANDLE file) {
        uint32_t done = 0;
        return WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done) && done == bytes.size();
    });
    return written ? 1 : GetLastError() == ERROR_DISK_FULL ? SP_OUTOFDISK : SP_ERROR;
}

int handToSpooler(const Document& document, const Sheet& sheet, HDC printer)
{
    constexpr int millisecondsBetweenLooks = 100;
    QProcess spooler;
    // The arguments go as a list and through no shell, so a title may hold blanks and quotes. It
    // is the queue that lp knows, not the printer's name, which may have an addition.
    spooler.start(
        "lp",
        {"-d", qtText(sheet.printer.queue), "-t", WithTrueNames(document.title), "-n",
         QString::number(std::clamp<int>(sheet.settings.dmCopies, 1, mostCopies)), "-o", "collate=true", "-o",
         QString("media=") + paperOf(sheet.settings).name, "-o", "print-scaling=none", "-o",
         sheet.settings.dmColor == DMCOLOR_MONOCHROME ? "print-color-mode=monochrome" : "print-color-mode=color"});
    spooler.write(document.bytes.data());
    // lp reads its input to the end, so without this it would wait for more.
    spooler.closeWriteChannel();
    // A large document takes its time over a slow line, and `lp` gives up a silent server only after minutes.
    while (spooler.state() != QProcess::NotRunning && !spooler.waitForFinished(millisecondsBetweenLooks))
        if (sheet.mayGoOn && !sheet.mayGoOn(printer, 0)) {
            // The document has already left the sheet, so here it is the procedure's answer that
            // stops the job. The wait lets the process end before its object goes.
            spooler.kill();
            spooler.waitForFinished();
            return SP_USERABORT;
        }
    // Each look that ran out of time leaves an error behind, so only a failed start counts as one.
    // The exit code means something only after a normal exit.
    const bool taken = spooler.error() != QProcess::FailedToStart && spooler.exitStatus() == QProcess::NormalExit
        && spooler.exitCode() == 0;
    return taken ? 1 : SP_ERROR;
}

}

HDC PrinterContext(const char* name, const char* port, const void* settings, bool output)
{
    const std::optional<Printer> printer = findPrinter(name ? name : "");
    if (!printer)
        return 0;
    const auto sheet = std::make_shared<Sheet>();
    sheet->printer = *printer;
    // Another port than a file's is ignored in favour of the printer's own.
    if (port && PrintsToFile(port))
        sheet->printer.port = port;
    sheet->settings = settings ? *static_cast<const DEVMODE*>(settings) : printer->defaults;
    sheet->forOutput = output;
    const Measures measures = measuresOf(*printer, sheet->settings);
    // A context for information has no pages to draw, so one pixel is enough, while its measures
    // still describe the full sheet.
    const auto pixels = MakeSurface(output ? measures.paperWidth : 1, output ? measures.paperHeight : 1, false);
    if (!pixels)
        return 0;
    // Moves the pixels into the base part only; the printer and the settings stored above stay.
    static_cast<Surface&>(*sheet) = std::move(*pixels);
    // Marks the full sheet as drawn on, so that the first StartPage whitens all of it.
    sheet->dirty = sheet->rect();

    // The border of a file keeps headers off the edge. What lies there is drawn all the same.
    const QRect printable(measures.offsetX, measures.offsetY, measures.width, measures.height);
    const QRect visible = !output ? QRect() : PrintsToFile(sheet->printer.port) ? sheet->rect() : printable;
    const HDC handle = MakeContext(sheet, {printable.x(), printable.y()}, visible, measures);
    if (const std::shared_ptr<Context> context = ContextOf(handle); context && !output)
        context->kind = Context::Kind::Information;
    return handle;
}

int SetAbortProc(HDC printer, ABORTPROC procedure)
{
    const std::shared_ptr<Sheet> sheet = sheetOf(printer);
    if (!sheet)
        return SP_ERROR;
    // Stays with the context for later documents too; with null nobody is asked.
    sheet->mayGoOn = procedure;
    return 1;
}

void ReadMessagesWhilePrinting(HWND dialog, bool& cancelled)
{
    // A job works between its looks, so it is not made to rest as a loop that only looks is.
    queueOfThread().emptyPeeks = 0;
    // The flag is the caller's, and a handler may set it while a message is dispatched, so it is
    // looked at before each message.
    for (MSG message; !cancelled && PeekMessage(&message, 0, 0, 0, PM_REMOVE);) {
        if (message.message == WM_QUIT) {
            // The message was taken from the queue, so it is posted again for the program's main
            // loop to end as well.
            PostQuitMessage(int(message.wParam));
            cancelled = true;
        } else if (!dialog || !(typedOn.takes(dialog, message) || IsDialogMessage(dialog, &message))) {
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }
}

int StartDoc(HDC printer, const DOCINFO* description)
{
    const std::shared_ptr<Sheet> sheet = sheetOf(printer);
    // One document at a time: a second start fails until the first has ended.
    if (!sheet || !sheet->forOutput || sheet->document)
        return SP_ERROR;
    // It reaches the sheet only at the end, so a cancelled question for the file leaves the
    // context ready for another start.
    auto document = std::make_unique<Document>();
    document->title = description->lpszDocName ? description->lpszDocName : "";
    if (const std::string& port = sheet->printer.port; description->lpszOutput || PrintsToFile(port)) {
        document->path = description->lpszOutput ? description->lpszOutput
            : NamesFile(port)                    ? port
                                                 : askForFile(document->title);
        // This can't be left to EndDoc, which takes an empty path for the spooler.
        if (document->path.empty())
            return SP_USERABORT;
    }
    typedOn = {};
    document->bytes.open(QIODevice::WriteOnly);
    document->writer.setTitle(WithTrueNames(document->title));
    document->writer.setCreator("Vellumia");
    document->writer.setResolution(printerPixelsPerInch);
    // The same layout that measuresOf() uses, so the page of the PDF and the context's measures
    // agree.
    document->writer.setPageLayout(layoutOf(sheet->settings));
    sheet->document = std::move(document);
    return 1;
}

int StartPage(HDC printer)
{
    const std::shared_ptr<Sheet> sheet = sheetOf(printer);
    if (!sheet || !sheet->document)
        return SP_ERROR;
    // A page that is already open stays as it is, and the procedure isn't asked again.
    if (sheet->page)
        return 1;
    // Must come before the reference below is taken, since it may destroy the document.
    if (!sheet->goesOn(printer))
        return SP_APPABORT;
    Document& document = *sheet->document;
    // begin() opens the first page by itself; newPage() there would leave an empty one in front.
    if (!(document.painter.isActive() ? document.writer.newPage() : document.painter.begin(&document.writer)))
        return SP_ERROR;
    // As JPEG, hatches would lose their colour.
    document.painter.setRenderHint(QPainter::LosslessImageRendering);
    sheet->wipe();
    sheet->page = &document.painter;
    return 1;
}

int EndPage(HDC printer)
{
    const std::shared_ptr<Sheet> sheet = sheetOf(printer);
    // Closes the page and finds out whether one was open, in one step.
    if (!sheet || !std::exchange(sheet->page, nullptr))
        return SP_ERROR;
    // After a lack of memory the document is still there, and the caller has to end or abort it.
    // After an abort it is gone.
    return !sheet->goesOn(printer) ? SP_APPABORT : IsMemoryShort() ? SP_OUTOFMEMORY : 1;
}

int EndDoc(HDC printer)
{
    const std::shared_ptr<Sheet> sheet = sheetOf(printer);
    // Taken off first, so that a handler that runs during spooling finds no document to end a
    // second time. It is freed on each way out. A page still open is closed with it.
    const std::unique_ptr<Document> document = sheet ? sheet->takeDocument() : nullptr;
    if (!document)
        return SP_ERROR;
    // The painter starts with the first page; without one there is nothing to hand on, and that
    // counts as success.
    if (!document->painter.isActive())
        return 1;
    // Completes the PDF; the buffer must not be read before.
    if (!document->painter.end())
        return SP_ERROR;
    return document->path.empty() ? handToSpooler(*document, *sheet, printer) : writeToFile(*document);
}

int AbortDoc(HDC printer)
{
    const std::shared_ptr<Sheet> sheet = sheetOf(printer);
    if (!sheet)
        return SP_ERROR;
    // The PDF is only in memory until EndDoc, so dropping it is enough. Without a document this
    // succeeds too.
    sheet->takeDocument();
    return 1;
}

int Escape(HDC printer, int escape, int inputSize, const void* input, void* output)
{
    constexpr int known[] = {NEWFRAME, QUERYESCSUPPORT, GETPHYSPAGESIZE, GETPRINTINGOFFSET, GETTECHNOLOGY};
    if (!sheetOf(printer))
        return 0;
    const Measures& measures = ContextOf(printer)->measures;
    switch (escape) {
    case NEWFRAME:
        // StartPage does nothing when a page is open, so this ends that page. Otherwise it puts
        // out an empty one.
        if (const int started = StartPage(printer); started < 0)
            return started;
        return EndPage(printer);
    case QUERYESCSUPPORT:
        // The size is checked before the number is read.
        return inputSize >= int(sizeof(int)) && std::ranges::count(known, *static_cast<const int*>(input));
    case GETPHYSPAGESIZE:
        *static_cast<POINT*>(output) = {measures.paperWidth, measures.paperHeight};
        return 1;
    case GETPRINTINGOFFSET:
        *static_cast<POINT*>(output) = {measures.offsetX, measures.offsetY};
        return 1;
    case GETTECHNOLOGY:
        // The caller's buffer must have room for the name and its final zero.
        std::strcpy(static_cast<char*>(output), printerDriver);
        return 1;
    }
    return 0;
}

}
