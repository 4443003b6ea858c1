// Dialogs about scripts that have failed. No error may be pending while they are open.
#pragma once

#include <string>

// "Expanded Error Information": the error's text, and its place, which is shortened to fit.
void ExpandedErrorDialog(const std::string& why, const std::string& where);

// "Dead Script Detected": a script is too old to run, and has no text to be compiled from. True: it is to go.
bool DeadScriptDialog(const std::string& why);
