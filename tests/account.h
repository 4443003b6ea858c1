// The rights of another account for a while. Numbers are enough: nobody has to have them.
#pragma once

#include <doctest/doctest.h>

#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

class Account {
public:
    // A group of its own, as most systems give each account, and one that it shares with others.
    Account(uid_t user, gid_t own, gid_t shared)
    {
        REQUIRE(setgroups(1, &shared) == 0);
        REQUIRE(setegid(own) == 0);
        REQUIRE(seteuid(user) == 0);
    }
    ~Account()
    {
        CHECK(seteuid(0) == 0);
        CHECK(setegid(0) == 0);
        CHECK(setgroups(0, nullptr) == 0);
    }
    Account(const Account&) = delete;
    Account& operator=(const Account&) = delete;

    // Only the superuser can be somebody else. Whoever runs the tests is told what is left out.
    static bool canChange()
    {
        if (geteuid() != 0)
            MESSAGE("Left out: it takes the superuser.");
        return geteuid() == 0;
    }
};

inline void setList(const std::string& nativePath, const std::vector<posix_acl_xattr_entry>& entries)
{
    std::string list(sizeof(posix_acl_xattr_header), 0);
    list[0] = POSIX_ACL_XATTR_VERSION;
    list.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof entries[0]);
    REQUIRE(setxattr(nativePath.c_str(), "system.posix_acl_access", list.data(), list.size(), 0) == 0);
}

// Lets these accounts in by an access list, and nobody else but the owner.
inline void letIn(const std::string& nativePath, std::initializer_list<uid_t> users)
{
    constexpr uint16_t all = ACL_READ | ACL_WRITE | ACL_EXECUTE;
    std::vector<posix_acl_xattr_entry> entries = {{ACL_USER_OBJ, all, 0}};
    for (const uid_t user : users)
        entries.push_back({ACL_USER, all, user});
    for (const auto& [tag, rights] : {std::pair{ACL_GROUP_OBJ, 0}, {ACL_MASK, int(all)}, {ACL_OTHER, 0}})
        entries.push_back({uint16_t(tag), uint16_t(rights), 0});
    setList(nativePath, entries);
}
