// Command lines as texts and as arguments. Both ways lead back to each other, so
// a program of the system sees the line that another one wrote.

#include "platform/codepage.h"
#include "platform/inner/drive.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/inner/program.h"
#include "platform/inner/wide.h"
#include "platform/text.h"

#include <QUrl>

#include <sys/stat.h>

#include <algorithm>
#include <cctype>
#include <utility>

namespace platform {
namespace {

// The name of a book or URL may come from anywhere. It must not end where it likes and go on as a switch.
std::string asOneWord(std::string text)
{
    bool inside = false, isOneWord = !text.empty();
    for (const char c : text) {
        inside = inside != (c == '"');
        isOneWord = isOneWord && (inside || !std::isspace(uint8_t(c)));
    }
    if (isOneWord && !inside)
        return text;
    const std::string_view mark = text.find("://") == text.npos ? "" : "%22";
    for (size_t at = 0; (at = text.find('"', at)) != text.npos;)
        text.replace(at, 1, mark);
    // The value of a switch may have blanks: -SYS:PG="My page".
    const size_t sign = text.find_first_of("= \t\n\v\f\r");
    const bool isSwitch = text.starts_with('-') && sign != text.npos && text[sign] == '=';
    text.insert(isSwitch ? sign + 1 : 0, 1, '"');
    return text + '"';
}

// The letters of a URL are the same in each code page.
std::string withEscapedUrl(std::string_view argument)
{
    std::string text;
    const bool isUrl = argument.find("://") != argument.npos;
    for (const char c : argument)
        text += isUrl && uint8_t(c) > 127 ? Format("%%%02X", unsigned(uint8_t(c))) : std::string(1, c);
    return text;
}

}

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
        std::string argument = argv[i];
        if (argument.starts_with("file://"))
            argument = QUrl(QString::fromStdString(argument)).toLocalFile().toStdString();
        struct stat state;
        // A switch ("/P") may look like a path; only a file that exists is one. A file may be named like a switch, too.
        // But whoever puts one into a folder must not take "-SYS:S", "http://…" or "C:\…" from those who open his books.
        const bool isSwitchOrAddress =
            argument.find(argument.starts_with('-') ? ":" : "://") != argument.npos || argument.find(":\\") == 1;
        const bool isFile = !isSwitchOrAddress && stat(argument.c_str(), &state) == 0 && S_ISREG(state.st_mode);
        const bool needsFolder = argument.find('/') != argument.npos || argument.starts_with('-');
        line += (i > 1 ? " " : "")
            + asOneWord(!isFile           ? FromUtf8(withEscapedUrl(argument))
                            : needsFolder ? DrivePath(argument)
                                          : FileNameFromUtf8(argument));
    }
    return line;
}

std::string ForAnyCodePage(std::string_view argument)
{
    if (std::ranges::all_of(argument, [](char c) { return uint8_t(c) < 128; }))
        return std::string(argument);
    const std::string file = NativePath(argument);
    struct stat state;
    return stat(file.c_str(), &state) == 0 && S_ISREG(state.st_mode) ? file : Utf8(argument);
}

std::string ChangeCodePage(uint32_t number, std::string_view line)
{
    std::vector<std::string> arguments = splitCommandLine(line, For::OwnProgram);
    for (std::string& argument : arguments)
        argument = ForAnyCodePage(argument);
    if (number == GetACP() || !UseCodePage(number))
        return std::string(line);
    readCurrentFolders();
    std::vector<char*> argv{nullptr};
    for (std::string& argument : arguments)
        argv.push_back(argument.data());
    return joinCommandLine(int(argv.size()), argv.data());
}

}
