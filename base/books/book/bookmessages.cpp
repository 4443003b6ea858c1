// The messages of the Book class, and how the class enters a class table.

#include "base/books/inner/bookparts.h"

#include "base/books/inner/pagelist.h"
#include "base/model/answer.h"
#include "base/model/builtins.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/properties.h"
#include "base/model/root.h"
#include "base/model/scripthandlers.h"
#include "base/model/scripts.h"
#include "base/model/walk.h"
#include "base/store/classfacts.h"
#include "base/store/files.h"
#include "base/store/sources.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

namespace base {
namespace {

// What AmbientChanged tells the controls on a layer.
constexpr ARG ambientFont = -703, ambientStrokeColor = -704;

// Others let scripts set the first two.
constexpr PropTemplate bounds{"bounds", Property::Bounds, PropertyType::Rectangle, PROP_READ_ONLY};
constexpr PropTemplate name{"name", Property::Name, PropertyType::Text, PROP_READ_ONLY};
constexpr PropTemplate bookUrl{"bookURL", Property::BookURL, PropertyType::Text, PROP_READ_ONLY};

constexpr PropertyListEntry ownProperties[] = {bounds, name, bookUrl};

Answer changePages(OP book, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::NewPage:
        return addPage(book, OH(first), LOWORD(second));
    case StoreMessage::MovePage:
        return movePage(book, LOWORD(first), LOWORD(second));
    case StoreMessage::DeletePage: {
        PagePlace unwanted;
        return deletePage(book, uint32_t(first), second ? *pointerIn<PagePlace>(second) : unwanted);
    }
    case StoreMessage::ReorderPages:
        return reorderPages(book, *pointerIn<const PageOrder>(second));
    case StoreMessage::InsertTransferredPage:
        return insertTransferredPage(book, pointerIn<XFERSTREAM>(first), *pointerIn<PagePlace>(second));
    default:
        return ask(CdbImportPages, book, pointerIn<void>(first), pointerIn<const MergeRequest>(second)).status();
    }
}

Answer addViewer(OP book, ARG viewerClass, uint16_t existing)
{
    const auto id =
        sendMessage(fileOfRecord(book), bookOf(book).windowSegment, StoreMessage::AddObject, viewerClass, existing);
    if (!id)
        return {-1, id.status()};
    touch(book);
    return id;
}

Result<int> discardUndoLogs(OP book)
{
    std::vector<CDBID> handles;
    for (const CDBINSTANCE* instance : allInstances())
        if (instance->thread->book && instance->thread->book->record == book)
            handles.push_back(instance->handle);
    const SavedContext saved;
    for (const CDBID handle : handles)
        if (findInstance(handle))
            TRY(ask(CdbSendUndo, handle, UndoCommand::Discard));
    return 1;
}

Status tellAmbientChanged(OP book, ARG what)
{
    for (const OP* layer : {&storeContext.page, &storeContext.background})
        if (*layer && storeContext.book == book)
            TRY(sendMessage(*layer, StoreMessage::AmbientChanged, what));
    return Status::Ok;
}

// The functions of the font table work on the current book.
Result<int> exchangeDefaultFont(OP book, StoreMessage message, FDESC* font)
{
    TRY_SET(const BookExtra* const extra, BookExtraEnsure(book));
    const FontId old = extra->defaultFont;
    if (!font || (message == StoreMessage::GetDefaultFont && old == 0))
        return 0;
    {
        const SavedContext saved;
        storeContext.file = fileOfRecord(book);
        storeContext.book = book;
        if (message == StoreMessage::GetDefaultFont) {
            BookFontGetDesc(old, font);
            return 1;
        }
        // The new one first: it may be the same.
        TRY_SET(const FontId id, ask(BookFontAddRef, font));
        if (old != 0)
            BookFontRelease(old);
        TRY_SET(BookExtra* const moved, BookExtraEnsure(book));
        moved->defaultFont = id;
        touch(book);
    }
    TRY(tellAmbientChanged(book, ambientFont));
    return 1;
}

Result<int> exchangeDefaultColor(OP book, StoreMessage message, ARG argument)
{
    TRY_SET(BookExtra* const extra, BookExtraEnsure(book));
    const bool isFill = message == StoreMessage::GetDefaultFillColor || message == StoreMessage::SetDefaultFillColor;
    Stored<COLORREF>& color = isFill ? extra->defaultFillColor : extra->defaultStrokeColor;
    if (message == StoreMessage::GetDefaultFillColor || message == StoreMessage::GetDefaultStrokeColor) {
        if (argument)
            *pointerIn<COLORREF>(argument) = color;
        return argument != 0;
    }
    color = COLORREF(argument);
    touch(book);
    if (!isFill)
        TRY(tellAmbientChanged(book, ambientStrokeColor));
    return 1;
}

bool exchangeViewSetting(StoreMessage message, ARG setting, CDBID handle)
{
    CDBINSTANCE* const instance = findInstance(handle);
    if (!instance || (message == StoreMessage::GetViewSetting && !setting))
        return false;
    if (message == StoreMessage::GetViewSetting)
        *pointerIn<uint32_t>(setting) = instance->viewSetting;
    else
        instance->viewSetting = uint32_t(setting);
    return true;
}

// What the book's class table is asked through the book.
Answer askClassTable(OP book, StoreMessage message, ARG first, ARG second)
{
    switch (message) {
    case StoreMessage::ClassNameOfClsid:
        return classNameOfClsid(book, *pointerIn<const CLSID>(first));
    case StoreMessage::LinkClassSource:
        return ClassTblLinkSourceNotify(book, *pointerIn<const SourceDescription>(first));
    case StoreMessage::UnlinkClassSource:
        return ClassTblUnlinkSourceNotify(book, *pointerIn<const SourceDescription>(first));
    case StoreMessage::GetClassSourceUse:
        return ClassTblSourceUse(book, *pointerIn<const SourceRecord>(first), pointerIn<SourceUse>(second));
    case StoreMessage::IsClassSourceLinked:
        return isSourceLinked(book, pointerIn<const char>(first));
    case StoreMessage::ListClassSources:
        return ClassTblListSources(book, pointerIn<SourceList>(first));
    case StoreMessage::SetClassSources:
        return ClassTblSetSources(book, *pointerIn<const SourceList>(first));
    case StoreMessage::SourceKindOfClass:
        return CdbLinkedClassIndex(book, ObjectClass(first));
    case StoreMessage::SourceKindOfObject:
        return sourceKindOf(valueIn(second));
    case StoreMessage::ClsidOfObject:
        return clsidOfClass(book, classOfReference(valueIn(second)));
    case StoreMessage::ClassOfName: {
        const auto number = CdbClassNumberFromName(book, pointerIn<const char>(first));
        return number.status() == Status::UnknownClass ? Answer(0) : number;
    }
    case StoreMessage::ClsidTextOfClass:
        return writeClsidOfClass(book, ObjectClass(first), pointerIn<char>(second));
    default:
        return relay(RootMsgProc, book, message, first, second);
    }
}

Answer handleMessage(OP record, StoreMessage message, ARG first, ARG second)
{
    TRY_SET(BookRecord* const book, storedAt<BookRecord>(record));
    switch (message) {
    case StoreMessage::Free:
        BookFontUnlockAll(record);
        return RootReleaseClass(record);
    case StoreMessage::Loaded:
        return upgradeBook(record);
    case StoreMessage::Initialise:
        return initialiseBook(record, *pointerIn<const BookCreation>(first));
    case StoreMessage::AboutToSave:
        return 1;

    case StoreMessage::NewPage:
    case StoreMessage::MovePage:
    case StoreMessage::DeletePage:
    case StoreMessage::ReorderPages:
    case StoreMessage::InsertTransferredPage:
    case StoreMessage::ImportPages: {
        const Answer changed = changePages(record, message, first, second);
        if (changed.status == Status::Ok)
            tellClients(record, Notice::ViewChanged);
        return changed;
    }
    case StoreMessage::FindPage:
        return BookPageLookup(record, PageBy(first), second);
    case StoreMessage::NavigatePages:
        return BookPageNavigate(record, PageBy(LOWORD(first)), LOWORD(second), HIWORD(first));
    case StoreMessage::FindLayerPosition:
        return findLayerPosition(record, first ? LayerList::Pages : LayerList::Backgrounds, OH(second));
    case StoreMessage::SetPageSkipped:
        return setPageSkipped(record, uint32_t(first), second & 1);
    case StoreMessage::SetNextId:
        (first ? book->pages : book->backgrounds).nextNumber = uint32_t(second);
        touch(record);
        return 0;

    case StoreMessage::NewViewer:
        return addViewer(record, first, LOWORD(second));
    case StoreMessage::FindMember: {
        TRY_SET(const ARG viewer, sendMessage(fileOfRecord(record), book->windowSegment, message, first, second));
        return LOWORD(viewer);
    }
    case StoreMessage::GetIconHandle: {
        TRY_SET(const RecordLock viewer, lockMainViewer(record));
        return sendMessage(viewer.op(), message, first, second);
    }

    case StoreMessage::EnumViewers:
    case StoreMessage::EnumPages:
    case StoreMessage::EnumPagesOfBackground:
    case StoreMessage::EnumBackgrounds:
    case StoreMessage::EnumResources:
    case StoreMessage::EnumClips:
        return enumerate(record, message, reinterpret_cast<BookEnumCallback>(first),
                         pointerIn<BookEnumeration>(second));

    case StoreMessage::EnumHandlers:
        return CdbEnumObjHandlers(record, pointerIn<const HandlerVisitor>(first));
    case StoreMessage::DropScriptSource:
        return CdbDropObjScriptSource(record, ScriptPlace::of(book->script, book->scriptForm));
    case StoreMessage::DiscardUndoLogs:
        return discardUndoLogs(record);

    case StoreMessage::GetDefaultFont:
    case StoreMessage::SetDefaultFont:
        return exchangeDefaultFont(record, message, pointerIn<FDESC>(first));
    case StoreMessage::GetDefaultFillColor:
    case StoreMessage::GetDefaultStrokeColor:
    case StoreMessage::SetDefaultFillColor:
    case StoreMessage::SetDefaultStrokeColor:
        return exchangeDefaultColor(record, message, first);
    case StoreMessage::GetViewSetting:
    case StoreMessage::SetViewSetting:
        return exchangeViewSetting(message, first, CDBID(second));
    default:
        return askClassTable(record, message, first, second);
    }
}

}

ARG BookMsgProc(STATUS* status, OP book, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, book, first, second, walkBook);
    return deliver(status, [&] { return handleMessage(book, message, first, second); });
}

std::span<const PropertyListEntry> bookProperties() { return ownProperties; }

}
