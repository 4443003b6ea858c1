// Whole files to and from an FTP server.

#include "inet/inner/connections.h"

#include "common/guards.h"

namespace inet {

// Copies whole files to and from the server and compares a remote file with a local one. Both
// copies first make sure that no file object of this connection has an open handle, then do their
// work inside transferFile, which keeps a second transfer from starting during the first. The
// status record carries the outcome: steps record failures there, and the copying loop watches it
// to know when to stop.
bool CINetFtpConnection::fileObjectIsClosed()
{
    return std::ranges::none_of(ownedObjects(), [](const Pointer& file) { return file->GetHandle() != 0; })
        || status.set(Outcome::OwnsFileObject);
}

void CINetFtpConnection::getFile(const std::string& remote, const std::string& path, Overwrite overwrite)
{
    if (!mayWrite(path, overwrite) || !fileObjectIsClosed())
        return;
    transferFile([&] {
        // The search opens the connection if need be, so it must come before GetHandle is used
        // below. It also yields the size and time that receiveFile needs.
        const std::vector<FindData> found = search(remote);
        if (found.empty())
            return;
        const InternetHandle source(FtpOpenFile(GetHandle(), remote, GENERIC_READ, transferType_, context()));
        if (source)
            receiveFile(source, path, found.front().size, found.front().lastWrite);
        else
            status.recordLastError(Reply::Wanted);
    });
}

void CINetFtpConnection::putFile(const std::string& path, const std::string& remote)
{
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE) {
        status.recordLastError();
        return;
    }
    const AtExit closeFile([&] { CloseHandle(file); });
    if (!fileObjectIsClosed())
        return;
    transferFile([&] {
        if (!Open())
            return;
        // The upload may replace the current file, so its remembered size and date no longer
        // count.
        currentFileInfo_.reset();
        InternetHandle target(FtpOpenFile(GetHandle(), remote, GENERIC_WRITE, transferType_, context()));
        uint64_t total = 0;
        if (!target)
            status.recordLastError(Reply::Wanted);
        if (!target || !copyToServer(file, target, total))
            return;
        // The server says whether it has taken the file when that is closed.
        if (InternetCloseHandle(target.release()) || GetLastError() == ERROR_INVALID_HANDLE)
            notifyCopy(Notification::CopyComplete, {total});
        else
            status.recordLastError(Reply::Wanted);
    });
}

bool CINetFtpConnection::copyToServer(HANDLE file, HINTERNET target, uint64_t& total)
{
    const auto size = uint64_t(GetFileSize(file));
    std::vector<char> buffer(pieceBytes(target, InternetOption::WriteBufferSize));
    const Replaced<std::function<void()>> telling(tellProgress_, [&] {
        notifyCopy(Notification::CopyProgress, {total, size});
    });
    // A script told of the progress can stop the copy through the status record, so this is tested
    // before each piece.
    while (!status.failed()) {
        uint32_t count = 0;
        if (!ReadFile(file, buffer.data(), uint32_t(buffer.size()), &count))
            return status.recordLastError();
        if (count == 0)
            return true;
        // Counted before the write, so progress told meanwhile includes the piece in hand. With a
        // buffer of 4096, a file of 10000 bytes gives 4096, 8192 and 10000; the next read answers
        // 0 and ends the copy.
        total += count;
        if (InternetWriteFile(target, buffer.data(), count, &count))
            tellProgress_();
        else
            status.recordLastError(Reply::Wanted);
        WriteLog();
    }
    return false;
}

// False means either that the files differ or that the comparison failed; only the status record
// tells which.
bool CINetFtpConnection::isFileCurrent(const std::string& remote, const std::string& path)
{
    if ((remote + path).find_first_of("?*") != std::string::npos)
        return status.set(Outcome::WildCards);
    FindData local;
    if (!GetFileFacts(path, &local))
        return status.recordLastError();
    const std::vector<FindData> found = search(remote);
    return !found.empty() && found.front().size == local.size && found.front().lastWrite == local.lastWrite;
}

}
