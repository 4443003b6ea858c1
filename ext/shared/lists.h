// The two forms in which scripts keep a collection in a text.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#pragma GCC visibility push(default)

namespace ext {

constexpr std::string_view lineEnd = "\r\n";

// Each answers at least one part. A comma between double quotes doesn't separate; quotes and blanks stay.
std::vector<std::string_view> itemsOf(std::string_view list);
std::vector<std::string_view> partsOf(std::string_view text, std::string_view separator);
inline std::vector<std::string_view> linesOf(std::string_view text) { return partsOf(text, lineEnd); }

// Of texts that each end with a NUL, up to the first empty one.
std::vector<std::string_view> namesOf(std::string_view block);

std::string joined(std::span<const std::string_view> parts, std::string_view separator);

}

#pragma GCC visibility pop
