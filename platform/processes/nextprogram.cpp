// The one process hands an open file to the next, and tells its number in a variable that only the user can read.

#include "platform/nextprogram.h"

#include "platform/codepage.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/inner/program.h"
#include "platform/module.h"
#include "platform/process.h"

#include <fcntl.h>
#include <filesystem>
#include <sstream>
#include <unistd.h>

#include <cstdlib>
#include <utility>

namespace platform {
namespace {

// Carries a book's URL, place and open file over into a new start of the same program. A
// HandedBook keeps the file open; StartAnew writes its number and the texts into one variable, a
// line for each, and startProgram passes both on. In the new process TakeHandedBook uses the
// variable up, copies the file into a fresh folder and closes it.
constexpr char variableName[] = "VELLUMIA_BOOK";

// A file of its own folder, as each download has one.
std::string storeCopy(const std::string& descriptor, const std::string& name)
{
    std::string folder = FolderForCopies() + "/handed-XXXXXX";
    if (!mkdtemp(folder.data()))
        return "";
    const std::string path = folder + '/' + name;
    std::error_code failed;
    // Through /proc the file is opened anew: the copy begins at its first byte wherever the
    // descriptor stands, even if the old name is gone.
    std::filesystem::copy_file("/proc/self/fd/" + descriptor, path, failed);
    return failed ? "" : DrivePath(path);
}

}

HandedBook::HandedBook(std::string url, std::string place, std::string_view copy)
    : url_(std::move(url)), place_(std::move(place))
{
    const std::filesystem::path path = NativePath(copy);
    name_ = path.filename();
    file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
}

HandedBook& HandedBook::operator=(HandedBook&& other) noexcept
{
    // Swapping leaves one owner for each descriptor: the old file goes to other, whose destructor
    // closes it.
    std::swap(url_, other.url_);
    std::swap(place_, other.place_);
    std::swap(name_, other.name_);
    std::swap(file_, other.file_);
    return *this;
}

HandedBook::~HandedBook()
{
    if (file_ >= 0)
        close(file_);
}

uint32_t StartAnew(const std::vector<std::string>& arguments, uint32_t show, const HandedBook& book)
{
    std::vector<std::string> native;
    for (const std::string& argument : arguments)
        native.push_back(ForAnyCodePage(argument));
    const std::string told = Format("%s=%d\n%s\n%s\n%s", variableName, book.file_, book.url_, book.place_, book.name_);
    const ForNextProgram further{.variable = book.url_.empty() ? "" : told, .file = book.file_};
    constexpr uint32_t done = 33;
    return startProgram(NativePath(GetModuleFileName(0)), native, {}, show, further) ? done : GetLastError();
}

ReceivedBook TakeHandedBook()
{
    const char* const told = std::getenv(variableName);
    std::istringstream lines(told ? told : "");
    unsetenv(variableName);  // what is started from here gets none of it
    std::string descriptor, url, place, name;
    if (!std::getline(lines, descriptor) || !std::getline(lines, url))
        return {};
    std::getline(lines, place);
    std::getline(lines, name);
    const int file = std::atoi(descriptor.c_str());
    // Numbers 0 to 2 are the standard streams, and atoi gives 0 for text without a number. A file
    // that couldn't be opened arrives as -1: then the URL comes back with an empty copy.
    const std::string copy = file > STDERR_FILENO && !name.empty() ? storeCopy(descriptor, name) : "";
    if (file > STDERR_FILENO)
        close(file);
    if (!copy.empty())
        NotePlaceOfDownload(copy, place);
    return {url, copy};
}

}
