/*
 * Makes clips with known contents, some of them damaged on purpose, and checks what the media
 * player gets out of them. The tone climbs by 440 Hz with each second and frameOfPixel reads a
 * frame's number from its picture, so sound and picture both tell which moment they come from.
 * Sound tests seek and read a Sound built on a Stream. Film tests seek a Player, call takeFrame
 * and then look at its picture; with a wait of zero they repeat that until untilChange is empty.
 */
#include "platform/media/inner/stream.h"

#include "common/guards.h"
#include "platform/draw.h"
#include "platform/endrequest.h"
#include "platform/memory.h"
#include "platform/process.h"
#include "tests/media/clips.h"

#include <csignal>
#include <fstream>
#include <thread>

using namespace platform;
using namespace std::chrono_literals;

namespace {

// Forms of a three-second clip, with ffmpeg's options for them. Tests also pick by index, so the
// order matters: clips[3] is a film with sound, clips[0] plain sound.
const struct {
    const char* name;
    const char* codecs;
} clips[] = {{"pcm.wav", "-ar 22050 -c:a pcm_u8"},
             {"packed.wav", "-c:a adpcm_ms"},
             {"sound.mp3", ""},
             {"video.avi", "-c:v mpeg4 -c:a pcm_s16le"},
             {"two-chunks.avi", "-c:v mpeg4 -c:a pcm_s16le -af asetnsamples=n=100000:p=0"},
             {"video.mpg", "-c:v mpeg1video -bf 2"}};

// Counts how often the left channel rises through zero and scales that to a second: 132 rises in
// 200 ms are 660 Hz. One rise more or less makes 5 Hz there, which a test's tolerance must allow
// for. samples must not be empty.
double hertzOf(std::span<const Sample> samples)
{
    int rises = 0;
    for (size_t i = 1; i < samples.size(); ++i)
        rises += samples[i - 1].left < 0 && samples[i].left >= 0;
    return rises * double(Sample::perSecond) / double(samples.size());
}

}

TEST_CASE("after a seek the sound is at that place")
{
    for (const auto& clip : clips) {
        CAPTURE(std::string(clip.name));
        std::optional<Stream> stream = Stream::open(makeClip(clip.name, clip.codecs), Stream::Kind::Sound);
        REQUIRE(stream);
        CHECK(abs(stream->length() - 3s) < 50ms);
        Sound sound(std::move(*stream));
        // Half of it lies before a change of the tone: each millisecond that it is off makes 2 Hz.
        for (const int second : {2, 1}) {
            std::vector<Sample> samples(size_t(samplesIn(200ms)));
            // Starts 100 ms before a change of the tone and ends 100 ms after it: for second = 2,
            // half is 880 Hz and half 1320 Hz, 1100 on average. Taking 2 before 1 makes the other
            // seek go backwards.
            sound.seek(1s * second - 100ms);
            CHECK(sound.read(samples) == samples.size());
            CHECK(std::abs(hertzOf(samples) - (440 * second + 220)) < 12);
        }
    }
}

TEST_CASE("the sound of a long film opens, and is found, without reading all that lies before")
{
    const std::string path = makeClip("long.mkv", "-c:v mpeg4 -c:a pcm_s16le -ac 2", 200);
    // The first line of /proc/self/io counts the bytes that this process has got from read calls,
    // even those that came out of the cache. name takes up its label.
    const auto bytesRead = [] {
        std::string name;
        uintmax_t bytes = 0;
        std::ifstream("/proc/self/io") >> name >> bytes;
        return bytes;
    };
    const uintmax_t before = bytesRead();
    Sound sound(Stream::open(path, Stream::Kind::Sound).value());
    sound.seek(40s);
    std::vector<Sample> samples(size_t(samplesIn(100ms)));
    CHECK(sound.read(samples) == samples.size());
    CHECK(std::abs(hertzOf(samples) - 440 * 41) < 24);
    CHECK(bytesRead() - before < std::filesystem::file_size(path) / 2);
}

TEST_CASE("a file that is cut short plays as far as it goes")
{
    for (const auto& clip : clips)
        for (const int tenths : {0, 1, 5}) {
            CAPTURE(std::string(clip.name));
            const std::string whole = makeClip(clip.name, clip.codecs), cut = whole + ".cut";
            std::filesystem::copy_file(whole, cut, std::filesystem::copy_options::overwrite_existing);
            std::filesystem::resize_file(cut, 30 + std::filesystem::file_size(whole) * size_t(tenths) / 10);
            const std::unique_ptr<Player> player(OpenPlayer(cut.c_str()));
            // With little left a file may fail to open, but with half of it there must be a
            // player.
            REQUIRE((player || tenths < 5));
            if (!player)
                continue;
            CHECK(player->facts().length < 2900ms);
            player->seek(3s);
            player->takeFrame(10s);
            CHECK(bool(player->picture({20, 20})) == player->facts().hasVideo());
        }
}

TEST_CASE("a frame that takes a while comes later, and holds up nobody")
{
    const std::unique_ptr<Player> player(OpenPlayer(makeClip("far.mpg", "-g 70").c_str()));
    // Three seconds have frames 0 to 74, and with -g 70 key frames may lie 70 apart, so stepping
    // from 60 back to 59 can mean decoding a long run again.
    for (const int frame : {74, 3, 60, 59}) {
        player->seek(frame * 40ms);
        player->takeFrame(0ms);
        std::this_thread::sleep_for(50ms);  // what is shown next may lie ready, and be the last
        // untilChange is empty once nothing more is to come. A time of zero still counts as a
        // change, as the optional is tested and not its value.
        while (player->untilChange())
            player->takeFrame(0ms);
        CHECK(frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31)) == frame);
    }
}

TEST_CASE("who steps back by one frame sees nothing from far before, where the decoder has to begin")
{
    const std::unique_ptr<Player> player(
        OpenPlayer(makeClip("onekey.mp4", "-c:v libx264 -g 9999 -sc_threshold 0 -an", 200).c_str()));
    // The numbers in the picture repeat after 80, so frame 4760 shows as 40. With -g 9999 the
    // decoder has to begin at the very first frame, 190 seconds before.
    constexpr int frame = 59 * 80 + 40;
    player->seek(frame * 40ms);
    player->takeFrame(10s);
    player->seek((frame - 1) * 40ms);
    do {
        player->takeFrame(0ms);
        const int shown = frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31));
        // Until 39 is ready the old 40 may stay; another number would be a frame from the
        // decoder's way there.
        CHECK((shown == 40 || shown == 39));
    } while (player->untilChange());
}

TEST_CASE("a film whose last picture is a key frame has more than that")
{
    // Ten seconds are frames 0 to 249, and -g 249 makes the last one a key frame again. The high
    // threshold keeps the encoder from adding key frames at scene changes.
    const std::unique_ptr<Player> player(
        OpenPlayer(makeClip("lastkey.mpg", "-g 249 -sc_threshold 1000000000 -an", 10).c_str()));
    CHECK(player->facts().length == 10s);
    for (const int frame : {230, 249, 220}) {
        player->seek(frame * 40ms);
        player->takeFrame(10s);
        CHECK(frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31)) == frame % 80);
    }
}

TEST_CASE("who wants an end to a script still sees the film")
{
    const std::unique_ptr<Player> player(OpenPlayer(makeClip("far.mpg", "-g 70").c_str()));
    const Replaced<std::chrono::nanoseconds> slowReads(testCostOfLook, 50ms);
    std::atomic<uint8_t> wantsEnd = 1;
    SetBreakFlag(&wantsEnd);
    // SetBreakFlag gets the address of a local variable. forget is declared after that variable
    // and so runs before it is gone.
    const AtExit forget([] { SetBreakFlag(nullptr); });
    player->seek(70 * 40ms);
    do
        player->takeFrame(0ms);
    while (player->untilChange());
    CHECK(frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31)) == 70);
}

TEST_CASE("a jump shows nothing more of the place that it leaves")
{
    const std::unique_ptr<Player> player(OpenPlayer(makeClip("keys.avi", "-c:v mpeg4 -g 12 -an").c_str()));
    player->seek(10 * 40ms);
    player->takeFrame(10s);
    std::this_thread::sleep_for(50ms);  // the next ones are there by now
    player->seek(60 * 40ms);
    player->takeFrame(0ms);
    const int shown = frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31));
    // With a key frame at least every 12 frames, decoding for 60 begins at 48 or later. The old
    // picture 10 may stay until then, but 11 or 12, decoded ahead, must not show.
    CHECK((shown == 10 || shown >= 48));
}

TEST_CASE("a film that is deleted while it is open begins again")
{
    const std::string path = makeClip("deleted.mpg", "-bf 2");
    const std::unique_ptr<Player> player(OpenPlayer(path.c_str()));
    // Removing the name leaves the data readable through the open file. Going back to 0 and on to
    // 50 again shows that the player can do without the name.
    std::filesystem::remove(path);
    for (const int frame : {50, 0, 50}) {
        player->seek(frame * 40ms);
        player->takeFrame(10s);
        CHECK(frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31)) == frame);
    }
}

TEST_CASE("a film that is emptied on the disk keeps its picture, and leaves the processor alone")
{
    const std::string path = makeClip("emptied.mkv", "-c:v mpeg4 -c:a pcm_s16le", 10);
    const std::unique_ptr<Player> player(OpenPlayer(path.c_str()));
    std::filesystem::resize_file(path, 0);
    player->seek(5s);
    do
        player->takeFrame(0ms);
    while (player->untilChange());
    CHECK(player->picture({50, 32}));
    player->play(10s);
    player->takeFrame(0ms);
    // A wait of zero would make whoever shows the film ask again at once, over and over, and keep
    // the processor busy.
    CHECK(*player->untilChange() > 0s);
}

TEST_CASE("a small film with a minute of work for the processor keeps nobody waiting")
{
    // Nothing changes from one frame to the next, which takes some bytes in the file and a copy of 190 MB in memory.
    const std::string path = makeClip("huge.mov", "-c:v qtrle -vf fps=1000 -an", 1);
    std::fstream file(path);
    // Stream-buffer iterators don't set the stream's end flag, so seekp still works after reading
    // to the end.
    const std::string bytes((std::istreambuf_iterator<char>(file)), {});
    constexpr size_t placeOfSize = 28;
    // 0x1F40 is 8000, written twice for width and height: 8000 * 8000 pixels of 3 bytes are about
    // 190 MB, while the file stays as small as before.
    file.seekp(std::streamoff(bytes.find("rle ") + placeOfSize)).write("\x1F\x40\x1F\x40", 4);
    file.close();

    const WorkLimit limit(10s);
    const std::unique_ptr<Player> player(OpenPlayer(path.c_str()));
    REQUIRE(player);
    CHECK(player->facts().length == 1s);
    player->play(1s);
    std::this_thread::sleep_for(1s);
    player->takeFrame(10s);
    CHECK(!limit.isOver());
}

TEST_CASE("a small film of which no frame can be decoded keeps nobody waiting")
{
    const std::string one = makeClip("one.avi", "-an -c:v zlib -vf scale=4000:4000 -frames:v 1", 1),
                      path = one + ".avi";
    std::fstream file(one);
    const std::string bytes((std::istreambuf_iterator<char>(file)), {});
    // A wrong sum at the end lets the decoder unpack the whole picture before it can notice, so a
    // failed frame costs as much as a good one.
    file.seekp(std::streamoff(bytes.find("idx1") - 4)).write("\0\0\0", 3);  // its last sum
    file.close();
    const std::string repeat = "ffmpeg -v error -nostdin -y -stream_loop 500 -i " + one + " -c copy " + path;
    REQUIRE(std::system(repeat.c_str()) == 0);

    const WorkLimit limit(12s);
    CHECK(!std::unique_ptr<Player>(OpenPlayer(path.c_str())));
    CHECK(!limit.isOver());
}

TEST_CASE("a file that goes on with nothing for gigabytes keeps nobody waiting, least of all who wants an end")
{
    const Replaced<std::chrono::nanoseconds> slowReads(testCostOfLook, 1ms);
    const auto endless = [](const auto& clip) {
        const std::string whole = makeClip(clip.name, clip.codecs), path = whole + ".endless";
        std::filesystem::copy_file(whole, path, std::filesystem::copy_options::overwrite_existing);
        // Growing the file adds zeros, which take hardly any room on a file system with sparse
        // files.
        std::filesystem::resize_file(path, 30'000'000'000);
        return path;
    };
    const WorkLimit limit(12s);
    const std::unique_ptr<Player> player(OpenPlayer(endless(clips[3]).c_str()));
    REQUIRE(player);
    CHECK(player->facts().length == 3s);
    CHECK(!limit.isOver());

    std::atomic<uint8_t> wantsEnd = 1;
    SetBreakFlag(&wantsEnd);
    const AtExit forget([] { SetBreakFlag(nullptr); });
    for (const auto& clip : clips) {
        CAPTURE(std::string(clip.name));
        const std::string path = endless(clip);
        const WorkLimit soon(2s);
        (void)std::unique_ptr<Player>(OpenPlayer(path.c_str()));
        CHECK(!soon.isOver());
    }
}

TEST_CASE("a film stands upright, however the phone was held, and is as wide as it was meant")
{
    // The left half is white. It was filmed on the right side, with pixels that are twice as wide as high.
    const std::string lying = makeClip("lying.mp4", "-vf drawbox=w=25:h=32:color=white:t=fill -aspect 50:16", 1);
    const std::string path = lying + ".turned.mp4";
    const std::string turn = "ffmpeg -v error -nostdin -y -i " + lying + " -c copy -metadata:s:v:0 rotate=90 " + path;
    REQUIRE(std::system(turn.c_str()) == 0);
    const std::unique_ptr<Player> player(OpenPlayer(path.c_str()));
    REQUIRE(player);
    // 50 x 32 pixels of double width show as 100 x 32, and turned by 90 degrees as 32 x 100. The
    // white left half ends up at the bottom.
    CHECK(player->facts().size == SIZE{32, 100});
    const HDC picture = player->picture({32, 100});
    CHECK((GetPixel(picture, 16, 10) & 0xFF) < 0x40);
    CHECK((GetPixel(picture, 16, 90) & 0xFF) > 0xC0);
}

TEST_CASE("a sound with an absurd rate is not blown up")
{
    const std::string path = makeClip("slow.wav", "-c:a pcm_u8", 1);
    constexpr int placeOfRate = 24;
    // Two little-endian numbers, the samples and the bytes in a second, here equal: 1, 14 and
    // 2^30. The length 8 is passed to write because the text holds zero bytes.
    for (const char* const rate : {"\1\0\0\0\1\0\0\0", "\xE\0\0\0\xE\0\0\0", "\0\0\0\x40\0\0\0\x40"}) {
        std::fstream(path).seekp(placeOfRate).write(rate, 8);
        Sound sound(Stream::open(path, Stream::Kind::Sound).value());
        Sample samples[10];
        sound.seek(0s);
        CHECK(sound.read(samples) == 0);
    }
}

TEST_CASE("a sound of one chunk takes no more memory than others")
{
    constexpr int seconds = 280;
    // 1000 samples a second for 280 seconds are 280000, so the whole sound is one chunk.
    const std::string path = makeClip("chunk.avi", "-vn -c:a pcm_u8 -af aresample=1000,asetnsamples=n=280000", seconds);
    Sound sound(Stream::open(path, Stream::Kind::Sound).value());
    Sample samples[10];
    const uint64_t before = MemoryOfProcess();
    sound.seek(0s);
    std::this_thread::sleep_for(100ms);
    CHECK(sound.read(samples) == std::size(samples));
    // A quarter of what the sound would take if it were decoded as a whole.
    CHECK(MemoryOfProcess() - before < seconds * Sample::perSecond * sizeof(Sample) / 4);
}

TEST_CASE("the sound server gets the stretch that is played, at its volume, and frames go by its clock")
{
    const std::string home = getenv("VELLUMIA_HOME"), socket = home + "/pulse-socket", recording = home + "/heard";
    // Runs a command in the background and returns the process number that the shell wrote to a
    // file. timeout ends it after 60 seconds even if the test dies before it can.
    const auto start = [&](const std::string& command) {
        const std::string line =
            "HOME=" + home + " timeout 60 " + command + " 2>/dev/null & echo $! > " + home + "/pid";
        pid_t process = 0;
        REQUIRE(std::system(line.c_str()) == 0);
        std::ifstream(home + "/pid") >> process;
        REQUIRE(process > 0);
        return process;
    };
    const auto await = [](auto happened) {
        for (int tries = 0; tries < 3000 && !happened(); ++tries)
            std::this_thread::sleep_for(10ms);
        REQUIRE(happened());
    };
    const auto recorded = [&] {
        return std::filesystem::exists(recording) ? std::filesystem::file_size(recording) : 0;
    };
    setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
    // The null sink needs no sound card; what is played into it can be recorded from its monitor,
    // t.monitor.
    const std::string command = "pulseaudio -n --daemonize=no --exit-idle-time=-1 --use-pid-file=no --disable-shm "
                                "-L 'module-null-sink sink_name=t rate=44100 norewinds=1' "
                                "-L 'module-native-protocol-unix auth-anonymous=1 socket="
        + socket + "'";
    pid_t server = start(command);
    // Captures server by reference, so it ends the one that was started last.
    const AtExit end([&] { kill(server, SIGTERM); });
    await([&] { return std::filesystem::exists(socket); });
    start("parec -d t.monitor --format=s16le --rate=44100 --channels=2 --latency-msec=20 > " + recording);
    await([&] { return recorded() > 0; });

    const std::unique_ptr<Player> player(OpenPlayer(makeClip(clips[3].name, clips[3].codecs).c_str()));
    player->setVolume(500);
    player->seek(1200ms);
    // Plays from 1.2 to 1.8 seconds, so 600 ms that lie within one tone of 880 Hz.
    player->play(1800ms);
    await([&] { return player->position() > 1400ms; });
    player->pause();
    const MediaTime paused = player->position();
    player->takeFrame(10s);
    // Half a millisecond is added so that a position just short of a frame's start counts as that
    // frame: 1439.8 ms gives 36 and not 35.
    CHECK(frameOfPixel(GetPixel(player->picture({50, 32}), 49, 31)) == (paused + 500us) / 40ms);
    player->play(1800ms);
    await([&] { return player->isOver(); });
    // enough is fixed as the wait begins. Silence is recorded too, so perSecond bytes more, a
    // quarter of a second, leave time for the end of the play to arrive.
    await([&, enough = recorded() + Sample::perSecond] { return recorded() > enough; });

    std::vector<Sample> heard(recorded() / sizeof(Sample));
    std::ifstream(recording).read(reinterpret_cast<char*>(heard.data()), std::ssize(heard) * 4);
    // A machine under load leaves gaps, and what was on its way at the pause may be heard twice.
    std::erase_if(heard, [](Sample sample) { return sample.left == 0; });
    CHECK(timeOfSamples(std::ssize(heard)) > 500ms);
    CHECK(timeOfSamples(std::ssize(heard)) < 850ms);
    CHECK(std::abs(hertzOf(heard) - 880) < 20);
    CHECK(std::abs(std::ranges::max(heard, {}, &Sample::left).left - 8192) < 100);

    // A sound that begins again as soon as it is over goes on in its stream, if the machine isn't too busy.
    const std::unique_ptr<Player> tone(OpenPlayer(makeClip(clips[0].name, clips[0].codecs).c_str()));
    // The number of the first stream that the server plays, or "" if there is none or no server
    // answers.
    const auto stream = [&] {
        std::system(("pactl list short sink-inputs | cut -f1 > " + home + "/streams").c_str());
        std::string number;
        std::ifstream(home + "/streams") >> number;
        return number;
    };
    bool goesOn = false;
    std::string before, now;
    // before holds the number from the preceding play. The same number twice means that the stream
    // was kept; a busy machine gets 30 tries for that.
    for (int plays = 0; plays < 30 && !goesOn; ++plays, before = now) {
        tone->seek(0s);
        tone->play(500ms);
        await([&] { return tone->position() > 50ms; });
        now = stream();
        goesOn = !now.empty() && now == before;
        await([&] { return tone->isOver(); });
    }
    CHECK(goesOn);

    // A server that stands still doesn't hold up whoever stops the play, or begins another.
    player->seek(0s);
    player->play(3s);
    await([&] { return player->position() > 100ms; });
    kill(server, SIGSTOP);
    std::this_thread::sleep_for(300ms);
    for (int plays = 0; plays < 2; ++plays) {
        const auto before = std::chrono::steady_clock::now();
        player->pause();
        CHECK(std::chrono::steady_clock::now() - before < 1s);
        player->play(3s);
        std::this_thread::sleep_for(100ms);
    }
    kill(server, SIGCONT);

    player->pause();

    // One that starts anew gets the rest of what is playing.
    const std::unique_ptr<Player> longer(OpenPlayer(makeClip("long.wav", "-ar 8000 -c:a pcm_u8", 120).c_str()));
    longer->play(2min);
    await([&] { return !stream().empty(); });
    kill(server, SIGTERM);
    await([&] { return stream().empty(); });
    // The same command listens on the same socket, where the player can find the new server.
    server = start(command);
    await([&] { return !stream().empty(); });
}
