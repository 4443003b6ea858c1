// Modal dialogs of the runtime: its own, and the platform's for files. Scripts go on
// running inside their loops, so whatever those may change is put back afterwards.

#include "runtime/viewers/modaldialogs.h"

#include "platform/file.h"
#include "platform/input.h"
#include "platform/module.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/filedialogs.h"
#include "util/help.h"
#include "util/language.h"

namespace runtime {
namespace {

// Their callers have set a help context that says more.
constexpr uint16_t dialogsWithCallersHelp[] = {747, 756, 2800};
constexpr uint16_t bookHelp = 1100, programHelp = 1101;

bool userWantsRetry() { return RuntimeMessageBox(RuntimeText::MemoryLow, MB_RETRYCANCEL) == IDRETRY; }

// Only that of a book goes: a script may have saved "diary 29.12", and "diary 29.vlk" is another one.
std::string withoutExtension(const std::string& path)
{
    // Only the path is lowered, so the extension texts must be in lower case. With ".vlk",
    // "Diary.VLK" gives "Diary": the rest keeps its case.
    for (const auto each :
         {RuntimeText::BookExtension, RuntimeText::SystemBookExtension, RuntimeText::ProgramExtension})
        if (const std::string extension = runtimeText(each); AsciiLower(path).ends_with(extension))
            return path.substr(0, path.size() - extension.size());
    return path;
}

}

// Shows the template, and again for as long as it fails and the user chooses Retry. A missing
// template or a refused ModalScope returns 0, which callers can't tell from a dialog that ended
// with 0; runPrompt takes both for a cancellation.
uint16_t RuntimeDialogBox(HWND owner, DLGPROC procedure, HMODULE instance, uint16_t templateId, HMODULE templateModule,
                          LPARAM parameter)
{
    if (!procedure)
        return raiseError(SeverityNumber, Status::NoDialogProcedure), 0;
    // The template may come from another module than the procedure, as it does for runDialog,
    // which takes it from the localized DLL.
    const HMODULE module = templateModule ? templateModule : state.module;
    const void* const text = LockResource(LoadResource(module, FindResource(module, templateId, RT_DIALOG)));
    if (!text)
        return 0;
    // Outside the loop, so that the other windows stay disabled while the user is asked about a
    // retry.
    const ModalScope modal(owner);
    if (!modal)
        return 0;
    for (;;) {
        const HelpContextKept help;
        if (std::ranges::count(dialogsWithCallersHelp, templateId) == 0)
            CxtHelpDialogDll(templateId);
        const auto result = uint16_t(
            DialogBoxIndirectParam(instance ? instance : state.module, text, modal.owner(), procedure, parameter));
        // DialogBoxIndirectParam reports failure as -1, which the cast turns into 65535. A dialog
        // must not end with that number itself.
        if (result != dialogFailed || !userWantsRetry())
            return result;
    }
}

// Completes the caller's request and runs the dialog with it. The request points into this
// function's path and filter, so these two fields are dead once it returns; other fields, such as
// nFilterIndex, can still be read.
std::optional<std::string> runFileDialog(bool (*dialog)(OPENFILENAME*), OPENFILENAME& request, std::string filter,
                                         std::string_view proposed)
{
    const ModalScope modal(GetDialogOwnerWindow());
    if (!modal)
        return std::nullopt;
    char path[MAX_PATH + 1];
    // The buffer holds 261 characters with the closing zero. A proposal of 260 still fits; a
    // longer one is dropped whole, since a cut path would name another file.
    CopyText(path, sizeof path, proposed.size() < sizeof path ? proposed : "");
    // The platform wants the parts separated by zeros, with two at the end. "Books|*.vlk|" ends in
    // a bar, which becomes the first of these; c_str adds the second.
    std::ranges::replace(filter, '|', '\0');
    request.hwndOwner = modal.owner();
    request.lpstrFilter = filter.c_str();
    request.lpstrFile = path;
    request.nMaxFile = sizeof path;
    // OFN_ENABLEHOOK needs a hook. One set by the caller stays.
    if (!request.lpfnHook)
        request.lpfnHook = DefHelpHook32;
    request.Flags |= OFN_ENABLEHOOK | OFN_SHOWHELP;
    while (!dialog(&request)) {
        const uint32_t error = CommDlgExtendedError();
        // Only a lack of memory is worth a retry. Cancelling gives the error 0 and so ends here
        // too, without a message.
        if ((error != CDERR_MEMALLOCFAILURE && error != CDERR_MEMLOCKFAILURE) || !userWantsRetry())
            return std::nullopt;
    }
    return *path ? std::optional<std::string>(path) : std::nullopt;
}

std::optional<std::string> runOpenFileDialog(const char* title, TextNumber pattern, TextNumber filter,
                                             const char* extension)
{
    const std::string wildcard = runtimeText(pattern);
    const std::string usual = extension ? extension : wildcard;
    OPENFILENAME request;
    request.lpstrTitle = title;
    // The extension is wanted without its dot: in "*.vlk" the dot is at 1, so the text from 2 on
    // is "vlk". Without a dot, npos + 1 is 0 and the whole text counts.
    request.lpstrDefExt = usual.c_str() + (usual.find('.') + 1);
    request.Flags = OFN_FILEMUSTEXIST;
    return runFileDialog(BRIS_GetOpenFileName, request, runtimeText(filter), wildcard);
}

std::optional<std::string> runOpenBookDialog()
{
    const HelpContextKept help;
    CxtHelpSetContext(HelpContext::ofOpenDialog, bookHelp);
    // The temporary extension text lives until the call returns, which is as long as the dialog
    // needs it.
    return runOpenFileDialog(nullptr, RuntimeText::BookPattern, RuntimeText::BookFilter,
                             runtimeText(RuntimeText::DefaultExtension).c_str());
}

std::optional<std::string> runOpenProgramDialog(std::string_view proposed)
{
    constexpr uint16_t runHelp = 1112;
    constexpr uint32_t allFiles = 3;  // programs have no ending here
    const HelpContextKept help;
    CxtHelpSetContext(HelpContext::ofOpenDialog, runHelp);
    const std::string title = runtimeText(RuntimeText::RunTitle);
    OPENFILENAME request;
    request.lpstrTitle = title.c_str();
    request.lpstrDefExt = "exe";
    request.nFilterIndex = allFiles;
    // OFN_NOCHANGEDIR: browsing for a program must not move the current directory.
    request.Flags = OFN_FILEMUSTEXIST | OFN_NOCHANGEDIR;
    return runFileDialog(BRIS_GetOpenFileName, request, runtimeText(RuntimeText::RunFilter), proposed);
}

std::optional<std::string> SaveBookAsDialog(BookFileKind kind, const VIEWER& viewer)
{
    constexpr uint32_t systemBookFilter = 2;
    const bool program = kind == BookFileKind::Program;
    const auto extensionOf = [&](uint32_t filter) {
        return runtimeText(program                          ? RuntimeText::ProgramExtension
                               : filter == systemBookFilter ? RuntimeText::SystemBookExtension
                                                            : RuntimeText::BookExtension);
    };
    // A download's copy lies in a folder that the user doesn't know and that is emptied.
    const std::string own = bookPathOf(viewer.bookRef);
    const std::string path = CdbIsBookRemote(viewer.bookRef) ? SplitPath(own).name : own;
    // Filters count from 1, and 1 is the plain one. The dot goes, as lpstrDefExt wants none.
    const std::string bare = extensionOf(1).substr(1);
    const std::string title = runtimeText(program ? RuntimeText::SaveAsProgramTitle : RuntimeText::SaveAsTitle);
    const std::string filter = program
        ? runtimeText(RuntimeText::ProgramFilter)
        : runtimeText(RuntimeText::SaveAsFilter, {runtimeText(RuntimeText::ProductName), bare, bare});
    OPENFILENAME request;
    request.lpstrTitle = title.c_str();
    request.lpstrDefExt = bare.c_str();
    // A book that is already a system book is offered as one again.
    if (!program && AsciiLower(path).ends_with(extensionOf(systemBookFilter)))
        request.nFilterIndex = systemBookFilter;

    const HelpContextKept help;
    CxtHelpSetContext(HelpContext::ofSaveDialog, program ? programHelp : bookHelp);
    // The old extension makes way for that of the kind being saved, so a book saved as a program
    // isn't proposed under its own name. A book without a path proposes nothing.
    const std::string proposed = path.empty() ? "" : withoutExtension(path) + extensionOf(request.nFilterIndex);
    const std::optional<std::string> chosen = runFileDialog(BRIS_GetSaveFileName, request, filter, proposed);
    // Read anew, because the dialog has stored the filter that the user chose. The extension
    // follows that choice, not the one preselected.
    return chosen ? std::optional(ChangeFileExtension(*chosen, extensionOf(request.nFilterIndex))) : std::nullopt;
}

}
