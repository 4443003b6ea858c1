/*
 * Drives the conversions of values with tables of type numbers and compares what comes out, or the
 * error code in the packet, with what the table says. VALUEas and VALUEconvert answer with a
 * value, VALUEasC and VALUEconvertToC fill a CDatum, and VALUEcheck tests a reference against a
 * class of objects. The tests work on the packet of a Client or of Samples, whose error code
 * outlives a later success, so loops that compare codes reset it first. The last tests settle who
 * owns a result and what a success does to an earlier error.
 */
#include "base/value/convert.h"

#include "tests/base/value/samples.h"

TEST_CASE("numbers are checked against what the type can hold")
{
    // shown is the text of the converted number or the error that refuses it. Fractions are cut
    // toward zero, so 32767.4 passes as 32767 for type 41 and -3.5 gives -3 for type 44, while
    // 2147483648, one above the largest signed 32-bit number, ends in error 8140.
    const struct {
        uint16_t type;
        double number;
        std::string_view shown;
    } cases[] = {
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
        // Both sources must lead to one answer, so the text "40000" has to fail for type 41 with
        // the same 8142 as the number.
        VALUEnewFromDouble(&client.packet, &number, c.number);
        VALUEtoSTRING(&client.packet, &text, number);
        // From the number, and from its text.
        for (const VALUE from : {number, text}) {
            VALUE made;
            CDBresetPLErr(&client.packet);
            if (VALUEas(&client.packet, c.type, &made, from)) {
                CHECK(client.text(made) == c.shown);
            } else {
                // A refusal has two signs, the answer 0 and noValue in the result; the code is
                // compared only then.
                CHECK(made == noValue);
                CHECK(client.error() == c.shown);
            }
        }
    }
}

TEST_CASE("the C form of a number fits the type")
{
    Client client;
    // The datum is read through the member that belongs to the type asked for: real for
    // KindDouble, single for 100, either for 40 and number for 45.
    CDatum datum;
    VALUE number;
    VALUEnewDOUBLE(&client.packet, &number, 2.5);
    CHECK(VALUEasC(&client.packet, KindDouble, &datum, number));
    CHECK(datum.real == 2.5);
    CHECK(VALUEasC(&client.packet, 100, &datum, number));
    CHECK(datum.single == 2.5f);
    // Type 40 takes whole numbers and fractions, and isLong tells which member of either was
    // filled. 2.5 comes as real with isLong 0, but the text "-7.0" is a whole number in spite of
    // its point and comes as integer -7.
    CHECK(VALUEasC(&client.packet, 40, &datum, number));
    CHECK(datum.either.isLong == 0);
    CHECK(datum.either.real == 2.5);
    CHECK(VALUEasC(&client.packet, 40, &datum, client.string("-7.0")));
    CHECK(datum.either.isLong == 1);
    CHECK(datum.either.integer == -7);
    // This is 2 to the 32nd less one, so it has to come through unsigned; a signed 32-bit step on
    // the way could not hold it.
    CHECK(VALUEasC(&client.packet, 45, &datum, client.string("4294967295")));
    CHECK(datum.number == 4294967295);

    // With refuseFractions set, 2.5 is an error for type 41 instead of being cut to 2. The flag
    // stays in the packet, so it is set after the checks that use fractions.
    client.packet.refuseFractions = 1;
    CHECK(!VALUEasC(&client.packet, 41, &datum, number));
    CHECK(client.packet.code == 8142);
}

TEST_CASE("every class of types takes what it should and names its error for the rest")
{
    // Behind ">" the kind that a value becomes, behind ":" an error of its own: that of
    // the elements when a text was taken for a list, or 8144 where numbers were expected.
    const struct {
        // error is the code expected from a value named in neither list. taken shows the new kind
        // only where it changed: for type 41 INTEGER stays as it is and LITSTR becomes kind 2.
        // others holds refusals with a different code: type 64 refuses with 8019, but the empty
        // value with 8243.
        uint16_t type, error;
        std::string_view taken, others = "";
    } cases[] = {
        {40, 8144, "INTEGER LITSTR>2 LITDBL CSTR>2 CDBL DOUBLE LONG"},
        {41, 8142, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 PROPENUM>2"},
        {42, 8018, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2"},
        {43, 8143, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2"},
        {44, 8140, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 LONG"},
        {45, 8215, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 LONG"},
        {46, 8141, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2 LONG"},
        {47, 8151, "tool"},
        {48, 8148, "tool"},
        {49, 8019, "tool"},
        {50, 8016, ""},
        {51, 8230, ""},
        {52, 8231, ""},
        {53, 8232, ""},
        {54, 8233, ""},
        {55, 8234, ""},
        {56, 8235, ""},
        {57, 8040, ""},
        {58, 8236, ""},
        {59, 8016, "empty"},
        {60, 8025, ""},
        {61, 8135, ""},
        {62, 8242, ""},
        {63, 8134, ""},
        {64, 8019, "tool", "empty:8243"},
        {65, 8146, "", "empty:8244"},
        {66, 8151, "empty tool"},
        {67, 8230, "empty"},
        {68, 8248, "line"},
        {69, 8079, ""},
        {70, 8043, "line"},
        {71, 8043, ""},
        {72, 8043, ""},
        {73, 8311, "CPOINT>12 POINT STACK>12"},
        {74, 8283, "empty"},
        {75, 8227, ""},
        {76, 8226, "INTEGER>31 LITSTR>31 CSTR>31"},
        {77, 8294, ""},
        {78, 8298, "empty KEYWORD tool"},
        {79, 8144, "INTEGER LITSTR>2 LITDBL>2 CSTR>2 CDBL>2 DOUBLE>2", "LONG:8153"},
        {80, 8309, ""},
        {81, 8310, "CPOINT>16 POINT>16 STACK"},
        {82, 8144, "INTEGER LITDBL>2 CDBL>2 DOUBLE>2", "LITSTR:8310 CSTR:8310 LONG:8310"},
        {83, 8320, ""},
        {84, 8321, ""},
        {85, 8314, "CPOINT>12 POINT STACK>12"},
        {86, 8317, "CPOINT>12 POINT STACK>12",
         "empty:8144 STRING:8144 DATE:8144 TIME:8144 ICON:8144 KEYWORD:8144 line:8144 tool:8144 PROPENUM:8144"},
        {87, 8318, "RECT",
         "empty:8144 STRING:8144 DATE:8144 TIME:8144 COLORTABLE:8144 ICON:8144 KEYWORD:8144 line:8144 tool:8144 "
         "PROPENUM:8144"},
        {88, 8319, "STRING"},
        {89, 8147, ""},
        {90, 8326, "tool"},
        {91, 8329, ""},
        {92, 8326, "tool"},
        {93, 8343, ""},
        {94, 8341, "CPOINT>12 POINT STACK>12"},
        {95, 8342, "CPOINT>12 POINT STACK>12"},
        {96, 8344, "CPOINT>12 POINT STACK>12"},
        {97, 0,
         "empty>16 INTEGER>16 COLOR>16 LITSTR>16 LITDBL>16 CSTR>16 CDBL>16 CPOINT>16 STRING>16 DOUBLE>16 LONG>16 "
         "POINT>16 RECT>16 DATE>16 TIME>16 STACK ARRAY COLORTABLE>16 ICON>16 KEYWORD>16 line>16 tool>16 "
         "RGBCOLOR>16 PROPENUM>16"},
        {98, 8017, ""},
        {99, 8363, ""},
        {100, 8144, "INTEGER LITSTR>2 LITDBL>10 CSTR>2 CDBL>10 DOUBLE LONG"},
        {101, 8227, "empty"},
        {102, 8144, "INTEGER LITSTR>2 LITDBL>10 CSTR>2 CDBL>10 DOUBLE LONG"},
    };
    for (const auto& c : cases) {
        Samples samples;  // lists are converted where they are
        // Both lists are built in the order of samples.all and compared as whole strings, so a new
        // sample needs its name at the matching place in every row that takes it or refuses it
        // with another code.
        std::string taken, others;
        const auto note = [](std::string& list, const std::string& what) { list += (list.empty() ? "" : " ") + what; };
        for (const auto& [name, value] : samples.all) {
            VALUE result;
            CDBresetPLErr(&samples.packet);
            const int done = VALUEas(&samples.packet, c.type, &result, value);
            const uint16_t error = samples.packet.code;
            // An array has no text to go through.
            const uint16_t expected = name == "ARRAY" ? uint16_t{8385} : c.error;
            // A refusal that matches the row leaves no trace. It is noted when the code differs or
            // when the result is not noValue; in the second case the list may show the usual code,
            // which is the hint to look at the result instead.
            if (done)
                note(taken, kindOf(result) == kindOf(value) ? name : name + ">" + std::to_string(kindOf(result)));
            else if (error != expected || result != noValue)
                note(others, name + ":" + std::to_string(error));
        }
        CAPTURE(c.type);
        CHECK(taken == c.taken);
        CHECK(others == c.others);
    }
}

TEST_CASE("types tell books, layers and objects apart by their class")
{
    // taken names the accepted objects in the order of the second table; an empty text, as for
    // type 52, means that none of the seven is accepted.
    const struct {
        uint16_t type;
        std::string_view taken;
    } cases[] = {
        {47, "book page background button field hotword viewer"},
        {48, "button field viewer"},
        {49, "book page background button field hotword viewer"},
        {50, "page button field viewer"},
        {51, "field"},
        {52, ""},
        {53, "button field hotword"},
        {54, "book button"},
        {55, "button"},
        {56, "button hotword"},
        {57, "button field viewer"},
        {58, "background button field viewer"},
        {59, "page button field viewer"},
        {60, "page"},
        {61, "book page"},
        {62, "background"},
        {63, "book background"},
        {64, "book page background button field hotword viewer"},
        {66, "book page background button field hotword viewer"},
        {67, "field"},
        {69, "page background field"},
        {75, "viewer"},
        {83, "button field hotword viewer"},
        {89, "book page background"},
        {90, "button field hotword viewer"},
        {91, "page button field hotword viewer"},
        {92, "button field hotword viewer"},
        {99, "button field viewer"},
        {101, "viewer"},
    };
    // Page and background are both KindCdbLayer, and the four from button to viewer are
    // KindCdbGraphic. Within such a kind only the number differs, so the class has to be found
    // through it.
    const struct {
        std::string_view name;
        KIND kind;
        uint32_t number;
    } objects[] = {
        // clang-format off
        {"book", KindCdbBook, 1},       {"page", KindCdbLayer, 5},      {"background", KindCdbLayer, 4},
        {"button", KindCdbGraphic, 9},  {"field", KindCdbGraphic, 10},  {"hotword", KindCdbGraphic, 23},
        {"viewer", KindCdbGraphic, 38},
        // clang-format on
    };
    Client client;
    client.packet.quiet = 1;  // no object here has a text for the message
    for (const auto& c : cases) {
        std::string taken;
        for (const auto& object : objects) {
            VALUE value;
            CDatum datum;
            // The object number goes into the upper 16 bits above a fixed 8, which gives 9 << 16 |
            // 8 = 589832 for the button. The heap answers with a value in frame 0 that stands for
            // this reference, and VALUEcheck is given that one.
            REQUIRE(HeapFindCDBValue(client.heap, 0, makeValue(object.kind, object.number << 16 | 8), &value));
            if (VALUEcheck(&client.packet, c.type, &datum, value, 1)) {
                // A reference passes unchanged: the datum carries the value that went in.
                CHECK(datum.reference == value);
                taken += (taken.empty() ? "" : " ") + std::string(object.name);
            }
        }
        CAPTURE(c.type);
        CHECK(taken == c.taken);
    }
}

TEST_CASE("values become lists, points and rectangles and come back")
{
    Samples samples;
    ENVPACKET* const packet = &samples.packet;
    // Gives the new kind and the text in one string, so "12 3,4" is a point with 3 and 4. After a
    // failure made is not looked at and the error takes its place.
    const auto convert = [&](uint16_t type, VALUE value) {
        VALUE made;
        CDBresetPLErr(packet);
        return VALUEconvert(packet, type, &made, value) ? std::to_string(kindOf(made)) + " " + samples.text(made)
                                                        : samples.error();
    };
    VALUE point, rect, two, four, one;
    REQUIRE(VALUEnewPOINT(packet, &point, 3, 4));
    REQUIRE(VALUEnewRECT(packet, &rect, 1, 2, 3, 4));
    // A point gives a list of two, a rectangle one of four, and a single number a list with itself
    // as the one element. The checks below build on these lists, so a failure here ends the test.
    REQUIRE(VALUEconvert(packet, KindStack, &two, point));
    REQUIRE(VALUEconvert(packet, KindStack, &four, rect));
    REQUIRE(VALUEconvert(packet, KindStack, &one, makeValue(KindInteger, 5)));
    CHECK(STACKgetSize(packet, one) == 1);
    // Empty turns into a list whose text is empty too, hence nothing follows the kind 16.
    CHECK(convert(KindStack, emptyValue) == "16 ");
    CHECK(convert(KindPoint, two) == "12 3,4");
    CHECK(convert(KindRect, four) == "13 1,2,3,4");
    // The count of elements decides: two fit a point and four a rectangle, and each target refuses
    // the wrong count with an error of its own.
    CHECK(convert(KindPoint, four) == "error 8146");
    CHECK(convert(KindRect, two) == "error 8042");
    // A list of one element stands for that element where a number is wanted; with two elements
    // there is no single number to take.
    CHECK(convert(41, one) == "2 5");
    CHECK(convert(41, two) == "error 8142");

    CDatum datum;
    CHECK(VALUEconvertToC(packet, KindRect, &datum, four));
    CHECK(datum.rect.bottom == 4);
    // Type 73 packs the point into one number with the first coordinate in the upper half: 3 << 16
    // | 4 is 196612.
    CHECK(VALUEasC(packet, 73, &datum, two));
    CHECK(datum.number == (3 << 16 | 4));
}

TEST_CASE("a caller may free what a conversion made, never what he gave")
{
    Client client;
    ENVPACKET* const packet = &client.packet;
    const VALUE text = client.string("text");
    VALUE same, copy;
    // VALUEas hands back the very value it was given when the kind already fits, so a caller must
    // compare the two before he frees the result. VALUEconvert makes a new value even then.
    CHECK(VALUEas(packet, KindString, &same, text));
    CHECK(same == text);
    CHECK(VALUEconvert(packet, KindString, &copy, text));
    CHECK(copy != text);

    VALUE number, list, element;
    REQUIRE(VALUEnewDOUBLE(packet, &number, 2.5));
    REQUIRE(VALUEconvert(packet, KindStack, &list, number));
    // The element is a double that already fits both types, so handing it out as it is would be
    // the shortest way. That must not happen: the caller frees what he gets, and the list would be
    // left with a dead element. Its text after the free shows that the element is still there.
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
    // The text "none" is taken by type 94, although that type refuses the text samples of the
    // table above. The code 8142 of the failed call stays, so only the answer tells whether a
    // conversion worked, not the code.
    CHECK(VALUEas(&client.packet, 94, &made, client.string("none")));
    CHECK(client.packet.severity == SeverityValue);
    CHECK(client.packet.code == 8142);
}
