// Import, export and the passwords of a book, and what only an author may do with one.

#include "base/value/convert.h"
#include "pcode/routinecalls.h"
#include "runtime/books/passwords.h"
#include "runtime/exchange/exchange.h"
#include "runtime/language/subject.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <cstring>

namespace runtime {
namespace {

void endIfCancelled(bool isDone)
{
    if (!isDone && environment.code == uint16_t(Status::Cancelled))
        endByUser();
}

template<TextTransfer direction> void transferText(std::string_view format, uint16_t recordType, std::string_view file)
{
    endIfCancelled(ImportTextFile(file, recordType, format, direction));
}

void importBook(VALUE book) { endIfCancelled(MergeBookFile(book, MergeOption::Book, 0, 0)); }

void importPages(uint16_t withBackground, VALUE book, uint16_t last, uint16_t first)
{
    const MergeOption option = withBackground ? MergeOption::PagesWithBackground : MergeOption::Pages;
    endIfCancelled(MergeBookFile(book, option, first, last));
}

// A book or the path of one, which comes as a text both times. Only that of a reference has quotation marks.
VALUE passwordTypes(const char* nameOrPath)
{
    // A book without a file has no name, not even an empty one.
    if (!nameOrPath || !*nameOrPath)
        return raiseError(SeverityNumber, ScriptError::PasswordsOfUnsavedBook), emptyValue;
    VALUE book, kinds = emptyValue;
    if (std::strchr(nameOrPath, '"')) {
        if (VALUEas(&environment, KindBook, &book, textValue(nameOrPath)))
            PasswordTypes(book, &kinds);
    } else if (ZaCdbCreateBookRef(&book, currentViewer().instance, nameOrPath)) {
        PasswordTypes(*Reference(book), &kinds);
    }
    return kinds;
}

template<class... Arguments> VALUE onlyForAuthors(Arguments...)
{
    raiseError(SeverityNumber, ScriptError::OnlyForAuthors);
    return emptyValue;
}

using V = VALUE;

}

BUILTIN(ImportText, transferText<TextTransfer::Import>)
BUILTIN(ExportText, transferText<TextTransfer::Export>)
BUILTIN(ImportBook, importBook)
BUILTIN(ImportPages, importPages)
BUILTIN(PasswordTypes, passwordTypes)
BUILTIN_WITHOUT_ACTION(ObjectOfInterest)
BUILTIN(CopyViewer, onlyForAuthors<V>)
BUILTIN(DeleteViewer, onlyForAuthors<V>)
BUILTIN(PasteViewer, onlyForAuthors<>)
BUILTIN(ChooseResourceEx5, (onlyForAuthors<V, V, V, V, V>))
BUILTIN(ChooseResourceEx, (onlyForAuthors<V, V, V, V, V, V, V>))

}
