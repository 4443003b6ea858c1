// A window message on its way to a script's handler and back.
#pragma once

#include "base/model/store.h"
#include "common/globalblock.h"
#include "platform/window.h"

#include <functional>
#include <optional>
#include <string>

namespace runtime {

// Beyond those of ResultKind.
constexpr uint8_t noResult = 10, pointerResult = 11;

enum class Generation : uint8_t { Classic, Wide };

// When a classic handler runs.
enum class TranslationMode : uint16_t { Before, After, Instead, MayForward };

struct Translation {
    uint32_t message = 0;
    Reference target;  // none: the page on show
    std::string handler;
    uint8_t resultKind = noResult;
    TranslationMode mode = TranslationMode::MayForward;
    bool isProtected = false;
    bool isRemoved = false;  // while it runs
};

// A message as scripts get it. What its parameter points to is copied to where they can reach it, and back.
class ScriptedMessage {
public:
    explicit ScriptedMessage(const MSG& message);
    ~ScriptedMessage() { copyBack(); }

    uint32_t wParam() const { return uint32_t(real_.wParam); }
    uint32_t lParam() const;

    // Of the first parameter some handlers get only the lower half.
    bool isAsItCame(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam) const;

    // Calls with the message that a script means by these numbers. They are taken only where they can't
    // be pointers: else this message keeps those that it came with, and another one is dropped.
    LRESULT passOn(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam,
                   const std::function<LRESULT(const MSG&)>& call);

private:
    void copyBack();

    MSG real_;
    GlobalBlock copy_;
};

// Answers the result in the kind that was asked for; 0 without one, and after an error. Nothing: the object
// is gone, or a question had no answer.
std::optional<LRESULT> runHandler(const Translation& translation, Generation generation, HWND window,
                                  const ScriptedMessage& scripted);

}
