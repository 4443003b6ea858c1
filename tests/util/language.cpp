#include <doctest/doctest.h>

#include "platform/module.h"
#include "util/language.h"
#include "util/messages.h"

#include <cstring>

TEST_CASE("texts of the language library, and a status for those that it lacks")
{
    STATUS status = 0;
    char buffer[10];
    CHECK(LoadLocalizedString(&status, 242, buffer, sizeof buffer) == 9);
    CHECK(std::strcmp(buffer, "Book Corr") == 0);
    CHECK(status == 0);
    CHECK(LoadLocalizedString(&status, 243 + 7000, buffer, sizeof buffer) == 0);
    CHECK(status == STATUS(Status::TextMissing));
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
    CHECK(std::memcmp(LockResource(names), "SIZE\0\x0D\0April\0\x04\0August\0\x08\0", 24) == 0);
    CHECK(LoadLocalizedResource(&status, 1003, RT_RCDATA) == 0);
    CHECK(status == STATUS(Status::TextMissing));
}

TEST_CASE("a font gets the face that its kind needs")
{
    const struct { int kind; const char* face; int width, set; } cases[] = {
        {2, "MS Shell Dlg", 7, 2}, {14, "MS Shell Dlg", 0, 2}, {15, "MS Shell Dlg", 0, 1}, {8, "Own", 7, 2}, {16, "Own", 7, 2},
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
    CHECK(IsDBCS(0x180) == 1);
    CHECK(IsDBCS(0x100) == 0);
}
