// Values in the user's profile and in ini files. The names of the product's own files stand for its settings,
// wherever those lie; the files of older versions are looked for where these were installed.

#include "ext/win/win.h"

#include "ext/shared/lists.h"
#include "ext/shared/registrypaths.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/window.h"
#include "util/config.h"
#include "util/scriptfiles.h"
#include "util/scriptresults.h"

namespace {

constexpr int failed = -1, notLocated = -2;
constexpr uint32_t profileValueSize = 1024, settingSize = 8192;

constexpr std::pair<std::string_view, int> ownFiles[] = {
    // clang-format off
    {"Vellumia.ini", CONFIG_PRODUCT_FILE},  {"BRIS.INI", CONFIG_PRODUCT_FILE},
    {"VL90.INI", CONFIG_VERSION_FILE},      {"VL90MM.INI", CONFIG_VERSION_FILE},
    {"Mentavo90.INI", CONFIG_PROGRAM_FILE}, {"Helvaro90.INI", CONFIG_PROGRAM_FILE},
    // clang-format on
};

// Each has a program "VL60.EXE", and the files "VL60.INI" and "VL60MM.INI".
constexpr const char* olderVersions[] = {"VL60", "VL70", "VL80", "VL85", "VL89"};
constexpr const char* programKeys = "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\";
constexpr const char* olderSubfolder = "bris\\runtime";

bool isGiven(const char* text) { return text && *text; }

// An empty value removes its key: a script has no other way to say that.
const char* valueOrNull(const char* value) { return isGiven(value) ? value : nullptr; }

// The file of the settings that is written under this name.
std::optional<int> settingsFileOf(std::string_view name)
{
    for (const auto& [known, file] : ownFiles)
        if (AsciiCompare(known, name) == 0)
            return file;
    return std::nullopt;
}

std::string folderOfProgram(const std::string& program)
{
    const size_t separator = FindLastSeparator(program, "\\/");
    return program.substr(0, separator != program.npos ? separator : program.rfind(':') + 1);
}

// "" when a path would be too long. The last place is answered whether the file is there or not.
std::string locateIniFile(const std::string& name, const char* programKey, const char* subfolder)
{
    std::vector<std::string> folders;
    if (ext::keyPathOf(orEmpty(programKey)))
        folders.push_back(folderOfProgram(RegDefault(programKey)));
    folders.push_back(folderOfProgram(GetModuleFileName(GetModuleHandle("VLWIN.DLL"))));
    if (isGiven(subfolder))
        folders.push_back(GetWindowsDirectory() + '\\' + subfolder);
    folders.push_back(GetWindowsDirectory());
    std::erase(folders, "");

    std::string path;
    for (const std::string& folder : folders) {
        path = folder + '\\' + name;
        if (path.size() > MAX_PATH)
            return "";
        if (FileExists32(path.c_str()) == FILE_DONE)
            break;
    }
    return path;
}

std::string pathOfIniFile(const std::string& name)
{
    for (const std::string version : olderVersions)
        if (AsciiCompare(name, version + ".INI") == 0 || AsciiCompare(name, version + "MM.INI") == 0)
            return locateIniFile(name, (programKeys + version + ".EXE").c_str(), olderSubfolder);
    return name;
}

// Without a key the buffer holds the names of the keys.
OSSTRING32 resultOf(const char* key, std::string_view buffer)
{
    return textResult(key ? buffer.data() : ext::joined(ext::namesOf(buffer), ","));
}

}

OSSTRING32 GetWininiVar(const char* section, const char* key)
{
    if (!isGiven(section))
        return codeResult(failed);
    key = isGiven(key) ? key : nullptr;
    std::string buffer(profileValueSize, '\0');
    GetProfileString(section, key, "", buffer.data(), profileValueSize);
    return resultOf(key, buffer);
}

int SetWininiVar(const char* section, const char* key, const char* value)
{
    const bool written = isGiven(section) && isGiven(key) && WriteProfileString(section, key, valueOrNull(value));
    SendMessage(HWND_BROADCAST, WM_WININICHANGE, 0, reinterpret_cast<LPARAM>(section));
    return written;
}

OSSTRING32 GetIniVar(const char* section, const char* key, const char* file)
{
    if (!isGiven(section) || !isGiven(file))
        return codeResult(failed);
    key = isGiven(key) ? key : nullptr;
    std::string buffer(settingSize, '\0');
    STATUS status = 0;
    if (settingsFileOf(file))
        GetConfigString(&status, section, key, "", buffer.data(), settingSize, CONFIG_ALL, CONFIG_ALL, nullptr,
                        nullptr);
    else if (const std::string path = pathOfIniFile(file); !path.empty())
        buffer = GetPrivateProfileString(section, key, "", path.c_str());
    return status ? codeResult(failed) : resultOf(key, buffer);
}

int SetIniVar(const char* section, const char* key, const char* value, const char* file)
{
    if (!isGiven(section) || !isGiven(key) || !isGiven(file))
        return 0;
    value = valueOrNull(value);
    if (const std::optional<int> settings = settingsFileOf(file)) {
        STATUS status = 0;
        return SetConfigString(&status, section, key, value, *settings, CONFIG_ALL, nullptr, nullptr) && !status;
    }
    const std::string path = pathOfIniFile(file);
    return !path.empty() && WritePrivateProfileString(section, key, value, path.c_str());
}

OSSTRING32 GetIniFilePathname(const char* file, const char* programKey, const char* subfolder)
{
    if (!isGiven(file) || FindLastSeparator(orEmpty(file)) != std::string_view::npos)
        return codeResult(failed);
    const std::string path = locateIniFile(file, programKey, subfolder);
    return path.empty() ? codeResult(notLocated) : textResult(path);
}
