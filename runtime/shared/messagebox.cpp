// The runtime's texts and message boxes.

#include "runtime/shared/messagebox.h"

#include "common/guards.h"
#include "pcode/property.h"
#include "platform/desktoppath.h"
#include "platform/input.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/messages.h"

namespace runtime {
namespace {

// Turns text numbers into texts and shows them in modal boxes, one at a time. Both public box
// calls end in showBox, which formats the text, resets the script error, picks a title and waits
// for the button. The flag boxIsOpen is shared by all of them: while it is set, a further request
// gets IDNO at once. A script's box also counts for the error counters and aborts the script that
// still runs.
constexpr size_t longestTitle = 261;

bool boxIsOpen = false;

// Also lets go of the mouse, which the user needs for the box.
HWND prepareOwner()
{
    // The capture is released only if the active window holds it. That window becomes the owner
    // only if it belongs to this process; otherwise the current viewer's frame does, or 0 if that
    // is gone.
    const HWND active = GetActiveWindow();
    if (active && GetCapture() == active)
        ReleaseCapture();
    if (uint32_t process = 0; active && GetWindowThreadProcessId(active, &process) && process == GetCurrentProcessId())
        return active;
    return IsWindow(currentViewer().hwndFrame) ? currentViewer().hwndFrame : 0;
}

std::optional<std::string> bookTitle()
{
    // The first source that yields something wins: the viewer's caption property, its title text,
    // then its path behind a prefix, or the product name when it has no path.
    const VIEWER& viewer = mainViewer();
    // What a guest's scripts ask has the name of its home before it.
    if (environment.isGuests)
        return runtimeText(RuntimeText::ProductName);
    char caption[longestTitle + 1] = "";
    if (viewer.viewerRef != noValue && quietlyGet(viewer.viewerRef, Property::CaptionText, caption, sizeof caption)
        && *caption)
        return caption;
    if (std::string name = GetViewerTitleText(viewer, longestTitle); !name.empty())
        return name;
    return viewer.title.empty() ? runtimeText(RuntimeText::ProductName)
                                : runtimeText(RuntimeText::TitlePrefix) + DesktopPath(viewer.title);
}

enum class BoxOf { Runtime, Script };

int showBox(TextNumber number, uint32_t flags, BoxOf whose, TextArguments arguments)
{
    // The arguments may be texts of the error that is reset here.
    const std::optional<std::string> text = boxIsOpen ? std::nullopt : formatRuntimeString(number, arguments);
    ResetScriptError();
    if (boxIsOpen)
        return IDNO;
    // Set before the title is fetched and restored on every way out, so a request made while the
    // box waits is turned away.
    const Replaced open(boxIsOpen, true);
    const std::optional<std::string> title = whose == BoxOf::Script ? titleOfErrorBox() : bookTitle();
    if (!text || !title)
        return 0;

    const bool isShown = mayDialogOpen();
    const HWND owner = prepareOwner();
    const bool stopsTheSystem = flags & MB_SYSTEMMODAL;
    // Only a system-modal box gets the owner. The others pass 0 with MB_TASKMODAL, which disables
    // the thread's top-level windows instead.
    const int button = MessageBox(stopsTheSystem ? owner : 0, text->c_str(), title->c_str(),
                                  stopsTheSystem ? flags : flags | MB_TASKMODAL);
    // What the user has put right was no error. If he hasn't, the next box tells.
    (isShown ? errorBoxesShown : errorsUntold) += whose == BoxOf::Script && button != IDRETRY;
    // Raised after the box, since the reset above would have wiped it.
    if (whose == BoxOf::Script && scriptRuns())
        raiseError(SeverityAbort, ScriptError::None);
    return button;
}

}

std::optional<std::string> LoadRuntimeString(TextNumber number)
{
    if (std::string text = messageText(number.value); !text.empty())
        return text;
    ReportMissingString(number);
    return std::nullopt;
}

std::optional<std::string> formatRuntimeString(TextNumber number, TextArguments arguments)
{
    const std::optional<std::string> format = LoadRuntimeString(number);
    return format ? std::optional(FormatList(*format, arguments)) : std::nullopt;
}

void ReportMissingString(TextNumber number)
{
    // Asks messageText directly: LoadRuntimeString would come back here without end if this text
    // were missing too.
    const std::string text = Format(messageText(int(RuntimeText::MissingText)), number.value);
    MessageBox(prepareOwner(), text.c_str(), nullptr, MB_TASKMODAL);
}

int RuntimeMessageBox(TextNumber number, uint32_t flags, TextArguments arguments)
{
    return showBox(number, flags, BoxOf::Runtime, arguments);
}

int ScriptMessageBox(TextNumber number, uint32_t flags, InScript inScript, TextArguments arguments)
{
    // While a script runs, the caller's choice decides; when none does, a pending abort keeps the
    // box away.
    if (scriptRuns() ? inScript == InScript::Hide : environment.severity == SeverityAbort)
        return IDNO;
    return showBox(number, flags, BoxOf::Script, arguments);
}

std::string titleOfErrorBox()
{
    return mainViewer().hwndFrame ? runtimeText(RuntimeText::ErrorTitle) : bookTitle().value_or("");
}

void complainOfScriptError()
{
    // Whoever aborts silently has told the user.
    if (environment.severity > SeverityAbort)
        ReportPendingScriptError();
    ResetScriptError();
}

bool isMessageBoxOpen() { return boxIsOpen; }

}
