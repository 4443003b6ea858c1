// Stored values from damaged books.

#include "base/model/storedreferences.h"
#include "common/guards.h"
#include "tests/base/value/samples.h"
#include "tools/longloops.h"

#include <memory>

namespace {

// Loads a copy that ends where the sanitizer sees it, and uses what comes.
void load(Client& client, std::span<const std::byte> stored)
{
    ENVPACKET* const packet = &client.packet;
    REQUIRE(HeapCreateFrame(client.heap, 0, 0));
    // The newest frame has the number frameCount - 1. With it as the packet's frame, what a load
    // makes goes when the frame is released, so thousands of loads do not fill the heap.
    const Replaced own(packet->frame, uint16_t(client.heap->frameCount - 1));
    // Set up as soon as the frame exists, so that the early return below and a failed REQUIRE
    // release it too.
    const AtExit close([&] { HeapReleaseFrame(client.heap); });
    const std::unique_ptr<std::byte[]> copy(new std::byte[stored.size()]);
    std::ranges::copy(stored, copy.get());
    // The walk over the references has to cope with the same damaged bytes; the callback changes
    // nothing.
    editReferences({copy.get(), stored.size()}, [](StoredReference&) {});
    const VALUE value = VALUEloadFromStream(packet, {copy.get(), stored.size()});
    // Both are proper answers to damage and leave nothing to use.
    if (value == noValue || value == emptyValue)
        return;
    VALUE text, other;
    // A value that did load must hold up in ordinary use. It may have no text, so that answer is
    // not checked, but the copy must succeed and must fit into the number of bytes that
    // VALUEstreamSize names for it.
    VALUEvalidate(packet, value);
    VALUEtoSTRING(packet, &text, value);
    REQUIRE(VALUEcopy(packet, &other, currentFrame, value));
    std::vector<std::byte> again(VALUEstreamSize(packet, other));
    if (!again.empty())
        CHECK(VALUEstoreToStream(packet, other, again));
    VALUEmark(packet, other);
}

// Adds a 2 by 2 array, one made without sizes that holds the first as an element, and one of a
// single dimension. two serves as the sizes, as a position and, for the last, as a size of which
// only the first number counts. samples.made is overwritten by each new array, so fixed keeps the
// first.
void addArrays(Samples& samples)
{
    ENVPACKET* const packet = &samples.packet;
    const uint16_t two[] = {2, 2}, at[] = {1, 2};
    const VALUE text = samples.string("some text");
    samples.add("fixed", VALUEnewArray(packet, &samples.made, 0, 4, 2, two));
    const VALUE fixed = samples.made;
    REQUIRE(ValueArraySet(packet, fixed, 2, at, &text));
    samples.add("dynamic", VALUEnewArray(packet, &samples.made, 0, 4, 2, nullptr));
    REQUIRE(ValueArraySet(packet, samples.made, 2, at, &text));
    REQUIRE(ValueArraySet(packet, samples.made, 2, two, &fixed));
    samples.add("raw", VALUEnewArray(packet, &samples.made, 41, 2, 1, two));
}

}

TEST_CASE("a damaged value is an empty one or an error, whatever byte is wrong")
{
    Samples samples;
    addArrays(samples);
    for (const auto& [name, value] : samples.all) {
        CAPTURE(name);
        std::vector<std::byte> stored(VALUEstreamSize(&samples.packet, value));
        REQUIRE(VALUEstoreToStream(&samples.packet, value, stored));
        // Cuts the value off at each length from 0 to one byte short of whole.
        for (size_t length = 0; length < stored.size(); length++)
            load(samples, std::span(stored).first(length));
        for (std::byte& byte : stored) {
            const std::byte good = byte;
            for (const size_t wrong : placesToTry(256, 11)) {
                byte = std::byte(wrong);
                load(samples, stored);
            }
            // Put back so that just one byte is wrong at a time.
            byte = good;
        }
    }
}

TEST_CASE("links that lead back end a stored array at once")
{
    // Arrays in an array, each element the same one: a few bytes that would grow
    // without end if places could be used twice.
    Client client;
    // Positions count from 1, so this one number is both the size and the position of the last
    // element.
    const uint16_t size[] = {40};
    VALUE outer = noValue;
    for (int depth = 0; depth < 8; depth++) {
        const VALUE inner = outer;
        REQUIRE(VALUEnewArray(&client.packet, &outer, 0, 4, 1, size));
        if (depth)
            REQUIRE(ValueArraySet(&client.packet, outer, 1, size, &inner));
    }
    std::vector<std::byte> stored(VALUEstreamSize(&client.packet, outer));
    REQUIRE(VALUEstoreToStream(&client.packet, outer, stored));
    // Each level: kind, head, one size, block header, 40 places, the last of them leads on.
    constexpr size_t places = 2 + 22 + 4 + 12;
    for (size_t level = 0, at = 0; level < 8; level++) {
        uint32_t last;
        std::memcpy(&last, &stored[at + places + 39 * 4], 4);
        // Copies the link of the last place over the other 39, so all 40 places lead to the same
        // next array. Followed blindly, eight levels would give 40 to the 8th elements, more than
        // six million million.
        for (int i = 0; i < 39; i++)
            std::memcpy(&stored[at + places + size_t(i) * 4], &last, 4);
        // A link counts from behind the two bytes of the kind, hence the 2.
        at += 2 + last;
    }
    CHECK(VALUEloadFromStream(&client.packet, stored) == emptyValue);
}

TEST_CASE("a stored array that claims to be very deep is copied without going down there")
{
    constexpr uint16_t levels = 60'000, kindAndHead = 2 + 22;
    Client client;
    VALUE array;
    REQUIRE(VALUEnewArray(&client.packet, &array, 0, 4, 1, nullptr));
    std::vector<std::byte> stored(VALUEstreamSize(&client.packet, array));
    REQUIRE(VALUEstoreToStream(&client.packet, array, stored));
    // Keeps the real kind and head and makes room for 60,000 sizes of 4 bytes, filled with zeros:
    // 24 + 240,000 = 240,024 bytes.
    stored.resize(kindAndHead + levels * 4);
    // Each level is a ring of one block with one element, and that is the next level.
    uint32_t place = uint32_t(stored.size()) - 2;
    // Places leave out the two bytes of the kind, so the first block is at 240,022. The head gets
    // this place and the claimed number of levels.
    std::memcpy(&stored[2 + 12], &place, 4);
    std::memcpy(&stored[2 + 20], &levels, 2);
    for (int i = 0; i < levels; i++, place += 16) {
        // Its own place twice closes the ring, and the last number is the place 16 bytes on, where
        // the next block begins. In the last block it points to the end of the data.
        const uint32_t block[] = {place, place, 0x10001, place + 16};
        const auto bytes = std::as_bytes(std::span(block));
        stored.insert(stored.end(), bytes.begin(), bytes.end());
    }
    // A walk that called itself for each level would be 60,000 calls deep here. The copy must come
    // out byte for byte the same.
    CHECK(editReferences(stored, [](StoredReference&) {}) == stored);
}
