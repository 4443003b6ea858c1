// compact-book <book> <copy>: writes the one over the other with a compacting save, again and
// again, until a test kills it. Its first page is named after the number of the save. Writes a byte
// to standard output after each.

#include "base/store/files.h"
#include "net/service.h"
#include "pcode/property.h"
#include "platform/process.h"

#include <string>
#include <unistd.h>

namespace {

const char *source, *target;

Result<void> saveForEver()
{
    TRY(ask(CdbInit));
    TRY_SET(const CDBID instance,
            ask(
                CdbCreateInstance, [](Notice, ARG, const NoticeBlock*) -> ARG { return 0; }, 1, 2));
    TRY(ask(CdbFileOpen, instance, source));
    TRY_SET(const Reference book, askReference(CdbCreateBookRef, instance, nullptr));
    TRY_SET(const Reference page, askReference(CdbCreatePageRef, *book, PageBy::Index, 0));
    for (int save = 1;; save++) {
        TRY(setProperty(instance, *page, Property::Name, ("save" + std::to_string(save)).c_str()));
        TRY(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = target, .overwrite = true, .compact = true}));
        if (write(1, ".", 1) != 1)
            return Status::Failed;
    }
}

int run(HMODULE, const char*, int)
{
    StartVlkNet3Thread();
    return int(saveForEver().status());
}

}

int main(int argc, char** argv)
{
    if (argc != 3)
        return 2;
    source = argv[1];
    target = argv[2];
    return PlatformRun(argc, argv, run);
}
