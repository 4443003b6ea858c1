// URLs taken apart, put together, made canonical and compared.

#include "platform/inner/urls.h"

#include "platform/inet.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <charconv>

namespace platform {

using namespace internet;

namespace {

// In a name or password, these would end it, and send the rest to another host.
constexpr std::string_view marksBehindLogin = "/\\?#";
// The percent sign is left out on purpose: escapes that are already in a URL would otherwise be
// escaped again.
constexpr std::string_view unsafeMarks = "\"<>^`{|}";
// Decoded, they would part what they are a piece of.
constexpr std::string_view partingMarks = "%#?&=+/\\;:", partingMarksOfPaths = "%#?/\\;";

// Lets a function set the error and return nothing in one statement; nullopt fits whatever
// optional it returns.
std::nullopt_t failure(uint32_t error)
{
    SetLastError(error);
    return std::nullopt;
}

// Takes the scheme without its colon. 0 means that no port is known, which InternetCrackUrl also
// reads as a scheme that can do without a host.
uint16_t usualPort(std::string_view scheme)
{
    const std::string lower = AsciiLower(scheme);
    return lower == "http" ? 80 : lower == "https" ? 443 : lower == "ftp" ? 21 : 0;
}

// A URL cut at its marks; joined, the pieces are the URL again.
struct Pieces {
    std::string scheme;     // with ":"
    std::string authority;  // with "//"
    // extraInfo begins with its own "?" or "#", so joining needs no marks in between.
    std::string path, extraInfo;

    explicit Pieces(std::string_view url)
    {
        // The query and fragment are cut off first, so slashes and colons in them can't be taken
        // for those of the address.
        const size_t extra = std::min(url.find_first_of("?#"), url.size());
        extraInfo = url.substr(extra);
        path = WithSlashes(std::string(url.substr(0, extra)));
        // The first character that can't be in a scheme has to be a colon, and not the very first
        // one. In "a/b:c" the search stops at the slash, so there is no scheme.
        const size_t colon = AsciiLower(path).find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.");
        if (colon != 0 && colon != path.npos && path[colon] == ':')
            scheme = AsciiLower(takeFront(colon + 1));
        if (path.starts_with("//"))
            authority = takeFront(path.find('/', 2));
    }

    std::string takeFront(size_t length)
    {
        std::string front = path.substr(0, length);
        path.erase(0, length);
        return front;
    }
    std::string joined() const { return scheme + authority + path + extraInfo; }
};

// "%C3%9C" is one letter. Escapes of no letter stay, and those of what would part the text.
std::string withReadableLetters(std::string_view text)
{
    constexpr size_t longestLetter = 3;
    std::string result;
    while (!text.empty()) {
        size_t taken = 1;
        std::string letter(text.substr(0, taken));
        // Tries one, two and three escapes in turn, until letter is no longer "%". For "%C3%9C"
        // one escape is no letter, two are, and six characters are taken.
        for (size_t bytes = 1; letter == "%" && bytes <= longestLetter && 3 * bytes <= text.size(); ++bytes) {
            const std::string utf8 = decoded(text.substr(0, 3 * bytes));
            const std::string name = nameFromServer(utf8);
            const bool isPlain = utf8[0] >= ' ' && utf8[0] <= '~' && partingMarks.find(utf8[0]) == partingMarks.npos;
            // nameFromServer returns its input unchanged if the code page can't hold it, so a
            // different name means that the conversion worked. A single byte must be printable
            // ASCII that parts nothing: "%2F" stays.
            const bool isLetter = bytes == 1 ? isPlain : utf8[0] < 0 && name != utf8;
            // Fewer bytes than characters isn't enough: the size must show that each group of
            // three was a real escape.
            if (utf8.size() == bytes && isLetter) {
                letter = name;
                taken = 3 * bytes;
            }
        }
        result += letter;
        text.remove_prefix(taken);
    }
    return result;
}

// Escapes only what needs it.
std::string sparselyEscaped(std::string_view path)
{
    std::string result;
    for (size_t at = 0; at < path.size(); at++) {
        // A valid escape gives one character here. Broken ones come back as they were, beginning
        // with "%", which the next line turns into "%25".
        const std::string sign = path[at] == '%' ? decoded(path.substr(at, 3)) : "";
        // Escaping again unifies the spelling: "%7E" becomes "~", while "%2f" becomes "%2F".
        result += sign.empty() ? std::string(1, path[at]) : escaped(sign.substr(0, 1), partingMarksOfPaths);
        at += sign.size() == 1 ? 2 : 0;
    }
    return result;
}

// Of a path that begins with "/".
std::string withoutDots(std::string_view path)
{
    std::string result;
    while (!path.empty()) {
        // A part is a slash and what follows it, up to the next slash.
        const std::string_view part = path.substr(0, path.find('/', 1));
        path.remove_prefix(part.size());
        // Takes back the part before. At the root there is none, and the ".." just disappears.
        if (part == "/.." && !result.empty())
            result.erase(result.rfind('/'));
        if (part != "/." && part != "/..")
            result += part;
        else if (path.empty())
            result += '/';
    }
    // An empty path becomes "/", so a bare host and one with a slash end up alike.
    return result.empty() ? "/" : result;
}

}

// Works byte by byte, so letters have to be in UTF-8 already if a server is to read them. "%"
// passes unless further names it.
std::string internet::escaped(std::string_view text, std::string_view further)
{
    std::string result;
    for (const char c : text) {
        if (uint8_t(c) <= ' ' || uint8_t(c) > '~' || further.find(c) != further.npos)
            result += Format("%%%02X", uint8_t(c));
        else
            result += c;
    }
    return result;
}

std::string internet::decoded(std::string_view text)
{
    std::string result;
    for (size_t at = 0; at < text.size(); at++) {
        uint8_t byte = 0;
        const char* const digits = text.data() + at + 1;
        // Both digits must be there and be used up: "%4g" stays as it is. So does "%00", since a
        // zero byte would end the text for C functions.
        if (text[at] == '%' && at + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2
            && byte != 0) {
            result += char(byte);
            at += 2;
        } else {
            result += text[at];
        }
    }
    return result;
}

bool internet::isUtf8(std::string_view text)
{
    // UTF-16 needs no more units than UTF-8 has bytes, so this size is enough.
    std::u16string wide(text.size(), 0);
    wide.resize(text.empty() ? 0
                             : size_t(MultiByteToWideChar(CP_UTF8, 0, text.data(), int(text.size()), wide.data(),
                                                          int(wide.size()))));
    // Bytes that aren't UTF-8 show up as the replacement character. A text that really contains
    // this character is therefore refused too.
    return wide.find(u'\xFFFD') == wide.npos;
}

std::string internet::nameForServer(std::string_view name) { return isUtf8(name) ? std::string(name) : Utf8(name); }

std::string internet::nameFromServer(std::string_view name)
{
    std::string text = FromUtf8(name);
    // Converted there and back, the name must be the same. Otherwise it wasn't UTF-8 or the code
    // page lacks a letter, and the original bytes are kept.
    return Utf8(text) == name ? text : std::string(name);
}

bool internet::hasLineEnd(std::string_view text)
{
    // The length is given because the view would otherwise stop before the zero.
    return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos;
}

std::vector<std::string_view> internet::piecesOf(std::string_view text, std::string_view separators)
{
    std::vector<std::string_view> pieces;
    // Runs of separators make no empty pieces. The pieces are views into text.
    for (size_t at = 0; (at = text.find_first_not_of(separators, at)) != text.npos; at += pieces.back().size())
        pieces.push_back(text.substr(at, text.find_first_of(separators, at) - at));
    return pieces;
}

std::string_view internet::trimmed(std::string_view text)
{
    constexpr std::string_view space = " \t\r\n";
    // For a text of nothing but space, npos + 1 is 0, which leaves it empty.
    text = text.substr(0, text.find_last_not_of(space) + 1);
    return text.substr(std::min(text.find_first_not_of(space), text.size()));
}

std::optional<std::string> InternetCanonicalizeUrl(std::string_view url, uint32_t flags)
{
    Pieces pieces(trimmed(url));
    if (pieces.joined().empty())
        return failure(ERROR_INVALID_PARAMETER);
    // Behind an authority the path is empty or begins with "/", as withoutDots needs. Others, such
    // as that of "mailto:", stay untouched.
    if (!pieces.authority.empty())
        pieces.path = withoutDots(pieces.path);
    std::string text = pieces.joined();
    if (flags & ICU_DECODE) {
        // The login stays escaped, as a decoded "%40" would be one more "@" in it. Without a
        // login, npos + 1 is 0 and the decoding begins right behind the scheme.
        const size_t behindLogin = pieces.scheme.size() + (pieces.authority.rfind('@') + 1);
        text = text.substr(0, behindLogin) + withReadableLetters(std::string_view(text).substr(behindLogin));
    }
    return flags & ICU_NO_ENCODE ? text : escaped(nameForServer(text), unsafeMarks);
}

std::optional<URL_COMPONENTS> InternetCrackUrl(std::string_view url, uint32_t flags)
{
    const Pieces pieces(trimmed(url));
    if (pieces.scheme.empty())
        return failure(ERROR_INTERNET_UNRECOGNIZED_SCHEME);
    URL_COMPONENTS parts{.scheme = pieces.scheme, .path = pieces.path, .extraInfo = pieces.extraInfo};
    parts.scheme.pop_back();
    parts.port = usualPort(parts.scheme);

    std::string_view host = std::string_view(pieces.authority).substr(pieces.authority.empty() ? 0 : 2);
    // The last "@" ends the login, so one in a password doesn't cut it short.
    if (const size_t at = host.rfind('@'); at != host.npos) {
        // The first colon parts name and password: "me:a:b@host" has the password "a:b". In
        // "me@host:80" the colon lies behind the "@", and there is no password.
        const size_t colon = std::min(host.find(':'), at);
        parts.userName = host.substr(0, colon);
        if (colon < at)
            parts.password = host.substr(colon + 1, at - colon - 1);
        host.remove_prefix(at + 1);
        // Decoded after the cutting, so that an escaped colon stays part of the name.
        if (flags & ICU_DECODE) {
            parts.userName = decoded(parts.userName);
            parts.password = decoded(parts.password);
        }
    }
    // The colons of an IPv6 address stand between brackets.
    if (const size_t colon = host.rfind(':'); colon != host.npos && !host.ends_with(']')) {
        // "host:" without digits keeps the usual port. "host:8x" leaves characters over and
        // "host:70000" exceeds 16 bits; both fail.
        const auto [end, error] = std::from_chars(host.begin() + colon + 1, host.end(), parts.port);
        if (end != host.end() || error == std::errc::result_out_of_range)
            return failure(ERROR_INTERNET_INVALID_URL);
        host = host.substr(0, colon);
    }
    if (host.empty() && usualPort(parts.scheme))
        return failure(ERROR_INTERNET_INVALID_URL);
    parts.host = host;
    return parts;
}

std::optional<std::string> InternetCreateUrl(const URL_COMPONENTS& parts, uint32_t flags)
{
    if (parts.scheme.empty())
        return failure(ERROR_INVALID_PARAMETER);
    const bool hasAuthority = !parts.host.empty() || parts.path.starts_with('/');
    std::string url = parts.scheme + (hasAuthority ? "://" : ":");
    // A colon in the name would begin the password, so it is escaped there. In the password it may
    // stay, since InternetCrackUrl cuts at the first.
    if (!parts.userName.empty())
        url += escaped(escaped(parts.userName, marksBehindLogin), ":")
            + (parts.password.empty() ? "" : ":" + escaped(parts.password, marksBehindLogin)) + "@";
    url += parts.host;
    if (parts.port != 0 && parts.port != usualPort(parts.scheme))
        url += ":" + std::to_string(parts.port);
    if (hasAuthority && !parts.path.empty() && !parts.path.starts_with('/'))
        url += '/';
    const std::string rest = parts.path + parts.extraInfo;
    return url + (flags & ICU_ESCAPE ? escaped(nameForServer(rest), unsafeMarks) : rest);
}

std::optional<std::string> InternetCombineUrl(std::string_view base, std::string_view relative, uint32_t flags)
{
    const Pieces from(trimmed(base));
    Pieces to(trimmed(relative));
    if (!to.scheme.empty())
        return InternetCanonicalizeUrl(relative, flags);
    to.scheme = from.scheme;
    if (to.authority.empty()) {
        to.authority = from.authority;
        if (to.path.empty()) {
            to.path = from.path;
            if (!to.extraInfo.starts_with('?'))
                to.extraInfo.insert(0, from.extraInfo.substr(0, from.extraInfo.find('#')));
        } else if (!to.path.starts_with('/')) {
            // "b" replaces what follows the last slash: "/a/c" becomes "/a/b". After a bare host
            // there is no slash to keep, so one is added.
            const bool bareHost = from.path.empty() && !from.authority.empty();
            to.path.insert(0, bareHost ? "/" : from.path.substr(0, from.path.rfind('/') + 1));
        }
    }
    // Dots are resolved here: "../d" on "/a/c" is "/a/../d" by now and becomes "/d".
    return InternetCanonicalizeUrl(to.joined(), flags);
}

std::string UrlInOneSpelling(std::string_view url)
{
    std::optional<URL_COMPONENTS> parts = InternetCrackUrl(url, 0);
    if (!parts)
        return std::string(url);
    parts->host = AsciiLower(parts->host);
    // The order matters: escaping everything first and then undoing what isn't needed gives each
    // letter one form. The dots come last, so that "%2E%2E" is recognized as "..".
    parts->path = withoutDots(sparselyEscaped(escaped(nameForServer(parts->path))));
    // The fragment names a place within the document, so it doesn't count in the comparison.
    parts->extraInfo.erase(std::min(parts->extraInfo.find('#'), parts->extraInfo.size()));
    return *InternetCreateUrl(*parts, 0);
}

}
