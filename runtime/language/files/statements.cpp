// openFile, readFile, writeFile and their relatives. What a script may want to test it finds in sysError.

#include "base/store/extensionfiles.h"
#include "pcode/routinecalls.h"
#include "runtime/exchange/textfiles.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"
#include "runtime/machine/storerequests.h"

namespace runtime {
namespace {

// Without an outcome it is always an error; with both, an error only where no script runs that could look.
struct Report {
    FileResult result;
    std::optional<ErrorCode> error;
    std::optional<Outcome> outcome;
};

const Report reports[] = {
    {FileResult::Done, {}, Outcome::Done},
    {FileResult::NoSuchFile, ScriptError::FileNotFound, Outcome::NoSuchFile},
    {FileResult::ReadOnly, ScriptError::FileReadOnly, Outcome::ReadOnly},
    {FileResult::DiskFull, Status::DiskFull, {}},
    {FileResult::EndOfFile, ScriptError::EndOfFile, Outcome::EndOfFile},
    {FileResult::InUse, ScriptError::FileInUse, {}},
    {FileResult::Failed, ScriptError::FileFailed, {}},
    {FileResult::NoMemory, ScriptError::NoMemory, {}},
    {FileResult::TooManyFiles, ScriptError::TooManyFiles, {}},
    {FileResult::BadName, ScriptError::BadFileName, Outcome::InvalidFileName},
    {FileResult::TooLong, ScriptError::StringTooLong, {}},
    {FileResult::BadPosition, {}, Outcome::InvalidSeekPosition},
};

template<class Work> void withReport(std::string_view name, Work work, FileAction action = FileAction::Other)
{
    work();
    ReportFileResult(action, std::string(name).c_str());
}

template<bool create> void openFile(std::string_view name)
{
    FileRecord file;
    withReport(name, [&] { OpenFileRecord(&file, name, create); });
}

void closeFile(std::string_view name)
{
    withReport(
        name, [&] { CloseFileRecord(findFileRecord(name)); }, FileAction::Close);
}

void writeFile(std::string_view name, std::string_view text)
{
    withReport(name, [&] { WriteFileText(findFileRecord(name), text, false, false); });
}

VALUE readFile(std::string_view name, size_t count, std::optional<std::string_view> terminator)
{
    std::optional<std::string> text;
    withReport(name, [&] { text = readFileText(findFileToRead(name), count, terminator); });
    return text ? textValue(*text) : emptyValue;
}

VALUE readFileTo(std::string_view terminator, std::string_view name) { return readFile(name, SIZE_MAX, terminator); }
VALUE readFileFor(uint16_t count, std::string_view name) { return readFile(name, count, {}); }

VALUE seek(uint16_t origin, int32_t offset, std::string_view name)
{
    std::optional<int64_t> position;
    withReport(name, [&] { position = seekFile(findFileRecord(name), SeekOrigin(origin), offset); });
    return position ? longValue(*position) : emptyValue;
}

uint16_t getFileNumber(std::string_view name)
{
    const FileRecord file = findFileRecord(name);
    if (!file)
        raiseError(SeverityText, ScriptError::FileNotFound, std::string(name).c_str());
    return file;
}

}

BUILTIN(OpenFile, openFile<false>)
BUILTIN(CreateFile, openFile<true>)
BUILTIN(CloseFile, closeFile)
BUILTIN(WriteFile, writeFile)
BUILTIN(ReadFileTo, readFileTo)
BUILTIN(ReadFileFor, readFileFor)
BUILTIN(SeekFile, seek)
BUILTIN(GetFileNumber, getFileNumber)

void ReportFileResult(FileAction action, const char* name)
{
    const Report& report = *std::ranges::find(reports, fileResult, &Report::result);
    if (report.error && (!report.outcome || environment.frame == environment.idleLevel))
        raiseError(SeverityText, *report.error, name);
    else if (fileResult == FileResult::NoSuchFile && action == FileAction::Close)
        reportOutcome(Outcome::FileNotOpen);
    else
        reportOutcome(*report.outcome);
}

ARG FileServiceRequest(FileRequest* request)
{
    const auto file = FileRecord(request->file);
    const auto count = uint16_t(request->count);
    switch (request->kind) {
    case FileRequest::Read:
        return ARG(readFileBytes(file, static_cast<char*>(request->bytes), count));
    case FileRequest::Write:
        return WriteFileText(file, {static_cast<const char*>(request->bytes), count}, true, false) ? count : 0;
    case FileRequest::Seek: {
        const SeekOrigin origin = request->flags & FileRequest::FromCurrent ? SeekOrigin::Current
            : request->flags & FileRequest::FromEnd                         ? SeekOrigin::End
                                                                            : SeekOrigin::Start;
        return ARG(seekFile(file, origin, request->count).value_or(0));
    }
    }
    return 0;
}

}
