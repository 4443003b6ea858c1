// The update of the loader and of other installed files, in three processes: the loader
// starts a copy of itself; that replaces the loader and starts it; the new one fetches
// the list of other files, and those that the user chooses.
//
// Nothing that was fetched is used unless its signature holds, nor what is older than the last
// update (docs/loader.md).
#pragma once

#include "launch/loader/inner/texts.h"

#include <optional>
#include <source_location>
#include <vector>

namespace loader {

constexpr std::string_view updateSwitch = "/SYS:VLLOAD_UPDATE";

// What follows the first place of a word, whatever its letter case.
std::optional<std::string_view> textBehind(std::string_view commandLine, std::string_view word);

void RunUpdateWizard(HMODULE instance, std::string_view commandLine);

// Ends a step of the wizard, which shows the text on its last page.
struct UpdateFailure {
    std::string text;
};

// The module is a name that the user can pass on with the line.
UpdateFailure unexpected(HMODULE instance, const char* module, uint32_t error,
                         std::source_location where = std::source_location::current());

struct FtpLocation {
    std::string host;
    uint16_t port = 21;
    std::string path;
};

struct UpdateEntry {
    FtpLocation source;
    std::string target;
    bool selected = false;
};

// Of an update: several times that of the loader itself.
constexpr int64_t largestFile = 1 << 28;

// A new, empty file that goes with the object.
class TemporaryFile {
public:
    explicit TemporaryFile(HMODULE instance);
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    const std::string path;
};

// All of these throw an UpdateFailure.

// update/server.cpp
void BindInternetClient(HMODULE instance);
FtpLocation loaderLocation(HMODULE instance);
// A URL, or a name that counts from the loader's location.
FtpLocation locationOf(HMODULE instance, const std::string& name);
// Answers the release that the list belongs to; 0: it says none.
int downloadList(HMODULE instance, const TemporaryFile& file);
void DownloadFile(HMODULE instance, const FtpLocation& source, int release, const TemporaryFile& file);
// From now on no older one is taken.
void rememberRelease(int release);

// update/files.cpp
// Nothing: it can't be read, or is too large to be one of ours.
std::optional<std::string> contentsOf(const std::string& path);
// To the same name with ".BAK", which it answers. Asks before it replaces an earlier one.
std::string backUp(HMODULE instance, const std::string& path);
// The target keeps its rights, and is the old one or the new one at any time.
void install(HMODULE instance, const TemporaryFile& file, const std::string& target);

// update/list.cpp
// The installed files that a list names, the last one first.
std::vector<UpdateEntry> readUpdateList(HMODULE instance, const std::string& listFile);

}
