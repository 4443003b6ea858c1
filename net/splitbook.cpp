// Finds, fetches and keeps the parts of books.
//
// Between calls:
// - A record whose provider flags say so has its book at that place of the table,
//   unless the thread has ended meanwhile.
// - At most ten parts of a book are open.

#include "net/inner/splitbook.h"

#include "net/inner/host.h"
#include "net/inner/launchlist.h"
#include "net/inner/part.h"
#include "platform/file.h"
#include "platform/place.h"
#include "platform/process.h"

#include <algorithm>
#include <array>

namespace net {
namespace {

// Provider flags: whether the record has parts, and above that their place in the table.
constexpr uint16_t hasParts = 1 << 5;
constexpr int placeShift = 6;

// What the book was called where it came from.
std::string sourceOf(const ObjFileStream& stream)
{
    if (const std::string_view url = stream.context.url; !stream.hostWindow && !url.empty())
        return std::string(url.substr(0, url.find_first_of("?#")));
    if (const auto source = launchList.sourceOf(stream.path))
        return *source;
    if (stream.hostWindow)
        askForLaunchInformation(stream.hostWindow);
    return launchList.sourceOf(stream.path).value_or(stream.path);
}

std::string withoutExtension(const std::string& name)
{
    const size_t last = name.find_last_of(".:\\/");
    return last != name.npos && name[last] == '.' ? name.substr(0, last) : name;
}

class SplitBook {
public:
    SplitBook(const ObjFileStream& stream, PartFormat format)
        : stream_(stream), format_(format), host_(stream.hostWindow), baseName_(withoutExtension(sourceOf(stream)))
    {
    }

    bool belongsTo(const ObjFileStream& stream) const { return &stream == &stream_; }

    uint32_t read(uint64_t position, std::span<std::byte> buffer)
    {
        uint32_t done = 0;
        // A read that ends with its part fetches the next one already.
        while (makeCurrent(uint32_t((position + done) / format_.size)) && done < buffer.size()) {
            const auto offset = uint32_t((position + done) % format_.size);
            const size_t wanted = std::min<size_t>(buffer.size() - done, format_.size - offset);
            const uint32_t got = current_->read(offset, buffer.subspan(done, wanted));
            done += got;
            if (got < wanted)
                break;
        }
        return done;
    }

private:
    bool makeCurrent(uint32_t number)
    {
        constexpr size_t recentPlaces = 10;
        if (current_ && current_->number() == number)
            return true;
        auto known = std::ranges::find(recent_, number, &Part::number);
        if (known == recent_.end()) {
            const std::shared_ptr<Part> loaded = load(number);
            // A script that heard of it may have read it first.
            known = std::ranges::find(recent_, number, &Part::number);
            if (known == recent_.end() && loaded) {
                recent_.resize(std::min(recent_.size(), recentPlaces - 1));
                known = recent_.insert(recent_.begin(), loaded);
            }
        }
        current_ = known != recent_.end() ? *known : nullptr;
        if (current_ && known != recent_.begin())
            std::iter_swap(known, known - 1);
        return current_ != nullptr;
    }

    std::shared_ptr<Part> load(uint32_t number) const
    {
        if (number == 0)
            return std::make_shared<Part>(0, stream_.file);
        const std::string name = Format("%s.%.3u", baseName_, number);
        // A book that came in an archive may bring a link in place of a part, to any file of its reader.
        if (!host_ && baseName_ == withoutExtension(stream_.path) && RealFolderOf(name) != RealFolderOf(stream_.path))
            return nullptr;
        const HANDLE file = name.size() < localPathSize ? open(host_ ? fetch(name) : name) : INVALID_HANDLE_VALUE;
        if (file == INVALID_HANDLE_VALUE)
            return nullptr;
        return format_.packed ? unpackPart(number, file, format_.size) : std::make_shared<Part>(number, file);
    }

    // The path of the host's copy, or an empty one.
    std::string fetch(const std::string& name) const
    {
        constexpr int tries = 6;
        FetchFileRecord record{host_, name};
        for (int i = 0; i < tries && record.localPath.empty(); i++)
            fetchFile(record);
        return record.localPath;
    }

    // A copy that a host writes may appear a moment after it was announced. A server is asked once.
    HANDLE open(const std::string& name) const
    {
        constexpr uint32_t patience = 5000;
        const uint32_t moreTries = host_ ? 50 : 0;
        if (name.empty())
            return INVALID_HANDLE_VALUE;
        const uint32_t start = GetTickCount();
        for (uint32_t tried = 0;; tried++) {
            const HANDLE file = UrlContextCreateFile(name.c_str(), stream_.access, stream_.share, OPEN_EXISTING,
                                                     host_ ? nullptr : &stream_.context);
            if (file != INVALID_HANDLE_VALUE || tried == moreTries || GetTickCount() - start > patience)
                return file;
            Sleep(1);
        }
    }

    const ObjFileStream& stream_;
    const PartFormat format_;
    const HWND host_;
    const std::string baseName_;
    std::shared_ptr<Part> current_;
    std::vector<std::shared_ptr<Part>> recent_;  // a new one comes first; one that is needed again moves up a place
};

// Shared: a book may be closed while its read waits for the host.
std::array<std::shared_ptr<SplitBook>, 256> books;

std::shared_ptr<SplitBook>* findBook(const ObjFileStream& stream)
{
    auto& book = books[(stream.providerFlags >> placeShift) % books.size()];
    return isSplit(stream) && book && book->belongsTo(stream) ? &book : nullptr;
}

}

bool attachParts(ObjFileStream& stream, PartFormat format)
{
    auto book = std::make_shared<SplitBook>(stream, format);
    const auto place = std::ranges::find_if(books, std::logical_not());
    if (place == books.end())
        return false;
    *place = std::move(book);
    stream.providerFlags = uint16_t(hasParts | (place - books.begin()) << placeShift);
    return true;
}

void detachParts(ObjFileStream& stream)
{
    if (auto* const book = findBook(stream))
        book->reset();
    stream.providerFlags = 0;
}

void dropAllParts() { books.fill(nullptr); }

bool isSplit(const ObjFileStream& stream) { return stream.providerFlags & hasParts; }

uint32_t readParts(const ObjFileStream& stream, uint32_t position, std::span<std::byte> buffer)
{
    const auto* const book = findBook(stream);
    return book ? std::shared_ptr(*book)->read(position, buffer) : 0;
}

}
