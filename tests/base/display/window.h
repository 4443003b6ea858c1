// A window on a book, painted the way the runtime paints its viewers, and the shapes to put there.
#pragma once

#include "base/display/damage.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "platform/image.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tests/base/book.h"
#include "tests/base/shapeclasses.h"
#include "util/units.h"

#include <map>

enum class Images { Shared, Own };

// Painting makes a round trip: WM_PAINT arrives in procedure(), which hands the area to
// CdbPaintClient; the runtime answers with a paint notice to receive(), and paint() lets the
// record's callback draw. Changes to the book can cause the same notice without a WM_PAINT. Both
// static functions find their object by its window handle.
class PageWindow {
public:
    PageWindow(const TestBook& book, SIZE pixels, ImageModel model, Images images = Images::Own)
    {
        static const WNDCLASS description{.lpfnWndProc = procedure, .lpszClassName = "Page"};
        // Static, so the window class is registered once however many windows are made.
        static const ATOM registered = RegisterClass(&description);
        REQUIRE(registered);
        window = CreateWindowEx(0, "Page", "", WS_POPUP | WS_VISIBLE, 0, 0, pixels.cx, pixels.cy, 0, 0, 0, nullptr);
        instance = must(ask(CdbCreateInstance, receive, images == Images::Own, uint8_t(model)));
        // Has to precede the calls that can send notices, because receive() looks the window up
        // with at(), which throws for an unknown one.
        all_[window] = this;
        must(ask(CdbSetImageMemoryModel, instance, uint16_t(model)));
        must(ask(CdbRegisterInstWindow, instance, window, noValue));
        must(ask(CdbFileClone, instance, book.instance));
        show(0);
        UpdateWindow(window);
    }
    ~PageWindow()
    {
        (void)ask(CdbViewNone, instance);
        (void)ask(CdbFileClose, instance, 1);
        (void)ask(CdbDestroyInstance, instance);
        // Only after the instance is gone, as its notices still need the entry. Messages sent
        // while the window is destroyed then go to DefWindowProc.
        all_.erase(window);
        DestroyWindow(window);
    }
    // The map holds the object's address, so it may neither be copied nor moved.
    PageWindow(const PageWindow&) = delete;
    PageWindow& operator=(const PageWindow&) = delete;

    void show(int page) const { must(ask(CdbViewPage, instance, PageBy::Index, page)); }
    void sync() const { must(ask(CdbSyncScreens, instance)); }
    // As if another window had lain over it.
    void uncover(const RECT* pixels = nullptr) const
    {
        // No rectangle means the whole client area. UpdateWindow sends WM_PAINT at once, so the
        // painting is done on return.
        InvalidateRect(window, pixels, false);
        UpdateWindow(window);
    }
    TestPicture pixels() const { return TestPixels(window); }
    TestPicture onScreen() const { return TestScreenPixels(window); }
    COLORREF at(int x, int y) const
    {
        // The picture holds red in the high byte and COLORREF holds it in the low one: 0x008000
        // becomes RGB(0, 128, 0).
        const uint32_t pixel = pixels().at(x, y);
        return RGB(int(pixel >> 16), int(pixel >> 8), int(pixel));
    }

    HWND window = 0;
    CDBID instance = 0;
    // In page pixels, before magnification.
    POINT scroll;
    int zoom = 1;
    bool locked = false;          // requests to paint are dropped
    std::vector<RECT> requested;  // the others

private:
    void paint(PAINTREC& record)
    {
        // Noted before clipping, so tests see the area as it was asked for, even if none of it is
        // in the window.
        requested.push_back(record.rect);
        RECT area;
        GetClientRect(window, &area);
        // The part of the page that the window shows: 200 by 150 pixels at zoom 2 are 100 by 75 of
        // the page.
        area = {scroll.x, scroll.y, scroll.x + area.right / zoom, scroll.y + area.bottom / zoom};
        if (!IntersectRect(&area, &area, &record.rect))
            return;
        PAINTREC own = record;
        // Only a context fetched here is released below; one that came with the record belongs to
        // the caller.
        own.hdc = record.hdc ? record.hdc : GetDC(window);
        // Lets the callback draw in page pixels, with the scroll position at the window's corner.
        SetWindowOrgEx(own.hdc, scroll.x, scroll.y, nullptr);
        if (zoom == 1)
            own.callback(&own, nullptr, SRCCOPY);
        else
            paintMagnified(own, area);
        if (!record.hdc)
            ReleaseDC(window, own.hdc);
    }

    void paintMagnified(PAINTREC record, const RECT& area) const
    {
        const int width = area.right - area.left, height = area.bottom - area.top;
        // The record now draws into memory, and screen keeps the context it had. The bitmap must
        // be made from screen, since a new memory context is monochrome.
        const HDC screen = std::exchange(record.hdc, CreateCompatibleDC(record.hdc));
        const HBITMAP bitmap = CreateCompatibleBitmap(screen, width, height);
        SelectObject(record.hdc, bitmap);
        SetWindowOrgEx(record.hdc, area.left, area.top, nullptr);
        must(ask(CdbUnionDamage, instance));
        record.callback(&record, &area, SRCCOPY);
        // The extents count only in this mode. With the origin set in paint(), page pixel 15 at
        // scroll 10 and zoom 2 lands on 10.
        SetMapMode(screen, MM_ANISOTROPIC);
        SetWindowExtEx(screen, 1, 1, nullptr);
        SetViewportExtEx(screen, zoom, zoom, nullptr);
        StretchBlt(screen, area.left, area.top, width, height, record.hdc, area.left, area.top, width, height, SRCCOPY);
        DeleteDC(record.hdc);
        DeleteObject(bitmap);
    }

    static ARG receive(Notice notice, ARG first, const NoticeBlock* block)
    {
        // A locked window still answers 1, so the runtime isn't told that nothing was painted.
        if (notice == Notice::Paint && !all_.at(block->window)->locked)
            all_.at(block->window)->paint(*pointerIn<PAINTREC>(first));
        return 1;
    }

    static LRESULT procedure(HWND window, uint32_t message, WPARAM first, LPARAM second)
    {
        // Messages sent during CreateWindowEx arrive before the window is in the map.
        if (message != WM_PAINT || !all_.contains(window))
            return DefWindowProc(window, message, first, second);
        const PageWindow& self = *all_[window];
        PAINTSTRUCT paint;
        const HDC hdc = BeginPaint(window, &paint);
        const auto onPage = [&](int x, int y) {
            return ClientToPage(x, y, self.scroll.x, self.scroll.y, uint16_t(self.zoom));
        };
        const POINT from = onPage(paint.rcPaint.left, paint.rcPaint.top);
        // Rounds the far edges up. At zoom 2 a right edge of 5 becomes 6 and so page pixel 3;
        // rounded down to 2, the half-covered last pixel would be left out.
        const POINT to = onPage(paint.rcPaint.right + self.zoom - 1, paint.rcPaint.bottom + self.zoom - 1);
        const RECT rect{from.x, from.y, to.x, to.y};
        CHECK(ask(CdbPaintClient, self.instance, &rect, hdc, 0, 0));
        EndPaint(window, &paint);
        return 0;
    }

    static inline std::map<HWND, PageWindow*> all_;
};

// 1440 twips to the inch, at 96 pixels to the inch.
constexpr int twipsPerPixel = 15;

// One that about fills a box of page units, on the layer that the book shows.
inline Reference newShape(const TestBook& book, ObjectClass shape, const RECT& box, const OBJATTRS& attributes)
{
    // Takes tenths of the box: at(5, 0) in {1000, 1000, 2000, 2000} is (1500, 1000), the middle of
    // the top edge.
    const auto at = [&](int across, int down) {
        return POINT{box.left + (box.right - box.left) * across / 10, box.top + (box.bottom - box.top) * down / 10};
    };
    // Two opposite corners do for classes without a rule below.
    std::vector<POINT> points{at(0, 0), at(10, 10)};
    if (shape == ObjectClass::Polygon)
        points = {at(5, 5), at(5, 0)};
    else if (factsOf(shape).draw & ManyPoints)
        points = {at(0, 10), at(2, 0), at(5, 6), at(8, 10), at(10, 1)};
    else if (factsOf(shape).draw & ThreePoints)
        points = {at(10, 5), at(10, 4), at(5, 0)};
    const uint32_t id =
        must(ask(CdbNewObject, book.instance, shape, uint16_t(points.size()), points.data(), &attributes, 0));
    return book.object(shape, id);
}

inline Reference newBox(const TestBook& book, const RECT& box, COLORREF fill)
{
    OBJATTRS attributes = TestBook::plainAttributes();
    attributes.fillColor = fill;
    return book.newObject(ObjectClass::Rectangle, box, attributes);
}

inline void setBounds(const TestBook& book, VALUE object, const RECT& bounds)
{
    // Each corner is packed into 32 bits with x in the low half, so coordinates have to fit in 16
    // bits.
    book.set(object, Property::Bounds, MAKELONG(bounds.left, bounds.top), MAKELONG(bounds.right, bounds.bottom));
}
