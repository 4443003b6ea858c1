// The list of system books: those that sysBooks was given, and those that the books on show bring along. The
// latter go with their book, and so does what a book from a URL has given: it would hear what the user types in his own.
//
// Each active book is counted and locked once, so that it stays open although nobody shows
// it. A new list is loaded whole before the old one is touched.

#include "runtime/books/systembooks.h"

#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/store/sources.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "generated/scriptmessage.h"
#include "platform/file.h"
#include "runtime/books/inner/books.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/needs.h"
#include "util/plugin.h"
#include "util/systemfolders.h"

using namespace runtime;

namespace {

using Names = std::vector<std::string>;
using Books = std::vector<Reference>;

Names givenNames, activeNames;
// What was given before a book from a URL gave others.
std::optional<Names> namesBeforeAfar;
// Goes up with every list that is asked for; loading one may run scripts that ask for another.
unsigned listsAsked = 0;
// The active books have heard "LinkSysBook". They don't before the first page shows.
bool linked = false;

std::string tidied(std::string_view text)
{
    std::string name(text);
    std::erase(name, '\t');
    name.erase(name.find_last_not_of(' ') + 1);
    return name.erase(0, name.find_first_not_of(' '));
}

std::optional<Names> namesIn(VALUE list)
{
    const HeapSection kept(environment.heap);
    VALUE stack;
    if (!VALUEnewSTACK(&environment, &stack, 0)
        || (list != emptyValue && !VALUEconvert(&environment, KindStack, &stack, list)))
        return std::nullopt;
    Names names;
    for (uint32_t index = 0; kindOf(stack) == KindStack && index < STACKgetSize(&environment, stack); index++) {
        VALUE element, text;
        if (!STACKelement(&environment, &element, stack, index) || !VALUEtoSTRING(&environment, &text, element))
            return std::nullopt;
        if (std::string name = tidied(textOf(&environment, text)); !name.empty())
            names.push_back(std::move(name));
    }
    return names;
}

VALUE listOf(const Names& names)
{
    VALUE list = emptyValue;
    if (!names.empty() && !VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    for (const std::string& name : names)
        if (VALUE text; !newString(&environment, &text, name) || !STACKpushFront(&environment, list, text))
            return emptyValue;
    return list;
}

std::optional<Names> withBoundBooks(const Names& given)
{
    const HeapSection kept(environment.heap);
    VALUE list = listOf(given);
    if (!state.quitting && !CdbAddBoundSysBooks(&environment, &list, nullptr))
        return std::nullopt;
    return namesIn(list);
}

// A script that writes back what it has read from sysBooks gives none of those that a book brings.
std::optional<Names> namesGivenIn(VALUE list)
{
    std::optional<Names> names = namesIn(list);
    const std::optional<Names> bound = withBoundBooks({});
    if (!names || !bound)
        return std::nullopt;
    const auto isAmong = [](const Names& names, const std::string& name) {
        return std::ranges::any_of(names, [&](const std::string& other) { return lstrcmpi(other, name) == 0; });
    };
    std::erase_if(*names, [&](const std::string& name) { return isAmong(*bound, name) && !isAmong(givenNames, name); });
    return names;
}

// Beside the main book first. "" when there is none.
std::string pathOf(const std::string& name)
{
    const PLUGINDATA* const plugin = GetTaskRemoteData();
    if ((plugin && (plugin->useServices || *plugin->context.url)) || name.find("://") != name.npos)
        return name.size() < MAX_PATH ? name : "";
    char found[MAX_PATH + 1] = "";
    return FileInWinPath(name.c_str(), bookPathOf(mainViewer().bookRef).c_str(), found) ? found : "";
}

bool isAmong(const std::vector<VALUE>& books, VALUE book) { return std::ranges::find(books, book) != books.end(); }

bool isBroughtFromAfar(const std::string& name)
{
    const HeapSection kept(environment.heap);
    VALUE brought;
    if (!VALUEnewSTACK(&environment, &brought, 0))
        return false;
    for (const BookEntry* const book : loadedBooks())
        if (book->isRemote && book->classes)
            ClassTblAddLoadedSources(&environment, &brought, book->classes);
    for (uint32_t index = 0; index < STACKgetSize(&environment, brought); index++)
        if (VALUE text; STACKelement(&environment, &text, brought, index) && tidied(textOfValue(text)) == name)
            return true;
    return false;
}

std::optional<Books> load(const Names& names)
{
    Books books;
    for (const std::string& name : names) {
        std::optional<OnBehalf> whose;
        if (std::ranges::count(activeNames, name))
            whose.emplace(OnBehalf::OfUser);
        else if (isBroughtFromAfar(name))
            whose.emplace(OnBehalf::OfBookFromAfar);
        const std::string path = pathOf(name);
        VALUE book;
        if (path.empty() || !ZaCdbCreateBookRef(&book, mainViewer().instance, path.c_str())) {
            ResetScriptError();
            raiseError(SeverityText, state.starting ? ScriptError::NoStartupSystemBook : ScriptError::NoSystemBook,
                       name.c_str());
            return std::nullopt;
        }
        // A book that stood there twice would forward to itself for ever.
        if (Reference one(book); std::ranges::none_of(books, [&](const Reference& other) { return *other == book; }))
            books.push_back(std::move(one));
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
        TellScripts(*book, message);
}

void install(Books books)
{
    const std::vector<VALUE> old = std::exchange(environment.systemBooks, {});
    for (Reference& book : books) {
        CdbLockVALUE(*book, 1);
        environment.systemBooks.push_back(book.release());
    }
    HCachePurge();
    if (const std::vector<VALUE> now = environment.systemBooks; linked && !state.quitting) {
        tell(now, old, ScriptMessage::LinkSysBook);
        tell(old, now, ScriptMessage::UnlinkSysBook);
    }
    for (const VALUE book : old) {
        CdbLockVALUE(book, 0);
        CdbDerefVALUE(book);
    }
}

bool activate(const Names& given, const Names& names, std::optional<Names> beforeAfar)
{
    const unsigned asked = ++listsAsked;
    std::optional<Books> books = load(names);
    if (books && asked == listsAsked) {
        givenNames = given;
        activeNames = names;
        namesBeforeAfar = std::move(beforeAfar);
        install(std::move(*books));
    }
    return books.has_value();
}

}

namespace runtime {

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

}

bool SetSystemBooks(VALUE list)
{
    const std::optional<Names> before =
        isScriptFromAfar() ? std::optional(namesBeforeAfar.value_or(givenNames)) : std::nullopt;
    const std::optional<Names> given = namesGivenIn(list);
    const std::optional<Names> names = given ? withBoundBooks(*given) : std::nullopt;
    return names && activate(*given, *names, before);
}

VALUE SystemBooksList()
{
    const HeapSection kept(environment.heap);
    return listOf(activeNames);
}

bool BoundSystemBooksChanged(uint32_t flags)
{
    if (!(flags & addBoundSystemBooks))
        return true;
    const bool isAfarLeft = namesBeforeAfar && !CdbIsBookRemote(mainViewer().bookRef);
    if (isAfarLeft)
        givenNames = *std::exchange(namesBeforeAfar, std::nullopt);
    const std::optional<Names> names = withBoundBooks(givenNames);
    if (names == activeNames || (names && activate(Names(givenNames), *names, namesBeforeAfar)))
        return true;
    if (flags & reportSystemBookFailure)
        ReportPendingScriptError();
    ResetScriptError();
    if (isAfarLeft)
        activate({}, {}, std::nullopt);
    return false;
}
