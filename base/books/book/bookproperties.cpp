// The properties of a book. They lie in its record, in its extra structure, in the header of
// its file or with its main viewer.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/scriptproperties.h"
#include "base/books/layerrange.h"
#include "base/display/fontcache.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/model/answer.h"
#include "base/model/blocks.h"
#include "base/model/compaction.h"
#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/model/hostedcontrol.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/prepare.h"
#include "base/model/root.h"
#include "base/model/viewer.h"
#include "base/objfile/format.h"
#include "base/store/classfacts.h"
#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/value/simple.h"
#include "common/urls.h"
#include "pcode/property.h"
#include "platform/memory.h"
#include "util/plugin.h"
#include "util/systemversion.h"

#include <algorithm>
#include <bit>

namespace base {
namespace {

enum ControlStyle : uint16_t { StyleOfSystem, OldStyle, NewStyle };

struct FileVersion {
    uint16_t major = 0, second = 0, third = 0, minor = 0;
};

Result<FileVersion> loadVersion(ObjFile file)
{
    FileVersion version;
    TRY(ObjReadStubVersion(file, &version.major, &version.second, &version.third, &version.minor));
    return version;
}

BookFlags headerBitsOf(Property property)
{
    return property == Property::BuildCacheFile ? BOOK_CACHE_KIND
        : property == Property::CacheFileType   ? BOOK_CACHE_TYPE
                                                : BOOK_OPEN_READ_ONLY;
}

Result<Stored<uint16_t>*> passwordOf(BookRecord& book, uint16_t kind)
{
    if (kind < uint16_t(PasswordKind::Author) || kind > uint16_t(PasswordKind::Open))
        return Status::BadValue;
    return &book.passwords[kind - uint16_t(PasswordKind::Author)];
}

Stored<uint16_t>& printBlockOf(BookRecord& book, Property property)
{
    return book.printBlocks[uint16_t(property) - uint16_t(Property::PrintSettings)];
}

// Gets

Answer askMainViewer(OP book, Slot slot, Property property, ARG first, ARG second)
{
    TRY_SET(const RecordLock viewer, lockMainViewer(book));
    return relay(ObjSendMsgOP, slot, viewer.op(), uint16_t(property), first, second);
}

Answer getCustomColors(const BookRecord& book, COLORREF* out)
{
    std::fill_n(out, std::tuple_size_v<CustomColors>, 0);
    if (book.customColors != 0) {
        TRY_SET(const auto* const colors, storedNear<CustomColors>(&book, book.customColors));
        std::ranges::copy(*colors, out);
    }
    return out;
}

Answer getPassword(BookRecord& book, uint16_t kind, char* buffer, uint16_t size)
{
    TRY_SET(const auto* const field, passwordOf(book, kind));
    TRY_SET(const std::string_view text, storedText(ObjNearToOP(&book, *field)));
    return relay(StrCopyToBuffer, buffer, text.data(), size);
}

Status getPrintBlock(OP book, uint16_t nearOffset, PrintBlock& out)
{
    out = {};
    if (nearOffset == 0)
        return Status::Ok;
    TRY_SET(auto* const length, storedNear<Stored<uint16_t>>(book, nearOffset));
    TRY_SET(const auto bytes, storedBehind<std::byte>(length, *length));
    if (bytes.empty())
        return Status::Ok;
    const HGLOBAL block = CdbGlobalAlloc(GHND, *length);
    if (!block)
        return Status::NoMemory;
    std::ranges::copy(bytes, static_cast<std::byte*>(GlobalLock(block)));
    GlobalUnlock(block);
    out = {*length, block};
    return Status::Ok;
}

Result<VALUE> getMajorVersion(ObjFile file, ENVPACKET* packet)
{
    TRY_SET(const FileVersion version, loadVersion(file));
    const std::string text =
        std::to_string(version.major) + ',' + std::to_string(version.second) + ',' + std::to_string(version.third);
    return StrToVALUE(packet, text.c_str());
}

Result<HGLOBAL> getFontList(OP book, FontListKind kind, uint16_t otherBook)
{
    HGLOBAL list = 0;
    if (kind == FontListKind::Used) {
        const SavedContext saved;
        storeContext.file = fileOfRecord(book);
        storeContext.book = book;
        TRY(BookFontListToGlobal(&list));
    } else if (kind == FontListKind::Embedded) {
        TRY(BookFontResourceList(&list, otherBook));
    }
    return list;
}

Result<VALUE> getUrl(ObjFile file, ENVPACKET* packet)
{
    constexpr uint32_t step = 2048, longest = 63488;
    const BookEntry* const entry = BookFindByNumber(file);
    if (!entry)
        return Status::Failed;
    // Only a browser knows the book by another name than the one that it was asked for by.
    if (const PluginData* const host = GetTaskRemoteData(); !host || !host->instance || entry->source.empty()) {
        const bool isGuests = !bookTrust.allowsLibraries();
        const std::string& url = isGuests && entry->isRemote ? entry->address : entry->source;
        return StrToVALUE(packet, (isGuests ? withoutLogin(url) : url).c_str());
    }
    for (std::string url(step, 0);; url.resize(url.size() + step)) {
        const auto got = ask(PluginGetFileUrl, entry->source.c_str(), url.data(), uint32_t(url.size()));
        if (got)
            return StrToVALUE(packet, url.c_str());
        if (got.status() != Status::BufferTooSmall || url.size() >= longest)
            return got.status();
    }
}

Answer getObjectCount(OP book, const char* className)
{
    const auto number = CdbClassNumberFromName(book, className);
    if (!number)
        return {noSuchClass, number.status() == Status::UnknownClass ? Status::Ok : number.status()};
    return countObjectsOfClass(book, ObjectClass(*number));
}

ControlStyle styleOfThisSystem()
{
    constexpr int oldSystems[] = {0, 1, 99, 200, 201};
    return std::ranges::count(oldSystems, GetPlatformRef()) ? OldStyle : NewStyle;
}

Answer getFromExtra(OP book, Property property)
{
    const auto found = BookExtraEnsure(book);
    if (!found)
        return {property == Property::SaveOptionA || property == Property::SaveOptionB, found.status()};
    const BookExtra& extra = **found;
    switch (property) {
    case Property::ControlStyle:
        return extra.controlStyle;
    case Property::EffectiveControlStyle:
        return extra.controlStyle == StyleOfSystem ? uint16_t(styleOfThisSystem()) : extra.controlStyle.get();
    case Property::WidgetStamp:
        return extra.widgetStamp;
    case Property::ChangedBits:
        return extra.extraBits;
    case Property::SaveOptionA:
        return extra.saveOptionA;
    default:
        return extra.saveOptionB;
    }
}

Answer getFromFile(OP book, Property property, ARG first, ARG second)
{
    const ObjFile file = fileOfRecord(book);
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case Property::IsChanged: {
        if (BookEntry* const entry = BookFindByNumber(file))
            TRY(askShownControls(*entry, SaveOccasion::InPassing));
        TRY_SET(const uint16_t state, ObjGetFileState(file));
        return (state & OBJ_DIRTY) != 0;
    }
    case Property::MajorVersionNumber:
        return getMajorVersion(file, packet);
    case Property::MinorVersionNumber: {
        TRY_SET(const FileVersion version, loadVersion(file));
        return version.minor;
    }
    case Property::FileVersionInfo:
        return ObjGetFileVersionInfo(file);
    case Property::BuildCacheFile:
    case Property::CacheFileType:
    case Property::OpenReadOnly: {
        TRY_SET(const uint32_t flags, ask(ObjGetHdrLong, file, HDR_FLAGS));
        const uint32_t bits = headerBitsOf(property);
        return (flags & bits) >> std::countr_zero(bits);
    }
    case Property::CacheFileSizes:
        return ObjEstimateSaveSize(file, HWND(first), pointerIn<uint32_t>(second));
    case Property::ActiveCacheFile: {
        TRY_SET(const char* const name, ObjGetCacheFileName(file));
        return StrToVALUE(packet, name);
    }
    case Property::BookURL:
        return getUrl(file, packet);

    case Property::ClassSources:
        return ClassTblSourceNames(ClassTblOfObject(book), packet);
    case Property::ClassSourceFiles:
        return ClassTblSourceFiles(ClassTblOfObject(book), packet);
    case Property::NameOfClass:
        return storedNameOfClass(book, ObjectClass(first));
    case Property::HighestClass:
        return highestClass(book);
    case Property::ClassObjectCount:
        return getObjectCount(book, pointerIn<const char>(first));
    default:
        return getOfScripts(bookOf(book), property, first, second);
    }
}

Answer get(OP record, Property property, ARG first, ARG second)
{
    TRY(storedAt<BookRecord>(record));
    BookRecord& book = bookOf(record);
    ENVPACKET* const packet = pointerIn<ENVPACKET>(first);
    switch (property) {
    case Property::ClassNumber:
        return ObjectClass::Book;
    case Property::PageCount:
        return book.pages.count;
    case Property::BackgroundCount:
        return book.backgrounds.count;
    case Property::Pages:
        return listLayerRange(record, packet, LayerList::Pages, pointerIn<const LayerRange>(second));
    case Property::Backgrounds:
        return listLayerRange(record, packet, LayerList::Backgrounds, pointerIn<const LayerRange>(second));
    case Property::HasHiddenPage:
        return book.hiddenPage != 0;

    case Property::Size:
        return MAKELONG(book.width, book.height);
    case Property::Bounds:
        *pointerIn<RECT>(first) = {0, 0, book.width, book.height};
        return first;
    case Property::Vertices: {
        VALUE corners;
        return VALUEnewRECT(packet, &corners, 0, 0, book.width, book.height) ? corners
                                                                             : Answer(emptyValue, Status::NoMemory);
    }

    case Property::Caption:
    case Property::CaptionText:
    case Property::Icon:
        return askMainViewer(record, Slot::Get, property, first, second);
    case Property::MainViewerId:
        return book.mainViewer;
    case Property::ViewerCount:
        return BookCountWindows(record);

    case Property::CaptionShown:
        return book.captionShown;
    case Property::SaveOnClose:
        return book.saveOnClose;
    case Property::SolidColorsEnabled:
        return book.solidColorsEnabled;
    case Property::KeepMenuBar:
        return book.keepMenuBar;
    case Property::HotwordStyle:
        return book.hotwordStyle;
    case Property::HotwordColor:
        return book.hotwordColor;
    case Property::WordWrapUnits:
        return MAKELONG(book.wordWrapUnitsLow, book.wordWrapUnits);
    case Property::CustomColors:
        return getCustomColors(book, pointerIn<COLORREF>(first));
    case Property::Palette:
        return ResMgrMakeRef(fileOfRecord(record), ResourceType::Palette, book.palette, pointerIn<RESREF>(first));
    case Property::PatternBits:
        return GetPatternBits(int(first), pointerIn<std::array<uint8_t, 16>>(second));
    case Property::FontList:
        return getFontList(record, FontListKind(LOWORD(first)), HIWORD(first));
    case Property::Password:
        return getPassword(book, LOWORD(first), pointerIn<char>(second), HIWORD(first));
    case Property::PrintSettings:
    case Property::PrintCondition:
    case Property::ReportFields:
        return getPrintBlock(record, printBlockOf(book, property), *pointerIn<PrintBlock>(second));

    case Property::HDMediaPath:
    case Property::CDMediaPath:
    case Property::RuntimeHDMediaPath:
    case Property::RuntimeCDMediaPath:
        return getMediaPath(record, property, packet);
    case Property::BookFolder:
        return BookRuntimeFolder(record, packet);
    case Property::ShowConfirm:
        *pointerIn<uint32_t>(first) = getShowConfirm(record);
        return 0;
    case Property::BookOfNumber: {
        BookEntry* const entry = BookFindByNumber(ObjFile(first));
        return entry ? BookNewRefVALUE(entry) : Answer(noValue, Status::NotFound);
    }

    case Property::ControlStyle:
    case Property::EffectiveControlStyle:
    case Property::WidgetStamp:
    case Property::ChangedBits:
    case Property::SaveOptionA:
    case Property::SaveOptionB:
        return getFromExtra(record, property);
    default:
        return getFromFile(record, property, first, second);
    }
}

// Sets

// After a change of how the objects on all pages look.
Status redrawViews(OP book, LayerNotice notice)
{
    std::vector<CDBID> handles;
    for (const CDBINSTANCE* instance : allInstances())
        if (const THREADREC& thread = *instance->thread; thread.shown != Shown::Nothing && thread.book->record == book)
            handles.push_back(instance->handle);
    const SavedContext saved;
    for (const CDBID handle : handles) {
        CDBINSTANCE* const instance = findInstance(handle);
        if (!instance || instance->thread->shown == Shown::Nothing)
            continue;
        TRY(enterContext(handle));
        const THREADREC& thread = *instance->thread;
        LAYERENTRY* const page = thread.shown == Shown::Page ? thread.page : nullptr;
        for (const LAYERENTRY* layer : {page, thread.background})
            if (layer && layer->record)
                LayerNotifyObjects(instance, layer->record, notice);
        SyncScreensCore(thread.background, page);
    }
    return Status::Ok;
}

// Null for a book that isn't loaded.
BookEntry* markPaletteChanged(OP book)
{
    BookEntry* const entry = BookFindByNumber(fileOfRecord(book));
    if (entry)
        entry->paletteChanged = true;
    return entry;
}

// A script's colours lie in its heap, where nothing is aligned.
Status setCustomColors(BookRecord& book, const Stored<COLORREF>* colors)
{
    if (book.customColors == 0) {
        TRY_SET(book.customColors, newNearBlock(&book, sizeof(CustomColors)));
    }
    TRY_SET(auto* const stored, storedNear<CustomColors>(&book, book.customColors));
    for (Stored<COLORREF>& color : *stored)
        color = *colors++ & 0xFFFFFF;
    touch(&book);
    if (book.solidColorsEnabled)
        if (BookEntry* const entry = markPaletteChanged(&book))
            ViewRefreshAll(entry);
    tellClients(&book, Notice::CustomColorsChanged);
    return Status::Ok;
}

Status setSize(BookRecord& book, int16_t width, int16_t height)
{
    if (book.width == width && book.height == height)
        return Status::Ok;
    book.width = width;
    book.height = height;
    touch(&book);
    return RefreshViewsOfBook(fileOfRecord(&book), 0, width, height).status();
}

Status setPrintBlock(OP book, Stored<uint16_t>& nearOffset, const std::byte* bytes, size_t length)
{
    uint16_t made = 0;
    if (bytes && length > 0) {
        if (length >= 0xFFFE)
            return Status::TooLarge;
        TRY_SET(made, newNearBlock(book, sizeof(uint16_t) + length));
        auto* const block = static_cast<Stored<uint16_t>*>(ObjNearToOP(book, made));
        *block = uint16_t(length);
        std::copy_n(bytes, length, reinterpret_cast<std::byte*>(block + 1));
    }
    if (const uint16_t old = std::exchange(nearOffset, made))
        (void)freeNearBlock(book, old);
    touch(book);
    return Status::Ok;
}

Status setHotwordLook(BookRecord& book, uint8_t style, COLORREF color)
{
    if (book.hotwordStyle == style && book.hotwordColor == color)
        return Status::Ok;
    book.hotwordStyle = style;
    book.hotwordColor = color;
    touch(&book);
    return redrawViews(&book, LayerNotice::HotwordsShown);
}

Status setWordWrapUnits(BookRecord& book, uint32_t units)
{
    if (units == MAKELONG(book.wordWrapUnitsLow, book.wordWrapUnits))
        return Status::Ok;
    book.wordWrapUnitsLow = LOWORD(units);
    book.wordWrapUnits = HIWORD(units);
    touch(&book);
    FontTableRebuildForScreen(&book);
    textsOfViewsChanged(BookFindByNumber(fileOfRecord(&book)));
    return redrawViews(&book, LayerNotice::LayoutStale);
}

Status setMinorVersion(ObjFile file, uint16_t minor)
{
    const auto version = loadVersion(file);
    const Status status = version
        ? ObjWriteStubVersion(file, version->major, version->second, version->third, minor).status()
        : version.status();
    return status == Status::BufferTooSmall || status == Status::NoVersion ? Status::PropertyFailed : status;
}

Status setHeaderBits(ObjFile file, uint32_t bits, uint32_t value)
{
    TRY_SET(const uint32_t flags, ask(ObjGetHdrLong, file, HDR_FLAGS));
    return ObjSetHdrLong(file, HDR_FLAGS, (flags & ~bits) | value << std::countr_zero(bits)).status();
}

// Touches quietly: each other change in the book sets the extra bits, and ends up here.
Answer setInExtra(OP book, Property property, ARG value)
{
    if (property == Property::ControlStyle && uint32_t(value) > NewStyle)
        return Status::PropertyFailed;
    TRY_SET(BookExtra* const extra, BookExtraEnsure(book));
    const BookExtra before = *extra;
    if (property == Property::ControlStyle)
        extra->controlStyle = uint16_t(value);
    else if (property == Property::WidgetStamp)
        extra->widgetStamp = uint32_t(value);
    else if (property == Property::ChangedBits)
        extra->extraBits = uint16_t(value);
    else if (property == Property::SaveOptionA)
        extra->saveOptionA = value != 0;
    else
        extra->saveOptionB = value != 0;
    if (std::memcmp(&before, extra, sizeof before) == 0)
        return 0;
    touchQuietly(book);
    if (property == Property::ControlStyle) {
        touch(book);
        IMDeleteCachedSBBitmap();
    }
    return property == Property::ControlStyle || property == Property::WidgetStamp;
}

Answer setRecorded(BookRecord& book, Property property, ARG first, ARG second)
{
    constexpr uint8_t bookDefaultStyle = 0, colouredStyle = 3;
    constexpr uint32_t lastCacheChoice = 2;
    const OP record = &book;
    const ObjFile file = fileOfRecord(record);
    switch (property) {
    case Property::Caption:
    case Property::Icon: {
        // The step that was recorded is the book's.
        const WithoutUndo once;
        TRY(askMainViewer(record, Slot::Set, property, first, second).status);
        break;
    }
    case Property::CaptionShown:
        book.captionShown = first & 1;
        touch(record);
        tellClients(record, Notice::CaptionChanged, int(book.captionShown), 0);
        return 0;
    case Property::SaveOnClose:
        book.saveOnClose = SaveOnClose(first & 3);
        break;
    case Property::KeepMenuBar:
        book.keepMenuBar = first & 1;
        break;
    case Property::Size:
        return setSize(book, int16_t(first), int16_t(second));
    case Property::HotwordStyle:
        return setHotwordLook(book, (first & 31) == bookDefaultStyle ? colouredStyle : first & 31, book.hotwordColor);
    case Property::HotwordColor:
        return setHotwordLook(book, book.hotwordStyle, COLORREF(first));
    case Property::WordWrapUnits:
        return setWordWrapUnits(book, uint32_t(first));
    case Property::CustomColors:
        return setCustomColors(book, pointerIn<const Stored<COLORREF>>(first));
    case Property::SolidColorsEnabled:
        if (book.solidColorsEnabled != (first != 0)) {
            book.solidColorsEnabled = first != 0;
            touch(record);
            markPaletteChanged(record);
            tellClients(record, Notice::SolidColorsChanged, first != 0);
        }
        return 0;
    case Property::Palette: {
        TRY_SET(book.palette,
                ViewerSetResourceRef(record, ResourceType::Palette, book.palette, pointerIn<const RESREF>(second),
                                     int(first)));
        touch(record);
        markPaletteChanged(record);
        tellClients(record, Notice::ResourceChanged, ResourceType::Palette, 0);
        return 0;
    }
    case Property::Password: {
        TRY_SET(auto* const field, passwordOf(book, LOWORD(first)));
        TRY_SET(*field, ObjSetNearString(record, *field, pointerIn<const char>(second)));
        break;
    }
    case Property::PrintSettings:
    case Property::PrintCondition:
    case Property::ReportFields:
        return setPrintBlock(record, printBlockOf(book, property), pointerIn<const std::byte>(first), uint32_t(second));

    case Property::HDMediaPath:
    case Property::CDMediaPath:
        return setMediaPath(record, property, pointerIn<const char>(first));
    case Property::ShowConfirm:
        return setShowConfirm(record, *pointerIn<const uint32_t>(first) != 0);
    case Property::ControlStyle:
    case Property::WidgetStamp:
        return setInExtra(record, property, first);

    case Property::ClearChanged:
        return ObjClearFileDirty(file);
    case Property::MinorVersionNumber:
        return setMinorVersion(file, uint16_t(first));
    case Property::FileVersionInfo:
        return ObjSetFileVersionInfo(file);
    case Property::BuildCacheFile:
    case Property::CacheFileType:
        return uint32_t(first) <= lastCacheChoice ? setHeaderBits(file, headerBitsOf(property), uint32_t(first))
                                                  : Status::BadValue;
    case Property::OpenReadOnly:
        return setHeaderBits(file, headerBitsOf(property), first != 0);
    default:
        return setOfScripts(book, property, first, second);
    }
    touch(record);
    return 0;
}

Answer set(OP record, Property property, ARG first, ARG second)
{
    TRY_SET(BookRecord* const book, storedAt<BookRecord>(record));
    if (property == Property::ChangedBits || property == Property::SaveOptionA || property == Property::SaveOptionB)
        return setInExtra(record, property, first);
    if (property == Property::BookURL)
        return Status::NotSupported;
    TRY(UndoRecordProperty(record, ObjectClass::Book, property, first));
    const Answer done = setRecorded(*book, property, first, second);
    if (property == Property::Caption && done.status == Status::Ok && book->captionShown)
        tellClients(record, Notice::CaptionChanged, 1, 1);
    return done;
}

}

ARG BookGetProp(STATUS* status, OP book, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return get(book, property, first, second); });
}

ARG BookSetProp(STATUS* status, OP book, Property property, ARG first, ARG second)
{
    return deliver(status, [&] { return set(book, property, first, second); });
}

}
