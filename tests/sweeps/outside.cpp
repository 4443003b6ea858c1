// Whatever a script says in a guest's reader, no file changes. So a routine whose row in the tables forgets that it
// reaches beyond books is found here.

#include "tests/sweeps/sweep.h"

#include "common/guards.h"
#include "runtime/shared/environment.h"

#include <filesystem>
#include <map>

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

}

void changeNoFileFromInside()
{
    openFreshBook();
    const Replaced noneIsTrusted(environment.isGuests, true);
    tryAll("for a page from a URL");
    const Replaced secure(environment.secureMode, true);
    tryAll("in secure mode");
}

}
