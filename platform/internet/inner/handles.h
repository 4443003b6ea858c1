// What stands behind the handles of the internet client.
//
// A call holds the node that it works on, so a call-back that closes the handle only
// marks it; what is still running ends when it looks at the mark.
#pragma once

#include "platform/inet.h"

#include <map>
#include <memory>
#include <vector>

namespace platform::internet {

// Becomes the failing answer of any function here.
struct Failure {
    operator bool() const { return false; }
    operator HINTERNET() const { return 0; }
    template<class T> operator std::shared_ptr<T>() const { return nullptr; }
    operator std::optional<std::string>() const { return std::nullopt; }
    operator std::optional<UrlCacheEntry>() const { return std::nullopt; }
    operator std::optional<FILETIME>() const { return std::nullopt; }
};

[[nodiscard]] inline Failure failure(uint32_t error)
{
    SetLastError(error);
    return {};
}

struct Root;

struct Node {
    Node(InternetHandleType type, std::shared_ptr<Node> parent, void* context);
    virtual ~Node() = default;
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    // The handle is being closed. Answers an error number, or 0.
    virtual uint32_t finish() { return 0; }

    const Root& root() const;
    void report(const InternetEvent& event) const;
    void reportConnectionEnd() const;

    const InternetHandleType type;
    const std::shared_ptr<Node> parent;
    void* const context;
    HINTERNET handle = 0;
    InternetCallback callback = nullptr;
    std::map<InternetOption, uint32_t> options;
    bool closing = false, closed = false;
};

struct Root : Node {
    Root();
    ~Root() override;

    // Empty: directly. Nothing: as the environment says.
    std::optional<std::string> proxyFor(const URL_COMPONENTS& server) const;

    std::string agent, proxies, bypass;
    InternetAccess access{};
    void* cookies;  // libcurl's share
};

// Gives the node its handle, and tells the call-back.
HINTERNET enter(const std::shared_ptr<Node>& node);
// Null, with the last error set, for a handle that isn't alive.
std::shared_ptr<Node> findNode(HINTERNET handle);

template<class T> std::shared_ptr<T> find(HINTERNET handle)
{
    const std::shared_ptr<Node> node = findNode(handle);
    std::shared_ptr<T> found = std::dynamic_pointer_cast<T>(node);
    if (node && !found)
        SetLastError(ERROR_INTERNET_INCORRECT_HANDLE_TYPE);
    return found;
}

std::string& lastResponse();

HINTERNET connectFtp(std::shared_ptr<Root> root, URL_COMPONENTS server, uint32_t flags, void* context);

}
