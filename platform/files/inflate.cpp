// zlib streams that arrive in pieces.

#include "platform/file.h"

#include <zlib.h>

namespace platform {

struct Inflater::State {
    z_stream stream = {};
    Result result = More;
};

Inflater::Inflater() : state_(std::make_unique<State>())
{
    // A stream that couldn't be set up counts as damaged from the start, so add never touches it.
    if (inflateInit(&state_->stream) != Z_OK)
        state_->result = Damaged;
}

Inflater::~Inflater() { inflateEnd(&state_->stream); }

// Appends to output what the piece yields. Once the result is End or Damaged, further pieces are
// ignored and the same result comes back.
Inflater::Result Inflater::add(std::span<const uint8_t> piece, std::string& output)
{
    z_stream& stream = state_->stream;
    stream.next_in = const_cast<Bytef*>(piece.data());
    stream.avail_in = uInt(piece.size());
    char buffer[16384];
    while (state_->result == More) {
        stream.next_out = reinterpret_cast<Bytef*>(buffer);
        stream.avail_out = sizeof buffer;
        // A full buffer may mean that zlib holds more, so the loop goes on. Z_BUF_ERROR only says
        // that nothing could be done this time and isn't damage.
        const int answer = ::inflate(&stream, Z_SYNC_FLUSH);
        output.append(buffer, sizeof buffer - stream.avail_out);
        if (answer == Z_STREAM_END)
            state_->result = End;
        else if (answer != Z_OK && answer != Z_BUF_ERROR)
            state_->result = Damaged;
        else if (stream.avail_out > 0)
            break;  // everything that has arrived is unpacked
    }
    return state_->result;
}

}
