// The last document of the printer "PDF", read back. Places are the printer's pixels; sheets count from 1.
#pragma once

#include <string>

namespace scenarios {

// With one blank between each two.
std::string wordsOf(const std::string& text);

// "2 sheets of 595,842", or "nothing".
std::string printedSheets();
// Sheet 0: all of them.
std::string printedWords(int sheet);
// "left,right"
std::string printedPlace(const std::string& word);
// "red,green,blue"
std::string printedPixel(int sheet, int x, int y);

}
