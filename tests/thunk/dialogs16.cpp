// The file dialogs of 16-bit callers, with a function in the place of their procedure.

#include "thunk/dialogs16.h"

#include "platform/choose.h"
#include "platform/control.h"
#include "tests/util/dialoguser.h"
#include "util/scriptdialogs.h"

#include <doctest/doctest.h>

namespace {

// Filled by listen and emptied by recordOf, so a test has to look at it before it asks for its
// next record.
std::string heard;

// Adds one word for a call: the sub code, a question mark if help was pressed, the file's name and
// a blank. A text without a backslash stays whole, since npos plus one is 0.
void listen(Callback16& shared)
{
    const std::string name = shared.text.substr(shared.text.rfind('\\') + 1);
    heard += Format("%d%s%s ", shared.subCode, shared.helpPressed ? "?" : "", name);
    // Refusing this one name keeps the dialog open, so the preview test can go on and choose b.txt
    // instead.
    if (name == "a.txt")
        shared.answer = Callback16::Answer::Stay;
}

// The record borrows the folder's window as its owner, so the folder must outlive the dialog.
Dialog16 recordOf(const Folder& folder, DialogFunction function, HookKind kind, const char* templateName = "")
{
    heard.clear();
    return {.function = function,
            .owner = folder.owner,
            .initialFolder = folder.path,
            .extension = "txt",
            .filter = "Texts|*.txt|Pictures|*.bmp",
            .extended = true,
            .kind = kind,
            .flags = OFN_SHOWHELP,
            .templateName = templateName,
            .shared = {.procedure = listen}};
}

}

TEST_CASE("a caller hears of the buttons of his template, and gets its check box with the path")
{
    const Folder folder;
    Dialog16 record = recordOf(folder, DialogFunction::ExplorerSave, HookKind::Optimize, "RAZ_COMMON_OPENSAVE_EXE");
    // The user is set up before the modal call, which returns only when the dialog has closed.
    const User user{alt('C'),
                    alt('O'),
                    until([] { return IsWindowEnabled(GetDlgItem(TestLookAtFiles()->added, cacheOptionsButton)); }),
                    alt('C'),
                    alt('H'),
                    alt('T'),
                    key(VK_DOWN),
                    alt('N'),
                    type("\\\\a b\\c\\d"),
                    key(VK_RETURN),
                    alt('N'),
                    type(" new"),
                    key(VK_RETURN)};
    REQUIRE(runFileDialog16(&record));
    // Both calls came without a name: sub code 2 alone, then 0 with help pressed.
    CHECK(heard == "2 0? ");
    // The down key moved the file type on to "Pictures", so the name gets .bmp and not the
    // record's "txt"; the blank typed in front is dropped.
    CHECK(record.path == folder.path + "\\new.bmp");
    CHECK((record.shared.flag && record.shared.answer == Callback16::Answer::Program));
    CHECK(GetSaveAsDlgFilterIndex32(folder.owner) == 2);

    // The user's actions are used up, and he would only cancel a dialog that opened. A bad request
    // instead of a cancelled one shows that the template was refused.
    record.templateName = "NONE";
    CHECK_FALSE(runFileDialog16(&record));
    CHECK(record.result == FILE_BAD_REQUEST);
}

TEST_CASE("a caller previews what is selected, and may refuse it")
{
    const Folder folder;
    Dialog16 record = recordOf(folder, DialogFunction::Open, HookKind::Preview);
    // The dialog fills its list by itself, so the keys wait until there is something to move
    // through.
    const User user{until([] { return !TestLookAtFiles()->files.empty(); }),
                    User::key(VK_TAB, VK_LSHIFT),  // into it, where a folder stands first
                    key(VK_DOWN),
                    key(VK_RETURN),
                    alt('N'),
                    type("b"),
                    key(VK_RETURN)};
    REQUIRE(runFileDialog16(&record));
    // Code 5 comes with a selection and 7 with a choice: a.txt is chosen and refused, then b.txt
    // is taken.
    CHECK(heard == "5inner 5a.txt 7a.txt 7b.txt ");
    CHECK(record.path == folder.path + "\\b.txt");
}

TEST_CASE("a caller who asks for a folder gets no file")
{
    const Folder folder;
    Dialog16 record = recordOf(folder, DialogFunction::Open, HookKind::Folder);
    const User user{type("inner"), key(VK_RETURN)};
    REQUIRE(runFileDialog16(&record));
    CHECK(record.path == folder.path + "\\inner");
    // No actions are left for the second run, so the user presses Escape.
    CHECK_FALSE(runFileDialog16(&record));
    CHECK(record.result == FILE_CANCELLED);
}
