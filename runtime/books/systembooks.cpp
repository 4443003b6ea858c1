// The list of system books: those that sysBooks was given, and those that the books on show bring along. The
// latter go with their book.
//
// Books from URLs have a list of their own, which stands before the other one as long as the visit lasts. The user's
// own books don't know it, for it would hear what he types there. Neither list is loaded anew when the other changes: a
// name may mean a file of the server now. Only the book in the main window adds to it, as only that may set it.
//
// In secure mode:
// - The user's own are those that he has chosen for the start, and what these bring from beside them. They may lie
//   anywhere, and cost no URLs. Of any in another folder than his book scripts know nothing, and what these hear goes
//   on to their like.
// - Books and scripts add what lies beside the book that he has opened. What it costs: openedbooks.cpp.
//
// Each active book is counted and locked once, so that it stays open although nobody shows
// it. A new list is loaded whole before the old one is touched.

#include "runtime/books/systembooks.h"

#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/home.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/visit.h"
#include "runtime/viewers/needs.h"
#include "util/plugin.h"
#include "util/systemfolders.h"

#include <map>
#include <ranges>

namespace runtime {
namespace {

using Names = std::vector<std::string>;
using Books = std::vector<Reference>;

enum Whose { OfUser, FromAfar };

struct List {
    Names given;
    Names wanted;                              // those, and what the books on show bring
    Names active;                              // those, and what they bring themselves
    std::map<std::string, std::string> files;  // of the active ones, by their names
    Names missing;                             // of the active ones; the user knows it
} lists[2];
Names givenByUser;  // himself, at the start
// Goes up with every list that is asked for; loading one may run scripts that ask for another.
unsigned listsAsked = 0;
// The active books have heard "LinkSysBook". They don't before the first page shows.
bool linked = false;
// The current one before the next book has come with another; "": it stays.
std::string folderLeft;

std::string tidied(std::string_view text)
{
    std::string name(text);
    std::erase(name, '\t');
    name.erase(name.find_last_not_of(' ') + 1);
    return name.erase(0, name.find_first_not_of(' '));
}

// Of the user's books beside the main one first, but beside one from a URL only if he trusts it. "" when there is none.
std::string pathOf(Whose whose, const std::string& name)
{
    // An active one is open, and stays so when its file has gone.
    if (const auto active = lists[OfUser].files.find(name); whose == OfUser && active != lists[OfUser].files.end())
        return active->second;
    const PluginData* const plugin = GetTaskRemoteData();
    const VALUE main = mainViewer().bookRef;
    const bool isMainFromAfar = CdbIsBookRemote(main);
    const bool isBesideMain = isMainFromAfar && !std::ranges::count(givenByUser, name);
    if (whose == FromAfar || isBesideMain || (plugin && plugin->useServices) || name.find("://") != name.npos)
        return name.size() < MAX_PATH ? name : "";
    char found[MAX_PATH + 1] = "";
    return FileInWinPath(name.c_str(), isMainFromAfar ? "" : bookPathOf(main).c_str(), found) ? found : "";
}

// No script learns by it what lies where it may not look.
bool isThere(const std::string& name)
{
    const std::string path = pathOf(OfUser, name);
    return !path.empty() && mayBookBeNamed(path);
}

std::optional<Names> textsIn(VALUE list)
{
    const HeapSection kept(environment.heap);
    VALUE stack;
    if (!VALUEnewSTACK(&environment, &stack, 0)
        || (list != emptyValue && !VALUEconvert(&environment, KindStack, &stack, list)))
        return std::nullopt;
    Names texts;
    for (uint32_t index = 0; kindOf(stack) == KindStack && index < STACKgetSize(&environment, stack); index++) {
        VALUE element, text;
        if (!STACKelement(&environment, &element, stack, index) || !VALUEtoSTRING(&environment, &text, element))
            return std::nullopt;
        texts.emplace_back(textOf(&environment, text));
    }
    return texts;
}

VALUE listOf(const Names& names)
{
    VALUE list = emptyValue;
    if (!names.empty() && !VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // One by one: a folder's name may have a comma.
    for (const std::string& name : std::views::reverse(names))
        if (VALUE text; !newString(&environment, &text, name) || !STACKpushOne(&environment, list, text))
            return emptyValue;
    return list;
}

// In front of the others.
bool addBooksOf(Whose whose, VALUE book, Names* names)
{
    const BookEntry* const entry = bookEntryOf(book);
    if (!entry || isStranger(*entry) != (whose == FromAfar))
        return true;
    const HeapSection kept(environment.heap);
    VALUE list = listOf(*names);
    const std::optional<Names> all =
        addLoadedSources(&environment, &list, entry->classes) ? textsIn(list) : std::nullopt;
    return all && (*names = *all, true);
}

std::optional<Names> withBoundBooks(Whose whose, const Names& given)
{
    if (state.quitting)
        return given;
    // By their files: a book elsewhere may bring another of the same name.
    Names files = given;
    for (std::string& name : files)
        if (const std::string path = pathOf(whose, name); !path.empty())
            name = path;
    Names ofMain = files;
    if (!addBooksOf(whose, mainViewer().bookRef, &ofMain))
        return std::nullopt;
    const HeapSection kept(environment.heap);
    VALUE list = listOf(ofMain);
    const bool isWell = whose == FromAfar || CdbAddBoundSysBooks(&environment, &list, nullptr);
    std::optional<Names> names = isWell ? textsIn(list) : std::nullopt;
    if (!names)
        return std::nullopt;
    // What another viewer shows takes no functions from the main window.
    std::ranges::stable_partition(*names,
                                  [&](const std::string& name) { return std::ranges::count(ofMain, name) != 0; });
    for (std::string& name : *names)
        if (const auto file = std::ranges::find(files, name); file != files.end())
            name = given[size_t(file - files.begin())];
    return names;
}

// A script that writes back what it has read from sysBooks gives none of those that a book brings.
std::optional<Names> namesGivenIn(VALUE list, Whose whose)
{
    const std::optional<Names> items = textsIn(list);
    if (!items)
        return std::nullopt;
    Names names = namesOfItems(*items, isThere);
    const auto isAmong = [](const Names& names, const std::string& name) {
        return std::ranges::any_of(names, [&](const std::string& other) { return lstrcmpi(other, name) == 0; });
    };
    const auto isBrought = [&](const std::string& name) {
        return isAmong(lists[whose].active, name) && !isAmong(lists[whose].given, name);
    };
    std::erase_if(names, isBrought);
    return names;
}

// In secure mode the user's own may lie elsewhere. Scripts know nothing of them, and leave them where they are.
bool isHidden(const std::string& name)
{
    return name.find("://") == name.npos && !mayBookBeNamed(pathOf(OfUser, name));
}

bool isAmong(const std::vector<VALUE>& books, VALUE book) { return std::ranges::find(books, book) != books.end(); }

bool isActive(Whose whose, const std::string& file)
{
    return std::ranges::count(std::views::values(lists[whose].files), file) != 0;
}

// One from another server than whoever wants its help joins as that server has it: a page could have changed it before,
// and would have it do what it may not do itself. If it shows in a window it doesn't join, for what he has typed there
// would go.
bool open(Whose whose, const std::string& path, VALUE* book)
{
    if (!ZaCdbCreateBookRef(book, mainViewer().instance, path.c_str()))
        return false;
    const std::string file = bookPathOf(*book), server = whose == OfUser ? "" : mainViewer().server;
    if (serverOfBook(*book) == server || isActive(OfUser, file) || isActive(whose, file))
        return true;
    const Reference asItWas(*book);
    return ask(CdbRevertBook, *book) && ZaCdbCreateBookRef(book, mainViewer().instance, path.c_str());
}

// From the last to the first: the names get those that the books bring themselves.
std::optional<Books> load(Whose list, List* next)
{
    Books books;
    Names* const names = &next->active;
    Names ofUser = givenByUser;  // and what these bring
    for (size_t behind = 0; behind < names->size(); behind++) {
        const std::string name = names->rbegin()[ptrdiff_t(behind)];
        const std::string path = pathOf(list, name);
        const bool isOfUser = std::ranges::count(ofUser, name) != 0;
        std::optional<OnBehalf> whose;
        if (isOfUser)
            whose.emplace(OnBehalf::OfUser, path);
        else if (std::ranges::count(lists[OfUser].active, name))
            whose.emplace(OnBehalf::OfUser);
        // Whoever is helped by it keeps its author from changing it only once it has itself been saved here.
        const Replaced onlyRead(
            bookTrust.mayBeSaved, +[](const std::string&) { return false; });
        VALUE book;
        if (path.empty() || !open(list, path, &book)) {
            ResetScriptError();
            // A page goes on without what its server lacks.
            const bool isOptional = environment.isGuests && !isHomeFolder() && !std::ranges::count(next->given, name);
            const bool isOfStart = state.starting && list == OfUser && !isOptional;
            raiseError(SeverityText, isOfStart ? ScriptError::NoStartupSystemBook : ScriptError::NoSystemBook,
                       name.c_str());
            if (!isOptional)
                return std::nullopt;
            // The user hears of that once.
            if (std::ranges::count(lists[list].missing, name))
                ResetScriptError();
            else
                lists[list].missing.push_back(name);
            complainOfScriptError();
            continue;
        }
        std::erase(lists[list].missing, name);
        next->files[name] = bookPathOf(book);
        // A book that stood there twice would forward to itself for ever.
        std::erase_if(books, [&](const Reference& other) { return *other == book; });
        books.emplace(books.begin(), book);
        const Names before = *names;
        if (!addBooksOf(list, book, names))
            return std::nullopt;
        if (isOfUser)
            std::ranges::copy_if(*names, std::back_inserter(ofUser),
                                 [&](const std::string& other) { return !std::ranges::count(before, other); });
    }
    return books;
}

// A script that fails doesn't keep the others from hearing it.
void tell(const std::vector<VALUE>& books, const std::vector<VALUE>& except, ScriptMessage message)
{
    Books told;
    for (const VALUE book : books)
        if (!isAmong(except, book))
            told.emplace_back(CdbRefVALUE(book));
    for (const Reference& book : told)
        tellScripts(*book, message);
}

void install(Whose whose, Books books)
{
    std::vector<VALUE>& all = environment.systemBooks;
    const std::vector<VALUE> before = all;
    const auto middle = all.begin() + ptrdiff_t(environment.systemBooksFromAfar);
    const auto first = whose == FromAfar ? all.begin() : middle, last = whose == FromAfar ? middle : all.end();
    const std::vector<VALUE> old(first, last);
    auto place = all.erase(first, last);
    // A book that stood there twice would forward to itself for ever.
    std::erase_if(books, [&](const Reference& book) { return isAmong(all, *book); });
    for (Reference& book : books) {
        CdbLockVALUE(*book, 1);
        place = all.insert(place, book.release()) + 1;
    }
    if (whose == FromAfar)
        environment.systemBooksFromAfar = books.size();
    HCachePurge();
    if (const std::vector<VALUE> now = all; linked && !state.quitting) {
        tell(now, before, ScriptMessage::LinkSysBook);
        // What goes with a book still writes beside that one.
        const std::string next = GetCurrentDirectory();
        if (!folderLeft.empty())
            SetCurrentDirectory(folderLeft);
        tell(before, now, ScriptMessage::UnlinkSysBook);
        if (!folderLeft.empty())
            SetCurrentDirectory(next);
    }
    for (const VALUE book : old) {
        CdbLockVALUE(book, 0);
        CdbDerefVALUE(book);
    }
}

bool activate(Whose whose, const Names& given, const Names& names)
{
    const unsigned asked = ++listsAsked;
    List next{given, names, names, {}, {}};
    std::optional<Books> books = load(whose, &next);
    if (!books || asked != listsAsked)
        return books.has_value();
    next.missing = std::move(lists[whose].missing);
    lists[whose] = std::move(next);
    install(whose, std::move(*books));
    return true;
}

// With what the books bring now.
bool update(Whose whose)
{
    const Names given = lists[whose].given;
    const std::optional<Names> names = withBoundBooks(whose, given);
    // A server may have by now what it lacked.
    const bool isSame = names == lists[whose].wanted && lists[whose].missing.empty();
    return isSame || (names && activate(whose, given, *names));
}

const EndOfVisit dropsThoseFromAfar([] {
    const ErrorsOff quiet;
    listsAsked++;
    lists[FromAfar] = {};
    install(FromAfar, {});
});

}

std::vector<std::string> namesOfItems(const std::vector<std::string>& items, bool (*isThere)(const std::string& name))
{
    Names names;
    for (size_t at = 0, next; at < items.size(); at = next) {
        std::string name = items[at];
        // An empty one begins no name: whoever left a file "," beside a book would stand behind it.
        const bool isEmpty = tidied(name).empty();
        for (next = at + 1; !isEmpty && next < items.size() && name.size() < MAX_PATH && !isThere(tidied(name)); next++)
            name += ',' + items[next];
        if (next > at + 1 && !isThere(tidied(name))) {
            name = items[at];
            next = at + 1;
        }
        if (name = tidied(name); !name.empty())
            names.push_back(std::move(name));
    }
    return names;
}

void unlinkSystemBooks()
{
    if (std::exchange(linked, false))
        tell(environment.systemBooks, {}, ScriptMessage::UnlinkSysBook);
}

void relinkSystemBooks()
{
    if (!std::exchange(linked, true))
        tell(environment.systemBooks, {}, ScriptMessage::LinkSysBook);
}

bool SetSystemBooks(VALUE list)
{
    const Whose whose = isScriptFromAfar() ? FromAfar : OfUser;
    std::optional<Names> given = namesGivenIn(list, whose);
    if (given && OnBehalf::isUsersChoice())
        givenByUser = *given;
    else if (given && whose == OfUser)
        std::ranges::copy_if(lists[OfUser].given, std::back_inserter(*given), isHidden);
    const std::optional<Names> names = given ? withBoundBooks(whose, *given) : std::nullopt;
    return names && activate(whose, *given, *names);
}

void dropSystemBooksOfScripts()
{
    const std::optional<Names> names = withBoundBooks(OfUser, givenByUser);
    if (!names || !activate(OfUser, givenByUser, *names))
        activate(OfUser, {}, {});
    ResetScriptError();
}

VALUE listOfSystemBooks()
{
    const HeapSection kept(environment.heap);
    Names names;
    if (mayScriptAsk(mainViewer().bookRef))
        names = lists[isScriptFromAfar() ? FromAfar : OfUser].active;
    if (environment.isGuests)
        std::erase_if(names, isHidden);
    return listOf(names);
}

bool boundSystemBooksChanged(uint32_t flags)
{
    if (!(flags & addBoundSystemBooks))
        return true;
    noticeArrival();
    const bool isWell = update(OfUser);
    if (isWell && update(FromAfar))
        return true;
    if (flags & reportSystemBookFailure)
        ReportPendingScriptError();
    ResetScriptError();
    return isWell;
}

void keepSystemBooksOfUser()
{
    List& list = lists[OfUser];
    std::map<std::string, std::string> files;
    // Empty meanwhile: the names are to be looked up.
    for (const auto& [name, file] : std::exchange(list.files, {})) {
        const std::string& now = SameFile(pathOf(OfUser, name), file) ? name : file;
        files[now] = file;
        for (Names* const names : {&list.given, &list.wanted, &list.active})
            std::ranges::replace(*names, name, now);
    }
    list.files = std::move(files);
}

void followMainBook(const std::string& folderBefore)
{
    keepSystemBooksOfUser();
    const Replaced left(folderLeft, folderBefore);
    boundSystemBooksChanged(addBoundSystemBooks | reportSystemBookFailure);
}

void followOtherBook()
{
    if (!update(OfUser))
        ReportPendingScriptError();
    ResetScriptError();
}

}
