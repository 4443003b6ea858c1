// Window classes of this process.

#include "platform/inner/class.h"

#include "platform/inner/scroll.h"

#include "platform/text.h"

#include "common/characters.h"

#include <atomic>

namespace platform {
namespace {

// Keeps the window classes of the process in one map from folded name to a shared Class record. A
// registration adds its module to the record's set, and the record leaves the map with its last
// module. Changes and lookups of the map hold classesLock, and callers get a shared pointer, so a
// record they hold outlives its removal.
constexpr uint32_t ERROR_CLASS_ALREADY_EXISTS = 1410, ERROR_CLASS_DOES_NOT_EXIST = 1411, ERROR_CLASS_HAS_WINDOWS = 1412;

std::mutex classesLock;
// Raised before use, so the first class gets 0xC001. It never goes down: a name registered anew
// gets a new atom.
uint16_t atoms = 0xC000;
// Atomic because iconOfProgram reads it without classesLock.
std::atomic<HICON> firstIcon = 0;

std::map<std::string, std::shared_ptr<Class>>& classes()
{
    static std::map<std::string, std::shared_ptr<Class>> all;
    return all;
}

}

std::string foldedName(const char* name)
{
    static constexpr auto table = makeCharacterTable();
    std::string result = name ? name : "";
    // The cast to uint8_t keeps bytes above 127 from becoming negative indexes.
    for (char& c : result)
        c = char(table[uint8_t(c)].folded);
    return result;
}

std::shared_ptr<Class> findClass(const char* name)
{
    static std::once_flag builtIn;
    // Comes before the lock, since RegisterClass takes the same mutex and a thread can't lock it
    // twice.
    std::call_once(builtIn, registerScrollBar);
    std::lock_guard hold(classesLock);
    const auto found = classes().find(foldedName(name));
    return found == classes().end() ? nullptr : found->second;
}

HICON iconOfProgram() { return firstIcon; }

ATOM RegisterClass(const WNDCLASS* description)
{
    if (!description || !description->lpszClassName || !*description->lpszClassName || !description->lpfnWndProc) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    std::lock_guard hold(classesLock);
    auto& place = classes()[foldedName(description->lpszClassName)];
    if (!place) {
        place = std::make_shared<Class>(description->lpszClassName, *description);
        // The caller's string may go after the call, so the description points to the record's own
        // copy.
        place->description.lpszClassName = place->name.c_str();
        place->description.lpszMenuName = nullptr;
        place->atom = ++atoms;
        if (!firstIcon)
            firstIcon = description->hIcon;
    }
    // Two modules that register the same name share one class.
    if (!place->modules.insert(description->hInstance).second) {
        // Only a repeat by the same module fails. Another module gets the existing atom, and its
        // own description is ignored.
        SetLastError(ERROR_CLASS_ALREADY_EXISTS);
        return 0;
    }
    return place->atom;
}

bool UnregisterClass(const char* name, HMODULE module)
{
    std::lock_guard hold(classesLock);
    const auto found = classes().find(foldedName(name));
    if (found == classes().end() || !found->second->modules.contains(module)) {
        SetLastError(ERROR_CLASS_DOES_NOT_EXIST);
        return false;
    }
    Class& kind = *found->second;
    // Windows matter only when the last module leaves. Lock order here is classesLock, then
    // treeLock.
    if (kind.modules.size() == 1) {
        std::lock_guard tree(treeLock);
        if (classInUse(kind)) {
            SetLastError(ERROR_CLASS_HAS_WINDOWS);
            return false;
        }
    }
    kind.modules.erase(module);
    if (kind.modules.empty())
        classes().erase(found);
    return true;
}

bool GetClassInfo(HMODULE, const char* name, WNDCLASS* description)
{
    const std::shared_ptr<Class> found = findClass(name);
    if (!found) {
        SetLastError(ERROR_CLASS_DOES_NOT_EXIST);
        return false;
    }
    *description = found->description;
    return true;
}

std::string GetClassName(HWND window)
{
    if (const std::optional<FarWindow> far = farWindow(window))
        return far->className;
    return look(window, [](const Window& w) { return w.kind->name; });
}

int GetClassName(HWND window, char* buffer, int size)
{
    // A negative size would become a huge size_t, so it ends here with 0.
    return buffer && size > 0 ? CopyText(buffer, size_t(size), GetClassName(window)) : 0;
}

}
