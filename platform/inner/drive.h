// Drive letters and names as the disk has them, for the files of the layer that
// work with real paths.
#pragma once

#include "platform/types.h"

namespace platform {

// C: is "/", the others come from the layer's settings.
struct Drive {
    char letter;
    std::string folder;  // native, without a separator at its end: "" for "/"
    uint32_t type;       // as GetDriveType answers, 0: found out from the mount
};

// The native folder that a setting names: editors write it in UTF-8, scripts in the code page.
std::string folderInSettings(const std::string& folder);
const Drive* findDrive(char letter);
// The one with the longest folder that the native path lies in.
const Drive& driveOf(std::string_view nativePath);

// After a change of code page.
void readCurrentFolders();
// Libraries and programs in the program folder are shown as "X.DLL" and "X.EXE".
std::string shownName(const std::string& folder, const std::string& entry);

}
