// The server's list of files, and where they are installed here. Keys that begin with a
// digit name sections: those of versions, and in a version those of its files.

#include "launch/loader/inner/update.h"

#include "launch/loader/inner/places.h"
#include "platform/file.h"
#include "platform/settings.h"

namespace loader {
namespace {

using Texts = std::vector<std::string>;

struct Section {
    std::string name, file;

    std::string value(const char* key, const std::string& otherwise = {}) const
    {
        return GetPrivateProfileString(name.c_str(), key, otherwise.c_str(), file.c_str());
    }

    std::vector<Section> named() const
    {
        std::vector<Section> sections;
        const std::string keys = value(nullptr);
        for (const char* key = keys.c_str(); key < keys.data() + keys.size(); key += std::string_view(key).size() + 1)
            if (*key >= '0' && *key <= '9')
                sections.push_back({value(key), file});
        return sections;
    }
};

// The folders of an installed version. One that isn't known is empty.
struct Folders {
    Texts registered, ofPrograms;

    Texts all() const { return {registered[0], ofPrograms[0], ofPrograms[1], GetCurrentDirectory()}; }
};

Folders foldersOf(HMODULE instance, const Section& version)
{
    const std::string name = version.value("VERNAME", version.name);
    const std::string registered = setting("Registered Apps", name);
    const Section programs = {loadSection, FindLoadIni(instance, version.value("REGKEY", appPathsKey(name + ".EXE")))};
    return {{registered.substr(0, registered.find(','))},
            {withoutLastPart(programs.value(name.c_str())), withoutLastPart(programs.value((name + "RUN").c_str()))}};
}

// Empty: it is in none of them.
std::string findIn(const Texts& folders, const std::string& name)
{
    for (const std::string& folder : folders)
        if (const std::string path = joinPath(folder, name); !folder.empty() && isFile(path))
            return GetFullPathName(path);
    return {};
}

std::optional<UpdateEntry> entryOf(HMODULE instance, const Section& file, const Folders& folders)
{
    const std::string name = file.value("FILENAME", file.name), where = AsciiLower(file.value("WHERE"));
    if (!isBareName(name))
        throw unexpected(instance, "UPDATE4", ERROR_INVALID_NAME);
    if (!where.empty() && where != "regapps" && where != "vlload")
        throw unexpected(instance, "UPDATE4", ERROR_INVALID_PARAMETER);
    const Texts places = where.empty() ? folders.all() : where == "regapps" ? folders.registered : folders.ofPrograms;
    const std::string target = findIn(places, name);
    if (!target.empty())
        return UpdateEntry{locationOf(instance, file.value("URL", name)), target};
    if (!where.empty())
        throw unexpected(instance, "UPDATE4", ERROR_FILE_NOT_FOUND);
    return std::nullopt;
}

}

std::vector<UpdateEntry> readUpdateList(HMODULE instance, const std::string& listFile)
{
    std::vector<UpdateEntry> entries;
    for (const Section& version : Section{"Vellumia Versions", listFile}.named()) {
        const Folders folders = foldersOf(instance, version);
        if (const std::string key = version.value("KEY"); !key.empty() && findIn(folders.all(), key).empty())
            continue;
        for (const Section& file : version.named())
            if (const std::optional<UpdateEntry> entry = entryOf(instance, file, folders))
                entries.insert(entries.begin(), *entry);
    }
    return entries;
}

}
