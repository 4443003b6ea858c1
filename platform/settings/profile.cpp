// Profile files: reading, and changing single lines under a lock.

#include "platform/inner/profile.h"

#include "platform/companionfile.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/inner/made.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <cstring>
#include <fcntl.h>
#include <map>
#include <memory>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>

namespace platform {
namespace {

std::string_view trimmed(std::string_view text)
{
    const auto blank = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
    while (!text.empty() && blank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && blank(text.back()))
        text.remove_suffix(1);
    return text;
}

// Goes through a profile line by line and knows the section it is in.
struct Lines {
    explicit Lines(std::string_view all) : text(all) {}

    std::string_view text;
    size_t start = 0, end = 0;  // of the line, with its end mark
    std::string_view section;
    std::string_view key, value;  // of a "key=value" line
    bool header = false;
    bool inside = false;  // a section has begun

    bool next()
    {
        if (end == text.size())
            return false;
        start = end;
        end = std::min(text.find('\n', start), text.size() - 1) + 1;
        const std::string_view line = trimmed(text.substr(start, end - start));
        header = line.starts_with('[');
        key = value = {};
        inside = inside || header;
        if (header)
            section = trimmed(line.substr(1, std::min(FindSeparator(line, 0, "]"), line.size()) - 1));
        const size_t equals = line.find('=');
        if (!header && !line.starts_with(';') && equals != line.npos) {
            key = trimmed(line.substr(0, equals));
            value = trimmed(line.substr(equals + 1));
        }
        return true;
    }

    // Blanks around names don't count, in the file or in what is asked for.
    bool isIn(std::string_view name) const { return inside && sameLetters(section, trimmed(name)); }
    bool sets(std::string_view name) const { return !key.empty() && sameLetters(key, trimmed(name)); }
    bool blank() const { return trimmed(text.substr(start, end - start)).empty(); }
};

std::string_view unquoted(std::string_view value)
{
    if (value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front())
        return value.substr(1, value.size() - 2);
    return value;
}

void addName(std::vector<std::string>& names, std::string_view name)
{
    for (const std::string& known : names)
        if (sameLetters(known, name))
            return;
    names.emplace_back(name);
}

std::string joined(const std::vector<std::string>& names)
{
    std::string list;
    for (const std::string& name : names)
        list += name + '\0';
    return list;
}

std::string pathOf(const char* file)
{
    const std::string_view name = file ? file : "win.ini";
    if (FindLastSeparator(name) != name.npos)
        return std::string(name);
    return GetWindowsDirectory() + "\\" + std::string(name);
}

// What the disk tells of a file or folder. Whatever changes in it changes this
// too, unless it does so within a tick of the disk's clock.
struct Mark {
    dev_t device = 0;
    ino_t node = 0;  // 0: there is none
    off_t size = 0;
    int64_t written = 0, changed = 0;  // ns

    static Mark of(const std::string& nativePath)
    {
        const auto nanoseconds = [](const timespec& time) {
            return int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
        };
        struct stat state;
        if (stat(nativePath.c_str(), &state) != 0)
            return {};
        return {state.st_dev, state.st_ino, state.st_size, nanoseconds(state.st_mtim), nanoseconds(state.st_ctim)};
    }
    bool operator==(const Mark&) const = default;

    // The next change will show. Some disks count in steps of 2 s.
    bool isSettled() const
    {
        timespec now;
        clock_gettime(CLOCK_REALTIME, &now);
        return node != 0 && written / 1'000'000'000 + 3 < now.tv_sec;
    }
};

// The file if it is there, else the folder that would get it, or get the first
// missing folder on the way to it.
std::string placeToWatch(std::string_view path, const std::string& native)
{
    if (Mark::of(native).node)
        return native;
    for (size_t end = path.find_last_of("\\/"); end != path.npos && end > 0; end = path.find_last_of("\\/", end - 1))
        if (std::string folder = NativePath(path.substr(0, end + 1)); Mark::of(folder).node)
            return folder;
    return {};
}

// Settings are read often and from many places, most of which have no file.
// Profiles are kept until the disk shows a change.
class RecentProfiles {
public:
    std::shared_ptr<const Profile> read(const std::string& path)
    {
        const std::lock_guard hold(lock_);
        const auto known = profiles_.find(path);
        if (known != profiles_.end() && Mark::of(known->second.place) == known->second.mark)
            return known->second.profile;

        const std::string native = NativePath(path);
        Kept kept{.place = placeToWatch(path, native), .mark = {}, .profile = nullptr};
        kept.mark = Mark::of(kept.place);
        kept.profile = std::make_shared<Profile>(Profile::load(native));
        const bool isFull = path.find(':') == 1 && path.size() > 2 && (path[2] == '\\' || path[2] == '/');
        if (known != profiles_.end())
            profiles_.erase(known);
        if (profiles_.size() == mostKept)
            profiles_.clear();
        if (isFull && kept.mark.isSettled())
            profiles_[path] = kept;
        return kept.profile;
    }

private:
    struct Kept {
        std::string place;  // native
        Mark mark;
        std::shared_ptr<const Profile> profile;
    };
    static constexpr size_t mostKept = 100;

    std::mutex lock_;
    std::unordered_map<std::string, Kept> profiles_;
};

std::shared_ptr<const Profile> profileAt(const char* file)
{
    static RecentProfiles recent;
    return recent.read(pathOf(file));
}

// A list of names ends with a second NUL, also when it is cut.
uint32_t handOver(const std::string& text, bool list, char* buffer, uint32_t size)
{
    if (!list || !buffer || size < 2)
        return uint32_t(CopyText(buffer, size, text));
    const bool fits = text.size() < size;
    const uint32_t length = fits ? uint32_t(text.size()) : size - 2;
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
    if (!fits || length == 0)
        buffer[length + 1] = 0;
    return length;
}

// What the layer makes itself for the user's profile.
struct Offers {
    std::mutex lock;
    struct Offer {
        std::function<std::map<std::string, std::string>()> values;
        const char* onlyKey;
    };
    std::map<std::string, Offer> sections;  // names in lower case
};

Offers& offers()
{
    static Offers all;
    return all;
}

std::map<std::string, std::string> offered(const char* section, const char* key = nullptr)
{
    std::function<std::map<std::string, std::string>()> values;
    {
        std::lock_guard hold(offers().lock);
        const auto found = offers().sections.find(CharLower(std::string_view(section)));
        if (found != offers().sections.end()
            && (!key || !found->second.onlyKey || sameLetters(key, found->second.onlyKey)))
            values = found->second.values;
    }
    return values ? values() : std::map<std::string, std::string>();
}

// Keeps other writers of a folder's profiles away, on other computers too: network disks hand on locks of bytes, but
// none of folders. The locked file is there only meanwhile, since a profile itself is replaced.
class ProfileLock {
public:
    explicit ProfileLock(const std::string& profile)
        : path_(profile.substr(0, profile.rfind('/') + 1) + ".settings-lock")
    {
        // Not for ever: somebody may have a file of that name himself.
        for (int attempt = 0; attempt < 10000 && (file_ = openOrMake()) >= 0 && !lock(); attempt++) {
            close(file_);
            file_ = -1;
        }
    }
    ~ProfileLock()
    {
        // The mark tells those who wait for it that they need another. Links wouldn't: a network disk keeps the file
        // under another name.
        if (file_ < 0)
            return;
        if (unlink(path_.c_str()) == 0 && ftruncate(file_, 1) != 0) {
            // On a disk that can't do even that, two may write at once.
        }
        close(file_);
    }
    ProfileLock(const ProfileLock&) = delete;
    ProfileLock& operator=(const ProfileLock&) = delete;

private:
    // -1 in a folder that takes no files: nobody replaces a profile there.
    int openOrMake() const
    {
        for (int attempt = 0; attempt < 1000; attempt++) {
            int file = open(path_.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
            if (file < 0 && errno == ENOENT) {
                file = open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
                if (file >= 0)
                    fchmod(file, 0666);  // whatever the user's mask keeps from others
                else if (errno != EEXIST && errno != ENOENT)
                    return -1;
            }
            if (file >= 0)
                return file;
            usleep(1000);  // somebody is just making or removing it
        }
        return -1;
    }
    bool lock() const
    {
        struct flock all = {};
        all.l_type = F_WRLCK;
        all.l_whence = SEEK_SET;
        // Whoever takes ten seconds has been stopped, or wants to keep others from their settings.
        for (int attempt = 0; attempt < 10'000 && fcntl(file_, F_OFD_SETLK, &all) != 0
             && (errno == EAGAIN || errno == EACCES || errno == EINTR);
             attempt++)
            usleep(1000);
        struct stat state;
        return fstat(file_, &state) == 0 && state.st_size == 0;
    }

    const std::string path_;
    int file_ = -1;
};

bool changeProfile(const std::string& path, const char* section, const char* key, const char* value)
{
    // One that can't be read isn't replaced: it may hold other people's settings.
    std::optional<Profile> profile = Profile::read(NativePath(path));
    if (!profile)
        return false;
    const std::string before = profile->text();
    if (!key)
        profile->removeSection(section);
    else if (!value)
        profile->remove(section, key);
    else
        profile->set(section, key, value);
    if (profile->text() == before)
        return true;
    // "a=b" and ";a" are no names: nobody would find them again.
    if (key && value && !profile->find(section, key)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    return ReplaceFile(path, [&](HANDLE handle) {
        uint32_t done = 0;
        return WriteFile(handle, profile->text().data(), uint32_t(profile->text().size()), &done);
    });
}

}

bool sameLetters(std::string_view a, std::string_view b)
{
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return CharLower(x) == CharLower(y); });
}

std::optional<Profile> Profile::read(const std::string& nativePath)
{
    const int file = open(nativePath.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (file < 0 && errno == ENOENT)
        return Profile();
    std::string text;
    ssize_t part = file < 0 ? -1 : 0;
    struct stat state;
    if (file >= 0 && fstat(file, &state) == 0 && S_ISREG(state.st_mode)) {
        text.resize(size_t(state.st_size));
        size_t done = 0;
        while (done < text.size() && (part = ::read(file, text.data() + done, text.size() - done)) > 0)
            done += size_t(part);
        text.resize(done);
    }
    if (part < 0)
        SetLastError(ErrorOf(errno));
    if (file >= 0)
        close(file);
    return part < 0 ? std::nullopt : std::optional(Profile(std::move(text)));
}

std::optional<std::string_view> Profile::find(std::string_view section, std::string_view key) const
{
    for (Lines lines(text_); lines.next();)
        if (lines.sets(key) && lines.isIn(section))
            return lines.value;
    return std::nullopt;
}

std::vector<std::string> Profile::sections() const
{
    std::vector<std::string> names;
    for (Lines lines(text_); lines.next();)
        if (lines.header)
            addName(names, lines.section);
    return names;
}

std::vector<std::string> Profile::keys(std::string_view section) const
{
    std::vector<std::string> names;
    for (Lines lines(text_); lines.next();)
        if (!lines.key.empty() && lines.isIn(section))
            addName(names, lines.key);
    return names;
}

void Profile::set(std::string_view section, std::string_view key, std::string_view value)
{
    const std::string_view lineEnd = text_.empty() || text_.find("\r\n") != text_.npos ? "\r\n" : "\n";
    size_t place = text_.npos;  // behind the first such section's last line
    bool first = true;
    for (Lines lines(text_); lines.next();) {
        if (lines.header)
            first = place == text_.npos;
        if (!lines.isIn(section))
            continue;
        if (lines.sets(key)) {
            const size_t from =
                lines.value.empty() ? text_.find('=', lines.start) + 1 : size_t(lines.value.data() - text_.data());
            text_.replace(from, lines.value.size(), std::string(value));
            return;
        }
        if (first && !lines.blank())
            place = lines.end;
    }
    std::string line = std::string(key) + "=" + std::string(value) + std::string(lineEnd);
    if (place == text_.npos) {
        line = "[" + std::string(section) + "]" + std::string(lineEnd) + line;
        place = text_.size();
    }
    if (place != 0 && text_[place - 1] != '\n')
        line.insert(0, lineEnd);
    text_.insert(place, line);
}

void Profile::remove(std::string_view section, std::string_view key)
{
    for (Lines lines(text_); lines.next();) {
        if (lines.sets(key) && lines.isIn(section)) {
            text_.erase(lines.start, lines.end - lines.start);
            return remove(section, key);  // another one would count now
        }
    }
}

void Profile::removeSection(std::string_view section)
{
    std::string rest;
    for (Lines lines(text_); lines.next();)
        if (!lines.isIn(section))
            rest.append(text_, lines.start, lines.end - lines.start);
    text_ = std::move(rest);
}

std::string GetPrivateProfileString(const char* section, const char* key, const char* otherwise, const char* file)
{
    const std::shared_ptr<const Profile> profile = profileAt(file);
    if (!section)
        return joined(profile->sections());
    if (!key)
        return joined(profile->keys(section));
    if (const auto value = profile->find(section, key))
        return std::string(unquoted(*value));
    return otherwise ? otherwise : "";
}

uint32_t GetPrivateProfileString(const char* section, const char* key, const char* otherwise, char* buffer,
                                 uint32_t size, const char* file)
{
    return handOver(GetPrivateProfileString(section, key, otherwise, file), !section || !key, buffer, size);
}

int GetPrivateProfileInt(const char* section, const char* key, int otherwise, const char* file)
{
    if (!section || !key)
        return otherwise;
    const std::shared_ptr<const Profile> profile = profileAt(file);
    const auto value = profile->find(section, key);
    return value ? IntegerOfText(unquoted(*value), 10, nullptr, Excess::LowBits) : otherwise;
}

bool WritePrivateProfileString(const char* section, const char* key, const char* value, const char* file)
{
    if (!section)
        return true;  // there is nothing kept back to be written
    // A line end would start a line of its own, perhaps another setting.
    for (const char* const text : {section, key, value}) {
        if (text && std::strpbrk(text, "\r\n")) {
            SetLastError(ERROR_INVALID_PARAMETER);
            return false;
        }
    }
    const std::string path = pathOf(file);
    const std::string native = NativePath(path);
    if (native.empty())
        return false;
    if (access(native.substr(0, native.rfind('/') + 1).c_str(), F_OK) != 0) {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return false;
    }
    const ProfileLock lock(NativePath(PathBehindLinks(path)));
    // Somebody may be reading or copying it just now.
    return TryWhileInUse([&] { return changeProfile(path, section, key, value); });
}

void OfferProfile(const char* section, std::function<std::map<std::string, std::string>()> values, const char* onlyKey)
{
    std::lock_guard hold(offers().lock);
    offers().sections[CharLower(std::string_view(section))] = {std::move(values), onlyKey};
}

std::string GetProfileString(const char* section, const char* key, const char* otherwise)
{
    const std::shared_ptr<const Profile> profile = profileAt(nullptr);
    if (!section) {
        std::vector<std::string> names = profile->sections();
        std::lock_guard hold(offers().lock);
        for (const auto& [name, values] : offers().sections)
            addName(names, name);
        return joined(names);
    }
    if (!key) {
        std::vector<std::string> names = profile->keys(section);
        for (const auto& [name, value] : offered(section))
            addName(names, name);
        return joined(names);
    }
    if (const auto value = profile->find(section, key))
        return std::string(unquoted(*value));
    for (const auto& [name, value] : offered(section, key))
        if (sameLetters(name, key))
            return value;
    return otherwise ? otherwise : "";
}

uint32_t GetProfileString(const char* section, const char* key, const char* otherwise, char* buffer, uint32_t size)
{
    return handOver(GetProfileString(section, key, otherwise), !section || !key, buffer, size);
}

int GetProfileInt(const char* section, const char* key, int otherwise)
{
    if (!section || !key)
        return otherwise;
    return IntegerOfText(GetProfileString(section, key, std::to_string(otherwise).c_str()), 10, nullptr,
                         Excess::LowBits);
}

bool WriteProfileString(const char* section, const char* key, const char* value)
{
    return WritePrivateProfileString(section, key, value, nullptr);
}

std::string LayerSetting(const char* section, const char* key, const char* otherwise)
{
    // Read once: every start of a program asks for dozens of them.
    static const Profile profiles[] = {Profile::load(FolderPath(Folder::Roaming) + "/Vellumia/platform.ini"),
                                       Profile::load(FolderPath(Folder::Program) + "/platform.ini")};
    for (const Profile& profile : profiles)
        if (const auto value = profile.find(section, key))
            return std::string(unquoted(*value));
    return otherwise;
}

std::string ServersOfUser() { return LayerSetting("Servers", "Trusted", ""); }

}
