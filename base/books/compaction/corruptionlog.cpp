// The corruption log: a head that names the book, then a line for each finding.

#include "base/books/inner/corruptionlog.h"

#include "base/model/context.h"
#include "base/store/classtable.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/text.h"
#include "platform/time.h"
#include "util/config.h"
#include "util/language.h"

namespace base {
namespace {

enum class Text : uint16_t {
    BadObjectType = 230,
    LineFormat,
    Unreadable,
    BadOffset,
    BadHandle,
    BadResource,
    BadHugeData,
    BadValue,
    InternalError,
    Warning,
    UnknownError,
    Untitled,
    BoxCaption,
    BoxFormat,
    HeadFormat,
    Extension,
};

// By WalkFinding.
constexpr Text findingTexts[] = {Text::InternalError, Text::Unreadable,  Text::BadOffset, Text::BadHandle,
                                 Text::BadResource,   Text::BadHugeData, Text::BadValue,  Text::UnknownError,
                                 Text::InternalError, Text::Warning};

Result<std::string> load(Text id)
{
    std::string text = localizedString(uint32_t(id));
    if (text.empty())
        return Status::TextMissing;
    return text;
}

Result<std::string> classNameOf(OP record)
{
    if (!record)
        return std::string("No Object");
    if (classOf(record) == ObjectClass::MemoryBlock)
        return std::string("MEMBLOCK");
    const CLASSENTRY* const entry = ClassRowOfObject(record).entry;
    const char* const name = entry ? entry->text(entry->name) : nullptr;
    return name && *name ? std::string(name) : load(Text::BadObjectType);
}

// "Sat Mar 07 09:05:00 2026", in every language.
Result<std::string> timeOfChange(HANDLE book)
{
    constexpr const char* days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    FILETIME written, local;
    SYSTEMTIME t;
    if (!GetFileTime(book, nullptr, nullptr, &written) || !FileTimeToLocalFileTime(&written, &local)
        || !FileTimeToSystemTime(&local, &t))
        return Status::ReadFailed;
    return Format("%s %s %02d %02d:%02d:%02d %04d", days[t.wDayOfWeek], months[t.wMonth - 1], t.wDay, t.wHour,
                  t.wMinute, t.wSecond, t.wYear);
}

Status askToReplace(const std::string& path)
{
    if (GetVlkIniProfileInt("Vellumia", "AlwaysOverwriteCorruptionLog", 0) != 0)
        return Status::Ok;
    TRY_SET(const std::string format, load(Text::BoxFormat));
    TRY_SET(const std::string caption, load(Text::BoxCaption));
    const SavedContext saved;
    const int chosen = MessageBox(GetActiveWindow(), Format(format, path.c_str()).c_str(), caption.c_str(),
                                  MB_OKCANCEL | MB_ICONHAND | MB_SYSTEMMODAL);
    return chosen == IDOK ? Status::Ok : Status::Cancelled;
}

}

Result<HANDLE> CorruptionLogOpen(const ObjFileRecord& file)
{
    TRY_SET(const std::string book, file.book ? std::string(file.book->path) : load(Text::Untitled));
    TRY_SET(const std::string extension, load(Text::Extension));
    const std::string name = book.substr(0, extensionDot(book)) + "." + extension;
    const std::string path = GetFullPathName(name);
    if (name.size() >= MAX_PATH)
        return Status::BadArgument;
    if (findOpen(path))  // a book that is called like a log
        return Status::WriteFailed;
    TRY_SET(const std::string changed, file.book ? timeOfChange(file.book->file) : std::string());
    TRY_SET(const std::string format, load(Text::HeadFormat));
    const std::string head = Format(format, book.c_str(), changed.c_str());

    const bool existed = GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES;
    if (existed)
        TRY(askToReplace(path));
    const HANDLE log = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, CREATE_ALWAYS);
    if (log == INVALID_HANDLE_VALUE)
        return Status::WriteFailed;
    if (CorruptionLogWrite(log, head) == Status::Ok)
        return log;
    CloseHandle(log);
    if (!existed)
        DeleteFile(path);
    return Status::WriteFailed;
}

Status CorruptionLogWrite(HANDLE log, std::string_view text)
{
    uint32_t done = 0;
    return WriteFile(log, text.data(), uint32_t(text.size()), &done) && done == text.size() ? Status::Ok
                                                                                            : Status::Damaged;
}

Result<std::string> corruptionLine(OP record, const WALKCTX& finding)
{
    const auto kind = size_t(finding.errorKind);
    TRY_SET(const std::string format, load(Text::LineFormat));
    TRY_SET(const std::string what, load(kind < std::size(findingTexts) ? findingTexts[kind] : Text::UnknownError));
    TRY_SET(const std::string where, classNameOf(record));
    return Format(format, what.c_str(), where.c_str(), int32_t(finding.data), finding.data,
                  finding.structureName ? finding.structureName : "");
}

}
