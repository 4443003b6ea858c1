// Commands that deal with other programs: starting one, sending mail, and taking a file that one has dropped.

#include "base/objfile/objfile.h"
#include "common/guards.h"
#include "platform/file.h"
#include "platform/module.h"
#include "runtime/books/books.h"
#include "runtime/dialogs/controldialogs.h"
#include "runtime/language/inner/editing.h"
#include "runtime/language/programs.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/reach.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/config.h"
#include "util/paths.h"

namespace runtime {
namespace {

// The author's program, where there is one.
std::string proposedProgram()
{
    char configured[MAX_PATH + 1] = "";
    GetVlkIniProfileString("Vellumia Load Information", "VL90", "", configured, sizeof configured);
    return *configured && isFileThere(configured) ? configured : "";
}

uint32_t RunProgramCommand(const CommandCall&)
{
    PrepareViewersForCommand();
    const std::optional<std::string> path = runOpenProgramDialog(proposedProgram());
    if (!path)
        return 0;
    // What follows a quote would be arguments for another program.
    if (path->find('"') != std::string::npos)
        return raiseError(SeverityText, ScriptError::BadFileName, path->c_str()), 0;
    return RunProgramReporting('"' + *path + '"', SW_SHOW);
}

using SendDocuments = uint32_t(HWND owner, const char* delimiter, const char* paths, const char* names, uint32_t);

Status outcomeOfMail(uint32_t result)
{
    constexpr std::pair<uint32_t, Status> outcomes[] = {
        // clang-format off
        {0, Status::Ok},         {1, Status::Ok},  // cancelled
        {2, Status::MailFailed}, {3, Status::Ok},  // not logged on
        {5, Status::NoMemory},   {12, Status::AttachmentFailed},
        // clang-format on
    };
    const auto* const row = std::ranges::find(outcomes, result, &std::pair<uint32_t, Status>::first);
    return row == std::end(outcomes) ? Status::NoMailSupport : row->second;
}

uint32_t sendMail(const CommandCall&)
{
    PrepareViewersForCommand();
    // Only from the system's folder: the current one may be full of downloads.
    const std::string path = SearchPath(GetSystemDirectory().c_str(), runtimeText(RuntimeText::MailLibrary));
    const HMODULE library = path.empty() ? 0 : LoadLibrary(path.c_str());
    if (!library)
        return refuse(Status::NoMailSupport);
    const AtExit unload([&] { FreeLibrary(library); });
    auto* const send =
        reinterpret_cast<SendDocuments*>(GetProcAddress(library, runtimeText(RuntimeText::MailFunction).c_str()));
    if (!send)
        return refuse(Status::NoMailSupport);
    const HWND owner = GetDialogOwnerWindow();
    if (!EnableTaskWindows(owner, false))
        return 0;
    const AtExit enable([&] { EnableTaskWindows(owner, true); });
    return succeeded(outcomeOfMail(send(currentViewer().hwndFrame, ",", "", "", 0)));
}

// With the file's name, and perhaps the point at which it fell. Without them: by the user himself, who reads books.
uint32_t fileDropped(const CommandCall& call)
{
    if (call.arguments.empty())
        return openDroppedBook();
    const auto name = asText(call.argument(0));
    if (!name || (call.arguments.size() > 1 && !datumOf(KindPoint, call.argument(1))))
        return 0;
    const OnBehalf whose(OnBehalf::ofCommand(call.arguments), *name);
    const Result<uint32_t> version = name->empty() ? 0 : ask(ObjBookVersion, name->c_str());
    return version && *version ? OpenBookInMainViewer(name->c_str())
                               : !refusedInSecureMode() && InsertObjectFromFile(currentViewer(), name->c_str());
}

}

COMMAND(Run, RunProgramCommand)
COMMAND(SendMail, sendMail)
COMMAND(FileDropped, fileDropped)

}
