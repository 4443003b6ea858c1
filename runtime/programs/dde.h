// Conversations with other programs (DDE): commands, requests and pokes of text, in both directions.
// There are no links that advise. Whoever waits for a partner dispatches messages meanwhile, so scripts
// run; the wait ends with the answer or with the partner, and by no clock.
#pragma once

#include "common/types.h"

#include <optional>
#include <string>

namespace runtime {

// How a transaction went. The low byte is the server's own.
using DdeStatus = uint16_t;
constexpr DdeStatus ddeAccepted = 0, ddeRefused = 0x8000, ddeBusy = 0x4000;  // busy only with refused
constexpr DdeStatus ddeNoMemory = 0x2000, ddeNoServer = 0x1000, ddeInterrupted = 0x0800;

// A name that is empty stands for any.
struct DdeAddress {
    std::string application, topic;
};

// A transaction that a client waits for. Only its first reply counts; without one it is refused.
class DdeQuestion {
public:
    // Only a request takes the text, and is refused without one.
    virtual void reply(DdeStatus status, const std::optional<std::string>& text = {}) = 0;

protected:
    ~DdeQuestion() = default;
};

struct DdeCallbacks {
    void (*execute)(DdeQuestion&, const std::string& command);
    void (*request)(DdeQuestion&, const std::string& item);
    void (*poke)(DdeQuestion&, const std::string& item, const std::string& value);
};

enum class DdeClose : bool { Named, All };

#pragma GCC visibility push(default)

bool registerDdeClass();

// A conversation that is open already is used again.
DdeStatus DdeExecute(const DdeAddress& server, const std::string& command);
DdeStatus DdeRequest(const DdeAddress& server, const std::string& item, std::string* result);
DdeStatus DdePoke(const DdeAddress& server, const std::string& item, const std::string& value);

// Named without an application: all that aren't kept. All: those at work end when they have their answer.
void DdeCloseConversations(const DdeAddress& server, DdeClose which);
void DdeKeepConversation(const DdeAddress& server);

// Of the window of each conversation.
LRESULT ddeWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
void DdeAcceptConversation(HWND client, const DdeAddress& names, const DdeCallbacks& callbacks);

#pragma GCC visibility pop

}
