// Shows the help file. Without a viewer the desktop opens it with whatever program it has for it. Such a
// program takes no topic, so the context then only decides whether F1 means anything.

#include "util/help.h"

#include "platform/control.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/config.h"
#include "util/inner/module.h"
#include "util/messages.h"
#include "util/paths.h"

namespace {

// Turns the current help context into a request, first to the viewer and, if that fails, to the
// desktop. The file's name comes from the settings or, when they have none, from the library's own
// texts. Dialog hooks and F1 end in CxtHelpShowHelp, which reads the context that was set before.
constexpr int usualNameText = 5696, settingKeyText = 5768;
constexpr uint16_t helpButton = 3, helpButtonOfCommonDialogs = 1038;

std::string placed(const std::string& name)
{
    return FindLastSeparator(name) == name.npos ? util::ownFolder() + name : name;
}

std::string helpFileName()
{
    char name[MAX_PATH + 1] = "";
    GetVlkIniProfileString("Vellumia", messageText(settingKeyText).c_str(), "", name, sizeof name);
    return *name ? placed(name) : messageText(usualNameText);
}

}

bool CxtHelpShowHelp(HWND window)
{
    constexpr uint32_t lastError = 32;
    const std::string name = helpFileName();
    // Tested before the name is placed, since an empty one would turn into the path of our own
    // folder.
    if (name.empty())
        return false;
    // A name from the settings is placed already and has a separator, so a second pass leaves it
    // alone; the usual name may still be bare.
    const std::string file = placed(name);
    HelpContext context;
    CxtHelpGetContext(&context);
    // The id merely decides between topic and index; the word is the topic's number. ShellExecute
    // reports success by values above 32.
    return WinHelpWrapper(window, file.c_str(), context.id ? HelpCommand::Topic : HelpCommand::Index, context.word)
        || ShellExecute(window, "open", file, "", "", SW_SHOWNORMAL) > lastError;
}

bool CxtHelpShowContextHelp(HWND window, uint16_t id, uint16_t word)
{
    // Must be made before the new context is set. It goes out of scope after the help was asked
    // for, which puts the old context back.
    const HelpContextKept kept;
    CxtHelpSetContext(id, word);
    return CxtHelpShowHelp(window);
}

uint32_t CxtHelpGetGlobalHelpMsg() { return RegisterWindowMessage("VLM_CONTEXT_HELP"); }

bool isHelpThere() { return isFileThere(placed(helpFileName())); }

void grayMissingHelp(HWND dialog)
{
    if (isHelpThere())
        return;
    for (const int id : {int{helpButton}, int{helpButtonOfCommonDialogs}})
        EnableWindow(GetDlgItem(dialog, id), false);
}

intptr_t DefHelpHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG)
        grayMissingHelp(dialog);
    if (message != WM_COMMAND || (LOWORD(wParam) != helpButton && LOWORD(wParam) != helpButtonOfCommonDialogs))
        return 0;
    CxtHelpShowHelp(dialog);
    return 1;
}

bool ProcessValidF1()
{
    HelpContext context;
    CxtHelpGetContext(&context);
    // An id of 0 means that no context is set. Otherwise F1 counts as handled, even if no help
    // could be shown.
    if (!GetActiveWindow() || !GetFocus() || !context.id)
        return false;
    CxtHelpShowHelp(GetActiveWindow());
    return true;
}

int GetVlkHelpFileName(char* buffer, uint32_t size) { return CopyText(buffer, size, helpFileName()) > 0; }
