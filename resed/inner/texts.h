// The strings of this library (resources/strings.txt).
#pragma once

#include "common/types.h"
#include "platform/module.h"

namespace resed {

// textOf casts a value to the number it hands to LoadString, so each one must equal its string's
// number in the resources. Renumbering here alone makes a wrong text appear, or none.
enum class Text : uint16_t {
    None = 64,
    Bitmap = 65,
    Cursor = 66,
    Icon = 67,
    MenuBar = 68,
    Palette = 69,
    TypeAndName = 72,
    TypeAndId = 73,
    Choose = 74,
    Or = 75,
    Editing = 100,
    MenuLevel = 101,
    StoreName = 102,
    CloseBookEntry = 103,
    ConnectEntry = 104,
    DisconnectEntry = 105,
    OpenBookEntry = 106,
    SendEntry = 107,
    CommandLineMark = 108,
    BookExtension = 109,
    LibraryExtension = 110,
    Ready = 130,
    SaveChanges = 200,
    Dash = 1001,
    Untitled = 1002,
    MenuBarFilter = 1003,
    IconFilter = 1004,
    BookFilter = 1005,
    OpenTitle = 1006,
    SaveAsTitle = 1007,
    ChooseBookTitle = 1008,
    InvalidFile = 2003,
    NoMemory = 2004,
    NoFileDialog = 2007,
    CannotLock = 2008,
    FileNotFound = 2009,
    FileFailed = 2010,
    CannotConnect = 2011,
    CannotDisconnect = 2012,
    CannotOpenBook = 2013,
    CannotCloseBook = 2014,
    CannotOpenResource = 2015,
    ResourceGone = 2016,
    CannotUpdate = 2018,
};

// The strings and the status bar's window class belong to this library and not to the program that
// loaded it, so its module is looked up by name.
inline HMODULE thisModule() { return GetModuleHandle("VLRESED.DLL"); }
// Callers take an empty result as a missing string: askForPath and CreateMenuStatusBar then give
// up.
inline std::string textOf(Text text) { return LoadString(thisModule(), uint32_t(text)); }

}
