// A user who works modal dialogs by keys, and a folder for him to choose from.
#pragma once

#include "common/types.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/test.h"
#include "platform/window.h"

#include <deque>
#include <functional>

// Each action runs when the dialog is idle. A dialog that outlasts them is cancelled.
class User {
public:
    User(std::initializer_list<std::function<void()>> actions) : actions_(actions)
    {
        TestWhenIdle([this] {
            if (actions_.empty())
                return key(VK_ESCAPE)();
            const std::function<void()> action = actions_.front();
            actions_.pop_front();
            waits = false;
            action();
            if (waits)
                actions_.push_front(action);
        });
    }
    ~User() { TestWhenIdle(nullptr); }

    static std::function<void()> key(int code, int held = 0)
    {
        return [=] {
            if (held)
                TestKey(held, true);
            TestKey(code, true);
            TestKey(code, false);
            if (held)
                TestKey(held, false);
        };
    }
    static std::function<void()> alt(int code) { return key(code, VK_LMENU); }
    static std::function<void()> type(std::string text)
    {
        return [=] { TestText(text.c_str()); };
    }
    // What the dialog does by itself: it fills its list, and a button that a key has pressed comes up later.
    static std::function<void()> until(std::function<bool()> isSo)
    {
        return [=] { waits = !isSo(); };
    }

private:
    static inline bool waits = false;
    std::deque<std::function<void()>> actions_;
};

inline const auto key = [](int code) { return User::key(code); };
inline const auto alt = User::alt;
inline const auto type = User::type;
inline const auto until = User::until;

// Holds a.txt, b.txt, c.bmp and the folder "inner".
struct Folder {
    Folder()
    {
        for (const char* name : {"\\a.txt", "\\b.txt", "\\c.bmp"})
            CloseHandle(CreateFile(path + name, GENERIC_WRITE, 0, CREATE_NEW));
        CreateDirectory(path + "\\inner");
        SetActiveWindow(owner);
    }
    ~Folder()
    {
        SetCurrentDirectory(before);
        DestroyWindow(owner);
    }

    const std::string before = GetCurrentDirectory(), path = CreateTempDirectory("dialog");
    const HWND owner = CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, 0, 0, 600, 400, 0, 0, 0, nullptr);
};
