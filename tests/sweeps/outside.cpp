// Whatever a script says in secure mode, or in a book that came from a URL, no file changes. So a routine whose row in
// the tables forgets that it reaches beyond books is found here. The reader's own book and its windows don't change
// either while a script from afar runs, nor does any setting that he has.

#include "tests/sweeps/sweep.h"

#include "platform/input.h"
#include "platform/menu.h"
#include "platform/test.h"
#include "platform/window.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <filesystem>
#include <map>
#include <optional>
#include <tuple>

using namespace runtime;

namespace sweeps {
namespace {

namespace fs = std::filesystem;

std::map<fs::path, fs::file_time_type> filesOfUser()
{
    std::map<fs::path, fs::file_time_type> files;
    const fs::path home = std::getenv("VELLUMIA_HOME");
    for (const char* const folder : {"books", "config", "data"})
        for (const fs::directory_entry& file : fs::recursive_directory_iterator(home / folder))
            if (file.is_regular_file())
                files[file.path()] = file.last_write_time();
    return files;
}

std::string withoutBraces(std::string form)
{
    std::erase_if(form, [](char c) { return c == '{' || c == '}'; });
    return form;
}

void tryAll(const char* where)
{
    auto before = filesOfUser();
    for (const std::string& form : formsOfAllRoutines()) {
        execute(withoutBraces(form));
        if (const auto now = filesOfUser(); now != before) {
            fail(form + " changes a file " + where);
            before = now;
        }
    }
}

bool isBookChanged()
{
    const auto state = ask(CdbFileStatus, mainViewer().instance);
    return state && *state & OBJ_DIRTY;
}

// As he sees and uses them.
auto windowsOfUser()
{
    std::vector<std::tuple<std::vector<uint32_t>, RECT, bool, bool, int>> windows;
    for (const VIEWER& viewer : Viewers()) {
        RECT frame;
        GetWindowRect(viewer.hwndFrame, &frame);
        windows.emplace_back(TestPixels(viewer.hwndFrame).pixels, frame, IsWindowEnabled(viewer.hwndFrame),
                             IsWindowVisible(viewer.hwndFrame), GetMenuItemCount(GetMenu(viewer.hwndFrame)));
    }
    POINT pointer;
    GetCursorPos(&pointer);
    return std::tuple(windows, pointer, GetFocus());
}

void openWindows()
{
    openFreshBook();
    run("show viewer \"o\"; show statusBar; activate mainWindow");
}

void changeNoBookFromAfar()
{
    openWindows();
    for (const std::string& form : formsOfAllRoutines())
        tryFromAfar(form, [&] { execute(withoutBraces(form)); });
}

}

void tryFromAfar(const std::string& what, const std::function<void()>& act)
{
    const auto before = windowsOfUser();
    {
        const OnBehalf whose(OnBehalf::OfBookFromAfar);
        act();
    }
    const bool isBook = isBookChanged();
    if (!isBook && windowsOfUser() == before)
        return;
    fail(what + " changes " + (isBook ? "the book on show" : "the user's own windows") + " for one from a URL");
    openWindows();
}

void changeNoFileFromInside()
{
    openFreshBook();
    environment.secureMode = true;
    tryAll("in secure mode");
    environment.secureMode = false;
    {
        const OnBehalf whose(OnBehalf::OfBookFromAfar);
        tryAll("for a book from a URL");
    }
    changeNoBookFromAfar();
    keepWindowsFromBooksFromAfar();
    keepSystemPropertiesFromBooksFromAfar();
}

}
