// Settings: five ini files in five folders.
//
// Files are the outer loop and folders the inner one, so "VL90.INI" in any
// folder counts more than "Vellumia.ini" in all of them.

#include "util/config.h"

#include "common/result.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/inner/paths.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <vector>

namespace util {
namespace {

// Turns a file number and a folder number into paths and runs each read through them in order, a
// later file overriding an earlier one. InitConfig fills the shared store; until folder 0 is set,
// reads end with NotInitialised. A Place goes through filesAt and pathOf to fileNameAt and
// folderAt: an empty path is passed over, while a status ends the whole query. Writes go to a
// single place, whose folder is made when it is missing.
constexpr int folderCount = 5, fileCount = 5;

struct ConfigStore {
    std::array<std::string, folderCount> folders;  // folder 0 is set while there is a configuration
    std::string programFile;                       // the last of the files
};
ConfigStore store;

// One file in one folder. subfolder and fileName count only for the caller's own files,
// CONFIG_PLAIN_FILE and CONFIG_OWN_FILE; for the others they are ignored.
struct Place {
    int file, folder;
    const char* subfolder;
    const char* fileName;
};

std::string_view textOf(const char* text) { return text ? text : ""; }

std::string_view fileNameAt(const Place& place)
{
    // Indexed by the file number, so the order must match CONFIG_PRODUCT_FILE to
    // CONFIG_AUTHOR_FILE, 0 to 3.
    constexpr const char* names[] = {"Vellumia.ini", "VL90.INI", "VL90R.INI", "VL90A.INI"};
    if (place.file == CONFIG_PLAIN_FILE || place.file == CONFIG_OWN_FILE)
        return textOf(place.fileName);
    if (place.file == CONFIG_PROGRAM_FILE)
        return store.programFile;
    return place.file >= 0 && place.file < CONFIG_PROGRAM_FILE ? names[place.file] : "";
}

Result<std::string> fitting(std::string path)
{
    if (path.size() > MAX_PATH)
        return Status::PathTooLong;
    return path;
}

// Empty when this place isn't there.
Result<std::string> folderAt(const Place& place)
{
    if (place.folder < 0 || place.folder >= folderCount)
        return Status::Failed;
    std::string folder = store.folders[place.folder];
    if (folder.empty())
        return folder;
    // init has put "Vellumia" below the system's folders. A plain file lies directly in them, so
    // that last part comes off again; to folders 0 and 1 init adds nothing.
    if (place.file == CONFIG_PLAIN_FILE && place.folder >= CONFIG_COMMON_FOLDER)
        folder = folderOf(folder);
    const bool ownFile = place.file == CONFIG_PLAIN_FILE || place.file == CONFIG_OWN_FILE;
    if (ownFile && !textOf(place.subfolder).empty())
        folder = folder + '\\' + place.subfolder;
    return fitting(folder);
}

Result<std::string> pathOf(const Place& place)
{
    const std::string_view name = fileNameAt(place);
    if (name.empty())
        return std::string();
    const auto folder = folderAt(place);
    if (!folder || folder->empty())
        return folder;
    return fitting(*folder + '\\' + std::string(name));
}

// Every file at the place, in the order in which they count.
Result<std::vector<std::string>> filesAt(Place place)
{
    if (store.folders[0].empty())
        return Status::NotInitialised;
    // Half-open ranges: CONFIG_ALL becomes 0 to 5, and a single choice such as 252 becomes 252 to
    // 253, so its loop runs once.
    const auto range = [](int chosen, int count) {
        return chosen == CONFIG_ALL ? std::pair(0, count) : std::pair(chosen, chosen + 1);
    };
    const auto [firstFile, endFile] = range(place.file, fileCount);
    const auto [firstFolder, endFolder] = range(place.folder, folderCount);
    std::vector<std::string> paths;
    // The place is a copy, so its fields can serve as loop variables. With CONFIG_ALL for both
    // there are up to 25 paths; VL90.INI in folder 0 is the sixth place, right after Vellumia.ini
    // in folder 4.
    for (place.file = firstFile; place.file < endFile; place.file++) {
        for (place.folder = firstFolder; place.folder < endFolder; place.folder++) {
            auto path = pathOf(place);
            if (!path)
                return path.status();
            if (!path->empty())
                paths.push_back(std::move(*path));
        }
    }
    return paths;
}

// Names that files list, each once, in the order in which they are met.
class NameList {
public:
    explicit NameList(size_t size) : room_(size) {}

    // Names, each ended by NUL. The first that is too long is cut, and the rest
    // of this file's dropped.
    void merge(std::string_view names)
    {
        while (!names.empty()) {
            const std::string_view name = names.substr(0, names.find('\0'));
            // The last name may lack its NUL, as a fallback does; min then keeps the cut within
            // the view.
            names.remove_prefix(std::min(name.size() + 1, names.size()));
            if (std::ranges::any_of(names_, [&](const std::string& known) { return lstrcmpi(known, name) == 0; }))
                continue;
            // The 2 are the name's own NUL and the one that closes the list. With room for 10 and
            // nothing used, a name of 12 characters is cut to 8, which with both NULs fills the
            // room. With 8 used, not even one character fits, and nothing is added.
            if (used_ + name.size() + 2 > room_) {
                if (used_ + 3 <= room_)
                    add(name.substr(0, room_ - used_ - 2));
                return;
            }
            add(name);
        }
    }

    bool empty() const { return names_.empty(); }

    // The length with both NULs at the end; 0 for no names.
    uint32_t copyTo(char* buffer) const
    {
        char* end = buffer;
        // Each name takes its NUL along: "ab" and "c" make 6 characters with the closing one.
        // merge keeps used_ at least one below the room, so the size needs no check here.
        for (const std::string& name : names_)
            end = std::copy_n(name.c_str(), name.size() + 1, end);
        *end++ = 0;
        // Even an empty list takes two NULs, so the buffer must hold 2 characters; GetConfigString
        // turns smaller ones away first.
        if (empty())
            *end = 0;
        return empty() ? 0 : uint32_t(end - buffer);
    }

private:
    void add(std::string_view name)
    {
        names_.emplace_back(name);
        used_ += name.size() + 1;
    }

    size_t room_, used_ = 0;
    std::vector<std::string> names_;
};

Result<void> init(HMODULE module1, const char* path1, HMODULE module2, const char* path2, const char* iniName)
{
    const struct {
        HMODULE module;
        const char* path;
    } programs[] = {{module1, path1}, {module2, path2}};
    for (int i = 0; i < 2; i++) {
        std::string folder(textOf(programs[i].path));
        if (programs[i].module) {
            const std::string file = GetModuleFileName(programs[i].module);
            if (file.empty())
                return Status::NotInitialised;
            folder = folderOf(file);
        }
        // Only an empty entry is filled: a second InitConfig can add what the first one lacked,
        // but replaces neither program folder.
        if (store.folders[i].empty())
            store.folders[i] = folder;
    }
    constexpr int systemFolders[] = {CSIDL_COMMON_APPDATA, CSIDL_LOCAL_APPDATA, CSIDL_APPDATA};
    for (int i = 0; i < 3; i++) {
        const std::string folder = SHGetFolderPath(systemFolders[i]);
        const auto own = fitting(folder.empty() ? "" : joined(folder, "Vellumia"));
        if (!own)
            return own.status();
        // The order of systemFolders must match folders 2, 3 and 4. Unlike the program folders,
        // these are set anew with each call.
        store.folders[CONFIG_COMMON_FOLDER + i] = *own;
    }
    if (store.programFile.empty())
        store.programFile = textOf(iniName);
    return {};
}

Result<void> write(const char* section, const char* key, const char* value, const Place& place)
{
    const auto folder = folderAt(place);
    if (!folder)
        return folder.status();
    // Reading passes over a place that isn't there; writing has to report it, and does so after
    // ShutdownConfig, too.
    if (folder->empty())
        return Status::WriteFailed;
    if (GetFileAttributes(*folder) == INVALID_FILE_ATTRIBUTES && !CreateDirectory(*folder))
        return Status::WriteFailed;
    const auto path = pathOf(place);
    if (!path)
        return path.status();
    if (path->empty() || !WritePrivateProfileString(section, key, value, path->c_str()))
        return Status::WriteFailed;
    return {};
}

}
}

using namespace util;

void InitConfig(STATUS* status, HMODULE module1, const char* path1, HMODULE module2, const char* path2,
                const char* iniName)
{
    const auto done = init(module1, path1, module2, path2, iniName);
    if (!done) {
        // Clears the whole store, even what an earlier call had set, so that no half-filled set of
        // folders is read.
        ShutdownConfig();
        *status = STATUS(done.status());
    }
}

void ShutdownConfig() { store = {}; }

uint32_t GetConfigString(STATUS* status, const char* section, const char* key, const char* fallback, char* buffer,
                         uint32_t size, int file, int folder, const char* subfolder, const char* fileName)
{
    // Whoever doesn't look at the status finds a text all the same.
    const bool wantsList = !section || !key;
    if (size > 0)
        CopyText(buffer, size, textOf(fallback));
    return answer(status, [&]() -> Result<uint32_t> {
        const auto paths = filesAt({file, folder, subfolder, fileName});
        if (!paths)
            return paths.status();
        if (size < 2)
            return 0u;
        if (wantsList) {
            NameList names(size);
            for (const std::string& path : *paths)
                names.merge(GetPrivateProfileString(section, nullptr, nullptr, path.c_str()));
            if (names.empty())
                names.merge(textOf(fallback));
            return names.copyTo(buffer);
        }
        std::string value(textOf(fallback));
        // Each file gets the value so far as its fallback, so one that lacks the key changes
        // nothing. With fallback 7, a first file that says 3 and a second without the key, the
        // result is 3.
        for (const std::string& path : *paths)
            value = GetPrivateProfileString(section, key, value.c_str(), path.c_str());
        return uint32_t(CopyText(buffer, size, value));
    });
}

int GetConfigInt(STATUS* status, const char* section, const char* key, int fallback, int file, int folder,
                 const char* subfolder, const char* fileName)
{
    return answer(status, [&]() -> Result<int> {
        const auto paths = filesAt({file, folder, subfolder, fileName});
        if (!paths)
            return paths.status();
        int value = fallback;
        for (const std::string& path : *paths)
            value = GetPrivateProfileInt(section, key, value, path.c_str());
        return value;
    });
}

int SetConfigString(STATUS* status, const char* section, const char* key, const char* value, int file, int folder,
                    const char* subfolder, const char* fileName)
{
    // CONFIG_ALL is replaced separately for file and folder: all files in folder 4 means VL90.INI
    // there.
    const Place place = {file == CONFIG_ALL ? CONFIG_VERSION_FILE : file,
                         folder == CONFIG_ALL ? CONFIG_LOCAL_FOLDER : folder, subfolder, fileName};
    answer(status, [&] { return write(section, key, value, place); });
    return *status == 0;
}

uint32_t GetVlkIniProfileString(const char* section, const char* key, const char* fallback, char* buffer, uint32_t size)
{
    STATUS status;
    return GetConfigString(&status, section, key, fallback, buffer, size, CONFIG_ALL, CONFIG_ALL, nullptr, nullptr);
}

int GetVlkIniProfileInt(const char* section, const char* key, int fallback)
{
    STATUS status;
    const int value = GetConfigInt(&status, section, key, fallback, CONFIG_ALL, CONFIG_ALL, nullptr, nullptr);
    // On failure the value isn't a setting, so the fallback takes its place.
    return status ? fallback : value;
}

int WriteVlkIniProfileString(const char* section, const char* key, const char* value)
{
    STATUS status;
    // Reading back may give another value: the same file in the roaming folder counts more, and so
    // do the reader's, author's and program's files.
    return SetConfigString(&status, section, key, value, CONFIG_VERSION_FILE, CONFIG_LOCAL_FOLDER, nullptr, nullptr);
}

int WriteBrisIniProfileString(const char* section, const char* key, const char* value)
{
    STATUS status;
    return SetConfigString(&status, section, key, value, CONFIG_PRODUCT_FILE, CONFIG_LOCAL_FOLDER, nullptr, nullptr);
}

uint32_t x_GetVlkIniProfileString(const ProfileRequest* request)
{
    return GetVlkIniProfileString(request->section, request->key, request->fallback, request->buffer, request->size);
}
