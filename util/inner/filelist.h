// Lists of files as scripts get them: names, one a line.
#pragma once

#include "util/paths.h"

#include <string>
#include <string_view>

namespace util {

struct FileListRequest {
    enum Kind { All, FoldersOnly, FilesOnly };
    enum Order { AsFound, ByName, ByExtension, BySize, ByDate };

    std::string_view pattern;  // a folder stands for all that it holds
    Kind kind = All;
    uint32_t attributes = 0;  // of those wanted; 0: any
    Order order = AsFound;
    bool descending = false;
};

// "N", "E", "S" or "D", behind "-" when the order is reversed; others: as found.
void readOrder(std::string_view option, FileListRequest* request);
// Letters A, D, H, R and S; false for any other.
bool readAttributes(std::string_view letters, uint32_t* attributes);

FileCode listFiles(const FileListRequest& request, std::string* list);

}
