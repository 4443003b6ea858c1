#include "base/value/value.h"

#include "base/value/extended.h"
#include "base/value/heap.h"
#include "generated/scripterror.h"
#include "platform/settings.h"

#include <doctest/doctest.h>

#include <cstring>
#include <string>
#include <vector>

namespace {

struct Client {
    Client()
    {
        packet.heap = heap;
        VALUEinit(&packet);
    }
    ~Client() { HeapDeregister(heap); }

    VALUE string(std::string_view text)
    {
        VALUE value;
        CHECK(newString(&packet, &value, text));
        return value;
    }
    std::string message() { return std::string(textOf(&packet, packet.text)); }

    VALUEHEAP* heap = HeapRegister(nullptr);
    ENVPACKET packet;
};

}

TEST_CASE("a script error says what it is about")
{
    Client client;
    const std::string longText(300, 'x');
    const struct {
        uint16_t severity;
        ErrorArgument argument;
        std::string text;
    } cases[] = {
        {SeverityText, "12a", "Not a number: 12a."},
        {SeverityText, static_cast<const char*>(nullptr), "Not a number: <null value>."},
        {SeverityText, longText.c_str(), "Not a number: " + longText.substr(0, 100) + "."},
        {SeverityValue, client.string("12b"), "Not a number: 12b."},
        {SeverityValue, VALUE{0}, "Not a number: \"\"."},
        {SeverityNumber, 42, "Not a number: 42."},
        {SeverityNumber, {}, "Not a number: ."},
        {SeverityAbort, "12a", ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CDBsetPLErr(&client.packet, c.severity, ScriptError::NotANumber, c.argument);
        CHECK(client.packet.severity == c.severity);
        CHECK(client.packet.code == 8144);
        CHECK(client.message() == c.text);
    }
    CDBsetPLErr(&client.packet, SeverityText, Status::Failed, "gone");
    CHECK(client.packet.severity == SeverityAbort);
    CDBresetPLErr(&client.packet);
    CHECK(client.packet.code == 0);
    CHECK(client.packet.text == emptyValue);

    client.packet.quiet = 1;
    CDBsetPLErr(&client.packet, SeverityNumber, ScriptError::NotANumber);
    client.packet.quiet = 0;
    {
        const ErrorsOff off;
        CDBsetPLErr(&client.packet, SeverityNumber, ScriptError::NotANumber);
    }
    CHECK(client.packet.code == 0);

    // The message is there after the handler that failed is gone.
    HeapCreateFrame(client.heap, 0, 0);
    client.packet.frame = 1;
    CDBsetPLErr(&client.packet, SeverityText, ScriptError::NotANumber, "3b");
    CHECK(client.packet.frame == 1);
    HeapReleaseFrame(client.heap);
    CHECK(client.message() == "Not a number: 3b.");
}

TEST_CASE("texts have up to 65458 characters")
{
    Client client;
    const std::string text(65459, 'x');
    VALUE value;
    CHECK(VALUEnewSTRING(&client.packet, &value, text.data(), 65458));
    CHECK(textOf(&client.packet, value) == std::string_view(text).substr(1));
    CHECK_FALSE(VALUEnewSTRING(&client.packet, &value, text.data(), 65459));
    CHECK(value == noValue);
    CHECK(client.packet.code == 8191);
    CHECK_FALSE(VALUEnewSTRING(&client.packet, &value, text.data(), 0x10000000));
    CHECK(VALUEstringPOINTER(&client.packet, emptyValue) == nullptr);
    CHECK(VALUEstringLENGTH(&client.packet, emptyValue) == 0);
}

TEST_CASE("a copy is shared within its frame and a new value in another")
{
    Client client;
    HeapCreateFrame(client.heap, 0, 0);
    client.packet.frame = 1;
    const VALUE text = client.string("text");
    VALUE copy;
    CHECK(VALUEcopy(&client.packet, &copy, 1, text));
    CHECK(copy == text);
    CHECK(VALUEcopy(&client.packet, &copy, currentFrame, text));
    CHECK(copy != text);
    CHECK(VALUEcopy(&client.packet, &copy, globalFrame, text));
    HeapReleaseFrame(client.heap);
    client.packet.frame = 0;
    CHECK(textOf(&client.packet, copy) == "text");
    CHECK(VALUEvalidate(&client.packet, copy));
    CHECK_FALSE(VALUEvalidate(&client.packet, text));
}

TEST_CASE("constants are read where they lie: in the handler's code and on the machine's stack")
{
    Client client;
    const uint16_t slot = SlotAlloc(1000);
    auto* const memory = static_cast<char*>(SlotAddress(slot));
    std::strcpy(memory + 100 + 40, "literal");
    std::strcpy(memory + 500, "on the stack");
    HeapCreateFrame(client.heap, AddrOf(memory + 100), 0);
    client.packet.frame = 1;
    client.packet.stackTop = AddrOf(memory + 900);

    VALUE value;
    ValuenewLITSTR(&client.packet, &value, 40);
    CHECK(value.word == 0x10010028);
    CHECK(textOf(&client.packet, value) == "literal");
    ValuenewCSTR(&client.packet, &value, memory + 500);
    CHECK(value.word == 0x18000000 + 400);
    VALUE copy;
    CHECK(VALUEcopy(&client.packet, &copy, currentFrame, value));
    std::strcpy(memory + 500, "gone");
    CHECK(textOf(&client.packet, copy) == "on the stack");
    SlotFree(slot);
}

TEST_CASE("a stored text comes back, and never when its bytes are cut short")
{
    Client client;
    const VALUE text = client.string("a text");
    std::vector<std::byte> stream(VALUEstreamSize(&client.packet, text));
    CHECK(stream.size() == 2 + 2 + 6 + 1);
    CHECK(VALUEstoreToStream(&client.packet, text, stream));
    CHECK(textOf(&client.packet, VALUEloadFromStream(&client.packet, stream)) == "a text");
    for (size_t size = 0; size < stream.size(); size++) {
        const std::vector<std::byte> cut(stream.begin(), stream.begin() + ptrdiff_t(size));
        CHECK(VALUEloadFromStream(&client.packet, cut) == noValue);
    }
}

TEST_CASE("an object behind a value ends with it, whichever way that is")
{
    static int alive = 0;
    struct Counted : ExtendedObject {
        Counted() { alive++; }
        ~Counted() override { alive--; }
    };
    Client client;
    HeapCreateFrame(client.heap, 0, 0);
    client.packet.frame = 1;
    const auto make = [&](uint16_t frame) { return ValExtObjAlloc(std::make_unique<Counted>(), client.heap, frame); };
    const VALUE freed = make(1), swept = make(1), kept = make(1);
    make(0);
    CHECK(alive == 4);
    VALUEfree(&client.packet, freed);
    CHECK(alive == 3);
    CHECK(extendedObject(client.heap, freed) == nullptr);
    VALUEmark(&client.packet, kept);
    HeapSweepFrame(client.heap, 1);
    CHECK(alive == 2);
    CHECK(extendedObject(client.heap, swept) == nullptr);
    CHECK(extendedObject(client.heap, kept) != nullptr);
    HeapReleaseFrame(client.heap);
    CHECK(alive == 1);
}

TEST_CASE("pictures of dates and times follow the settings of the country")
{
    const struct {
        const char *shortDate, *clock24, *am, *date, *time;
    } cases[] = {
        {"M/d/yyyy", "0", "AM", "m/d/y", "h:min:sec AMPM"},
        {"dddd, d. MMMM yyyy", "1", "", "dd, d. M y", "h24:min:sec"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.shortDate);
        WriteProfileString("intl", "sShortDate", c.shortDate);
        WriteProfileString("intl", "iTime", c.clock24);
        WriteProfileString("intl", "s1159", c.am);
        WriteProfileString("intl", "sTime", ":");
        WriteProfileString("intl", "iTLZero", "0");
        Client client;
        CHECK(VALUELoadIntlPkt(&client.packet));
        CHECK(textOf(&client.packet, client.packet.dateFormat) == c.date);
        CHECK(textOf(&client.packet, client.packet.timeFormat) == c.time);
    }
    for (const char* key : {"sShortDate", "iTime", "s1159", "sTime", "iTLZero"})
        WriteProfileString("intl", key, nullptr);
}
