// Open and Save As for scripts, and the memory of the filters that their users chose.

#include "util/scriptdialogs.h"

#include "platform/commondialogs.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "util/inner/files.h"
#include "util/inner/paths.h"
#include "util/language.h"

#include <algorithm>

using namespace util;

namespace {

// Every Open or Save As passes through runRequest, which builds an OPENFILENAME from a
// FileDialogRequest, shows the dialog and writes the path, folder and status back into the same
// request. Scripts get there by way of runForScript, which checks lengths and converts the filter
// first, while the Ex entries hand over a request of the caller. A successful request with an
// owner also stores its filter index in chosenFilters, where the two index getters look it up
// later by window and kind.
constexpr size_t longestText = 261, longestFilter = 2048, filtersRemembered = 10;

// The owner and the kind form the key; rememberFilterIndex keeps one entry at most for such a
// pair.
struct ChosenFilter {
    HWND owner;
    FileDialogKind kind;
    uint16_t index;
};

std::vector<ChosenFilter> chosenFilters;  // the oldest first

// The pointer leads into the vector, so it is good only until the next push_back or erase.
ChosenFilter* findFilter(HWND owner, FileDialogKind kind)
{
    for (ChosenFilter& filter : chosenFilters)
        if (filter.owner == owner && filter.kind == kind)
            return &filter;
    return nullptr;
}

uint16_t rememberedIndex(HWND owner, FileDialogKind kind)
{
    const ChosenFilter* const filter = findFilter(owner, kind);
    return filter ? filter->index : noFilterIndex;
}

// Without a separator at its end, unless it is the root of a drive.
std::string tidyFolder(std::string folder)
{
    // "C:\work\" becomes "C:\work", while "C:\" and a lone "\" stay as they are.
    if (EndsInSeparator(folder) && !folder.ends_with(":\\") && folder.size() > 1)
        folder.pop_back();
    // A bare "D:" would mean the current folder of that drive, so it gets the backslash that makes
    // it the root.
    return folder.ends_with(':') ? folder + '\\' : folder;
}

// A given folder wins over the current one; the folder of the running module serves only when both
// are empty.
std::string firstFolder(const std::string& given)
{
    std::string folder = given.empty() ? GetCurrentDirectory() : tidyFolder(given);
    if (folder.empty())
        folder = folderOf(GetModuleFileName(0));
    longForm(std::string(folder), true, &folder);
    return folder;
}

// True means that the user chose a path, not that it is usable: a Save can return true with an
// error in request.status. Callers need to read the status.
bool runRequest(FileDialogRequest& request, FileDialogKind kind)
{
    // The dialog reads the initial name from this buffer and writes the choice over it.
    char path[longestText + 1], fileTitle[longestText + 1] = "";
    CopyText(path, sizeof path, request.initialName);
    request.folder = firstFolder(request.initialFolder);
    // A filter list ends with two nulls. One is added here and c_str supplies the other, and the
    // string has to outlive the dialog call.
    const std::string filter = request.filter + '\0';
    OPENFILENAME dialog{.hwndOwner = request.owner ? request.owner : GetActiveWindow(),
                        .lpstrFilter = filter.c_str(),
                        .nFilterIndex = request.filter.empty() ? 0u : request.filterIndex,
                        .lpstrFile = path,
                        .nMaxFile = sizeof path,
                        .lpstrInitialDir = request.folder.c_str(),
                        .lpstrTitle = request.title.c_str()};
    // A file that is to be written need not be there yet.
    dialog.Flags = kind == FileDialogKind::Open ? OFN_FILEMUSTEXIST : OFN_OVERWRITEPROMPT;
    if (request.withHook) {
        // The flags of the request replace those chosen above, so a hooked dialog has no default
        // flags beyond the hook's own.
        dialog.Flags = request.flags | OFN_ENABLEHOOK;
        dialog.lpstrDefExt = request.extension.c_str();
        dialog.lpstrFileTitle = fileTitle;
        dialog.nMaxFileTitle = sizeof fileTitle;
        dialog.lCustData = reinterpret_cast<LPARAM>(&request.data);
        dialog.lpfnHook =
            request.data.variant == FileDialogVariant::ImportGraphic ? ImportGraphicHook32 : DefHelpHook32;
    }
    if (request.withHook && !request.templateName.empty() && request.version != request.explorerOpen) {
        dialog.Flags |= OFN_ENABLETEMPLATE;
        dialog.hInstance = GetRuntimeLocalizedDLL();
        dialog.lpTemplateName = request.templateName.c_str();
    }

    if (!(kind == FileDialogKind::Open ? BRIS_GetOpenFileName : BRIS_GetSaveFileName)(&dialog)) {
        // Read directly after the failure, before another common dialog can change it; 0 means
        // that the user cancelled.
        request.dialogError = CommDlgExtendedError();
        request.status = fileCodeOfDialogError(request.dialogError);
        return false;
    }
    request.path = path;
    // A request without an owner leaves the memory alone, though its dialog was shown over the
    // active window.
    if (request.owner)
        rememberFilterIndex(request.owner, kind, uint16_t(dialog.nFilterIndex));
    if (request.withHook) {
        request.filterIndex = uint16_t(dialog.nFilterIndex);
        // Both offsets count from the start of the path: in "C:\work\a.txt" the name is at 8 and
        // the extension at 10.
        request.nameOffset = dialog.nFileOffset;
        request.extensionOffset = dialog.nFileExtension;
        request.fileTitle = fileTitle;
    }
    // For a URL or a folder that can't be found, request.folder keeps the folder in which the
    // dialog began.
    if (const std::string folder = tidyFolder(std::string(folderOf(path)));
        !isUrl(path) && GetFileAttributes(folder) != INVALID_FILE_ATTRIBUTES)
        request.folder = folder;
    request.status = kind == FileDialogKind::Save ? checkPathToSave(path) : FILE_DONE;
    return true;
}

OSSTRING32 runForScript(FileDialogKind kind, const char* title, const char* name, const char* folder,
                        const char* filter, uint16_t filterIndex)
{
    const auto text = [](const char* given) { return std::string(given ? given : ""); };
    FileDialogRequest request;
    request.version = kind == FileDialogKind::Open ? request.explorerOpen : request.explorerSave;
    request.owner = GetActiveWindow();
    request.filterIndex = filterIndex;
    request.initialName = text(name);
    request.initialFolder = text(folder);
    request.title = text(title);
    request.filter = text(filter);
    request.withHook = true;
    request.flags = OFN_OVERWRITEPROMPT;
    // This must precede runRequest: a name of 261 characters just fills its buffer of 262 with the
    // null.
    if (std::max({request.title.size(), request.initialName.size(), request.initialFolder.size()}) > longestText
        || request.filter.size() > longestFilter)
        return uint16_t(FILE_BAD_PARAMETER);
    // "Text,*.txt" becomes "Text", null, "*.txt", null. An empty filter gets no comma, so that
    // runRequest still sees it as empty and passes index 0.
    if (!request.filter.empty())
        request.filter += ',';
    std::ranges::replace(request.filter, ',', '\0');
    runRequest(request, kind);
    // The status covers cancelling, dialog errors and a refused path alike, which is why the
    // answer of runRequest isn't needed here.
    return request.status == FILE_DONE ? OSSTRING32_Create(request.path.c_str(), 0, nullptr) : uint16_t(request.status);
}

}

OSSTRING32 OpenFileDlg32(const char* title, const char* name, const char* folder, const char* filter,
                         uint16_t filterIndex)
{
    return runForScript(FileDialogKind::Open, title, name, folder, filter, filterIndex);
}

OSSTRING32 SaveAsDlg32(const char* title, const char* name, const char* folder, const char* filter,
                       uint16_t filterIndex)
{
    return runForScript(FileDialogKind::Save, title, name, folder, filter, filterIndex);
}

int OpenFileDlg32Ex(FileDialogRequest* request) { return runRequest(*request, FileDialogKind::Open); }

int SaveAsDlg32Ex(FileDialogRequest* request) { return runRequest(*request, FileDialogKind::Save); }

uint16_t GetOpenFileDlgFilterIndex32(HWND owner) { return rememberedIndex(owner, FileDialogKind::Open); }

uint16_t GetSaveAsDlgFilterIndex32(HWND owner) { return rememberedIndex(owner, FileDialogKind::Save); }

void rememberFilterIndex(HWND owner, FileDialogKind kind, uint16_t index)
{
    // A known pair keeps its place in the list, so age counts from its first choice and not from
    // its latest.
    if (ChosenFilter* const filter = findFilter(owner, kind)) {
        filter->index = index;
        return;
    }
    // An eleventh pair pushes out the first.
    if (chosenFilters.size() == filtersRemembered)
        chosenFilters.erase(chosenFilters.begin());
    chosenFilters.push_back({owner, kind, index});
}

FileCode fileCodeOfDialogError(uint32_t error)
{
    switch (error) {
    case 0:
        return FILE_CANCELLED;
    case CDERR_MEMALLOCFAILURE:
    case CDERR_MEMLOCKFAILURE:
        return FILE_NO_MEMORY;
    case CDERR_NOHOOK:
    case FNERR_SUBCLASSFAILURE:
        return FILE_BAD_REQUEST;
    case FNERR_INVALIDFILENAME:
        return FILE_BAD_NAME;
    case FNERR_BUFFERTOOSMALL:
        return FILE_SMALL_BUFFER;
    }
    return FILE_GENERAL;
}

// Network paths pass unchecked. For others the name is checked only once the drive has passed, and
// the first error is the answer.
FileCode checkPathToSave(std::string_view path)
{
    if (path.starts_with("\\\\"))
        return FILE_DONE;
    const FileCode drive = checkDrive(path);
    return drive == FILE_DONE ? checkNameForVolume(path) : drive;
}
