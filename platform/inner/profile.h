// The text of a profile file: sections of "key=value" lines among comments.
//
// A section that stands there twice is read as one, the first line of a key
// counts. Changes touch the line that they are about.
#pragma once

#include "platform/types.h"

#include <optional>
#include <vector>

namespace platform {

class Profile {
public:
    explicit Profile(std::string text = {}) : text_(std::move(text)) {}
    // Empty when there is no such file; nothing, with the last error set, when it can't be read.
    static std::optional<Profile> read(const std::string& nativePath);
    static Profile load(const std::string& nativePath) { return read(nativePath).value_or(Profile()); }

    const std::string& text() const { return text_; }

    std::optional<std::string_view> find(std::string_view section, std::string_view key) const;
    std::vector<std::string> sections() const;
    std::vector<std::string> keys(std::string_view section) const;

    void set(std::string_view section, std::string_view key, std::string_view value);
    void remove(std::string_view section, std::string_view key);
    void removeSection(std::string_view section);

private:
    std::string text_;
};

// Equal but for letter case.
bool sameLetters(std::string_view a, std::string_view b);

}
