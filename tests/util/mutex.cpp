/*
 * Tries locks that are known by name, from this thread and from short-lived others. A wait answers
 * 1 when it took the lock and 0 otherwise, also for a name that nobody created.
 */
#include "util/mutex.h"

#include <doctest/doctest.h>

#include <thread>

TEST_CASE("a named lock is held by one thread at a time and survives a thread that died with it")
{
    const auto takenByThread = [](const char* name) {
        int answer = -1;
        // The thread ends without releasing what it took; join makes its answer ready.
        std::thread([&] { answer = WaitForSingleObject32(name, 10); }).join();
        return answer;
    };
    CHECK(WaitForSingleObject32("one", 0) == 0);
    CHECK(CreateMutex32("one") == 1);
    CHECK(CreateMutex32("two") == 1);
    CHECK(CreateMutex32("one") == 1);
    CHECK(WaitForSingleObject32("one", 10) == 1);
    CHECK(takenByThread("one") == 0);
    CHECK(ReleaseMutex32("one") == 1);
    CHECK(ReleaseMutex32("one") == 0);

    // Releasing one lock leaves the other, and a failed wait keeps nothing.
    for (int i = 0; i < 2; i++) {
        // The thread could take "two", so creating a lock doesn't hold it. The next wait fails
        // because the holder died, yet the lock is free again for the second round.
        CHECK(takenByThread("two") == 1);
        CHECK(WaitForSingleObject32("two", 10) == 0);
    }
}
