// Command lines as texts and as arguments. Both ways lead back to each other, so
// a program of the system sees the line that another one wrote.

#include "platform/codepage.h"
#include "platform/inner/drive.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/inner/program.h"
#include "platform/inner/wide.h"

#include <sys/stat.h>

#include <algorithm>
#include <utility>

namespace platform {

std::vector<std::string> splitCommandLine(std::string_view line, For reader)
{
    std::vector<std::string> parts;
    std::string part;
    bool inside = false, any = false;
    for (const char c : line) {
        if ((c == ' ' || c == '\t') && !inside) {
            if (any)
                parts.push_back(std::exchange(part, {}));
            any = false;
            continue;
        }
        any = true;
        inside = inside != (c == '"');
        part += c;
    }
    if (any)
        parts.push_back(part);

    for (std::string& text : parts) {
        const bool whole = text.size() > 1 && text.front() == '"' && text.find('"', 1) == text.size() - 1;
        if (whole)
            text = text.substr(1, text.size() - 2);
        else if (reader == For::Others)
            std::erase(text, '"');
    }
    return parts;
}

std::string joinCommandLine(int argc, char** argv)
{
    std::string line;
    for (int i = 1; i < argc; i++) {
        const std::string_view argument = argv[i];
        struct stat state;
        // A switch ("/P") may look like a path; only a file that exists is one.
        const bool isFile = stat(argv[i], &state) == 0 && S_ISREG(state.st_mode);
        const std::string text = !isFile          ? FromUtf8(argument)
            : argument.find('/') != argument.npos ? DrivePath(argument)
                                                  : FileNameFromUtf8(argument);
        const bool quotes = text.find('"') == text.npos && (text.empty() || text.find_first_of(" \t") != text.npos);
        line += (i > 1 ? " " : "") + (quotes ? "\"" + text + "\"" : text);
    }
    return line;
}

std::string ChangeCodePage(uint32_t number, std::string_view line)
{
    std::vector<std::string> arguments = splitCommandLine(line, For::OwnProgram);
    for (std::string& argument : arguments) {
        if (std::ranges::all_of(argument, [](char c) { return uint8_t(c) < 128; }))
            continue;
        const std::string file = NativePath(argument);
        struct stat state;
        argument = stat(file.c_str(), &state) == 0 && S_ISREG(state.st_mode) ? file : Utf8(argument);
    }
    if (number == GetACP() || !UseCodePage(number))
        return std::string(line);
    readCurrentFolders();
    std::vector<char*> argv{nullptr};
    for (std::string& argument : arguments)
        argv.push_back(argument.data());
    return joinCommandLine(int(argv.size()), argv.data());
}

}
