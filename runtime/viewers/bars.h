// The runtime's own bars and windows, which scripts name by a word (TypeCode::SystemWindow).
// Most of those words are for the author's tools, which a reader doesn't have. Failures are
// script errors.
#pragma once

#include "common/types.h"

#include <optional>
#include <string_view>

namespace runtime {

struct VIEWER;

// The numbers of those words that mean something to a reader.
enum BarNumber : uint16_t {
    BarCommandWindow = 20,
    BarStatusOld = 21,
    BarMainFrame = 22,
    BarMainPage = 23,
    BarHorizontalScroll = 27,
    BarVerticalScroll = 28,
    BarStatus = 29,
    BarStatusPageNumber = 30,
    BarStatusPageButtons = 31,
    BarStatusPosition = 32,
};

// Bars are those of the current viewer.
bool GetBarVisible(uint16_t bar);
// Shows or hides it.
bool SetBarProp(uint16_t bar, bool value);
// No bar has other properties: this only tells why.
void GetBarProp(uint16_t bar);
// Whether a script may ask to move it.
bool CheckBarPosition(uint16_t bar);

// The caption of the viewer's status bar, which is made when there is none.
void setStatusBarCaption(VIEWER& viewer, std::string_view text);

}
