// The job that prints plain text. Places are the printer's pixels, from the corner of its printable area.
#pragma once

#include "ext/shared/printing.h"

#include <memory>
#include <string>
#include <vector>

namespace ext {

struct TextJob {
    static constexpr int usualPoints = 10;
    static constexpr size_t longestName = 31;

    // Takes the context over, and begins with the usual margins.
    explicit TextJob(HDC context);
    ~TextJob();
    TextJob(const TextJob&) = delete;
    TextJob& operator=(const TextJob&) = delete;

    // Without a face: the printer's own font. Styles count by their first letters.
    void setFont(const std::string& face, int points, std::string_view styles, char separator);
    void newPage();
    void closeDialog();

    const HDC printer;
    const SIZE resolution, perInch;
    POINT offset;                  // of the printable area
    int left, top, width, height;  // of the text
    int position = 0;

    HFONT font = 0;
    HWND dialog = 0, disabledOwner = 0;
    bool cancelled = false;
};

// Null: none is open. Scripts may end it wherever messages are read, so who prints holds a copy.
extern std::shared_ptr<TextJob>& openJob;

enum class AbortDialog { None, Hidden, Shown };

// Starts document and first page, and makes it the open one.
int beginJob(std::shared_ptr<TextJob> job, const std::string& name, HWND owner, AbortDialog dialog);
// Without the blanks that they begin with; missing ones are empty.
std::vector<std::string> setupLines(const char* setup, size_t count);
std::vector<std::string> itemsOf(std::string_view text, char separator);
std::string_view withoutLeadingBlanks(std::string_view text);

}
