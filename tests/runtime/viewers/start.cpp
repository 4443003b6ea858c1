// The command line, file names, and the check that every call of the store passes.

#include "runtime/startup/inner/start.h"

#include "common/guards.h"
#include "platform/test.h"
#include "runtime/machine/errors.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"

#include <doctest/doctest.h>

using namespace runtime;

TEST_CASE("the runtime takes its own switches out of the command line")
{
    // Switches may begin with - or / and be in either case. A page number counts from 1 and is
    // kept from 0, so 3 gives 2, while 0 stays 0. Of two first pages the later one holds.
    const struct {
        const char* line;
        // /SYS:P also turns secure mode on, unless /SYS:NS is there, even before it. A window
        // number of more than 32 bits gives 0. Unknown /SYS: switches are dropped, but -x is left
        // for others. A switch counts only outside quotes and at the start of a word.
        Switches expected;
    } cases[] = {
        {"  a.vlk /sys:pg#=3 x", {.firstPage = uint16_t{2}, .systemBook = "", .rest = "a.vlk x"}},
        {"-SYS:PG#=0", {.firstPage = uint16_t{0}, .systemBook = "", .rest = ""}},
        {"-SYS:PG#=2 -SYS:PG=\"the end\" b", {.firstPage = "the end", .systemBook = "", .rest = "b"}},
        {"/SYS:P /SYS:HP32=0x1A2B", {0x1A2B, true, true, {}, "", ""}},
        {"/SYS:NS /SYS:P /SYS:HP32=0x123456789", {0, true, false, {}, "", ""}},
        {"/SYS:HP /SYS:ACX16 /SYS:OTHER -x /SYS:STARTUPSYSBOOK=s.sbk", {0, false, false, {}, "s.sbk", "-x "}},
        // The name of a book can't end secure mode.
        {"-SYS:S \"a /SYS:NS b.vlk\" c/SYS:NS", {0, false, true, {}, "", "\"a /SYS:NS b.vlk\" c/SYS:NS"}},
        {"-SYS:S -SYS:NS.vlk a.vlk", {0, false, true, {}, "", "a.vlk"}},
    };
    // Ties the fields, so that two sets of switches are compared as a whole.
    const auto all = [](const Switches& s) {
        return std::tie(s.hostWindow, s.launched, s.secure, s.firstPage, s.systemBook, s.rest);
    };
    for (const auto& c : cases) {
        CAPTURE(c.line);
        const Switches came = ParseSystemSwitches(c.line).value();
        CHECK((all(came) == all(c.expected)));
    }
    CHECK(bookNameIn("\"C:\\My Books\\a.vlk\" more") == "C:\\My Books\\a.vlk");
}

TEST_CASE("only a name without an extension gets one")
{
    // A dot in a folder's name, at the start of the name or at its very end makes no extension.
    // The new one brings its own dot, hence "a..vlk".
    const std::pair<const char*, const char*> cases[] = {
        {"a", "a.vlk"}, {"a.", "a..vlk"}, {"a.X", "a.X"}, {"C:\\v1.2\\a", "C:\\v1.2\\a.vlk"}, {".a", ".a.vlk"}};
    for (const auto& [name, expected] : cases)
        CHECK(ChangeFileExtension(name, ".vlk") == expected);
}

TEST_CASE("a failed call of the store is repeated, shown or left to its caller")
{
    using enum Status;
    // The kind of call decides what becomes of a status. ReadOnly is shown and becomes Failed in
    // general, but goes silently to the caller when a book is closed. NotFound becomes NoSuchPage
    // when a page is to be shown.
    const struct {
        CallClass kind;
        std::vector<Status> answers;  // of the store, one for each call
        std::vector<int> buttons;     // of the user, one for each box
        Status left;
    } cases[] = {
        {CallClass::GetProperty, {NoMemory, NoMemory, Ok}, {IDRETRY, IDRETRY}, Ok},
        {CallClass::General, {DiskFull}, {IDCANCEL}, Failed},
        {CallClass::General, {ReadOnly}, {IDOK}, Failed},
        {CallClass::CloseBook, {ReadOnly}, {}, ReadOnly},
        {CallClass::General, {NotFound}, {}, Failed},
        {CallClass::SaveAs, {NotABook}, {IDOK}, Failed},
        {CallClass::General, {WrongState}, {}, WrongState},
        {CallClass::ShowPage, {NotFound}, {}, NoSuchPage},
        {CallClass::OpenBook, {SegmentMissing}, {}, NotABook},
        {CallClass::OpenBook, {ExtensionsNotAllowed}, {IDOK}, ExtensionsNotAllowed},
        {CallClass(22), {WrongState}, {}, Failed},
    };
    REQUIRE(InitScriptRuntime());
    const AtExit end(ShutdownScriptRuntime);
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        size_t calls = 0, boxes = 0;
        const uint32_t errors = errorBoxesShown;
        // This stands in for the user. While it answers, a box counts as open, so one more is
        // turned down with IDNO at once. A box too many makes at() throw.
        const TestAnswers before = TestAnswer([&](const TestQuestion&) {
            CHECK(RuntimeMessageBox(RuntimeText::MemoryLow, MB_OK) == IDNO);  // no second box
            return c.buttons.at(boxes++);
        });
        // The plus makes a plain function pointer of the lambda. Each call takes the next answer,
        // so the count shows how often the store was asked: three times in the first case, with
        // two boxes between.
        const auto store =
            +[](STATUS* status, const Status* answers, size_t* count) { *status = STATUS(answers[(*count)++]); };
        STATUS status = 0;
        ZaCdbCallRetry(&status, store, c.kind, c.answers.data(), &calls);
        TestAnswer(before);
        CHECK(status == c.left);
        CHECK(calls == c.answers.size());
        CHECK(boxes == c.buttons.size());
        // After two retries that end in Ok the counter must be unchanged, although two boxes were
        // shown.
        CHECK((errorBoxesShown != errors) == (boxes && c.left != Ok));  // timers go on after what he has settled
    }
}
