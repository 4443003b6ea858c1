// One value of each kind that exists without a book, and some more where types
// tell values of one kind apart.
#pragma once

#include "base/store/keywords.h"
#include "base/value/array.h"
#include "base/value/dates.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/records.h"
#include "platform/memory.h"
#include "tests/base/value/client.h"

#include <cstring>
#include <utility>
#include <vector>

// The Client base is built first, then the members take the slot, and only then does the
// constructor body run, so packet, heap and memory are ready when the frame is laid over the slot.
// Each value is made in the same variable and copied into the list.
struct Samples : Client {
    Samples()
    {
        REQUIRE(VALUELoadIntlPkt(&packet));
        packet.stackTop = AddrOf(memory) + slotBytes;
        HeapCreateFrame(heap, AddrOf(memory), 0);
        packet.frame = 1;
        // The text at offset 16 and the double at 32 serve two samples each: LITSTR and LITDBL
        // name them by offset, CSTR and CDBL by pointer.
        std::strcpy(memory + 16, "12");
        storeNumber<double>(memory + 32, 2.5);
        // The two halves of the point 3,4, side by side at offsets 48 and 52.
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
        const DateRecord date{.year = 2001, .month = 2, .day = 3};
        add("DATE", VALUEnewDATE(&packet, &made, &date));
        const TimeRecord time{.hour = 4, .minute = 5, .second = 6};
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
    }
    ~Samples()
    {
        // The frame was created on addresses inside the slot, so it goes before the slot does. The
        // heap still exists here, because the base is destroyed last.
        HeapReleaseFrame(heap);
        SlotFree(slot);
    }

    void add(const char* name, int done)
    {
        // Stops before a value that was not made can enter the list.
        REQUIRE(done);
        all.emplace_back(name, made);
    }

    // Must stay declared before memory, which is computed from it: members are initialised in the
    // order of their declaration.
    const uint16_t slot = SlotAlloc(slotBytes);
    char* const memory = static_cast<char*>(SlotAddress(slot));
    VALUE made;
    std::vector<std::pair<std::string, VALUE>> all;
};
