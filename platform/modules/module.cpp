// Modules of the running program: those it was linked with, and libraries that
// are loaded and freed while it runs.
//
// - A library of the system registers its description when the loader runs its
//   initialisers; the entry function is called later, once for each attach.
// - What another library pulled in with it stays until the program ends, since
//   nobody can tell when its last user goes.

#include "platform/module.h"

#include "platform/download.h"
#include "platform/exports.h"
#include "platform/inner/handle.h"
#include "platform/inner/made.h"
#include "platform/inner/module.h"
#include "platform/inner/path.h"
#include "platform/separators.h"

#include <cstring>
#include <dlfcn.h>
#include <elf.h>
#include <filesystem>
#include <link.h>

namespace platform {
namespace {

struct Module {
    const ModuleInfo* info;        // null: a library from outside, or a program without a description
    void* library;                 // of the loader; null: linked with the program, never freed
    std::string path;              // drive path
    std::vector<HRSRC> resources;  // numbers given out so far, in the order of the description
    int uses = 1;
};

struct FoundResource {
    HMODULE module;
    const ResourceItem& item;
};

// Never destroyed: libraries leave their places after this one's objects died.
struct Modules {
    std::recursive_mutex lock;  // an entry function may load further modules
    std::vector<const ModuleInfo*> registered;
    std::vector<HMODULE> loaded;
    Table<Module, Kind::Module> table;
    Table<FoundResource, Kind::Resource> resources;
};

Modules& modules()
{
    static Modules& all = *new Modules;
    return all;
}

std::string fileOf(const void* place)
{
    Dl_info found;
    return dladdr(place, &found) && found.dli_fname ? found.dli_fname : "";
}

std::string fileOfLibrary(void* library)
{
    link_map* map = nullptr;
    return dlinfo(library, RTLD_DI_LINKMAP, &map) == 0 ? map->l_name : "";
}

std::string pathOf(const ModuleInfo& info)
{
    // Of a program only the name that it was called by is known there, perhaps without a folder.
    if (std::string_view(info.fileName).ends_with(".EXE"))
        return DrivePath(FolderPath(Folder::Program)) + '\\' + info.fileName;
    return WithoutFileName(DrivePath(fileOf(&info))) + info.fileName;
}

bool hasFolder(std::string_view name) { return FindLastSeparator(name) != name.npos; }

std::string bareName(std::string_view path) { return std::string(path.substr(FindLastSeparator(path) + 1)); }

HMODULE findLoaded(const auto& wanted)
{
    Modules& all = modules();
    for (const HMODULE handle : all.loaded)
        if (wanted(*all.table.get(handle)))
            return handle;
    return 0;
}

HMODULE findLoaded(const std::string& name)
{
    return findLoaded([&](const Module& module) {
        return strcasecmp((hasFolder(name) ? module.path : bareName(module.path)).c_str(), name.c_str()) == 0;
    });
}

// 0: it refused.
HMODULE attach(const ModuleInfo* info, void* library, std::string path)
{
    Modules& all = modules();
    const HMODULE handle = all.table.add(std::make_shared<Module>(info, library, std::move(path)));
    all.loaded.push_back(handle);
    if (!info || !info->entry || info->entry(handle, DLL_PROCESS_ATTACH))
        return handle;
    std::erase(all.loaded, handle);
    all.table.remove(handle);
    return 0;
}

void detach(HMODULE handle)
{
    Modules& all = modules();
    const std::shared_ptr<Module> module = all.table.get(handle);
    if (module->info && module->info->entry)
        module->info->entry(handle, DLL_PROCESS_DETACH);
    for (const HRSRC resource : module->resources)
        all.resources.remove(resource);
    std::erase(all.loaded, handle);
    all.table.remove(handle);
}

// Why the loader refused a file that exists.
uint32_t reasonFor(const std::string& file)
{
    char start[SELFMAG] = {};
    if (FILE* in = std::fopen(file.c_str(), "rb")) {
        const size_t read = std::fread(start, 1, SELFMAG, in);
        std::fclose(in);
        if (read == SELFMAG && std::memcmp(start, ELFMAG, SELFMAG) == 0)
            return ERROR_MOD_NOT_FOUND;
    }
    return ERROR_BAD_EXE_FORMAT;
}

std::shared_ptr<Module> moduleOrProgram(HMODULE handle)
{
    std::shared_ptr<Module> module = modules().table.get(handle ? handle : GetModuleHandle(nullptr));
    if (!module)
        SetLastError(ERROR_MOD_NOT_FOUND);
    return module;
}

HRSRC findResource(HMODULE handle, int type, const auto& wanted)
{
    Modules& all = modules();
    std::lock_guard hold(all.lock);
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    if (!module)
        return 0;
    const std::span<const ResourceItem> items =
        module->info ? module->info->resources : std::span<const ResourceItem>();
    for (size_t i = 0; i < items.size(); i++) {
        if (items[i].type != type || !wanted(items[i]))
            continue;
        module->resources.resize(items.size());
        if (!module->resources[i])
            module->resources[i] = all.resources.add(std::make_shared<FoundResource>(handle, items[i]));
        return module->resources[i];
    }
    SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
    return 0;
}

const ExportItem* findExport(const Module& module, const auto& wanted)
{
    if (module.info)
        for (const ExportItem& item : module.info->exports)
            if (wanted(item))
                return &item;
    return nullptr;
}

}

void RegisterModule(const ModuleInfo& module)
{
    std::lock_guard hold(modules().lock);
    modules().registered.push_back(&module);
}

void ForgetModule(const ModuleInfo& module)
{
    std::lock_guard hold(modules().lock);
    std::erase(modules().registered, &module);
}

void AttachModules()
{
    std::lock_guard hold(modules().lock);
    const std::vector<const ModuleInfo*> linked = modules().registered;
    for (const ModuleInfo* info : linked)
        attach(info, nullptr, pathOf(*info));
    // A program without resources is a module all the same.
    if (!GetModuleHandle(nullptr))
        attach(nullptr, nullptr, GetModuleFileName(0));
}

void DetachModules()
{
    std::lock_guard hold(modules().lock);
    while (!modules().loaded.empty())
        detach(modules().loaded.back());
}

void ThreadNotice(bool starts)
{
    std::lock_guard hold(modules().lock);
    const std::vector<HMODULE> loaded = modules().loaded;
    for (const HMODULE handle : loaded)
        if (const auto module = modules().table.get(handle); module && module->info && module->info->entry)
            module->info->entry(handle, starts ? DLL_THREAD_ATTACH : DLL_THREAD_DETACH);
}

HMODULE LoadLibrary(const char* name)
{
    if (!name || !*name) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return 0;
    }
    Modules& all = modules();
    std::lock_guard hold(all.lock);
    const std::string wanted = libraryName(name);
    if (const HMODULE handle = findLoaded(wanted)) {
        all.table.get(handle)->uses++;
        return handle;
    }
    const std::string file = libraryFile(wanted);
    if (file.empty())
        return 0;
    if (IsDownloadedCopy(DrivePath(file))) {
        SetLastError(ERROR_ACCESS_DENIED);
        return 0;
    }

    const size_t known = all.registered.size();
    void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        OutputDebugString((std::string(dlerror()) + "\n").c_str());
        SetLastError(reasonFor(file));
        return 0;
    }
    // The same file under another name, or one that the program is linked with.
    const std::string loadedFile = fileOfLibrary(library);
    const HMODULE same = findLoaded([&](const Module& module) {
        return module.library == library || (module.info && fileOf(module.info) == loadedFile);
    });
    if (same) {
        dlclose(library);
        all.table.get(same)->uses++;
        return same;
    }

    const ModuleInfo* own = nullptr;
    const std::vector<const ModuleInfo*> registered = all.registered;
    for (size_t i = 0; i < registered.size(); i++) {
        if (fileOf(registered[i]) == loadedFile)
            own = registered[i];
        else if (i >= known && dlopen(fileOf(registered[i]).c_str(), RTLD_NOW | RTLD_NOLOAD))
            attach(registered[i], nullptr, pathOf(*registered[i]));
    }
    const HMODULE handle = attach(own, library, own ? pathOf(*own) : DrivePath(file));
    if (!handle) {
        dlclose(library);
        SetLastError(ERROR_DLL_INIT_FAILED);
    }
    return handle;
}

bool FreeLibrary(HMODULE handle)
{
    std::lock_guard hold(modules().lock);
    const std::shared_ptr<Module> module = modules().table.get(handle);
    if (!module) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    if (module->uses > 1)
        module->uses--;
    else if (module->library) {
        detach(handle);
        dlclose(module->library);
    }
    return true;
}

std::span<const ExportItem> ModuleExports(HMODULE handle)
{
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    return module && module->info ? module->info->exports : std::span<const ExportItem>();
}

void* GetProcAddress(HMODULE handle, const char* name)
{
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    void* found = nullptr;
    if (module && name) {
        const auto sameName = [&](const ExportItem& item) { return std::strcmp(item.name, name) == 0; };
        if (!module->info)
            found = module->library ? dlsym(module->library, name) : nullptr;
        else if (const ExportItem* item = findExport(*module, sameName))
            found = item->function;
    }
    if (!found)
        SetLastError(ERROR_PROC_NOT_FOUND);
    return found;
}

void* GetProcAddress(HMODULE handle, int ordinal)
{
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    const auto sameNumber = [&](const ExportItem& item) { return item.ordinal && item.ordinal == ordinal; };
    if (const ExportItem* item = module ? findExport(*module, sameNumber) : nullptr)
        return item->function;
    SetLastError(ERROR_PROC_NOT_FOUND);
    return nullptr;
}

const char* GetProcSignature(HMODULE handle, const void* function)
{
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    const auto isIt = [&](const ExportItem& item) { return item.function == function; };
    const ExportItem* item = module ? findExport(*module, isIt) : nullptr;
    return item ? item->signature : nullptr;
}

HMODULE GetModuleHandle(const char* name)
{
    std::lock_guard hold(modules().lock);
    const HMODULE handle = name ? findLoaded(libraryName(name)) : findLoaded([](const Module& module) {
        return module.path.ends_with(".EXE") || (!module.info && !module.library);
    });
    if (!handle)
        SetLastError(ERROR_MOD_NOT_FOUND);
    return handle;
}

std::string GetModuleFileName(HMODULE handle)
{
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    if (module)
        return module->path;
    std::error_code error;
    return handle ? "" : DrivePath(std::filesystem::read_symlink("/proc/self/exe", error).string());
}

uint32_t GetModuleFileName(HMODULE handle, char* buffer, uint32_t size)
{
    const std::string path = GetModuleFileName(handle);
    if (size == 0)
        return 0;
    const size_t length = std::min<size_t>(path.size(), size - 1);
    std::memcpy(buffer, path.data(), length);
    buffer[length] = 0;
    return uint32_t(length);
}

std::vector<std::string> ModuleNames()
{
    std::lock_guard hold(modules().lock);
    std::vector<std::string> names;
    for (const HMODULE handle : modules().loaded)
        names.push_back(modules().table.get(handle)->path);
    return names;
}

HRSRC FindResource(HMODULE module, int id, int type)
{
    return findResource(module, type, [&](const ResourceItem& item) { return !item.name && item.id == id; });
}

HRSRC FindResource(HMODULE module, const char* name, int type)
{
    if (name && *name == '#')
        return FindResource(module, std::atoi(name + 1), type);
    return findResource(
        module, type, [&](const ResourceItem& item) { return name && item.name && strcasecmp(item.name, name) == 0; });
}

HGLOBAL LoadResource(HMODULE, HRSRC resource) { return modules().resources.alive(resource) ? resource : 0; }

const void* LockResource(HGLOBAL resource)
{
    const std::shared_ptr<FoundResource> found = modules().resources.get(resource);
    return found ? found->item.data : nullptr;
}

uint32_t SizeofResource(HMODULE, HRSRC resource)
{
    const std::shared_ptr<FoundResource> found = modules().resources.get(resource);
    return found ? found->item.size : 0;
}

std::vector<ResourceName> ResourceNames(HMODULE handle, int type)
{
    std::vector<ResourceName> names;
    const std::shared_ptr<Module> module = moduleOrProgram(handle);
    if (module && module->info)
        for (const ResourceItem& item : module->info->resources)
            if (item.type == type)
                names.push_back({item.id, item.name});
    return names;
}

std::optional<std::string_view> FindText(const void* table, size_t bytes, uint16_t id)
{
    const char* const start = static_cast<const char*>(table);
    const auto word = [&](size_t at) {
        uint16_t value;
        std::memcpy(&value, start + at, 2);
        return value;
    };
    if (!start || bytes < 6 || id < word(2) || id > word(4))
        return std::nullopt;
    const size_t count = word(0);
    const size_t texts = 6 + 6 * count;
    if (texts > bytes)
        return std::nullopt;
    size_t first = 0, end = count;
    while (first < end) {
        const size_t middle = (first + end) / 2;
        if (word(6 + 6 * middle) < id)
            first = middle + 1;
        else
            end = middle;
    }
    if (first == count || word(6 + 6 * first) != id)
        return std::nullopt;
    const size_t length = word(8 + 6 * first);
    const size_t begin = texts + word(10 + 6 * first);
    if (begin + length > bytes)
        return std::nullopt;
    return std::string_view(start + begin, length);
}

std::string LoadString(HMODULE module, uint32_t id)
{
    const HRSRC table = FindResource(module, 1, RT_STRING);
    return std::string(FindText(LockResource(table), SizeofResource(module, table), uint16_t(id)).value_or(""));
}

int LoadString(HMODULE module, uint32_t id, char* buffer, int size)
{
    if (size <= 0)
        return 0;
    const std::string text = LoadString(module, id);
    const size_t length = std::min<size_t>(text.size(), size - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
    return int(length);
}

}
