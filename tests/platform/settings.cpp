/*
 * Checks profiles in .ini files, the formats of the user's country, language names, the registry
 * and the environment. Several cases write through the platform's calls and read the file back
 * with contents(), so that the bytes on disk count and not just the answers. startWriter and
 * endsWell bring in a second process where sharing matters, and Variable changes the environment
 * for the length of a scope. The cases work in common folders and one registry, and keep apart by
 * names such as proof.ini, cut.ini and Software\Shared.
 */
#include "platform/settings.h"
#include "platform/file.h"
#include "platform/inner/path.h"
#include "tests/account.h"
#include "tests/installation.h"
#include "tests/platform/locales.h"

#include <doctest/doctest.h>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

// POSIX leaves the declaration of environ to the program.
extern char** environ;

using namespace platform;

namespace {

std::string contents(const std::string& path)
{
    // A file that can't be opened gives an empty text, so a missing file fails the comparison
    // instead of throwing.
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Names of a list, told apart by "|".
std::string listed(std::string names)
{
    for (char& c : names)
        c = c ? c : '|';
    return names;
}

// Another process that writes settings; answers its number.
pid_t startWriter(const char* name, const char* count, const std::string& folder = FolderPath(Folder::Program))
{
    // The child gets the environment as it is now, with the changes a Variable has made. Its
    // number must go to endsWell, or the ended child stays behind as a zombie.
    const std::string program = folder + "/write-settings";
    const char* const arguments[] = {program.c_str(), name, count, nullptr};
    pid_t process = 0;
    REQUIRE(posix_spawn(&process, program.c_str(), nullptr, nullptr, const_cast<char**>(arguments), environ) == 0);
    return process;
}

bool endsWell(pid_t process)
{
    // Blocks until the child has ended. A status of 0 means that it exited by itself with code 0,
    // since a signal or another code sets other bits.
    int status = -1;
    return waitpid(process, &status, 0) == process && status == 0;
}

// Gives a variable of the environment another value for a while.
class Variable {
public:
    // The name is kept as a pointer, so its text must outlive the object. The old value is copied,
    // since setenv may overwrite what getenv pointed to.
    Variable(const char* name, const char* value) : name_(name)
    {
        const char* const before = std::getenv(name);
        had_ = before;
        before_ = before ? before : "";
        setenv(name, value, 1);
    }
    // A variable that wasn't there is removed again and not left empty. Objects in one scope undo
    // their changes in reverse order, so nested changes of one name come out right.
    ~Variable() { had_ ? setenv(name_, before_.c_str(), 1) : unsetenv(name_); }

private:
    const char* name_;
    std::string before_;
    bool had_;
};

}

TEST_CASE("a profile is read leniently, and a change touches only its line")
{
    const std::string native = FolderPath(Folder::Windows) + "/proof.ini";
    // Holds what reading must cope with: a key before the first section, blanks around names and
    // values, quotes, a setting that is commented out, and a second [READER] that differs in
    // letter case only.
    const std::string before = "lost=1\r\n"
                               "; settings of the reader\r\n"
                               "[Reader]\r\n"
                               "Book = C:\\Books\\a.vlk  \r\n"
                               "title=\"  two words \"\r\n"
                               "Count=12 pages\r\n"
                               "empty=\r\n"
                               ";Count=13\r\n"
                               "\r\n"
                               "[ Other ]\r\n"
                               "Count=-7\r\n"
                               "Word=x\r\n"
                               "[READER]\r\n"
                               "Count=99\r\n"
                               "late='b'\r\n";
    std::ofstream(native, std::ios::binary) << before;

    // Both Reader sections count as one and the first hit wins: Count is "12 pages" and not 99,
    // while late is found in the second. Quotes protect the blanks inside them and are taken off
    // themselves.
    const struct {
        const char *section, *key, *expected;
    } reads[] = {
        // clang-format off
        {"Reader", "Book", "C:\\Books\\a.vlk"}, {"reader", "BOOK", "C:\\Books\\a.vlk"}, {"Reader", "Title", "  two words "},
        {"Reader", "count", "12 pages"},        {"Reader", "empty", ""},                {"Reader", "late", "b"},
        {"Other", "Count", "-7"},               {"Reader", "missing", "none"},          {"", "lost", "none"},
        {"Reader", "Word", "none"},             {"missing", "Book", "none"},
        // clang-format on
    };
    for (const auto& r : reads) {
        CAPTURE(std::string(r.key));
        CHECK(GetPrivateProfileString(r.section, r.key, "none", "proof.ini") == r.expected);
    }
    // Digits count up to the first foreign character, so "12 pages" is 12. A value without digits
    // gives 0, and the default 5 stands in for a missing key.
    CHECK(GetPrivateProfileInt("Reader", "Count", 5, "proof.ini") == 12);
    CHECK(GetPrivateProfileInt("Other", "Count", 5, "proof.ini") == -7);
    CHECK(GetPrivateProfileInt("Other", "Word", 5, "proof.ini") == 0);
    CHECK(GetPrivateProfileInt("Other", "none", 5, "proof.ini") == 5);
    // Without a section the sections are listed, and without a key the keys of one. A name that
    // comes twice is listed once, in its first spelling.
    CHECK(listed(GetPrivateProfileString(nullptr, nullptr, "", "proof.ini")) == "Reader|Other|");
    CHECK(listed(GetPrivateProfileString("Reader", nullptr, "", "proof.ini")) == "Book|title|Count|empty|late|");

    // Removing gone, which isn't there, succeeds too. " Other" and "Count " must be trimmed to
    // find the line that exists, or the file would get a second one.
    const struct {
        const char *section, *key, *value;
    } writes[] = {
        // clang-format off
        {"reader", "count", "14"}, {"Reader", "new", "1"},       {"Reader", "late", nullptr}, {"Other", "Word", "y"},
        {" Other", "Count ", "-7"}, {"Third", "first", "a=b"}, {"Reader", "empty", "full"}, {"Reader", "gone", nullptr},
        // clang-format on
    };
    for (const auto& w : writes)
        CHECK(WritePrivateProfileString(w.section, w.key, w.value, "proof.ini"));
    // Count keeps the file's spelling though the call said count. The new key goes behind the last
    // line of the first Reader section that isn't blank, and an unknown section goes to the end of
    // the file.
    CHECK(contents(native)
          == "lost=1\r\n"
             "; settings of the reader\r\n"
             "[Reader]\r\n"
             "Book = C:\\Books\\a.vlk  \r\n"
             "title=\"  two words \"\r\n"
             "Count=14\r\n"
             "empty=full\r\n"
             ";Count=13\r\n"
             "new=1\r\n"
             "\r\n"
             "[ Other ]\r\n"
             "Count=-7\r\n"
             "Word=y\r\n"
             "[READER]\r\n"
             "Count=99\r\n"
             "[Third]\r\n"
             "first=a=b\r\n");
    // Without a key the whole section goes, here both Reader blocks with the comment and the blank
    // line inside them. The comment above [Reader] lies outside and stays.
    CHECK(WritePrivateProfileString("Reader", nullptr, nullptr, "proof.ini"));
    CHECK(contents(native)
          == "lost=1\r\n; settings of the reader\r\n[ Other ]\r\nCount=-7\r\nWord=y\r\n[Third]\r\nfirst=a=b\r\n");

    // The line break would turn d=e into a setting of its own.
    CHECK_FALSE(WritePrivateProfileString("a", "b", "c\r\nd=e", "proof.ini"));
    // Written as they are, these would read back as key b with the value c=c, as a section and as
    // a comment.
    for (const char* const key : {"b=c", "[b]", ";b"})
        CHECK_FALSE(WritePrivateProfileString("a", key, "c", "proof.ini"));
    CHECK_FALSE(WritePrivateProfileString("a", "b", "c", "C:\\no such folder\\proof.ini"));
}

TEST_CASE("a profile that was read before shows what others change, make and delete")
{
    namespace fs = std::filesystem;
    const fs::path folder = FolderPath(Folder::Windows) + "/kept", sub = folder / "sub";
    // Asks for kept.ini while the file will be called Kept.ini, so finding it must not depend on
    // letter case.
    const std::string path = DrivePath(sub.string()) + "\\kept.ini";
    const auto value = [&] { return GetPrivateProfileString("s", "k", "none", path.c_str()); };
    // Only what has been left alone for a while is kept in memory.
    const auto leaveAlone = [&] {
        // A new entry gives its folder a new time, so the file and both folders are set back by an
        // hour after a change.
        for (const fs::path& place : {sub / "Kept.ini", sub, folder})
            if (fs::exists(place))
                fs::last_write_time(place, fs::file_time_type::clock::now() - std::chrono::hours(1));
    };
    fs::create_directories(folder);
    leaveAlone();
    // That nothing is there may be remembered too, and has to give way when first the folder and
    // then the file appear.
    CHECK(value() == "none");
    fs::create_directory(sub);
    leaveAlone();
    CHECK(value() == "none");
    std::ofstream(sub / "Kept.ini") << "[s]\nk=1\n";
    leaveAlone();
    CHECK(value() == "1");
    // The new text is as long as the old one, 8 bytes, so the size gives no hint of the change.
    std::ofstream(sub / "Kept.ini") << "[s]\nk=2\n";
    CHECK(value() == "2");
    leaveAlone();
    CHECK(value() == "2");
    fs::remove_all(sub);
    CHECK(value() == "none");
}

TEST_CASE("texts and lists that don't fit are cut with their ends")
{
    WritePrivateProfileString("s", "one", "value", "cut.ini");
    WritePrivateProfileString("s", "two", "value", "cut.ini");
    char buffer[12];
    const auto read = [&](const char* key, uint32_t size) {
        // The # signs show which bytes the call left alone.
        std::memset(buffer, '#', sizeof buffer);
        const uint32_t length = GetPrivateProfileString("s", key, "", buffer, size, "cut.ini");
        return std::to_string(length) + listed(std::string(buffer, sizeof buffer));
    };
    CHECK(read("one", 12) == "5value|######");
    CHECK(read("one", 4) == "3val|########");
    // A list ends with a second zero that isn't counted: one and two with a zero each make 8, and
    // 9 bytes hold it all.
    CHECK(read(nullptr, 12) == "8one|two||###");
    CHECK(read(nullptr, 9) == "8one|two||###");
    // The two closing zeros stay and the last name is cut to fit: 3 + 1 + 2 = 6 is the answer, and
    // 8 bytes are full.
    CHECK(read(nullptr, 8) == "6one|tw||####");
}

TEST_CASE("the user's profile knows the formats of his country until he sets his own")
{
    {
        Variable locale("LC_ALL", "en_US.UTF-8");
        CHECK(GetProfileString("INTL", "sShortDate", "") == "M/d/yy");
        CHECK(GetProfileInt("intl", "iMeasure", 7) == 1);
    }
    // Without the test's own locales the countries are left out, and the rest still runs.
    if (!testLocales().empty()) {
        Variable path("LOCPATH", testLocales().c_str());
        // The fields stand in the order of the keys below. iDate follows the short date: 0 with
        // the month first, 1 with the day, 2 with the year. sList is a semicolon where the comma
        // is the decimal sign.
        const struct {
            const char *locale, *formats;
        } countries[] = {
            {"de_DE.UTF-8", "dd.MM.yyyy . 1 , . ; \x80 : 3 49 deu 1 "},
            {"en_GB.UTF-8", "dd/MM/yy / 1 . , , \xA3 : 0 44 eng 1 "},     // a clock of 24 hours has no AM
            {"hy_AM.UTF-8", "MM/dd/yy / 0 . , , AMD : 0 374 enu 1 "},     // 7:30 that may be the evening is no time
            {"pt_PT.UTF-8", "dd/MM/yyyy / 1 , . ; \x80 : 3 351 ptg 1 "},  // nothing stands between thousands
            {"ja_JP.UTF-8", "yyyy-MM-dd - 2 . , , JPY : 0 81 jpn 1 "},    // dates in words, a sign without a byte
        };
        for (const auto& country : countries) {
            Variable locale("LC_ALL", country.locale);
            std::string formats;
            for (const char* key : {"sShortDate", "sDate", "iDate", "sDecimal", "sThousand", "sList", "sCurrency",
                                    "sTime", "iCurrency", "iCountry", "sLanguage", "iTime"})
                formats += GetProfileString("intl", key, "") + ' ';
            // s1159 is added without a blank behind it, so the expected texts, which end in the
            // blank after iTime, ask for an empty one.
            CHECK(formats + GetProfileString("intl", "s1159", "") == country.formats);
        }
        // Categories count by themselves: the decimal sign turns German while the date keeps its
        // slash.
        Variable locale("LC_NUMERIC", "de_DE.UTF-8");
        Variable all("LC_ALL", "");
        CHECK(GetProfileString("intl", "sDecimal", "") + GetProfileString("intl", "sDate", "") == ",/");
    }
    // What the user has written comes before the locale, and removing it lets the locale's sign
    // through again.
    CHECK(WriteProfileString("intl", "sDecimal", "'"));
    CHECK(GetProfileString("intl", "sDecimal", "") == "'");
    CHECK(WriteProfileString("intl", "sDecimal", nullptr));
    CHECK(GetProfileString("intl", "sDecimal", "") == ".");
}

TEST_CASE("languages have the names that language libraries are chosen by")
{
    // An unknown country falls back to the language alone, de_XX to 1031, and an unknown language
    // to 1033, the same as C.
    const struct {
        const char* locale;
        LANGID id;
        const char *code, *primary;
    } cases[] = {
        // clang-format off
        {"C", 1033, "enu", "enu"},           {"de_DE.UTF-8", 1031, "deu", "deu"}, {"de_AT@euro", 3079, "dea", "deu"},
        {"fr_CA", 3084, "frc", "fra"},       {"es_ES", 3082, "esn", "esp"},       {"pt_PT", 2070, "ptg", "ptb"},
        {"de_XX", 1031, "deu", "deu"},       {"xx_XX", 1033, "enu", "enu"},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(std::string(c.locale));
        Variable locale("LC_ALL", c.locale);
        CHECK(GetUserDefaultLangID() == c.id);
        CHECK(GetLocaleInfo(LOCALE_USER_DEFAULT, LOCALE_SABBREVLANGNAME) == c.code);
        // The low ten bits are the language without its country: 3079 & 0x3FF is 7, so dea becomes
        // deu.
        CHECK(GetLocaleInfo(c.id & 0x3FF, LOCALE_SABBREVLANGNAME) == c.primary);
    }
    CHECK(VerLanguageName(0x407) == "German (Germany)");
}

TEST_CASE("registry keys keep names, order, types and sizes")
{
    HKEY key, same;
    uint32_t disposition;
    // Creating Deep makes Proof on the way, which is why the next creation finds Proof already
    // there.
    REQUIRE(RegCreateKeyEx(HKEY_CURRENT_USER, "Software\\Proof\\Deep", 0, &key, &disposition) == 0);
    CHECK(disposition == REG_CREATED_NEW_KEY);
    CHECK(RegCreateKeyEx(HKEY_CURRENT_USER, "SOFTWARE\\proof", 0, &same, &disposition) == 0);
    CHECK(disposition == REG_OPENED_EXISTING_KEY);
    CHECK(RegOpenKeyEx(HKEY_LOCAL_MACHINE, "Software\\Proof", &key) == ERROR_FILE_NOT_FOUND);
    REQUIRE(RegOpenKeyEx(HKEY_CURRENT_USER, "software\\PROOF", &key) == 0);

    // A null name means the key's default value. The size of a text includes its closing zero, so
    // "default" has 8.
    CHECK(RegSetValueEx(key, nullptr, REG_SZ, "default", 8) == 0);
    CHECK(RegSetValueEx(key, "b\xE4r", REG_BINARY, "\0\1\2", 3) == 0);
    CHECK(RegSetValueEx(key, "A", REG_SZ, "one", 4) == 0);
    // Names ignore the case of accented letters too. The value gets new data but keeps its first
    // spelling and its place, as the enumeration below shows.
    CHECK(RegSetValueEx(key, "B\xC4R", REG_BINARY, "\3\4", 2) == 0);  // the same value again
    CHECK(RegDefault("hkey_current_user\\Software\\Proof") == "default");

    char data[8], name[8];
    uint32_t type, size = 1, nameSize = sizeof name;
    // The size goes in as room and comes out as need: 1 is too little, and the 4 it becomes is
    // just enough for the next call.
    CHECK(RegQueryValueEx(key, "a", &type, data, &size) == ERROR_MORE_DATA);
    CHECK(size == 4);
    CHECK(RegQueryValueEx(key, "a", &type, data, &size) == 0);
    CHECK(type == REG_SZ);
    CHECK(data == std::string_view("one"));
    // The size still holds the 4 of the last answer and must be set to the full room again.
    size = sizeof data;
    CHECK(RegEnumValue(key, 1, name, &nameSize, &type, data, &size) == 0);
    CHECK(name == std::string_view("b\xE4r"));
    CHECK((nameSize == 3 && size == 2 && type == REG_BINARY && data[1] == 4));
    CHECK(RegEnumValue(key, 3, name, &nameSize) == ERROR_NO_MORE_ITEMS);
    uint32_t subkeys, longest, values, longestName, largest;
    CHECK(RegQueryInfoKey(key, &subkeys, &longest, &values, &longestName, &largest) == 0);
    // Lengths of names leave out the closing zero while sizes of data include it: Deep counts 4,
    // "default" counts 8.
    CHECK((subkeys == 1 && longest == 4 && values == 3 && longestName == 3 && largest == 8));
    CHECK(RegEnumKey(key, 0, name, 4) == ERROR_MORE_DATA);
    CHECK(RegEnumKey(key, 0, name, 5) == 0);
    CHECK(name == std::string_view("Deep"));

    CHECK(RegDeleteValue(key, "a") == 0);
    CHECK(RegDeleteValue(key, "a") == ERROR_FILE_NOT_FOUND);
    // A key that has subkeys can't be deleted, so Deep has to go first.
    CHECK(RegDeleteKey(HKEY_CURRENT_USER, "Software\\Proof") == ERROR_ACCESS_DENIED);
    CHECK(RegDeleteKey(key, "deep") == 0);
    CHECK(RegDeleteKey(HKEY_CURRENT_USER, "Software\\Proof") == 0);
    // The handle outlives its key: using it answers 1018, yet it can still be closed, once.
    CHECK(RegQueryValueEx(key, nullptr, nullptr, nullptr, nullptr) == 1018);
    // A key made anew under the old name starts without the old values.
    CHECK(RegCreateKeyEx(HKEY_CURRENT_USER, "Software\\Proof", 0, &same) == 0);
    CHECK(RegQueryValueEx(same, nullptr, nullptr, nullptr, nullptr) == ERROR_FILE_NOT_FOUND);
    CHECK(RegCloseKey(key) == 0);
    CHECK(RegCloseKey(key) == ERROR_INVALID_HANDLE);
    CHECK(RegOpenKeyEx(key, "x", &same) == ERROR_INVALID_HANDLE);
    CHECK(RegCreateKeyEx(HKEY_DYN_DATA, "x", 0, &same) == ERROR_ACCESS_DENIED);
    CHECK(RegOpenKeyEx(HKEY_CURRENT_USER, "\\Software", &same) == 1010);
}

TEST_CASE("two processes write settings at the same time and lose none")
{
    // Both start before either is waited for, so that their writing can overlap. With 500 names
    // each, a lost update would leave fewer than 1000.
    const pid_t first = startWriter("a", "500"), second = startWriter("b", "500");
    CHECK(endsWell(first));
    CHECK(endsWell(second));
    HKEY key;
    REQUIRE(RegOpenKeyEx(HKEY_CURRENT_USER, "Software\\Shared", &key) == 0);
    uint32_t values = 0;
    RegQueryInfoKey(key, nullptr, nullptr, &values, nullptr, nullptr);
    CHECK(values == 1000);
    const std::string names = GetPrivateProfileString("shared", nullptr, "", "shared.ini");
    // Each name in the list ends with a zero, so counting zeros counts names.
    CHECK(std::count(names.begin(), names.end(), '\0') == 1000);
    RegCloseKey(key);
}

TEST_CASE("a setting waits for whoever is just copying its file")
{
    const std::string path = FolderPath(Folder::Temporary) + "/copied.ini";
    std::ofstream(path) << "[a]\nb=1\n";
    // FILE_SHARE_DELETE is left out, so while this handle is open others may write the file but
    // not delete it.
    const HANDLE copier = CreateFile("C:" + path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    std::thread copying([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        CloseHandle(copier);
    });
    // CHECK and not REQUIRE, since a throw before join would destroy a running thread, which ends
    // the whole program.
    CHECK(WritePrivateProfileString("a", "b", "2", ("C:" + path).c_str()));
    copying.join();
    CHECK(contents(path) == "[a]\nb=2\n");
}

TEST_CASE("settings are written beside a file that has the name of their lock")
{
    // mkdtemp writes the real name over the X's inside this text, so folder is right only after
    // that call.
    std::string folder = std::filesystem::temp_directory_path() / "vellumia-lock-XXXXXX";
    REQUIRE(mkdtemp(folder.data()));
    std::ofstream(folder + "/.settings-lock") << "mine";
    CHECK(WritePrivateProfileString("a", "b", "c", ("C:" + folder + "/own.ini").c_str()));
    // A new file gets \r\n, while the existing one in the case above kept its \n.
    CHECK(contents(folder + "/own.ini") == "[a]\r\nb=c\r\n");
    CHECK(contents(folder + "/.settings-lock") == "mine");
    std::filesystem::remove_all(folder);
}

TEST_CASE("accounts that share a folder write into one profile, and none replaces what it can't read")
{
    if (!Account::canChange())
        return;
    constexpr gid_t pupils = 3000;
    std::string folder = std::filesystem::temp_directory_path() / "vellumia-class-XXXXXX";
    REQUIRE(mkdtemp(folder.data()));
    const std::string native = folder + "/common.ini", path = "C:" + native;
    std::ofstream(native) << "[points]\nteacher=1\n";
    // The owner is account 0, so the users below get in through the group alone.
    for (const std::string& shared : {folder, native}) {
        REQUIRE(chown(shared.c_str(), 0, pupils) == 0);
        REQUIRE(chmod(shared.c_str(), 0770) == 0);
    }
    const auto write = [&](uid_t user) {
        // Destroyed only after the write has given its result, so the whole write runs while it
        // exists.
        const Account account(user, user, pupils);
        return WritePrivateProfileString("points", std::to_string(user).c_str(), "2", path.c_str());
    };
    for (const uid_t user : {2001, 2002, 2003})
        CHECK(write(user));
    const std::string all = "[points]\nteacher=1\n2001=2\n2002=2\n2003=2\n";
    CHECK(contents(native) == all);

    // The old owner keeps his rights, though the file is another now.
    REQUIRE(chown(native.c_str(), 2001, 2001) == 0);
    letIn(native, {2002, 2003});
    // The owner 2001 comes last, after two others have written, so all=2001 proves that he still
    // gets in.
    for (const uid_t user : {2002, 2003, 2001}) {
        CAPTURE(user);
        const Account account(user, user, pupils);
        CHECK(WritePrivateProfileString("points", "all", std::to_string(user).c_str(), path.c_str()));
    }
    CHECK(contents(native) == all + "all=2001\n");
    std::ofstream(native) << all;
    REQUIRE(chown(native.c_str(), 0, pupils) == 0);

    // The file is closed to 2001, yet the folder would let him put another in its place. The write
    // must fail instead.
    REQUIRE(chmod(native.c_str(), 0600) == 0);
    CHECK(!write(2001));
    CHECK(contents(native) == all);
    // The one entry is common.ini, so a refused write leaves no other file behind.
    CHECK(std::distance(std::filesystem::directory_iterator(folder), {}) == 1);
    std::filesystem::remove_all(folder);
}

TEST_CASE("a process that opens the registry adds what is missing and removes what ended with the login")
{
    HKEY passing, below;
    REQUIRE(RegCreateKeyEx(HKEY_CURRENT_USER, "Passing", REG_OPTION_VOLATILE, &passing) == 0);
    REQUIRE(RegCreateKeyEx(passing, "Below", 0, &below) == 0);
    // While the file in the run-time folder is there, another process that opens the registry must
    // leave the passing keys alone.
    CHECK(endsWell(startWriter("c", "0")));
    CHECK(RegSetValueEx(below, "a", REG_SZ, "", 1) == 0);

    const Installation installed(FolderPath(Folder::Program) + "/write-settings");
    std::ofstream(installed.folder / "registry.txt") << "[HKEY_CLASSES_ROOT\\.proof]\n@=Proof.File\n[HKEY_LOCAL_"
                                                        "MACHINE\\Paths\\PROOF.EXE]\n@=%Program%\\PROOF.EXE\n";
    std::remove((FolderPath(Folder::RunTime) + "/registry").c_str());  // as a logout does
    // Started from the installed folder, the program takes in the registry.txt there and puts that
    // folder in place of %Program%.
    CHECK(endsWell(startWriter("c", "0", installed.folder)));
    CHECK(RegDefault("HKEY_CLASSES_ROOT\\.proof") == "Proof.File");
    CHECK(RegDefault("HKEY_LOCAL_MACHINE\\Paths\\PROOF.EXE") == DrivePath(installed.folder.string()) + "\\PROOF.EXE");
    // Below was made without the volatile option but went with the key above it.
    CHECK(RegSetValueEx(below, "a", REG_SZ, "", 1) == 1018);
}

TEST_CASE("the environment is found in any letter case")
{
    Variable exact("Vellumia_Proof", "one");
    CHECK(GetEnvironmentVariable("VELLUMIA_PROOF") == "one");
    // Another letter case changes the variable that is there instead of adding one, and the byte
    // \xE4 becomes UTF-8 in the real environment.
    CHECK(SetEnvironmentVariable("vellumia_proof", "\xE4"));
    CHECK(std::getenv("Vellumia_Proof") == std::string_view("\xC3\xA4"));
    char buffer[2];
    // Success answers the length without the zero, 1. Too little room answers the need with it, 2.
    CHECK(GetEnvironmentVariable("Vellumia_Proof", buffer, 2) == 1);
    CHECK(GetEnvironmentVariable("Vellumia_Proof", buffer, 1) == 2);
    CHECK(GetEnvironmentStrings().find(std::string("Vellumia_Proof=\xE4") + '\0') != std::string::npos);
    CHECK(SetEnvironmentVariable("Vellumia_Proof", nullptr));
    CHECK(GetEnvironmentVariable("Vellumia_Proof", buffer, 2) == 0);
    CHECK(GetLastError() == 203);
}
