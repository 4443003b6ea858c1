// Finds the library, system book or control that a book names, and lets it enter its classes.
//
// Loading a library runs its code. So a name that comes from a book is never taken for a
// path, the current folder is not searched, and neither a book from the net nor any in secure
// mode gets a library. Where one lies that isn't found by its name, the user's own settings know.

#include "base/store/sources.h"

#include "base/model/extension.h"
#include "base/model/loaded.h"
#include "base/objfile/format.h"
#include "base/store/classtableparts.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "platform/choose.h"
#include "platform/companionfile.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/config.h"
#include "util/language.h"
#include "util/late.h"
#include "util/paths.h"
#include "util/plugin.h"
#include "util/scriptdialogs.h"
#include "util/systemfolders.h"

namespace base {
namespace {

constexpr uint32_t systemBookVersions[] = {currentBookType, 0x8900001, 0x8500001, 0x8000001, 0x7000072, 0x7000071,
                                           0x7000001,       0x5000001, 0x4100001, 0x4000001, 0x3000001};

bool isListed(const CLASSTABLE& table, const char* name)
{
    return std::ranges::any_of(sourcesOfTable(&table),
                               [&](const std::string& listed) { return isSameName(listed.c_str(), name); });
}

bool isRemote(ObjFile file)
{
    const BookEntry* const book = BookFindByNumber(file);
    DOWNLOADCONTEXT context;
    return (book && book->isRemote) || (ObjGetDownloadContext(file, &context) && context.url[0] != '\0');
}

// Scripts may link none in secure mode either.
bool mayHaveLibraries(ObjFile file) { return bookTrust.allowsLibraries() && !isRemote(file); }

std::string findByName(const std::string& name, const std::string& book)
{
    // A book's folder can't bring its own copy of one of our libraries.
    const std::string fileName = SourceNameOfPath(name.c_str());
    const bool isOurs = fileName.starts_with("VL") && fileName.ends_with(".DLL");
    const std::string beside = isOurs || book.empty() ? "" : findLibraryFile(name, book);
    return beside.empty() ? findLibraryFile(isOurs ? fileName : name, GetModuleFileName(0)) : beside;
}

constexpr const char* placesSection = "Libraries";

// Each book has its own: another may mean another file by the same name.
std::string keyOfPlace(const std::string& name, const std::string& book)
{
    std::string key = PathBehindLinks(book) + '\\' + name;
    std::ranges::replace(key, '=', '/');  // it would end the key
    return key;
}

std::string findKeptPlace(const std::string& name, const std::string& book)
{
    char place[MAX_PATH];
    GetVlkIniProfileString(placesSection, keyOfPlace(name, book).c_str(), "", place, sizeof place);
    return *place && !IsLeftByStranger(place, book) ? SearchPath("", place) : "";
}

// A script can save copies without end: the oldest place gives way.
void keepPlace(const std::string& name, const std::string& book, const std::string& path)
{
    constexpr size_t mostPlaces = 200;
    if (book.empty() || !findByName(name, book).empty() || findKeptPlace(name, book) == path)
        return;
    std::string keys(mostPlaces * 2 * MAX_PATH, '\0');
    STATUS status;
    keys.resize(GetConfigString(&status, placesSection, nullptr, "", keys.data(), uint32_t(keys.size()),
                                CONFIG_VERSION_FILE, CONFIG_LOCAL_FOLDER, nullptr, nullptr));
    if (size_t(std::ranges::count(keys, '\0')) > mostPlaces)
        WriteVlkIniProfileString(placesSection, keys.c_str(), nullptr);
    WriteVlkIniProfileString(placesSection, keyOfPlace(name, book).c_str(), path.c_str());
}

std::string pathOf(ObjFile file)
{
    char path[MAX_PATH];
    return ObjGetFileName(file, path, int(sizeof path)) ? path : "";
}

// Retry when nobody can be asked, or the user doesn't find it either.
Result<std::string> askUserFor(const std::string& name, SourceKind kind)
{
    static bool isAsking;
    constexpr uint16_t question = 276, caption = 278;
    if (isAsking)
        return Status::Retry;
    // The first book of a start is opened before there is a window.
    const auto frame = HWND(InstNotifyClient(storeContext.instance, Notice::GetFrameWindow));
    const HWND window = IsWindow(frame) ? frame : 0;
    const Replaced asking(isAsking, true);
    const SavedContext saved;
    const std::string text = Format(localizedString(question).c_str(), name.c_str());
    if (MessageBox(window, text.c_str(), localizedString(caption).c_str(), MB_YESNO) != IDYES)
        return Status::Retry;
    // The texts of the dialog: its title, then the default extension, then the filter.
    // A book links all its sources as libraries again, but its list would hide a system book.
    const bool isSystemBook = kind != SourceKind::Library || SourceNameOfPath(name.c_str()).ends_with(".SBK");
    const int title = isSystemBook ? 1336 : 1152;
    char path[MAX_PATH] = "";
    if (!CommonOpenFileNameID(window, path, sizeof path, title, title + 2, title + 1))
        return Status::Retry;
    return std::string(path);
}

// After a library has given up half way: no row may keep its handlers. Entries that the book had
// before stay, since its objects need their numbers.
class [[nodiscard]] NewClasses {
public:
    explicit NewClasses(CLASSTABLE& table) : table_(table), entries_(classEntriesOf(&table))
    {
        for (const CLASSROW& row : table.rows)
            wasInUse_.push_back(row.inUse);
    }
    ~NewClasses()
    {
        for (CLASSENTRY* const entry : kept_ ? std::vector<CLASSENTRY*>() : classEntriesOf(&table_)) {
            const auto number = size_t(entry->number.get());
            if (!std::ranges::count(entries_, entry)) {
                CdbClassEntryRemove(&table_, entry);
            } else if (table_.find(entry->number) && (number >= wasInUse_.size() || !wasInUse_[number])) {
                tellRemoved(table_.rows[number]);
                freeRow(table_.rows[number]);
            }
        }
    }
    void keep() { kept_ = true; }

private:
    CLASSTABLE& table_;
    const std::vector<CLASSENTRY*> entries_;
    std::vector<bool> wasInUse_;
    bool kept_ = false;
};

// False: it is no library, or says that it is something else.
Result<bool> linkLibrary(CLASSDESC desc, const std::string& path)
{
    const HMODULE module = LoadLibrary(path.c_str());
    if (!module)
        return false;
    AtExit unload([&] { FreeLibrary(module); });
    std::vector<HMODULE>& modules = desc.table->modules;
    if (std::ranges::count(modules, module))
        return Status::TargetIsOpen;
    const auto start = reinterpret_cast<ExtensionInit>(GetProcAddress(module, "VLXInit"));
    if (!start)
        return Status::ExtensionNotLoaded;

    NewClasses classes(*desc.table);
    const auto started = ask(start, extensionVersion, &desc);
    if (started.status() == Status::ExtensionNotLoaded)
        return false;
    TRY(started);
    if (!*started)
        return Status::ExtensionNotLoaded;
    modules.push_back(module);
    classes.keep();
    unload.cancel();
    return true;
}

// False: the book has nothing but placeholders of it.
Result<bool> linkFile(CLASSDESC& desc, const std::string& path, bool wasListed)
{
    TRY_SET(const bool isLibrary, mayHaveLibraries(desc.table->file) ? linkLibrary(desc, path) : Result(false));
    if (isLibrary)
        return true;
    const auto version = ask(ObjBookVersion, path.c_str());
    if (version && std::ranges::count(systemBookVersions, *version))
        return LinkAddLoadedSource(&desc, path.c_str()) ? Result(true) : Status::NoMemory;
    // What was a library once may be one for another system; the book opens without it.
    const bool isNoBook = !version && version.status() != Status::NoMemory;
    if (!isNoBook || !wasListed)
        return Status::ExtensionNotLoaded;
    TRY(LinkPlaceholderClasses(desc.sourceName, &desc));
    return false;
}

bool hasClassesOf(const CLASSTABLE& table, const std::string& source)
{
    return std::ranges::any_of(classEntriesOf(&table), [&](const CLASSENTRY* entry) {
        return isSameName(entry->text(entry->sourceName), source.c_str());
    });
}

// Where a system book lies that a book from a URL names. "": that one is of this machine, or the name is a library's.
std::string urlOfSystemBook(const CLASSTABLE& table, const std::string& name)
{
    DOWNLOADCONTEXT context;
    const bool isKnown = !hasClassesOf(table, name) && ObjGetDownloadContext(table.file, &context);
    return isKnown ? urlBeside(context.url, SourceFileName(name)) : "";
}

Status linkSourceFile(CLASSTABLE& table, const std::string& given, SourceKind kind)
{
    const bool isFromBook = isListed(table, given.c_str());
    std::string name = isFromBook ? given : SourceFileName(given);
    const bool wasListed = isListed(table, name.c_str());
    auto path = FindSourceFile((isFromBook ? SourceFileName(given) : given).c_str(), table.file);
    // It is fetched when it joins the others.
    if (const std::string url = path || !isFromBook ? "" : urlOfSystemBook(table, name); !url.empty()) {
        const CLASSDESC desc{.table = &table};
        return LinkAddLoadedSource(&desc, url.c_str()) ? Status::Ok : Status::NoMemory;
    }
    if (path.status() == Status::NotFound)
        path = mayHaveLibraries(table.file) ? askUserFor(name, kind) : Status::Retry;
    TRY(path);
    // Letter case counts on a server, and where a stranger's file of that name lies beside it.
    if (!wasListed)
        name = SourceFileName(*path);

    AtExit listAsBefore([&] {
        if (wasListed)
            (void)addSourceName(&table, name.c_str());
        else
            removeSourceName(&table, name.c_str());
    });
    TRY(addSourceName(&table, name.c_str()));
    CLASSDESC desc{.table = &table, .sourceName = name.c_str(), .iconEnabled = true, .sourceKind = kind};
    TRY_SET(const bool isLoaded, linkFile(desc, *path, wasListed));
    listAsBefore.cancel();
    if (isLoaded && mayHaveLibraries(table.file))
        keepPlace(SourceFileName(name), pathOf(table.file), *path);
    if (!wasListed)
        touchQuietly(table.record);
    return Status::Ok;
}

// "<00020906-0000-0000-C000-000000000046>"
std::string nameOfControl(const CLSID& clsid)
{
    const uint8_t* const b = clsid.bytes.data();
    std::string name =
        Format("<%08X-%04X-%04X-", loadNumber<uint32_t>(b), loadNumber<uint16_t>(b + 4), loadNumber<uint16_t>(b + 6));
    for (int i = 8; i < 16; i++)
        name += Format(i == 10 ? "-%02X" : "%02X", b[i]);
    return name + ">";
}

Status linkControl(CLASSTABLE& table, const CLSID& clsid, SourceKind kind, ARG argument)
{
    const std::string name = nameOfControl(clsid);
    CLASSDESC desc{
        .table = &table, .sourceName = name.c_str(), .iconEnabled = true, .clsid = clsid, .sourceKind = kind};
    const SavedContext saved;
    Status status = Status::ExtensionNotLoaded;
    if (kind != SourceKind::OldControl && kind != SourceKind::OldEmbedded && mayHaveLibraries(table.file)) {
        NewClasses classes(table);
        const auto linked = ask(ACXInit, extensionVersion, &desc, &clsid, int(kind), argument);
        if (linked && *linked) {
            classes.keep();
            return Status::Ok;
        }
        status = linked ? status : linked.status();
    }
    // A book opens without a control that can't be had here.
    if (status == Status::NoMemory || !ClassEntryByClsid(&table, clsid, kind))
        return status;
    desc = {.table = &table, .sourceName = name.c_str(), .clsid = clsid, .sourceKind = kind};
    return LinkPlaceholderClasses(name.c_str(), &desc).status();
}

}

Result<void> LinkSourceFile(const char* name, ObjFile file, SourceKind kind)
{
    const auto own = ObjGetClassTable(file);
    CLASSTABLE* const table = own && *own ? static_cast<CLASSTABLE*>(*own) : storeContext.classes;
    return table && name ? linkSourceFile(*table, name, kind) : Status::ExtensionNotLoaded;
}

Result<void> LinkActiveXClass(const CLSID& clsid, SourceKind kind, ARG argument)
{
    CLASSTABLE* const table = storeContext.classes;
    return table ? linkControl(*table, clsid, kind, argument) : Status::ExtensionNotLoaded;
}

Result<std::string> FindSourceFile(const char* name, ObjFile file)
{
    const std::string book = pathOf(file);
    std::string found = findByName(name, book);
    if (found.empty() && mayHaveLibraries(file))
        found = findKeptPlace(name, book);
    return found.empty() ? Result<std::string>(Status::NotFound) : found;
}

void keepPlacesForCopy(const CLASSTABLE& table, const std::string& copy)
{
    if (!mayHaveLibraries(table.file))
        return;
    // A new book has no folder yet: only what is loaded tells.
    std::vector<std::string> loaded;
    for (const CLASSTABLE::LoadedSource& source : table.loadedSources)
        loaded.push_back(source.name);
    for (const HMODULE module : table.modules)
        loaded.push_back(GetModuleFileName(module));
    for (const std::string& listed : sourcesOfTable(&table)) {
        const std::string name = SourceFileName(listed);
        std::string path = FindSourceFile(name.c_str(), table.file).valueOr({});
        for (const std::string& file : loaded)
            if (isSameName(SourceFileName(file).c_str(), name.c_str()))
                path = file;
        if (!path.empty())
            keepPlace(name, copy, path);
    }
}

std::string SourceFileName(const std::string& path) { return path.substr(FindLastSeparator(path) + 1); }

std::string SourceNameOfPath(const char* path) { return CharUpper(SourceFileName(path)); }

}
