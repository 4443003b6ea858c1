// These cases are the editor.

#include "resed/editorshell.h"

#include "platform/commondialogs.h"
#include "platform/input.h"
#include "platform/test.h"
#include "tests/base/resources.h"

#include <deque>

namespace {

// Answers the dialogs that come, in turn.
class User {
public:
    using Step = std::function<void(HWND dialog)>;

    // Each idle moment takes one step for the active dialog and then confirms it, so the steps
    // must stand in the order in which the dialogs come. One dialog too many fails the test.
    User(std::initializer_list<Step> steps) : steps_(steps)
    {
        TestWhenIdle([this] {
            const HWND dialog = GetActiveWindow();
            REQUIRE(!steps_.empty());
            steps_.front()(dialog);
            steps_.pop_front();
            // A plain dialog gets its OK as a posted message, which it handles after this function
            // has returned. A dialog for files is confirmed with the Return key instead.
            if (!TestLookAtFiles())
                return void(PostMessage(dialog, WM_COMMAND, IDOK, 0));
            TestKey(VK_RETURN, true);
            TestKey(VK_RETURN, false);
        });
    }
    // The idle function holds a pointer to this object and must not outlive it.
    ~User() { TestWhenIdle(nullptr); }

    // Into a dialog for files.
    static Step types(std::string text)
    {
        return [=](HWND) { TestText(text.c_str()); };
    }
    static Step types(int control, std::string text)
    {
        return [=](HWND dialog) { SetDlgItemText(dialog, control, text.c_str()); };
    }

private:
    std::deque<Step> steps_;
};

std::string captionOf(FileManagerState* manager, const BookArguments& place)
{
    char caption[captionNameSize];
    GetCaptionName(manager, place.type, &place, caption);
    return caption;
}

}

// The seven steps are used up in this order: two by opening from the book, one each by saving to
// the file and opening it, two by saving into the book under a name, and one by choosing the
// resource again.
TEST_CASE("a resource goes from a book to a file, and changed back into the book under a name")
{
    constexpr int nameEdit = 201, resourceList = 200;
    ResourceBook book;
    const ResourceBytes original = dataOf(must(book.add(ResourceType::Bitmap, plainBitmap(RGB(255, 0, 0)))));
    // The book is saved and closed because the editor opens it by its path, and must find the
    // bitmap there.
    book.save();
    book.close();
    const std::string file = pathInHome("edited.bmp");
    FileManagerState* const manager = CreateFileMgr(0, "Editor", EDITS_BITMAPS | EDITS_ICONS, 0);
    BookArguments place;
    TestAnswers before = TestAnswer([](const TestQuestion&) { return IDYES; });
    const User user{
        User::types(book.path),
        [](HWND dialog) { CHECK(GetWindowText(dialog) == "Choose Bitmap Or Icon"); },
        User::types(file),
        User::types(file),
        User::types(book.path),
        User::types(nameEdit, "changed"),
        [](HWND dialog) { CHECK(SendDlgItemMessage(dialog, resourceList, LB_SETCURSEL, 1, 0) == 1); },
    };

    const HGLOBAL extracted = FileOpen(manager, &place, 1, "vlk", nullptr);
    CHECK(captionOf(manager, place) == "Bitmap ID 100");
    REQUIRE(FileSaveAs(manager, &place, extracted, 0, "bmp", nullptr));
    CHECK((!place.isBookOpen && captionOf(manager, place) == file));

    GlobalBlock edited(FileOpen(manager, &place, 0, "bmp", nullptr));
    // Only the version in the first two bytes may differ from the original after the way through
    // the file, so the comparison begins behind it.
    CHECK(recordIn<RESDATAHEADER>(edited.bytes())->version == RESDATAHEADER::extendedVersion);
    CHECK(std::ranges::equal(edited.bytes().subspan(2), std::span(original).subspan(2)));
    // The block is given away here; edited gets a new one from the book below.
    REQUIRE(FileSaveAs(manager, &place, edited.release(), 1, "vlk", nullptr));

    // With no id set, the list of resources comes up, and the last step picks its second entry.
    place.id = 0;
    edited = GlobalBlock(FileOpenResource(manager, &place));
    CHECK(captionOf(manager, place) == "Bitmap \"changed\"");
    // One changed byte makes the final comparison meaningful: it can hold only if FileSave really
    // wrote to the book.
    edited.bytes().end()[-2] = std::byte{7};
    REQUIRE(FileSave(manager, &place, edited.handle(), 0, nullptr));
    const uint16_t id = place.id;
    CloseBook(manager, &place);
    DeleteFileMgr(manager);
    TestAnswer(std::move(before));

    book.open();
    CHECK(dataOf({ResourceType::Bitmap, id, book.number()}) == bytesIn(edited));
}

TEST_CASE("changes count as saved only when they were")
{
    FileManagerState* const manager = CreateFileMgr(0, "Editor", EDITS_ICONS, 1);
    const GlobalBlock block(GlobalAlloc(GHND, 4));
    // After No nothing is written. A failed save, here into a folder that doesn't exist, must
    // count as Cancel, so that the changes aren't taken for saved. The case with No has to precede
    // the one with Yes, because both name a.ico and the file's existence is checked.
    const struct {
        int button;
        const char* file;
        int answer;
    } cases[] = {{IDNO, "a.ico", IDNO}, {IDYES, "none\\a.ico", IDCANCEL}, {IDYES, "a.ico", IDYES}};
    for (const auto& c : cases) {
        CAPTURE(c.answer);
        BookArguments place;
        CopyText(place.path, sizeof place.path, pathInHome(c.file));
        TestAnswers before = TestAnswer([&](const TestQuestion&) { return c.button; });
        CHECK(DoSaveChanges(manager, &place, 0, block.handle(), nullptr) == c.answer);
        CHECK((GetFileAttributes(place.path) != INVALID_FILE_ATTRIBUTES) == (c.answer == IDYES));
        TestAnswer(std::move(before));
    }
    DeleteFileMgr(manager);
}

TEST_CASE("the dialog for saving refuses a file that is read-only")
{
    const std::string locked = pathInHome("locked.ico");
    // The writer puts nothing in the file and reports success, which is enough for a file to
    // exist.
    REQUIRE(ReplaceFile(locked, [](HANDLE) { return true; }));
    SetFileAttributes(locked, FILE_ATTRIBUTE_READONLY);
    TestAnswers before = TestAnswer([](const TestQuestion&) { return IDYES; });
    // The second step is needed because the dialog stays in use after the locked file is refused.
    // The first name must therefore not be the one returned.
    const User user{User::types(locked), User::types(pathInHome("free.ico"))};
    char folder[sizeof BookArguments::path] = "", name[sizeof BookArguments::path] = "";
    CHECK(DoSaveAsFileDB(0, "ico", "Icons|*.ico|", folder, name, nullptr, nullptr));
    CHECK(std::string(name) == "free.ico");
    TestAnswer(std::move(before));
}

TEST_CASE("a command line names a resource of a book, or changes nothing")
{
    BookArguments place;
    // The path may contain a comma itself, and text after the three numbers is ignored.
    REQUIRE(GetVLCmdLineArgs("x -VL300C:\\Smith, Ann\\A.VLK,3,2,17 more, text", &place));
    const std::string tooLong = "-VL300" + std::string(262, 'a') + ",1,1,1";
    // These lack the switch, lack a number, have a number beyond 16 bits, or have a path that is
    // too long. The same place is passed each time, so the check below shows that none of them
    // touched it.
    for (const char* const line : {"A.VLK,1,1,1", "-VL300B.VLK,1,1", "-VL300B.VLK,70000,1,1", tooLong.c_str()})
        CHECK(!GetVLCmdLineArgs(line, &place));
    CHECK(Format("%s %d %d %d", +place.path, place.book, place.type, place.id) == "C:\\Smith, Ann\\A.VLK 3 2 17");
    CHECK((IsVLKFile("a.vlk") && IsVLKFile("A.SBK") && !IsVLKFile("vlk")));
}

TEST_CASE("the status bar shows its text until the pointer comes, and the splash ends by itself")
{
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Editor"};
    RegisterClass(&description);
    const HWND frame = CreateWindowEx(0, "Editor", "", WS_POPUP | WS_VISIBLE, 0, 0, 200, 100, 0, 0, 0, nullptr);
    const RECT place{0, 76, 200, 100};
    MenuStatusBar* const bar = CreateMenuStatusBar(frame, &place, 0, 1);
    REQUIRE(bar);
    // Paints at once and returns the pixels, so that texts can be compared by how they look.
    const auto shownAfter = [&](uint32_t message, const char* text) {
        SendMessage(bar->window, message, 0, toArg(text));
        UpdateWindow(bar->window);
        return TestPixels(bar->window).pixels;
    };
    const auto ready = shownAfter(STATUS_SET_TEXT, "Ready");
    CHECK(shownAfter(STATUS_SET_TEXT, "Editing") != ready);
    // The pointer's message brings back the first text, pixel for pixel.
    CHECK(shownAfter(WM_MOUSEMOVE, nullptr) == ready);
    CHECK(SendMessage(bar->window, STATUS_SET_MODE, STATUS_SHOWS_READY, 0) == 0);
    DeleteMenuStatusBar(bar);

    TestWhenIdle([] { TestClock(500); });
    CHECK(CreateSplashWnd(510, frame) == 1);
    TestWhenIdle(nullptr);
    TestClock(-1);
    DestroyWindow(frame);
}
