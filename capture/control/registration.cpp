// How programs find the control. The keys are those of registry.txt, which an installed system enters by itself.

#include "capture/analyzer.h"

#include "capture/inner/worker.h"
#include "platform/module.h"
#include "util/classkeys.h"

#include <ranges>

namespace capture {
namespace {

// Answers what COM asks of the library: it hands out a factory for the control, enters and removes
// the registry keys, and says when the library may be unloaded. Registering and unregistering both
// walk entries(), which reads the list from the module's own resource, so they agree on the keys.
// Factories, locks, controls and workers share the count in LibraryUse, and unloading is allowed
// only at 0.
constexpr char libraryName[] = "MIMRECANALYZER.DLL";
constexpr int keysResource = 102;

class Factory : public ComObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown* outer, const IID& wanted, void** object) override
    {
        return object ? makeAnalyzer(outer, wanted, object) : E_POINTER;
    }
    HRESULT LockServer(bool lock) override { return LibraryUse::count += lock ? 1 : -1, S_OK; }

private:
    LibraryUse use_;
};

struct Entry {
    std::string key, name, text;  // the key below the root of classes
};

std::vector<Entry> entries()
{
    const HMODULE module = GetModuleHandle(libraryName);
    const HRSRC resource = FindResource(module, keysResource, RT_RCDATA);
    const std::string_view list(static_cast<const char*>(LockResource(LoadResource(module, resource))),
                                SizeofResource(module, resource));
    const std::string placeholder = "%Program%\\" + std::string(libraryName);
    std::vector<Entry> all;
    std::string key;
    // A line in brackets sets the key for the lines after it: [HKEY_CLASSES_ROOT\CLSID] leaves
    // CLSID. The first equals sign divides, so @=a=b gives the name @ and the text a=b. Lines must
    // end in a bare line feed, as the closing bracket is cut off as the last character.
    for (const auto piece : std::views::split(list, '\n')) {
        std::string line(piece.begin(), piece.end());
        if (const size_t at = line.find(placeholder); at != line.npos)
            line.replace(at, placeholder.size(), GetModuleFileName(module));
        if (line.starts_with('['))
            key = line.substr(0, line.size() - 1).substr(line.find('\\') + 1);
        else if (const size_t sign = line.find('='); sign != line.npos)
            all.push_back({key, line.substr(0, sign), line.substr(sign + 1)});
    }
    return all;
}

// With what others have put below it.
void deleteKey(const std::string& path)
{
    HKEY key;
    if (RegOpenKeyEx(HKEY_CLASSES_ROOT, path.c_str(), &key) != 0)
        return;
    std::vector<std::string> below;
    // The number of names found so far is the index of the next. They are collected before the
    // first is deleted, since deleting would shift the indexes.
    for (char name[256]; RegEnumKey(key, uint32_t(below.size()), name, sizeof name) == 0;)
        below.push_back(path + "\\" + name);
    RegCloseKey(key);
    std::ranges::for_each(below, deleteKey);
    // Comes last because RegDeleteKey refuses a key that still has others below it.
    RegDeleteKey(HKEY_CLASSES_ROOT, path.c_str());
}

}

}

using namespace capture;

HRESULT DllCanUnloadNow() { return LibraryUse::count == 0 ? S_OK : S_FALSE; }

HRESULT DllGetClassObject(const GUID& classId, const IID& wanted, void** factory)
{
    if (!factory)
        return E_POINTER;
    *factory = nullptr;
    return classId == analyzerClass ? ComPtr<IClassFactory>(new Factory)->QueryInterface(wanted, factory)
                                    : CLASS_E_CLASSNOTAVAILABLE;
}

HRESULT DllRegisterServer()
{
    for (const Entry& entry : entries())
        if (!setClassesValue(entry.key, entry.text, entry.name == "@" ? nullptr : entry.name.c_str()))
            return E_FAIL;
    return S_OK;
}

HRESULT DllUnregisterServer()
{
    // Several values may share a key; deleting it a second time finds nothing and returns.
    for (const Entry& entry : entries())
        deleteKey(entry.key);
    return S_OK;
}
