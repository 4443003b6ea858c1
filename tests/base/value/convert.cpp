#include "base/value/convert.h"

#include "base/value/simple.h"
#include "base/value/stack.h"
#include "tests/base/value/client.h"

TEST_CASE("numbers are checked against what the type can hold")
{
    const struct { uint16_t type; double number; std::string_view shown; } cases[] = {
        {41, -32768, "-32768"},
        {41, 32767.4, "32767"},
        {41, 40000, "error 8142"},
        {42, 65535, "65535"},
        {42, -1, "error 8018"},
        {43, 32768, "error 8143"},
        {44, 2147483647, "2147483647"},
        {44, 2147483648, "error 8140"},
        {44, -3.5, "-3"},
        {45, 4294967295, "4294967295"},
        {45, 4294967296, "error 8215"},
        {46, 0, "error 8141"},
        {79, 0, "error 8153"},
        {82, 10, "error 8310"},
        {82, 9, "9"},
        {40, 0.25, "0.25"},
        {40, 1e300, "1e+300"},
        {2, 1e10, "error 8142"},
        {11, 33554432, "33554432"},
    };
    Client client;
    for (const auto& c : cases) {
        CAPTURE(c.type);
        CAPTURE(c.number);
        VALUE number, text;
        VALUEnewFromDouble(&client.packet, &number, c.number);
        VALUEtoSTRING(&client.packet, &text, number);
        // From the number, and from its text.
        for (const VALUE from : {number, text}) {
            VALUE made;
            CDBresetPLErr(&client.packet);
            if (VALUEas(&client.packet, c.type, &made, from)) {
                CHECK(client.text(made) == c.shown);
            } else {
                CHECK(made == noValue);
                CHECK(client.error() == c.shown);
            }
        }
    }
}

TEST_CASE("the C form of a number fits the type")
{
    Client client;
    CDATUM datum;
    VALUE number;
    VALUEnewDOUBLE(&client.packet, &number, 2.5);
    CHECK(VALUEasC(&client.packet, KindDouble, &datum, number));
    CHECK(datum.real == 2.5);
    CHECK(VALUEasC(&client.packet, 100, &datum, number));
    CHECK(datum.single == 2.5f);
    CHECK(VALUEasC(&client.packet, 40, &datum, number));
    CHECK(datum.either.isLong == 0);
    CHECK(datum.either.real == 2.5);
    CHECK(VALUEasC(&client.packet, 40, &datum, client.string("-7.0")));
    CHECK(datum.either.isLong == 1);
    CHECK(datum.either.integer == -7);
    CHECK(VALUEasC(&client.packet, 45, &datum, client.string("4294967295")));
    CHECK(datum.number == 4294967295);

    client.packet.refuseFractions = 1;
    CHECK(!VALUEasC(&client.packet, 41, &datum, number));
    CHECK(client.packet.code == 8142);
}
