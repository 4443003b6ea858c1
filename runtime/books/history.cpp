// The page history.
//
// Going back notes the page once more, so the list only grows at its end; `backPosition`
// is the entry from which the next step back counts.

#include "runtime/books/history.h"

#include "base/store/files.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

// Keeps the visited pages in one shared list and translates between its entries and page
// references. An ordinary visit goes through pushNewest, which adds the page and sets backPosition
// to the end. A step back has two halves: PageHistoryGoBack moves backPosition and answers a page,
// then noteReturnInHistory adds the arrival without touching backPosition, or stayInHistory takes
// the step back. findPage turns an entry into a reference and removes the entries of a page that
// has gone. Changes to the main book's page list have to be reported here, because entries also
// hold positions.
constexpr size_t mostEntries = 100, longestPageName = 32;

struct Entry {
    std::string book;  // its path; empty for the untitled one
    uint32_t pageId = 0;
    // Counts from 0. It serves the number shown for a nameless page and PageHistoryForgetPage;
    // findPage goes by pageId.
    uint16_t position = 0;
    std::string pageName;
    std::string folder;  // from which the names in its scripts counted

    bool isOf(std::string_view path) const { return lstrcmpi(book, path) == 0; }
};

std::vector<Entry> entries;
size_t backPosition = 0;
std::vector<Entry> listed;  // by line of the dialog's list

std::string mainBookPath() { return bookPathOf(mainViewer().bookRef); }

void startFromNewest() { backPosition = entries.empty() ? 0 : entries.size() - 1; }

void removeEntries(const auto& isToGo)
{
    // Counted while the list is still whole, so that backPosition keeps its entry: with A B A C
    // and 3, dropping A leaves B C and 1, still C.
    backPosition -= size_t(std::count_if(entries.begin(), entries.begin() + ptrdiff_t(backPosition), isToGo));
    std::erase_if(entries, isToGo);
    backPosition = std::min(backPosition, entries.size());
}

bool push(VALUE page)
{
    ObjectFacts query;
    if (!ask(CdbQueryVALUE, page, &query))
        return raiseError(SeverityNumber, ScriptError::BadObjectReference), false;
    if (query.layerClass != ObjectClass::Page)
        return raiseError(SeverityValue, ScriptError::NotALayer, page), false;
    char name[longestPageName + 1] = "";
    if (!storeGet(page, Property::Name, name, sizeof name))
        return false;
    if (entries.size() == mostEntries) {
        entries.erase(entries.begin());
        // The other entries have moved down by one, and the position follows them, say from 40 to
        // 39; 0 stays.
        backPosition -= backPosition > 0;
    }
    entries.push_back({bookPathOf(page), query.layerId, query.layerIndex, name, GetCurrentDirectory()});
    return true;
}

bool pushNewest(VALUE page)
{
    const bool pushed = push(page);
    startFromNewest();
    return pushed;
}

// Reads the error that the failed call left, so it must be asked before ResetScriptError. After
// other errors the entries stay, and the page can be tried again.
bool isGone() { return environment.code == ScriptError::NoPageId || environment.code == ScriptError::NotABook; }

// Takes a copy: when the page has gone, so do its entries.
bool findPage(const Entry entry, VALUE* page)
{
    *page = noValue;
    VALUE book;
    const bool found =
        ZaCdbCreateBookRef(&book, entry.book.empty() ? mainViewer().instance : environment.instance, entry.book.c_str())
        && MakeLayerRefVALUE(page, *Reference(book), ObjectClass::Page, PageBy::Id, entry.pageId);
    const auto isSame = [&](const Entry& other) { return other.pageId == entry.pageId && other.isOf(entry.book); };
    // The store knows where the page stands now, and each entry of that page learns it.
    if (ObjectFacts query; found && ask(CdbQueryVALUE, *page, &query)) {
        for (Entry& other : entries)
            if (isSame(other))
                other.position = query.layerIndex;
    } else if (!found && isGone()) {
        removeEntries(isSame);
    }
    return found;
}

// A page of the book on show may have been named after the visit.
std::string nameNow(const Entry& entry, bool isOfBookOnShow)
{
    // A page that can't be found here is no script error; the list then shows the name noted at
    // the visit.
    const ErrorsOff quiet;
    char name[longestPageName + 1] = "";
    VALUE page;
    if (!isOfBookOnShow || !MakeLayerRefVALUE(&page, mainViewer().bookRef, ObjectClass::Page, PageBy::Id, entry.pageId))
        return entry.pageName;
    const Reference kept(page);
    return quietlyGet(*kept, Property::Name, name, sizeof name) ? name : entry.pageName;
}

// The low word is the page concerned, the high word a count or a target. Deleting 3 turns 5 into
// 4; inserting four pages at 3 turns 5 into 9. After Reordered the positions stay as they were
// until findPage reads them anew.
uint16_t positionAfter(PageListChange change, uint32_t parameter, uint16_t position)
{
    const uint16_t low = LOWORD(parameter), high = HIWORD(parameter);
    switch (change) {
    case PageListChange::Deleted:
        return position >= low && position > 0 ? position - 1 : position;
    case PageListChange::Inserted:
        return position >= low ? position + 1 : position;
    case PageListChange::SeveralInserted:
        return position >= low ? position + high : position;
    case PageListChange::Moved:
        if (position == low)
            return high;
        // When 2 moves to 5, the pages between close up and 4 becomes 3; when 5 moves to 2, they
        // make room and 3 becomes 4.
        return uint16_t(position - (position > low && position <= high) + (position < low && position >= high));
    case PageListChange::Reordered:
        break;
    }
    return position;
}

void pushValue(VALUE page)
{
    page = referenceToName(page);
    if (kindOf(page) == KindCdbLayer && classOfReference(page) == ObjectClass::Page)
        pushNewest(page);
    else
        raiseError(SeverityNumber, ScriptError::ValueNotAPage);
}

VALUE popValue()
{
    VALUE page, value;
    return PageHistoryPop(&page) && VALUEfromCDBvalue(&environment, &value, *Reference(page)) ? value : emptyValue;
}

}

BUILTIN(PageHistoryPushValue, pushValue)
BUILTIN(PageHistoryPopValue, popValue)
BUILTIN(PageHistoryPopInto, popValue)

bool PageHistoryNoteVisit(VALUE page) { return !state.historyRecord || pushNewest(page); }

bool PageHistoryGoBack(VALUE* page, std::string* folder)
{
    *page = noValue;
    while (entries.size() >= 2) {
        // With A B C and 2, the step leads to 1, B. Once noteReturnInHistory has added B at the
        // end, the position is still 1, and the next step finds A. From 0 it starts over at the
        // newest; as there are at least two entries, the result can't fall below 0.
        backPosition = (backPosition < 1 ? entries.size() - 1 : backPosition) - 1;
        *folder = entries[backPosition].folder;
        if (findPage(entries[backPosition], page))
            return true;
        if (environment.code == uint16_t(Status::BadPath))
            return false;
        // Asked before the reset wipes the error. If the page has gone, findPage has removed its
        // entries and the next round takes the one before; other failures end as true with
        // noValue.
        const bool tryOlder = isGone();
        ResetScriptError();
        if (!tryOlder)
            return true;
    }
    return raiseError(SeverityNumber, ScriptError::NothingToGoBackTo), false;
}

bool noteReturnInHistory(VALUE page) { return push(page); }

// After a step that started over from 0 this gives the newest entry, from which the next step
// leads to the same page again.
void stayInHistory() { backPosition = std::min(backPosition + 1, entries.size()); }

bool PageHistoryPop(VALUE* page)
{
    if (entries.empty())
        return raiseError(SeverityNumber, ScriptError::EmptyStack), false;
    // If the page has gone, findPage has already removed its entries, so the next call gets to an
    // older one.
    if (!findPage(entries.back(), page))
        return false;
    // Opening its book may have asked questions, and closed others unsaved.
    if (!entries.empty())
        entries.pop_back();
    startFromNewest();
    return true;
}

bool PageHistoryToStack(VALUE* stack)
{
    const HeapSection kept(environment.heap);
    if (!VALUEnewSTACK(&environment, stack, 0))
        return false;
    for (const Entry& entry : entries) {
        VALUE text;
        if (!newString(&environment, &text, runtimeText(RuntimeText::PageOfBook, {entry.pageId, entry.book}))
            || !STACKpushOne(&environment, *stack, text))
            return false;
    }
    return true;
}

bool PageHistoryFromStack(VALUE stack)
{
    // Read from the far end, so that the oldest is noted first and the newest last. Anything but a
    // stack merely clears the history. After a failure the former entries are gone, and those
    // noted so far stay.
    uint32_t index = kindOf(stack) == KindStack ? STACKgetSize(&environment, stack) : 0;
    entries.clear();
    startFromNewest();
    while (index-- > 0) {
        VALUE element;
        CDatum page;
        if (!STACKelement(&environment, &element, stack, index) || !VALUEasC(&environment, KindLayer, &page, element)
            || !pushNewest(page.reference))
            return false;
    }
    return true;
}

int PageHistoryFillList(HWND listBox)
{
    const std::string mainBook = mainBookPath();
    int shown = -1;
    listed.clear();
    for (const Entry& entry : entries) {
        // A page visited several times keeps the line of its oldest entry.
        if (std::ranges::any_of(listed, [&](const Entry& e) { return e.pageId == entry.pageId && e.isOf(entry.book); }))
            continue;
        const bool here = entry.isOf(mainBook);
        const std::string name = nameNow(entry, here);
        const std::string line = (here ? runtimeText(RuntimeText::ThisBook) : CharLower(SplitPath(entry.book).name))
            + '\t' + (name.empty() ? std::to_string(entry.position + 1) : name);
        // Box and listed are emptied together, because PageHistoryChoose takes a line of the one
        // as an index into the other.
        if (SendMessage(listBox, LB_ADDSTRING, 0, toArg(line.c_str())) == LB_ERRSPACE) {
            SendMessage(listBox, LB_RESETCONTENT, 0, 0);
            listed.clear();
            return -1;
        }
        if (here && entry.pageId == mainViewer().pageQuery)
            shown = int(listed.size());
        listed.push_back(entry);
    }
    return shown;
}

bool PageHistoryChoose(int line)
{
    // Each filled list serves one choice. The copies live until the end, so the entry outlasts
    // whatever the move does to the history. No line chosen, as with -1, counts as success.
    const std::vector<Entry> choices = std::exchange(listed, {});
    if (line < 0 || size_t(line) >= choices.size())
        return true;
    const Entry& entry = choices[size_t(line)];
    VALUE page;
    return findPage(entry, &page) && ViewerGoToObject(*Reference(page), mainViewer(), entry.folder);
}

// Goes by position, so it must run before followPageListInHistory hears of the deletion: after
// deleting 3, the former page 4 stands at 3 and would be dropped instead.
void PageHistoryForgetPage(uint32_t position)
{
    removeEntries(
        [&, book = mainBookPath()](const Entry& entry) { return entry.position == position && entry.isOf(book); });
}

void followPageListInHistory(PageListChange change, uint32_t parameter)
{
    const std::string book = mainBookPath();
    for (Entry& entry : entries)
        if (entry.isOf(book))
            entry.position = positionAfter(change, parameter, entry.position);
}

void PageHistoryDropBook()
{
    removeEntries([book = mainBookPath()](const Entry& entry) { return entry.isOf(book); });
    // The book on show has left the list, so the next step back counts from the newest entry that
    // remains.
    startFromNewest();
}

void PageHistoryRefreshBookPath(const std::string& before)
{
    const std::string now = mainBookPath();
    for (Entry& entry : entries)
        if (entry.isOf(before)) {
            // An untitled book has the empty path before its first saving, so its entries are
            // found by that and get the new one.
            entry.book = now;
            entry.folder = GetCurrentDirectory();
        }
}

void clearPageHistory()
{
    // The lines in listed stay, so a dialog already filled can still be answered from its copies.
    entries.clear();
    backPosition = 0;
}

}
