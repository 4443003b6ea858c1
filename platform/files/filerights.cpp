// Access lists are read and written as the kernel hands them out.

#include "platform/filerights.h"

#include <grp.h>
#include <linux/posix_acl.h>
#include <pwd.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace platform {

namespace {

using Entry = posix_acl_xattr_entry;
using Header = posix_acl_xattr_header;

constexpr const char* listName = "system.posix_acl_access";
constexpr size_t longestList = 8192;

bool isInGroup(uid_t user, gid_t group)
{
    const passwd* const account = getpwuid(user);
    if (!account)
        return false;
    int count = 0;
    getgrouplist(account->pw_name, account->pw_gid, nullptr, &count);
    std::vector<gid_t> groups(size_t(count), 0);
    return getgrouplist(account->pw_name, account->pw_gid, groups.data(), &count) >= 0
        && std::ranges::find(groups, group) != groups.end();
}

}

FileRights::FileRights(const struct stat& state, std::string_view list) : owner_(state.st_uid), group_(state.st_gid)
{
    if (list.size() > sizeof(Header)) {
        entries_.resize((list.size() - sizeof(Header)) / sizeof(Entry));
        std::memcpy(entries_.data(), list.data() + sizeof(Header), entries_.size() * sizeof(Entry));
        return;
    }
    for (const auto& [tag, shift] : {std::pair{ACL_USER_OBJ, 6}, {ACL_GROUP_OBJ, 3}, {ACL_OTHER, 0}})
        entries_.push_back({uint16_t(tag), uint16_t(state.st_mode >> shift & 7), uint32_t(ACL_UNDEFINED_ID)});
}

std::optional<FileRights> FileRights::of(const std::string& nativePath)
{
    struct stat state;
    if (stat(nativePath.c_str(), &state) != 0)
        return std::nullopt;
    char list[longestList];
    const ssize_t size = getxattr(nativePath.c_str(), listName, list, sizeof list);
    return FileRights(state, {list, size_t(std::max<ssize_t>(size, 0))});
}

std::optional<FileRights> FileRights::of(int descriptor)
{
    struct stat state;
    if (fstat(descriptor, &state) != 0)
        return std::nullopt;
    char list[longestList];
    const ssize_t size = fgetxattr(descriptor, listName, list, sizeof list);
    return FileRights(state, {list, size_t(std::max<ssize_t>(size, 0))});
}

bool FileRights::letWrite(uid_t user) const
{
    const auto mask = std::ranges::find(entries_, ACL_MASK, &Entry::e_tag);
    const int most = mask == entries_.end() ? 7 : mask->e_perm;
    const auto lets = [&](const Entry& entry) {
        if (!(entry.e_perm & (entry.e_tag == ACL_OTHER ? 7 : most) & ACL_WRITE))
            return false;
        return entry.e_tag == ACL_OTHER || (entry.e_tag == ACL_USER && entry.e_id == user)
            || (entry.e_tag == ACL_GROUP_OBJ && isInGroup(user, group_))
            || (entry.e_tag == ACL_GROUP && isInGroup(user, entry.e_id));
    };
    return user == owner_ || std::ranges::any_of(entries_, lets);
}

bool FileRights::passOnTo(int descriptor) const
{
    struct stat now;
    if (fstat(descriptor, &now) != 0)
        return false;
    // Only the superuser gives files away, and others only to groups of their own.
    const bool hasOwner = fchown(descriptor, owner_, group_) == 0 || now.st_uid == owner_;
    const bool isShared = now.st_gid == group_ || fchown(descriptor, uid_t(-1), group_) == 0;
    std::vector<Entry> entries = entries_;
    const auto rightsOf = [&](int tag) -> auto& { return std::ranges::find(entries, tag, &Entry::e_tag)->e_perm; };
    if (!isShared)
        rightsOf(ACL_GROUP_OBJ) = rightsOf(ACL_OTHER);
    if (entries.size() > 3) {
        const auto isOfOwner = [&](const Entry& entry) { return entry.e_tag == ACL_USER && entry.e_id == owner_; };
        if (!hasOwner && std::ranges::none_of(entries, isOfOwner))
            entries.insert(entries.begin() + 1, {ACL_USER, rightsOf(ACL_USER_OBJ), owner_});
        const Header header = {POSIX_ACL_XATTR_VERSION};
        std::string list(reinterpret_cast<const char*>(&header), sizeof header);
        list.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof(Entry));
        return fsetxattr(descriptor, listName, list.data(), list.size(), 0) == 0;
    }
    fremovexattr(descriptor, listName);  // its folder may have given it one
    const mode_t mode = mode_t(rightsOf(ACL_USER_OBJ) << 6 | rightsOf(ACL_GROUP_OBJ) << 3 | rightsOf(ACL_OTHER));
    // Some disks give all files the same rights, which nobody can change.
    return fchmod(descriptor, mode) == 0 || (now.st_mode & 0777) == mode;
}

}
