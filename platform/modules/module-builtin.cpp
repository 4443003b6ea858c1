// Libraries that this layer itself stands for. They are found by name like
// others, and are always loaded.

#include "platform/module.h"

namespace platform {
namespace {

const ExportItem versionExports[] = {
    exportItem<&GetFileVersionInfo>(0, "GetFileVersionInfoA"),
    exportItem<&GetFileVersionInfoSize>(0, "GetFileVersionInfoSizeA"),
    exportItem<&VerQueryValue>(0, "VerQueryValueA"),
};
const ModuleInfo version = {.fileName = "VERSION.DLL", .entry = nullptr, .resources = {}, .exports = versionExports};
const ModuleRegistration versionModule(version);

}

}
