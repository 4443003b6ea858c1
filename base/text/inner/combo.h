// What the files of the combo box share. Its line is a field's; its items are a second text, one to a line.
// Items count from 0.
#pragma once

#include "base/model/arguments.h"
#include "base/model/textrecords.h"

#include <string>
#include <vector>

namespace base {

constexpr int noItem = -1;
constexpr int mostListLines = 32000;

inline bool isListOnly(OP box) { return fieldOf(box).selectsLines; }

// Items

// With CR LF between them.
std::string itemTextOf(OP box);
std::vector<std::string> itemsOf(OP box);
// Sorted, when the box asks for that.
Status storeItems(OP box, std::string_view text);
// Of those that agree with the pattern as far as both go: the one of its length, else the first.
int findItem(OP box, std::string_view pattern);

// The line

std::string lineTextOf(OP box);
// Leaves the selected item alone: it is what scripts have been told last.
Status showInLine(OP box, const std::string& text);
void selectItemOfLine(OP box);
// Unless the line still shows the selected item, that is the first which is all of the line's text, or none.
void followLine(OP box);
// Makes it the selected item and, if it wasn't, tells the scripts of the current instance. They may do anything.
void announceItem(OP box, int item, const std::string& text);
// A box that can't be typed in shows the focus by the highlight of its line.
void highlightLine(OP box, bool on);
void showButtonPressed(OP box, bool pressed);

// Cuts or stretches it to the height of one line, from its top. Those bounds are the saved ones then.
void fitToLine(OP box);
Status layOutAgain(OP box);

// The list that drops down

enum class MouseHeld : bool { No, Yes };
// In the window of the current instance. False: it stays closed.
bool openList(OP box, MouseHeld held);
bool isListOpen(OP box);
// No script hears of it. What the author has typed into the list becomes the items.
enum class TellFocus : bool { No, Yes };
void closeList(OP box, TellFocus tell);
// The window of a list that was closed and waits for its end.
void destroyHiddenList(OP box);
// Closes an open list with its current item as the user's choice.
void chooseFromList(OP box);

// The user, in the current instance

Result<ARG> pressComboBox(OP box, StoreMessage message, ARG point, ARG keys);
Result<ARG> keyToComboBox(OP box, StoreMessage message, ARG code, ARG keys);
Result<ARG> changeComboBoxFocus(OP box, ARG first, ARG second);

}
