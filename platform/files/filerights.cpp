// Access lists are read and written as the kernel hands them out. Their mask, the most that anybody but the owner and
// everybody may do, counts when one is read, and is made anew when it is written.

#include "platform/filerights.h"

#include "platform/inner/file.h"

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
// Stands as the id in entries whose tag alone says who is meant: owner, group, everybody else and
// the mask.
constexpr uint32_t nobodyInParticular = uint32_t(ACL_UNDEFINED_ID);

// The group list is asked for by name, so the account is looked up first, which also gives its
// main group. A user without an account, or one whose record doesn't fit the buffer, counts as
// being in no group.
bool isInGroup(uid_t user, gid_t group)
{
    passwd account, *found = nullptr;
    char buffer[4096];
    if (getpwuid_r(user, &account, buffer, sizeof buffer, &found) != 0 || !found)
        return false;
    int count = 0;
    // With no room given, this call only leaves the number of groups in count, so that the second
    // one gets an array that fits.
    getgrouplist(account.pw_name, account.pw_gid, nullptr, &count);
    std::vector<gid_t> groups(size_t(count), 0);
    return getgrouplist(account.pw_name, account.pw_gid, groups.data(), &count) >= 0
        && std::ranges::find(groups, group) != groups.end();
}

bool hasMask(const Entry& entry) { return entry.e_tag != ACL_USER_OBJ && entry.e_tag != ACL_OTHER; }

}

// The list is the attribute's raw value. One no longer than its header holds no entries, and then
// the mode bits speak alone.
FileRights::FileRights(const struct stat& state, std::string_view list) : owner_(state.st_uid), group_(state.st_gid)
{
    if (list.size() <= sizeof(Header)) {
        // Mode 0640 becomes the entries 6, 4 and 0. They stand in the order of their tags, on
        // which ofUser relies.
        for (const auto& [tag, shift] : {std::pair{ACL_USER_OBJ, 6}, {ACL_GROUP_OBJ, 3}, {ACL_OTHER, 0}})
            entries_.push_back({uint16_t(tag), uint16_t(state.st_mode >> shift & 7), nobodyInParticular});
        return;
    }
    entries_.resize((list.size() - sizeof(Header)) / sizeof(Entry));
    std::memcpy(entries_.data(), list.data() + sizeof(Header), entries_.size() * sizeof(Entry));
    const auto mask = std::ranges::find(entries_, ACL_MASK, &Entry::e_tag);
    if (mask == entries_.end())
        return;
    // Copied before the erasure, which ends the iterator. With a mask of 5, a named user's 7
    // becomes 5, so from here on each entry says what it really grants.
    const uint16_t most = mask->e_perm;
    entries_.erase(mask);
    for (Entry& entry : entries_)
        if (hasMask(entry))
            entry.e_perm &= most;
}

std::optional<FileRights> FileRights::of(const std::string& nativePath)
{
    struct stat state;
    if (stat(nativePath.c_str(), &state) != 0)
        return std::nullopt;
    char list[longestList];
    const ssize_t size = getxattr(nativePath.c_str(), listName, list, sizeof list);
    // A size of -1, as where the disk knows no lists, becomes 0, and the constructor falls back on
    // the mode.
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

// The owner may write in any case: 0444 is handed on as 0644.
std::optional<FileRights> FileRights::beside(HANDLE file)
{
    const auto opened = findFile(file);
    auto rights = opened ? of(opened->descriptor) : std::nullopt;
    if (rights)
        rights->ofTag(ACL_USER_OBJ) |= ACL_WRITE;
    return rights;
}

// The tag must be among the entries, as nothing checks for the end. The reference holds only until
// entries_ changes, so not across a call of name.
uint16_t& FileRights::ofTag(int tag) { return std::ranges::find(entries_, tag, &Entry::e_tag)->e_perm; }

// As the kernel has it: who is named counts as that, then his groups count, and only who is in none of them is anybody.
int FileRights::ofUser(uid_t user) const
{
    // Empty means "in none of the groups", which differs from being in a group that may do
    // nothing: the latter gives 0 and never falls through to everybody's rights.
    std::optional<int> ofGroups;
    for (const auto& [tag, rights, id] : entries_) {
        // Returning at once is right because the entries are sorted by tag: owner and named users
        // come before the groups.
        if ((tag == ACL_USER_OBJ && user == owner_) || (tag == ACL_USER && user == id))
            return rights;
        if ((tag == ACL_GROUP_OBJ && isInGroup(user, group_)) || (tag == ACL_GROUP && isInGroup(user, id)))
            ofGroups = ofGroups.value_or(0) | rights;
    }
    // Everybody's entry has the highest tag once the mask is out, so it is the last one.
    return ofGroups.value_or(entries_.back().e_perm);
}

// The superuser and the owner pass whatever the entries say, even if the owner's own lacks the
// write bit.
bool FileRights::letWrite(uid_t user) const { return user == 0 || user == owner_ || ofUser(user) & ACL_WRITE; }

// Replaces an entry of the same tag and id, so that none is there twice.
void FileRights::name(int tag, uint32_t id, int rights)
{
    std::erase_if(entries_, [&](const Entry& entry) { return entry.e_tag == tag && entry.e_id == id; });
    entries_.push_back({uint16_t(tag), uint16_t(rights), id});
    std::ranges::sort(entries_, {}, &Entry::e_tag);  // the order that the kernel wants
}

bool FileRights::passOnTo(int descriptor) const
{
    // Only the superuser gives files away, and others only to groups of their own.
    if (fchown(descriptor, owner_, group_) != 0 && fchown(descriptor, uid_t(-1), group_) != 0) {
        // Both are named instead.
    }
    struct stat now;
    if (fstat(descriptor, &now) != 0)
        return false;
    // The copy gets the owner and group that the file really has now, so that ofUser below answers
    // for the new file and not for the old one.
    FileRights passed = *this;
    passed.owner_ = now.st_uid;
    passed.group_ = now.st_gid;
    const int ofOwner = passed.ofTag(ACL_USER_OBJ), ofAll = passed.ofTag(ACL_OTHER);
    int ofGroup = passed.ofTag(ACL_GROUP_OBJ);
    // The old group may also have been named in the list; both entries counted for its members, so
    // they are joined.
    for (const Entry& entry : entries_)
        ofGroup |= entry.e_tag == ACL_GROUP && entry.e_id == group_ ? entry.e_perm : 0;
    // The file stayed in another group, whose members were just anybody before. With 0640 that
    // group gets everybody's 0, and the old group is named with its 4. Where both have the same
    // rights, no entry is needed.
    if (passed.group_ != group_ && ofGroup != ofAll) {
        passed.ofTag(ACL_GROUP_OBJ) = uint16_t(ofAll);
        passed.name(ACL_GROUP, group_, ofGroup);
    }
    // Names the old owner if the file isn't his and his rights would come out differently. The
    // superuser needs no entry.
    if (owner_ != 0 && ofOwner != passed.ofUser(owner_))
        passed.name(ACL_USER, owner_, ofOwner);
    return passed.setFor(descriptor, now.st_mode);
}

bool FileRights::setFor(int descriptor, mode_t before)
{
    const mode_t mode = mode_t(ofTag(ACL_USER_OBJ) << 6 | ofTag(ACL_GROUP_OBJ) << 3 | ofTag(ACL_OTHER));
    // Three entries say no more than the mode does. Any further one needs a list, and that needs a
    // mask.
    if (entries_.size() > 3) {
        int most = 0;
        for (const Entry& entry : entries_)
            most |= hasMask(entry) ? entry.e_perm : 0;
        // The mask joins what it limits: a named user's 6 and a group's 4 make 6, so it takes
        // nothing from anybody. Sorting puts it before everybody's entry.
        name(ACL_MASK, nobodyInParticular, most);
        const Header header = {POSIX_ACL_XATTR_VERSION};
        std::string list(reinterpret_cast<const char*>(&header), sizeof header);
        list.append(reinterpret_cast<const char*>(entries_.data()), entries_.size() * sizeof(Entry));
        if (fsetxattr(descriptor, listName, list.data(), list.size(), 0) == 0)
            return true;
    }
    // The folder may have given it a list. Some disks know none, and some give all files the same rights.
    fremovexattr(descriptor, listName);
    // Without a list the named entries are lost and the three basic ones remain. A refused change
    // still counts as done if the file had this mode already.
    return fchmod(descriptor, mode) == 0 || (before & 0777) == mode;
}

// Does nothing if either handle has no open file or the rights can't be read, and the caller isn't
// told.
void PassOnRights(HANDLE from, HANDLE to)
{
    const auto rights = FileRights::beside(from);
    if (const auto file = findFile(to); rights && file)
        rights->passOnTo(file->descriptor);
}

}
