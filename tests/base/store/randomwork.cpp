// Random work on a real book against a plain model. VELLUMIA_STEPS makes it run longer, and another way.

#include "tests/base/store/model.h"

#include "tests/base/witness.h"
#include "tools/longloops.h"

#include <sstream>

namespace {

void work(unsigned seed, int steps, bool withFailures)
{
    steps = stepsOr(steps);
    seed += std::getenv("VELLUMIA_STEPS") ? unsigned(steps) : 0;
    ModelBook book(seed);
    std::mt19937 random(seed);
    book.addPages(3);
    book.addAllClasses();
    for (int step = 1; step <= steps; step++) {
        CAPTURE(step);
        book.change(withFailures);
        if (step % 25 != 0)
            continue;
        HCachePurge();
        const unsigned how = random() % 5;
        CAPTURE(how);
        if (how == 0)
            book.save();
        else if (how == 1)
            book.reopen();
        else
            book.goOnWithCopy(how != 2);
        book.verify();
    }
    book.goOnWithCopy(true);
    book.close();
    // Under a name that the code page spells otherwise than the command line.
    const std::filesystem::path home = std::getenv("VELLUMIA_HOME");
    std::filesystem::rename(home / book.path.substr(book.path.rfind('\\') + 1), home / "übrig.vlk");
    const Finding finding = inspect("übrig.vlk", "--check");
    CHECK_MESSAGE(finding.code == 0, finding.text);
    CHECK(finding.text.find(" *IDTABLE*") != std::string::npos);

    // A layer with gaps holds a block that its class has lost, or that compaction doesn't know of.
    std::istringstream lines(finding.text);
    for (std::string line; std::getline(lines, line);)
        if (line.find(": Page,") != line.npos || line.find(": Background,") != line.npos)
            CHECK_MESSAGE(std::stoi(line.substr(line.find("records, ") + 9)) < 50, line);
}

}

TEST_CASE("a book equals its model through changes, saves and copies") { work(1, 1000, false); }

TEST_CASE("whichever allocation of a change fails, the book is as it was") { work(2, 250, true); }
