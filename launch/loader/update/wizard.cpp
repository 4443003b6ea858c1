// The pages of the update. One that works shows its text, and begins when a timer says
// that the user has had time to see it.

#include "launch/loader/inner/update.h"

#include "common/guards.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/wizard.h"
#include "util/config.h"

#include <list>

namespace loader {
namespace {

enum PageNumber : size_t { Welcome, StartBackup, ReplaceLoader, FetchList, Choose, ReplaceFiles, Complete, Failed };

constexpr int errorLabel = 1002, fileList = 1003;
constexpr uint32_t workTimer = 1, workDelay = 500;
constexpr std::string_view asBackup = "_CONT_NET ", asNewLoader = "_CONT_LOCAL";

struct Update {
    HMODULE instance = 0;
    std::string loaderToReplace{};
    std::vector<UpdateEntry> entries{};
    int release = 0;  // of their list
    std::string pendingError{};
};
Update update;

void startNext(const std::string& program, std::string_view suffix, const std::string& argument = {})
{
    const std::string line = Format("\"%s\" %s%s%s", program, updateSwitch, suffix, argument);
    const HANDLE process = CreateProcess(line, "", SW_SHOWNORMAL);
    if (!process)
        throw unexpected(update.instance, "UPDATE2", GetLastError());
    CloseHandle(process);
}

void startBackup()
{
    const std::string own = GetModuleFileName(update.instance);
    const uint32_t attributes = GetFileAttributes(own);
    if (attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_READONLY)
        throw UpdateFailure{textOf(update.instance, Text::ReadOnly, own)};
    startNext(backUp(update.instance, own), asBackup, '"' + own + '"');
}

// The backup's module has the loader's name. Whatever the command line says, no other file is replaced.
void replaceLoader()
{
    const std::string own = GetModuleFileName(update.instance);
    if (!SameFile(update.loaderToReplace, own))
        throw unexpected(update.instance, "UPDATE2", ERROR_ACCESS_DENIED);
    BindInternetClient(update.instance);
    const TemporaryFile list(update.instance), file(update.instance);
    const int release = downloadList(update.instance, list);
    DownloadFile(update.instance, loaderLocation(update.instance), release, file);
    install(update.instance, file, own);
    rememberRelease(release);
    startNext(own, asNewLoader);
}

void fetchList()
{
    BindInternetClient(update.instance);
    const TemporaryFile list(update.instance);
    update.release = downloadList(update.instance, list);
    update.entries = readUpdateList(update.instance, list.path);
}

// A file, and what it takes the place of.
struct Replacement {
    const std::string target;
    const TemporaryFile file{update.instance}, old{update.instance};
};

// The first is replaced only when the last has come, is genuine and has its backup. If one can't be replaced, all are
// the old ones again: they may need each other.
void replaceFiles()
{
    std::erase_if(update.entries, [](const UpdateEntry& entry) { return !entry.selected; });
    std::list<Replacement> replacements;
    for (const UpdateEntry& entry : update.entries)
        DownloadFile(update.instance, entry.source, update.release, replacements.emplace_back(entry.target).file);
    for (const auto& [target, file, old] : replacements)
        if (!CopyFile(backUp(update.instance, target), old.path, false))
            throw unexpected(update.instance, "UPDATE2", GetLastError());
    std::vector<const Replacement*> done;
    try {
        for (const Replacement& each : replacements) {
            install(update.instance, each.file, each.target);
            done.push_back(&each);
        }
    } catch (UpdateFailure& failure) {
        for (const Replacement* const each : done)
            try {
                install(update.instance, each->old, each->target);
            } catch (const UpdateFailure& notBack) {
                failure.text += "\n\n" + notBack.text;
            }
        throw;
    }
    rememberRelease(update.release);
}

void showFiles(HWND page)
{
    SendDlgItemMessage(page, fileList, LB_RESETCONTENT, 0, 0);
    for (const UpdateEntry& entry : update.entries)
        SendDlgItemMessage(page, fileList, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>(entry.target.c_str()));
    SendDlgItemMessage(page, fileList, LB_SETSEL, 1, -1);
}

void takeChoice(HWND page)
{
    for (size_t i = 0; i < update.entries.size(); i++)
        update.entries[i].selected = SendDlgItemMessage(page, fileList, LB_GETSEL, i, 0) > 0;
}

void showError(HWND page)
{
    if (update.pendingError.empty())
        showBox(update.instance, unexpected(update.instance, "UPDATE2", GetLastError()).text);
    else
        SetDlgItemText(page, errorLabel, update.pendingError.c_str());
}

struct Page {
    int dialog;
    int onward;                // the button that leaves it
    void (*work)() = nullptr;  // presses that button itself
    void (*shown)(HWND page) = nullptr;
    void (*left)(HWND page) = nullptr;
};

constexpr Page pages[] = {
    {101, PSBTN_NEXT},
    {103, PSBTN_FINISH, startBackup},
    {104, PSBTN_FINISH, replaceLoader},
    {105, PSBTN_NEXT, fetchList},
    {106, PSBTN_NEXT, nullptr, showFiles, takeChoice},
    {107, PSBTN_NEXT, replaceFiles},
    {120, PSBTN_FINISH},
    {121, PSBTN_FINISH, nullptr, showError},
};
static_assert(std::size(pages) == Failed + 1);

void fail(HWND wizard, const UpdateFailure& failure)
{
    update.pendingError = failure.text;
    SendMessage(wizard, PSM_SETCURSEL, Failed, 0);
}

void activate(const Page& page, HWND window, HWND wizard)
{
    const bool finishes = page.onward == PSBTN_FINISH;
    SendMessage(wizard, PSM_SETWIZBUTTONS, 0, page.work ? 0 : finishes ? PSWIZB_FINISH : PSWIZB_NEXT);
    if (page.work || finishes)
        SendMessage(wizard, PSM_CANCELTOCLOSE, 0, 0);
    if (page.shown)
        page.shown(window);
    if (page.work && !SetTimer(window, workTimer, workDelay, nullptr))
        fail(wizard, unexpected(update.instance, "UPDATE2", GetLastError()));
}

// A question on the way lets messages in: the wizard is not closed under the work.
void work(const Page& page, HWND wizard)
{
    try {
        EnableWindow(wizard, false);
        const AtExit enable([&] { EnableWindow(wizard, true); });
        page.work();
    } catch (const UpdateFailure& failure) {
        return fail(wizard, failure);
    }
    SendMessage(wizard, PSM_PRESSBUTTON, WPARAM(page.onward), 0);
}

intptr_t pageProcedure(HWND window, uint32_t message, WPARAM, LPARAM lParam)
{
    const auto page = [&]() -> const Page& { return pages[GetWindowLong(window, DWL_USER)]; };
    switch (message) {
    case WM_INITDIALOG:
        SetWindowLong(window, DWL_USER, lParam);
        return 0;
    case WM_NOTIFY:
        if (const auto& notice = *reinterpret_cast<const PSHNOTIFY*>(lParam); notice.code == PSN_SETACTIVE)
            activate(page(), window, notice.wizard);
        else if (notice.code == PSN_WIZNEXT && page().left)
            page().left(window);
        return 1;
    case WM_TIMER:
        KillTimer(window, workTimer);
        work(page(), GetParent(window));
        return 1;
    default:
        return 0;
    }
}

// Nothing: the switch is none of ours.
std::optional<PageNumber> startPageOf(std::string_view commandLine)
{
    if (commandLine.empty())
        return Welcome;
    if (const auto path = textBehind(commandLine, std::string(updateSwitch).append(asBackup))) {
        update.loaderToReplace = *path;
        std::erase(update.loaderToReplace, '"');
        return ReplaceLoader;
    }
    if (textBehind(commandLine, std::string(updateSwitch).append(asNewLoader)))
        return FetchList;
    return std::nullopt;
}

}

void RunUpdateWizard(HMODULE instance, std::string_view commandLine)
{
    update = {instance};
    const std::optional<PageNumber> startPage = startPageOf(commandLine);
    if (!startPage)
        return;
    STATUS status = 0;
    InitConfig(&status, instance, nullptr, instance, nullptr, nullptr);
    const AtExit shutdown(ShutdownConfig);
    if (status != 0) {
        showBox(instance, unexpected(instance, "UPDATE", GetLastError()).text);
        return;
    }
    std::vector<PROPSHEETPAGE> sheetPages;
    for (const Page& page : pages)
        sheetPages.push_back({page.dialog, pageProcedure, &page - pages});
    const PROPSHEETHEADER sheet = {0, instance, "Vellumia(tm) Update Wizard", sheetPages, *startPage};
    PropertySheet(&sheet);
}

UpdateFailure unexpected(HMODULE instance, const char* module, uint32_t error, std::source_location where)
{
    return {textOf(instance, Text::Unexpected, error, module, where.line())};
}

}
