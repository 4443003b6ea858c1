/*
 * Changes lists at both ends, turns them into texts and arrays of numbers and back, and checks
 * that they keep their elements when frames are released and the heap is swept. Index 0 is the
 * top, where STACKpush, STACKpushOne and STACKpop work; STACKpushFront and STACKslip work at the
 * other end. A text names the top first, so what is pushed last is read first. StackClient adds a
 * list that starts empty to the plain Client, while other cases make their own lists.
 */
#include "base/value/stack.h"

#include "base/value/simple.h"
#include "tests/base/value/client.h"

#include <deque>
#include <random>

namespace {

// Does without a packet, which is enough for the small numbers used here, at most 199,999 either
// way. Two calls with the same number give equal values, and the comparisons with the model rely
// on that.
VALUE integer(int32_t number)
{
    VALUE value;
    ValuenewINTEGER(nullptr, &value, number);
    return value;
}

struct StackClient : Client {
    StackClient() { CHECK(VALUEnewSTACK(&packet, &stack, 0)); }

    std::string element(uint32_t index)
    {
        // Reads the element without removing it; an index past the end gives the error instead of
        // a text.
        VALUE value;
        return STACKelement(&packet, &value, stack, index) ? text(value) : error();
    }

    VALUE stack;
};

}

TEST_CASE("a value is pushed as what it consists of, the first part on top")
{
    Client client;
    ENVPACKET* const packet = &client.packet;
    VALUE point, rect, color, number, numbers;
    VALUEnewPOINT(packet, &point, 10, 20);
    VALUEnewRECT(packet, &rect, 1, 2, 3, 4);
    VALUEnewCOLOR(packet, &color, 0xFF, 0);
    VALUEnewDOUBLE(packet, &number, 1.5);
    VALUEnewSTACK(packet, &numbers, 0);
    // Pushed one by one, 1, 2 and 3 end up with 3 on top, hence "3,2,1" in the table.
    for (int i = 1; i <= 3; i++)
        STACKpushOne(packet, numbers, integer(i));
    // The texts include the x that is in the list beforehand, while the counts leave it out.
    // Quotes keep a comma inside one element, and nothing between or after commas still counts:
    // "a,b" in quotes with two commas behind it is three elements.
    const struct {
        VALUE value;
        uint32_t count;
        std::string text;
    } cases[] = {
        {client.string("a,b,c"), 3, "a,b,c,x"},
        {client.string("\"a,b\",,"), 3, "\"a,b\",,,x"},
        {client.string("\"a,b\""), 1, "\"a,b\",x"},
        {emptyValue, 1, ",x"},
        {point, 2, "10,20,x"},
        {rect, 4, "1,2,3,4,x"},
        {color, 3, "0,50,100,x"},
        {number, 1, "1.5,x"},
        {numbers, 3, "3,2,1,x"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        VALUE stack;
        CHECK(VALUEfromSTRING(packet, KindStack, &stack, client.string("x")));
        CHECK(STACKpush(packet, stack, c.value));
        CHECK(STACKgetSize(packet, stack) == c.count + 1);
        CHECK(client.text(stack) == c.text);
        CHECK(STACKpushFront(packet, stack, c.value));
        // The same parts now follow at the other end, in the same order. Cutting two characters
        // takes off ",x", so "a,b,c,x" becomes "a,b,c,x,a,b,c".
        CHECK(client.text(stack) == c.text + "," + c.text.substr(0, c.text.size() - 2));
    }
    VALUE stack;
    // A list made from the empty value has no elements, whereas pushing the empty value above
    // added one.
    CHECK(VALUEfromSTRING(packet, KindStack, &stack, emptyValue));
    CHECK(STACKgetSize(packet, stack) == 0);
    CHECK(client.text(stack).empty());
    VALUE noCharacters;
    CHECK(VALUEnewSTRING(packet, &noCharacters, "", 0));
    CHECK(VALUEfromSTRING(packet, KindStack, &stack, noCharacters));
    CHECK(STACKgetSize(packet, stack) == 0);
    // A list can be pushed on itself.
    CHECK(STACKpush(packet, numbers, numbers));
    CHECK(client.text(numbers) == "3,2,1,3,2,1");
}

TEST_CASE("a list of any length keeps its order while both ends change")
{
    StackClient client;
    ENVPACKET* const packet = &client.packet;
    // The deque repeats each change made to the list, with its front as the top, so an index means
    // the same element in both.
    std::deque<int> model;
    std::mt19937 random(3);
    VALUE value;
    for (int step = 0; step < 200'000; step++) {
        // Grows to thousands of elements, then shrinks to none, several times.
        const bool growing = step / 20'000 % 2 == 0;
        switch (random() % (growing ? 4 : 8)) {
        case 0:
        case 1:
            CHECK(STACKpushOne(packet, client.stack, integer(step)));
            model.push_front(step);
            break;
        case 2:
            CHECK(STACKpushFront(packet, client.stack, integer(step)));
            model.push_back(step);
            break;
        case 3:
            if (!model.empty()) {
                const size_t index = random() % model.size();
                REQUIRE(STACKelement(packet, &value, client.stack, uint32_t(index)));
                REQUIRE(value == integer(model[index]));
                // The sign marks a replaced element, so it can't be mistaken for the one pushed in
                // that step.
                STACKsetElement(packet, client.stack, uint32_t(index), integer(-step));
                model[index] = -step;
            }
            break;
        default:
            const bool top = random() % 2;
            const int done = top ? STACKpop(packet, client.stack, &value) : STACKslip(packet, client.stack, &value);
            // Taking from either end must succeed exactly when the model still has an element.
            REQUIRE(done == !model.empty());
            if (done) {
                REQUIRE(value == integer(top ? model.front() : model.back()));
                top ? model.pop_front() : model.pop_back();
            } else {
                REQUIRE(client.packet.code == 8098);
            }
        }
        REQUIRE(STACKgetSize(packet, client.stack) == model.size());
    }
    // The size itself is the first index past the end.
    CHECK(client.element(uint32_t(model.size())) == "error 56");
}

TEST_CASE("what a list holds is its own, and outlives a sweep")
{
    StackClient client;
    ENVPACKET* const packet = &client.packet;
    HeapCreateFrame(client.heap, 0, 0);
    packet->frame = 1;
    const VALUE word = client.string("word");
    VALUE local, copy;
    CHECK(VALUEnewSTACK(packet, &local, 1));
    CHECK(STACKpushOne(packet, local, word));
    // Lists are copied, so one that is put into itself doesn't go round in circles.
    CHECK(STACKsetElement(packet, local, 1, local));
    CHECK(client.text(local) == "word,word,");
    CHECK(STACKpushOne(packet, client.stack, local));
    CHECK(VALUEcopy(packet, &copy, globalFrame, local));

    CHECK(STACKfree(packet, local) == 0);
    // Freeing the list leaves the string that was pushed alone, because the list held a copy of
    // it.
    CHECK(textOf(packet, word) == "word");
    HeapReleaseFrame(client.heap);
    packet->frame = 0;
    // Both lists must be marked before the sweep, which would otherwise take them. The string
    // isn't marked and isn't used again.
    VALUEmark(packet, client.stack);
    VALUEmark(packet, copy);
    HeapSweepFrame(client.heap, 0);
    CHECK(client.text(client.stack) == "word,word,");
    CHECK(client.text(copy) == "word,word,");
}

TEST_CASE("memory may be collected at any moment while a list is made")
{
    // The handler is a lambda without captures, so it can reach the heap, the packet and the two
    // values only if they are static.
    static VALUEHEAP* heap;
    static ENVPACKET* packet;
    static VALUE text, stack;
    static int sweeps;
    heap = HeapRegister([](uint32_t message, ARG, ARG) -> ARG {
        // Message 0 is answered with a full round of marking and sweeping. What is not reachable
        // from the text or the list at that moment may go, even in the middle of a call.
        if (message == 0) {
            VALUEmark(packet, text);
            VALUEmark(packet, stack);
            HeapSweepFrame(heap, 0);
            sweeps++;
        }
        return 0;
    });
    ENVPACKET own;
    packet = &own;
    own.heap = heap;
    std::string items;
    // Numbers from 1000 to 9999 with commas between them make 44,999 characters, long enough to
    // have memory asked for many times.
    for (int i = 0; i < 9000; i++)
        items += (i ? "," : "") + std::to_string(1000 + i);
    CHECK(newString(packet, &text, items));
    for (int round = 0; round < 20; round++) {
        // Lets go of the list from the round before, so the handler no longer marks it.
        stack = noValue;
        REQUIRE(VALUEfromSTRING(packet, KindStack, &stack, text));
        VALUE copy, joined;
        REQUIRE(VALUEcopy(packet, &copy, globalFrame, stack));
        REQUIRE(VALUEtoSTRING(packet, &joined, copy));
        REQUIRE(textOf(packet, joined) == items);
    }
    // Proves that the handler ran at all; without a sweep the rounds would show nothing.
    CHECK(sweeps > 0);
    HeapDeregister(heap);
}

TEST_CASE("a list whose text is too long says so")
{
    StackClient client;
    // One such text fits, but two with a comma between them make 80,001 characters.
    const VALUE text = client.string(std::string(40'000, 'x'));
    STACKpushOne(&client.packet, client.stack, text);
    STACKpushOne(&client.packet, client.stack, text);
    CHECK(client.text(client.stack) == "error 8191");
}

TEST_CASE("arrays of numbers become lists and lists arrays")
{
    Client client;
    ENVPACKET* const packet = &client.packet;
    // The same bits are read with and without a sign: 0xFFFFFFFF is 4294967295 or -1, and the byte
    // 200 is 200 or 200 - 256 = -56.
    const uint32_t words[] = {1, 0xFFFFFFFF};
    const uint8_t bytes[] = {1, 200};
    const struct {
        const void* array;
        uint16_t size;
        int isSigned;
        std::string text;
    } cases[] = {
        {words, 4, 0, "1,4294967295"},
        {words, 4, 1, "1,-1"},
        {bytes, 1, 0, "1,200"},
        {bytes, 1, 1, "1,-56"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        VALUE stack;
        CHECK(VALUEstackFromIntegerArray(packet, &stack, c.array, 2, c.size, c.isSigned));
        CHECK(client.text(stack) == c.text);
        uint8_t back[8] = {};
        CHECK(VALUEstackToIntegerArray(packet, stack, back, c.size, c.isSigned, 2));
        CHECK(std::equal(back, back + 2 * c.size, static_cast<const uint8_t*>(c.array)));
    }
    VALUE stack;
    // Elements of two bytes are refused; the rows above use one and four.
    CHECK_FALSE(VALUEstackFromIntegerArray(packet, &stack, words, 2, 2, 0));
    CHECK(VALUEstackFromIntegerArray(packet, &stack, nullptr, 0, 4, 0));
    // No numbers at all give the empty value, not a list without elements.
    CHECK(stack == emptyValue);
    uint32_t array[2];
    VALUE number;
    CHECK(VALUEfromSTRING(packet, KindStack, &stack, client.string("7,x")));
    CHECK_FALSE(VALUEstackToIntegerArray(packet, stack, array, 4, 0, 2));
    // Elements are written as they are converted, so the 7 is already in the array when x fails.
    // After a failure the array may be partly filled.
    CHECK(array[0] == 7);
    CHECK(VALUEfromSTRING(packet, KindStack, &stack, emptyValue));
    VALUEnewDOUBLE(packet, &number, 3e9);
    CHECK(STACKpushOne(packet, stack, number));
    // 3e9 is more than a signed 32-bit number can hold.
    CHECK_FALSE(VALUEstackToIntegerArray(packet, stack, array, 4, 1, 2));
    CHECK(client.error() == "error 8140");
}

// What scripts do all day with a line of data.
TEST_CASE("a line is taken apart, its parts are converted and put together again")
{
    Client client;
    ENVPACKET* const packet = &client.packet;
    VALUE line;
    CHECK(VALUEfromSTRING(packet, KindStack, &line, client.string("1,\"a,b\",$ 12,0,50,100")));
    // The quoted "a,b" is one element, which makes six.
    CHECK(STACKgetSize(packet, line) == 6);
    VALUE number, text, price, part, stack, color, point;
    CHECK(STACKpop(packet, line, &number));
    // The same variable is source and result, here and for the price below.
    CHECK(VALUEfromSTRING(packet, KindInteger, &number, number));
    CHECK(STACKpop(packet, line, &text));
    CHECK(STACKpop(packet, line, &price));
    CHECK(VALUEfromSTRING(packet, KindInteger, &price, price));
    // Three pops have left "0,50,100", which is read as a colour. Slipping off the 100 then leaves
    // "0,50" for the point.
    CHECK(VALUEfromSTRING(packet, KindColor, &color, client.string(client.text(line))));
    CHECK(color == makeValue(KindColor, 0xFF));
    CHECK(STACKslip(packet, line, &part));
    CHECK(VALUEfromSTRING(packet, KindPoint, &point, client.string(client.text(line))));

    CHECK(VALUEnewSTACK(packet, &stack, 0));
    // The last value pushed ends on top, so the line is put together from its end. The text with
    // the comma gets its quotes back.
    for (const VALUE value : {point, color, price, text, number})
        CHECK(STACKpushOne(packet, stack, value));
    CHECK(client.text(stack) == "1,\"a,b\",12,0,50,100,0,50");
}
