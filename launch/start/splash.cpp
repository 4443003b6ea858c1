// The splash window. It owns its bitmap, which lies in its one slot.

#include "launch/start/inner/splash.h"

#include "platform/image.h"
#include "platform/window.h"

namespace start {
namespace {

// Shows a centred popup as large as its bitmap. showSplash creates the window; WM_CREATE, which
// arrives before CreateWindowEx returns, loads the bitmap, stores it in the window's extra bytes
// and sizes the window to it. Later messages read it back from there, to paint it and, at
// WM_DESTROY, to delete it.
constexpr uint32_t pictureId = 7001;
constexpr int bitmapSlot = 0;

SIZE sizeOf(HBITMAP bitmap)
{
    BITMAP description{};
    GetObject(bitmap, sizeof description, &description);
    return {description.bmWidth, description.bmHeight};
}

bool create(HWND window, HMODULE pictureModule)
{
    const HBITMAP bitmap = LoadBitmap(pictureModule, pictureId);
    if (!bitmap)
        return false;
    SetWindowLong(window, bitmapSlot, bitmap);
    const SIZE size = sizeOf(bitmap);
    // Half of what the screen has left over goes on either side: a bitmap 400 wide on a screen of
    // 1024 starts at x = 312.
    MoveWindow(window, (GetSystemMetrics(SM_CXSCREEN) - size.cx) >> 1, (GetSystemMetrics(SM_CYSCREEN) - size.cy) >> 1,
               size.cx, size.cy, false);
    return true;
}

void paint(HWND window, HBITMAP bitmap)
{
    PAINTSTRUCT paint;
    const HDC context = BeginPaint(window, &paint);
    const HDC source = CreateCompatibleDC(context);
    const HGDIOBJ before = SelectObject(source, bitmap);
    const SIZE size = sizeOf(bitmap);
    BitBlt(context, 0, 0, size.cx, size.cy, source, 0, 0, SRCCOPY);
    // The bitmap must leave the context before WM_DESTROY can delete it.
    SelectObject(source, before);
    DeleteDC(source);
    EndPaint(window, &paint);
}

LRESULT splashProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // The extra bytes start as zero, so this is null until create has stored the bitmap.
    const auto bitmap = HBITMAP(GetWindowLong(window, bitmapSlot));
    switch (message) {
    case WM_CREATE: {
        const void* pictureModule = reinterpret_cast<const CREATESTRUCT*>(lParam)->lpCreateParams;
        // -1 makes CreateWindowEx give up, and showSplash then answers null.
        return create(window, *static_cast<const HMODULE*>(pictureModule)) ? 0 : -1;
    }
    case WM_PAINT:
        paint(window, bitmap);
        return 0;
    case WM_DESTROY:
        DeleteObject(bitmap);
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

}

HWND showSplash(const char* className, HMODULE instance, HMODULE pictureModule)
{
    const WNDCLASS description = {
        .lpfnWndProc = splashProcedure,
        .cbWndExtra = 4,
        .hInstance = instance,
        .hbrBackground = GetStockObject(WHITE_BRUSH),
        .lpszClassName = className,
    };
    RegisterClass(&description);
    const HWND window =
        CreateWindowEx(0, className, "", WS_POPUP | WS_BORDER, 100, 100, 200, 150, 0, 0, instance, &pictureModule);
    if (window) {
        ShowWindow(window, SW_SHOWNOACTIVATE);
        // Paints at once, without waiting for a message loop.
        UpdateWindow(window);
    }
    return window;
}

}
