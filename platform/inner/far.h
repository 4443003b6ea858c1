// The door through which other processes send messages.
#pragma once

#include "platform/types.h"

#include <optional>
#include <string>

namespace platform {

// Called when the process first has a window that others may find.
void listenToOthers();
// Removes what a process left that is gone.
void forgetListener(int64_t process);
// The other process that hands out this window number; 0: none that lives.
int64_t processOfWindowNumber(HWND window);

// dde.cpp: what travels with a posted message of a conversation.
struct DdeParcel {
    LPARAM parameter = 0;
    std::string block;
    HGLOBAL handedOver = 0;  // the sender's, to be freed when the parcel has arrived
};
bool isDdeMessage(uint32_t message);
DdeParcel wrapDdeMessage(HWND receiver, uint32_t message, HWND sender, LPARAM parameter);
bool postDdeParcel(HWND receiver, uint32_t message, HWND sender, const DdeParcel& parcel);
void forgetDdeCopies(HWND receiver);

// Bytes for the window of a running object, and those that it answers. Nothing: it has gone.
std::optional<std::string> askRunningObject(HWND window, std::string_view question);
// The other end, on a thread of its own.
std::optional<std::string> answerForRunningObject(HWND window, std::string question);
// Those whose objects live on this thread, which waits for somebody else.
void answerWaitingCalls();

}
