// The steps of start-up, for the files of startup/.
#pragma once

#include "common/types.h"
#include "platform/window.h"

#include <optional>
#include <string>
#include <variant>

namespace runtime {

// What the "SYS:" switches of a command line say.
struct Switches {
    HWND hostWindow = 0;
    bool launched = false;
    bool secure = false;
    std::variant<std::monostate, uint16_t, std::string> firstPage;  // by position from 0, or by name
    std::string systemBook;
    std::string rest;                           // the command line without them
    bool trusting = false;                      // not secure, and said so
    POINT place{CW_USEDEFAULT, CW_USEDEFAULT};  // of the main window, unless the book says where
};

// Nothing: a variable of the environment could not be set.
std::optional<Switches> ParseSystemSwitches(std::string_view commandLine);

// The first word, without its quotes.
std::string bookNameIn(std::string_view commandLine);

// Before all others in the list of system books.
void setStartupSystemBook(std::string names);
// The valid ones among those that the command line and the settings name. The user hears of the others.
std::string startupSystemBooks();
// Those of the command line, for the next reader.
const std::string& systemBooksOfCommandLine();
// The full path of the book that the settings name; "" when there is none.
std::string startBook();

// What readers send each other for a book that the user starts once more. One that trusts the book isn't what somebody
// wants who doesn't. "": there is no such file, or nobody would see a window.
std::string requestToShow(const std::string& book, bool secureMode);
// Hears it from others, as the main window does later.
HWND listenDuringStart(const std::string& request);
// Another one of the user has come to the front with the book, or with what it asks him before.
bool isShownByOtherReader(const std::string& request);

// Before the first book opens.
void setGuards();

bool registerWindowMessages();
// Display metrics, window classes, clipboard formats and the store.
bool InitFirstInstance();
bool CreateMainFrameWindow(HWND host, POINT place);

// Sends the registered message of this name to the program that has launched us, if there is one.
void tellHost(const char* message, WPARAM wParam = 0);

}
