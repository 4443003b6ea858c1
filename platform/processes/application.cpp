// Which application the user has chosen for a document or a URL, as the desktop
// keeps it: lists of types in "mimeapps.list", programs in ".desktop" files.

#include "platform/inner/path.h"
#include "platform/inner/program.h"
#include "platform/text.h"

#include <QMimeDatabase>
#include <QUrl>

#include <unistd.h>

#include <cstdlib>
#include <fstream>

namespace platform {
namespace {

// Empty pieces are dropped, so "a::b" split at ':' gives "a" and "b", and an empty text gives an
// empty list.
std::vector<std::string> split(const std::string& text, char separator)
{
    std::vector<std::string> parts;
    for (size_t start = 0; start < text.size();) {
        // Without a further separator find() gives npos. The minimum makes that the end of the
        // text, so the last piece is still taken and the loop then stops.
        const size_t end = std::min(text.find(separator, start), text.size());
        if (end > start)
            parts.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    return parts;
}

// The first match within the section wins. The key must stand at the start of the line with "="
// right behind it, so "Name[de]=" is no match for "Name". A file that can't be opened has no lines
// and gives the same empty text as a missing key.
std::string valueIn(const std::string& path, const std::string& section, const std::string& key)
{
    std::ifstream file(path);
    bool inside = false;
    for (std::string line; std::getline(file, line);) {
        // Each header decides anew, so the next section ends the one that was looked for.
        if (line.starts_with('['))
            inside = line == "[" + section + "]";
        else if (inside && line.starts_with(key + "="))
            return line.substr(key.size() + 1);
    }
    return {};
}

// The user's own folder goes first, so what lies there is found before what was installed for all.
// A variable that is set but empty counts as unset.
std::vector<std::string> dataFolders()
{
    const char* system = std::getenv("XDG_DATA_DIRS");
    std::vector<std::string> folders = split(system && *system ? system : "/usr/local/share:/usr/share", ':');
    folders.insert(folders.begin(), FolderPath(Folder::Local));
    return folders;
}

// Names of ".desktop" files, the user's choice first.
std::vector<std::string> choicesFor(const std::string& type)
{
    std::vector<std::string> folders = {FolderPath(Folder::Roaming), FolderPath(Folder::Common)};
    for (const std::string& folder : dataFolders())
        folders.push_back(folder + "/applications");
    // A desktop may have lists of its own, which go before those for all.
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    // "ubuntu:GNOME" gives "/ubuntu-mimeapps.list" and "/gnome-mimeapps.list", and the general
    // "/mimeapps.list" follows as the last.
    std::vector<std::string> names;
    for (const std::string& name : split(desktop ? desktop : "", ':'))
        names.push_back("/" + AsciiLower(name) + "-mimeapps.list");
    names.emplace_back("/mimeapps.list");

    std::vector<std::string> choices;
    const auto add = [&](const std::string& programs) {
        for (std::string& program : split(programs, ';'))
            choices.push_back(std::move(program));
    };
    // The folder counts more than the name of the list: a general list in the user's folder goes
    // before a desktop's own list in a later one. Within one list the defaults go before what was
    // merely added.
    for (const std::string& folder : folders) {
        for (const std::string& name : names) {
            add(valueIn(folder + name, "Default Applications", type));
            add(valueIn(folder + name, "Added Associations", type));
        }
    }
    // The caches only tell what installed programs can open, not what anybody chose, so they come
    // last. A program may be in the result twice, which costs no more than a second look.
    for (const std::string& folder : dataFolders())
        add(valueIn(folder + "/applications/mimeinfo.cache", "MIME Cache", type));
    return choices;
}

// Gives the path of a program that can be run, or an empty text. A name with a slash is not
// searched for in PATH, only checked.
std::string onPath(const std::string& program)
{
    if (program.find('/') != program.npos)
        return access(program.c_str(), X_OK) == 0 ? program : "";
    const char* path = std::getenv("PATH");
    for (const std::string& folder : split(path ? path : "", ':'))
        // Others would count from the current folder.
        if (const std::string file = folder + "/" + program; file.starts_with('/') && access(file.c_str(), X_OK) == 0)
            return file;
    return {};
}

// "Exec" line of a ".desktop" file. "%f" and its like stand for what is opened.
std::vector<std::string> argumentsOf(const std::string& line, const std::string& target)
{
    std::vector<std::string> arguments;
    bool placed = false;
    // The quotes are gone from these parts. For "/a.pdf" the line "viewer %i --open %u" becomes
    // "viewer", "--open", "/a.pdf".
    for (const std::string& part : splitCommandLine(line, For::Others)) {
        if (part == "%f" || part == "%F" || part == "%u" || part == "%U") {
            arguments.push_back(target);
            placed = true;
        } else if (!part.starts_with('%')) {  // icons and captions
            arguments.push_back(part);
        }
    }
    // A line without a place for the target gets it at the end. This also means that the list is
    // never empty, on which the access to its first element below relies.
    if (!placed)
        arguments.push_back(target);
    // This becomes an empty text if the program isn't there. The caller has to check for that
    // before it uses the list.
    arguments[0] = onPath(arguments[0]);
    return arguments;
}

}

// The result is the program's full path with its arguments behind it, or an empty list if nothing
// suitable is installed.
std::vector<std::string> applicationFor(const std::string& target)
{
    const bool isFile = target.starts_with('/');
    std::vector<std::string> types;
    if (isFile) {
        const QMimeType type = QMimeDatabase().mimeTypeForFile(QString::fromStdString(target));
        types.push_back(type.name().toStdString());
        // The more general types come after the file's own, so a program for plain text opens a
        // source file only if none is found for that language.
        for (const QString& parent : type.allAncestors())
            types.push_back(parent.toStdString());
    } else {
        types.push_back("x-scheme-handler/" + QUrl(QString::fromStdString(target)).scheme().toStdString());
    }
    // The order of the loops is the order of preference: an exact type before a better choice, and
    // a better choice before a better folder. Whatever can't be used just leads on to the next
    // candidate.
    for (const std::string& type : types) {
        for (const std::string& name : choicesFor(type)) {
            for (const std::string& folder : dataFolders()) {
                // The same name may exist in several folders, and the user's own entry is tried
                // first. Where there is no such file, the line below stays empty.
                const std::string entry = folder + "/applications/" + name;
                const std::string line = valueIn(entry, "Desktop Entry", "Exec");
                // One that needs a terminal would run unseen.
                if (line.empty() || valueIn(entry, "Desktop Entry", "Terminal") == "true")
                    continue;
                if (std::vector<std::string> arguments = argumentsOf(line, target); !arguments[0].empty())
                    return arguments;
            }
        }
    }
    return {};
}

}
