// The windows whose procedure scripts have taken over, and the routines that do so.
//
// Between calls:
// - A window has at most one record of each generation. It stays while somebody else's procedure stands
//   in front of ours, with or without translations.
// - Whoever runs a record or a translation holds it, so a handler may remove both.

#include "runtime/programs/translation.h"

#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "platform/otherprocesses.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/programs/inner/translation.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/windowprocs.h"
#include "util/controlcommands.h"

#include <map>
#include <memory>

namespace runtime {
namespace {

using Translations = std::vector<std::shared_ptr<Translation>>;

// By some the user gets out, or the program draws a title: whatever a guest's script answers would keep him. Others ask
// who shows the user's book, or tell what another reader does.
bool mayScriptsTake(const MSG& message)
{
    constexpr uint32_t ofProgram[] = {WM_SYSCOMMAND, WM_CLOSE,   WM_QUERYENDSESSION,
                                      WM_ENDSESSION, WM_GETTEXT, WM_GETTEXTLENGTH};
    return !environment.isGuests
        || (!std::ranges::count(ofProgram, message.message) && !IsFromOtherProcess(message.hwnd, message.message));
}

struct TakenWindow {
    WNDPROC previous;
    Translations translations;  // the newest first

    Translations of(const MSG& message) const
    {
        Translations found;
        std::ranges::copy_if(translations, std::back_inserter(found),
                             [&](const auto& t) { return t->message == message.message; });
        return found.empty() || mayScriptsTake(message) ? found : Translations();
    }
    void remove(const std::function<bool(const Translation&)>& isMeant)
    {
        std::erase_if(translations, [&](const auto& t) { return t->isRemoved = isMeant(*t); });
    }
    LRESULT callPrevious(const MSG& m) const { return CallWindowProc(previous, m.hwnd, m.message, m.wParam, m.lParam); }
};

bool everyOne(const Translation&) { return true; }

// All of one generation.
class TakenWindows {
public:
    explicit TakenWindows(WNDPROC procedure) : procedure_(reinterpret_cast<intptr_t>(procedure)) {}

    std::shared_ptr<TakenWindow> find(HWND window) const
    {
        const auto found = all_.find(window);
        return found == all_.end() ? nullptr : found->second;
    }
    std::shared_ptr<TakenWindow> selected() const { return find(selected_); }

    // Scripts run on one thread only, so only its windows can be taken.
    void select(uint32_t window)
    {
        selected_ = 0;
        if (!IsWindow(window))
            return raiseError(SeverityNumber, ScriptError::NotAWindowHandle, window);
        if (GetWindowThreadProcessId(window, nullptr) != GetCurrentThreadId())
            return raiseError(SeverityNumber, Status::NoMemory);
        // Dialogs are the user's: there he chooses books and types their passwords.
        if (!ViewerFromWindow(window) && !pcode::mayReach(pcode::Reach::Outside))
            return;
        if (!find(window))
            all_[window] = std::make_shared<TakenWindow>(
                reinterpret_cast<WNDPROC>(SetWindowLong(window, GWL_WNDPROC, procedure_)));
        selected_ = window;
    }

    // A window that is left without translations gets its procedure back.
    void remove(HWND window, const std::function<bool(const Translation&)>& isMeant)
    {
        const std::shared_ptr<TakenWindow> taken = find(window);
        if (!taken)
            return;
        taken->remove(isMeant);
        if (taken->translations.empty() && (!IsWindow(window) || GetWindowLong(window, GWL_WNDPROC) == procedure_))
            giveBack(window);
    }

    void giveBack(HWND window)
    {
        if (const auto taken = all_.extract(window)) {
            taken.mapped()->remove(everyOne);
            SetWindowLong(window, GWL_WNDPROC, reinterpret_cast<intptr_t>(taken.mapped()->previous));
        }
    }

    std::vector<HWND> windows() const
    {
        std::vector<HWND> windows;
        for (const auto& [window, taken] : all_)
            windows.push_back(window);
        return windows;
    }

private:
    intptr_t procedure_;
    std::map<HWND, std::shared_ptr<TakenWindow>> all_;
    HWND selected_ = 0;
};

TakenWindows classicWindows(xdllTransWinProc), wideWindows(GetTransMsgWinProc());

// The innermost handler.
struct Running {
    Generation generation;
    const TakenWindow& window;
    Translations later;  // of the same message
    ScriptedMessage message;
};
Running* running = nullptr;

// The first of the translations, of which there is one at least. Nothing: nobody is left to handle it.
std::optional<LRESULT> runFirst(Generation generation, const TakenWindow& window, const Translations& translations,
                                const MSG& message)
{
    Running own{generation, window, {translations.begin() + 1, translations.end()}, ScriptedMessage(message)};
    const Replaced innermost(running, &own);
    return runHandler(*translations.front(), generation, message.hwnd, own.message);
}

// One after the other, until somebody handles it. What nobody handles is the window's.
LRESULT runAny(Generation generation, const TakenWindow& window, Translations translations, const MSG& message)
{
    for (; !translations.empty(); translations.erase(translations.begin()))
        if (const std::optional<LRESULT> result = runFirst(generation, window, translations, message))
            return *result;
    return window.callPrevious(message);
}

LRESULT runClassic(const TakenWindow& window, const Translations& translations, const MSG& message)
{
    const Translation& translation = *translations.front();
    const TranslationMode mode = translation.mode;
    LRESULT ofHandler = 0, ofWindow = 0;
    if (mode > TranslationMode::After)
        ofHandler = runAny(Generation::Classic, window, translations, message);
    else if (mode == TranslationMode::Before)
        ofHandler = runFirst(Generation::Classic, window, translations, message).value_or(0);
    if (mode <= TranslationMode::After && IsWindow(message.hwnd))
        ofWindow = window.callPrevious(message);
    if (mode == TranslationMode::After && !translation.isRemoved)
        ofHandler = runFirst(Generation::Classic, window, translations, message).value_or(0);
    return translation.resultKind == noResult ? ofWindow : ofHandler;
}

TakenWindows& windowsOf(Generation generation)
{
    return generation == Generation::Classic ? classicWindows : wideWindows;
}

LRESULT translate(Generation generation, const MSG& message)
{
    const std::shared_ptr<TakenWindow> window = windowsOf(generation).find(message.hwnd);
    if (!window)
        return 0;
    const AtExit end([&] {
        if (message.message == WM_NCDESTROY)
            windowsOf(generation).giveBack(message.hwnd);
    });
    // A pending error belongs to the script that has caused the message, and must reach it.
    const Translations translations = window->of(message);
    if (translations.empty() || environment.suspendMessages || state.quitting || environment.severity)
        return window->callPrevious(message);
    return generation == Generation::Classic ? runClassic(*window, translations, message)
                                             : runAny(generation, *window, translations, message);
}

LRESULT TransMsg32Callback(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return translate(Generation::Wide, {window, message, wParam, lParam, 0, {}});
}

// Nothing: it is no object, and the error says so. No reference: the page on show.
std::optional<Reference> targetOf(VALUE target)
{
    if (target == emptyValue)
        return Reference();
    const VALUE reference = storeReference(target);
    if (environment.severity)
        return std::nullopt;
    if (kindOf(reference) >= KindCdbBook && kindOf(reference) <= KindCdbGraphic)
        return Reference(CdbRefVALUE(reference));
    raiseError(SeverityValue, ScriptError::NotAnObject, target);
    return std::nullopt;
}

void selectClassicWindow(uint32_t window) { classicWindows.select(window); }

void selectMessageWindow(uint32_t window)
{
    SetTransMsg32Callback(TransMsg32Callback);
    wideWindows.select(window);
}

void translateClassic(VALUE target, uint16_t message, std::string_view handler, uint16_t resultKind, uint16_t mode)
{
    const std::optional<Reference> reference = targetOf(target);
    const std::shared_ptr<TakenWindow> window = classicWindows.selected();
    if (!reference || !window)
        return;
    const Translation made{message, *reference, std::string(handler), uint8_t(resultKind), TranslationMode(mode)};
    Translations& all = window->translations;
    const auto old = std::ranges::find(all, message, [](const auto& t) { return t->message; });
    if (old == all.end())
        all.insert(all.begin(), std::make_shared<Translation>(made));
    else
        **old = made;
}

bool hasHandler(const Translation& translation, std::string_view handler, bool withoutResult)
{
    return lstrcmpi(translation.handler, handler) == 0 && (translation.resultKind == noResult) == withoutResult;
}

void translateMessage(uint16_t isProtected, VALUE target, uint16_t message, std::string_view handler,
                      uint16_t resultKind, uint16_t)
{
    const std::optional<Reference> reference = targetOf(target);
    const std::shared_ptr<TakenWindow> window = wideWindows.selected();
    if (!reference || !window)
        return;
    if (resultKind > pointerResult)
        return raiseError(SeverityNumber, ScriptError::WrongLinkedArgument);
    Translations& all = window->translations;
    auto same = std::ranges::find_if(all, [&](const auto& t) {
        return t->message == message && *t->target == **reference && hasHandler(*t, handler, resultKind == noResult);
    });
    if (same == all.end())
        same = all.insert(same, std::make_shared<Translation>(message, *reference, std::string(handler)));
    (*same)->resultKind = uint8_t(resultKind);
    (*same)->isProtected |= isProtected != 0;
    std::rotate(all.begin(), same, same + 1);
}

void untranslateMessage(std::string_view handler, uint16_t withoutResult, VALUE target, uint32_t window,
                        uint32_t message)
{
    const std::optional<Reference> reference = targetOf(target);
    if (!reference)
        return;
    if (window == 0) {
        wideWindows.remove(HWND(message), everyOne);
        return classicWindows.remove(HWND(message), everyOne);
    }
    wideWindows.remove(window, [&](const Translation& t) {
        return t.message == message && (!*reference || *t.target == **reference)
            && (handler.empty() || hasHandler(t, handler, withoutResult != 0))
            && (!t.isProtected || (*reference && !handler.empty()));
    });
    classicWindows.remove(window, [&](const Translation& t) { return t.message == message; });
}

void untranslateClassic(uint32_t window, uint16_t message) { untranslateMessage({}, 0, emptyValue, window, message); }

void untranslateAll(uint32_t window) { RemoveAllTranslations(window); }

}

BUILTIN(SelectMessageWindow, selectMessageWindow)
BUILTIN(SelectTranslatedWindow, selectClassicWindow)
BUILTIN(TranslateMessage, translateMessage)
BUILTIN(TranslateMessageClassic, translateClassic)
BUILTIN(UntranslateAllMessages, untranslateAll)
BUILTIN(UntranslateMessage, untranslateMessage)
BUILTIN(UntranslateMessageClassic, untranslateClassic)

LRESULT xdllTransWinProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return translate(Generation::Classic, {window, message, wParam, lParam, 0, {}});
}

LRESULT runTranslatedMessage(uint32_t request, const MSG& message)
{
    const Generation generation = request == ShellTranslated ? Generation::Classic : Generation::Wide;
    const std::shared_ptr<TakenWindow> window = windowsOf(generation).find(message.hwnd);
    const Translations translations = window ? window->of(message) : Translations();
    return translations.empty() ? 0 : runFirst(generation, *window, translations, message).value_or(0);
}

LRESULT PassOnWindowMessage(HWND window, uint32_t message, uint32_t wParam, uint32_t lParam)
{
    Running* const from = running;
    if (!from)
        return 0;
    // With other numbers it is the script's own message. It could be the user's choice in a menu.
    if (!from->message.isAsItCame(window, message, wParam, lParam) && !mayReachByMessage(pcode::Reach::ByUser, {}))
        return 0;
    return from->message.passOn(window, message, wParam, lParam, [&](const MSG& meant) {
        Translations later = from->later;
        std::erase_if(later, [&](const auto& t) { return t->isRemoved || t->message != message; });
        return runAny(from->generation, from->window, later, meant);
    });
}

void RemoveAllTranslations(HWND window)
{
    // Either generation may stand in front of the other, so today's get a second turn.
    for (TakenWindows* const windows : {&wideWindows, &classicWindows, &wideWindows})
        for (const HWND taken : windows->windows())
            if (window == 0 || window == taken || windows == &classicWindows)
                windows->remove(taken, everyOne);
}

void RestoreAllWindowProcs()
{
    RemoveAllTranslations(0);
    for (TakenWindows* const windows : {&classicWindows, &wideWindows})
        for (const HWND taken : windows->windows())
            windows->giveBack(taken);
}

}
