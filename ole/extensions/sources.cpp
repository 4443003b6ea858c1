// Where extensions are found: controls and servers in the registry, libraries in the settings.

#include "ole/inner/extensions.h"

#include "ole/extensionfile.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/classkeys.h"
#include "util/classregistry.h"
#include "util/config.h"
#include "util/language.h"
#include "util/paths.h"
#include "util/systemfolders.h"

namespace ole {
namespace {

// Turns class keys of the registry and entries of one settings section into Extension values, each
// with its source record, a name to show and a file. registeredExtensions and listedExtensions
// gather what can be added, and describeExtension does the same for a record that a book already
// has. browseForExtension takes in a file that the user picks: it registers the file or enters it
// in the settings, where the other two find it later. Gathering is not purely reading, since
// listedExtensions may ask the user and delete entries.
constexpr uint16_t sectionText = 3000, productText = 3013;  // of this library
constexpr uint16_t warningCaption = 1123, fileIsGone = 1124, notRegistered = 1131, registered = 1132,
                   isSystemBook = 1134, listedSystemBook = 1135, isNoExtension = 1136, unknownServer = 34039;

std::string ownText(uint16_t number) { return LoadString(GetModuleHandle("VLOLE.DLL"), number); }

bool hasKey(const std::string& path)
{
    HKEY key;
    return RegOpenKeyEx(HKEY_CLASSES_ROOT, path.c_str(), &key) == 0 && RegCloseKey(key) == 0;
}

// Falls back to the path as given when the long form cannot be found.
std::string longFormOf(const std::string& path)
{
    char spelled[MAX_PATH + 1];
    return BRIS_GetLongFileName(path.c_str(), 1, spelled, sizeof spelled) == FILE_DONE ? spelled : path;
}

// "" when it is nowhere, or a device.
std::string findFile(const std::string& name)
{
    constexpr std::string_view devices[] = {"PRN",  "AUX",  "CON",  "COM1", "COM2",
                                            "COM3", "COM4", "LPT1", "LPT2", "LPT3"};
    char path[MAX_PATH + 1];
    // Device names are sorted out before the search. They are compared whole and without case, so
    // "con" is refused but "con.txt" is looked for.
    const bool isThere =
        !name.empty() && !std::ranges::count(devices, CharUpper(name)) && FileInWinPath(name.c_str(), nullptr, path);
    return isThere ? longFormOf(path) : "";
}

std::string serverOf(const GUID& id, SourceKind kind)
{
    constexpr const char* keys[] = {"InprocServer", "InprocServer32", "LocalServer", "LocalServer32"};
    // OldControl gives index 0. For a kind below it the unsigned subtraction wraps to a huge
    // number, which fails the range test and gives "".
    const size_t index = size_t(kind) - size_t(SourceKind::OldControl);
    return index < std::size(keys) ? ClassKeyValue(id, keys[index]) : "";
}

std::string oldServerOf(const std::string& className)
{
    const std::string file = classesValue(className + "\\protocol\\StdFileEditing\\server");
    if (file.empty())
        return localizedString(unknownServer);
    // A path with a drive, like "C:\A\B.EXE", stays; "B.EXE" alone is taken to be in the Windows
    // folder.
    return file.size() > 1 && file[1] == ':' ? file : GetWindowsDirectory() + "\\" + file;
}

// Gives a value only for a class with a valid id, a name and a server file that exists, and
// without the key NotInsertable. A control needs nothing more, while another server must also have
// the key Insertable.
std::optional<Extension> registeredAs(const std::string& className)
{
    GUID id;
    const std::string idText = classesValue(className + "\\CLSID");
    if (hasKey(className + "\\NotInsertable") || !IsGuidText(idText) || FAILED(CLSIDFromString(idText, &id)))
        return {};
    const bool isControl = ClassKeyExists(id, "Control");
    const SourceKind kind = isControl ? SourceKind::Control : SourceKind::Embedded;
    const std::string name = classesValue("CLSID\\" + idText), file = findFile(serverOf(id, kind));
    if (name.empty() || file.empty() || !(isControl || ClassKeyExists(id, "Insertable")))
        return {};
    return Extension{{kind, className, name, std::bit_cast<CLSID>(id)}, name, file};
}

std::string withoutFolder(const std::string& path) { return path.substr(FindLastSeparator(path) + 1); }

Extension libraryAt(const std::string& name, const std::string& file)
{
    // For "C:\Ext\Tools.dll" the record is named "TOOLS.DLL"; the name to show is the one passed
    // in.
    return {{SourceKind::Library, CharUpper(withoutFolder(file)), file}, name, file};
}

// Without a key: all keys, each ended by NUL.
std::string setting(const char* key)
{
    // A text that was cut off fills the buffer almost to its end, so a result counts as whole only
    // with 100 characters to spare. With 1024, a length of 924 is accepted and 925 leads to
    // another try with 2048.
    constexpr uint32_t step = 1024, leftFree = 100;
    for (std::string buffer(step, '\0');; buffer.resize(buffer.size() + step)) {
        const auto size = uint32_t(buffer.size());
        const uint32_t length = GetVlkIniProfileString(ownText(sectionText).c_str(), key, "", buffer.data(), size);
        if (length + leftFree <= size)
            return buffer.substr(0, length);
    }
}

}

Extension describeExtension(const SourceRecord& source)
{
    // These kinds have no class in the registry, so the record itself supplies name and file.
    if (source.kind < SourceKind::OldControl)
        return {source, source.name, source.path};
    const auto id = std::bit_cast<GUID>(source.clsid);
    std::string className, name = classesValue("CLSID\\" + StringFromCLSID(id)), file = serverOf(id, source.kind);
    ProgIDFromCLSID(id, &className);
    if (name.empty())
        name = source.path;
    // Tells the old kind of a class from the newer one, which is looked up under the same registry
    // name.
    if (source.kind == SourceKind::OldControl || source.kind == SourceKind::OldEmbedded)
        name += " 16";
    return {source, name, longFormOf(file.empty() ? oldServerOf(className) : file)};
}

// A class comes once for each of its names in the registry, so callers must expect repeats.
std::vector<Extension> registeredExtensions()
{
    std::vector<Extension> all;
    char name[MAX_PATH + 1];
    for (uint32_t index = 0; RegEnumKey(HKEY_CLASSES_ROOT, index, name, sizeof name) == 0; ++index)
        if (const std::optional<Extension> found = registeredAs(name))
            all.push_back(*found);
    return all;
}

// Entries whose name is known are skipped without a look at their file, so the user is not asked
// about them.
std::vector<Extension> listedExtensions(HWND dialog, std::span<const std::string> knownNames)
{
    std::vector<Extension> all;
    const std::string keys = setting(nullptr);
    // The keys lie one after another, each with its NUL, and were read before the loop, so
    // deleting an entry below does not disturb it.
    for (const char* key = keys.c_str(); key < keys.data() + keys.size() && *key; key += std::strlen(key) + 1) {
        if (std::ranges::any_of(knownNames, [&](const std::string& name) { return lstrcmpi(name, key) == 0; }))
            continue;
        const std::string listed = setting(key), file = findFile(listed);
        if (!file.empty() && BRIS_DetermineExtensionType(dialog, file.c_str()) != kindSystemBook)
            all.push_back(libraryAt(key, file));
        else if (IDYES
                 == (file.empty() ? warn(dialog, fileIsGone, MB_YESNOCANCEL, listed)
                                  : warn(dialog, listedSystemBook, MB_YESNOCANCEL | MB_ICONHAND, listed)))
            WriteVlkIniProfileString(ownText(sectionText).c_str(), key, nullptr);
    }
    return all;
}

Browsed browseForExtension(HWND dialog)
{
    char file[MAX_PATH + 1];
    if (!COMMONDLGinstallClass(dialog, file, sizeof file))
        return {};
    int canRegister = 0;
    // Registration is tried first. A file that offers it counts as in-process, whether or not it
    // succeeds, and is not examined further.
    const bool isRegistered = SUCCEEDED(BRIS_DllRegisterServer(file, &canRegister)) && canRegister;
    const int32_t kind = canRegister ? kindInProcess : BRIS_DetermineExtensionType(dialog, file);
    if (isRegistered)
        MessageBox(dialog, Format(localizedString(registered).c_str(), longFormOf(file)).c_str(),
                   ownText(productText).c_str(), MB_OK);
    else if (canRegister)
        warn(dialog, notRegistered, MB_OK, longFormOf(file));
    else if (kind != kindLibrary)
        warn(dialog, kind == kindSystemBook ? isSystemBook : isNoExtension, MB_ICONHAND, file);
    if (kind != kindLibrary)
        return {isRegistered};

    const std::string name = withoutFolder(file);
    // An entry that already has this name keeps its file, though the library returned has the one
    // just picked.
    if (setting(name.c_str()).empty())
        WriteVlkIniProfileString(ownText(sectionText).c_str(), name.c_str(), file);
    return {.library = libraryAt(name, file)};
}

// Answers the button pressed, which listedExtensions compares with IDYES.
int warn(HWND dialog, uint16_t text, uint32_t style, const std::string& file)
{
    return MessageBox(dialog, Format(localizedString(text).c_str(), file).c_str(),
                      localizedString(warningCaption).c_str(), style);
}

}
