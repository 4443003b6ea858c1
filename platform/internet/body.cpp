// Reading what a server sends, from any place. What has been passed comes from the spool;
// where there is none, it is fetched once more.

#include "platform/internet/inner/transfer.h"

#include "platform/download.h"

namespace platform {

namespace internet {
namespace {

// The run-time folder lies in memory on most machines.
constexpr uint64_t largestUnaskedCopy = 8 << 20;

// A missing header leaves an empty line, so one that appears or vanishes counts as a change, too.
// Status 200 with only a length of 512 gives "200", "512" and two empty lines.
std::string versionIn(std::string_view headers)
{
    std::string version = std::to_string(statusCodeIn(headers));
    for (const char* const name : {"Content-Length", "Last-Modified", "ETag"})
        version.append("\n").append(headerIn(headers, name).value_or(""));
    return version;
}

}

// Starts from the first byte but leaves position alone: read then fetches and passes over pieces
// until it is back at that place.
bool Body::open()
{
    if (transfer)
        transfer->stop();
    const std::shared_ptr<Transfer> started = makeTransfer();
    if (!started)
        return false;
    transfer = started;
    piece_.clear();
    pieceStart_ = 0;
    complete_ = false;
    spool_.reset();
    if (!(flags & INTERNET_FLAG_NO_CACHE_WRITE))
        spool_.emplace();
    return started->awaitAnswer();
}

bool Body::fetchPiece(size_t wanted)
{
    // A pointer of its own keeps the transfer alive if the member changes during the wait.
    const std::shared_ptr<Transfer> running = transfer;
    if (!running)
        return failure(ERROR_INTERNET_INVALID_OPERATION);
    const bool waits = running->received.empty();
    if (!running->awaitBytes(wanted))
        return false;
    // Must come before the swap, as it needs the size of the old piece: from 0 with 4096 bytes,
    // the next piece starts at 4096. An empty new piece means the end.
    pieceStart_ += piece_.size();
    piece_.swap(running->received);
    running->received.clear();
    complete_ = piece_.empty();

    const bool needsFile = flags & INTERNET_FLAG_NEED_FILE;
    // Without the copy, a later step back costs a new transfer by fetchAgain. Exactly 8 MiB is
    // still kept.
    if (!needsFile && pieceStart_ + piece_.size() > largestUnaskedCopy)
        spool_.reset();
    // Only a complete answer without an error status is stored under its URL; until then each
    // piece is appended.
    const bool stores = complete_ && statusCodeIn(running->headers) < HTTP_STATUS_FIRST_ERROR;
    if (spool_ && !(stores ? spool_->storeAs(url, running->redirectedTo()) : spool_->append(piece_)))
        spool_.reset();
    if (needsFile && !spool_) {
        running->stop();
        return failure(ERROR_INTERNET_UNABLE_TO_CACHE_FILE);
    }
    if (waits && !complete_ && type == InternetHandleType::HttpRequest) {
        const auto bytes = uint32_t(piece_.size());
        report({InternetStatus::Receiving});
        report({.status = InternetStatus::Received, .number = bytes});
    }
    return !closed || failure(ERROR_INVALID_HANDLE);
}

// Another version, or a page that tells of an error, would be read as part of the first.
bool Body::fetchAgain()
{
    // Taken before open(), which replaces the transfer and its headers.
    const std::string version = transfer ? versionIn(transfer->headers) : "";
    const bool opened = open();
    if (opened && transfer && versionIn(transfer->headers) == version)
        return true;
    const uint32_t error = opened ? ERROR_HTTP_INVALID_SERVER_RESPONSE : GetLastError();
    // With no transfer left, later reads fail at once instead of going on in the wrong version.
    if (transfer)
        std::exchange(transfer, nullptr)->stop();
    return failure(error);
}

// Adds to done, which the caller must have set to 0. Each round takes bytes from the spool, from
// the current piece, or fetches and tries again; a position at or past the end gives success with
// no more bytes.
bool Body::read(std::span<char> to, uint32_t& done)
{
    if (!transfer)
        return failure(ERROR_INTERNET_INVALID_OPERATION);
    while (done < to.size()) {
        const std::span<char> rest = to.subspan(done);
        size_t count = 0;
        if (position < pieceStart_) {
            count = spool_ ? spool_->read(position, rest) : 0;
            if (count == 0 && !fetchAgain())
                return false;
        } else if (position < pieceStart_ + piece_.size()) {
            count = piece_.copy(rest.data(), rest.size(), position - pieceStart_);
        } else if (complete_) {
            break;
        } else if (!fetchPiece(rest.size())) {
            // The next read meets the server's failure again.
            return done > 0 && !closed && GetLastError() != ERROR_INTERNET_UNABLE_TO_CACHE_FILE;
        }
        position += count;
        done += uint32_t(count);
    }
    return true;
}

uint32_t Body::finish()
{
    // After a failed fetchAgain there is no transfer, so no end is reported either.
    if (!transfer)
        return 0;
    transfer->stop();
    if (parent->type != InternetHandleType::FtpConnection)
        reportConnectionEnd();
    return 0;
}

}

using namespace internet;

bool InternetReadFile(HINTERNET handle, void* buffer, uint32_t bytes, uint32_t* done)
{
    *done = 0;
    const std::shared_ptr<Body> body = find<Body>(handle);
    return body && body->read({static_cast<char*>(buffer), bytes}, *done);
}

// Only moves the position; the next read does the work. From 100, a distance of -40 by
// FILE_CURRENT gives 60. FILE_END is refused, and other values count from the start.
int64_t InternetSetFilePointer(HINTERNET handle, int64_t distance, uint32_t from)
{
    const std::shared_ptr<Body> body = find<Body>(handle);
    if (!body)
        return -1;
    const int64_t position = distance + (from == FILE_CURRENT ? int64_t(body->position) : 0);
    if (position < 0 || from == FILE_END) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return -1;
    }
    body->position = uint64_t(position);
    return position;
}

}
