// The dialog in which the user chooses several files.

#include "ext/dlg/dlg.h"

#include "ext/shared/lists.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/filedialogs.h"
#include "util/scriptresults.h"

using namespace ext;

namespace {

// Both script calls show the same dialog through chooseFiles and differ in how they put its answer
// together: getFileListDlg joins the texts with commas, openMultiFileDlg with line ends. The
// filter chosen last stays in lastFilterIndex, which getFileListDlgFilterIndex hands out
// afterwards. A cancelled dialog leaves that number as it was.
constexpr int noIndex = -1;
int lastFilterIndex = noIndex;

// Each part ends with a NUL, and the list with the string's own.
std::string filterOf(std::string_view text)
{
    // Commas and line ends both separate here, so "Text,*.txt" becomes Text, NUL, *.txt, NUL. The
    // comma added at the end gives the last part its NUL too.
    std::string filter = joined(linesOf(text), ",") + ',';
    std::ranges::replace(filter, ',', '\0');
    return filter;
}

// A root keeps its separator.
std::string withoutLastSeparator(std::string_view folder)
{
    if (folder.size() > 1 && EndsInSeparator(folder) && !folder.ends_with(":\\"))
        folder.remove_suffix(1);
    return std::string(folder);
}

// Texts that each end with a NUL; none when the user has cancelled.
std::string chooseFiles(const char* title, const char* name, const char* folder, const char* filter, int filterIndex)
{
    constexpr uint32_t longestSelection = 32000;  // as a script's text may be
    // The dialog writes its answer over the name put in here; the zeros behind it let namesOf find
    // the end.
    std::string selection(longestSelection, '\0');
    CopyText(selection.data(), longestSelection, orEmpty(name));
    const bool hasFilter = !orEmpty(filter).empty();
    const std::string patterns = filterOf(orEmpty(filter)), start = withoutLastSeparator(orEmpty(folder));
    OPENFILENAME request{.hwndOwner = GetActiveWindow(),
                         .lpstrFilter = hasFilter ? patterns.c_str() : nullptr,
                         .nFilterIndex = hasFilter ? uint32_t(filterIndex) : 0,
                         .lpstrFile = selection.data(),
                         .nMaxFile = longestSelection,
                         .lpstrInitialDir = start.c_str(),
                         .lpstrTitle = title,
                         .Flags = OFN_ALLOWMULTISELECT | OFN_FILEMUSTEXIST};
    if (!BRIS_GetOpenFileName(&request))
        return "";
    // Reached only after a choice. Without a filter the number kept is 0, not noIndex.
    lastFilterIndex = hasFilter ? int(request.nFilterIndex) : 0;
    return selection;
}

}

OSSTRING32 getFileListDlg(const char* title, const char* name, const char* folder, const char* filter, int filterIndex)
{
    const std::string selection = chooseFiles(title, name, folder, filter, filterIndex);
    // The parts are views into selection, which must live until they are joined.
    std::vector<std::string_view> parts = namesOf(selection);
    if (parts.empty())
        return codeResult(-1);
    if (EndsInSeparator(parts[0]))
        parts[0].remove_suffix(1);
    return textResult(joined(parts, ","));
}

OSSTRING32 openMultiFileDlg(const char* title, const char* name, const char* folder, const char* filter,
                            int filterIndex)
{
    const std::string selection = chooseFiles(title, name, folder, filter, filterIndex);
    // Cancelling gives -2 here, while getFileListDlg gives -1.
    return selection.empty() ? codeResult(-2) : textResult(joined(namesOf(selection), lineEnd));
}

int getFileListDlgFilterIndex(HWND window)
{
    // Stays 0 when the call fills in no process, and that is not this program's id, so the answer
    // is then noIndex.
    uint32_t process = 0;
    GetWindowThreadProcessId(window, &process);
    return process == GetCurrentProcessId() ? lastFilterIndex : noIndex;
}
