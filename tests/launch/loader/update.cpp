// The update wizard, against a real FTP server and with signatures that OpenSSL makes.

#include "launch/loader/loader.h"
#include "platform/input.h"
#include "platform/settings.h"
#include "platform/test.h"
#include "platform/wizard.h"
#include "tests/inet/servers.h"
#include "tests/installation.h"
#include "tests/launch/loader/programs.h"
#include "util/config.h"

namespace {

// Plays the maker of updates and the user who installs them. Maker owns the servers, a signing key
// and a folder with the installed files; publish puts a file and its signature on the server, and
// configure points the loader's settings there. runWizard then runs the loader inside the test and
// presses its buttons until the wizard ends. The tests compare the text of the last page with what
// lies in the installed folder, so both a finished update and a refused one are seen from outside.
constexpr const char* wizardTitle = "Vellumia(tm) Update Wizard";

// Needs the openssl program and a shell. A command that fails ends the test, as run requires exit
// code 0.
struct Maker {
    Maker()
    {
        // The DER form of an Ed25519 public key ends with the 32 bytes of the key itself. They are
        // written as 64 hexadecimal digits without a line end, ready to be the value of UpdateKey.
        run("openssl genpkey -algorithm ed25519 -out key.pem && openssl pkey -in key.pem -pubout -outform DER"
            " | tail -c 32 | od -An -v -tx1 | tr -d ' \\n' >key.hex");
        fs::create_directory(installed);
    }

    void run(const std::string& line) const
    {
        REQUIRE(std::system(("cd " + servers.folder.string() + " && " + line).c_str()) == 0);
    }

    // The signature covers the name, the release and the bytes, so "a.dat" with "new a" is signed
    // as "a.dat", "8" and "new a" on three lines. A signed file thus can't stand in for another
    // name or release. UPDATE.INI is signed without the release line, as it holds a RELEASE entry
    // of its own.
    void publish(const std::string& name, const std::string& bytes, const std::string& release = "8\n") const
    {
        servers.write("served/" + name, bytes);
        servers.write("signed", name + "\n" + (name == "UPDATE.INI" ? "" : release) + bytes);
        run("openssl pkeyutl -sign -rawin -inkey key.pem -in signed -out 'served/" + name + ".sig'");
    }

    // The installation's settings as they should be.
    void configure() const
    {
        set("URLtoVLLOAD", servers.withPorts("ftp://127.0.0.1:{publicftp}/loader"));
        set("UpdateKey", servers.contents("key.hex"));
        set("VL80", drivePath(installed) + ",more", "Registered Apps");
        set("UpdateRelease", "7");
    }

    static void set(const char* key, const std::string& value, const char* section = "Vellumia Load Information")
    {
        STATUS status = 0;
        InitConfig(&status, loaderModule(), nullptr, 0, nullptr, nullptr);
        WriteVlkIniProfileString(section, key, value.c_str());
        ShutdownConfig();
    }

    // Must stay before the folder below, which is initialized from it; the constructor's commands
    // need both.
    Servers servers{TEST_FOLDER "/../../inet/servers.py"};
    fs::path installed = servers.folder / "installed";
};

// A list with entries that the update has to pass over: VL70 isn't set up by configure and leads
// to a bad section, "note" is no number, and "not installed" is never published. a.dat has no
// section and goes by its name alone; the caller supplies the section of the second file.
std::string listWith(const std::string& second, const std::string& release = "8")
{
    return "[Vellumia Versions]\nRELEASE=" + release
        + "\n1=VL80\n2=VL70\nnote=VL80\n[VL70]\nKEY=none\n1=bad\n[bad]\nWHERE=no\n"
          "[VL80]\nKEY=a.dat\n1=a.dat\n2=second\n3=not installed\n[second]\n"
        + second;
}

// Goes through the wizard as a user would, and answers the text of its last page.
std::string runWizard(const std::string& commandLine, int leftOut, int answer)
{
    std::string text;
    const TestAnswers before = TestAnswer([&](const TestQuestion&) { return answer; });
    // runLoader returns only when the wizard has ended, so the user's part has to run from inside
    // it, once for each time it falls idle.
    TestWhenIdle([&] {
        const HWND wizard = FindWindow(nullptr, wizardTitle);
        for (HWND page = GetTopWindow(wizard); page; page = GetWindow(page, GW_HWNDNEXT))
            if (IsWindowVisible(page) && GetTopWindow(page)) {
                // Overwritten on each page, so that the text of the last one remains.
                text = GetWindowText(GetTopWindow(page));
                if (const HWND list = GetDlgItem(page, 1003)) {
                    // Tab comes round to it.
                    SetFocus(GetDlgItem(wizard, PSBTN_CANCEL));
                    SendMessage(wizard, WM_NEXTDLGCTL, 0, 0);
                    CHECK(GetFocus() == list);
                }
                // Takes the selection from one entry. A negative index must not get through, as
                // LB_SETSEL takes -1 to mean all entries.
                if (leftOut >= 0)
                    SendDlgItemMessage(page, 1003, LB_SETSEL, 0, leftOut);
            }
        TestClock(100);
        // Posted, not sent, so that this callback has returned before the button does its work.
        // Finish goes before Next where both are enabled.
        PostMessage(wizard, WM_COMMAND,
                    IsWindowEnabled(GetDlgItem(wizard, PSBTN_FINISH))     ? PSBTN_FINISH
                        : IsWindowEnabled(GetDlgItem(wizard, PSBTN_NEXT)) ? PSBTN_NEXT
                                                                          : 0,
                    0);
    });
    runLoader(loaderModule(), commandLine.c_str(), SW_SHOW);
    // The callback refers to local variables and must be gone before they are.
    TestWhenIdle(nullptr);
    TestClock(-1);
    TestAnswer(before);
    return text;
}

}

TEST_CASE("updates")
{
    // doctest runs the test case again for each subcase. Being static, the key and the servers are
    // made once, while the settings are written anew each time.
    static const Maker maker;
    maker.configure();

    SUBCASE("chosen files are replaced when all are genuine; else nothing changes")
    {
        // The second file is fetched as "b 2", its blank written as %20, and installed as b.dat.
        const std::string refused = "Unable to get 'ftp://", unexpected = "Unexpected Error.",
                          second = "FILENAME=b.dat\nURL=b%202\nWHERE=REGAPPS";
        const Servers& servers = maker.servers;
        const struct {
            std::string name;
            std::function<void()> prepare;
            // The contents of a.dat, b.dat and b.BAK, joined by commas; a missing file counts as
            // empty. The usual value therefore means that nothing was replaced and no backup was
            // left.
            std::string lastPage, files = "old a,old b,";
            int leftOut = -1;
        } cases[] = {
            {"good", [] {}, "Update Complete", "new a,new b,old b"},
            {"one left out", [] {}, "Update Complete", "new a,old b,", 0},
            {"forged file", [&] { servers.write("served/a.dat", "evil"); }, refused},
            {"no signature", [&] { fs::remove(servers.folder / "served/a.dat.sig"); }, refused},
            {"another signed file", [] { maker.run("cd served; cp 'b 2' a.dat; cp 'b 2.sig' a.dat.sig"); }, refused},
            {"forged list", [&] { servers.write("served/UPDATE.INI", listWith("")); }, refused},
            {"list of an older release", [=] { maker.publish("UPDATE.INI", listWith(second, "6")); }, refused},
            {"list without a release", [=] { maker.publish("UPDATE.INI", listWith(second, "")); }, refused},
            {"file of an older release", [] { maker.publish("a.dat", "holes", "7\n"); }, refused},
            {"first release",
             [=] {
                 // Without a release in the settings, list and files are accepted with no release
                 // signed into them. With release 7 set, the same list is refused in an earlier
                 // row.
                 Maker::set("UpdateRelease", "");
                 maker.publish("UPDATE.INI", listWith(second, ""));
                 maker.publish("a.dat", "new a", "");
                 maker.publish("b 2", "new b", "");
             },
             "Update Complete", "new a,new b,old b"},
            {"no key", [] { Maker::set("UpdateKey", ""); }, refused},
            {"no FTP", [] { Maker::set("URLtoVLLOAD", "http://127.0.0.1/loader"); }, unexpected},
            {"outside its folder", [] { maker.publish("UPDATE.INI", listWith("FILENAME=..\\key.hex")); }, unexpected},
            {"not where it must be", [] { maker.publish("UPDATE.INI", listWith("FILENAME=b.dat\nWHERE=VLLOAD")); },
             unexpected},
            {"one can't be replaced", [] { maker.run("chmod 444 installed/a.dat"); }, "Unable to copy",
             "old a,old b,old b"},
            {"backup is kept", [&] { servers.write("installed/b.BAK", "mine"); }, "Update Canceled by User.",
             "old a,old b,mine"},
            {"last backup is kept", [&] { servers.write("installed/a.BAK", "mine"); }, "Update Canceled by User.",
             "old a,old b,old b"},
        };
        for (const auto& c : cases) {
            CAPTURE(c.name);
            // Clears away what the row before may have left, such as a read-only file or a backup.
            // Everything is then valid again until prepare spoils one thing, so that has to come
            // last.
            maker.run("rm -f installed/*; printf 'old a' >installed/a.dat; printf 'old b' >installed/b.dat");
            maker.configure();
            maker.publish("UPDATE.INI", listWith(second));
            maker.publish("a.dat", "new a");
            maker.publish("b 2", "new b");
            c.prepare();
            const std::string lastPage = runWizard("/sys:vlload_update_cont_local", c.leftOut, IDCANCEL);
            CHECK(lastPage.substr(0, c.lastPage.size()) == c.lastPage);
            CHECK(contentsOf(maker.installed / "a.dat") + "," + contentsOf(maker.installed / "b.dat") + ","
                      + contentsOf(maker.installed / "b.BAK")
                  == c.files);
        }
    }
    SUBCASE("an old file that finds no room keeps no other from coming back, and is named")
    {
        maker.publish("UPDATE.INI", "[Vellumia Versions]\nRELEASE=8\n1=VL80\n[VL80]\n1=a.dat\n2=b.dat\n3=large.dat\n");
        maker.run("rm -f installed/*");
        for (const std::string name : {"a.dat", "b.dat", "large.dat"}) {
            maker.publish(name, "new");
            maker.servers.write("installed/" + name, name == "large.dat" ? std::string(100'000, 'x') : "old");
        }
        // The read-only file makes the update fail, as in the row "one can't be replaced" above,
        // and so the old files have to be put back.
        maker.run("chmod 444 installed/a.dat");
        TestFullDisk(250'000);
        const std::string lastPage = runWizard("/sys:vlload_update_cont_local", -1, IDCANCEL);
        // Ended before the files are checked, and so that later tests can write.
        TestFullDisk(-1);
        CHECK(contentsOf(maker.installed / "b.dat") == "old");
        CHECK(lastPage.find("large.dat") != lastPage.npos);
    }
    SUBCASE("no command line makes the loader replace another file")
    {
        // The switch is the one that replaces the loader in the next subcase; here it names a file
        // that isn't the loader.
        maker.servers.write("installed/a.dat", "old a");
        CHECK(runWizard("/SYS:VLLOAD_UPDATE_CONT_NET " + drivePath(maker.installed / "a.dat"), -1, IDOK)
                  .starts_with("Unexpected Error.\n[5]"));
    }
    SUBCASE("the loader's backup replaces it and starts the new one")
    {
        // A copy of the program folder, as the loader in it is going to be overwritten.
        const Installation installation(programFolder() / "vlload");
        maker.publish("UPDATE.INI", listWith(""));
        // URLtoVLLOAD ends in "/loader", so this script is what arrives as the new loader.
        maker.publish("loader", standIn("new"));
        const fs::path loader = installation.folder / "vlload", backup = installation.folder / "VLLOAD.BAK";
        fs::copy_file(loader, backup);
        REQUIRE(WinExec(drivePath(backup) + " /SYS:VLLOAD_UPDATE_CONT_NET " + drivePath(loader), SW_SHOWNORMAL) > 32);
        // Comes from the script, which shows that the file was replaced and started, and with
        // which switch the update goes on.
        CHECK(takeStandInsReport() == "new /SYS:VLLOAD_UPDATE_CONT_LOCAL");
    }
}
