// The list of system books: those that sysBooks was given, and those that the books on show bring along. The
// latter go with their book.
//
// In a guest's reader those that the user has chosen for the start, and what these bring from beside them, may lie
// anywhere. Of any outside its home scripts know nothing. Books and scripts add what lies at home (home.h).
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
#include "platform/download.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/inner/books.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/home.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/needs.h"
#include "util/plugin.h"
#include "util/systemfolders.h"

#include <map>
#include <ranges>

namespace runtime {
namespace {

using Names = std::vector<std::string>;
using Books = std::vector<Reference>;

struct List {
    Names given;
    Names wanted;                              // those, and what the books on show bring
    Names active;                              // those, and what they bring themselves
    std::map<std::string, std::string> files;  // of the active ones, by their names
    Names missing;                             // of the active ones; the user knows it
} current;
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

// Beside the main book first. Beside one from a URL its server is asked. "" when there is none.
std::string pathOf(const std::string& name)
{
    // An active one is open, and stays so when its file has gone.
    if (const auto active = current.files.find(name); active != current.files.end())
        return active->second;
    const PluginData* const plugin = GetTaskRemoteData();
    const VALUE main = mainViewer().bookRef;
    const bool isMainFromAfar = CdbIsBookRemote(main);
    const bool isBesideMain = isMainFromAfar && !std::ranges::count(givenByUser, name);
    if (isBesideMain || (plugin && plugin->useServices) || name.find("://") != name.npos)
        return name.size() < MAX_PATH ? name : "";
    char found[MAX_PATH + 1] = "";
    return FileInWinPath(name.c_str(), isMainFromAfar ? "" : bookPathOf(main).c_str(), found) ? found : "";
}

// No script learns by it what lies where it may not look.
bool isThere(const std::string& name)
{
    const std::string path = pathOf(name);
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
bool addBooksOf(VALUE book, Names* names)
{
    const BookEntry* const entry = bookEntryOf(book);
    if (!entry || isStranger(*entry))
        return true;
    const HeapSection kept(environment.heap);
    VALUE list = listOf(*names);
    const std::optional<Names> all =
        addLoadedSources(&environment, &list, entry->classes) ? textsIn(list) : std::nullopt;
    return all && (*names = *all, true);
}

std::optional<Names> withBoundBooks(const Names& given)
{
    if (state.quitting)
        return given;
    // By their files: a book elsewhere may bring another of the same name.
    Names files = given;
    for (std::string& name : files)
        if (const std::string path = pathOf(name); !path.empty())
            name = path;
    Names ofMain = files;
    if (!addBooksOf(mainViewer().bookRef, &ofMain))
        return std::nullopt;
    const HeapSection kept(environment.heap);
    VALUE all = listOf(ofMain);
    std::optional<Names> names = CdbAddBoundSysBooks(&environment, &all, nullptr) ? textsIn(all) : std::nullopt;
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
std::optional<Names> namesGivenIn(VALUE value)
{
    const std::optional<Names> items = textsIn(value);
    if (!items)
        return std::nullopt;
    Names names = namesOfItems(*items, isThere);
    const auto isAmong = [](const Names& names, const std::string& name) {
        return std::ranges::any_of(names, [&](const std::string& other) { return lstrcmpi(other, name) == 0; });
    };
    const auto isBrought = [&](const std::string& name) {
        return isAmong(current.active, name) && !isAmong(current.given, name);
    };
    std::erase_if(names, isBrought);
    return names;
}

// In a guest's reader the user's own may lie elsewhere. Scripts know nothing of them, and leave them where they are.
bool isHidden(const std::string& name)
{
    const std::string path = pathOf(name);
    return !IsDownloadedCopy(path) && !mayBookBeNamed(path);
}

bool isAmong(const std::vector<VALUE>& books, VALUE book) { return std::ranges::find(books, book) != books.end(); }

// From the last to the first: the names get those that the books bring themselves.
std::optional<Books> load(List* next)
{
    Books books;
    Names* const names = &next->active;
    Names ofUser = givenByUser;  // and what these bring
    for (size_t behind = 0; behind < names->size(); behind++) {
        const std::string name = names->rbegin()[ptrdiff_t(behind)];
        const std::string path = pathOf(name);
        const bool isOfUser = std::ranges::count(ofUser, name) != 0;
        std::optional<OnBehalf> whose;
        if (isOfUser)
            whose.emplace(OnBehalf::OfUser, path);
        else if (std::ranges::count(current.active, name))
            whose.emplace(OnBehalf::OfUser);
        // Whoever is helped by it keeps its author from changing it only once it has itself been saved here.
        const Replaced onlyRead(
            bookTrust.mayBeSaved, +[](const std::string&) { return false; });
        VALUE book;
        const bool isFound = !path.empty() && ZaCdbCreateBookRef(&book, mainViewer().instance, path.c_str());
        // Nobody but the user brings one of another server into a guest's.
        const bool isElsewhere = isFound && !isOfUser && !mayScriptAsk(book);
        if (isElsewhere)
            CdbDerefVALUE(book);
        if (!isFound || isElsewhere) {
            ResetScriptError();
            // A page goes on without what its server lacks.
            const bool isOptional = environment.isGuests && !isHomeFolder() && !std::ranges::count(next->given, name);
            const bool isOfStart = state.starting && !isOptional;
            raiseError(SeverityText, isOfStart ? ScriptError::NoStartupSystemBook : ScriptError::NoSystemBook,
                       name.c_str());
            if (!isOptional)
                return std::nullopt;
            // The user hears of that once.
            if (std::ranges::count(current.missing, name))
                ResetScriptError();
            else
                current.missing.push_back(name);
            complainOfScriptError();
            continue;
        }
        std::erase(current.missing, name);
        next->files[name] = bookPathOf(book);
        // A book that stood there twice would forward to itself for ever.
        std::erase_if(books, [&](const Reference& other) { return *other == book; });
        books.emplace(books.begin(), book);
        const Names before = *names;
        if (!addBooksOf(book, names))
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

void install(Books books)
{
    const std::vector<VALUE> before = std::exchange(environment.systemBooks, {});
    for (Reference& book : books) {
        CdbLockVALUE(*book, 1);
        environment.systemBooks.push_back(book.release());
    }
    HCachePurge();
    if (const std::vector<VALUE> now = environment.systemBooks; linked && !state.quitting) {
        tell(now, before, ScriptMessage::LinkSysBook);
        // What goes with a book still writes beside that one.
        const std::string next = GetCurrentDirectory();
        if (!folderLeft.empty())
            SetCurrentDirectory(folderLeft);
        tell(before, now, ScriptMessage::UnlinkSysBook);
        if (!folderLeft.empty())
            SetCurrentDirectory(next);
    }
    for (const VALUE book : before) {
        CdbLockVALUE(book, 0);
        CdbDerefVALUE(book);
    }
}

bool activate(const Names& given, const Names& names)
{
    const unsigned asked = ++listsAsked;
    List next{given, names, names, {}, {}};
    std::optional<Books> books = load(&next);
    if (!books || asked != listsAsked)
        return books.has_value();
    next.missing = std::move(current.missing);
    current = std::move(next);
    install(std::move(*books));
    return true;
}

// With what the books bring now.
bool update()
{
    const Names given = current.given;
    const std::optional<Names> names = withBoundBooks(given);
    // A server may have by now what it lacked.
    const bool isSame = names == current.wanted && current.missing.empty();
    return isSame || (names && activate(given, *names));
}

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

bool SetSystemBooks(VALUE value)
{
    std::optional<Names> given = namesGivenIn(value);
    if (given && OnBehalf::isUsersChoice())
        givenByUser = *given;
    else if (given)
        std::ranges::copy_if(current.given, std::back_inserter(*given), isHidden);
    const std::optional<Names> names = given ? withBoundBooks(*given) : std::nullopt;
    return names && activate(*given, *names);
}

void dropSystemBooksOfScripts()
{
    const std::optional<Names> names = withBoundBooks(givenByUser);
    if (!names || !activate(givenByUser, *names))
        activate({}, {});
    ResetScriptError();
}

VALUE listOfSystemBooks()
{
    const HeapSection kept(environment.heap);
    Names names = current.active;
    if (environment.isGuests)
        std::erase_if(names, isHidden);
    return listOf(names);
}

bool boundSystemBooksChanged(uint32_t flags)
{
    if (!(flags & addBoundSystemBooks))
        return true;
    // What it takes to bring a book on show is done for the user and the book, not for the script that wanted it.
    clearUpAfterStopped();
    letRunningScriptFinish();
    if (update())
        return true;
    if (flags & reportSystemBookFailure)
        ReportPendingScriptError();
    ResetScriptError();
    return false;
}

void keepSystemBooks()
{
    std::map<std::string, std::string> files;
    // Empty meanwhile: the names are to be looked up.
    for (const auto& [name, file] : std::exchange(current.files, {})) {
        const std::string& now = SameFile(pathOf(name), file) ? name : file;
        files[now] = file;
        for (Names* const names : {&current.given, &current.wanted, &current.active})
            std::ranges::replace(*names, name, now);
    }
    current.files = std::move(files);
}

void followMainBook(const std::string& folderBefore)
{
    keepSystemBooks();
    const Replaced left(folderLeft, folderBefore);
    boundSystemBooksChanged(addBoundSystemBooks | reportSystemBookFailure);
}

void followOtherBook()
{
    if (!update())
        ReportPendingScriptError();
    ResetScriptError();
}

}
