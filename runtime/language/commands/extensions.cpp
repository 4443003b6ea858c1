// Extensions and system books join a book and leave it: by the statements "add" and "remove", and by the commands
// that do the same. Without a file, each opens a dialog.

#include "base/objfile/objfile.h"
#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "ole/extensionsdialog.h"
#include "pcode/routinecalls.h"
#include "platform/attention.h"
#include "platform/input.h"
#include "runtime/books/books.h"
#include "runtime/books/systembooks.h"
#include "runtime/language/inner/arguments.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/classregistry.h"
#include "util/systemfolders.h"

namespace runtime {
namespace {

constexpr StoreMessage add = StoreMessage::LinkClassSource, remove = StoreMessage::UnlinkClassSource;

// In place of a file, the text names a class.
constexpr auto classAsText = SourceKind(kindWithoutServer);

bool sendSource(VALUE book, StoreMessage change, const SourceDescription& source)
{
    const VIEWER& viewer = currentViewer();
    return storeSend(book, change, &source, book == viewer.bookRef ? viewer.instance : 0).has_value();
}

bool sendClass(VALUE book, StoreMessage change, const ServedClass& served)
{
    return sendSource(book, change, {.clsid = std::bit_cast<CLSID>(served.id), .kind = SourceKind(served.kind)});
}

bool SendExtensionListMessage(const std::string& path, StoreMessage change, SourceKind kind, VALUE book)
{
    book = book == noValue || book == emptyValue ? mainViewer().bookRef : storeReference(book);
    if (kind >= SourceKind::SystemBook && kind <= SourceKind::Library)
        return sendSource(book, change, {.file = path.c_str(), .kind = kind});
    if (kind >= SourceKind::OldControl && kind <= SourceKind::Embedded) {
        std::vector<ServedClass> classes;
        BRIS_GetOleClsidsFromOleFile(path.c_str(), &classes);
        if (!classes.empty())
            return std::ranges::all_of(classes, [&](const ServedClass& each) { return sendClass(book, change, each); });
    }
    if (kind != classAsText)
        return raiseError(SeverityText, ScriptError::NotAnExtensionFile, path.c_str()), false;
    ServedClass named;
    if (BRIS_CLSIDFromString(path.c_str(), &named.id) == 0)
        named.kind = BRIS_DetermineGUIDType(named.id);
    return named.kind != 0 && sendClass(book, change, named);
}

bool mainViewerAnswers() { return bool(ask(CdbClientStatus, mainViewer().instance)); }

bool ChangeExtensionList(const std::string& path, StoreMessage change, SourceKind kind, VALUE book = emptyValue)
{
    // Deleted objects that wait to be brought back would still count for their class.
    STATUS ignored;
    CdbSendUndo(&ignored, mainViewer().instance, UndoCommand::Discard);
    return mainViewerAnswers() && SendExtensionListMessage(path, change, kind, book);
}

std::optional<std::string> findAnywhere(const std::string& name)
{
    char path[bookPathSize + 1] = "";
    if (name.size() > bookPathSize)
        return raiseError(SeverityText, ScriptError::BadFileName, name.c_str()), std::nullopt;
    if (const std::string found = findLibraryFile(name, bookPathOf(mainViewer().bookRef)); !found.empty())
        return found;
    // In the current folder lie books, but no libraries.
    const bool isBook = FileInWinPath(name.c_str(), nullptr, path) && ask(ObjBookVersion, path);
    return isBook ? std::optional<std::string>(path) : std::nullopt;
}

// Nothing without a script error: there is none on the search path that the running script may know of.
std::optional<std::string> findFile(const std::string& name)
{
    const std::optional<std::string> found = findAnywhere(name);
    return found && bookTrust.mayBeRead(*found) ? found : std::nullopt;
}

bool refuseFile(const std::string& name)
{
    raiseError(SeverityText, ScriptError::FileNotFound, name.c_str());
    return false;
}

SourceKind kindOfFile(const std::string& path)
{
    return SourceKind(BRIS_DetermineExtensionType(currentViewer().hwndClient, path.c_str()));
}

bool ExtensionsDialogRun()
{
    // Registering a file runs it.
    if (refusedInSecureMode())
        return false;
    const VIEWER& main = mainViewer();
    SourceList sources;
    if (!storeSend(main.bookRef, StoreMessage::DiscardUndoLogs)
        || !storeSend(main.bookRef, StoreMessage::ListClassSources, &sources, main.instance))
        return false;
    const AtExit focusBack([focus = FocusOnReturn()] { letUserTypeIn(focus); });
    const HWND frame = currentViewer().hwndFrame;
    EnableTaskWindows(frame, false);
    const int button = OLEAddExtensionsDialogBox(frame, &sources);
    EnableTaskWindows(frame, true);
    return button == IDOK && storeSend(main.bookRef, StoreMessage::SetClassSources, &sources);
}

// The statements

template<StoreMessage change> void changeExtensionOf(VALUE book, std::string_view text)
{
    const std::string name(text);
    if (name.empty())
        ExtensionsDialogRun();
    else if (const auto path = findFile(name))
        ChangeExtensionList(*path, change, kindOfFile(*path), book);
    else if (!environment.severity && !ChangeExtensionList(name, change, classAsText, book))
        refuseFile(name);
}

template<StoreMessage change> void changeExtension(std::string_view name)
{
    changeExtensionOf<change>(emptyValue, name);
}

// One whose file has gone can still be removed.
template<StoreMessage change> void changeSystemBook(std::string_view text)
{
    const std::string name(text);
    if (name.empty())
        SysBooksDialogRun();
    else if (const auto path = change == add ? findFile(name) : name)
        ChangeExtensionList(*path, change, SourceKind::SystemBook);
    else
        refuseFile(name);
}

// The commands

uint32_t changeEach(const CommandCall& call, StoreMessage change)
{
    return !mainViewerAnswers() || forEachArgument(call, [&](VALUE item) {
        const std::string name = textOfValue(item);
        const auto path = findFile(name);
        if (!path)
            return refuseFile(name);
        ChangeExtensionList(*path, change, kindOfFile(*path));
        return true;
    });
}

template<StoreMessage change> uint32_t extensionCommand(const CommandCall& call)
{
    return call.arguments.empty() ? ExtensionsDialogRun() : changeEach(call, change);
}

uint32_t addSystemBookCommand(const CommandCall& call)
{
    const bool onlyLayer = call.arguments.size() == 1 && kindOf(storeReference(call.argument(0))) == KindCdbLayer;
    if (!call.arguments.empty() && !onlyLayer)
        return changeEach(call, add);
    PrepareViewersForCommand();
    return SysBooksDialogRun();
}

uint32_t removeSystemBookCommand(const CommandCall& call)
{
    return call.arguments.empty() ? SysBooksDialogRun() : changeEach(call, remove);
}

}

BUILTIN(AddExtension, changeExtension<add>)
BUILTIN(RemoveExtension, changeExtension<remove>)
BUILTIN(AddExtensionTo, changeExtensionOf<add>)
BUILTIN(RemoveExtensionFrom, changeExtensionOf<remove>)
BUILTIN(AddSysbook, changeSystemBook<add>)
BUILTIN(RemoveSysbook, changeSystemBook<remove>)

COMMAND(AddExtension, extensionCommand<add>)
COMMAND(RemoveExtension, extensionCommand<remove>)
COMMAND(AddSysbook, addSystemBookCommand)
COMMAND(RemoveSysbook, removeSystemBookCommand)

}
