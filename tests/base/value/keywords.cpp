/*
 * Turns texts and numbers into keywords of numbered vocabularies and back, and checks either the
 * text that is shown or the error code. The first table samples single vocabularies, a sweep then
 * takes the keywords it finds through text and back, and the last two cases cover refusals and
 * constants. Each case has a Client of its own, whose packet carries the code that a failed call
 * leaves behind.
 */
#include "base/store/keywords.h"

#include "base/value/convert.h"
#include "tests/base/value/client.h"

TEST_CASE("words become keywords and are shown as their vocabulary writes them")
{
    // The shown text is the vocabulary's own spelling, not the one read: " FALSE " loses its
    // blanks and capitals, and "plain" comes back as "regular". A refused word gives the error of
    // its vocabulary, such as 8136 for type 128.
    const struct {
        uint16_t type;
        std::string_view text, shown;
    } cases[] = {
        {128, "on", "true"},
        {128, " FALSE ", "false"},
        {128, "yes", "error 8136"},
        {131, "regular", "regular"},
        {131, "plain", "regular"},
        {134, "6", "6"},
        {134, "0", "none"},
        {134, "5", "error 8220"},
        {134, "dotted", "dotted"},
        {135, "253", "none"},
        {135, "200", "error 8196"},
        {135, "17", "17"},
        {136, "Button", "Button"},
        {136, "left", "error 8243"},
        {137, "1.5", "1.5"},
        {137, " 2.0", "2"},
        {137, "3", "error 8221"},
        {143, "1", "1"},
        {143, "default", "1"},
        {143, "0", "none"},
        {143, "45", "error 8226"},
        {148, "dword", "DWORD"},
        {152, "character", "char"},
        {153, "pie", "pie"},
        {160, "magnify", "magnify"},
        {167, "end", "end"},
        {188, "mmPlay", "mmPlay"},
        {196, "", "error 8410"},
        {180, "mmPlay ever", "error 8017"},
    };
    Client client;
    for (const auto& c : cases) {
        CAPTURE(c.type);
        CAPTURE(c.text);
        CHECK(client.as(c.type, c.text) == c.shown);
    }
}

TEST_CASE("every word of every vocabulary comes back as itself")
{
    Client client;
    int words = 0;
    // Within a type, 2000 is followed by 0xFFFF, and the step after that ends the loop, which
    // makes 2002 numbers. The counter is an int because a uint16_t would wrap from 0xFFFF to 0 and
    // never finish.
    for (uint16_t type = 128; type <= 197; type++)
        for (int number = 0; number <= 0xFFFF; number = number == 2000 ? 0xFFFF : number + 1) {
            VALUE keyword;
            if (!VALUEnewKEYWORD(&client.packet, &keyword, type, uint16_t(number)))
                continue;
            words++;
            CAPTURE(type);
            CAPTURE(number);
            VALUE text, again;
            REQUIRE(VALUEtoSTRING(&client.packet, &text, keyword));
            REQUIRE(VALUEfromSTRING(&client.packet, type, &again, text));
            // Only the texts are compared, so two numbers written with the same word both pass.
            CHECK(client.text(again) == client.text(keyword));
        }
    // Without this the sweep would also pass if each number were refused.
    CHECK(words > 400);
}

TEST_CASE("keywords that no vocabulary has are refused")
{
    Client client;
    const struct {
        // Types 127 and 198 lie just outside the range of the sweep and give 8017 instead of a
        // vocabulary's own error.
        uint16_t type, number, error;
    } cases[] = {
        {128, 2, 8136}, {134, 10, 8220}, {135, 129, 8196}, {143, 45, 8226}, {127, 1, 8017}, {198, 1, 8017},
    };
    for (const auto& c : cases) {
        CAPTURE(c.type);
        VALUE keyword;
        CHECK(!VALUEnewKEYWORD(&client.packet, &keyword, c.type, c.number));
        // A refusal overwrites the result with noValue.
        CHECK(keyword == noValue);
        CHECK(client.packet.code == c.error);
    }
    // Without a vocabulary no word is one, but a keyword stays what it is.
    CHECK(client.as(KindKeyword, "true") == "error 8357");
    VALUE keyword, same;
    REQUIRE(VALUEnewKEYWORD(&client.packet, &keyword, 128, 1));
    CHECK(VALUEas(&client.packet, KindKeyword, &same, keyword));
    CHECK(same == keyword);
    // One that a damaged book may hold.
    CHECK(client.text(makeValue(KindKeyword, 128 << 16 | 7)) == "error 8047");
    // The type sits above bit 16 and the number below it, so this is number 7 of type 5.
    CHECK(!VALUEvalidate(&client.packet, makeValue(KindKeyword, 5 << 16 | 7)));
}

TEST_CASE("constants have names, and the empty value is the empty text")
{
    Client client;
    VALUE constant;
    CHECK(client.as(KindConst, "CANCEL") == "cancel");
    CHECK(client.as(KindConst, "unbound") == "error 8017");
    CHECK(client.as(KindConst, "nonsense") == "error 8017");
    CHECK(VALUEfromSTRING(&client.packet, KindConst, &constant, emptyValue));
    CHECK(constant == emptyValue);
    CHECK(client.text(makeValue(KindConst, 5)) == "error 8017");
}
