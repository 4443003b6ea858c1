// Connections to what a URL names: the URL with its parts, and the opening.

#include "inet/inner/connections.h"

#include "common/urls.h"
#include "inet/inner/files.h"

namespace inet {
namespace {

// Keeps a URL both as whole text and as separate parts, and opens a connection to it.
// UrlObject::setFrom fills the parts from a text, and build makes the text from the parts; neither
// does the other's work, so setUrl calls both in that order. Open uses only the text, so a changed
// part has no effect on it until the text is built again. Failures of the URL functions are
// recorded in the connection's status, which callers such as setRelativeUrl ask before they go on.
uint16_t usualPortOf(const std::string& scheme)
{
    // The host is a dummy: cracking a URL that names no port fills in the usual one of its scheme,
    // such as 80 for http. A scheme that can't be cracked gives 0.
    const std::optional<URL_COMPONENTS> url = InternetCrackUrl(scheme + "://host", 0);
    return url ? url->port : 0;
}

uint32_t flagsOf(const UrlObject& url) { return (url.escape ? ICU_ESCAPE : 0) | (url.decode ? ICU_DECODE : 0); }

}

bool UrlObject::setFrom(const std::string& url)
{
    // With decode set, ICU_NO_ENCODE is added here only, so that canonicalizing doesn't escape
    // again what was decoded.
    const std::optional<std::string> canonical =
        InternetCanonicalizeUrl(url, flagsOf(*this) | (decode ? ICU_NO_ENCODE : 0));
    const std::optional<URL_COMPONENTS> cracked =
        canonical ? InternetCrackUrl(*canonical, flagsOf(*this)) : std::nullopt;
    if (!cracked)
        return false;
    // Assigned only after both steps succeeded, so a bad URL leaves the earlier parts as they
    // were. The text isn't touched here.
    parts = *cracked;
    // Books expect "http://host/" to read back without its "/".
    for (std::string* const part : {&parts.password, &parts.path, &parts.extraInfo})
        if (part->size() == 1)
            part->clear();
    return true;
}

bool UrlObject::build()
{
    const std::optional<std::string> built = InternetCreateUrl(parts, escape ? ICU_ESCAPE : 0);
    // On failure the old text stays, and may then differ from the parts.
    if (built)
        text = *built;
    return built.has_value();
}

std::optional<std::string> UrlObject::combine(const std::string& relative) const
{
    // An empty relative URL means the base itself, which is returned without being canonicalized
    // again.
    return relative.empty() ? text : InternetCombineUrl(text, relative, flagsOf(*this));
}

bool CINetUrlConnection::Open()
{
    // A second call on an open connection keeps its handle, and changed settings don't count until
    // it was closed.
    if (GetHandle())
        return true;
    if (url_.text.empty())
        return status.set(Outcome::NoUrl, textOf(Message::NoUrl, alias));
    const HINTERNET session = sessionHandle();
    if (!session)
        return false;
    const uint32_t flags = (cacheMode_ == CacheMode::Always ? INTERNET_FLAG_NEED_FILE : 0)
        | (cacheMode_ == CacheMode::Never ? INTERNET_FLAG_NO_CACHE_WRITE : 0) | (reload_ ? INTERNET_FLAG_RELOAD : 0)
        | (secure_ ? INTERNET_FLAG_SECURE : 0);
    const std::string url = url_.text;  // a notification may set another
    // The login is taken out of the URL that finishOpening gets beside the handle and the flags.
    if (!finishOpening(InternetOpenUrl(session, url, flags, context()), flags, withoutLogin(url)))
        return false;
    // A handle exists even when the server answered with an error page, so the status code decides
    // whether it is kept.
    if (!checkResponse(ResponseInfo::of(GetHandle())))
        closeHandle();
    return !status.failed();
}

void CINetUrlConnection::setUrl(const std::string& url)
{
    // The order matters: build reads the parts that setFrom has just replaced, so the text ends up
    // in rebuilt form.
    if (!url_.setFrom(url) || !url_.build())
        status.recordLastError();
}

void CINetUrlConnection::setUrlFromParts()
{
    if (!url_.build())
        status.recordLastError();
}

std::string CINetUrlConnection::relativeUrl(const std::string& relative)
{
    const std::optional<std::string> combined = url_.combine(relative);
    if (!combined)
        status.recordLastError();
    return combined.value_or("");
}

void CINetUrlConnection::setRelativeUrl(const std::string& relative)
{
    // A failed combination returns an empty string, which must not be set as the URL; so the
    // status is asked, not the string.
    if (const std::string combined = relativeUrl(relative); !status.failed())
        setUrl(combined);
}

CINetObject::Pointer CINetUrlConnection::makeOwnedObject(const std::string& type, const std::string& newAlias)
{
    // The new file is handed a shared pointer to this connection, which therefore must itself be
    // held by a shared_ptr. Other types, or a connection that may not own a file, give null.
    return mayOwnFile() && isWord(type, Word::UrlFile) ? std::make_shared<CINetUrlFile>(newAlias, shared_from_this())
                                                       : nullptr;
}

std::vector<PropertyTable> CINetUrlConnection::propertyTables()
{
    // The accessors below hold this reference or the this pointer, so the tables must not outlive
    // the connection.
    URL_COMPONENTS& parts = url_.parts;
    const auto setScheme = [&parts](const std::string& scheme) {
        if (AsciiCompare(scheme, parts.scheme) == 0)
            return;
        // The port follows the scheme only if it was the usual one: from http to https, 80 becomes
        // 443, but 8080 stays. This must come before the scheme is replaced, since it compares
        // with the old one.
        if (parts.port == usualPortOf(parts.scheme))
            parts.port = usualPortOf(scheme);
        parts.scheme = scheme;
    };
    std::vector<PropertyTable> tables = CINetConnection::propertyTables();
    tables.push_back({
        {Word::Url, [this] { return url_.text; }, std::bind_front(&CINetUrlConnection::setUrl, this)},
        {Word::UrlScheme, [&parts] { return parts.scheme; }, setScheme},
        caselessProperty(Word::UrlHost, parts.host),
        portProperty(Word::UrlPort, parts.port),
        textProperty(Word::UrlUserName, parts.userName),
        textProperty(Word::UrlPassword, parts.password),
        textProperty(Word::UrlPath, parts.path),
        textProperty(Word::UrlExtraInfo, parts.extraInfo),
        flagProperty(Word::DecodeEscapeChars, url_.decode),
        flagProperty(Word::EncodeUnsafeChars, url_.escape),
        flagProperty(Word::Secure, secure_, closer()),
        {Word::RemoteVersionSize, [this] { return remoteVersionSize(); }},
        {Word::RemoteVersionDate, [this] { return remoteVersionDate(); }},
    });
    return tables;
}

Property CINetUrlConnection::caselessProperty(Word name, std::string& part)
{
    const auto set = [&part](const std::string& text) {
        // A host that differs only in letter case counts as the same, and keeps the spelling it
        // had.
        if (AsciiCompare(text, part) != 0)
            part = text;
    };
    return {name, [&part] { return part; }, set};
}

}
