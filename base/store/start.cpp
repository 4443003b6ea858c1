// The start of the store: what it finds out about the screen, and what it tells
// the object file layer and the heap of values, which lie below it.

#include "base/model/store.h"

#include "base/model/compaction.h"
#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/objfile/streams.h"
#include "base/store/classtableparts.h"
#include "base/store/core.h"
#include "base/store/screen.h"
#include "base/store/trust.h"
#include "base/tables/objectclass.h"
#include "base/value/heap.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/draw.h"
#include "platform/image.h"
#include "platform/text.h"
#include "platform/time.h"
#include "platform/window.h"
#include "util/config.h"
#include "util/messages.h"
#include "util/units.h"

namespace base {

// Brings the store up: CdbInit runs start, which fills the globals for the screen, the clipboard
// formats, the start stamp and the registry of drawing objects, then gives the layers below the
// functions they call back. The steps build on each other: the registry must be set up before
// stock brushes enter it, and the color depth decides about system colors, which in turn decide
// the greys. The first step that reports a failure ends the start with its status.
StoreScreen storeScreen;
ClipboardFormats storeFormats;
StartStamp storeStartStamp;
// Set as the last step of start, so a start that failed leaves it false and the next CdbInit
// begins again from the top.
bool isStarted;

namespace {

constexpr uint16_t registryEntries = 8192;
constexpr COLORREF middleGrey = 0x7F7F7F;

// One status stands for all that the screen or the texts can refuse.
constexpr Status cannotStart = Status::NoPenOrPattern;

Result<std::string> managedText(uint16_t table, uint16_t id)
{
    char text[32];
    if (!GetStrMgrString(table, id, text, sizeof text))
        return cannotStart;
    return std::string(text);
}

Result<void> measureScreen()
{
    const HDC screen = CreateIC("DISPLAY", nullptr, nullptr, nullptr);
    if (!screen)
        return cannotStart;
    const AtExit close([&] { DeleteDC(screen); });
    storeScreen.colorDepth = uint32_t(GetDeviceCaps(screen, PLANES) * GetDeviceCaps(screen, BITSPIXEL));
    storeScreen.pixelsPerInchX = uint16_t(GetDeviceCaps(screen, LOGPIXELSX));
    storeScreen.pixelsPerInchY = uint16_t(GetDeviceCaps(screen, LOGPIXELSY));
    // In the Windows API a device with more than 8 bits per pixel answers -1 to NUMCOLORS, which
    // the cast keeps as 65535.
    storeScreen.colorCount = uint16_t(GetDeviceCaps(screen, NUMCOLORS));
    return InitMetrics(screen, 0, 0, 100, 0) ? Status::Ok : cannotStart;
}

// A screen of one bit per pixel gets false without a look at the settings. Otherwise the answer is
// true unless the setting equals the text for no, whatever its case. A missing or empty setting
// thus means true, but a text that can't be loaded fails the start.
Result<bool> usesSystemColors()
{
    if (storeScreen.colorDepth <= 1)
        return false;
    constexpr uint16_t settingTexts = 10;
    TRY_SET(const std::string section, managedText(settingTexts, 200));
    TRY_SET(const std::string key, managedText(settingTexts, 201));
    TRY_SET(const std::string no, managedText(settingTexts, 202));
    char setting[32];
    return !GetVlkIniProfileString(section.c_str(), key.c_str(), "", setting, sizeof setting)
        || lstrcmpi(setting, no) != 0;
}

Result<void> registerFormats()
{
    constexpr uint16_t formatNames = 5;
    constexpr std::pair<uint16_t, uint16_t ClipboardFormats::*> formats[] = {
        // clang-format off
        {5001, &ClipboardFormats::object},       {5002, &ClipboardFormats::pageAndBackground},
        {5003, &ClipboardFormats::page},         {5005, &ClipboardFormats::text},
        {5009, &ClipboardFormats::richText},     {5004, &ClipboardFormats::window},
        {5015, &ClipboardFormats::hasChromaKey},
        // clang-format on
    };
    // Programs that register the same name get the same number, which is how they recognize each
    // other's data. These numbers lie between 0xC000 and 0xFFFF, so 16 bits hold them; 0 means
    // that registering failed.
    for (const auto& [id, format] : formats) {
        TRY_SET(const std::string name, managedText(formatNames, id));
        storeFormats.*format = uint16_t(RegisterClipboardFormat(name.c_str()));
        if (!(storeFormats.*format))
            return cannotStart;
    }
    return {};
}

void measurePixels(StoreScreen& screen)
{
    screen.onePixelX = int16_t(CXTtoPXT(1));
    screen.onePixelY = int16_t(CYTtoPYT(1));
    screen.twoPixelsX = int16_t(CXTtoPXT(2));
    screen.twoPixelsY = int16_t(CYTtoPYT(2));
    screen.threePixelsX = int16_t(CXTtoPXT(3));
    screen.threePixelsY = int16_t(CYTtoPYT(3));
    screen.scrollBarWidth = int16_t(CXTtoPXT(GetSystemMetrics(SM_CXVSCROLL)));
    screen.scrollArrowHeight = int16_t(CYTtoPYT(GetSystemMetrics(SM_CYVSCROLL)));
    screen.scrollThumbHeight = int16_t(CYTtoPYT(GetSystemMetrics(SM_CYVTHUMB)));
}

void takeStockObjects(StoreScreen& screen)
{
    screen.nullBrush = GetStockObject(NULL_BRUSH);
    screen.whiteBrush = GetStockObject(WHITE_BRUSH);
    screen.blackBrush = GetStockObject(BLACK_BRUSH);
    screen.greyBrush = GetStockObject(GRAY_BRUSH);
    // Records name drawing objects by their index in the registry, so the brushes are entered
    // there. The pen and the font are kept as handles only.
    for (const HBRUSH brush : {screen.nullBrush, screen.whiteBrush, screen.blackBrush, screen.greyBrush})
        GdiRegAdd(gdiRegistry, brush, GdiKind::Brush);
    screen.blackPen = GetStockObject(BLACK_PEN);
    screen.deviceFont = GetStockObject(DEVICE_DEFAULT_FONT);
}

void chooseColors(StoreScreen& screen)
{
    screen.shadowColor = screen.systemColors ? GetSysColor(COLOR_BTNSHADOW) : middleGrey;
    screen.greyTextColor = screen.systemColors ? GetSysColor(COLOR_GRAYTEXT) : 0x808080;
    // GetSysColor may answer 0 for grey text where the display has no solid grey. Left so,
    // disabled text would be drawn in black.
    if (screen.greyTextColor == 0)
        screen.greyTextColor = middleGrey;
}

Result<void> startLayersBelow()
{
    // Segments of these classes are the last to leave memory.
    using enum ObjectClass;
    constexpr uint16_t preferred[] = {uint16_t(PageList),      uint16_t(NameTable), uint16_t(Background),
                                      uint16_t(WindowSegment), uint16_t(Book),      uint16_t(ResourceSegment),
                                      uint16_t(ResourceTable)};
    TRY(ask(ObjInit, uint16_t(std::size(preferred)), preferred));
    // Set only once ObjInit has succeeded. mayBeSaved asks bookTrust at the time of each call, so
    // later changes to it count.
    setStoreHooks({
        .send = [](STATUS* status, int slot, OP record, int number, ARG first,
                   ARG second) { return ObjSendMsgOP(status, Slot(slot), record, uint16_t(number), first, second); },
        .compact = compactForSave,
        .reloadClassTable = BookReloadClassTbl,
        .unlinkClassTable = BookUnlinkClassTbl,
        .memoryIsShort = HCacheOutOfGlobal,
        .mayBeSaved = [](const char* path) { return bookTrust.mayBeSaved(path); },
    });
    // What save returns must go to restore exactly once, since restore deletes it. Putting the
    // context back is left to the destructor of SavedContext.
    setWaitHooks({
        .save = []() -> void* { return new SavedContext(); },
        .restore = [](void* saved) { delete static_cast<SavedContext*>(saved); },
    });
    countReferencesWith(CdbRefVALUE, CdbDerefVALUE);
    return {};
}

// The year goes in low byte first: 2024 is 0x07E8 and gives 0xE8, 0x07. Milliseconds are cut to
// hundredths, 987 to 98, because values up to 999 don't fit in a byte.
StartStamp stampOfNow()
{
    SYSTEMTIME now;
    GetLocalTime(&now);
    return {LOBYTE(now.wYear),
            HIBYTE(now.wYear),
            0,
            0,
            uint8_t(now.wMonth),
            uint8_t(now.wDay),
            uint8_t(now.wDayOfWeek),
            uint8_t(now.wHour),
            uint8_t(now.wMinute),
            uint8_t(now.wSecond),
            uint8_t(now.wMilliseconds / 10),
            0};
}

Result<void> start()
{
    if (!GdiRegInit(gdiRegistry, registryEntries))
        return Status::NoMemory;
    TRY(measureScreen());
    TRY_SET(storeScreen.systemColors, usesSystemColors());
    TRY(registerFormats());
    measurePixels(storeScreen);
    takeStockObjects(storeScreen);
    chooseColors(storeScreen);
    ensureGreyPen();
    TRY(startLayersBelow());
    storeStartStamp = stampOfNow();
    isStarted = true;
    return {};
}

}

void ensureGreyPen()
{
    // This holds for the empty handle at the start and for a pen deleted since, so repeated calls
    // make no second pen while the first lives. Width 0 draws one pixel wide whatever the mapping.
    if (GetObjectType(storeScreen.greyPen) != OBJ_PEN)
        storeScreen.greyPen = CreatePen(PS_SOLID, 0, middleGrey);
}

int CdbInit(STATUS* status)
{
    return answerDone(status, [] { return isStarted ? Result<void>() : start(); });
}

// The profiler is not part of the system; its switches have always answered 1.

int Profile_SetLogFile(ARG) { return 1; }

int Profile_SetResolution(ARG) { return 1; }

}
