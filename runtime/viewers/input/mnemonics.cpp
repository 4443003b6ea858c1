// Alt and a letter: the button whose caption marks that letter takes the focus and is clicked.
// The search begins behind the focus and goes round the viewers of one frame.

#include "runtime/viewers/keyboard.h"

#include "base/tables/storemessage.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"

namespace runtime {
namespace {

// Answers a menu letter by searching the stores of the frame's viewers for the button that it
// marks, moving the focus there and sending the button Mnemonic. MnemonicRequest leads:
// searchFrame orders the viewers and asks them one by one through search, moveFocusTo runs the
// scripts of leaving and entering, and the page is sent IsMnemonic if nothing was found. The
// result has the form that WM_MENUCHAR wants, with MNC_CLOSE in the high word to close the menu.
constexpr uint32_t notHandled = 0, handled = MAKELONG(0, MNC_CLOSE);

struct Found {
    VIEWER* viewer = nullptr;
    MnemonicSearch::Match match;
    bool takesFocus = false;
};

Found search(VIEWER& viewer, uint8_t key, bool afterFocus)
{
    MnemonicSearch request{key, afterFocus, {}, {}};
    STATUS status;
    ZaCdbSetFocus(&status, viewer.instance, FocusMode::FindMnemonic, toArg(&request), FocusLevel::Inactive);
    if (status)
        return {};
    if (request.result.found)
        return {&viewer, request.result, true};
    // The fallback is used without moving the focus. It has to wait for a search that isn't
    // limited to what follows the focus, or it would win over a match that lies before it.
    return request.fallback.found && !afterFocus ? Found{&viewer, request.fallback, false} : Found{};
}

Found searchFrame(HWND frame, uint8_t key)
{
    std::vector<VIEWER*> order;
    for (VIEWER& viewer : Viewers(ViewersVisible))
        if (viewer.hwndFrame == frame || IsChild(frame, viewer.hwndFrame))
            order.push_back(&viewer);
    if (order.empty())
        return {};
    if (const auto focused = std::ranges::find(order, GetFocus(), &VIEWER::hwndClient); focused != order.end())
        std::ranges::rotate(order, focused);

    Found found = search(*order.front(), key, true);
    // Runs up to order.size() itself, so the first viewer may be searched twice: with three
    // viewers the indexes are 0, 1, 2 and 0 again, the last time from its beginning.
    for (size_t next = 1; next <= order.size() && !found.viewer; next++)
        found = search(*order[next % order.size()], key, false);
    return found;
}

bool moveFocusTo(const Found& found)
{
    VIEWER& viewer = *found.viewer;
    if (!SendLeaveFocus(viewer))
        return false;
    SetFocus(viewer.hwndClient);
    STATUS status;
    ZaCdbSetFocus(&status, viewer.instance, found.match.where, found.match.id, FocusLevel::WithCaret);
    if (status != Status::Ok || !SendEnterFocus(viewer))
        return false;
    ScrollToFocus(viewer);
    return true;
}

}

uint32_t MnemonicRequest(HWND window, uint16_t letters)
{
    const uint8_t key = LOBYTE(letters);
    VIEWER* const asked = ViewerFromWindow(window);
    if (!asked)
        return notHandled;
    const Found found = searchFrame(window, key);
    if (!found.viewer && HIBYTE(letters))
        return notHandled;  // scripts hear of the next one
    if (!found.viewer)
        return trackedSend(noValue, StoreMessage::IsMnemonic, key, 0, *asked) && key ? handled : notHandled;

    VIEWER& viewer = *found.viewer;
    const Reference page(CdbRefVALUE(viewer.pageRef));
    if (found.takesFocus && !moveFocusTo(found))
        return notHandled;
    // The scripts of leaving and entering may have turned the page or taken the object away.
    if (*page != viewer.pageRef || (found.takesFocus && viewer.focus.id != found.match.id))
        return handled;
    const VALUE layer = found.match.where == FocusMode::OnPage ? viewer.pageRef : viewer.bkgndRef;
    // After a move the focus tells the class of the object; for a fallback the match does.
    const ObjectClass objectClass = found.takesFocus ? viewer.focus.objectClass : found.match.objectClass;
    if (const auto object = askReference(CdbCreateGraphicRef, layer, objectClass, ObjectBy::Id, found.match.id))
        trackedSend(**object, StoreMessage::Mnemonic, key, 0, viewer);
    return handled;
}

}
