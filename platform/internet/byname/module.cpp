// The internet client for programs that seldom need it, and load it by name then.

#include "platform/module.h"
#include "platform/inet.h"

namespace platform {
namespace {

const ExportItem clientExports[] = {
    exportItem<&FtpGetFile>(0, "FtpGetFileA"),
    exportItem<&InternetCloseHandle>(0, "InternetCloseHandle"),
    exportItem<&InternetCombineUrl>(0, "InternetCombineUrlA"),
    exportItem<&InternetConnect>(0, "InternetConnectA"),
    exportItem<&InternetCrackUrl>(0, "InternetCrackUrlA"),
    exportItem<&InternetCreateUrl>(0, "InternetCreateUrlA"),
    exportItem<&InternetOpen>(0, "InternetOpenA"),
};
const ModuleInfo client = {.fileName = "WININET.DLL", .entry = nullptr, .resources = {}, .exports = clientExports};
MODULE(client);

}

}
