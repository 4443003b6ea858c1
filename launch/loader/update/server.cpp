// Fetches signed files from the update server. The internet client is loaded by name:
// a loader that only starts a book has no use for it.

#include "launch/loader/inner/update.h"

#include "common/guards.h"
#include "launch/loader/inner/places.h"
#include "platform/inet.h"
#include "platform/settings.h"
#include "platform/signature.h"
#include "util/config.h"

namespace loader {
namespace {

struct InternetClient {
    HMODULE library = 0;
    decltype(&InternetCrackUrl) crackUrl = nullptr;
    decltype(&InternetCombineUrl) combineUrl = nullptr;
    decltype(&InternetCreateUrl) createUrl = nullptr;
    decltype(&InternetOpen) open = nullptr;
    decltype(&InternetConnect) connect = nullptr;
    decltype(&FtpGetFile) getFile = nullptr;
    decltype(&InternetCloseHandle) close = nullptr;
};
InternetClient client;

template<class Function> bool findEntry(Function& function, const char* name)
{
    function = reinterpret_cast<Function>(GetProcAddress(client.library, name));
    return function != nullptr;
}

std::string urlOf(const FtpLocation& location)
{
    return client.createUrl({.scheme = "ftp", .host = location.host, .port = location.port, .path = location.path}, 0)
        .value_or(location.path);
}

FtpLocation parse(HMODULE instance, const std::string& url)
{
    constexpr size_t hostSize = 64;
    const std::optional<URL_COMPONENTS> parts = client.crackUrl(url, 0);
    if (!parts || AsciiCompare(parts->scheme, "ftp") != 0 || parts->host.size() >= hostSize
        || parts->path.size() >= MAX_PATH)
        throw unexpected(instance, "UPDATE4", ERROR_INTERNET_INVALID_URL);
    return {parts->host, parts->port, parts->path};
}

constexpr char releaseKey[] = "UpdateRelease";

// Name and release are signed too: one signed file can't be passed off as another, nor an old one as today's.
bool isSigned(const FtpLocation& source, int release, const std::string& file, const std::string& signatureFile)
{
    const std::string name = source.path.substr(source.path.rfind('/') + 1) + '\n',
                      number = release ? std::to_string(release) + '\n' : "";
    const auto contents = contentsOf(file), signature = contentsOf(signatureFile);
    return contents && signature
        && IsSignedBy(setting(loadSection, "UpdateKey"), name + number + *contents, *signature);
}

UpdateFailure cannotGet(HMODULE instance, const FtpLocation& source, uint32_t error)
{
    return {textOf(instance, Text::CannotGet, urlOf(source), error)};
}

}

void BindInternetClient(HMODULE instance)
{
    if (client.library)
        return;
    client.library = LoadLibrary("WININET.DLL");
    if (client.library && findEntry(client.crackUrl, "InternetCrackUrlA")
        && findEntry(client.combineUrl, "InternetCombineUrlA") && findEntry(client.createUrl, "InternetCreateUrlA")
        && findEntry(client.open, "InternetOpenA") && findEntry(client.connect, "InternetConnectA")
        && findEntry(client.getFile, "FtpGetFileA") && findEntry(client.close, "InternetCloseHandle"))
        return;
    const uint32_t error = GetLastError();
    FreeLibrary(client.library);
    client = {};
    throw UpdateFailure{textOf(instance, Text::NoInternetClient, error)};
}

FtpLocation loaderLocation(HMODULE instance)
{
    const std::string url = setting(loadSection, "URLtoVLLOAD");
    return parse(instance, url.empty() ? "ftp://updates.vellumia.invalid/pub/vlload/vlload32.exe" : url);
}

FtpLocation locationOf(HMODULE instance, const std::string& name)
{
    const auto url = client.combineUrl(urlOf(loaderLocation(instance)), name, ICU_DECODE | ICU_NO_ENCODE);
    return parse(instance, url.value_or(""));
}

int downloadList(HMODULE instance, const TemporaryFile& file)
{
    const FtpLocation source = locationOf(instance, "UPDATE.INI");
    DownloadFile(instance, source, 0, file);
    const int release = GetPrivateProfileInt("Vellumia Versions", "RELEASE", 0, file.path.c_str());
    if (release < GetVlkIniProfileInt(loadSection, releaseKey, 0))
        throw cannotGet(instance, source, ERROR_INVALID_DATA);
    return release;
}

void DownloadFile(HMODULE instance, const FtpLocation& source, int release, const TemporaryFile& file)
{
    const auto failure = [&](uint32_t error) { return cannotGet(instance, source, error); };
    const TemporaryFile signature(instance);
    const HINTERNET root = client.open(textOf(instance, Text::Caption), InternetAccess::Preconfigured, "", "");
    if (!root)
        throw failure(GetLastError());
    const AtExit close([&] { client.close(root); });
    const HINTERNET server =
        client.connect(root, source.host, source.port, "", "", InternetService::Ftp, INTERNET_FLAG_PASSIVE, nullptr);
    // The signature tells only at the end who has sent it, and a file without one could fill the disk.
    const auto get = [&](const std::string& path, const TemporaryFile& to) {
        return client.getFile(server, path, to.path, FtpTransferType::Binary, largestFile);
    };
    if (!server || !get(source.path + ".sig", signature) || !get(source.path, file))
        throw failure(GetLastError());
    if (!isSigned(source, release, file.path, signature.path))
        throw failure(ERROR_INVALID_DATA);
}

void rememberRelease(int release)
{
    if (release)
        WriteVlkIniProfileString(loadSection, releaseKey, std::to_string(release).c_str());
}

}
