// The arguments and the result of a handler for a window message.

#include "runtime/programs/inner/translation.h"

#include "base/value/simple.h"
#include "common/guards.h"
#include "runtime/machine/bridge.h"
#include "runtime/programs/scriptrequests.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// Of what lParam points to; 0 when there is nothing that a script could read.
size_t bytesBehind(const MSG& message)
{
    if (!message.lParam)
        return 0;
    switch (message.message) {
    case WM_SETTEXT:
    case WM_WININICHANGE:
        return std::strlen(pointerIn<const char>(message.lParam)) + 1;
    case WM_GETTEXT:
        return message.wParam;
    case WM_GETMINMAXINFO:
        return sizeof(MINMAXINFO);
    case WM_WINDOWPOSCHANGED:
        return sizeof(WINDOWPOS);
    case WM_NCCALCSIZE:
        return message.wParam ? sizeof(NCCALCSIZE_PARAMS::rgrc) : sizeof(RECT);
    }
    return 0;
}

bool isAnsweredInPlace(uint32_t message)
{
    return message == WM_GETTEXT || message == WM_GETMINMAXINFO || message == WM_NCCALCSIZE;
}

// Nothing of this process lies in the first 4 GB.
bool isAddress(LPARAM parameter) { return parameter > LPARAM{UINT32_MAX}; }

bool takesOnlyNumbers(uint32_t message)
{
    constexpr std::pair<uint32_t, uint32_t> ranges[] = {
        // clang-format off
        {WM_MOVE, WM_SETREDRAW},          {WM_GETTEXTLENGTH, WM_SHOWWINDOW}, {WM_ACTIVATEAPP, WM_CHILDACTIVATE},
        {WM_NCHITTEST, WM_NCACTIVATE},    {WM_NCMOUSEMOVE, WM_NCMBUTTONDBLCLK}, {WM_KEYFIRST, WM_KEYLAST},
        {WM_COMMAND, WM_SYSCOMMAND},      {WM_HSCROLL, WM_ENTERIDLE},        {WM_MOUSEFIRST, WM_MOUSELAST},
        {WM_CUT, WM_UNDO},
        // clang-format on
    };
    return std::ranges::any_of(ranges, [&](auto range) { return message >= range.first && message <= range.second; });
}

std::vector<VALUE> argumentsOf(Generation generation, HWND window, uint32_t message, uint32_t wParam, uint32_t lParam)
{
    std::vector<VALUE> arguments;
    if (generation == Generation::Wide) {
        for (const uint32_t number : {uint32_t{window}, message, wParam, lParam})
            VALUEnewLONG(&environment, &arguments.emplace_back(), int32_t(number));
        return arguments;
    }
    for (const uint16_t number : {uint16_t(window), uint16_t(message), LOWORD(wParam), LOWORD(lParam), HIWORD(lParam)})
        arguments.push_back(makeValue(KindInteger, number));
    VALUEnewPOINT(&environment, &arguments.emplace_back(), int16_t(LOWORD(lParam)), int16_t(HIWORD(lParam)));
    return arguments;
}

LRESULT resultOf(VALUE value, uint8_t kind)
{
    if (kind >= noResult || value == noValue)
        return 0;
    if (VALUE text; ResultKind(kind) == ResultKind::String) {
        const char* const bytes =
            VALUEtoSTRING(&environment, &text, value) ? textOf(&environment, text).data() : nullptr;
        return bytes ? AddrOf(bytes) : 0;
    }
    const std::optional<CDatum> datum = numberResultOf(value, ResultKind(kind));
    return datum ? int32_t(datum->number) : 0;
}

}

ScriptedMessage::ScriptedMessage(const MSG& message) : real_(message)
{
    if (const size_t size = bytesBehind(message))
        copy_ = GlobalBlock(GlobalAlloc(GHND, size));
    if (copy_ && message.message != WM_GETTEXT)
        std::memcpy(copy_.bytes().data(), pointerIn<const void>(real_.lParam), copy_.bytes().size());
}

uint32_t ScriptedMessage::lParam() const
{
    if (copy_)
        return AddrOf(copy_.bytes().data());
    const bool isPointer = isAddress(real_.lParam) && !takesOnlyNumbers(real_.message);
    return isPointer ? 0 : uint32_t(real_.lParam);
}

bool ScriptedMessage::isAsItCame(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam) const
{
    return window == real_.hwnd && message == real_.message && LOWORD(wParam) == LOWORD(real_.wParam)
        && lParam == this->lParam();
}

LRESULT ScriptedMessage::passOn(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam,
                                const std::function<LRESULT(const MSG&)>& call)
{
    if (takesOnlyNumbers(message))
        return call({window, message, wParam, LPARAM{lParam}, 0, {}});
    if (message != real_.message || window != real_.hwnd)
        return 0;
    copyBack();
    MSG meant = real_;
    // Beside an address a number may be the size of what lies there, and a 0 may be a null pointer.
    if (!isAddress(LPARAM(real_.wParam)) && !isAddress(real_.lParam)) {
        if (real_.wParam != 0 && wParam != this->wParam())
            meant.wParam = wParam;
        if (real_.lParam != 0 && lParam != this->lParam())
            meant.lParam = LPARAM{lParam};
    }
    const LRESULT result = call(meant);
    if (copy_ && isAnsweredInPlace(message))
        std::memcpy(copy_.bytes().data(), pointerIn<const void>(real_.lParam), copy_.bytes().size());
    return result;
}

void ScriptedMessage::copyBack()
{
    if (!copy_ || !isAnsweredInPlace(real_.message))
        return;
    if (real_.message == WM_GETTEXT)
        copy_.bytes().back() = std::byte{0};
    std::ranges::copy(copy_.bytes(), pointerIn<std::byte>(real_.lParam));
}

std::optional<LRESULT> runHandler(const Translation& translation, Generation generation, HWND window,
                                  const ScriptedMessage& scripted)
{
    // The handler may change its own translation.
    const Translation asked = translation;
    const Reference target = asked.target ? asked.target : Reference(CdbRefVALUE(currentViewer().pageRef));
    ObjectFacts query;
    if (ask(CdbQueryVALUE, *target, &query).status() != Status::Ok)
        return std::nullopt;
    const HeapSection section(environment.heap);
    const std::vector<VALUE> arguments =
        argumentsOf(generation, window, asked.message, scripted.wParam(), scripted.lParam());
    const bool isClassic = generation == Generation::Classic;
    const Replaced idle(environment.idleLevel, uint16_t{environment.frame});
    const Replaced classic(environment.translating16, uint32_t{isClassic && asked.mode == TranslationMode::MayForward});
    const Replaced wide(environment.translating32, uint32_t{!isClassic});
    LRESULT result = 0;
    if (!environment.severity) {
        const OnBehalf whose(OnBehalf::OfBook);
        const VALUE value = sendScriptMessageByName(*target, asked.handler.c_str(), arguments,
                                                    asked.resultKind == noResult ? MessageHandle : MessageGet);
        // Nobody has such a handler.
        if (asked.resultKind != noResult && !environment.severity && value == emptyValue)
            return std::nullopt;
        result = environment.severity ? 0 : resultOf(value, asked.resultKind);
    }
    if (environment.severity > SeverityAbort)
        ReportPendingScriptError();
    if (environment.severity)
        ResetScriptError();
    return result;
}

}
