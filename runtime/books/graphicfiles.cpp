// Reading a picture from a file. A filter library is loaded for one file, and freed again.

#include "runtime/books/graphicimport.h"

#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "base/model/picture.h"
#include "base/store/trust.h"
#include "common/wholefile.h"
#include "filter/graphic/graphicfilter.h"
#include "generated/scripterror.h"
#include "platform/memory.h"
#include "platform/metafile.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"
#include "util/config.h"
#include "util/paths.h"

#include <ranges>

namespace runtime {
namespace {

// Turns a picture file into a GRAPHICIMPORT and lists the kinds of files that can be read so.
// LoadGraphicFile clears the result, then load chooses by extension: bitmaps go out as a resource
// request, placeable metafiles are parsed here, and the rest go to a library that findFilter
// picks. That lookup walks the table of BuildGraphicFilterTable, so the order of the table decides
// which library wins. The handles in a filled result are the caller's until FreeGraphicImport
// takes them back.
constexpr char filterSection[] = "Graphic Filters";
// The three kinds read here count towards the 100, which leaves 97 for filters; the two closing
// lines of the table come on top.
constexpr size_t mostKinds = 100, longestKeyList = 12900, longestFilterEntry = 129;
constexpr size_t placeableHeaderSize = 22;
// All but the last are followed by the text of their pattern.
constexpr RuntimeText bitmapFiles{1072}, dibFiles{1074}, metafiles{1076}, allFiles{1121}, allGraphicFiles{1339};
// Behind those of the settings, which so may name another library.
constexpr std::pair<const char*, const char*> ownFilters[] = {{"JPEG (*.jpg)", "VLGRFLT.DLL,jpg"},
                                                              {"JPEG (*.jpeg)", "VLGRFLT.DLL,jpeg"},
                                                              {"GIF (*.gif)", "VLGRFLT.DLL,gif"},
                                                              {"PNG (*.png)", "VLGRFLT.DLL,png"},
                                                              {"PCX (*.pcx)", "VLGRFLT.DLL,pcx"}};

// The pattern is the text with the next number, 1073 for bitmapFiles. The empty library makes
// findFilter pass the entry over.
GraphicFilterEntry entryOfTexts(RuntimeText description)
{
    return {runtimeText(description), runtimeText(RuntimeText(uint16_t(description) + 1)), ""};
}

// The setting is a library, a comma and an extension.
void addFilter(std::vector<GraphicFilterEntry>& table, const char* description, const std::string& setting)
{
    // "VLGRFLT.DLL,pcx" becomes the library "VLGRFLT.DLL" and the pattern "*.pcx". A setting
    // without a comma, or one that comes when the table is full, is dropped without an error.
    if (const size_t comma = setting.find(','); comma != setting.npos && table.size() < mostKinds)
        table.push_back({description, "*." + setting.substr(comma + 1), setting.substr(0, comma)});
}

// Only the entry's side is lowered, so the file's side must come in lower case, as load sees to. A
// '?' stands for exactly one character and '*' just for itself: "*.tif" fits "*.TI?", but "*.tiff"
// does not, as the lengths differ.
bool MatchFilterPattern(std::string_view ofFile, std::string_view ofEntry)
{
    const auto matches = [](char given, char wanted) { return wanted == '?' || CharLower(wanted) == given; };
    return ofFile != "*.*" && std::ranges::equal(ofFile, ofEntry, matches);
}

std::optional<std::string> findFilter(const std::string& extension)
{
    // The table lives only for this loop, hence the answer is a copy.
    for (const GraphicFilterEntry& entry : BuildGraphicFilterTable())
        if (!entry.library.empty() && MatchFilterPattern("*." + extension, entry.pattern))
            return entry.library;
    return std::nullopt;
}

HDC CreateDefaultPrinterIC()
{
    // The entry reads device, driver, port, while CreateIC wants the driver first:
    // "Printer,winspool,LPT1:" gives CreateIC("winspool", "Printer", "LPT1:"). With fewer than
    // three parts the answer is 0, and the filter is called with that.
    const std::string device = GetProfileString("windows", "device", "");
    std::vector<std::string> parts;
    for (const auto part : std::views::split(device, ','))
        parts.emplace_back(part.begin(), part.end());
    return parts.size() < 3 ? 0 : CreateIC(parts[1].c_str(), parts[0].c_str(), parts[2].c_str(), nullptr);
}

ScriptError RunGraphicFilter(HMODULE library, const char* path, GRAPHICIMPORT& import)
{
    const auto getInfo = reinterpret_cast<decltype(&GetFilterInfo)>(GetProcAddress(library, "GetFilterInfo"));
    const auto read = reinterpret_cast<decltype(&ImportGR)>(GetProcAddress(library, "ImportGR"));
    if (!getInfo || !read)
        return ScriptError::NotAFilter;
    HGLOBAL preferences = 0;
    uint32_t kinds = 0;
    getInfo(importFilterVersion, "", &preferences, &kinds);
    const HDC printer = CreateDefaultPrinterIC();
    const AtExit release([&] {
        DeleteDC(printer);
        GlobalFree(preferences);
    });
    FilterFile file;
    CopyText(file.path, sizeof file.path, path);
    FilterPicture picture;
    switch (const FilterResult result = read(printer, &file, &picture, preferences)) {
    case FilterResult::Done:
        import = {.metafile = picture.metafile, .frame = picture.frame, .unitsPerInch = picture.unitsPerInch};
        return ScriptError::None;
    case FilterResult::NoPicture:
        return ScriptError::NoPictureInFile;
    case FilterResult::ForTheCaller:
        // The number of this result is itself the script error to report.
        return ScriptError(result);
    default:
        return ScriptError::TypeNotInFilter;
    }
}

ScriptError ImportThroughFilter(const std::string& extension, const char* path, GRAPHICIMPORT& import)
{
    const std::optional<std::string> name = findFilter(extension);
    if (!name)
        return ScriptError::TypeNotInFilters;
    const HMODULE library = LoadLibrary(name->c_str());
    if (!library)
        return ScriptError::CannotLoadFilter;
    // Has to wait until RunGraphicFilter has answered, as the functions it calls lie in the
    // library.
    const AtExit unload([library] { FreeLibrary(library); });
    return RunGraphicFilter(library, path, import);
}

ScriptError ImportBitmapFile(const char* path, GRAPHICIMPORT& import)
{
    constexpr ARG asPackedDib = 1;
    RESMSG request = requestAbout({.type = ResourceType::Bitmap}, ResourceRequest::Import, toArg(path), asPackedDib);
    request.source = currentViewer().hwndFrame;
    const Result<ARG> block = sendRequest(request);
    if (!block || !*block)
        return ScriptError::ReadFailed;
    import.kind = GRAPHICIMPORT::Kind::Bitmap;
    import.bitmap = HGLOBAL(*block);
    return ScriptError::None;
}

ScriptError ImportPlaceableMetafile(const char* path, GRAPHICIMPORT& import)
{
    const auto file = readWholeFile(path);
    if (file.status() == Status::OpenFailed)
        return ScriptError::FileNotFound;
    if (!file || file->size() < placeableHeaderSize)
        return ScriptError::ReadFailed;
    const std::optional<PlaceableMetafile> picture = ReadPlaceableMetafile(*file);
    if (!picture)
        return ScriptError::NoPictureInFile;
    import.metafile = SetMetaFileBitsEx(uint32_t(picture->metafile.size()), picture->metafile.data());
    import.frame = picture->frame;
    import.unitsPerInch = picture->unitsPerInch;
    return import.metafile ? ScriptError::None : ScriptError::NotAMetafile;
}

ScriptError load(const char* path, GRAPHICIMPORT& import)
{
    const std::string name = CharLower(std::string_view(path));
    // Too long, missing and not permitted give the same error, so the answer doesn't tell which it
    // was. The length is checked before RunGraphicFilter copies the path into its fixed buffer.
    if (name.size() >= MAX_PATH || !isFileThere(path) || !bookTrust.mayBeRead(path))
        return ScriptError::FileNotFound;
    const size_t dot = name.rfind('.');
    const std::string extension = dot == name.npos ? "" : name.substr(dot + 1);
    if (extension == "bmp" || extension == "dib")
        return ImportBitmapFile(path, import);
    if (extension == "wmf")
        return ImportPlaceableMetafile(path, import);
    // Refused before the lookup, so not even a filter in the settings can claim these extensions.
    if (extension == "vlk" || extension == "sbk" || extension == "exe")
        return ScriptError::NoPictureInFile;
    return ImportThroughFilter(extension, path, import);
}

}

std::vector<GraphicFilterEntry> BuildGraphicFilterTable()
{
    std::vector<GraphicFilterEntry> table;
    for (const RuntimeText kind : {bitmapFiles, dibFiles, metafiles})
        table.push_back(entryOfTexts(kind));
    // Asked without a key, the settings deliver the names of all keys, each ended by a zero, with
    // one more zero after the last. The loop goes on by length plus one and stops at once when the
    // section is empty.
    std::vector<char> keys(longestKeyList);
    GetVlkIniProfileString(filterSection, nullptr, "", keys.data(), uint32_t(keys.size()));
    for (const char* key = keys.data(); *key; key += std::strlen(key) + 1) {
        char setting[longestFilterEntry];
        if (!GetVlkIniProfileString(filterSection, key, "", setting, sizeof setting))
            break;
        addFilter(table, key, setting);
    }
    for (const auto& [description, setting] : ownFilters)
        addFilter(table, description, setting);

    // Joined before the two closing lines are added, so it covers just the single kinds, as in
    // "*.jpg;*.jpeg;*.gif".
    std::string all;
    for (const GraphicFilterEntry& entry : table)
        all += (all.empty() ? "" : ";") + entry.pattern;
    table.push_back({runtimeText(allGraphicFiles), all, ""});
    table.push_back(entryOfTexts(allFiles));
    return table;
}

// Overwrites *import without freeing it, so what an earlier load left there must have gone through
// FreeGraphicImport first.
int LoadGraphicFile(const char* path, GRAPHICIMPORT* import)
{
    *import = {};
    const WaitCursor wait;
    return int(load(path, *import));
}

void FreeGraphicImport(GRAPHICIMPORT* import)
{
    // Emptied before anything is freed, so a second call finds nothing to free.
    const GRAPHICIMPORT held = std::exchange(*import, {});
    if (held.metafile)
        DeleteMetaFile(held.metafile);
    if (held.bitmap)
        GlobalFree(held.bitmap);
}

}
