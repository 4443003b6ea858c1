/*
 * Checks which language a process settles on and what texts, resources and fonts it then gets. As
 * the choice holds for the whole process, the cases that choose one are skipped in a normal run.
 * Another case starts the program again from an installation made for it, once for each of them,
 * and looks at the exit code. The remaining cases run in the ordinary process and expect English
 * texts.
 */
#include <doctest/doctest.h>

#include "platform/font.h"
#include "platform/module.h"
#include "tests/installation.h"
#include "util/config.h"
#include "util/language.h"
#include "util/messages.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace {

// The kernel's link gives the path of the running program whatever the current folder is. The
// cases below put a file beside it.
const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");

// Has to run before anything asks for a text, because the first use fixes the language. The
// configuration is left open, which is fine in a process that ends after one case.
void chooseLanguage(const char* code)
{
    STATUS status = 0;
    InitConfig(&status, GetModuleHandle("VLUTIL.DLL"), nullptr, 0, nullptr, "TEST.INI");
    REQUIRE(WriteVlkIniProfileString("Vellumia", "sLanguage", code));
}

}

// A process keeps its language, so each of these runs in one of its own.
TEST_SUITE("own process" * doctest::skip())
{
    TEST_CASE("everything comes from the chosen language")
    {
        chooseLanguage("DEU");
        CHECK(messageText(8000) == "Interner Fehler: unbekannter Code");
        CHECK(localizedString(281) == "Datei");
        STATUS status = 0;
        const HGLOBAL months = LoadLocalizedResource(&status, 1001, RT_RCDATA);
        REQUIRE(months != 0);
        // The text holds NULs, so 13 bytes are compared by count. The German name of the third
        // month is followed by its number, 3.
        CHECK(std::memcmp(LockResource(months), "SIZE\0\x02\0M\xE4rz\0\x03", 13) == 0);
        CHECK(GetLanguageId() == 1031);
        CHECK(std::string(GetLanguageCode()) == "DEU");
        // English stands behind the chosen language as the one to fall back on, and a null pointer
        // ends the list. The setting was found although it was written in capitals.
        CHECK(std::string(GetLanguageList()[1]) == "enu");
        CHECK(GetLanguageList()[2] == nullptr);
    }

    TEST_CASE("a language that isn't installed is passed over")
    {
        chooseLanguage("fra");
        CHECK(messageText(8000) == "Internal error: Unknown PL error code");
        CHECK(GetLanguageId() == 1033);
    }

    TEST_CASE("authors need a language's second library too")
    {
        const std::filesystem::path author = program.parent_path() / "vlauth";
        // The mere presence of this file beside the program makes it count as an author's. German
        // then lacks its second library and is passed over for English, although it serves readers
        // in the first case.
        std::ofstream(author).put(' ');
        chooseLanguage("deu");
        CHECK(GetLanguageId() == 1033);
        // The other cases run from the same folder and must not find the file.
        std::filesystem::remove(author);
    }
}

TEST_CASE("the language is the first candidate that is installed")
{
    const Installation installed(program);
    // The C locale keeps the language of the user's environment from having a say. The option
    // --no-skip lifts the mark that keeps these cases out of a normal run.
    const std::string command = "LC_ALL=C LANG=C '" + (installed.folder / program.filename()).string()
        + "' --no-skip --test-suite='own process' --test-case='";
    // The names are cut before their apostrophes, which would end the quotes of the shell command.
    // The patterns must follow any change to the names above.
    for (const char* name : {"everything comes from*", "a language that isn*", "authors need a*"}) {
        CAPTURE(name);
        CHECK(std::system((command + name + "'").c_str()) == 0);
    }
}

TEST_CASE("texts of the language library, and a status for those that it lacks")
{
    STATUS status = 0;
    char buffer[10];
    // Nine characters and a NUL fill the ten bytes; the count leaves out the NUL.
    CHECK(LoadLocalizedString(&status, 242, buffer, sizeof buffer) == 9);
    CHECK(std::strcmp(buffer, "Book Corr") == 0);
    CHECK(status == 0);
    CHECK(LoadLocalizedString(&status, 243 + 7000, buffer, sizeof buffer) == 0);
    CHECK(status == STATUS(Status::TextMissing));
    // The status may be null, and the answer for a missing text is the same.
    CHECK(LoadLocalizedString(nullptr, 243 + 7000, buffer, sizeof buffer) == 0);
    // For the author's library, which lacks functions that it must have.
    CHECK(LoadLocalizedString(&status, 0x8005, buffer, sizeof buffer) == 0);
    CHECK(GetAuthorLocalizedDLL() == 0);
}

TEST_CASE("months are sorted by name and tell their number")
{
    STATUS status = 0;
    const HGLOBAL names = LoadLocalizedResource(&status, 1001, RT_RCDATA);
    REQUIRE(names != 0);
    // Each name ends with a NUL and is followed by its number as 16 bits, low byte first. April
    // with 4 and August with 8 lead, as the order is by name and not by month.
    CHECK(std::memcmp(LockResource(names), "SIZE\0\x0D\0April\0\x04\0August\0\x08\0", 24) == 0);
    CHECK(LoadLocalizedResource(&status, 1003, RT_RCDATA) == 0);
    CHECK(status == STATUS(Status::TextMissing));
}

TEST_CASE("a font gets the face that its kind needs")
{
    // Kinds 2, 14 and 15 get the dialog face. Kind 2 keeps the rest, 14 also clears the width, and
    // 15 sets the character set to 1 (DEFAULT_CHARSET) as well. Kinds 8 and 16 leave the font as
    // it was.
    const struct {
        int kind;
        const char* face;
        int width, set;
    } cases[] = {
        {2, "MS Shell Dlg", 7, 2}, {14, "MS Shell Dlg", 0, 2}, {15, "MS Shell Dlg", 0, 1},
        {8, "Own", 7, 2},          {16, "Own", 7, 2},
    };
    for (const auto& c : cases) {
        CAPTURE(c.kind);
        LOGFONT font;
        std::strcpy(font.lfFaceName, "Own");
        font.lfWidth = 7;
        font.lfCharSet = 2;
        LocalizeLogFont(c.kind, &font);
        CHECK(std::string(font.lfFaceName) == c.face);
        CHECK(font.lfWidth == c.width);
        CHECK(font.lfCharSet == c.set);
    }
    const HFONT font = CreateLocalizedFontFromStockFont(1, SYSTEM_FONT);
    LOGFONT made, stock;
    GetObject(font, sizeof made, &made);
    GetObject(GetStockObject(SYSTEM_FONT), sizeof stock, &stock);
    CHECK(std::string(made.lfFaceName) == "MS Shell Dlg");
    // Only the face is replaced; the height is still that of the stock font.
    CHECK(made.lfHeight == stock.lfHeight);
    CHECK(DeleteObject(font));
    // The two numbers differ only in the bit 0x80 of their low byte, and the answer turns on it.
    CHECK(IsDBCS(0x180) == 1);
    CHECK(IsDBCS(0x100) == 0);
}
