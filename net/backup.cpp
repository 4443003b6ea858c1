// Copies of books, made before they change. "MaxBackups" says how many: the
// newest ends in ".bak", older ones in ".001", ".002" ...

#include "net/inner/files.h"

#include "platform/choose.h"
#include "platform/file.h"
#include "platform/filerights.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/config.h"
#include "util/language.h"

#include <string>
#include <vector>

namespace net {
namespace {

constexpr std::string_view backupEnding = ".bak";

std::string_view fileNameOf(std::string_view path) { return path.substr(FindLastSeparator(path) + 1); }

// The newest has number 0.
std::string backupName(const std::string& base, int number)
{
    return base + (number == 0 ? std::string(backupEnding) : Format(".%03d", number));
}

// Makes room for a new one: each moves on by one place, the oldest goes.
bool rotate(const std::string& base, int count)
{
    if (count > 1)
        DeleteFile(backupName(base, count - 1));
    for (int i = count - 2; i >= 0; i--)
        if (fileExists(backupName(base, i).c_str()) && !MoveFile(backupName(base, i), backupName(base, i + 1)))
            return false;
    return true;
}

bool copyWhole(HANDLE from, HANDLE to)
{
    std::vector<char> block(65534);
    if (SetFilePointer(from, 0, FILE_BEGIN) < 0)
        return false;
    for (;;) {
        uint32_t read = 0, written = 0;
        if (!ReadFile(from, block.data(), uint32_t(block.size()), &read))
            return false;
        if (read == 0)
            return true;
        if (!WriteFile(to, block.data(), read, &written) || written != read)
            return false;
    }
}

// The old ones are touched only when the new one is complete.
bool copyTo(const std::string& base, ObjFileStream& stream, int count)
{
    if (backupName(base, count - 1).size() >= MAX_PATH)
        return false;
    stream.filePosition = unknownPosition;
    return ReplaceFile(backupName(base, 0), [&](HANDLE file) {
        PassOnRights(stream.file, file);
        return copyWhole(stream.file, file) && rotate(base, count);
    });
}

void tellNoBackup(std::string_view fileName)
{
    // Only the user-interface thread knows which window the user works with.
    CallOnUiThread([&] {
        MessageBox(GetActiveWindow(), Format(localizedString(1270), fileName).c_str(), localizedString(275).c_str(),
                   MB_SYSTEMMODAL | MB_ICONHAND);
    });
}

}

bool backUp(ObjFileStream& stream)
{
    const int count = GetVlkIniProfileInt("Vellumia", "MaxBackups", 0);
    const std::string path = stream.path;
    const std::string ending = path.substr(std::min(path.size(), path.find_last_of(".\\/:")));
    if (stream.file == INVALID_HANDLE_VALUE || count < 1 || AsciiCompare(ending, backupEnding) == 0)
        return true;

    char folder[MAX_PATH] = "";
    GetVlkIniProfileString("Vellumia", "BackupDirectory", "", folder, sizeof folder);
    if (*folder) {
        const bool closed = EndsInSeparator(folder);
        if (copyTo(std::string(folder) + (closed ? "" : "\\") + std::string(fileNameOf(path)), stream, count))
            return true;
    }
    if (copyTo(path, stream, count))
        return true;
    tellNoBackup(fileNameOf(path));
    return false;
}

}
