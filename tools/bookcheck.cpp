// bookcheck <book>: opens a book as a reader would and lets each of its records look at
// itself. Prints what a corruption log would hold; the file is not changed. Nothing that the
// book brings is run: who checks one may not trust it.
//
// Answers 0 when nothing was found, 1 when the book is damaged, 2 when it can't be checked.

#include "base/books/check.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/classtable.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "common/guards.h"
#include "net/service.h"
#include "platform/process.h"
#include "platform/test.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <set>

namespace {

void tellWhatWasNotAsked(const CLASSTABLE* classes)
{
    std::set<std::string> libraries;
    for (const CLASSENTRY* const entry : classEntriesOf(classes))
        if (const char* const source = entry->text(entry->sourceName); source && !entry->isControl())
            libraries.insert(source);
    for (const std::string& name : libraries)
        std::printf("objects of %s were not asked: its code would run\n", name.c_str());
}

Result<void> listProblems(const std::string& path, std::string& lines)
{
    TRY(ask(CdbInit));
    const CDBCLIENTPROC noWindow = [](Notice, ARG, const NoticeBlock*) -> ARG { return 0; };
    bookTrust.allowsLibraries = [] { return false; };
    TRY_SET(const CDBID instance, ask(CdbCreateInstance, noWindow, 1, 2));
    const AtExit destroy([&] { (void)ask(CdbDestroyInstance, instance); });
    TRY(ask(CdbFileOpen, instance, path.c_str()));
    const AtExit close([&] { (void)ask(CdbFileClose, instance, 1); });
    const BookEntry& book = *findThread(instance)->book;
    tellWhatWasNotAsked(book.classes);
    return findProblems(book.file, &lines).status();
}

int run(HMODULE, const char* commandLine, int)
{
    const std::string_view given = commandLine;
    const std::string path(given.starts_with('"') ? given.substr(1, given.size() - 2) : given);
    if (!StartVlkNet3Thread())
        return 2;
    std::string lines;
    const Status status = listProblems(path, lines).status();
    StopVlkNet3Thread();

    std::erase(lines, '\r');
    std::printf("%s", lines.c_str());
    if (status == Status::Ok)
        std::printf("the records are sound\n");
    else
        std::printf("the check ends with status %d\n", int(status));
    return status == Status::Ok ? 0 : status == Status::Damaged ? 1 : 2;
}

}

int main(int argc, char** argv)
{
    if (argc != 2) {
        std::fprintf(stderr, "usage: bookcheck <book>\n");
        return 2;
    }
    // The platform hands it on as a drive path, in the system's code page.
    std::string book = std::filesystem::absolute(argv[1]);
    argv[1] = book.data();
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // Nobody is there to answer a box.
    TestAnswer([](const TestQuestion& question) {
        std::printf("%s\n", question.text.c_str());
        return question.usual;
    });
    return PlatformRun(argc, argv, run);
}
