// What must be undone when a function is left, whichever way: a status, a
// script error passing through, or the end.
#pragma once

#include <utility>

// Runs an action at the end of its scope, unless told that the work is kept.
template<class Action> class [[nodiscard]] AtExit {
public:
    explicit AtExit(Action action) : action_(std::move(action)) {}
    ~AtExit()
    {
        if (armed_)
            action_();
    }
    AtExit(const AtExit&) = delete;
    AtExit& operator=(const AtExit&) = delete;

    void cancel() { armed_ = false; }

private:
    Action action_;
    bool armed_ = true;
};

// Gives a variable another value for the length of a scope.
template<class T> class [[nodiscard]] Replaced {
public:
    Replaced(T& variable, T value) : variable_(variable), before_(std::exchange(variable, std::move(value))) {}
    ~Replaced() { variable_ = std::move(before_); }
    Replaced(const Replaced&) = delete;
    Replaced& operator=(const Replaced&) = delete;

private:
    T& variable_;
    T before_;
};
