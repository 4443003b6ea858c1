// The handles of the internet client: their trees, options and call-backs.

#include "platform/internet/inner/handles.h"

#include "platform/inner/handle.h"
#include "platform/inner/urls.h"

#include <curl/curl.h>
#include <fnmatch.h>

namespace platform {

namespace internet {
namespace {

// Outlives the objects of other libraries, whose destructors close handles.
struct Nodes {
    std::mutex lock;
    std::map<HINTERNET, std::shared_ptr<Node>> byHandle;
    uint32_t made = 0;
};
Nodes& nodes()
{
    static Nodes& all = *new Nodes;
    return all;
}

std::vector<HINTERNET> childrenOf(const Node& parent)
{
    std::lock_guard hold(nodes().lock);
    std::vector<HINTERNET> children;
    for (const auto& [handle, node] : nodes().byHandle)
        if (node->parent.get() == &parent)
            children.push_back(handle);
    return children;
}

}

Node::Node(InternetHandleType type, std::shared_ptr<Node> parentNode, void* context)
    : type(type), parent(std::move(parentNode)), context(context)
{
    if (parent) {
        callback = parent->callback;
        options = parent->options;
    }
}

const Root& Node::root() const { return parent ? parent->root() : static_cast<const Root&>(*this); }

void Node::report(const InternetEvent& event) const
{
    if (callback && context && !closed)
        callback(handle, context, event);
}

void Node::reportConnectionEnd() const
{
    report({InternetStatus::ClosingConnection});
    report({InternetStatus::ConnectionClosed});
}

Root::Root() : Node(InternetHandleType::Root, nullptr, nullptr)
{
    [[maybe_unused]] static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    cookies = curl_share_init();
    curl_share_setopt(cookies, CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
    using enum InternetOption;
    options = {{ConnectTimeout, 60'000}, {ConnectBackoff, 5'000}, {SendTimeout, 30'000},
               {ReceiveTimeout, 30'000}, {ReadBufferSize, 4096},  {WriteBufferSize, 4096}};
}

Root::~Root() { curl_share_cleanup(cookies); }

std::optional<std::string> Root::proxyFor(const URL_COMPONENTS& server) const
{
    constexpr std::string_view separators = " \t;,";
    if (access == InternetAccess::Preconfigured)
        return std::nullopt;
    const auto bypasses = [&](std::string_view pattern) {
        return pattern == "<local>" ? server.host.find('.') == std::string::npos
                                    : fnmatch(std::string(pattern).c_str(), server.host.c_str(), FNM_CASEFOLD) == 0;
    };
    if (access == InternetAccess::Direct || std::ranges::any_of(piecesOf(bypass, separators), bypasses))
        return "";
    std::string general;
    for (const std::string_view entry : piecesOf(proxies, separators)) {
        const size_t mark = entry.find('=');
        if (mark == entry.npos && general.empty())
            general = entry;
        else if (mark != entry.npos && AsciiCompare(entry.substr(0, mark), server.scheme) == 0)
            return std::string(entry.substr(mark + 1));
    }
    return general;
}

HINTERNET enter(const std::shared_ptr<Node>& node)
{
    {
        std::lock_guard hold(nodes().lock);
        do
            node->handle = uint32_t(Kind::Inet) << 24 | (++nodes().made & 0xFFFFFF);
        while (!nodes().byHandle.emplace(node->handle, node).second);
    }
    node->report({InternetStatus::HandleCreated});
    return node->handle;
}

std::shared_ptr<Node> findNode(HINTERNET handle)
{
    std::lock_guard hold(nodes().lock);
    const auto found = nodes().byHandle.find(handle);
    if (found != nodes().byHandle.end())
        return found->second;
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
}

std::string& lastResponse()
{
    thread_local std::string text;
    return text;
}

}

using namespace internet;

HINTERNET InternetOpen(std::string_view agent, InternetAccess access, std::string_view proxies, std::string_view bypass)
{
    if (hasLineEnd(agent))
        return failure(ERROR_INVALID_PARAMETER);
    const auto root = std::make_shared<Root>();
    root->agent = agent;
    root->access = access;
    root->proxies = proxies;
    root->bypass = bypass;
    return enter(root);
}

bool InternetCloseHandle(HINTERNET handle)
{
    const std::shared_ptr<Node> node = findNode(handle);
    if (!node)
        return false;
    if (std::exchange(node->closing, true))
        return true;
    for (const HINTERNET child : childrenOf(*node))
        InternetCloseHandle(child);
    const uint32_t error = node->finish();
    node->report({InternetStatus::HandleClosing});
    node->closed = true;
    {
        std::lock_guard hold(nodes().lock);
        nodes().byHandle.erase(handle);
    }
    return error == 0 || failure(error);
}

std::optional<uint32_t> InternetQueryOption(HINTERNET handle, InternetOption option)
{
    const std::shared_ptr<Node> node = findNode(handle);
    if (!node)
        return std::nullopt;
    return option == InternetOption::HandleType ? uint32_t(node->type) : node->options[option];
}

bool InternetSetOption(HINTERNET handle, InternetOption option, uint32_t value)
{
    const std::shared_ptr<Node> node = findNode(handle);
    if (!node)
        return false;
    if (!node->options.contains(option))
        return failure(ERROR_INTERNET_INVALID_OPTION);
    node->options[option] = value;
    return true;
}

bool InternetSetStatusCallback(HINTERNET handle, InternetCallback callback)
{
    const std::shared_ptr<Node> node = findNode(handle);
    if (node)
        node->callback = callback;
    return node != nullptr;
}

std::string InternetGetLastResponseInfo() { return lastResponse(); }

}
