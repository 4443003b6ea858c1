// A setting that the system itself changes for a while.
#pragma once

#include "runtime/shared/state.h"
#include "runtime/shared/visit.h"

#include <utility>

namespace runtime {

// These have one answer in every reader, and go with whoever asks them.
constexpr bool isTurnOfVisit = false, hasVisitBegun = false;
constexpr void giveTurnTo(bool) {}
constexpr void keepSettingsApart() {}
inline const State& settingsOf(bool) { return state; }

template<class T> class [[nodiscard]] SetForNow {
public:
    SetForNow(T& setting, T value) : setting_(setting), before_(std::exchange(setting, value)) {}
    ~SetForNow() { setting_ = before_; }
    SetForNow(const SetForNow&) = delete;
    SetForNow& operator=(const SetForNow&) = delete;

private:
    T& setting_;
    const T before_;
};

}
