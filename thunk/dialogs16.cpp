// From a 16-bit caller's record to the platform's request, and back.

#include "thunk/dialogs16.h"

#include "platform/commondialogs.h"
#include "platform/text.h"
#include "thunk/inner/hooks.h"
#include "util/language.h"
#include "util/scriptdialogs.h"

#include <algorithm>

namespace {

constexpr size_t longestPath = 260;

bool saves(DialogFunction function)
{
    return function == DialogFunction::Save || function == DialogFunction::ExplorerSave;
}

FileCode failure(uint32_t error)
{
    return error > 0 && error < CDERR_MEMALLOCFAILURE ? FILE_BAD_REQUEST : fileCodeOfDialogError(error);
}

}

bool runFileDialog16(Dialog16* record)
{
    char path[longestPath + 2] = "";
    CopyText(path, longestPath + 1, record->initialName);
    std::string filter = record->filter + '|';
    std::ranges::replace(filter, '|', '\0');
    const std::string extension =
        record->extension.substr(0, record->extended ? std::string::npos : record->extension.find_first_of("\r\n"));
    const bool saving = saves(record->function);
    OPENFILENAME request{.hwndOwner = record->owner,
                         .lpstrFilter = filter.c_str(),
                         .nFilterIndex = record->filterIndex,
                         .lpstrFile = path,
                         .nMaxFile = longestPath + 1,
                         .lpstrInitialDir = record->initialFolder.c_str(),
                         .lpstrTitle = record->title.c_str(),
                         .Flags = saving ? OFN_OVERWRITEPROMPT : OFN_FILEMUSTEXIST,
                         .lpstrDefExt = extension.c_str()};
    if (record->extended) {
        request.Flags = (record->flags | OFN_ENABLEHOOK) & ~OFN_ENABLETEMPLATE;
        request.lCustData = reinterpret_cast<LPARAM>(record);
        request.lpfnHook = record->kind == HookKind::Preview ? thunk::previewHook : thunk::kindHook;
    }
    if (record->extended && !record->templateName.empty() && record->function != DialogFunction::ExplorerOpen) {
        request.Flags |= OFN_ENABLETEMPLATE;
        request.hInstance = GetRuntimeLocalizedDLL();
        request.lpTemplateName = record->templateName.c_str();
    }

    if (!(saving ? GetSaveFileName : GetOpenFileName)(&request)) {
        record->result = failure(CommDlgExtendedError());
        if (record->extended)
            record->dialogError = CommDlgExtendedError();
        return false;
    }
    rememberFilterIndex(record->owner, saving ? FileDialogKind::Save : FileDialogKind::Open,
                        uint16_t(request.nFilterIndex));
    const std::string_view all(path, sizeof path);
    record->path = request.Flags & OFN_ALLOWMULTISELECT ? all.substr(0, all.find(std::string_view("\0\0", 2))) : path;
    if (record->extended) {
        record->filterIndex = uint16_t(request.nFilterIndex);
        record->nameOffset = request.nFileOffset;
        record->extensionOffset = request.nFileExtension;
    }
    if (saving && record->kind == HookKind::FolderName && record->path.ends_with('\\'))
        record->path.pop_back();
    record->result = saving ? checkPathToSave(record->path.c_str()) : FILE_DONE;
    return record->result == FILE_DONE;
}
