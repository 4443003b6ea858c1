// Stored values from damaged books.

#include "base/value/array.h"
#include "base/value/dates.h"
#include "base/value/keywords.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "tests/base/value/client.h"

#include <cstring>
#include <memory>

namespace {

// Loads a copy that ends where the sanitizer sees it, and uses what comes.
void load(Client& client, std::span<const std::byte> stored)
{
    const std::unique_ptr<std::byte[]> copy(new std::byte[stored.size()]);
    std::ranges::copy(stored, copy.get());
    const VALUE value = VALUEloadFromStream(&client.packet, {copy.get(), stored.size()});
    if (value == noValue || value == emptyValue)
        return;
    VALUE text, other;
    VALUEvalidate(&client.packet, value);
    VALUEtoSTRING(&client.packet, &text, value);
    REQUIRE(VALUEcopy(&client.packet, &other, currentFrame, value));
    std::vector<std::byte> again(VALUEstreamSize(&client.packet, other));
    if (!again.empty())
        CHECK(VALUEstoreToStream(&client.packet, other, again));
    VALUEmark(&client.packet, other);
}

std::vector<VALUE> oneOfEachKind(Client& client)
{
    ENVPACKET* const packet = &client.packet;
    REQUIRE(VALUELoadIntlPkt(packet));
    std::vector<VALUE> all{emptyValue, makeValue(KindInteger, 77)};
    VALUE value;
    const auto add = [&](int made) {
        REQUIRE(made);
        all.push_back(value);
    };
    add(VALUEnewCOLOR(packet, &value, 0x102030, 0));
    add(VALUEnewCOLOR(packet, &value, 0x102030, 1));
    add(VALUEnewKEYWORD(packet, &value, 128, 1));
    add(newString(packet, &value, "some text"));
    add(VALUEnewDOUBLE(packet, &value, 2.5));
    add(VALUEnewLONG(packet, &value, 123456789));
    add(VALUEnewPOINT(packet, &value, 3, -4));
    add(VALUEnewRECT(packet, &value, 1, 2, 3, 4));
    const DATEREC date{.year = 2001, .month = 2, .day = 3};
    add(VALUEnewDATE(packet, &value, &date));
    const TIMEREC time{.hour = 4, .minute = 5, .second = 6};
    add(VALUEnewTIME(packet, &value, &time));
    add(VALUEfromSTRING(packet, KindStack, &value, client.string("a,b,c")));
    add(VALUEnewICON(packet, &value, "icon", 4));
    add(VALUEnewPROPENUM(packet, &value, 5, "five"));

    const uint16_t two[] = {2, 2}, at[] = {1, 2};
    add(VALUEnewArray(packet, &value, 0, 4, 2, two));
    REQUIRE(ValueArraySet(packet, value, 2, at, &all[5]));
    const VALUE fixed = value;
    add(VALUEnewArray(packet, &value, 0, 4, 2, nullptr));
    REQUIRE(ValueArraySet(packet, value, 2, at, &all[5]));
    REQUIRE(ValueArraySet(packet, value, 2, two, &fixed));
    add(VALUEnewArray(packet, &value, 41, 2, 1, two));
    return all;
}

}

TEST_CASE("a damaged value is an empty one or an error, whatever byte is wrong")
{
    Client client;
    for (const VALUE value : oneOfEachKind(client)) {
        const KIND kind = kindOf(value);
        CAPTURE(kind);
        std::vector<std::byte> stored(VALUEstreamSize(&client.packet, value));
        REQUIRE(VALUEstoreToStream(&client.packet, value, stored));
        for (size_t length = 0; length < stored.size(); length++)
            load(client, std::span(stored).first(length));
        for (std::byte& byte : stored) {
            const std::byte good = byte;
            for (int wrong = 0; wrong < 256; wrong++) {
                byte = std::byte(wrong);
                load(client, stored);
            }
            byte = good;
        }
    }
}

TEST_CASE("links that lead back end a stored array at once")
{
    // Arrays in an array, each element the same one: a few bytes that would grow
    // without end if places could be used twice.
    Client client;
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
        for (int i = 0; i < 39; i++)
            std::memcpy(&stored[at + places + size_t(i) * 4], &last, 4);
        at += 2 + last;
    }
    CHECK(VALUEloadFromStream(&client.packet, stored) == emptyValue);
}
