/*
 * Replaces a file of random owner, group and rights, set by mode bits or an access list, with one
 * written by another account, and compares who can open the path before and after. Access is
 * measured by really opening the file as each user, not by reading its rights. The rounds share
 * one path and one random sequence with a fixed seed, so a failing round can be repeated.
 */
#include "platform/filerights.h"

#include "tests/account.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <random>

using platform::FileRights;

TEST_CASE("a file that takes another's place lets in whom that let in, and nobody else")
{
    if (!Account::canChange())
        return;
    std::string folder = std::filesystem::temp_directory_path() / "vellumia-rights-XXXXXX";
    REQUIRE(mkdtemp(folder.data()));
    // mkdtemp gives the folder to its maker alone, but the other accounts must enter it and make
    // files there.
    std::filesystem::permissions(folder, std::filesystem::perms(0777));
    const std::string path = folder + "/file", newPath = folder + "/new";

    // Every system has them, and two of them share their group.
    struct User {
        uid_t id;
        gid_t group;
    };
    std::vector<User> users;
    for (const char* const name : {"daemon", "bin", "sync", "nobody"}) {
        const passwd* const account = getpwnam(name);
        REQUIRE(account);
        users.push_back({account->pw_uid, account->pw_gid});
    }
    using Rights = std::array<bool, 2>;
    const auto rightsOf = [&](const User& user) {
        const Account account(user.id, user.group, user.group);
        Rights rights;
        for (const int access : {O_RDONLY, O_WRONLY}) {
            const int file = open(path.c_str(), access);
            // O_RDONLY is 0 and O_WRONLY is 1, so the access itself is the index: before[i][1]
            // below tells of writing.
            rights[size_t(access)] = file >= 0;
            close(file);
        }
        return rights;
    };

    std::mt19937 random(1);
    const auto anybody = [&]() -> const User& { return users[random() % users.size()]; };
    // Gives 0, 2, 4 or 6: reading and writing in each combination, never execution. In even rounds
    // 2, 4 and 0 make the mode 0640, as the owner can always read.
    const auto any = [&] { return uint16_t(random() % 4 << 1); };
    for (int round = 0; round < 200; round++) {
        CAPTURE(round);
        close(open(path.c_str(), O_CREAT | O_WRONLY, 0600));
        const uid_t owner = anybody().id;
        REQUIRE(chown(path.c_str(), owner, anybody().group) == 0);
        if (round % 2)
            setList(path,
                    {{ACL_USER_OBJ, any(), 0},
                     {ACL_USER, any(), anybody().id},
                     {ACL_GROUP_OBJ, any(), 0},
                     {ACL_GROUP, any(), anybody().group},
                     {ACL_MASK, any(), 0},
                     {ACL_OTHER, 0, 0}});
        else
            REQUIRE(chmod(path.c_str(), mode_t(0400 | any() << 6 | any() << 3 | any())) == 0);
        std::vector<Rights> before;
        for (const User& user : users)
            before.push_back(rightsOf(user));

        // Must be read before the rename, after which the path names the new file.
        const FileRights rights = *FileRights::of(path);
        CHECK(rights.letWrite(0));
        const User& writer = anybody();
        {
            const Account account(writer.id, writer.group, writer.group);
            const int file = open(newPath.c_str(), O_CREAT | O_WRONLY, 0600);
            CHECK(rights.passOnTo(file));
            close(file);
        }
        REQUIRE(std::rename(newPath.c_str(), path.c_str()) == 0);
        for (size_t i = 0; i < users.size(); i++) {
            CAPTURE(users[i].id);
            // The writer made the new file and thereby owns it, so its access isn't compared.
            CHECK((users[i].id == writer.id || rightsOf(users[i]) == before[i]));
            CHECK((users[i].id == owner || rights.letWrite(users[i].id) == before[i][1]));
        }
        std::filesystem::remove(path);
    }
    std::filesystem::remove_all(folder);
}
