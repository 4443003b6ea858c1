/*
 * Covers the way from a message number to its text, the copying of texts into a caller's buffer,
 * and the results that carry a text or an error to scripts. Numbers without a text give an empty
 * one. A result is a single 32-bit value: below 0x10000 it is the error code itself, and from
 * there on it stands for memory that has to be freed.
 */
#include <doctest/doctest.h>

#include "platform/memory.h"
#include "util/messages.h"
#include "util/resultblocks.h"

#include <cstring>

TEST_CASE("a message number leads to its table")
{
    // Gaps inside a table, such as 8001, give an empty text just as numbers outside do. The sign
    // counts: -8000 must not find the text of 8000.
    const struct {
        int number;
        const char* text;
    } cases[] = {
        {0, "False Alarm. Harmless internal error."},
        {255, "The operation failed."},
        {8000, "Internal error: Unknown PL error code"},
        {9015, "select all"},
        {5060, "&Undo\tCtrl+Z"},
        {1301, "Device: "},
        {2500, ""},
        {6001, ""},
        {16000, ""},
        {-1, ""},
        {-8000, ""},
        {8001, ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.number);
        CHECK(messageText(c.number) == c.text);
    }
}

TEST_CASE("a text is cut to the buffer, and a missing one leaves it alone")
{
    char buffer[6] = "?????";
    CHECK(GetStrMgrString(10, 200, buffer, 5) == 1);
    // A size of 5 leaves room for four characters and a NUL. The sixth byte was a NUL from the
    // start and is compared too, as it lies behind the stated size.
    CHECK(std::memcmp(buffer, "Vell\0", 6) == 0);
    CHECK(GetStrMgrString(10, 199, buffer, 5) == 0);
    // With size 0 there is no room even for a NUL, so the call fails and writes nothing. Size 1
    // succeeds with an empty text.
    CHECK(GetStrMgrString(10, 200, buffer, 0) == 0);
    CHECK(std::strcmp(buffer, "Vell") == 0);
    CHECK(GetStrMgrString(10, 200, buffer, 1) == 1);
    CHECK(std::strcmp(buffer, "") == 0);
}

TEST_CASE("texts stay right while others push them out of the cache")
{
    for (int round = 0; round < 3; round++) {
        for (int number = 8000; number < 8437; number++) {
            // Text 8000 is asked for again after every other number, while 8011 is left alone for
            // hundreds of requests before it is checked. So both a text in steady use and one long
            // unused are tried.
            messageText(number);
            CHECK(messageText(8000) == "Internal error: Unknown PL error code");
        }
        CHECK(messageText(8011) == "Cannot find page number %ld.");
    }
}

TEST_CASE("a result is an error alone or holds copies of its texts")
{
    CHECK(OSSTRING32_Create(nullptr, 42, nullptr) == 42);
    CHECK(OSSTRING32_GetString(42) == nullptr);
    CHECK(OSSTRING32_GetError(42) == 42);
    OSSTRING32_Free(42);
    // A negative code has 16 bits; widened it must not be followed.
    CHECK(OSSTRING32_GetString(uint32_t(-17)) == nullptr);
    CHECK(OSSTRING32_GetError(uint32_t(-17)) == 0xFFEF);

    std::string text = "some text";
    const OSSTRING32 value = OSSTRING32_Create(text.c_str(), 0, "another");
    // Changing the source afterwards shows that the result has its own copy.
    text[0] = '?';
    CHECK(value >= 0x10000);
    CHECK(std::string(OSSTRING32_GetString(value)) == "some text");
    CHECK(OSSTRING32_GetError(value) == 0);
    OSSTRING32_Free(value);

    // The block is filled by three letters, so the result has to end its copy without finding a
    // NUL.
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 3);
    std::memcpy(GlobalLock(block), "abc", 3);  // without a NUL
    GlobalUnlock(block);
    const OSSTRING32 ofBlock = OSSTRING32_CreateHandle(block, 7);
    CHECK(std::string(OSSTRING32_GetString(ofBlock)) == "abc");
    OSSTRING32_Free(ofBlock);
    GlobalFree(block);
    // Without a block only the code is left. The freed block can't be locked, and that error takes
    // the place of the 7.
    CHECK(OSSTRING32_CreateHandle(0, 7) == 7);
    CHECK(OSSTRING32_CreateHandle(block, 7) == blockNotLocked);
}
