// Any bytes may come as rich text: reading ends, and what it gives fits into a field.

#include "base/text/inner/richdocument.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr size_t room = 2000;
    const auto document = readRichDocument({reinterpret_cast<const char*>(data), size}, FDESC(), room);
    if (!document)
        return 0;
    size_t length = 0, end = 0;
    for (const RichPiece& piece : document->pieces)
        length += piece.picture ? 1 : piece.text.size();
    for (const RichHotword& hotword : document->hotwords) {
        if (hotword.firstPiece < end || hotword.firstPiece >= hotword.endPiece)
            std::abort();
        end = hotword.endPiece;
    }
    if (length > room || end > document->pieces.size())
        std::abort();
    return 0;
}
