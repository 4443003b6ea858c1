// State that the processes of one user share, and messages between them.
#pragma once

#include "platform/types.h"

#include <optional>
#include <vector>

namespace platform {

// A top-level window of another process.
struct FarWindow {
    HWND window = 0;
    uint32_t process = 0;
    std::string className, title;
};

#pragma GCC visibility push(default)

// The native folder in which that lies, whether it could be made or not.
std::string NameOfRunTimeFolder();

// First of 1,024 window numbers for this process; 0: none are left.
uint16_t WindowNumbers();
// 0xC000 to 0xFFFF; the same name in the same space ("message", "format") has
// the same number in every process.
uint16_t SharedNumber(const char* space, std::string_view name);

// Lets other processes find a top-level window. Again when its title changes.
void Publish(HWND top, std::string_view className, std::string_view title);
void Withdraw(HWND top);
// The newest first.
std::vector<FarWindow> FarWindows();

std::optional<LRESULT> SendFar(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam, uint32_t timeout);
bool PostFar(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

}
