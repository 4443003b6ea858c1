// Books and pages as scripts name them: by name, number, id or ordinal, in a book or
// among the pages of a background. Failures are script errors, and answer noValue.

#include "runtime/language/inner/references.h"

#include "base/model/pagerequests.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/value/textcompare.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/books/books.h"
#include "runtime/language/inner/random.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/known.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// These share a 16-bit word with page numbers: 0xFFFF is Last, 0xFFFC is Next. pageByOrdinal
// resolves the first three, pageRelative the other two.
enum Ordinal : int16_t { Last = -1, Any = -2, Middle = -3, Next = -4, Previous = -5 };

// What is less is the number of a page, what is not the address of a text.
constexpr uint32_t firstAddress = 0x10000;

bool isBook(VALUE reference) { return kindOf(reference) == KindCdbBook; }

// Answers noValue, so that a caller can raise the error and return in one statement.
VALUE refuse(uint16_t severity, ScriptError error, ErrorArgument argument)
{
    raiseError(severity, error, argument);
    return noValue;
}

VALUE valueFor(VALUE reference)
{
    VALUE value;
    return VALUEfromCDBvalue(&environment, &value, reference) ? value : noValue;
}

// The key is a number or an address, depending on how the page is sought. What an address points
// to must live until the store has answered.
VALUE pageOf(VALUE book, PageBy by, Argument key = {})
{
    VALUE page;
    return VALUEnewLAYEREx(environment.instance, &environment, &page, book, ObjectClass::Page, by, key.word) ? page
                                                                                                             : noValue;
}

// By its name, or without one by its index.
VALUE pageOfBackground(VALUE background, uint16_t index, const char* name = nullptr)
{
    // The facts give both the class, to refuse what is no background, and the layer id under which
    // its pages are sought.
    ObjectFacts query;
    if (!succeeded(ask(CdbQueryVALUE, background, &query).status()))
        return noValue;
    if (query.objectClass != ObjectClass::Background)
        return refuse(SeverityValue, ScriptError::NotABookOrBackground, background);
    // Pages are sought through a book even when only those of one background count, so the book of
    // the background is needed.
    const Result<Reference> book = askReference(CdbBookOfVALUE, background);
    const PageOfBackground key{query.layerId, index, name};
    return succeeded(book.status()) ? pageOf(**book, name ? PageBy::NameInBackground : PageBy::IndexInBackground, &key)
                                    : noValue;
}

// 0 after an error.
uint32_t pageCountOf(VALUE container) { return uint32_t(storeGet(container, Property::PageCount).value_or(0)); }

// Finds a page by number or text. In a book the two are kept apart; in a background a text that
// reads as a number counts as one.
VALUE searchPage(const Naming& naming)
{
    const VALUE container = referenceToName(naming.container);
    const bool isNumber = naming.by == Naming::Number;
    // The name is only a view, which promises no closing zero. The copy supplies it for c_str.
    const std::string text(naming.name);
    if (isBook(container))
        return isNumber ? pageOf(container, PageBy::Index, naming.number - 1)
                        : pageOf(container, PageBy::Name, text.c_str());
    const int32_t number = isNumber ? int32_t(naming.number) : VALUEatol(text.c_str());
    // A text that converts to 0 is a name, unless it is "0" itself. An empty text and "0" go on to
    // the range check and are refused there.
    if (number == 0 && !text.empty() && text != "0")
        return pageOfBackground(container, 0, text.c_str());
    // The upper limit protects the cast below: 65537 would otherwise become index 0 and find the
    // first page.
    if (number <= 0 || number > UINT16_MAX)
        return refuse(SeverityNumber, ScriptError::NoPageNumber, number);
    return pageOfBackground(container, uint16_t(number - 1));
}

VALUE bookByName(const char* name)
{
    // An empty name means the main book as long as that is untitled. Otherwise it names no book.
    if (!name || !*name)
        return isMainBookUntitled() ? valueFor(mainViewer().bookRef) : refuse(SeverityText, ScriptError::NotABook, "");
    VALUE book;
    // The script access is checked only for a book that was found, and a book that fails the check
    // is answered with noValue.
    return VALUEnewBOOK(&environment, &book, name) && CheckBookScriptAccess(book) ? book : noValue;
}

}

VALUE pageById(uint32_t id, VALUE book)
{
    // The Naming tells findNamed what is wanted, the function how to look for it in the store. The
    // other lookups here that use findNamed do the same.
    return findNamed({book, ObjectClass::Page, Naming::Id, id}, [&] { return pageOf(book, PageBy::Id, id); });
}

VALUE pageInContainer(uint32_t numberOrText, VALUE container)
{
    // One word carries either a number or an address: 5 is page 5. 0 is neither and goes the way
    // of texts, where what can't be read becomes an empty name.
    const bool isNumber = numberOrText != 0 && numberOrText < firstAddress;
    const Naming naming = isNumber
        ? Naming{container, ObjectClass::Page, Naming::Number, numberOrText}
        : Naming{container, ObjectClass::Page, Naming::Name, 0, TextAt(numberOrText, slotBytes).value_or("")};
    return findNamed(naming, [&] { return searchPage(naming); });
}

VALUE pageByOrdinal(uint16_t word, VALUE container)
{
    container = referenceToName(container);
    const auto ordinal = int16_t(word);
    // Holds for plain numbers, where 3 gives index 2. Last, Any and Middle replace it below.
    auto index = uint16_t(word - 1);
    if (ordinal == Last || ordinal == Any || ordinal == Middle) {
        const uint32_t count = pageCountOf(container);
        // Must come before the index is worked out: with 0 pages, count - 1 would wrap round and
        // the remainder would divide by zero.
        if (count == 0)
            return refuse(SeverityNumber, ScriptError::NoPageNumber, 1);
        // Middle rounds down: of five pages it takes index 2, the third, and of four index 1, the
        // second. Any gets its index just below.
        index = uint16_t(ordinal == Last ? count - 1 : (count - 1) / 2);
        if (ordinal == Any) {
            const auto first = uint32_t(nextRandom()), second = uint32_t(nextRandom());
            // The remainder keeps the index below the count.
            index = uint16_t((second * count * 3 + first) % count);
        }
    }
    return findNamed({container, ObjectClass::Page, Naming::Number, index + 1u}, [&] {
        return isBook(container) ? pageOf(container, PageBy::Index, index) : pageOfBackground(container, index);
    });
}

// From the page on show; at the ends of the book or background it goes round.
VALUE pageRelative(uint16_t word, VALUE container)
{
    container = referenceToName(container);
    // The search starts at the page on show, so a book or background of another book has no next
    // or previous page here.
    if (!CdbSameVALUEP(container, environment.currentBook, Same::Book))
        return refuse(SeverityValue, ScriptError::ObjectNotValidHere, container);
    const bool next = int16_t(word) == Next;
    if (!next && int16_t(word) != Previous)
        return noValue;
    // The store is given the current page itself for a book, but the index of the page on show for
    // a background.
    if (isBook(container))
        return pageOf(container, next ? PageBy::Next : PageBy::Previous, environment.currentPage);

    const VALUE page = pageOf(environment.currentBook, next ? PageBy::NextOfBackground : PageBy::PreviousOfBackground,
                              currentViewer().pageIndex);
    if (page != noValue)
        return page;
    // The search has run off the end of the background and may have left an error, which must be
    // gone before the search from the other end.
    CDBresetPLErr(&environment);
    const VALUE background = environment.currentBackground;
    // Next begins again at index 0, Previous at the last page, which is index 5 of six.
    return pageOfBackground(background, next ? 0 : uint16_t(pageCountOf(background) - 1));
}

BUILTIN(BookByName, bookByName)
BUILTIN(PageById, pageById)
BUILTIN(PageInContainer, pageInContainer)
BUILTIN(PageByOrdinal, pageByOrdinal)
BUILTIN(PageRelative, pageRelative)

}
