// What both ends of a conversation have in common.
#pragma once

#include "platform/dde.h"
#include "platform/process.h"
#include "runtime/programs/dde.h"

#include <memory>
#include <utility>

namespace runtime {

// One count of a global atom. An empty name has none.
class OwnedAtom {
public:
    explicit OwnedAtom(std::string_view name)
        : atom_(name.empty() ? 0 : GlobalAddAtom(name)), failed_(!name.empty() && !atom_)
    {
    }
    ~OwnedAtom() { GlobalDeleteAtom(atom_); }
    OwnedAtom(const OwnedAtom&) = delete;
    OwnedAtom& operator=(const OwnedAtom&) = delete;

    bool failed() const { return failed_; }
    ATOM operator*() const { return atom_; }
    ATOM release() { return std::exchange(atom_, 0); }

private:
    ATOM atom_;
    bool failed_;
};

// The parameter of a posted message, unpacked.
struct DdeMessage {
    uint32_t number = 0;
    HWND sender = 0;
    uintptr_t low = 0, high = 0;
};

// A hidden child of the main frame, which keeps the object for as long as it lives. A partner that goes
// without a word is noticed, and arrives as its WM_DDE_TERMINATE.
class Conversation : public std::enable_shared_from_this<Conversation> {
public:
    virtual ~Conversation() = default;

    bool open();
    HWND window() const { return window_; }

    friend LRESULT ddeWndProc(HWND, uint32_t, WPARAM, LPARAM);

protected:
    virtual void receive(const DdeMessage& message, LPARAM packed) = 0;
    // The window is being destroyed by somebody else.
    virtual void close() = 0;
    // Those whose WM_DDE_TERMINATE hasn't come.
    virtual std::vector<HWND> partners() const = 0;

    // False: the receiver is gone.
    bool post(HWND receiver, uint32_t message, uintptr_t low = 0, uintptr_t high = 0);
    void waitUntil(const std::function<bool()>& isOver);
    // Destroys the window, and hears nothing more.
    void end();
    bool hasEnded() const { return hasEnded_; }

private:
    HWND window_ = 0;
    bool isClosing_ = false, hasEnded_ = false;
};

// The block of a command has no head. 0: no memory, or a text that no block of 16 bits holds.
HGLOBAL makeDdeBlock(std::optional<DdeHead> head, const std::string& text);
// Nothing unless a NUL ends it within the block, and the head says that it is text.
std::optional<std::string> commandIn(HGLOBAL block);
std::optional<std::string> dataIn(HGLOBAL block);
uint16_t flagsOf(HGLOBAL block);

}
