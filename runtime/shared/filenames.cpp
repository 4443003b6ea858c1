// Parts of file names. Both slashes and the colon of a drive end a folder.

#include "runtime/shared/filenames.h"

#include "common/types.h"
#include "platform/separators.h"

namespace runtime {

PathParts SplitPath(std::string_view path)
{
    const size_t name = FindLastSeparator(path) + 1;
    return {std::string(path.substr(0, name)), std::string(path.substr(name))};
}

std::string ChangeFileExtension(std::string_view name, std::string_view extension)
{
    // Dots at either end of a name begin no extension.
    const std::string file = SplitPath(name).name;
    const size_t first = file.find_first_not_of('.'), last = file.find_last_not_of('.');
    const bool hasExtension = first != file.npos && file.find('.', first) < last;
    return std::string(name) + std::string(hasExtension ? "" : extension);
}

}
