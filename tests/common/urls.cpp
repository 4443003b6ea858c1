#include "common/urls.h"

#include <doctest/doctest.h>

TEST_CASE("only a secure address belongs to a server's secure ones")
{
    const struct {
        const char *url, *server;
    } cases[] = {
        {"http://anna:secret@Museum/ships.vlk", "museum"}, {"http://museum:80", "museum"},
        {"http://museum:443/ships.vlk", "museum:443"},     {"https://museum/ships.vlk", "https://museum"},
        {"https://museum:443?ship=1", "https://museum"},   {"https://museum:8080/ships.vlk", "https://museum:8080"},
        {"ftp://museum/ships.vlk", "ftp://museum"},        {"http://museum:080/ships.vlk", "museum"},
        {"http://museum\\@bank/ships.vlk", "museum"},      {"http://bank/museum\\@museum", "bank"},
    };
    for (const auto& c : cases)
        CHECK(serverIn(c.url) == c.server);
}

TEST_CASE("a URL without its login still names the server that is asked")
{
    CHECK(withoutLogin("http://anna:secret@museum/ships@sea.vlk") == "http://museum/ships@sea.vlk");
    CHECK(withoutLogin("http://museum\\@bank/ships.vlk") == "http://museum\\@bank/ships.vlk");
}
