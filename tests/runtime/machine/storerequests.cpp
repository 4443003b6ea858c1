// What extensions ask of the scripts' files and of a book's clips.

#include "runtime/machine/storerequests.h"

#include "run.h"

#include "base/display/resourcerequests.h"
#include "base/model/loaded.h"
#include "base/model/resourcedata.h"
#include "base/store/extensionfiles.h"
#include "base/value/convert.h"
#include "common/globalblock.h"
#include "platform/file.h"
#include "runtime/exchange/textfiles.h"

#include <cstring>

using namespace runtime;

// Plays the part of an extension that sends request records to the runtime and checks both the
// returned numbers and the data left behind. The file requests share one open record and one
// buffer, so each step depends on the position and bytes left by the step before. The clip
// requests are compared with what a script sees in a book filled the same way.
TEST_CASE("an extension writes, seeks and reads raw bytes in a file that is open")
{
    TestMachine machine;
    const std::string path = GetTempFileName(GetTempPath(), "ext");
    FileRecord file = 0;
    REQUIRE(OpenFileRecord(&file, path, true));
    // The length is given because the text holds a zero byte, and the literal is split so that b
    // isn't taken as another hex digit.
    std::string bytes("a\0\x1A"
                      "b",
                      4);
    const auto ask = [&](FileRequest::Kind kind, int32_t count, uint32_t flags = 0) {
        FileRequest request{kind, file, bytes.data(), count, flags};
        return FileServiceRequest(&request);
    };
    CHECK(ask(FileRequest::Write, 4) == 4);
    CHECK(ask(FileRequest::Seek, -3, FileRequest::FromEnd) == 1);
    // Three bytes remain after position 1, so the buffer's fourth byte keeps its old b.
    CHECK(ask(FileRequest::Read, 4) == 3);
    CHECK(bytes
          == std::string("\0\x1A"
                         "bb",
                         4));

    TestFullDisk(0);
    CHECK(ask(FileRequest::Write, 4) == 0);
    TestFullDisk(-1);
    CHECK(CloseFileRecord(file));
    CHECK(ask(FileRequest::Read, 4) == 0);
    DeleteFile(path);
}

TEST_CASE("scripts don't see clips of media type 13, and extensions ask for one type")
{
    Run run;
    const auto addClip = [&](VALUE book, uint16_t mediaType, std::string_view source) {
        RESREF clip;
        REQUIRE(
            ask(ResMgrImport, &clip, bookEntryOf(book)->number, ResourceType::Clip, nullptr, ResourceSource::Empty, 0));
        const GlobalBlock empty(*ask(ResMgrExtract, clip.type, clip.id, clip.book));
        // GHND clears the block, so the one byte beyond the source name ends it with a zero.
        const GlobalBlock data(GlobalAlloc(GHND, sizeof(CLIPDEF) + source.size() + 1));
        auto* const definition =
            static_cast<CLIPDEF*>(std::memcpy(data.bytes().data(), empty.bytes().data(), sizeof(CLIPDEF)));
        definition->mediaType = mediaType;
        source.copy(reinterpret_cast<char*>(definition + 1), source.size());
        REQUIRE(ask(ResMgrReplaceData, &clip, data.handle()));
    };
    addClip(run.machine.book, 13, "Hidden.ANX");
    addClip(run.machine.book, 1, "A.WAV");
    REQUIRE(run.load("to get result\nreturn resourceCount(clip, this book)\nend") == "");
    CHECK(run.answer({}) == "1");

    TestBook other;
    other.save();
    const Reference saved = other.book();
    addClip(*saved, 13, "Hidden.ANX");
    addClip(*saved, 1, "A.WAV");
    const std::string book = "book \"" + other.path + '"';
    // Unlike the script's count, this one names type 13 and finds the hidden clip.
    ClipQuery query{ClipQuery::Kind::Count, book.c_str(), ResourceType::Clip, 13};
    CHECK(ClipQueryForWindows(&query) == 1);
    query.kind = ClipQuery::Kind::List;
    VALUE text;
    REQUIRE(VALUEtoSTRING(&environment, &text, valueIn(ClipQueryForWindows(&query))));
    CHECK(textOf(&environment, text) == "hidden.anx");
}
