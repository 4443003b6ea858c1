// Finds the commands for controls in the library that hosts them.

#include "util/controlcommands.h"

#include "util/config.h"
#include "util/inner/late.h"

using namespace util;

namespace {

TransMsgCallback translation = nullptr;

uint32_t askNumber(Entry entry)
{
    return callEntry<uint32_t>(entry, [] { return 0; });
}

}

int OcxInterface::DoCmdUnloadClass(STATUS* status, uint32_t descriptor)
{
    return callEntry<int>(
        Entry::Controls_DoCmdUnloadClass, [] { return 0; }, status, descriptor);
}

void* OcxInterface::find(Command command)
{
    static constexpr std::pair<Entry, const char*> entries[] = {
#define CONTROL(name, result, ...) {Entry::Controls_##name, SignatureOf<result, OP, __VA_ARGS__>::letters},
#include "util/controlcommands.def"
#undef CONTROL
    };
    const auto [entry, signature] = entries[size_t(command)];
    return findEntry(entry, signature);
}

std::optional<OcxInterface> GetOCXInterface32(OP object)
{
    return ensureLibrary(Library::Controls) ? std::optional(OcxInterface(object)) : std::nullopt;
}

void* GetOCXInterface16(ARG)
{
    internalError(1255);
    return nullptr;
}

HMODULE DoGetOCXDLLInstance() { return askNumber(Entry::Controls_DoGetDLLInstance); }
uint32_t DoGetOCXRightClickMenuResourceName() { return askNumber(Entry::Controls_DoGetRightClickMenuResourceName); }
uint32_t DoGetOCXRightClickMenuResourceId() { return askNumber(Entry::Controls_DoGetRightClickMenuResourceId); }
uint32_t DoGetOCXRightClickCommandsName() { return askNumber(Entry::Controls_DoGetRightClickCommandsName); }
uint32_t DoGetOCXRightClickCommandsId() { return askNumber(Entry::Controls_DoGetRightClickCommandsId); }
uint32_t DoGetOCXRightClickMenuId() { return askNumber(Entry::Controls_DoGetRightClickMenuId); }

int SetTransMsg32Callback(TransMsgCallback callback)
{
    translation = callback;
    return 1;
}

TransMsgCallback GetTransMsgWinProc() { return TransMsgWinProc; }

LRESULT TransMsgWinProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return translation ? translation(window, message, wParam, lParam) : 0;
}
