// The records of 16-bit callers, through the one entry.

#include "thunk/entry.h"

#include "common/globalblock.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "tests/util/dialoguser.h"

#include <doctest/doctest.h>

namespace {

using F = F32Function;

// Runs one record through the entry and hands it back with its answers. The fill step comes after
// function and name are set, so it adds the fields that only this kind of record has.
template<class Record> Record called(F function, std::string name, std::function<void(Record&)> fill = {})
{
    Record record;
    record.function = function;
    record.name = name;
    if (fill)
        fill(record);
    const int done = F32EntryAPI(&record);
    // The entry must return 1 exactly when the result is FILE_DONE. As this is checked here, the
    // tests need to look only at the result.
    CHECK(done == (record.result == FILE_DONE));
    return record;
}

}

TEST_CASE("an unknown function leaves its record alone")
{
    // The 7 is put there beforehand, so a result written by the entry would show.
    F32Record record{F(1), 7};
    CHECK(F32EntryAPI(&record) == 0);
    CHECK(record.result == 7);
}

TEST_CASE("files are copied, dated, examined and removed through records")
{
    const Folder folder;
    // The names below are relative to this folder. The folder's destructor goes back to the
    // earlier directory.
    REQUIRE(called<F32Name>(F::ChangeDirectory, folder.path).result == FILE_DONE);
    CHECK(called<F32TwoNames>(F::CopyFile, "a.txt", [](auto& r) { r.target = "inner\\d.exe"; }).result == FILE_DONE);
    called<F32FileDate>(F::SetFileDate, "inner\\d.exe", [](auto& r) {
        r.date = "12/31/99";
        r.time = "23:59:59";
    });
    // File times in the DOS form count in steps of two seconds, so 59 comes back as 58.
    CHECK(called<F32Text>(F::FileDate, "inner\\d.exe").text == "12/31/99 23:59:58");
    // Octal: a regular file that all may read, write and run. The copy was named .exe above to get
    // the bits for running.
    CHECK(called<F32Status>(F::FileStatus, "inner\\d.exe").mode == 0100777);
    // A web address counts as existing, though no file of that name is in the folder.
    CHECK(called<F32Number>(F::FileExists, "http://host/a").number == 1);
    CHECK(called<F32Number>(F::FileSize, "gone").result == FILE_NOT_FOUND);
    // The copy d.exe is still in it, and the search further down needs it there.
    CHECK(called<F32Name>(F::RemoveDirectory, "inner").result == FILE_NOT_EMPTY);
    CHECK(called<F32Name>(F::CheckDosName, "a+b").result == FILE_BAD_DOS_CHARACTER);
    CHECK(called<F32NameForm>(F::FullName, "inner\\..\\a.txt").text == "a.txt");
    // Four characters can't hold the path of a temporary folder.
    CHECK(called<F32Text>(F::CurrentDirectory, "", [](auto& r) { r.size = 4; }).result == FILE_LONG_NAME);
    CHECK(called<F32Text>(F::Drives, "").text.starts_with("C\r\n"));
    // Without such a drive the text may be empty, but it must not start with a bare line end.
    CHECK(!called<F32Text>(F::CdDrives, "").text.starts_with("\r\n"));
    CHECK(called<F32Search>(F::SearchFile, "d.exe", [](auto& r) { r.folders = "inner"; }).text.ends_with("\\d.exe"));

    const auto made = called<F32Open>(F::OpenFile, "new.txt", [](auto& r) {
        r.createsFirst = true;
        r.flags = OF_CREATE | OF_WRITE;
    });
    CHECK((made.opened && made.closedAgain && made.shortPath == folder.path + "\\new.txt"));
    // This open removes the file, which is why the plain open after it finds nothing.
    CHECK(called<F32Open>(F::OpenFile, "new.txt", [](auto& r) { r.flags = OF_DELETE; }).deleted);
    CHECK(called<F32Open>(F::OpenFile, "new.txt").result == FILE_NOT_FOUND);

    std::string names;
    // The first call goes through the helper, and the later ones hand the same record back to the
    // entry. The flag for the first call is cleared in between, so that the search goes on to the
    // next file.
    for (auto find = called<F32Find>(F::FindFiles, "*.txt"); !find.noMore; F32EntryAPI(&find)) {
        names += find.found.name;
        find.isFirstCall = false;
    }
    CHECK(names == "a.txtb.txt");
}

TEST_CASE("a name has a long form, and a short one unless it holds a blank")
{
    const Folder folder;
    const auto form = [&](const char* name, bool isLong) {
        return called<F32NameLength>(F::LongOrShortName, folder.path + name, [&](auto& r) { r.isLong = isLong; });
    };
    REQUIRE(called<F32Name>(F::CreateDirectory, folder.path + "\\Two words").result == FILE_DONE);
    CHECK(form("\\TWO WORDS", true).text == folder.path + "\\Two words");
    // The folder exists, as the line above shows, but a name with a blank gets no short form and
    // is reported as not found.
    CHECK(form("\\TWO WORDS", false).result == FILE_NOT_FOUND);
    CHECK(form("\\a.txt", false).text == folder.path + "\\a.txt");
    CHECK(form("\\a?", true).result == FILE_BAD_NAME);
}

TEST_CASE("the version of a library comes as nine lines in a block of the caller's")
{
    const auto version = called<F32Version>(F::Version, GetModuleFileName(GetModuleHandle("VLUTIL.DLL")));
    REQUIRE(version.result == FILE_DONE);
    const GlobalBlock block(version.text);
    const std::string_view lines = reinterpret_cast<const char*>(block.bytes().data());
    // Nine line feeds with the last at the very end mean that the ninth line is closed too.
    CHECK((std::ranges::count(lines, '\n') == 9 && lines.ends_with("\r\n")));
    CHECK(called<F32Version>(F::Version, "gone.dll").result == FILE_NOT_FOUND);
}

TEST_CASE("an icon is made only of bits that are there")
{
    const HWND window = CreateWindowEx(0, "STATIC", "", WS_POPUP, 0, 0, 50, 50, 0, 0, 0, nullptr);
    // Just enough for 16 by 16 pixels of one bit: 16 rows of 2 bytes. Picture and mask both point
    // to it.
    const GlobalBlock bits(GlobalAlloc(GHND, 32));
    F32Icon icon{{F::WindowIcon}, window, true};
    icon.picture = icon.mask = AddrOf(bits.bytes().data());
    icon.width = icon.height = 32;
    // At 32 by 32 the bits would take 128 bytes, four times what the block holds, so the call has
    // to refuse before it reads them.
    CHECK((!F32EntryAPI(&icon) && icon.result == FILE_BAD_PARAMETER));
    icon.width = icon.height = 16;
    CHECK((F32EntryAPI(&icon) && icon.icon));
    // The same record with this off succeeds as well, and comes back without an icon.
    icon.sets = false;
    CHECK((F32EntryAPI(&icon) && !icon.icon));
    DestroyWindow(window);
}

TEST_CASE("a text that doesn't fit its buffer is measured, so that the caller can ask again")
{
    const Folder folder;
    // Two names of five characters, each with a line end, and a closing zero: 2 * 7 + 1 = 15. The
    // block starts as zeros, so an untouched buffer reads as an empty text.
    const GlobalBlock block(GlobalAlloc(GHND, 15));
    const auto* const text = reinterpret_cast<const char*>(block.bytes().data());
    const auto list = [&](uint32_t size, uint16_t count, const char* pattern = "\\*.txt") {
        return called<F32List>(F::FileList, folder.path + pattern, [&](F32List& r) {
            r.wanted = true;
            r.buffer = AddrOf(text);
            r.size = size;
            r.count = count;
            r.order = "-N";
        });
    };
    // One byte too few, or a count of 1 where two files match: both are answered with the true
    // count and size, and nothing is written. This has to run before the call that fills the
    // buffer.
    for (const F32List& refused : {list(14, 0), list(15, 1)})
        CHECK((refused.result == FILE_DONE && !refused.wanted && refused.count == 2 && refused.size == 15 && !*text));
    // The record claims 100 bytes for a block of 15, and the three files would need 3 * 7 + 1 =
    // 22.
    CHECK(list(100, 0, "\\*.*").result == FILE_BAD_PARAMETER);
    CHECK(list(15, 0).wanted);
    // The order "-N" sorts by name from the end, and no line end follows the last name.
    CHECK(std::string(text) == "b.txt\r\na.txt");

    SetEnvironmentVariable("THUNK_TEST", "abc");
    // No buffer is given, so only the size comes back: three letters and the zero.
    CHECK(called<F32Buffer>(F::Environment, "THUNK_TEST").size == 4);
    CHECK(called<F32Buffer>(F::Environment, "THUNK_NONE").result == FILE_NO_VARIABLE);
}

TEST_CASE("a path that is split comes together again")
{
    // The awkward forms: a dot in a folder's name, a drive without a folder, a name without an
    // extension, and nothing but an extension.
    for (const char* const path : {"C:\\a.b\\name.x.y", "C:name", "\\a.b\\name", ".x"}) {
        CAPTURE(path);
        F32PathParts parts;
        parts.function = F::SplitPath;
        parts.path = path;
        F32EntryAPI(&parts);
        // The search starts behind the extension's own dot. So "name.x.y" may give only ".y", and
        // the dot in "\\a.b\\name" must not start one. An empty extension passes.
        CHECK(parts.extension.find_first_of(".\\", 1) == std::string::npos);
        parts.function = F::MakePath;
        // Emptied so that the path can come only from the parts.
        parts.path.clear();
        F32EntryAPI(&parts);
        CHECK(parts.path == path);
    }
}
