// The library as a script sees it: results as texts, a session to work in, and a window that is notified.
#pragma once

#include "inet/inet.h"
#include "platform/inet.h"
#include "platform/inner/path.h"
#include "platform/memory.h"
#include "platform/window.h"
#include "tests/inet/servers.h"
#include "util/runtimewindow.h"
#include "util/scriptresults.h"

#include <doctest/doctest.h>

inline const Servers& servers()
{
    static const Servers running(TEST_FOLDER "/servers.py");
    return running;
}

inline std::string local(const std::string& name) { return DrivePath((servers().folder / name).string()); }

// The value, or the code of a failure.
inline std::string said(OSSTRING32 result)
{
    const auto [text, code] = takeResult(result);
    return code ? std::to_string(code) : text;
}

inline std::string message() { return said(INetGetLastErrorText()); }
inline std::string errors() { return said(INetGetSystemErrorCode()) + " " + said(INetGetRemoteErrorCode()); }
inline std::string get(const char* alias, const char* name) { return said(INetGetProperty(alias, name)); }
inline std::string set(const char* alias, const char* name, const std::string& value)
{
    return said(INetSetProperty(alias, name, value.c_str()));
}

// Bytes in which no piece is like another.
inline std::string pattern(size_t size)
{
    std::string bytes;
    for (int number = 0; bytes.size() < size; number++)
        bytes += std::to_string(number) + (number % 7 ? "\n" : "\r\n");
    return bytes.substr(0, size);
}

// Session "s", whose objects tell this window.
struct Client {
    Client()
    {
        WNDCLASS kind{.lpszClassName = "Notified"};
        kind.lpfnWndProc = [](HWND window, uint32_t number, WPARAM wParam, LPARAM lParam) -> LRESULT {
            if (number != RegisterWindowMessage("VLM_EVALUATE"))
                return DefWindowProc(window, number, wParam, lParam);
            const auto& request = *reinterpret_cast<const EVALREQUEST*>(lParam);
            current->heard.push_back(request.text);
            *static_cast<uint32_t*>(request.result) = current->answer ? current->answer() : 0;
            return 1;
        };
        RegisterClass(&kind);
        current = this;
        window = CreateWindowEx(0, "Notified", "", 0, 0, 0, 1, 1, 0, 0, 0, nullptr);
        REQUIRE(said(INetNewObject("s", "", "session")) == "s");
        REQUIRE(set("s", "notifyWindow", std::to_string(window)) == "ok");
    }
    ~Client()
    {
        answer = nullptr;
        said(INetDestroyObject("s"));
        DestroyWindow(window);
        HeapFree(GetProcessHeap(), 0, PtrOf(buffer));
    }

    // Makes "u".
    void connect(const std::string& url)
    {
        said(INetNewObject("u", "s", "urlConnection"));
        REQUIRE(set("u", "URL", servers().withPorts(url)) == "ok");
    }
    std::string download() { return said(INetGetCurrentFile("u", local("copy").c_str(), "true")); }
    // Of file object "f".
    std::string read(uint32_t count)
    {
        const std::string answered = said(INetRead("f", buffer, count));
        return answered.starts_with('-') ? answered
                                         : std::string(static_cast<char*>(PtrOf(buffer)), std::stoul(answered));
    }

    static constexpr uint32_t bufferBytes = 70'001;
    static inline Client* current;
    const Addr32 buffer = AddrOf(HeapAlloc(GetProcessHeap(), 0, bufferBytes));
    HWND window;
    std::vector<std::string> heard;
    std::function<uint32_t()> answer;
};
