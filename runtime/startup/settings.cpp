// The settings that the runtime starts with: the product's own, and the desktop's.

#include "platform/settings.h"
#include "base/objfile/objfile.h"
#include "base/store/screen.h"
#include "base/value/value.h"
#include "common/result.h"
#include "platform/desktoppath.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/separators.h"
#include "runtime/books/saving.h"
#include "runtime/books/systembooks.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/startup/inner/start.h"
#include "runtime/viewers/needs.h"
#include "util/config.h"
#include "util/language.h"
#include "util/startupbook.h"
#include "util/systemfolders.h"

#include <ranges>

namespace runtime {

// Turns the product's settings and the desktop's into fields of the shared state, and names of
// system books into a list of those that can be found. The names from the command line and the
// folder of the start are kept here between calls. So setStartupSystemBook has to run before
// startupSystemBooks, or before ReadStartupSettings with AfterReset, which calls it.
State state;

namespace {

constexpr size_t longestList = 1024;
// The upper limit holds for width and height, the lower one for the height alone: a width may go
// down to 1.
constexpr int largestPage = 31680, lowestPage = 144;

std::string extraSystemBook, startFolder;  // the names count from there, too

// A missing key and an empty value both give "", so callers treat them alike. Longer values are
// cut to longestList characters.
std::string setting(const char* key)
{
    char text[longestList + 1] = "";
    GetVlkIniProfileString(productSection, key, "", text, sizeof text);
    return text;
}

// Only the first letter counts: "True" and "t" are true, while "1", "yes" and "" are false.
bool isTrue(const std::string& text) { return text.starts_with('t') || text.starts_with('T'); }

// "": no book has the name. One with a folder counts from where the reader was started before it counts from the book's
// folder, where a stranger could bring one of that name.
std::string findSystemBook(const std::string& name)
{
    const bool hasFolder = FindLastSeparator(name) != name.npos;
    const bool isWhole = name.starts_with('\\') || name.find(':') == 1;
    // With the start folder C:\work, "lib\a.vlk" becomes C:\work\lib\a.vlk. A whole path stays as
    // it is, and both rounds of the loop then try the same name.
    const std::string fromStart = isWhole ? name : GetFullPathName(startFolder + "\\" + name);
    for (const std::string& book : {hasFolder ? fromStart : name, hasFolder ? name : fromStart}) {
        char found[MAX_PATH + 1] = "";
        const bool isFile = FileInWinPath(book.c_str(), nullptr, found);
        // Asked even when no file was found, then with the name as it stands. A bare name that
        // succeeds in the first round is returned bare, without the folder where it was found.
        if (ask(ObjBookVersion, isFile ? found : book.c_str()))
            return isFile && hasFolder ? GetFullPathName(found) : book;
    }
    return "";
}

// Without those that no book has.
std::string validOnes(const std::string& names)
{
    std::vector<std::string> items;
    for (const auto item : std::views::split(names, ','))
        items.emplace_back(item.begin(), item.end());
    std::string valid;
    // Each name is looked up again here, because its path is needed and the user is told of every
    // one that fails.
    for (const std::string& name : namesOfItems(items, [](const auto& name) { return !findSystemBook(name).empty(); }))
        if (const std::string book = findSystemBook(name); !book.empty())
            valid += (valid.empty() ? "" : ",") + book;
        else
            RuntimeMessageBox(RuntimeText::SystemBookNotFound, MB_ICONEXCLAMATION, {DesktopPath(name)});
    return valid;
}

int pageLength(const char* key, int least, int otherwise)
{
    // Five characters keep the number at 99999 or less. A length out of range is replaced, not
    // clamped: 40000 gives the usual length, not 31680.
    const int length = IntegerOfText(setting(key).substr(0, 5));
    return length >= least && length <= largestPage ? length : otherwise;
}

}

bool offersToSave() { return state.changesDb && mayWriteBooks(); }

// The system's own, but not bold, as the language wants it.
FDESC startFont()
{
    constexpr int stockKind = 16, textKind = 17;
    const HDC screen = CreateCompatibleDC(0);
    const HFONT stock = CreateLocalizedFontFromStockFont(stockKind, SYSTEM_FONT);
    // The measures and the face name below are those of the font selected here.
    SelectObject(screen, stock);
    TEXTMETRIC metrics{};
    GetTextMetrics(screen, &metrics);
    // A negative height means that of the characters without the leading: a height of 16 with a
    // leading of 3 gives -13, which is then scaled by onePixelY.
    LOGFONT wanted{.lfHeight = (metrics.tmInternalLeading - metrics.tmHeight) * storeScreen.onePixelY,
                   .lfWeight = FW_NORMAL,
                   .lfPitchAndFamily = VARIABLE_PITCH | FF_SWISS};
    LocalizeLogFont(textKind, &wanted);
    FDESC font{
        .size = int16_t(wanted.lfHeight), .pitchAndFamily = wanted.lfPitchAndFamily, .charset = wanted.lfCharSet};
    font.setFace(GetTextFace(screen));
    // The screen goes first, as a font can't be deleted while it is selected.
    DeleteDC(screen);
    DeleteObject(stock);
    return font;
}

void setStartupSystemBook(std::string names)
{
    extraSystemBook = std::move(names);
    // Taken at once, because relative names would mean something else after a change of the
    // current folder.
    startFolder = GetCurrentDirectory();
}

const std::string& systemBooksOfCommandLine() { return extraSystemBook; }

std::string startupSystemBooks()
{
    const std::string extra = validOnes(extraSystemBook), own = validOnes(setting("startupSysBooks"));
    if (state.starting)
        extraSystemBook = extra;  // the next reader gets them as they were found here
    return extra + (extra.empty() || own.empty() ? "" : ",") + own;
}

std::string startBook()
{
    const std::string name = StartupBook();
    if (name.empty())
        return "";
    char found[MAX_PATH + 1] = "";
    return FileInWinPath(ChangeFileExtension(name, runtimeText(RuntimeText::DefaultExtension)).c_str(), nullptr, found)
        ? found
        : "";
}

bool ReadStartupSettings(SettingsToRead which)
{

    // An empty setting leaves the present value alone, unlike startupGifInterlaced below, which
    // then becomes false.
    if (which != SettingsToRead::AfterSystemChange)
        if (const std::string drawDirect = setting("startupDrawDirect"); !drawDirect.empty())
            state.drawDirect = isTrue(drawDirect);
    state.mouseButtonsSwapped = AsciiLower(GetProfileString("Windows", "SwapMouseButtons", "N")).starts_with('y');
    const bool countryIsMetric =
        GetProfileInt(runtimeText(RuntimeText::CountrySection).c_str(), runtimeText(RuntimeText::MeasureKey).c_str(), 1)
        == 0;
    const std::string units = AsciiLower(setting("startupUnits"));
    // A setting overrules the country: any text but "metric" means other units.
    state.metricUnits = units.empty() ? countryIsMetric : units == "metric";
    state.gifInterlaced = isTrue(setting("startupGifInterlaced"));
    state.idleDelay = 1;
    // The defaults of a fresh State, not the sizes in use, so a setting that was removed has no
    // effect after the next reading.
    const SIZE usual = State().newPageSize;
    state.newPageSize = {pageLength("startupWidth", 1, usual.cx), pageLength("startupHeight", lowestPage, usual.cy)};

    VALUE books;
    // Only a reset looks for the system books again; otherwise the answer is true.
    return which != SettingsToRead::AfterReset
        || (newString(&environment, &books, startupSystemBooks()) && SetSystemBooks(books));
}

}
