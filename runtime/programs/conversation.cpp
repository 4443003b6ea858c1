// The window of a conversation, its waits and its blocks.

#include "runtime/programs/inner/dde.h"

#include "common/globalblock.h"
#include "common/guards.h"
#include "common/records.h"
#include "platform/clipboard.h"
#include "platform/codepage.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/window.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

#include <map>

namespace runtime {
namespace {

constexpr char ddeClass[] = "ZarandDDEClass";
constexpr uintptr_t watchTimer = 1;
constexpr uint32_t watchMilliseconds = 250;
constexpr size_t longestText = 65534;

std::map<HWND, std::shared_ptr<Conversation>> conversations;

std::optional<std::string> textBehind(HGLOBAL block, size_t head)
{
    const LockedGlobal locked(block);
    const std::string_view bytes(reinterpret_cast<const char*>(locked.bytes().data()), locked.bytes().size());
    const size_t end = bytes.find('\0', head);
    return end == bytes.npos ? std::nullopt : std::optional(InCodePage(bytes.substr(head, end - head)));
}

DdeHead headOf(HGLOBAL block)
{
    const Result<DdeHead> head = readRecord<DdeHead>(LockedGlobal(block).bytes());
    return head ? *head : DdeHead();
}

// While the reader ends, only conversations go on: the partner may be waiting in another of them.
bool takeMessage(MSG* message, HWND window)
{
    if (!state.quitting)
        return PeekMessage(message, 0, 0, 0, PM_REMOVE);
    return PeekMessage(message, 0, WM_DDE_TERMINATE, WM_DDE_EXECUTE, PM_REMOVE)
        || PeekMessage(message, window, WM_TIMER, WM_TIMER, PM_REMOVE);
}

}

bool Conversation::open()
{
    window_ = CreateWindowEx(0, ddeClass, "", WS_CHILD, 0, 0, 100, 100, state.mainFrame, 0, state.module, nullptr);
    if (!window_)
        return false;
    conversations[window_] = shared_from_this();
    SetTimer(window_, watchTimer, watchMilliseconds, nullptr);
    return true;
}

bool Conversation::post(HWND receiver, uint32_t message, uintptr_t low, uintptr_t high)
{
    bool isPosted = false;
    waitUntil([&] {
        isPosted = PostMessage(receiver, message, window_, PackDDElParam(message, low, high));
        return isPosted || !IsDdePartnerAlive(receiver);
    });
    return isPosted;
}

void Conversation::waitUntil(const std::function<bool()>& isOver)
{
    // A partner that hangs must not keep the user, nor the reader from ending.
    constexpr uint32_t longestFarewell = 3000;
    const bool wasEnding = state.exitRequested;
    const uint32_t start = GetTickCount();
    const auto isGivenUp = [&] {
        return IsBreakAsked()
            || (isClosing_ ? GetTickCount() - start > longestFarewell : state.exitRequested && !wasEnding);
    };
    const Replaced idle(environment.idleLevel, uint16_t{environment.frame});
    const CurrentViewerKept viewer;
    std::optional<int> quitCode;
    while (!hasEnded_ && !isOver() && !isGivenUp()) {
        if (MSG message; !takeMessage(&message, window_)) {
            WaitMessage();
        } else if (message.message == WM_QUIT) {
            quitCode = int(message.wParam);
        } else {
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }
    if (quitCode)
        PostQuitMessage(*quitCode);
}

void Conversation::end()
{
    const std::shared_ptr<Conversation> self = shared_from_this();
    conversations.erase(window_);
    if (!std::exchange(hasEnded_, true) && !isClosing_)
        DestroyWindow(window_);
}

HGLOBAL makeDdeBlock(std::optional<DdeHead> head, const std::string& text)
{
    if (text.size() > longestText)
        return 0;
    const std::vector<std::byte> front = head ? writeRecord(*head) : std::vector<std::byte>();
    // As in text files: the partner's book may have another code page.
    const std::string forAll = ForTextFile(text);
    // Other programs count the head as six bytes, in an answer with the NUL.
    const size_t spare = !head ? 0 : head->flags & DDE_FRESPONSE ? 1 : 2;
    GlobalBlock block(GlobalAlloc(GHND | GMEM_DDESHARE, front.size() + forAll.size() + 1 + spare));
    if (block)
        std::ranges::copy(std::as_bytes(std::span(forAll)), std::ranges::copy(front, block.bytes().begin()).out);
    return block.release();
}

std::optional<std::string> commandIn(HGLOBAL block) { return textBehind(block, 0); }

std::optional<std::string> dataIn(HGLOBAL block)
{
    return headOf(block).format == CF_TEXT ? textBehind(block, storedSize<DdeHead>()) : std::nullopt;
}

uint16_t flagsOf(HGLOBAL block) { return headOf(block).flags; }

bool registerDdeClass()
{
    const WNDCLASS description{.lpfnWndProc = ddeWndProc, .hInstance = state.module, .lpszClassName = ddeClass};
    return RegisterClass(&description) != 0;
}

LRESULT ddeWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const auto found = conversations.find(window);
    if (found == conversations.end())
        return DefWindowProc(window, message, wParam, lParam);
    const std::shared_ptr<Conversation> self = found->second;
    if (message == WM_DESTROY) {
        self->isClosing_ = true;
        self->close();
        self->end();
    } else if (message == WM_TIMER) {
        for (const HWND partner : self->partners())
            if (!IsDdePartnerAlive(partner))
                PostMessage(window, WM_DDE_TERMINATE, partner, 0);
    } else if (message >= WM_DDE_TERMINATE && message <= WM_DDE_EXECUTE) {
        DdeMessage unpacked{message, HWND(wParam)};
        UnpackDDElParam(message, lParam, &unpacked.low, &unpacked.high);
        self->receive(unpacked, lParam);
        FreeDDElParam(message, lParam);
    } else {
        return DefWindowProc(window, message, wParam, lParam);
    }
    return 0;
}

}
