// Aliases, properties, URLs and results: all that needs no server.

#include "tests/inet/client.h"

#include "platform/process.h"

#include <cstring>
#include <thread>

TEST_CASE("each thread has its own objects, whose aliases count with the lowest letter first")
{
    const auto work = [](void*) -> uint32_t {
        CHECK(said(INetGetSessionList()) == "");
        CHECK(said(INetNewObject("", "", "session")) == "session_A");
        CHECK(said(INetNewObject(nullptr, "SESSION_a", "urlConnection")) == "urlConnection_B");
        CHECK(said(INetNewObject("", "urlConnection_B", "URLFILE")) == "URLFILE_C");
        for (int made = 3; made < 26; made++)
            said(INetNewObject("", "", "ftpConnection"));
        CHECK(said(INetNewObject("", "", "session")) == "session_AB");
        CHECK(said(INetDestroyObject("session_A")) == "ok");
        CHECK(get("urlFile_C", "alias") == "-10");
        CHECK(message() == "There is no existing object with the alias 'urlFile_C'.");
        CHECK(said(INetGetLastErrorCode()) == "-10");
        CHECK(said(INetSetListDelimiter(";", "OUTPUT")) == "ok");
        CHECK(said(INetGetSessionList()) == "[Default Session];session_AB");
        return 0;
    };
    Client other;
    const HANDLE thread = CreateThread(0, work, nullptr);
    WaitForSingleObject(thread, INFINITE);
    CloseHandle(thread);
    std::thread([] { CHECK(said(INetGetSessionList()) == "-100"); }).join();
}

TEST_CASE_FIXTURE(Client, "calls that are refused tell why")
{
    said(INetNewObject("u", "s", "urlConnection"));
    said(INetNewObject("f", "u", "urlFile"));
    said(INetNewObject("ftp", "s", "ftpConnection"));
    const auto refused = [](OSSTRING32 result) {
        const std::string code = said(result);
        return code + " " + message();
    };
    CHECK(refused(INetNewObject("S", "", "session")) == "-9 The supplied name is already in use by another object.");
    CHECK(refused(INetNewObject("x", "s", "urlFile")) == "-11 Unknown or inappropriate object type: 'urlFile'.");
    CHECK(refused(INetNewObject("x", "u", "urlFile")) == "-16 An error of unknown origin occurred.");
    CHECK(said(INetNewObject("x", "f", "urlFile")) == "-12");
    CHECK(refused(INetGetCurrentFile("f", "a", "t"))
          == "-15 This API  may not be used with objects of type: 'urlFile'.");
    CHECK(refused(INetGetCurrentFile("u", "a", "yes")) == "-101 There was a bad value in parameter 4: 'yes'.");
    CHECK(said(INetRead("f", buffer, bufferBytes + 1)) == "-101");
    CHECK(refused(INetClose("u")) == "-102 The object 'u'  is not open.");
    CHECK(said(INetSetProperty("u", "secure", "true")) == "-7");
    CHECK(refused(INetSetProperty("ftp", "port", "-1")) == "-13 '-1' is not a valid value for the 'port' property.");
    CHECK(refused(INetGetProperty("ftp", "x"))
          == "-5 Objects of type 'ftpConnection' do not have a property named 'x'.");
    CHECK(refused(INetDeleteFile("ftp", "a"))
          == "-14 The value for the serverName property of object ftp has not been set.");
    CHECK(read(1) == "-27");
    CHECK(get("f", "errorCode") == "28");
    CHECK(get("f", "errorContext") == "u");
}

TEST_CASE_FIXTURE(Client, "properties take what they should, and keep their value otherwise")
{
    said(INetNewObject("u", "", "urlConnection"));
    const struct {
        const char *alias, *name, *value, *result, *after;
    } cases[] = {
        {"s", "accessType", "Direct", "ok", "direct"},
        {"s", "accessType", "other", "-13", "direct"},
        {"s", "connectTimeout", "0x10", "ok", "16"},
        {"s", "connectTimeout", "12ab", "-13", "16"},
        {"s", "connectTimeout", "99999999999 ms", "ok", "2147483647"},
        {"s", "OBJECTTYPE", "x", "-6", "session"},
        {"s", "enabledNotifications", "sent, connecting", "ok", "connecting, sent"},
        {"s", "enabledNotifications", "sent,never", "-13", "connecting, sent"},
        {"u", "notifyWindow", "window", "-2", "0"},
        {"u", "secure", "T", "ok", "true"},
        {"u", "secure", "01", "-13", "true"},
        {"u", "urlPort", "010", "ok", "8"},
        {"u", "urlPort", "70000", "-13", "8"},
        {"u", "URL", "HTTP://host:80/", "ok", "http://host"},
        {"u", "URL", "", "-4", "http://host"},
        {"u", "URL", "http://host:99999/", "-4", "http://host"},
        {"u", "URL", "ftp://a:b@c@[::1]:22/d/../e%20f\\g?h", "ok", "ftp://a:b@c@[::1]:22/e f/g?h"},
        {"u", "URL", "http://h/a%2F%C3%9C/100%\xC3\x9C", "ok", "http://h/a%2F\xDC/100%\xC3\x9C"},
        {"u", "urlPassword", "B@C", "ok", "B@C"},
    };
    for (const auto& c : cases) {
        INFO(std::string(c.name), " ", std::string(c.value));
        CHECK(set(c.alias, c.name, c.value) == c.result);
        CHECK(get(c.alias, c.name) == c.after);
    }
    CHECK(get("s", "properties")
          == "alias, disabledNotifications, enabledNotifications, errorCode, errorContext, errorText, notifyObject, "
             "notifyWindow, status, systemError, accessType, connectionList, connectRetryInterval, connectTimeout, "
             "objectType, properties, proxyBypassList, proxyServerList, receiveTimeout, sendTimeout");
    said(INetSetListDelimiter("", "input"));
    CHECK(set("s", "enabledNotifications", " sent ") == "ok");
    said(INetSetListDelimiter(",", "input"));
    said(INetDestroyObject(""));
}

TEST_CASE_FIXTURE(Client, "URLs are combined, and built again from their parts")
{
    connect("http://h/a/b/c?q#f");
    const std::pair<const char*, const char*> cases[] = {
        {"", "http://h/a/b/c?q#f"},   {"../x", "http://h/a/x"},     {"../../../x y", "http://h/x%20y"},
        {"/x/.", "http://h/x/"},      {"//other", "http://other/"}, {"?r", "http://h/a/b/c?r"},
        {"#g", "http://h/a/b/c?q#g"}, {"ftp://o/p", "ftp://o/p"},
    };
    for (const auto& [relative, combined] : cases)
        CHECK(said(INetGetRelativeUrl("u", relative)) == combined);
    set("u", "urlPath", "new one");
    set("u", "encodeUnsafeChars", "true");
    CHECK(get("u", "URL") == "http://h/a/b/c?q#f");
    said(INetSetUrlFromParts("u"));
    CHECK(get("u", "URL") == "http://h/new%20one?q#f");
    // A port that nobody has chosen goes with its scheme.
    for (const auto& [url, secured] :
         {std::pair("http://h/a", "https://h/a"), {"http://h:8080/a", "https://h:8080/a"}}) {
        set("u", "URL", url);
        set("u", "urlScheme", "https");
        said(INetSetUrlFromParts("u"));
        CHECK(get("u", "URL") == secured);
    }
}

TEST_CASE_FIXTURE(Client, "the entry for 16-bit callers")
{
    connect("http://h");
    said(INetNewObject("f", "u", "urlFile"));
    const Addr32 texts = buffer + 100;
    std::memcpy(PtrOf(texts), "f\0end", 6);
    const auto call = [&](std::vector<uint32_t> words) {
        std::memcpy(PtrOf(buffer), words.data(), words.size() * sizeof(uint32_t));
        return CallINetAPI16(buffer);
    };
    CHECK(said(call({15, 3, texts, 0, 2, 0, 100, 0, texts + 2, 0, 4})) == "-24");
    CHECK(call({13, 0}) == 0);
    CHECK(said(call({22, 0})) == "-24");
    CHECK(said(call({1, 1, 12, 0, 2})) == "-101");
    CHECK(said(call({1, 1, texts, 0, 1})) == "-101");
}
