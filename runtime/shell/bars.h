// The runtime's own bars and windows, which scripts name by a word (TypeCode::SystemWindow).
// Failures are script errors.
#pragma once

#include <cstdint>
#include <string_view>

struct VIEWER;

bool GetBarVisible(uint16_t bar);
bool SetBarProp(uint16_t bar, bool value);
// The caption of the viewer's status bar, which is made when there is none.
void SetStatusBarCaption(VIEWER& viewer, std::string_view text);
