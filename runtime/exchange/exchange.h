// Pages and the texts of record fields on their way into the current book, and out of it.
#pragma once

#include "runtime/dialogs/commanddialogs.h"

#include <string_view>

namespace runtime {

// A whole book, or a range of its pages with or without their backgrounds.
enum class MergeOption : uint16_t { Book, PagesWithBackground, Pages };

#pragma GCC visibility push(default)

// An import that the user has ended fails with Status::Cancelled as the script error.

// The format holds the delimiter, or the widths of the fields.
bool ImportTextFile(std::string_view file, uint16_t recordType, std::string_view format, TextTransfer direction);
// What fails leaves no page.
bool MergeBookFile(VALUE book, MergeOption option, uint16_t firstPage, uint16_t lastPage);

#pragma GCC visibility pop

}
