// Finds the file of a module and reads its version and exports without running it.
//
// The build puts version texts into a section of their own in each library and
// program: pairs of a key and a value, each ended by NUL.

#include "platform/file.h"
#include "platform/inner/module.h"
#include "platform/inner/path.h"
#include "platform/libraryfile.h"
#include "platform/module.h"
#include "platform/separators.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <elf.h>
#include <filesystem>
#include <fstream>

namespace platform {
namespace {

constexpr char versionSection[] = ".vlversion";

template<class T> bool readAt(std::ifstream& in, uint64_t place, T* data, size_t count)
{
    return in.seekg(std::streamoff(place))
        && in.read(reinterpret_cast<char*>(data), std::streamsize(count * sizeof(T)));
}

// The bytes of a section, if it has no more than that. No answer: the file is no library or program.
std::optional<std::string> sectionOf(const std::string& file, std::string_view wanted, uint64_t mostBytes)
{
    std::ifstream in(file, std::ios::binary);
    Elf64_Ehdr head;
    if (!readAt(in, 0, &head, 1) || std::memcmp(head.e_ident, ELFMAG, SELFMAG) != 0
        || head.e_ident[EI_CLASS] != ELFCLASS64 || head.e_shentsize != sizeof(Elf64_Shdr)
        || head.e_shstrndx >= head.e_shnum)
        return {};
    std::vector<Elf64_Shdr> sections(head.e_shnum);
    if (!readAt(in, head.e_shoff, sections.data(), sections.size()))
        return {};
    for (const Elf64_Shdr& section : sections) {
        std::string name(wanted.size() + 1, 0);
        if (!readAt(in, sections[head.e_shstrndx].sh_offset + section.sh_name, name.data(), name.size())) {
            in.clear();  // a short name at the end of the file
            continue;
        }
        if (name.c_str() != wanted || section.sh_size > mostBytes)
            continue;
        std::string bytes(section.sh_size, 0);
        return readAt(in, section.sh_offset, bytes.data(), bytes.size()) ? bytes : "";
    }
    return "";
}

// "" when the file has none.
std::string versionTexts(const std::string& file) { return sectionOf(file, versionSection, 65536).value_or(""); }

std::string_view textOf(std::string_view texts, std::string_view key)
{
    for (size_t at = 0; at < texts.size() && texts[at];) {
        const std::string_view found = texts.substr(at, texts.find('\0', at) - at);
        at += found.size() + 1;
        const std::string_view value = texts.substr(std::min(at, texts.size()));
        const std::string_view text = value.substr(0, value.find('\0'));
        if (found.size() == key.size() && strncasecmp(found.data(), key.data(), key.size()) == 0)
            return text;
        at += text.size() + 1;
    }
    return {};
}

// What GetFileVersionInfo fills; the texts follow, closed by two NULs.
struct VersionBlock {
    uint32_t size;
    VS_FIXEDFILEINFO fixed;
    uint16_t language, codePage;
};

}

std::string libraryName(std::string_view name)
{
    const std::string_view last = name.substr(FindLastSeparator(name) + 1);
    if (last.ends_with('.'))
        return std::string(name.substr(0, name.size() - 1));
    return std::string(name) + (last.find('.') == last.npos ? ".DLL" : "");
}

std::string libraryFile(const std::string& name)
{
    std::string path = name;
    if (FindLastSeparator(name) == name.npos) {
        // Otherwise a book's folder could bring its own copy of one of our libraries.
        const bool own = strncasecmp(name.c_str(), "VL", 2) == 0;
        path = own ? DrivePath(FolderPath(Folder::Program)) + "\\" + name : SearchPath(ProgramFolders().c_str(), name);
    }
    const std::string file = path.empty() ? "" : NativePath(path);
    std::error_code error;
    if (std::filesystem::is_regular_file(file, error))
        return file;
    if (path.empty() || !file.empty())
        SetLastError(ERROR_MOD_NOT_FOUND);
    return "";
}

std::optional<bool> FileExportsFunction(const char* file, const char* function)
{
    constexpr uint64_t mostBytes = 64 << 20;
    const std::string found = libraryFile(libraryName(file));
    const auto symbols = sectionOf(found, ".dynsym", mostBytes), names = sectionOf(found, ".dynstr", mostBytes);
    if (!symbols || !names)
        return {};
    // A name of C++ has its length in front, and its parameters behind.
    const std::string decorated = "_Z" + std::to_string(std::strlen(function)) + function;
    for (size_t at = 0; at + sizeof(Elf64_Sym) <= symbols->size(); at += sizeof(Elf64_Sym)) {
        Elf64_Sym symbol;
        std::memcpy(&symbol, symbols->data() + at, sizeof symbol);
        if (symbol.st_shndx == SHN_UNDEF || symbol.st_name >= names->size())
            continue;
        const char* const name = names->c_str() + symbol.st_name;
        if (std::strcmp(name, function) == 0 || std::strncmp(name, decorated.c_str(), decorated.size()) == 0)
            return true;
    }
    return false;
}

uint32_t GetFileVersionInfoSize(const char* file, uint32_t* zero)
{
    if (zero)
        *zero = 0;
    const std::string found = libraryFile(file ? file : "");
    const size_t texts = found.empty() ? 0 : versionTexts(found).size();
    if (texts == 0) {
        SetLastError(ERROR_RESOURCE_TYPE_NOT_FOUND);
        return 0;
    }
    return uint32_t(sizeof(VersionBlock) + texts + 2);
}

bool GetFileVersionInfo(const char* file, uint32_t, uint32_t size, void* block)
{
    const uint32_t needed = GetFileVersionInfoSize(file);
    if (needed == 0)
        return false;
    if (size < needed) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return false;
    }
    const std::string texts = versionTexts(libraryFile(file));
    VersionBlock head{needed, {}, 0x409, 1252};
    unsigned numbers[4] = {};
    const std::string version(textOf(texts, "FileVersion"));
    std::sscanf(version.c_str(), "%u.%u.%u.%u", &numbers[0], &numbers[1], &numbers[2], &numbers[3]);
    head.fixed.dwFileVersionMS = head.fixed.dwProductVersionMS = MAKELONG(numbers[1], numbers[0]);
    head.fixed.dwFileVersionLS = head.fixed.dwProductVersionLS = MAKELONG(numbers[3], numbers[2]);
    char* const out = static_cast<char*>(block);
    std::memcpy(out, &head, sizeof head);
    std::memset(out + sizeof head, 0, needed - sizeof head);
    std::memcpy(out + sizeof head, texts.data(), std::min(texts.size(), needed - sizeof head - 2));
    return true;
}

bool VerQueryValue(const void* block, const char* what, void** value, uint32_t* length)
{
    const auto* const head = static_cast<const VersionBlock*>(block);
    const std::string_view texts(static_cast<const char*>(block) + sizeof *head, head->size - sizeof *head);
    const auto found = [&](const void* place, size_t size) {
        *value = const_cast<void*>(place);
        if (length)
            *length = uint32_t(size);
        return true;
    };
    if (std::strcmp(what, "\\") == 0)
        return found(&head->fixed, sizeof head->fixed);
    if (strcasecmp(what, "\\VarFileInfo\\Translation") == 0)
        return found(&head->language, 4);

    char prefix[64];
    const int prefixLength =
        std::snprintf(prefix, sizeof prefix, "\\StringFileInfo\\%04x%04x\\", head->language, head->codePage);
    if (strncasecmp(what, prefix, prefixLength) == 0)
        if (const std::string_view text = textOf(texts, what + prefixLength); text.data())
            return found(text.data(), text.size() + 1);
    SetLastError(ERROR_RESOURCE_TYPE_NOT_FOUND);
    return false;
}

}
