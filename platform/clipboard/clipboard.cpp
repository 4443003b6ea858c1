// What the clipboard holds. Our own data stay here as they were given, and Qt gets copies for
// other programs. Theirs are fetched when somebody asks for them.
//
// Between calls:
// - The items are ours as long as Qt's clipboard holds what we gave it last.
// - Of another program's, no data are kept while the clipboard is closed.

#include "platform/clipboard.h"

#include "common/globalblock.h"
#include "platform/draw.h"
#include "platform/inner/clipboard.h"
#include "platform/inner/clock.h"
#include "platform/inner/dib.h"
#include "platform/inner/mimedata.h"
#include "platform/inner/thread.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QPointer>

#include <algorithm>

namespace platform {
namespace {

struct Item {
    uint32_t format = 0;
    HANDLE data = 0;  // 0: not fetched or made yet
};

std::vector<Item> items;
QPointer<QMimeData> given;
std::optional<HWND> opener;
bool beingFilled = false;
// Counted, and not released when the process ends: its library may have gone by then.
IDataObject* source = nullptr;

const QMimeData* outside() { return QGuiApplication::clipboard()->mimeData(); }

bool areOurs() { return beingFilled || (given && given == outside()); }

Item* findItem(uint32_t format)
{
    const auto found = std::ranges::find(items, format, &Item::format);
    return found == items.end() ? nullptr : &*found;
}

void freeData(const Item& item)
{
    if (!item.data)
        return;
    if (item.format == CF_BITMAP || item.format == CF_PALETTE) {
        DeleteObject(item.data);
        return;
    }
    const GlobalBlock block(item.data);
    if (item.format == CF_METAFILEPICT && block.bytes().size() >= sizeof(METAFILEPICT))
        DeleteMetaFile(reinterpret_cast<const METAFILEPICT*>(block.bytes().data())->hMF);
}

void dropItems()
{
    std::ranges::for_each(std::exchange(items, {}), freeData);
    setClipboardSource(nullptr);
}

void offerMadeFormats()
{
    if (findItem(CF_DIB) && !findItem(CF_BITMAP))
        items.push_back({CF_BITMAP});
    else if (findItem(CF_BITMAP) && !findItem(CF_DIB))
        items.push_back({CF_DIB});
}

// A program that hangs holds the user up for 5 seconds with each question, and a menu has one for each of its items. So
// who hasn't answered isn't asked again for a while: at first a short one, for it may only have been busy.
std::vector<uint32_t> formatsOutside()
{
    constexpr uint64_t longWait = 1000, shortPause = 3000, longPause = 30'000;
    static uint64_t pause = 0, silentUntil = 0;
    [[maybe_unused]] static const auto hears =
        QObject::connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, [] { pause = silentUntil = 0; });
    const uint64_t begin = ClockTime();
    if (begin < silentUntil || !outside())
        return {};
    const std::vector<uint32_t> formats = importableFormats(*outside());
    const uint64_t end = ClockTime();
    const bool isSilent = formats.empty() && end - begin > longWait;
    pause = isSilent ? std::clamp(2 * pause, shortPause, longPause) : 0;
    silentUntil = end + pause;
    return formats;
}

void lookOutside()
{
    if (opener || areOurs())
        return;
    dropItems();
    for (const uint32_t format : formatsOutside())
        items.push_back({format});
    offerMadeFormats();
}

HANDLE dataOf(Item& item)
{
    if (item.data)
        return item.data;
    if (item.format == CF_BITMAP)
        return item.data = bitmapOf(dataOf(*findItem(CF_DIB)));
    if (areOurs())
        return item.data = dibOf(findItem(CF_BITMAP)->data);
    return item.data = outside() ? importFormat(*outside(), item.format) : 0;
}

void publish()
{
    offerMadeFormats();
    auto copies = std::make_unique<QMimeData>();
    for (Item& item : items)
        if (item.format != CF_BITMAP)
            exportFormat(*copies, item.format, dataOf(item));
    given = copies.get();
    QGuiApplication::clipboard()->setMimeData(copies.release());
}

bool isOpen()
{
    if (isUiThread() && opener)
        return true;
    SetLastError(ERROR_ACCESS_DENIED);
    return false;
}

}

HBITMAP bitmapOf(HGLOBAL packed)
{
    const LockedGlobal block(packed);
    const Bytes bytes(block.bytes().data(), block.bytes().size());
    const std::optional<Dib> dib = block.bytes().empty() ? std::nullopt : Dib::read(bytes);
    const auto pixels = dib ? unpackRows(*dib, bytes.from(dib->headerBytes), dib->height) : nullptr;
    return pixels ? addBitmap(pixels) : 0;
}

HGLOBAL dibOf(HBITMAP bitmap)
{
    BITMAP about;
    if (!GetObject(bitmap, sizeof about, &about))
        return 0;
    const Dib format{.width = about.bmWidth, .height = about.bmHeight, .bits = 24, .colours = {}};
    BITMAPINFOHEADER header{.biWidth = format.width, .biHeight = format.height, .biBitCount = 24};
    GlobalBlock block(GlobalAlloc(GHND, sizeof header + format.imageBytes()));
    const HDC context = CreateCompatibleDC(0);
    const bool copied = block
        && GetDIBits(context, bitmap, 0, uint32_t(format.height), &block.bytes()[sizeof header], &header,
                     DIB_RGB_COLORS);
    DeleteDC(context);
    if (!copied)
        return 0;
    std::memcpy(block.bytes().data(), &header, sizeof header);
    return block.release();
}

IDataObject* clipboardSource()
{
    lookOutside();
    return source;
}

void setClipboardSource(IDataObject* data)
{
    if (IDataObject* const before = std::exchange(source, ComPtr(data).detach()))
        before->Release();
}

bool OpenClipboard(HWND window)
{
    if (!isUiThread() || (opener && *opener != window)) {
        SetLastError(ERROR_ACCESS_DENIED);
        return false;
    }
    lookOutside();
    opener = window;
    return true;
}

bool CloseClipboard()
{
    if (!isOpen())
        return false;
    if (beingFilled)
        publish();
    beingFilled = false;
    opener.reset();
    if (!areOurs())
        dropItems();
    return true;
}

bool EmptyClipboard()
{
    if (!isOpen())
        return false;
    dropItems();
    return beingFilled = true;
}

HANDLE SetClipboardData(uint32_t format, HANDLE data)
{
    if (!isOpen() || !beingFilled || !format || !data)
        return 0;
    if (Item* const old = findItem(format); !old)
        items.push_back({format, data});
    else if (old->data != data)
        freeData({format, std::exchange(old->data, data)});
    return data;
}

HANDLE GetClipboardData(uint32_t format)
{
    Item* const item = isOpen() ? findItem(format) : nullptr;
    return item ? dataOf(*item) : 0;
}

bool IsClipboardFormatAvailable(uint32_t format)
{
    if (!isUiThread())
        return false;
    lookOutside();
    return findItem(format);
}

uint32_t EnumClipboardFormats(uint32_t format)
{
    if (!isUiThread())
        return 0;
    lookOutside();
    const Item* const last = findItem(format);
    const size_t next = format == 0 ? 0 : last ? size_t(last - items.data()) + 1 : items.size();
    return next < items.size() ? items[next].format : 0;
}

}
