// Lists of files as scripts get them.

#include "util/inner/filelist.h"

#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/inner/files.h"
#include "util/inner/paths.h"

#include <algorithm>
#include <tuple>
#include <vector>

namespace util {
namespace {

// Turns a pattern, a filter and an order into one text of file names with line breaks between
// them. readOrder and readAttributes translate the letters of a script into fields of the request.
// listFiles then walks the matches, keeps what isWanted accepts, sorts by before and joins the
// names. Once the names pass the limit set here the walk stops, and the caller gets a code instead
// of a cut list.
constexpr size_t longestList = 65520;

// Takes what follows the last dot: "a.tar.gz" gives "gz". Without a dot, or with one at the end,
// the result is empty.
std::string_view extensionOf(std::string_view name)
{
    const size_t dot = name.rfind('.');
    return dot == name.npos ? std::string_view() : name.substr(dot + 1);
}

bool isWanted(const FileListRequest& request, const FindData& file)
{
    const bool isFolder = file.attributes & FILE_ATTRIBUTE_DIRECTORY;
    if (request.kind == FileListRequest::FoldersOnly && !isFolder)
        return false;
    // A folder gets into a list of files if the request has the directory bit, which the letter D
    // sets.
    if (request.kind == FileListRequest::FilesOnly && isFolder && !(request.attributes & FILE_ATTRIBUTE_DIRECTORY))
        return false;
    // Archived files and those that can't be written are not special.
    constexpr uint32_t special = FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM | FILE_ATTRIBUTE_DIRECTORY;
    constexpr uint32_t ordinary = FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_ARCHIVE;
    // The bits asked for must all be there: H with S takes files that are both hidden and system.
    // In a list of files, one that is read-only or archived gets in regardless.
    const uint32_t asked = request.attributes & special;
    return request.attributes == 0 || (file.attributes & asked) == asked
        || (request.kind == FileListRequest::FilesOnly && file.attributes & ordinary);
}

bool before(FileListRequest::Order order, const FindData& a, const FindData& b)
{
    int difference = 0;
    if (order == FileListRequest::ByExtension)
        difference = lstrcmpi(extensionOf(a.name), extensionOf(b.name));
    else if (order == FileListRequest::BySize)
        difference = a.size < b.size ? -1 : a.size > b.size;
    else if (order == FileListRequest::ByDate)
        difference = CompareFileTime(&a.lastWrite, &b.lastWrite);
    // Equal sizes, dates or extensions fall back on the name. ByName leaves the difference at 0
    // and so comes here directly.
    return (difference ? difference : lstrcmpi(a.name, b.name)) < 0;
}

}

void readOrder(std::string_view option, FileListRequest* request)
{
    request->descending = option.starts_with('-');
    if (request->descending)
        option.remove_prefix(1);
    // The place in "NESD" plus one is cast to the enum, so the enum must follow these letters:
    // "-s" is descending, stands at place 2 and gives Order(3).
    const size_t order =
        option.empty() ? std::string_view::npos : std::string_view("NESD").find(char(option[0] & ~0x20));
    request->order = order == std::string_view::npos ? FileListRequest::AsFound : FileListRequest::Order(order + 1);
}

bool readAttributes(std::string_view letters, uint32_t* attributes)
{
    *attributes = 0;
    for (const char c : letters) {
        switch (c & ~0x20) {
        case 'A':
            *attributes |= FILE_ATTRIBUTE_ARCHIVE;
            break;
        case 'D':
            *attributes |= FILE_ATTRIBUTE_DIRECTORY;
            break;
        case 'H':
            *attributes |= FILE_ATTRIBUTE_HIDDEN;
            break;
        case 'R':
            *attributes |= FILE_ATTRIBUTE_READONLY;
            break;
        case 'S':
            *attributes |= FILE_ATTRIBUTE_SYSTEM;
            break;
        default:
            // The mask turns a comma, 0x2C, into 0x0C, which no case catches, so the unmasked
            // character is compared.
            if (c != ',')
                return false;
        }
    }
    return true;
}

FileCode listFiles(const FileListRequest& request, std::string* list)
{
    list->clear();
    std::string pattern(request.pattern);
    // A folder or a bare drive stands for everything in it: "C:" becomes "C:*.*".
    if (EndsInSeparator(pattern) || pattern.ends_with(':'))
        pattern += "*.*";

    FindData file;
    const HANDLE search = FindFirstFile(pattern, &file);
    if (search == INVALID_HANDLE_VALUE)
        return lastFileCode();
    std::vector<FindData> files;
    size_t length = 0;
    do {
        // In a do loop, continue goes on to the condition, so the next match is still fetched.
        if (!isWanted(request, file))
            continue;
        // Two for the line break. The last name is charged for one as well, so two names of five
        // letters count 14 though their text has 12.
        length += file.name.size() + 2;
        files.push_back(file);
    } while (length <= longestList && FindNextFile(search, &file));
    FindClose(search);
    if (length > longestList)
        return FILE_LONG_LIST;

    if (request.order != FileListRequest::AsFound)
        std::ranges::stable_sort(files, [&](const FindData& a, const FindData& b) {
            // Swapping the arguments keeps this a strict order, which the sort requires; negating
            // the result would make equal files precede each other.
            return request.descending ? before(request.order, b, a) : before(request.order, a, b);
        });
    for (const FindData& f : files)
        list->append(list->empty() ? "" : "\r\n").append(f.name);
    return FILE_DONE;
}

}
