// Any bytes may be the sound or film of a clip: they are refused, or played and searched. Small files that ffmpeg has made
// are a good start, one for each container that is played.

#include "platform/media/inner/stream.h"

#include <fstream>

using namespace platform;
using namespace std::chrono_literals;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const std::string path = std::string(getenv("VELLUMIA_HOME")) + "/film";
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(data), std::streamsize(size));
    if (const std::unique_ptr<Player> player{OpenPlayer(path.c_str())})
        for (const int part : {0, 3, 1, 2}) {
            player->seek(player->facts().length * part / 3);
            player->takeFrame(10s);
            (void)player->picture({40, 30});
        }
    if (std::optional<Stream> stream = Stream::open(path, Stream::Kind::Sound)) {
        Sample samples[1000];
        const MediaTime middle = stream->length() / 2;
        Sound sound(std::move(*stream));
        for (const MediaTime place : {middle, 0us}) {
            sound.seek(place);
            (void)sound.read(samples);
        }
    }
    return 0;
}
