// The kernel keeps the monkey in its home: whatever it types into a dialog, and whatever fault it finds.

#include "tests/monkey/monkey.h"

#include <fcntl.h>
#include <linux/landlock.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace monkey {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t toStart = LANDLOCK_ACCESS_FS_EXECUTE, toList = LANDLOCK_ACCESS_FS_READ_DIR;
constexpr uint64_t toWrite = LANDLOCK_ACCESS_FS_WRITE_FILE | LANDLOCK_ACCESS_FS_REMOVE_DIR
    | LANDLOCK_ACCESS_FS_REMOVE_FILE | LANDLOCK_ACCESS_FS_MAKE_DIR | LANDLOCK_ACCESS_FS_MAKE_REG
    | LANDLOCK_ACCESS_FS_MAKE_SOCK | LANDLOCK_ACCESS_FS_MAKE_FIFO | LANDLOCK_ACCESS_FS_MAKE_SYM;

bool allow(int rules, const fs::path& folder, uint64_t access)
{
    const landlock_path_beneath_attr rule{access, open(folder.c_str(), O_PATH | O_DIRECTORY)};
    const bool done = syscall(SYS_landlock_add_rule, rules, LANDLOCK_RULE_PATH_BENEATH, &rule, 0) == 0;
    close(rule.parent_fd);
    return done;
}

}

bool canFenceIn() { return syscall(SYS_landlock_create_ruleset, nullptr, 0, LANDLOCK_CREATE_RULESET_VERSION) > 0; }

bool fenceIn(const fs::path& home)
{
    const landlock_ruleset_attr forbidden{.handled_access_fs = toStart | toList | toWrite};
    const auto rules = int(syscall(SYS_landlock_create_ruleset, &forbidden, sizeof forbidden, 0));
    // Only what libraries need, so that no dialog leads to folders whose contents change from run to run.
    for (const char* folder : {"/etc", "/lib", "/opt", "/proc", "/usr", "/var"})
        allow(rules, folder, toList);
    const bool done = allow(rules, programFolder(), toList) && allow(rules, home, toList | toWrite)
        && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && syscall(SYS_landlock_restrict_self, rules, 0) == 0;
    close(rules);
    return done;
}

}
