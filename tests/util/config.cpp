/*
 * Checks which file and folder a setting is read from, where a written one lands, and what a
 * caller gets when there is no configuration. The process has one configuration at a time, so
 * TestConfig shuts down what is there, starts one on two fresh folders, and shuts it down at the
 * end. The tests put values into files by the number of the folder, then read them through the
 * library. Folders 3 and 4 are the same for all tests, so what one test leaves there can be met by
 * the next.
 */
#include "util/config.h"

#include "platform/file.h"
#include "platform/module.h"
#include "platform/settings.h"

#include <doctest/doctest.h>

#include <string>

namespace {

// A configuration whose first two folders are fresh ones below the temporary
// folder; the others belong to the home that the tests have.
struct TestConfig {
    TestConfig()
    {
        // Needed first, because InitConfig changes nothing while a configuration stands.
        ShutdownConfig();
        const std::string base = GetTempPath() + "config" + std::to_string(++made);
        // Only the first two are made here; folders[2] stays empty, and no test writes to it.
        for (int i = 0; i < 2; i++) {
            folders[i] = base + (i ? "b" : "a");
            CreateDirectory(folders[i]);
        }
        folders[3] = SHGetFolderPath(CSIDL_LOCAL_APPDATA) + "\\Vellumia";
        folders[4] = SHGetFolderPath(CSIDL_APPDATA) + "\\Vellumia";
        // Folder 3 is not made here: one test has to see the library make it, and a test that
        // writes there by hand makes it first.
        CreateDirectory(folders[4]);
        STATUS status = 0;
        InitConfig(&status, 0, folders[0].c_str(), 0, folders[1].c_str(), "OWN.INI");
        REQUIRE(status == 0);
    }
    ~TestConfig() { ShutdownConfig(); }

    // Goes past the library straight to the file, so that reading is tested apart from writing.
    void write(int folder, const char* file, const char* section, const char* key, const char* value) const
    {
        REQUIRE(WritePrivateProfileString(section, key, value, (folders[folder] + '\\' + file).c_str()));
    }

    std::string folders[5];
    static inline int made = 0;
};

// Takes the returned length and not the first zero as the end, because a list of keys has zeros
// between its names.
std::string setting(const char* section, const char* key, const char* fallback = "none")
{
    char buffer[300];
    const uint32_t length = GetVlkIniProfileString(section, key, fallback, buffer, sizeof buffer);
    return std::string(buffer, length);
}

}

TEST_CASE("the last file that holds a key decides, and files count before folders")
{
    const TestConfig config;
    CreateDirectory(config.folders[3]);
    config.write(4, "Vellumia.ini", "Order", "a", "product");
    config.write(0, "VL90.INI", "Order", "A", "version");
    config.write(0, "VL90.INI", "order", "b", "1");
    config.write(4, "VL90.INI", "order", "b", "2");
    config.write(1, "VL90.INI", "order", "c", "30");
    config.write(0, "OWN.INI", "order", "c", "40");
    config.write(3, "VL90A.INI", "order", "c", "35");
    // The key is in the product's file in folder 4 and in VL90.INI in folder 0. The file outranks
    // the folder, so the lower folder wins; the case of the letters doesn't matter.
    CHECK(setting("Order", "a") == "version");
    // Here the file is the same, so folder 4 beats folder 0.
    CHECK(setting("Order", "b") == "2");
    // OWN.INI wins from folder 0, against 30 in folder 1 and 35 in folder 3.
    CHECK(GetVlkIniProfileInt("Order", "c", 7) == 40);
    CHECK(setting("Order", "d") == "none");
    CHECK(GetVlkIniProfileInt("Order", "d", 7) == 7);

    STATUS status;
    char buffer[20];
    // Limited to one file and one folder, the search finds the 1 that folder 4 hides above.
    GetConfigString(&status, "Order", "b", "", buffer, sizeof buffer, CONFIG_VERSION_FILE, CONFIG_PROGRAM_FOLDER,
                    nullptr, nullptr);
    CHECK(std::string(buffer) == "1");

    // Every key once, in the order in which they are met, cut to the buffer.
    config.write(1, "VL90A.INI", "order", "longer", "1");
    // 13 characters for four names with their zeros, and one more zero that closes the list.
    CHECK(setting("Order", nullptr) == std::string("a\0b\0c\0longer\0", 14));
    char small[10];
    // Ten bytes leave room for "lo" of "longer", since the list must still end in two zeros. All
    // ten are counted.
    CHECK(GetVlkIniProfileString("Order", nullptr, "", small, sizeof small) == 10);
    CHECK(std::string(small, 10) == std::string("a\0b\0c\0lo\0", 10));
}

TEST_CASE("a written setting makes its folder and is read by the next process")
{
    const TestConfig config;
    const std::string file = config.folders[3] + "\\VL90.INI";
    // A folder can be removed only when it is empty, so the files that tests leave in it go first.
    DeleteFile(file);
    DeleteFile(config.folders[3] + "\\VL90A.INI");
    RemoveDirectory(config.folders[3]);
    REQUIRE(GetFileAttributes(config.folders[3]) == INVALID_FILE_ATTRIBUTES);
    CHECK(WriteVlkIniProfileString("Written", "key", "value"));
    CHECK(GetPrivateProfileString("Written", "key", "", file.c_str()) == "value");
    CHECK(setting("Written", "key") == "value");
    CHECK(WriteBrisIniProfileString("Written", "key", "product"));
    // The product's file ranks below the version's, so its value stays hidden until the key is
    // deleted there with a null value.
    CHECK(setting("Written", "key") == "value");
    CHECK(WriteVlkIniProfileString("Written", "key", nullptr));
    CHECK(setting("Written", "key") == "product");
}

TEST_CASE("a caller's own file lies in the system's folder or in ours")
{
    const TestConfig config;
    STATUS status;
    CHECK(SetConfigString(&status, "s", "k", "plain", CONFIG_PLAIN_FILE, CONFIG_LOCAL_FOLDER, nullptr, "mine.ini"));
    CHECK(SetConfigString(&status, "s", "k", "own", CONFIG_OWN_FILE, CONFIG_LOCAL_FOLDER, "sub", "mine.ini"));
    const std::string local = SHGetFolderPath(CSIDL_LOCAL_APPDATA);
    CHECK(GetPrivateProfileString("s", "k", "", (local + "\\mine.ini").c_str()) == "plain");
    CHECK(GetPrivateProfileString("s", "k", "", (local + "\\Vellumia\\sub\\mine.ini").c_str()) == "own");
    // There is no folder 5, and the call fails without a file being written.
    CHECK(!SetConfigString(&status, "s", "k", "v", CONFIG_OWN_FILE, 5, nullptr, "mine.ini"));
    CHECK(status == 255);
    // 250 letters and the file's name come to 259 characters even before the folder, too long for
    // a path.
    CHECK(!SetConfigString(&status, "s", "k", "v", CONFIG_OWN_FILE, 3, std::string(250, 'x').c_str(), "mine.ini"));
    CHECK(status == 18);
}

TEST_CASE("the first configuration stays until it is shut down")
{
    const TestConfig config;
    config.write(0, "OWN.INI", "First", "key", "1");
    STATUS status = 0;
    // Reports success but changes nothing: the key is still read from OWN.INI in the first folder.
    InitConfig(&status, 0, config.folders[1].c_str(), 0, nullptr, "OTHER.INI");
    CHECK(status == 0);
    CHECK(setting("First", "key") == "1");

    ShutdownConfig();
    // Filled beforehand to show that the fallback is copied even when the call fails, though the
    // returned length is 0.
    char buffer[10] = "garbage";
    CHECK(GetConfigString(&status, "First", "key", "none", buffer, sizeof buffer, CONFIG_ALL, CONFIG_ALL, nullptr,
                          nullptr)
          == 0);
    CHECK(status == 14);
    CHECK(std::string(buffer) == "none");
    CHECK(GetVlkIniProfileInt("First", "key", 9) == 9);

    // A new start after the shutdown takes effect. The fresh folders are not passed this time, so
    // the key written above is no longer found.
    InitConfig(&status, GetModuleHandle("VLUTIL.DLL"), nullptr, 0, nullptr, "OWN.INI");
    CHECK(setting("First", "key") == "none");
}
