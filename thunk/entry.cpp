// Which function of the entry does what: one row each, whose parameter says which record the caller has filled.

#include "thunk/entry.h"

#include "platform/image.h"
#include "platform/memory.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/window.h"
#include "thunk/inner/jobs.h"
#include "util/scriptdialogs.h"
#include "util/scriptfiles.h"

using namespace thunk;

namespace {

// Serves each request by looking up its function number in a table and running the work of the row
// found. The rows adapt functions with different parameters to one shape: they take the strings
// out of the record, call, and let the answer functions put the result back. The record's real
// type is not checked at run time, so number, row and record type must agree. The only state kept
// between calls is the clean-up procedure, which one request stores and the unloading of the
// library runs.
F32CleanUp cleanUp;

// Empty for 0; what is no letter for a number beyond Z.
std::string driveNumbered(uint16_t number)
{
    return number == 0 ? "" : std::string(1, number <= 26 ? char('A' + number - 1) : '?');
}

bool isUrl(const std::string& name) { return name.find("://") != name.npos; }

int longOrShortName(F32NameLength& record)
{
    return answerText(record, (record.isLong ? GetLongFileName32 : GetShortFileName32)(record.name.c_str(), true));
}

int fullName(F32NameForm& record)
{
    const std::string full = isUrl(record.name) ? record.name : GetFullPathName(record.name);
    if (full.empty())
        return fileCodeOfLastError();
    // A URL comes back complete even when only the last part is wanted. For "C:\Books\a.vlk" the
    // last separator is at 8, so the text from 9 on, "a.vlk", is the answer.
    return answerPath(record, record.whole || isUrl(full) ? full : full.substr(FindLastSeparator(full) + 1));
}

int answerWithin(F32Text& record, const std::string& path, FileCode failure)
{
    // The size includes the closing null: with the default of 261 a path of 260 characters still
    // fits. An empty path and one that is too long give the same code.
    return path.empty() || path.size() >= record.size ? int{failure} : answerPath(record, path);
}

int enterDirectory(F32Text& record)
{
    if (!SetCurrentDirectory(record.name))
        return fileCodeOfLastError();
    // The folder is read back after the change, so a relative name is answered with the full place
    // it led to. If the answer fails, the change of folder stays.
    return answerText(record, GetShortFileName32(GetCurrentDirectory().c_str(), true));
}

int search(F32Search& record)
{
    record.text = searchFile(record.folders, record.name, record.systemOrder);
    return record.text.empty() ? FILE_NOT_FOUND : FILE_DONE;
}

int checkDosName(F32Name& record)
{
    constexpr size_t longest = 128;
    if (record.name.empty())
        return FILE_NO_PATH;
    // 128 characters are still handed to the check; 129 are refused before it.
    return record.name.size() > longest ? FILE_LONG_DOS_NAME : CheckDosName(record.name.c_str());
}

template<auto indexOf> int filterIndex(F32FilterIndex& record)
{
    record.index = int16_t(indexOf(record.window));
    return record.index < 0 ? FILE_FAILED : FILE_DONE;
}

int runDialog(F32Dialog& record)
{
    // All four dialog rows come here, and only the function number tells them apart, so the
    // numbers of DialogFunction have to match those of F32Function.
    record.dialog.function = DialogFunction(record.function);
    runFileDialog16(&record.dialog);
    return record.dialog.result;
}

bool holdsRows(Addr32 bits, const F32Icon& icon, uint32_t bitsPerPixel)
{
    // Rows are padded to whole 16-bit words: 17 pixels of 1 bit take 32 / 16 * 2 = 4 bytes. A
    // negative width becomes a huge number here, but the tests below stop before it is used.
    const size_t rowBytes = (size_t(icon.width) * bitsPerPixel + 15) / 16 * 2;
    return icon.width > 0 && icon.height > 0 && InHeapBlock(bits, rowBytes * size_t(icon.height));
}

int setWindowIcon(F32Icon& record)
{
    if (!IsWindow(record.window))
        return FILE_BAD_HANDLE;
    // 1 is ICON_BIG and 0 is ICON_SMALL.
    const WPARAM big = !record.isSmall;
    if (!record.sets) {
        // The window lets go of the icon before it is destroyed, so it never draws with a dead
        // handle. The record's handle becomes 0, so that clearing again does not destroy it twice.
        SendMessage(record.window, WM_SETICON, big, 0);
        DestroyIcon(std::exchange(record.icon, 0));
        return FILE_DONE;
    }
    // Whatever has more than one bit is read as 32.
    const uint32_t depth = record.planes * record.bitsPerPixel == 1 ? 1 : 32;
    // CreateIcon reads both bitmaps through plain pointers and knows no end of them, so their
    // whole extent is checked first. A 32 by 32 picture of more than one bit needs 128 bytes a
    // row, 4096 in all.
    if (!holdsRows(record.mask, record, 1) || !holdsRows(record.picture, record, depth))
        return FILE_BAD_PARAMETER;
    record.icon = CreateIcon(0, record.width, record.height, record.planes, record.bitsPerPixel, PtrOf(record.mask),
                             PtrOf(record.picture));
    if (!record.icon)
        return fileCodeOfLastError();
    // The icon stays alive after this call. The caller keeps its handle in the record and brings
    // it back to have it cleared and destroyed.
    SendMessage(record.window, WM_SETICON, big, record.icon);
    return FILE_DONE;
}

int keepCleanUp(F32CleanUp& record)
{
    // The record is copied, so the caller's own may go away. A later call replaces the earlier
    // procedure.
    cleanUp = record;
    return FILE_DONE;
}

struct Job {
    // Wrapping the work in std::function lets the compiler deduce its result and record type. The
    // constructor below is the more specialized one for a std::function, so this call goes there
    // and not back to itself.
    template<class Work> Job(F32Function function, Work work) : Job(function, std::function(work)) {}

    template<class R, class Record> Job(F32Function function, std::function<R(Record&)> work)
        : function(function), run([work](F32Record& record) { return work(static_cast<Record&>(record)); })
    {
    }

    F32Function function;
    std::function<int(F32Record&)> run;
};

// For the functions of the utilities that take the name alone.
template<auto function> int withName(F32Name& record) { return function(record.name.c_str()); }
// The function returns either a number or a failure code in the same integer; answerNumber gets it
// unsorted.
template<auto function> int numberOfName(F32Number& record) { return answerNumber(record, withName<function>(record)); }
template<auto function> int textOfName(F32Text& record) { return answerText(record, function(record.name.c_str())); }

using F = F32Function;

// The order of rows has no meaning, but with two rows for one function only the first would run.
// SetDate hands its parts on as month, day, year, although the record holds the year first.
const Job jobs[] = {
    // Files.
    {F::CopyFile, [](F32TwoNames& r) { return CopyFile32(r.name.c_str(), r.target.c_str()); }},
    {F::MoveFile, [](F32TwoNames& r) { return MoveFile32(r.name.c_str(), r.target.c_str()); }},
    {F::RemoveFile, withName<RemoveFile32>},
    {F::FileExists, numberOfName<FileExists32>},
    {F::FileSize, numberOfName<GetFileSize32>},
    {F::Attributes, textOfName<GetFileAttributes32>},
    {F::SetAttributes, [](F32Attributes& r) { return SetFileAttributes32(r.name.c_str(), r.letters.c_str()); }},
    {F::FileDate, textOfName<GetFileDate32>},
    {F::FormattedFileDate,
     [](F32FormattedDate& r) { return answerText(r, GetFileDateEx32(r.name.c_str(), r.format.c_str())); }},
    {F::SetFileDate, [](F32FileDate& r) { return SetFileDate32(r.name.c_str(), r.time.c_str(), r.date.c_str()); }},
    {F::Version, [](F32Version& r) { return answerBlock(r.text, ReadVersionText(r.name.c_str(), r.folder.c_str())); }},
    {F::OpenFile, openFile},
    {F::FileStatus, fileStatus},

    // Names.
    {F::LongOrShortName, longOrShortName},
    {F::FullName, fullName},
    {F::FullPath, [](F32Text& r) { return answerWithin(r, GetFullPathName(r.name), FILE_NO_PATH); }},
    {F::CheckDosName, checkDosName},
    {F::MakePath, makePath},
    {F::SplitPath, splitPath},
    {F::SearchFile, search},

    // Folders.
    {F::CreateDirectory, withName<CreateDirectory32>},
    {F::RemoveDirectory, withName<RemoveDirectory32>},
    {F::EnterDirectory, enterDirectory},
    {F::ChangeDirectory, [](F32Name& r) { return SetCurrentDirectory(r.name) ? FILE_DONE : FILE_NO_PATH; }},
    {F::CurrentDirectory, [](F32Text& r) { return answerWithin(r, GetCurrentDirectory(), FILE_LONG_NAME); }},
    {F::List, [](F32List& r) { return answerList(r, GetFileList32(r.name.c_str())); }},
    {F::DirectoryList,
     [](F32List& r) { return answerList(r, GetDirectoryOnlyList32(r.name.c_str(), r.order.c_str())); }},
    {F::FileList,
     [](F32List& r) {
         return answerList(r, GetFileOnlyList32(r.name.c_str(), r.attributes.c_str(), r.order.c_str()));
     }},
    {F::FindFiles, findFiles},

    // Drives.
    {F::Drives, [](F32Text& r) { return answerLines(r, GetDriveList32()); }},
    {F::CdDrives, [](F32Text& r) { return answerLines(r, GetCDDriveList32()); }},
    {F::CurrentDrive, [](F32Text& r) { return answerText(r, GetCurrentDrive32()); }},
    {F::SetDrive,
     [](F32Drive& r) {
         // Whatever goes wrong, the caller gets the one code FILE_GENERAL.
         return SetCurrentDrive32(driveNumbered(r.drive).c_str()) == FILE_DONE ? FILE_DONE : FILE_GENERAL;
     }},
    {F::DirectoryOfDrive,
     [](F32Drive& r) { return answerText(r, GetCurrentDirectory32(driveNumbered(r.drive).c_str())); }},
    {F::DriveKind, numberOfName<driveKindOf>},
    {F::IsCdDrive, numberOfName<IsCDDrive32>},
    {F::IsDosDrive, numberOfName<IsDOSDrive32>},
    {F::FreeSpace, numberOfName<GetFreeDiskSpace32>},
    {F::VolumeName, textOfName<GetVolumeName32>},

    // Dialogs.
    {F::OpenDialog, runDialog},
    {F::SaveDialog, runDialog},
    {F::ExplorerOpenDialog, runDialog},
    {F::ExplorerSaveDialog, runDialog},
    {F::OpenFilterIndex, filterIndex<GetOpenFileDlgFilterIndex32>},
    {F::SaveFilterIndex, filterIndex<GetSaveAsDlgFilterIndex32>},

    // The machine.
    {F::Environment, [](F32Buffer& r) { return answerBuffer(r, GetDOSEnvironmentString32(r.name.c_str())); }},
    {F::SetDate, [](F32Clock& r) { return SetSystemDate32(r.parts[1], r.parts[2], r.parts[0]); }},
    {F::SetTime, [](F32Clock& r) { return SetSystemTime32(r.parts[0], r.parts[1], r.parts[2]); }},
    {F::WindowIcon, setWindowIcon},
    {F::ArrowCursor, [](F32Cursor& r) { return SetSystemCursor32(r.shape); }},
    {F::KeepCleanUp, keepCleanUp},
};

}

int F32EntryAPI(F32Record* record)
{
    const Job* const job = std::ranges::find(jobs, record->function, &Job::function);
    // The result is left alone, and a fresh record already holds FILE_DONE there. Only the return
    // value of 0 tells that nothing ran.
    if (job == std::end(jobs))
        return 0;
    record->result = int16_t(job->run(*record));
    return record->result == FILE_DONE;
}

int ThunkEntry(HMODULE, uint32_t reason)
{
    // The procedure is taken out before it is called, so a second detach finds nothing to run.
    if (reason == DLL_PROCESS_DETACH && cleanUp.procedure)
        std::exchange(cleanUp.procedure, nullptr)(cleanUp.argument);
    return 1;
}
