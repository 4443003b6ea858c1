// Any bytes may be a server's listing, or a URL. No listed name leads out of its folder, and a name
// and a password come back from the URL that they were put into.

#include "platform/internet/inner/listing.h"

#include <cstdlib>

using namespace platform;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::string text(reinterpret_cast<const char*>(data), size);
    for (const FindData& entry : internet::entriesOfListing(text))
        if (entry.name == ".." || entry.name.find_first_of("/\\\r\n") != std::string::npos)
            std::abort();

    const std::string first = text.substr(0, size / 2), second = text.substr(size / 2);
    for (const uint32_t flags : {0u, ICU_DECODE, ICU_DECODE | ICU_NO_ENCODE, ICU_ESCAPE})
        if (const auto url = InternetCombineUrl(first, second, flags))
            if (const auto parts = InternetCrackUrl(*url, flags))
                InternetCreateUrl(*parts, flags);

    if (first.empty() || text.find_first_of(std::string_view("%\0", 2)) != text.npos)
        return 0;
    const auto back = InternetCrackUrl(*InternetCreateUrl({"ftp", "host", 0, first, second}, 0), ICU_DECODE);
    if (!back || back->host != "host" || back->userName != first || back->password != second)
        std::abort();
    return 0;
}
