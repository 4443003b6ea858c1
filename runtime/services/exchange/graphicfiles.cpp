// Reading a picture from a file. A filter library is loaded for one file, and freed again.

#include "runtime/services/graphicimport.h"

#include "base/display/resourcerequests.h"
#include "base/graphics/picture.h"
#include "base/store/arguments.h"
#include "common/wholefile.h"
#include "filter/graphic/graphicfilter.h"
#include "generated/scripterror.h"
#include "platform/memory.h"
#include "platform/metafile.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "runtime/services/dialogs.h"
#include "runtime/shell/viewer.h"
#include "util/config.h"
#include "util/paths.h"

#include <ranges>

namespace {

// Turns a picture file into a metafile or bitmap handle in a GRAPHICIMPORT. The extension picks
// the way: bitmaps go through a resource request, placeable metafiles are parsed here, and the
// rest go to a filter library found by name in the settings or the built-in list. The filter is
// loaded, asked for its preferences, run once and unloaded. Whoever receives the record owns its
// handles until FreeGraphicImport.
constexpr char filterSection[] = "Graphic Filters";
constexpr size_t mostFilters = 97, longestKeyList = 12900, longestFilterEntry = 129;
// For extensions of which the settings say nothing.
constexpr std::string_view ownFilters[] = {"VLGRFLT.DLL,jpg", "VLGRFLT.DLL,jpeg", "VLGRFLT.DLL,gif", "VLGRFLT.DLL,png",
                                           "VLGRFLT.DLL,pcx"};
// A shorter file is refused before ReadPlaceableMetafile looks at it.
constexpr size_t placeableHeaderSize = 22;

// Each is a library, a comma and an extension.
std::vector<std::string> filterEntries()
{
    std::vector<char> keys(longestKeyList);
    GetBrisIniProfileString(filterSection, nullptr, "", keys.data(), uint32_t(keys.size()));
    std::vector<std::string> entries;
    // The key names lie one after another, each with its own null; an empty name ends the list.
    for (const char* key = keys.data(); *key && entries.size() < mostFilters; key += std::strlen(key) + 1) {
        char entry[longestFilterEntry];
        // The first key without a value ends the reading, and later keys are not looked at.
        if (!GetBrisIniProfileString(filterSection, key, "", entry, sizeof entry))
            break;
        entries.push_back(entry);
    }
    // These go last because findFilter takes the first match, so an entry of the settings wins
    // over one with the same extension.
    entries.insert(entries.end(), std::begin(ownFilters), std::end(ownFilters));
    return entries;
}

std::optional<std::string> findFilter(std::string_view extension)
{
    // A '?' in an entry stands for any one character, and the lengths must agree: "jp?" takes
    // "jpg" but not "jpeg". Only the entry's side is lowered here, since load() has already
    // lowered the extension.
    const auto matches = [](char given, char wanted) { return wanted == '?' || CharLower(wanted) == given; };
    for (const std::string& entry : filterEntries())
        if (const size_t comma = entry.find(',');
            comma != entry.npos && extension != "*" && std::ranges::equal(extension, entry.substr(comma + 1), matches))
            return entry.substr(0, comma);
    return std::nullopt;
}

HDC CreateDefaultPrinterIC()
{
    const std::string device = GetProfileString("windows", "device", "");
    std::vector<std::string> parts;
    for (const auto part : std::views::split(device, ','))
        parts.emplace_back(part.begin(), part.end());
    // The device line reads name, driver, port, while CreateIC wants the driver first. With fewer
    // than three parts there is no default printer, and the filter gets a context of 0.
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
    // Runs on every return below, after the filter has finished with the printer context and the
    // preferences.
    const AtExit release([&] {
        DeleteDC(printer);
        GlobalFree(preferences);
    });
    FILTERFILE file;
    CopyText(file.path, sizeof file.path, path);
    FILTERPICTURE picture;
    switch (const FilterResult result = read(printer, &file, &picture, preferences)) {
    case FilterResult::Done:
        import = {.metafile = picture.metafile, .frame = picture.frame, .unitsPerInch = picture.unitsPerInch};
        return ScriptError::None;
    case FilterResult::NoPicture:
        return ScriptError::NoPictureInFile;
    // The filter's own code goes through unchanged as a number, so the caller of LoadGraphicFile
    // can get a value that is no script error of the runtime.
    case FilterResult::ForTheCaller:
        return ScriptError(result);
    default:
        return ScriptError::TypeNotInFilter;
    }
}

ScriptError ImportThroughFilter(std::string_view extension, const char* path, GRAPHICIMPORT& import)
{
    const std::optional<std::string> name = findFilter(extension);
    if (!name)
        return ScriptError::TypeNotInFilters;
    const HMODULE library = LoadLibrary(name->c_str());
    if (!library)
        return ScriptError::CannotLoadFilter;
    // RunGraphicFilter has returned by the time this runs, so no code of the library is still in
    // use when it is freed.
    const AtExit unload([library] { FreeLibrary(library); });
    return RunGraphicFilter(library, path, import);
}

ScriptError ImportBitmapFile(const char* path, GRAPHICIMPORT& import)
{
    constexpr ARG asPackedDib = 1;
    RESMSG request = requestAbout({.type = ResourceType::Bitmap}, ResourceRequest::Import, toArg(path), asPackedDib);
    request.source = currentViewer().hwndFrame;
    const Result<ARG> block = sendRequest(request);
    // An answer without a block counts as a failure too. A block that does arrive passes to the
    // record, and FreeGraphicImport frees it.
    if (!block || !*block)
        return ScriptError::ReadFailed;
    import.kind = GRAPHICIMPORT::Kind::Bitmap;
    import.bitmap = HGLOBAL(*block);
    return ScriptError::None;
}

ScriptError ImportPlaceableMetafile(const char* path, GRAPHICIMPORT& import)
{
    const auto file = readWholeFile(path);
    // Only a file that cannot be opened is reported as not found; one that opens but cannot be
    // read, or is too short, gives ReadFailed.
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
    // The lowered copy serves to compare extensions; the file itself is opened by the path as
    // given.
    const std::string name = CharLower(std::string_view(path));
    // A name of MAX_PATH characters is already too long, as the limit includes the closing null.
    if (int exists = 0; name.size() >= MAX_PATH || BRIS_FileExists(path, 0, nullptr, &exists) != FILE_DONE || !exists)
        return ScriptError::FileNotFound;
    // The last dot counts: "Photo.Old.BMP" gives "bmp". A name without a dot gives an empty
    // extension.
    const size_t dot = name.rfind('.');
    const std::string extension = dot == name.npos ? "" : name.substr(dot + 1);
    if (extension == "bmp" || extension == "dib")
        return ImportBitmapFile(path, import);
    if (extension == "wmf")
        return ImportPlaceableMetafile(path, import);
    // Refused before the filters are searched, so an entry in the settings cannot claim these
    // extensions.
    if (extension == "vlk" || extension == "sbk" || extension == "exe")
        return ScriptError::NoPictureInFile;
    return ImportThroughFilter(extension, path, import);
}

}

// Clears the record without freeing what it held, so a record in use must go through
// FreeGraphicImport first.
int LoadGraphicFile(const char* path, GRAPHICIMPORT* import)
{
    *import = {};
    const WaitCursor wait;
    return int(load(path, *import));
}

void FreeGraphicImport(GRAPHICIMPORT* import)
{
    // The record is emptied first, so freeing it twice does no harm.
    const GRAPHICIMPORT held = std::exchange(*import, {});
    if (held.metafile)
        DeleteMetaFile(held.metafile);
    if (held.bitmap)
        GlobalFree(held.bitmap);
}
