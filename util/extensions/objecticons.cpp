// Draws the icons of embedded objects.

#include "util/objecticons.h"

#include "common/globalblock.h"
#include "common/records.h"
#include "platform/clipboard.h"
#include "platform/hosting.h"
#include "platform/metafile.h"
#include "platform/module.h"

#include <cstring>

namespace {

std::optional<METAFILEPICT> pictureIn(HGLOBAL icon)
{
    const LockedGlobal block(icon);
    if (block.bytes().size() < sizeof(METAFILEPICT))
        return {};
    return *reinterpret_cast<const METAFILEPICT*>(block.bytes().data());
}

// A comment: the number of the escape, the count of its bytes, its text.
bool endsIcon(const METARECORD& record)
{
    constexpr uint16_t comment = 15;
    constexpr char mark[] = "IconOnly";
    constexpr size_t textAt = offsetof(METARECORD, rdParm) + 4;
    const auto* const bytes = reinterpret_cast<const char*>(&record);
    return MetaFunction(record.rdFunction) == MetaFunction::Escape && size_t{record.rdSize} * 2 >= textAt + sizeof mark
        && record.rdParm[0] == comment && std::memcmp(bytes + textAt, mark, sizeof mark) == 0;
}

int playUpToLabel(HDC context, HANDLETABLE* objects, METARECORD* record, int objectCount, LPARAM reachedLabel)
{
    if (endsIcon(*record)) {
        *reinterpret_cast<bool*>(reachedLabel) = true;
        return 0;
    }
    PlayMetaFileRecord(context, objects, record, uint32_t(objectCount));
    return 1;
}

int toPixels(HDC context, int himetric, int resolution)
{
    const HDC device = context ? context : GetDC(0);
    const int pixels = MulDiv(himetric, GetDeviceCaps(device, resolution), himetricPerInch);
    if (!context)
        ReleaseDC(0, device);
    return pixels;
}

}

HBITMAP BRIS_CreateBitmapFromOleIcon(HGLOBAL icon, int width, int height)
{
    constexpr RECT whole = {0, 0, 32, 32};
    const HBITMAP full = CreateBitmap(whole.right, whole.bottom, 1, 32, nullptr);
    const HBITMAP made = CreateBitmap(width, height, 1, 32, nullptr);
    const HDC from = CreateCompatibleDC(0), to = CreateCompatibleDC(0);
    const bool isDrawn = SelectObject(from, full) && SelectObject(to, made)
        && FillRect(from, &whole, GetSysColorBrush(COLOR_BTNFACE)) && BRIS_OleIconDraw(from, &whole, icon, 1)
        && StretchBlt(to, 0, 0, width, height, from, 0, 0, whole.right, whole.bottom, SRCCOPY);
    DeleteDC(from);
    DeleteDC(to);
    DeleteObject(full);
    if (!isDrawn)
        DeleteObject(made);
    return isDrawn ? made : 0;
}

int BRIS_OleIconDraw(HDC context, const RECT* rect, HGLOBAL icon, int withoutLabel)
{
    const std::optional<METAFILEPICT> picture = pictureIn(icon);
    if (!picture)
        return 0;
    const int width = BRIS_XformWidthInHimetricToPixels(context, picture->xExt);
    const int height = BRIS_XformHeightInHimetricToPixels(context, picture->yExt);
    const int level = SaveDC(context);
    SetMapMode(context, picture->mm);
    SetViewportOrgEx(context, (rect->left + rect->right - width) / 2, rect->top, nullptr);
    SetViewportExtEx(context, width, height, nullptr);
    bool reachedLabel = false;
    const bool isPlayed = withoutLabel
        ? EnumMetaFile(context, picture->hMF, playUpToLabel, reinterpret_cast<LPARAM>(&reachedLabel))
        : PlayMetaFile(context, picture->hMF);
    RestoreDC(context, level);
    return isPlayed || reachedLabel;
}

void BRIS_FreeOleIcon(HGLOBAL icon)
{
    if (const std::optional<METAFILEPICT> picture = pictureIn(icon))
        DeleteMetaFile(picture->hMF);
    GlobalFree(icon);
}

int BRIS_XformWidthInHimetricToPixels(HDC context, int width) { return toPixels(context, width, LOGPIXELSX); }

int BRIS_XformHeightInHimetricToPixels(HDC context, int height) { return toPixels(context, height, LOGPIXELSY); }

int ControlsSupportThemes()
{
    constexpr char file[] = "COMCTL32.DLL";
    constexpr uint16_t firstWithThemes = 6;
    std::vector<std::byte> block(GetFileVersionInfoSize(file));
    void* version = nullptr;
    uint32_t length = 0;
    return !block.empty() && GetFileVersionInfo(file, 0, uint32_t(block.size()), block.data())
        && VerQueryValue(block.data(), "\\", &version, &length)
        && HIWORD(static_cast<const VS_FIXEDFILEINFO*>(version)->dwFileVersionMS) >= firstWithThemes;
}

int UpdateBackgroundBrush(HBRUSH* brush, HWND)
{
    if (*brush)
        DeleteObject(std::exchange(*brush, 0));
    return 0;
}
