/*
 * Rewrites both addresses of each pair with UrlInOneSpelling and checks that the results agree
 * exactly where the table says so. Pairs marked true differ in needless escapes, the case of
 * scheme or host, the usual port, dot segments, backslashes or a fragment.
 */
#include "platform/urls.h"

#include <doctest/doctest.h>

using namespace platform;

TEST_CASE("URLs have one spelling while no server can tell them apart")
{
    // In the second pair the UTF-8 bytes C3 9C and the single byte DC both mean U+00DC. Escapes
    // may be undone once only: %2520 means the text %20, and a second pass would turn it into a
    // space.
    const struct {
        const char *one, *other;
        bool isSame;
    } cases[] = {
        {"http://museum/My%20Form.vlk", "http://museum/My Form.vlk", true},
        {"http://museum/%c3%9cbung.vlk",
         "http://museum/\xDC"
         "bung.vlk",
         true},
        {"HTTP://Museum:80/Tom%20%26%20Ada%20%281%29.vlk", "http://museum/Tom & Ada (1).vlk", true},
        {"http://museum/C%2B%2B%20%28E%3Dmc2%29.vlk", "http://museum/C++ (E=mc2).vlk", true},
        {"http://museum/a%3Bb.vlk", "http://museum/a;b.vlk", false},
        {"http://museum/100%25%20%6f%6b.vlk", "http://museum/100% ok.vlk", true},
        {"http://museum/a/./b/%2E%2E/../c.vlk#top", "http://museum\\c.vlk", true},
        {"http://museum", "http://museum/", true},
        {"http://museum/a.vlk", "http://museum/A.vlk", false},
        {"http://museum/a%2Fb.vlk", "http://museum/a/b.vlk", false},
        {"http://museum/a%23b.vlk", "http://museum/a#b.vlk", false},
        {"http://museum/a%3Fb", "http://museum/a?b", false},
        {"http://museum/a%2520b.vlk", "http://museum/a%20b.vlk", false},
        {"http://museum/a?b=%41", "http://museum/a?b=A", false},
        {"http://museum/a.vlk", "https://museum/a.vlk", false},
        {"http://museum/a.vlk", "http://museum:8080/a.vlk", false},
        {"http://museum/a.vlk", "http://anna@museum/a.vlk", false},
        {"http://museum/a.vlk", "http://museum./a.vlk", false},
        {"http://museum/a.vlk", "http://bank\\@museum/a.vlk", false},
        {"http://bank@museum/a.vlk", "http://bank%40museum/a.vlk", false},
    };
    for (const auto& c : cases) {
        CAPTURE(c.one);
        // A pair marked false fails when its spellings agree, so rewriting too much is caught as
        // well.
        CHECK((UrlInOneSpelling(c.one) == UrlInOneSpelling(c.other)) == c.isSame);
    }
}
