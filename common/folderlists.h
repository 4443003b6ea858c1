// Lists of folders, parted by ";", in which media are looked for.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

// A folder that is put into a list may have the mark in its name, and has another there, which no name holds.
constexpr char folderMark = ';', markInFolderName = '\x1F';

inline std::string folderForList(std::string folder)
{
    std::ranges::replace(folder, folderMark, markInFolderName);
    return folder;
}

// Those that have a name.
inline std::vector<std::string> foldersIn(std::string_view list)
{
    std::vector<std::string> folders(1);
    for (const char c : list)
        if (c == folderMark)
            folders.emplace_back();
        else
            folders.back() += c == markInFolderName ? folderMark : c;
    std::erase(folders, "");
    return folders;
}
