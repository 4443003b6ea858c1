// The rights of another account for a while. Numbers are enough: nobody has to have them.
#pragma once

#include <doctest/doctest.h>

#include <grp.h>
#include <unistd.h>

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
