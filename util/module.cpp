// Start and end of this library.

#include "platform/module.h"
#include "platform/separators.h"
#include "util/inner/late.h"
#include "util/inner/module.h"

namespace util {
namespace {
HMODULE self = 0;
}

HMODULE ownModule() { return self; }

std::string ownFolder() { return WithoutFileName(GetModuleFileName(self)); }

}

int UtilEntry(HMODULE module, uint32_t reason)
{
    using util::Library;
    if (reason == DLL_PROCESS_ATTACH)
        util::self = module;
    else if (reason == DLL_PROCESS_DETACH)
        for (const Library library :
             {Library::Graphics, Library::Store, Library::RuntimeLanguage, Library::AuthorLanguage, Library::Monikers,
              Library::Download, Library::Notification, Library::Hosting, Library::Version, Library::Themes,
              Library::Spelling, Library::Editor, Library::Compiler})
            util::releaseLibrary(library);
    return 1;
}
