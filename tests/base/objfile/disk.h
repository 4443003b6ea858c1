// A disk that counts, and fails when a test says so. It stands between the program and the
// system, so whoever writes is hit.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>

struct Disk {
    enum Kind {
        FailsOnce,      // one write fails, later ones succeed
        Dies,           // nothing reaches the disk from that write on
        Tears,          // half of that write does, and nothing later
        Vanishes,       // nothing can be read either, until it is back
        LosesPower,     // what was written and not flushed is there or not, page by page, names too
        KeepsLastPage,  // the same, and only the page that was written last is there
        Misreads,       // one read fails, later ones succeed
    };

    // The n-th write from now on, flushes and changes of length included; or the n-th read.
    static void failAt(int n, Kind kind);
    // Answers whether it has failed. Power fails now at the latest.
    static bool repair();

    // No file with this in its path finds room.
    static std::string fullFor;

    // The kernel doesn't follow the link with this name, as one of another user's in a folder like /tmp.
    static std::string foreignLink;

    // Nothing can be read from files with this in their path.
    static std::string unreadable;

    // A descriptor whose server was started anew: until it is closed, only its beginning, which the machine knows, can
    // be read.
    static int forgotten;

    // A descriptor whose bytes the machine has in memory, whoever has written others elsewhere, until it is told to
    // forget them.
    static int remembering;
    static std::string remembered;

    // What happens at other machines in each second that the store waits; no test does.
    static std::function<void()> meanwhile;

    // Its server doesn't answer yet: no file can be opened.
    static bool isAway;

    // Whether books seem to lie on a slow disc that nobody can write.
    static bool isCdrom;

    // All its files have the same rights, as on a stick or a share of another system.
    static bool hasFixedRights;

    // Bytes that went through so far.
    static std::atomic<uint64_t> read, written;
};
