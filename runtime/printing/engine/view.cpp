// What printing borrows from the store: an instance of its own, and a second table of fonts.

#include "runtime/printing/inner/printsheet.h"

#include "base/display/fontcache.h"
#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/model/pagerequests.h"
#include "base/model/undo.h"
#include "base/tables/notice.h"
#include "platform/window.h"
#include "runtime/printing/inner/printjob.h"
#include "runtime/printing/printreport.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/preview.h"

namespace runtime {
namespace {

// The range of the preview ends where it did.
void followPageList(PageListChange change)
{
    if (change == PageListChange::Inserted)
        settings.lastPage++;
    else if (change == PageListChange::Deleted && settings.lastPage > settings.firstPage)
        settings.lastPage--;
}

}

ClonedView::ClonedView(CDBCLIENTPROC client)
{
    const Result<CDBID> clone = ask(ZaCdbCloneInstance, currentViewer().instance, client);
    instance_ = clone ? *clone : 0;
    // Else the store would take what it draws for this one as painted in the viewer's window.
    (void)ask(CdbRegisterInstWindow, instance_, HWND{0}, currentViewer().viewerRef);
}

ClonedView::~ClonedView()
{
    if (!instance_)
        return;
    STATUS unheard;
    CdbViewNone(&unheard, instance_);
    CdbFileClose(&unheard, instance_, 1);
    CdbDestroyInstance(&unheard, instance_);
}

Result<std::unique_ptr<ClonedView>> PreparePrinting()
{
    TRY(ask(ZaCdbSendUndo, currentViewer().instance, UndoCommand::Discard));
    auto view = std::make_unique<ClonedView>(PreviewNotifyProc);
    if (!*view)
        return Status::NoMemory;
    forgetDateAndTime();
    return view;
}

PrinterFonts::PrinterFonts() : screen_(GetDC(0)), made_(CreatePrinterFontCache(screen_) != 0) {}

PrinterFonts::~PrinterFonts()
{
    if (made_)
        FreePrinterFonts(screen_);
    ReleaseDC(0, screen_);
}

ARG PreviewNotifyProc(Notice notice, ARG argument, const NoticeBlock* block)
{
    switch (notice) {
    case Notice::Paint:
        // Only what was asked for with a context: this instance has no window.
        if (PAINTREC record = *pointerIn<const PAINTREC>(argument); record.hdc)
            record.callback(&record, &record.rect, SRCCOPY);
        return 1;
    case Notice::GetMapping:
        *pointerIn<POINT>(argument) = {};
        *pointerIn<uint16_t>(block->second) = 1;
        return 1;
    case Notice::PageListChanged:
        if (state.previewed && !jobIsActive())
            followPageList(PageListChange{LOWORD(block->second)});
        return 1;
    // The viewer would take these for news of its own page.
    case Notice::ViewChanged:
    case Notice::DrawResizeHandle:
    case Notice::SetCaret:
    case Notice::PageSizeChanged:
    case Notice::SelectionChanged:
    case Notice::FocusChanged:
    case Notice::UndoChanged:
    case Notice::PaletteChanged:
    case Notice::FocusRectangle:
    case Notice::WantTicks:
    case Notice::EndMouseTracking:
    // It has no window for controls either.
    case Notice::RefusesControls:
        return 1;
    default:
        const NoticeBlock forViewer{block->second, currentViewer().hwndClient};
        return ZarandNotifyProc(notice, argument, &forViewer);
    }
}

}
