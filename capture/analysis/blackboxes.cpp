// Windows whose inside can't be known, and which get an object of their own in each step.

#include "capture/inner/mapping.h"

#include "capture/inner/texts.h"
#include "common/wholefile.h"
#include "util/config.h"

#include <ranges>

namespace capture {
namespace {

// Decides which windows count as black boxes. The class names come from a file with one name per
// line or, when that gives nothing to read, from a setting separated by commas; namesIn turns
// either into UTF-8 names. A window then counts when its class is listed, has a fixed marker in
// its name, or is one of a few edit classes in a command bar.
constexpr size_t longestSetting = 1027;

BlackBoxList namesIn(std::string_view text, char separator)
{
    BlackBoxList list;
    for (const auto piece : std::views::split(text, separator)) {
        std::string_view name(piece.begin(), piece.end());
        // Lines may end in CR LF, and with the CR left on no class name would match.
        if (name.ends_with('\r'))
            name.remove_suffix(1);
        if (!name.empty())
            list.insert(utf8OfSystemText(name));
    }
    return list;
}

}

BlackBoxList LoadBlackBoxList(const std::string& file)
{
    if (const auto bytes = readWholeFile(file))
        return namesIn({reinterpret_cast<const char*>(bytes->data()), bytes->size()}, '\n');
    char setting[longestSetting + 1] = "";
    GetVlkIniProfileString("Simulation Capture", "BlackBoxClasses", "", setting, sizeof setting);
    return setting == std::string_view("NONE") ? BlackBoxList() : namesIn(setting, ',');
}

bool IsBlackBoxWindow(const BlackBoxList& list, const std::string& windowClass, bool isInCommandBar)
{
    constexpr std::string_view edits[] = {"RichEdit20W", "Edit", "RichEdit", "RichEdit20A", "RICHEDIT50W"};
    return list.contains(windowClass) || windowClass.find("bosa_sdm_") != windowClass.npos
        || (isInCommandBar && std::ranges::count(edits, windowClass));
}

}
