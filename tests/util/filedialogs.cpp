// The dialogs for files, folders, fonts and colours, worked by keys that wait for them.

#include "util/scriptdialogs.h"

#include "platform/commondialogs.h"
#include "platform/font.h"
#include "tests/util/dialoguser.h"

#include <doctest/doctest.h>

namespace {

// Turns a script's result into one string to compare: its text, or its error number when it holds
// no text. It also frees the result, so each result can go through here only once.
std::string textOf(OSSTRING32 result)
{
    const char* const text = OSSTRING32_GetString(result);
    // The error comes as 16 unsigned bits, and the cast gives it its sign back: 0xFFEF becomes
    // -17. The text is copied into a string because the pointer can't be used after the free
    // below.
    const std::string answer = text ? text : std::to_string(int16_t(OSSTRING32_GetError(result)));
    OSSTRING32_Free(result);
    return answer;
}

}

TEST_CASE("a script's open dialog answers the path, and its window remembers the filter")
{
    const Folder folder;
    const auto open = [&](const std::string& title) {
        return textOf(
            OpenFileDlg32(title.c_str(), nullptr, folder.path.c_str(), "All,*.*,Texts,*.txt,Pictures,*.bmp", 2));
    };
    // The keys are laid out before any dialog opens, since each call to open returns only when its
    // dialog has closed. The steps up to Escape serve the first dialog, the others the second.
    // Down moves from the second filter, which the call names, to the third.
    const User user{[] { CHECK(IsCommonDlgLaunched()); },
                    key(VK_ESCAPE),
                    alt('T'),
                    key(VK_DOWN),
                    alt('N'),
                    type("c.bmp"),
                    key(VK_RETURN)};
    // A title of 262 characters is refused with -17, and 261 is the longest that still gets a
    // dialog. Escape ends that one, and a cancelled dialog answers -2.
    CHECK(open(std::string(262, 't')) == "-17");
    CHECK(open(std::string(261, 't')) == "-2");
    CHECK(GetCurrentDirectory() == folder.before);
    CHECK(open("") == folder.path + "\\c.bmp");
    CHECK_FALSE(IsCommonDlgLaunched());
    // The call began with filter 2 and one Down made it 3, counted from one. The index is kept for
    // each window and kind of dialog, so the save dialog's index for the same window is still
    // unset.
    CHECK(GetOpenFileDlgFilterIndex32(folder.owner) == 3);
    CHECK(GetSaveAsDlgFilterIndex32(folder.owner) == noFilterIndex);

    // Ten other windows are enough to push the owner out of the memory, while the first of the ten
    // is still known. The handles are mere numbers here.
    for (HWND other = 60001; other <= 60010; other++)
        rememberFilterIndex(other, FileDialogKind::Open, 1);
    CHECK(GetOpenFileDlgFilterIndex32(folder.owner) == noFilterIndex);
    CHECK(GetOpenFileDlgFilterIndex32(60001) == 1);
}

TEST_CASE("a save request with a template tells of its check box, and replaces no file unasked")
{
    const Folder folder;
    // The folder is given with a backslash at its end, yet the answers below have just one between
    // folder and name. The extension is what a typed name without one gets: "a" becomes "a.txt".
    FileDialogRequest request{.version = FileDialogRequest::explorerSave,
                              .initialFolder = folder.path + "\\",
                              .withHook = true,
                              .flags = OFN_OVERWRITEPROMPT,
                              .templateName = "RAZ_COMMON_OPENSAVE_CDROM",
                              .extension = "txt"};
    // Tells whether the button for the cache options, which sits among the controls that the
    // template adds, can be used. It can't until Alt+O has ticked the check box, and the tick
    // comes back as data.optimize.
    const auto offersCache = [] { return IsWindowEnabled(GetDlgItem(TestLookAtFiles()->added, cacheOptionsButton)); };
    // The wait after Alt+O matters, because the button changes only once the dialog has handled
    // the key. After the No the dialog stays open and takes a second name, whose slash comes back
    // as a backslash.
    const User user{[&] { CHECK_FALSE(offersCache()); },
                    alt('O'),
                    until(offersCache),
                    alt('N'),
                    type("a"),
                    key(VK_RETURN),  // the question is answered with No
                    type("inner/a"),
                    key(VK_RETURN)};
    REQUIRE(SaveAsDlg32Ex(&request));
    CHECK(request.status == FILE_DONE);
    CHECK(request.path == folder.path + "\\inner\\a.txt");
    CHECK(request.folder == folder.path + "\\inner");
    // Both offsets count from the start of the whole path. The one for the extension points behind
    // the dot, so it yields "txt" and not ".txt".
    CHECK(request.path.substr(request.nameOffset) == "a.txt");
    CHECK(request.path.substr(request.extensionOffset) == "txt");
    CHECK(request.data.optimize);
}

TEST_CASE("the dialog for graphics takes a URL as it is typed")
{
    const Folder folder;
    FileDialogRequest request{
        .withHook = true, .data = {.variant = FileDialogVariant::ImportGraphic}, .flags = OFN_FILEMUSTEXIST};
    // The blanks around the address are dropped, but its capitals and the part from the question
    // mark stay. The flag that asks for an existing file doesn't stop it.
    const User user{type(" HTTP://host/a.gif?b "), key(VK_RETURN)};
    CHECK(OpenFileDlg32Ex(&request));
    CHECK(request.path == "HTTP://host/a.gif?b");
}

TEST_CASE("several files come behind their folder, once the hook takes them and if they fit")
{
    const Folder folder;
    char names[300] = "";
    OPENFILENAME request{.hwndOwner = folder.owner,
                         .lpstrFile = names,
                         .nMaxFile = sizeof names,
                         .lpstrInitialDir = folder.path.c_str(),
                         .Flags = OFN_ALLOWMULTISELECT | OFN_ENABLEHOOK | OFN_NOCHANGEDIR};
    // A nonzero answer to CDN_FILEOK refuses the choice and keeps the dialog open. A single
    // "a.txt" has an extension offset and is refused; two names together have none and pass. The
    // message is tested first because lParam points to a notice only with WM_NOTIFY.
    request.lpfnHook = [](HWND, uint32_t message, WPARAM, LPARAM lParam) -> intptr_t {
        const auto* const notice = reinterpret_cast<OFNOTIFY*>(lParam);
        return message == WM_NOTIFY && notice->hdr.code == CDN_FILEOK && notice->lpOFN->nFileExtension != 0;
    };
    const User user{type("a.txt"),  key(VK_RETURN), type("\"a.txt\" \"b.txt\""),
                    key(VK_RETURN), type("a.txt"),  key(VK_RETURN)};
    REQUIRE(GetOpenFileName(&request));
    // The length is given because the text holds NULs that would otherwise end it: 1 + 5 + 1 + 5 +
    // 2 = 14. The folder comes first, then each name, and a second NUL closes the list.
    const std::string expected = folder.path + std::string("\0a.txt\0b.txt\0\0", 14);
    CHECK(std::string(names, expected.size()) == expected);
    CHECK(GetCurrentDirectory() == folder.before);

    // The buffer still holds the last answer, which the next dialog would take as its proposed
    // name.
    names[0] = 0;
    // With this size not even the folder and its NUL fit, so the last "a.txt" ends the call with
    // an error.
    request.nMaxFile = uint32_t(folder.path.size());
    CHECK_FALSE(GetOpenFileName(&request));
    CHECK(CommDlgExtendedError() == FNERR_BUFFERTOOSMALL);
}

TEST_CASE("a folder is chosen from the one that a script proposes")
{
    const Folder folder;
    const User user{[] { CHECK(TestLookAtFiles()->title == "Where?"); }, type("inner"), key(VK_RETURN)};
    CHECK(textOf(ChooseDirectoryDlg32("Where?", folder.path.c_str())) == folder.path + "\\inner");
    // An empty text is still a text: a result without one would show here as its error number.
    CHECK(textOf(ChooseDirectoryDlg32(nullptr, nullptr)) == "");
    CHECK(GetCurrentDirectory() == folder.before);
}

TEST_CASE("a font is chosen within the limits of its size")
{
    LOGFONT font{.lfHeight = -16, .lfFaceName = "Arial"};
    CHOOSEFONT request{
        .lpLogFont = &font, .Flags = CF_INITTOLOGFONTSTRUCT | CF_EFFECTS | CF_LIMITSIZE, .nSizeMin = 4, .nSizeMax = 72};
    // End goes to the last style, which is bold and italic, and the page key must not leave it.
    // Size 73 lies above the limit of 72, so the first Return is refused and the dialog waits for
    // another size.
    const User user{alt('Y'), key(VK_END), key(VK_NEXT),   alt('U'),     alt('C'),      key(VK_DOWN),
                    alt('S'), type("73"),  key(VK_RETURN), type("10.5"), key(VK_RETURN)};
    REQUIRE(ChooseFont(&request));
    CHECK(std::string(font.lfFaceName) == "Arial");
    // 10.5 points at 96 dots an inch are 10.5 * 96 / 72 = 14 pixels, negative as a height of
    // characters. The point size is told in tenths, hence 105.
    CHECK(font.lfHeight == -14);
    CHECK(request.iPointSize == 105);
    CHECK((font.lfWeight == FW_BOLD && font.lfItalic && font.lfUnderline && !font.lfStrikeOut));
    CHECK(request.rgbColors == RGB(128, 0, 0));
}

TEST_CASE("a colour is taken from an area, changed by number and kept as a custom one")
{
    COLORREF custom[16] = {};
    CHOOSECOLOR request{.rgbResult = RGB(255, 0, 0), .lpCustColors = custom, .Flags = CC_RGBINIT};
    // Right leaves the red that CC_RGBINIT proposes for a neighbour with red 255 and green 128.
    // Blue typed as 300 is held at 255, and Alt+A stores that colour as the first custom one. Red
    // is set to 7 only afterwards, so the result differs from the stored colour.
    const User user{key(VK_RIGHT), alt('U'), type("300"), alt('A'), alt('R'), type("7"), key(VK_RETURN)};
    REQUIRE(ChooseColor(&request));
    CHECK(custom[0] == RGB(255, 128, 255));
    CHECK(request.rgbResult == RGB(7, 128, 255));
}
