// Texts between the code page and Unicode, settings of the layer and errors of
// the kernel.

#include "platform/inner/wide.h"

#include "platform/inner/path.h"

#include <QString>

#include <cerrno>
#include <fstream>

namespace platform {

namespace {

// Code page 1252 from 0x80 to 0x9F; the others are their own character.
constexpr char16_t upperControls[32] = {
    0x20AC, 0x81, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D, 0x017D, 0x8F,
    0x90, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D, 0x017E, 0x0178};

}

// Each byte becomes exactly one UTF-16 unit, so lengths and positions stay the same: 0xE9 stays
// 0xE9, 0x80 becomes 0x20AC.
std::u16string Wide(std::string_view bytes)
{
    std::u16string text;
    for (const char c : bytes) {
        // char may be signed; without the cast 0x80 would be negative and miss the range test
        // below.
        const auto byte = uint8_t(c);
        text += byte >= 0x80 && byte < 0xA0 ? upperControls[byte - 0x80] : char16_t(byte);
    }
    return text;
}

// Goes back from Wide. What the code page lacks becomes "?", so only texts that came from it
// survive the round trip.
std::string Bytes(std::u16string_view text)
{
    std::string bytes;
    for (const char16_t c : text) {
        // The table comes first because its characters lie outside Latin-1: 0x201C is found at
        // index 19 and gives 0x80 + 19 = 0x93. A pair yields one "?", from its first half.
        const auto* found = std::find(upperControls, upperControls + 32, c);
        if (found != upperControls + 32)
            bytes += char(0x80 + (found - upperControls));
        else if (c < 0x80 || (c >= 0xA0 && c < 0x100))
            bytes += char(c);
        else if (c < 0xDC00 || c > 0xDFFF)      // the second half of a pair
            bytes += '?';
    }
    return bytes;
}

std::string Utf8(std::string_view bytes)
{
    return QString::fromStdU16String(Wide(bytes)).toStdString();
}

// Broken UTF-8 becomes U+FFFD in QString, and that becomes "?" in Bytes.
std::string FromUtf8(std::string_view text)
{
    return Bytes(QString::fromUtf8(text.data(), qsizetype(text.size())).toStdU16String());
}

// Reads the files anew at each call. The roaming folder goes before the program's, and the first
// match wins. Section and key must match to the letter, without spaces around "=". "key=" gives an
// empty text, not the default.
std::string LayerSetting(const char* section, const char* key, const char* otherwise)
{
    for (const std::string& folder : {FolderPath(Folder::Roaming) + "/Vellumia", FolderPath(Folder::Program)}) {
        std::ifstream file(folder + "/platform.ini");
        bool inside = false;
        for (std::string line; std::getline(file, line);) {
            if (line.starts_with('['))
                inside = line == "[" + std::string(section) + "]";
            else if (inside && line.starts_with(std::string(key) + "="))
                return line.substr(line.find('=') + 1);
        }
    }
    return otherwise;
}

// Whatever isn't listed, 0 included, becomes ERROR_ACCESS_DENIED, so ask only after a call has
// failed.
uint32_t ErrorOf(int errnoValue)
{
    switch (errnoValue) {
    case ENOENT: return ERROR_FILE_NOT_FOUND;
    case ENOTDIR: return ERROR_PATH_NOT_FOUND;
    case EMFILE: case ENFILE: return ERROR_TOO_MANY_OPEN_FILES;
    case ENOMEM: return ERROR_NOT_ENOUGH_MEMORY;
    case EXDEV: return ERROR_NOT_SAME_DEVICE;
    case EROFS: return ERROR_WRITE_PROTECT;
    case EEXIST: return ERROR_ALREADY_EXISTS;
    case EINVAL: return ERROR_INVALID_PARAMETER;
    case ENOSPC: case EDQUOT: case EFBIG: return ERROR_DISK_FULL;
    case ENOTEMPTY: return ERROR_DIR_NOT_EMPTY;
    case ENAMETOOLONG: return ERROR_FILENAME_EXCED_RANGE;
    case ENOTSUP: return ERROR_NOT_SUPPORTED;
    }
    return ERROR_ACCESS_DENIED;
}

}
