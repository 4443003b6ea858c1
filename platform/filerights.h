// Who may do what with a file: its owner, its group, and an access list if it has one.
#pragma once

#include "common/guards.h"
#include "platform/types.h"

#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

#pragma GCC visibility push(default)

class FileRights {
public:
    // Nothing when there is no such file.
    static std::optional<FileRights> of(const std::string& nativePath);
    static std::optional<FileRights> of(int descriptor);
    // For what is kept beside an open file. The owner may write that, whatever he may do with the file: else nobody
    // could replace or remove it.
    static std::optional<FileRights> beside(HANDLE file);

    bool letWrite(uid_t user) const;
    // Gives a new file to those who have this one. Whom the system doesn't let it belong to is named in its access
    // list.
    bool passOnTo(int descriptor) const;

private:
    FileRights(const struct stat& state, std::string_view list);

    uint16_t& ofTag(int tag);
    int ofUser(uid_t user) const;
    void name(int tag, uint32_t id, int rights);
    bool setFor(int descriptor, mode_t before);

    uid_t owner_;
    gid_t group_;
    std::vector<posix_acl_xattr_entry> entries_;  // the three of the mode when there is no list
};

// To a new file that is kept beside an open one, as far as its disk can keep them.
void PassOnRights(HANDLE from, HANDLE to);

// While it lives, new files are for the user alone. Those that take the place of others keep their rights.
struct [[nodiscard]] OnlyForUser : Replaced<unsigned> {
    OnlyForUser();
};

#pragma GCC visibility pop

}
