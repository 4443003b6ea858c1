// Sessions: the roots of the trees of objects, with the settings of proxies and time-outs.

#include "inet/inner/connections.h"

#include "platform/module.h"
#include "platform/separators.h"

namespace inet {

bool CINetSession::Open()
{
    if (GetHandle())
        return true;
    // Without the folder, which would tell every server the user's name.
    const std::string program = GetModuleFileName(0);
    const HINTERNET handle =
        InternetOpen(program.substr(FindLastSeparator(program) + 1), access_, proxyServers_, proxyBypass_);
    if (!handle)
        return status.recordLastError();
    attach(handle, 0);
    InternetSetStatusCallback(handle, onStatus);
    return true;
}

void CINetSession::Close()
{
    closeOwnedObjects();
    closeHandle();
}

CINetObject::Pointer CINetSession::makeOwnedObject(const std::string& type, const std::string& newAlias)
{
    if (isWord(type, Word::FtpConnection))
        return std::make_shared<CINetFtpConnection>(newAlias, shared_from_this());
    if (isWord(type, Word::UrlConnection))
        return std::make_shared<CINetUrlConnection>(newAlias, shared_from_this());
    return nullptr;
}

std::vector<PropertyTable> CINetSession::propertyTables()
{
    const auto setProxyServers = [this](const std::string& list) {
        Close();
        proxyServers_ = list;
    };
    const auto connectionList = [this] {
        std::vector<std::string> aliases;
        for (const Pointer& connection : ownedObjects())
            aliases.push_back(connection->alias);
        return joined(aliases, delimiters_.output);
    };
    using enum InternetAccess;
    std::vector<PropertyTable> tables = CINetObject::propertyTables();
    tables.push_back({
        choiceProperty(Word::AccessType, access_,
                       {{Word::Registry, Preconfigured}, {Word::Direct, Direct}, {Word::Proxy, Proxy}}, closer()),
        {Word::ProxyServerList, [this] { return proxyServers_; }, setProxyServers},
        textProperty(Word::ProxyBypassList, proxyBypass_, closer()),
        {Word::ConnectionList, connectionList},
        optionProperty(Word::ConnectTimeout, InternetOption::ConnectTimeout),
        optionProperty(Word::ReceiveTimeout, InternetOption::ReceiveTimeout),
        optionProperty(Word::SendTimeout, InternetOption::SendTimeout),
        optionProperty(Word::ConnectRetryInterval, InternetOption::ConnectBackoff),
    });
    return tables;
}

Property CINetSession::optionProperty(Word name, InternetOption option)
{
    const auto get = [this, option] {
        const std::optional<uint32_t> value = Open() ? InternetQueryOption(GetHandle(), option) : std::nullopt;
        if (!value)
            status.recordLastError();
        return std::to_string(value.value_or(0));
    };
    const auto set = [this, option](const std::string& text) {
        const std::optional<int64_t> value = numberIn(text);
        if (!value)
            status.set(Outcome::BadValue);
        else if (Open() && !InternetSetOption(GetHandle(), option, uint32_t(*value)))
            status.recordLastError();
    };
    return {name, get, set};
}

}
