// Opens and closes books.
//
// Between calls an open book has a temporary file of its own. It begins with a
// marker; the first bytes of a remote book may follow, so that they are read from
// there.

#include "base/objfile/file.h"
#include "base/objfile/stubs.h"
#include "common/guards.h"
#include "platform/choose.h"
#include "platform/codepage.h"
#include "platform/companionfile.h"
#include "platform/file.h"
#include "platform/filerights.h"
#include "platform/filesharing.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/config.h"
#include "util/language.h"

#include <algorithm>
#include <cstring>

namespace base {

std::vector<std::unique_ptr<ObjFileRecord>> openFiles;
ObjFileRecord* fileOfNumber[65536];

namespace {

constexpr size_t typesAtMost = 100;

void setSource(DOWNLOADCONTEXT& context, const char* url, const char* path)
{
    const auto copy = [](auto& field, std::string_view text) {
        if (text.size() < sizeof field)
            std::memcpy(field, text.data(), text.size() + 1);
    };
    if (url && std::string_view(url).find("://") != std::string_view::npos)
        copy(context.url, url);
    copy(context.folder, path);
}

Result<void> openTemporary(ObjFileRecord& file)
{
    file.temporary = newStream(0);
    TRY(ObjTempCreate(file.temporary.get()));
    if (!ObjNetOpen(file.temporary.get(), 0, 0))
        return Status::OpenFailed;
    return writeTo(*file.temporary, 0, &temporaryMarker, sizeof temporaryMarker);
}

// Where the book begins, and its header there.
Result<ObjFileHeader> readHeader(ObjFileStream& book, StoredHeader& bytes)
{
    book.base = 0;
    if (const Result<void> read = readFrom(book, 0, bytes.data(), headerBytes); !read) {
        // Trying again helps a drive that fails, not a file that is too short.
        const int64_t size = GetFileSize(book.file);
        return size >= 0 && size < headerBytes ? Status::NotABook : read.status();
    }
    if (bytes[0] == std::byte{'M'} && bytes[1] == std::byte{'Z'}) {
        CStreamExeFile program(&book);
        TRY_SET(book.base, ExeBookLocation(program));
        TRY(readFrom(book, book.base, bytes.data(), headerBytes));
    }
    auto header = readRecord<ObjFileHeader>(bytes);
    if (header && !header->isBook())
        return Status::NotABook;
    return header;
}

// Opens the book when nobody is changing it. False: if its last save was cut short, there is a way back that this user
// can't take.
Result<bool> openWhole(ObjFileRecord& file)
{
    ObjFileStream& book = *file.book;
    std::optional<StoredHeader> halfSaved;
    for (bool oldIsKnown = true;;) {
        if (!ObjNetOpen(&book, 0, 0))
            return Status::OpenFailed;
        if (!(book.flags & STREAM_WRITABLE))
            AwaitChange(book.file);  // else one that is being saved keeps others out
        TRY_SET(file.header, readHeader(book, file.onDisk));
        if (!(file.header.number(HDR_FLAGS) & BOOK_SAVE_RUNS) || file.onDisk == halfSaved)
            return oldIsKnown;
        if (halfSaved)
            return Status::OpenFailed;  // that save is complete, and the next one has begun
        halfSaved = file.onDisk;
        ObjNetClose(&book);
        TRY_SET(oldIsKnown, undoBrokenSave(book.path));
    }
}

void tellInterrupted(const char* path, bool waitsForOther)
{
    MessageBox(0, localizedString(waitsForOther ? 220 : 213).c_str(), path, MB_TASKMODAL | MB_ICONHAND);
}

// Only slow places are worth a copy.
bool isRemote(const ObjFileStream& book)
{
    constexpr uint16_t remoteAndFixed = STREAM_ON_NETWORK_DRIVE | STREAM_READ_ONLY;
    return book.flags & STREAM_ON_CDROM || (book.driveFlags & remoteAndFixed) == remoteAndFixed;
}

// Copies the beginning of a book into the temporary file.
void cacheInTemporary(ObjFileRecord& file)
{
    const uint32_t start = file.book->base + headerBytes;
    const int32_t room = ObjDiskFree(WithoutFileName(file.temporary->path).c_str());
    const uint32_t limit = uint32_t(std::max(room, 0)) / 10;
    uint32_t length = directoryBytes(file.header.number<uint16_t>(HDR_DIRECTORY));
    if (length > limit)
        return;
    const uint32_t cacheable = file.header.number(HDR_CACHE_LENGTH);
    if (cacheable > start && cacheable - start < limit)
        length = cacheable - start;
    StreamReader from(*file.book), to(*file.temporary);
    constexpr uint32_t behindMarker = sizeof temporaryMarker;
    if (!copyBytes(to, behindMarker, from, start, length))
        return;
    file.cachedEnd = start + length;
    file.cacheShift = int64_t{behindMarker} - start;
    file.temporarySpace = FreeSpace(behindMarker + length);
}

// Settings name a file beside each book that holds its beginning.
void cacheInFile(ObjFileRecord& file)
{
    const std::string_view bookPath = file.book->path;
    const std::string name(bookPath.substr(FindLastSeparator(bookPath) + 1));
    char path[MAX_PATH];
    if (!GetVlkIniProfileString("Cache Files", name.c_str(), "", path, sizeof path))
        return;
    OemToChar(path, path);
    auto cache = newStream(0);
    if (!ObjStreamSetPath(cache.get(), path) || findOpen(cache->path) || !ObjStreamMarkNet(cache.get())
        || !ObjFileExists(cache.get()) || !ObjNetOpen(cache.get(), 0, 0))
        return;
    std::array<std::byte, headerBytes> own, book;
    const bool isOurs = readFrom(*cache, 0, own.data(), headerBytes)
        && readFrom(*file.book, file.book->base, book.data(), headerBytes)
        && loadNumber<uint32_t>(own.data()) == cacheMagic && std::equal(own.begin() + 4, own.end(), book.begin() + 4);
    if (!isOurs) {
        ObjNetClose(cache.get());
        return;
    }
    file.cache = std::move(cache);
    file.cachedEnd = file.header.number(HDR_CACHE_LENGTH);
    file.cacheShift = int64_t{headerBytes} - (int64_t{file.book->base} + headerBytes);
}

void closeStreams(ObjFileRecord& file)
{
    for (ObjFileStream* stream : {file.book.get(), file.cache.get(), file.temporary.get()})
        if (stream && stream->file != INVALID_HANDLE_VALUE)
            ObjNetClose(stream);
    if (file.temporary && file.temporary->path[0])
        ObjFileDelete(file.temporary.get());
}

ObjFile keep(std::unique_ptr<ObjFileRecord> file)
{
    static uint16_t last;
    do
        last++;
    while (last == 0 || fileOfNumber[last]);
    file->number = last;
    fileOfNumber[last] = file.get();
    openFiles.insert(openFiles.begin(), std::move(file));
    return last;
}

// Opens its streams, which stay open if anything fails.
Result<void> readBook(ObjFileRecord& file, uint32_t type)
{
    TRY_SET(const bool oldIsKnown, openWhole(file));
    const ObjFileHeader& header = file.header;
    if (header.type != type)
        return Status::WrongFileType;
    TRY(knowType(type));
    const uint32_t flags = header.number(HDR_FLAGS);
    if (flags & BOOK_SAVE_RUNS) {
        // Where somebody else has the old bytes, or they lie beside another name of the book, another save would make
        // the damage final.
        const bool waitsForOther = flags & BOOK_OLD_ELSEWHERE || !oldIsKnown || HasOtherNames(file.book->file);
        if (waitsForOther && !openStreamToRead(file.book.get()))
            return Status::OpenFailed;
        tellInterrupted(file.book->path, waitsForOther);
    }

    // A full disk keeps nobody from reading.
    if (const auto opened = openTemporary(file); opened.status() != Status::DiskFull)
        TRY(opened);
    file.type = type;
    file.state = ObjStreamIsReadOnly(file.book.get()) ? OBJ_READ_ONLY : 0;
    if (file.book->base != 0) {
        CStreamExeFile program(file.book.get());
        uint16_t major, second, third;
        // A program without a version is as good.
        (void)ExeGetVersion(program, &major, &second, &third, &file.version[3]);
    }
    if (isRemote(*file.book)) {
        const uint32_t kind = flags & BOOK_CACHE_KIND;
        if (kind == 1)
            cacheInTemporary(file);
        else if (kind == 2)
            cacheInFile(file);
    }
    file.directory.openRoot(header.rootPos, header.segments, header.full & 1);
    if (header.hugeSize)
        file.huge.open(header.hugePos, header.hugeSize);
    // A book that can't be read at all is refused here and not at its first record.
    if (header.rootPos != 0)
        TRY(file.directory.load(0, 0));
    return {};
}

Result<ObjFile> openBook(uint32_t type, const char* path, const char* url)
{
    auto book = newStream(STREAM_BOOK);
    if (!path || !ObjStreamSetPath(book.get(), path))
        return Status::BadArgument;
    if (ObjFileRecord* const open = findOpen(book->path)) {
        if (open->type != type)
            return Status::WrongFileType;
        open->timesOpened++;
        return open->number;
    }
    if (findOpenTemporary(book->path))
        return Status::IsTemporaryFile;
    setSource(book->context, url, book->path);
    TRY(ObjStreamMarkNet(book.get()));
    if (!ObjFileExists(book.get()))
        return Status::BadPath;

    auto file = std::make_unique<ObjFileRecord>();
    AtExit close([&] { closeStreams(*file); });
    file->book = std::move(book);
    if (!hooks.mayBeSaved(path))
        file->book->flags |= STREAM_ONLY_READ;
    TRY(readBook(*file, type));
    close.cancel();
    return keep(std::move(file));
}

Result<ObjFile> closeBook(ObjFile number, bool discard)
{
    TRY_SET(ObjFileRecord* const open, fileOf(number));
    ObjFileRecord& file = *open;
    if (file.timesOpened > 1) {
        file.timesOpened--;
        return number;
    }
    if (!discard) {
        if (hooks.reloadClassTable)
            TRY(hooks.reloadClassTable(number));
        TRY(saveInPlace(file));
        if (hooks.unlinkClassTable)
            hooks.unlinkClassTable(number);
    }
    file.directory.forLoaded([](SegmentSlot& slot) { dropSegment(slot); });
    // Segments that were given up under a lock: nobody may use them any more.
    for (ObjSegment* segment : segmentOfSlot)
        if (segment && segment->file == &file) {
            segment->lockCount = 1;
            unlock(*segment);
        }
    closeStreams(file);
    fileOfNumber[number] = nullptr;
    std::erase_if(openFiles, [&](const auto& open) { return open.get() == &file; });
    return number;
}

}

Result<void> knowType(uint32_t type)
{
    static std::vector<uint32_t> types;
    if (std::ranges::find(types, type) != types.end())
        return {};
    if (types.size() == typesAtMost)
        return Status::TableFull;
    types.push_back(type);
    return {};
}

std::unique_ptr<ObjFileStream> newStream(uint16_t flags)
{
    auto stream = std::make_unique<ObjFileStream>();
    stream->flags = flags;
    return stream;
}

ObjFileRecord* findOpen(const std::string& path)
{
    for (const auto& file : openFiles)
        if (file->book && (lstrcmpi(file->book->path, path) == 0 || SameFile(file->book->path, path)))
            return file.get();
    return nullptr;
}

ObjFileRecord* findOpenTemporary(const std::string& path)
{
    for (const auto& file : openFiles)
        if (SameFile(file->temporary->path, path))
            return file.get();
    return nullptr;
}

void emptyTemporary(ObjFileRecord& file)
{
    if (file.temporarySpace.end() == sizeof temporaryMarker)
        return;
    file.temporarySpace = FreeSpace(sizeof temporaryMarker);
    // Never by its name: whoever tidies the folder up may have removed it.
    const HANDLE temporary = file.temporary->file;
    const int64_t place = SetFilePointer(temporary, 0, FILE_CURRENT);
    if (SetFilePointer(temporary, sizeof temporaryMarker, FILE_BEGIN) >= 0)
        SetEndOfFile(temporary);
    SetFilePointer(temporary, place, FILE_BEGIN);  // the file service knows where it stood
}

Result<void> putBack(ObjFileRecord& file)
{
    ObjFileStream& book = *file.book;
    if (!RestoreFile(book.file, book.path))
        return GetLastError() == ERROR_DISK_FULL ? Status::DiskFull : Status::WriteFailed;
    return findAgain(file);
}

Result<void> findAgain(ObjFileRecord& file)
{
    ObjFileStream& book = *file.book;
    StoredHeader now;
    const auto recognise = [&](ObjFileStream& stream) -> Result<void> {
        const bool isWritable = stream.flags & STREAM_WRITABLE;
        if (file.halfSaved && isWritable)
            TRY(undoBrokenSave(stream.path, &stream));
        if (GetFileSize(stream.file) < int64_t{book.base} + headerBytes)
            return Status::TargetIsOpen;
        ForgetRead(stream.file, book.base, headerBytes);
        TRY(readFrom(stream, book.base, now.data(), headerBytes));
        // Where the old bytes can't go back now, what isn't in memory can be read all the same: the save has left that
        // alone.
        const bool isHalfSaved = file.halfSaved && !isWritable && isCutShort(now, *file.halfSaved);
        if (now != file.onDisk && now != file.halfSaved && !isHalfSaved)
            return Status::TargetIsOpen;
        file.onDisk = now;
        file.halfSaved.reset();
        return {};
    };
    const bool isThere = book.file != INVALID_HANDLE_VALUE && SameFile(book.file, book.path);
    // A server that was started anew has forgotten who had it open, though the machine still knows what was read.
    const bool isForgotten = isThere && !IsOnOwnDisk(book.file) && !FlushFileBuffers(book.file);
    Result<void> known = isForgotten ? Status::ReadFailed : isThere ? recognise(book) : Status::TargetIsOpen;
    if (known)
        return {};
    // Its server may still be away. Until it is back, what is open of the book keeps others from changing it.
    auto again = newStream(STREAM_BOOK);
    if (!ObjStreamSetPath(again.get(), book.path) || !ObjStreamMarkNet(again.get()) || !openStreamToRead(again.get()))
        return known;
    if (isForgotten)
        EndSharing(book.file);
    if (!(file.state & OBJ_READ_ONLY))
        takeStreamForWriting(again.get());  // unless others are at work on it by now
    if (again->serve)                       // the parts of a book are known by its stream
        known = recognise(*again);
    if (!known) {
        ObjNetClose(again.get());
        return known;
    }
    if (!(again->flags & STREAM_WRITABLE))
        file.state |= OBJ_READ_ONLY;
    again->base = book.base;
    again->context = book.context;
    ObjNetClose(&book);
    book = std::move(*again);  // in its place: a save may be at work on it
    return {};
}

ObjFileRecord::ObjFileRecord()
    : directory([this](uint32_t position, void* to, uint32_t bytes) { return readBook(*this, position, to, bytes); }),
      huge([this](uint32_t position, void* to, uint32_t bytes) { return readBook(*this, position, to, bytes); }),
      temporarySpace(sizeof temporaryMarker)
{
}

ObjFile ObjFileOpen(STATUS* status, uint32_t type, const char* path, const char* url)
{
    return answer(status, [&] { return openBook(type, path, url); });
}

Result<ObjFile> ObjFileNewTemp(uint32_t type)
{
    TRY(knowType(type));
    auto file = std::make_unique<ObjFileRecord>();
    AtExit close([&] { closeStreams(*file); });
    TRY(openTemporary(*file));
    file->type = type;
    file->state = OBJ_NEW;
    file->header.setNumber<uint16_t>(HDR_CODE_PAGE, uint16_t(GetACP()));
    file->bookSpace = FreeSpace(headerBytes);
    close.cancel();
    return keep(std::move(file));
}

ObjFile ObjFileClose(STATUS* status, ObjFile file, int discard)
{
    return answer(status, [&] { return closeBook(file, discard != 0); });
}

uint32_t ObjFileType(STATUS* status, const char* path)
{
    return answer(status, [&]() -> Result<uint32_t> {
        const auto stream = newStream(STREAM_ONLY_READ);
        if (!path || !ObjStreamSetPath(stream.get(), path))
            return Status::BadArgument;
        TRY(ObjStreamMarkNet(stream.get()));
        if (!ObjFileExists(stream.get()))
            return Status::BadArgument;
        if (!openStreamToRead(stream.get()))
            return Status::OpenFailed;
        const AtExit close([&] { ObjNetClose(stream.get()); });
        StreamReader reader(*stream);
        TRY_SET(const uint32_t start, reader.bookLocation());
        const auto magic = reader.number<uint32_t>(start);
        if (!magic || *magic != bookMagic)
            return Status::NotABook;
        return reader.number<uint32_t>(uint64_t{start} + 4);
    });
}

uint32_t ObjBookVersion(STATUS* status, const char* path)
{
    const auto stream = newStream(0);
    if (path && ObjStreamSetPath(stream.get(), path)) {
        const ObjFileRecord* open = findOpen(stream->path);
        if (!open)
            open = findOpenTemporary(stream->path);
        if (open) {
            *status = 0;
            return open->type;
        }
    }
    return ObjFileType(status, path);
}

Result<void> ObjSetFileType(ObjFile file, uint32_t type)
{
    TRY_SET(ObjFileRecord* const open, fileOf(file));
    TRY(knowType(type));
    open->type = type;
    markChanged(*open);
    return {};
}

}
