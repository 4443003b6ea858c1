#include "base/value/convert.h"

#include "base/value/array.h"
#include "base/value/dates.h"
#include "base/value/keywords.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/records.h"
#include "platform/memory.h"
#include "tests/base/value/client.h"

#include <algorithm>
#include <cstring>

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

namespace {

// One value of each kind, and of each class of objects that types tell apart.
struct Samples : Client {
    Samples()
    {
        REQUIRE(VALUELoadIntlPkt(&packet));
        packet.stackTop = AddrOf(memory) + slotBytes;
        HeapCreateFrame(heap, AddrOf(memory), 0);
        packet.frame = 1;
        std::strcpy(memory + 16, "12");
        storeNumber<double>(memory + 32, 2.5);
        storeNumber<int32_t>(memory + 48, 3);
        storeNumber<int32_t>(memory + 52, 4);

        all = {{"empty", emptyValue}};
        add("INTEGER", ValuenewINTEGER(&packet, &made, 7));
        add("COLOR", VALUEnewCOLOR(&packet, &made, 0x102030, 0));
        add("LITSTR", ValuenewLITSTR(&packet, &made, 16));
        add("LITDBL", ValuenewLITDBL(&packet, &made, 32));
        add("CSTR", ValuenewCSTR(&packet, &made, memory + 16));
        add("CDBL", ValuenewCDBL(&packet, &made, memory + 32));
        add("CPOINT", ValuenewCPOINT(&packet, &made, memory + 48));
        add("STRING", newString(&packet, &made, "abc"));
        add("DOUBLE", VALUEnewDOUBLE(&packet, &made, 2.5));
        add("LONG", VALUEnewLONG(&packet, &made, 70000000));
        add("POINT", VALUEnewPOINT(&packet, &made, 3, 4));
        add("RECT", VALUEnewRECT(&packet, &made, 1, 2, 3, 4));
        const DATEREC date{.year = 2001, .month = 2, .day = 3};
        add("DATE", VALUEnewDATE(&packet, &made, &date));
        const TIMEREC time{.hour = 4, .minute = 5, .second = 6};
        add("TIME", VALUEnewTIME(&packet, &made, &time));
        add("STACK", VALUEfromSTRING(&packet, KindStack, &made, string("5,6")));
        add("ARRAY", VALUEnewArray(&packet, &made, 0, 4, 1, nullptr));
        add("COLORTABLE", VALUEnewCOLORTABLE(&packet, &made, nullptr, 0));
        add("ICON", VALUEnewICON(&packet, &made, "abc", 3));
        add("KEYWORD", VALUEnewKEYWORD(&packet, &made, 128, 1));
        add("line", VALUEnewKEYWORD(&packet, &made, 136, 14));
        add("tool", VALUEnewKEYWORD(&packet, &made, 144, 4));
        add("RGBCOLOR", VALUEnewCOLOR(&packet, &made, 0x102030, 1));
        add("PROPENUM", VALUEnewPROPENUM(&packet, &made, 5, "abc"));
        firstObject = all.size();
        object("book", KindCdbBook, 1);
        object("page", KindCdbLayer, 5);
        object("background", KindCdbLayer, 4);
        object("button", KindCdbGraphic, 9);
        object("field", KindCdbGraphic, 10);
        object("hotword", KindCdbGraphic, 23);
        object("viewer", KindCdbGraphic, 38);
    }
    ~Samples()
    {
        HeapReleaseFrame(heap);
        SlotFree(slot);
    }

    void add(const char* name, int done)
    {
        REQUIRE(done);
        all.emplace_back(name, made);
    }

    void object(const char* name, KIND kind, uint32_t classNumber)
    {
        add(name, HeapFindCDBValue(heap, 1, makeValue(kind, classNumber << 16 | 8), &made));
    }

    const uint16_t slot = SlotAlloc(slotBytes);
    char* const memory = static_cast<char*>(SlotAddress(slot));
    VALUE made;
    std::vector<std::pair<std::string, VALUE>> all;
    size_t firstObject;
};

}

TEST_CASE("every class of types takes what it should and names its error for the rest")
{
    // Behind ">" the kind that the value becomes.
    const struct { uint16_t type; std::vector<uint16_t> errors; std::string_view taken; } cases[] = {
        {40, {8144}, "INTEGER LITSTR>2 LITDBL CSTR>2 CDBL DOUBLE LONG"},
        {41, {8142}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 PROPENUM>2"},
        {42, {8018}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2"},
        {43, {8143}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2"},
        {44, {8140}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 LONG"},
        {45, {8215}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 LONG"},
        {46, {8141}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 LONG"},
        {47, {8151}, "tool book page background button field hotword viewer"},
        {48, {8148}, "tool button field viewer"},
        {49, {8019}, "tool book page background button field hotword viewer"},
        {50, {8016}, "button field viewer"},
        {51, {8230}, "field"},
        {52, {8231}, ""},
        {53, {8232}, "button field"},
        {54, {8233}, "book button"},
        {55, {8234}, "button"},
        {56, {8235}, "button hotword"},
        {57, {8040}, "button field viewer"},
        {58, {8236}, "background button field viewer"},
        {59, {8016}, ""},
        {60, {8025}, "page"},
        {61, {8135}, "book page"},
        {62, {8242}, "background"},
        {63, {8134}, "book background"},
        {64, {8019, 8243}, "tool book page background button field hotword viewer"},
        {65, {8146, 8244}, ""},
        {66, {8151}, "empty tool book page background button field hotword viewer"},
        {67, {8230}, "empty field"},
        {68, {8248}, "line"},
        {69, {8079}, "page background field"},
        {70, {8043}, "line"},
        {71, {8043}, ""},
        {72, {8043}, ""},
        {73, {8311}, "CPOINT>12 POINT STACK>12"},
        {74, {8283}, ""},
        {75, {8227}, "viewer"},
        {76, {8226}, "INTEGER>31 LITSTR>31 CSTR>31"},
        {77, {8294}, ""},
        {78, {8298}, "empty KEYWORD tool"},
        {79, {8144, 8153}, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2"},
        {80, {8309}, ""},
        {81, {8310}, "CPOINT>16 POINT>16 STACK"},
        {82, {8144, 8310}, "INTEGER LITDBL>2 CDBL>2 DOUBLE>2"},
        {83, {8320}, "button field hotword viewer"},
        {84, {8321}, "button field hotword viewer"},
        {85, {8314}, "CPOINT>12 POINT STACK>12"},
        {86, {8317, 8144}, "CPOINT>12 POINT STACK>12"},
        {87, {8318, 8144}, "RECT"},
        {88, {8319}, "STRING"},
        {89, {8147}, "book page background"},
        {90, {8326}, "tool button field hotword viewer"},
        {91, {8329}, "page button field hotword viewer"},
        {92, {8326}, "tool button field hotword viewer"},
        {93, {8343}, "viewer"},
        {94, {8341}, "CPOINT>12 POINT STACK>12"},
        {95, {8342}, "CPOINT>12 POINT STACK>12"},
        {96, {8344}, "CPOINT>12 POINT STACK>12"},
        {99, {8363}, "button field viewer"},
        {100, {8144}, "INTEGER LITSTR>2 LITDBL>10 CSTR>2 CDBL>10 DOUBLE LONG"},
        {101, {8227}, "empty viewer"},
        {102, {8144}, "INTEGER LITSTR>2 LITDBL>10 CSTR>2 CDBL>10 DOUBLE LONG"},
    };
    Samples samples;
    for (const auto& c : cases) {
        std::string taken;
        for (size_t i = 0; i < samples.all.size(); i++) {
            const auto& [name, value] = samples.all[i];
            CAPTURE(c.type);
            CAPTURE(name);
            VALUE result;
            CDBresetPLErr(&samples.packet);
            if (VALUEas(&samples.packet, c.type, &result, value)) {
                taken += (taken.empty() ? "" : " ") + name;
                if (kindOf(result) != kindOf(value))
                    taken += ">" + std::to_string(kindOf(result));
                continue;
            }
            CHECK(result == noValue);
            // Why an object has no text is for the store to say.
            const uint16_t error = samples.packet.code;
            if (i < samples.firstObject && name != "ARRAY")
                CHECK(std::ranges::find(c.errors, error) != c.errors.end());
            else
                CHECK(error != 0);
        }
        CHECK(taken == c.taken);
    }
}

TEST_CASE("values become lists, points and rectangles and come back")
{
    Samples samples;
    ENVPACKET* const packet = &samples.packet;
    const auto convert = [&](uint16_t type, VALUE value) {
        VALUE made;
        CDBresetPLErr(packet);
        return VALUEconvert(packet, type, &made, value) ? std::to_string(kindOf(made)) + " " + samples.text(made) : samples.error();
    };
    VALUE point, rect, two, four, one;
    REQUIRE(VALUEnewPOINT(packet, &point, 3, 4));
    REQUIRE(VALUEnewRECT(packet, &rect, 1, 2, 3, 4));
    REQUIRE(VALUEconvert(packet, KindStack, &two, point));
    REQUIRE(VALUEconvert(packet, KindStack, &four, rect));
    REQUIRE(VALUEconvert(packet, KindStack, &one, makeValue(KindInteger, 5)));
    CHECK(STACKgetSize(packet, one) == 1);
    CHECK(convert(KindStack, emptyValue) == "16 ");
    CHECK(convert(KindPoint, two) == "12 3,4");
    CHECK(convert(KindRect, four) == "13 1,2,3,4");
    CHECK(convert(KindPoint, four) == "error 8146");
    CHECK(convert(KindRect, two) == "error 8042");
    CHECK(convert(41, one) == "2 5");
    CHECK(convert(41, two) == "error 8142");

    CDATUM datum;
    CHECK(VALUEconvertToC(packet, KindRect, &datum, four));
    CHECK(datum.rect.bottom == 4);
    CHECK(VALUEasC(packet, 73, &datum, two));
    CHECK(datum.number == (3 << 16 | 4));
}

TEST_CASE("a caller may free what a conversion made, never what he gave")
{
    Client client;
    ENVPACKET* const packet = &client.packet;
    const VALUE text = client.string("text");
    VALUE same, copy;
    CHECK(VALUEas(packet, KindString, &same, text));
    CHECK(same == text);
    CHECK(VALUEconvert(packet, KindString, &copy, text));
    CHECK(copy != text);

    VALUE number, list, element;
    REQUIRE(VALUEnewDOUBLE(packet, &number, 2.5));
    REQUIRE(VALUEconvert(packet, KindStack, &list, number));
    for (const uint16_t type : {40, 10}) {
        VALUE made;
        CHECK(VALUEas(packet, type, &made, list));
        REQUIRE(STACKelement(packet, &element, list, 0));
        CHECK(made != element);
        VALUEfree(packet, made);
        CHECK(client.text(list) == "2.5");
    }
}

TEST_CASE("a conversion that succeeds leaves an earlier error as it was")
{
    Client client;
    VALUE made;
    CHECK(!VALUEas(&client.packet, 41, &made, client.string("no number")));
    CHECK(client.packet.code == 8142);
    CHECK(VALUEas(&client.packet, 94, &made, client.string("none")));
    CHECK(client.packet.severity == SeverityValue);
    CHECK(client.packet.code == 8142);
}
