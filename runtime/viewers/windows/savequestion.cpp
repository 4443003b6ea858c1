// The question before a changed book goes that no viewer shows any more.

#include "runtime/viewers/viewerwindows.h"

#include "base/store/files.h"
#include "platform/file.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/pathtext.h"

namespace runtime {

// Decides whether a changed book is saved: 1 means save it, 0 means let it go without saving.
// Nothing is asked without a path or when offersToSave says no, and read-only and remote books
// only get a notice. For the others a yes counts once the password is accepted; until then the
// question returns.
int ZaCdbSaveBook(const char* path, SaveKind kind, const char* password)
{
    constexpr size_t shownLength = 40;
    if (!path || !*path || !offersToSave())
        return 0;
    // The long form may come back empty, and then the path is shown as it was given.
    const std::string longPath = GetLongPathName(path);
    const std::string name = ShortenPathText(longPath.empty() ? path : longPath, shownLength, true);
    if (kind == SaveKind::ReadOnly || kind == SaveKind::Remote) {
        RuntimeMessageBox(kind == SaveKind::Remote ? RuntimeText::RemoteNotSaved : RuntimeText::ReadOnlyNotSaved,
                          MB_OK | MB_ICONEXCLAMATION, {name.c_str()});
        return 0;
    }
    const RuntimeText question =
        kind == SaveKind::Writable ? RuntimeText::SaveChanges : RuntimeText::ConvertAndSaveChanges;
    // Only a no drops the changes, a mistyped password doesn't.
    while (RuntimeMessageBox(question, MB_YESNO | MB_ICONQUESTION, {name.c_str()}) == IDYES)
        if (CheckTextPassword(password ? password : "", name.c_str()))
            return 1;
    return 0;
}

}
