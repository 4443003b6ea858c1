// What counts as a whole document.

#include "platform/xml.h"

#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>

using namespace std::string_literals;

TEST_CASE("a document is read whole in any encoding, or refused")
{
    // The rows with NUL bytes need the s suffix, because a plain literal would end at the first
    // NUL and lose the rest.
    const struct {
        const char* what;
        std::string bytes;
        bool isRead;
    } cases[] = {
        {"plain", "<a>b</a>\r\n", true},
        {"marked UTF-8", "\xEF\xBB\xBF<a>\xC3\xA9</a>\n", true},
        {"a code page", "<?xml version=\"1.0\" encoding=\"windows-1252\"?><a>\xE9\x80</a>\r\n", true},
        {"UTF-16", "\xFF\xFE<\0a\0/\0>\0\n\0"s, true},
        {"a name space that is no URL", "<a xmlns=\"mine\"/>", true},
        {"cut short", "<a>b</", false},
        {"more behind a NUL", "<a/>\0<b/>"s, false},
        {"an unknown prefix", "<x:a/>", false},
        {"a text beyond the limit", "<a>" + std::string(11'000'000, 'x') + "&amp;x</a>", false},
    };
    // VELLUMIA_HOME must be set and name a folder that can be written to. Each case overwrites the
    // same file there.
    const std::string path = std::getenv("VELLUMIA_HOME") + "/document.xml"s;
    for (const auto& c : cases) {
        CAPTURE(std::string(c.what));
        // The stream is a temporary, so the file is closed and complete before the next line reads
        // it.
        std::ofstream(path, std::ios::binary) << c.bytes;
        CHECK(bool(platform::XmlDocument("C:" + path)) == c.isRead);
    }
}
