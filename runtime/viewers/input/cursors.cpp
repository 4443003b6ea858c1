// Which cursor shows. A viewer owns the handle that it made from a resource; the shapes that
// have codes are shared and never destroyed.

#include "runtime/shared/cursors.h"

#include "base/model/resources.h"
#include "base/store/files.h"
#include "platform/image.h"
#include "platform/input.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/input.h"

namespace runtime {
namespace {

// By code. Numbers below IDC_ARROW are the runtime's own shapes.
// clang-format off
constexpr uint32_t shapes[] = {
    0, 0, IDC_ARROW, IDC_IBEAM, IDC_WAIT, IDC_CROSS, IDC_UPARROW, IDC_SIZEALL, IDC_ARROW, IDC_SIZENWSE,
    IDC_SIZENESW, IDC_SIZEWE, IDC_SIZENS, 106, 108, 103, 104, 105, 109, 107,
    101, 115, 116, 117, 118, 119, 120, 114, 113, 122,
    124, 126, 128, 121, 123, 125, 127, 110, 111, 129,
    130, 131, 132, 133, handCursor,
};
// clang-format on
static_assert(std::size(shapes) == size_t(CursorCode::Hand) + 1);

const ErrorCode cannotLoadCursor{uint16_t(RuntimeText::CannotLoadCursor)};

// The cursor on top of the viewers' own, and the number of pushes in force. While that isn't 0,
// viewers only note their changes.
HCURSOR pushed = 0;
uint16_t pushCount = 0;

int waitDepth = 0;
HCURSOR beforeWait = 0;

// Answers 0 on failure and raises no error, so that each caller decides whether that matters.
HCURSOR extract(CursorResource resource)
{
    const Result<HANDLE> made = ask(ResMgrExtractGDI, ResourceType::Cursor, resource.id, resource.book);
    return made ? *made : 0;
}

// Nothing: see the script error.
std::optional<HCURSOR> load(VIEWER& viewer, CursorChoice choice)
{
    if (const auto* const resource = std::get_if<CursorResource>(&choice)) {
        if (const HCURSOR made = extract(*resource))
            return made;
        raiseError(SeverityNumber, cannotLoadCursor, int(resource->id));
        return {};
    }
    const HCURSOR cursor = LoadCursorByCode(viewer, std::get<CursorCode>(choice));
    // A handle of 0 is a valid answer for a code without a shape, so the script error tells of a
    // failure instead.
    return environment.severity ? std::nullopt : std::optional(cursor);
}

// What shows without anything above it.
HCURSOR cursorFrom(const VIEWER& viewer)
{
    const ViewerCursor& cursor = viewer.cursor;
    // A 0 from an active choice stays 0, which hides the pointer; without such a choice the arrow
    // stands in.
    return cursor.handle || cursor.customActive ? cursor.handle : LoadCursor(0, IDC_ARROW);
}

void store(VIEWER& viewer, CursorChoice choice, HCURSOR handle)
{
    const ViewerCursor before = viewer.cursor;
    viewer.cursor.custom = choice;
    viewer.cursor.customActive = choice != CursorChoice(CursorCode::Default);
    viewer.cursor.handle = handle;
    if (!pushCount && &viewer == &currentViewer())
        SetCursor(cursorFrom(viewer));
    // Only now, when the new cursor may have replaced it on the screen. The old choice tells whose
    // the handle was: one from a resource is the viewer's own, that of a code is shared.
    if (std::holds_alternative<CursorResource>(before.custom))
        DestroyCursor(before.handle);
}

}

// The caller keeps the answer and hands it to PopCursor. Pushing A first answers 0, and B then A;
// popping with A shows A again, and popping with 0 ends at the current viewer's cursor.
HCURSOR PushCursor(HCURSOR cursor)
{
    pushCount++;
    if (cursor != pushed || pushCount == 1)
        SetCursor(cursor);
    return std::exchange(pushed, cursor);
}

HCURSOR PopCursor(HCURSOR previous)
{
    if (!pushCount)
        return 0;
    // After the last pop, previous isn't shown: the viewer may have changed its cursor meanwhile.
    SetCursor(--pushCount ? previous : cursorFrom(currentViewer()));
    return std::exchange(pushed, previous);
}

void ChangePushedCursor(HCURSOR cursor)
{
    if (pushCount && std::exchange(pushed, cursor) != cursor)
        SetCursor(cursor);
}

void SetViewerCursorCode(VIEWER& viewer, CursorCode code)
{
    ViewerCursor& cursor = viewer.cursor;
    if (code == cursor.code)
        return;
    // Default brings no new code; the last one stays in force.
    if (code != CursorCode::Default)
        cursor.code = code;
    // The code noted above waits until the choice goes back to Default, when LoadCursorByCode
    // reads it.
    if (cursor.customActive)
        return;
    // No handle needs destroying here: without an active choice the old one belongs to a code.
    const HCURSOR handle = loadCursorShape(shapes[size_t(cursor.code)]);
    cursor.custom = code;
    if (std::exchange(cursor.handle, handle) != handle && !pushCount)
        SetCursor(handle);
}

HCURSOR RefreshViewerCursor(VIEWER& viewer)
{
    const HCURSOR cursor = pushCount ? pushed : cursorFrom(viewer);
    SetCursor(cursor);
    return cursor;
}

HCURSOR LoadCursorByCode(VIEWER& viewer, CursorCode code)
{
    if (code > CursorCode::Hand) {
        raiseError(SeverityNumber, ScriptError::CursorOutOfRange, int(int16_t(code)));
        return 0;
    }
    const uint32_t id = shapes[size_t(code == CursorCode::Default ? viewer.cursor.code : code)];
    const HCURSOR cursor = loadCursorShape(id);
    // An id of 0 asks for no cursor, so a 0 is no failure then.
    if (id && !cursor)
        raiseError(SeverityNumber, cannotLoadCursor, int(code));
    return cursor;
}

void SetViewerCustomCursor(VIEWER& viewer, CursorChoice choice)
{
    if (const auto* const resource = std::get_if<CursorResource>(&choice)) {
        if (const HCURSOR made = extract(*resource))
            return store(viewer, choice, made);
        // It has gone from its book, which is no reason for a window not to open.
        choice = CursorCode::Default;
    }
    if (const std::optional<HCURSOR> handle = load(viewer, choice))
        store(viewer, choice, *handle);
}

// Each viewer loads the choice for itself, as it destroys its own handle later. A failure ends the
// loop: viewers before it keep the new cursor, and state.cursor the old choice.
bool SetAllViewersCursor(CursorChoice choice)
{
    for (VIEWER& viewer : Viewers()) {
        if (viewer.cursor.customActive && viewer.cursor.custom == choice)
            continue;
        const std::optional<HCURSOR> handle = load(viewer, choice);
        if (!handle)
            return false;
        store(viewer, choice, *handle);
    }
    state.cursor = choice;
    return true;
}

void initViewerCursor(VIEWER& viewer)
{
    releaseViewerCursor(viewer);
    viewer.cursor.code = CursorCode::Arrow;
    viewer.cursor.handle = LoadCursor(0, IDC_ARROW);
    // What was chosen for the main viewer holds for a new one too, but is loaded anew.
    if (const ViewerCursor& main = mainViewer().cursor; main.customActive)
        SetViewerCustomCursor(viewer, main.custom);
}

void releaseViewerCursor(VIEWER& viewer)
{
    if (const ViewerCursor cursor = std::exchange(viewer.cursor, {});
        std::holds_alternative<CursorResource>(cursor.custom))
        DestroyCursor(cursor.handle);
}

WaitCursor::WaitCursor()
{
    // Only the outermost of nested waits pushes, so one beforeWait is enough.
    if (waitDepth++ == 0)
        beforeWait = PushCursor(LoadCursor(0, IDC_WAIT));
}

WaitCursor::~WaitCursor()
{
    if (--waitDepth == 0)
        PopCursor(beforeWait);
}

}
