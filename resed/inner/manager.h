// The file manager, as the files of this library see it.
#pragma once

#include "base/display/resourceclients.h"
#include "resed/filemanager.h"
#include "resed/inner/texts.h"

#include <optional>

struct FileManagerState {
    HWND owner = 0;
    std::string editorName;
    uint32_t kinds = 0;
    bool isRaw = false;
    // Both while it is connected.
    HMODULE store = 0;
    ResourceClient* client = nullptr;
};

namespace resed {

struct Reply {
    ARG answer = 0;
    FilterError error = FilterError::None;
};

// connection.cpp
Reply request(FileManagerState& manager, const RESREF& resource, ClientRequest code, ARG first = 0, ARG second = 0);
// The button. 0, with a beep: the text could not be loaded, or the window is gone.
int showBox(const FileManagerState& manager, HWND window, const std::string& text, uint32_t style);
// Answers 0, as the caller will.
int complain(const FileManagerState& manager, Text text);

// chooser.cpp
std::string displayName(FileManagerState& manager, const RESREF& resource);
// The id is 0 when the book has none of the editor's types. Nothing: cancelled.
std::optional<RESREF> chooseResource(FileManagerState& manager, uint16_t book);
std::optional<std::string> askForName(const FileManagerState& manager);

}
