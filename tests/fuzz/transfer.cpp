// A book stays sound whatever page is pasted into it. The input says how the stream of a good page is
// damaged: where it ends, then for each wrong byte its place (2 bytes) and value.

#include "tests/fuzz/checks.h"

#include "tests/base/graphics/fullpage.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static ResourceBytes good;
    if (good.empty()) {
        endAtFailedCheck();
        // Never destroyed: it keeps the store running.
        static const ResourceBook& source = *new ResourceBook;
        fillPage(source);
        good = streamOfPage(source);
    }
    if (size < 2)
        return 0;
    ResourceBytes stream = good;
    for (size_t at = 2; at + 3 <= size; at += 3)
        stream[(data[at] | data[at + 1] << 8) % stream.size()] = std::byte(data[at + 2]);
    stream.resize(std::clamp<size_t>(data[0] | data[1] << 8, 1, stream.size()));

    const ResourceBook target;
    const Status pasted = pastePage(target, stream);
    CHECK(target.pageCount() == (pasted == Status::Ok ? 2 : 1));
    CHECK(target.findings() == "");
    return 0;
}
