// The folders in which a book's media are looked for.

#include "tests/base/books/openbook.h"

#include "base/books/inner/bookparts.h"
#include "platform/text.h"

namespace {

// ConvertToRuntimeMediaPath rewrites the paths in place, so the text is first stretched with zeros
// to the size that the call is told. c_str() then cuts the result at its first zero. A failure
// comes back as text as well, so one comparison serves both outcomes.
std::string converted(const char* folder, std::string paths, uint32_t size = mediaPathSize)
{
    paths.resize(size);
    const auto done = ask(ConvertToRuntimeMediaPath, folder, paths.data(), size);
    return done ? paths.c_str() : "status " + std::to_string(int(done.status()));
}

}

TEST_CASE("placeholders become the book's folder and the CD drives")
{
    const char* const demo = "c:\\books\\demo";
    CHECK(converted(demo, "<BookPath>\\Media;<B<BOOKPATH>") == "c:\\books\\demo\\media;<bc:\\books\\demo");
    // A placeholder in the folder's own name is not expanded again.
    CHECK(converted("c:\\<bookpath>", "<BookPath>\\a") == "c:\\<bookpath>\\a");
    // The result has 14 characters and needs one more byte for its zero: 15 bytes are enough, 14
    // are refused.
    CHECK(converted(demo, "<BookPath>\\", 15) == "c:\\books\\demo\\");
    CHECK(converted(demo, "<BookPath>\\", 14) == "status 237");
    CHECK(converted(demo, "<CDROM>\\media") == "\\media");

    const auto withDrives = [](const char* paths) {
        return must(expandCdDrives(paths, {"d:\\", "e:\\"}, mediaPathSize));
    };
    CHECK(withDrives("<cdrom>\\media;c:\\x") == "d:\\\\media;e:\\\\media;c:\\x");
    // The separator after the entry, here a comma, also goes between the copies made for the
    // drives.
    CHECK(withDrives("<cdrom>\\media,c:\\x") == "d:\\\\media,e:\\\\media,c:\\x");
    CHECK(withDrives("<cdrom>;<cdrom>a") == "d:\\;e:\\;d:\\a;e:\\a");
}

TEST_CASE("a book keeps its media paths as they were written, and tells them for where it lies")
{
    OpenBook book;
    book.set(Property::CDMediaPath, "<BookPath>\\Sound;.;");
    CHECK(setProperty(book.op(), Property::CDMediaPath, std::string(999, 'x').c_str()).status()
          == Status::MediaPathTooLong);
    uint32_t confirms = 0;
    book.get(Property::ShowConfirm, &confirms);
    CHECK(confirms == 1);
    confirms = 0;
    book.set(Property::ShowConfirm, &confirms);
    book.saveAndReopen();

    const std::string path = CharLower(BookFindByNumber(book.file())->path), folder = path.substr(0, path.rfind('\\'));
    CHECK(book.text(Property::CDMediaPath) == "<BookPath>\\Sound;.;");
    CHECK(book.text(Property::BookFolder) == folder);
    CHECK(book.text(Property::RuntimeCDMediaPath) == folder + "\\sound;.;");
    // A value other than the expected 0, so that a get that writes nothing is noticed.
    confirms = 1;
    book.get(Property::ShowConfirm, &confirms);
    CHECK(confirms == 0);
}
