// The library's start and end, and the windows whose loss of the focus is put off: a control that
// hears of it in the middle of a call of its own may not survive what scripts then do.

#include "activex/hosting.h"

#include "activex/inner/host.h"
#include "activex/inner/library.h"
#include "platform/choose.h"
#include "platform/clipboard.h"
#include "platform/control.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/text.h"

using namespace activex;

namespace {

HMODULE ownModule = 0;
ATOM originalProcedure = 0;  // names the property of a window that has SubClassProc
uint32_t lateKillFocus = 0;

bool subclass(HWND window, LPARAM = 0)
{
    if (const intptr_t procedure = GetProp(window, originalProcedure) ? 0 : GetWindowLong(window, GWL_WNDPROC)) {
        SetProp(window, originalProcedure, procedure);
        SetWindowLong(window, GWL_WNDPROC, reinterpret_cast<intptr_t>(SubClassProc));
    }
    return true;
}

}

int HostingEntry(HMODULE module, uint32_t reason)
{
    if (reason == DLL_PROCESS_ATTACH)
        ownModule = module;
    else if (reason == DLL_PROCESS_DETACH)
        hostLink.release();
    return 1;
}

HRESULT OCXOleInitialize(int hostChoice)
{
    if (!hostLink.load(hostChoice == 0 ? "VLUTIL.DLL" : "VLRMT.DLL"))
        return E_UNEXPECTED;
    const HRESULT result = OleInitialize();
    if (result != E_UNEXPECTED && !originalProcedure) {
        originalProcedure = GlobalAddAtom("BrisOriginalWindowProc");
        lateKillFocus = RegisterWindowMessage("BrisKillFocus");
    }
    return result;
}

void OCXOleUninitialize()
{
    hostLink.release();
    if (hostLink.useCount() == 0 && originalProcedure)
        GlobalDeleteAtom(std::exchange(originalProcedure, 0));
    OleUninitialize();
}

LRESULT SubClassProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const intptr_t original = GetProp(window, originalProcedure);
    if (message == WM_KILLFOCUS) {
        PostMessage(window, lateKillFocus, wParam, lParam);
        return 0;
    }
    if (message == WM_DESTROY && original) {
        RemoveProp(window, originalProcedure);
        SetWindowLong(window, GWL_WNDPROC, original);
    }
    return CallWindowProc(original ? reinterpret_cast<WNDPROC>(original) : DefWindowProc, window,
                          message == lateKillFocus ? WM_KILLFOCUS : message, wParam, lParam);
}

HMODULE DoGetDLLInstance() { return ownModule; }
uint32_t DoGetRightClickMenuResourceName() { return 1007; }
uint32_t DoGetRightClickMenuResourceId() { return 703; }
uint32_t DoGetRightClickCommandsName() { return 1006; }
uint32_t DoGetRightClickCommandsId() { return 1008; }
uint32_t DoGetRightClickMenuId() { return 1009; }

void* NoNearProc() { return nullptr; }

namespace activex {

const ClipboardFormats& clipboardFormats()
{
    const auto named = [](const char* name) { return uint16_t(RegisterClipboardFormat(name)); };
    static const ClipboardFormats formats = {named("Object Descriptor"), named("Link Source Descriptor"),
                                             named("Embed Source"),      named("Embedded Object"),
                                             named("Link Source"),       named("OwnerLink"),
                                             named("FileName")};
    return formats;
}

void deferFocusLoss(HWND window)
{
    if (!originalProcedure || GetProp(window, originalProcedure))
        return;
    EnumChildWindows(window, subclass, 0);
    subclass(window);
}

void reportInternalError(const char* source, int line, bool show)
{
    static std::string lastSource = "Unknown";
    if (source)
        lastSource = source;
    const std::string text = Format("A internal error has occurred in File '%s' line %d.\nPlease report this error.\n"
                                    "Press OK to continue; Cancel to Exit Vellumia.",
                                    lastSource, line);
    OutputDebugString(text.c_str());
    if (!show)
        return;
    ReleaseCapture();
    if (MessageBox(0, text.c_str(), "Vellumia ActiveX Module", MB_SYSTEMMODAL | MB_ICONHAND | MB_OKCANCEL) == IDCANCEL)
        FatalAppExit("Vellumia:  Application Fatal Exit");
}

}
