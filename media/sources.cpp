// What a media is made from: a file that is found along the paths and opened as what it is, a bitmap, or a
// device, which has nothing to play.

#include "media/inner/engine.h"

#include "common/folderlists.h"
#include "common/globalblock.h"
#include "platform/file.h"
#include "platform/image.h"
#include "platform/module.h"
#include "platform/separators.h"

#include <algorithm>
#include <cstring>

using namespace media;

namespace {

// A picture that doesn't change.
class Still {
public:
    explicit Still(SIZE size)
        : size_(size), context_(CreateCompatibleDC(0)), bitmap_(CreateBitmap(size.cx, size.cy, 1, 32, nullptr))
    {
        SelectObject(context_, bitmap_);
    }
    ~Still()
    {
        DeleteDC(context_);
        DeleteObject(bitmap_);
    }
    Still(const Still&) = delete;
    Still& operator=(const Still&) = delete;

    Screen::Picture picture() const { return {context_, size_}; }

private:
    SIZE size_;
    HDC context_;
    HBITMAP bitmap_;
};

std::shared_ptr<Still> stillOfBitmap(HBITMAP bitmap)
{
    BITMAP facts;
    if (!GetObject(bitmap, sizeof facts, &facts))
        return nullptr;
    auto still = std::make_shared<Still>(SIZE{facts.bmWidth, facts.bmHeight});
    const HDC from = CreateCompatibleDC(0);
    SelectObject(from, bitmap);
    const bool copied = BitBlt(still->picture().context, 0, 0, facts.bmWidth, facts.bmHeight, from, 0, 0, SRCCOPY);
    DeleteDC(from);
    return copied ? still : nullptr;
}

std::shared_ptr<Still> stillOfFile(const std::string& path)
{
    const GlobalBlock packed(ReadPictureFile(path));
    if (!packed)
        return nullptr;
    BITMAPINFOHEADER header;
    std::memcpy(&header, packed.bytes().data(), sizeof header);
    constexpr size_t masks = 3;
    const size_t bitsAt =
        header.biSize + (header.biClrUsed + (header.biCompression == BI_BITFIELDS ? masks : 0)) * sizeof(RGBQUAD);
    const SIZE size = {header.biWidth, header.biHeight};
    auto still = std::make_shared<Still>(size);
    return StretchDIBits(still->picture().context, 0, 0, size.cx, size.cy, 0, 0, size.cx, size.cy,
                         packed.bytes().data() + bitsAt, packed.bytes().data(), DIB_RGB_COLORS, SRCCOPY)
        ? still
        : nullptr;
}

void addScreen(Media& media, SIZE size, const std::string& path, Screen::Source source)
{
    const std::string title = path.substr(FindLastSeparator(path) + 1);
    media.screen = std::make_unique<Screen>(size, title, std::move(source), [&media] {
        stopPlaying(media, RequestState::Aborted);
        rest(media, false);
    });
}

MediaError takeStill(Media& media, const std::shared_ptr<Still>& still, const std::string& path)
{
    if (!still)
        return MediaError::CannotOpen;
    media.type = MediaType::Bitmap;
    addScreen(media, still->picture().size, path, [still](SIZE) { return still->picture(); });
    return MediaError::None;
}

MediaError takeFile(Media& media, const std::string& path)
{
    media.player = openPlayer(path);
    if (!media.player)
        return takeStill(media, stillOfFile(path), path);
    const MediaFacts& facts = media.player->facts();
    media.type = facts.hasVideo() ? MediaType::DigitalVideo : MediaType::WaveAudio;
    media.end = facts.length;
    media.scale.framesPerSecond = facts.framesPerSecond;
    if (facts.hasVideo())
        addScreen(media, facts.size, path, [player = media.player.get()](SIZE wanted) {
            // Most of a picture that is larger lies beyond the screen.
            constexpr int largestSmooth = 4096;
            const SIZE size = std::max(wanted.cx, wanted.cy) > largestSmooth ? player->facts().size : wanted;
            return Screen::Picture{player->picture(size), size};
        });
    return MediaError::None;
}

std::string fullPathOfFile(const std::string& path)
{
    const uint32_t attributes = GetFileAttributes(path);
    return attributes == INVALID_FILE_ATTRIBUTES || attributes & FILE_ATTRIBUTE_DIRECTORY ? "" : GetFullPathName(path);
}

}

HMODULE media::loadPlayerLibrary()
{
    static HMODULE library = 0;
    return library ? library : library = LoadLibrary(playerLibrary);
}

void loadMediaPlayer() { loadPlayerLibrary(); }

std::unique_ptr<Player> media::openPlayer(const std::string& path)
{
    const HMODULE library = loadPlayerLibrary();
    const auto open = reinterpret_cast<decltype(&OpenPlayer)>(library ? GetProcAddress(library, playerEntry) : nullptr);
    return std::unique_ptr<Player>(open ? open(path.c_str()) : nullptr);
}

MediaError media::openSource(Media& media, MPMEDIABLOCK& block, const MPOPENPARMS& source)
{
    switch (source.source) {
    case MPOPENPARMS::Source::Memory:
        return takeStill(media, stillOfBitmap(source.bitmap), "");
    case MPOPENPARMS::Source::Device:
        media.type = source.type;
        return std::ranges::count(playableTypes, source.type) ? MediaError::None : MediaError::CannotOpen;
    case MPOPENPARMS::Source::File:
        const std::string path = mpMediaFound(&block, &source);
        return path.empty() ? MediaError::NotFound : takeFile(media, path);
    }
    return MediaError::BadRequest;
}

std::string mpMediaFound(MPMEDIABLOCK* block, const MPOPENPARMS* source)
{
    const Application* const application = applicationOf(*block);
    const std::string& name = source->file;
    if (!application || name.empty())
        return "";
    const bool isFull = name[0] == '\\' || name[0] == '/' || name[1] == ':';
    const std::string folders = (source->searchHardDisk ? application->hardDiskPaths : "") + ';'
        + (source->searchCd ? application->cdPaths : "");
    if (!isFull)
        for (const std::string& folder : foldersIn(folders))
            if (std::string found = fullPathOfFile(folder + '\\' + name); !found.empty())
                return found;
    std::string found = fullPathOfFile(name);
    if (found.empty())
        block->status = MediaError::NotFound;
    return found;
}
