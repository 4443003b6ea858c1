// Rows come into the table of open clips and leave it. An open clip holds its book's entry, so that the book's
// number means the same for as long.

#include "runtime/books/inner/clips.h"

#include "base/model/loaded.h"
#include "base/store/files.h"
#include "base/store/objectvalues.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/draw.h"
#include "platform/input.h"
#include "runtime/shared/environment.h"
#include "runtime/viewers/needs.h"

#include <bit>
#include <utility>

namespace runtime {
namespace {

constexpr size_t mostOpenClips = 12000;

// The block starts with the application's handle and no media, and the engine fills in the new
// handle when the open succeeds.
Result<MPMEDIA> openMedia(const MPOPENPARMS& source, EngineErrors errors)
{
    // A file that can't be found, or that the running script may not read, ends here before the
    // engine touches it. Memory and device sources pass unchecked.
    if (!mayBePlayed(source))
        return Status::MediaNotFound;
    MPMEDIABLOCK block = blockOf(0);
    if (mpOpenMedia(&block, &source))
        return block.media;
    // Not found is returned unraised even under EngineErrors::Raised, so that openDefined can
    // raise it with the name that the definition has.
    if (block.status == MediaError::NotFound)
        return Status::MediaNotFound;
    return errors == EngineErrors::Raised ? raiseEngineError(block.status, source.file) : Status::MediaFailed;
}

Result<MPMEDIA> openBitmap(const RESREF& bitmap, EngineErrors errors)
{
    TRY_SET(const HBITMAP picture, ask(ResMgrExtractGDI, bitmap.type, bitmap.id, bitmap.book));
    // The picture is deleted on each way out, failed opens included, so the handle is dead once
    // openMedia has returned.
    const AtExit release([&] { DeleteObject(picture); });
    return openMedia({.source = MPOPENPARMS::Source::Memory, .file = {}, .bitmap = picture}, errors);
}

// What doesn't suit the file, which may have been exchanged, is left as the file has it.
void applySettings(MPMEDIA media, const CLIPDEF& stored)
{
    MPMEDIABLOCK block = blockOf(media);
    // Begin and end points are numbers in the time format, so the format goes first. If the media
    // refuses it, the points are skipped, as they would count in another unit. A stored 0 means no
    // format, and the points then apply in the one the media already has.
    if (stored.timeFormat == 0 || mpSetTimeFormat(&block, TimeFormat(stored.timeFormat.get()))) {
        mpSetBeginPoint(&block, stored.beginPoint);
        mpSetEndPoint(&block, stored.endPoint);
    }
    const auto audio = std::bit_cast<MPAUDIOPARMS>(stored.audio);
    mpSetAudioParms(&block, &audio);
    // Read, changed in one field and written back, so that the other video parameters stay as the
    // media has them. Media without video fail the read and are skipped.
    if (MPVIDEOPARMS video; mpGetVideoParms(&block, &video)) {
        video.backgroundPalette = stored.backgroundPalette;
        mpSetVideoParms(&block, &video);
    }
}

Result<MPMEDIA> openSource(const ClipDefinition& definition, EngineErrors errors)
{
    TRY_SET(const MPOPENPARMS source, sourceToPlay(definition));
    const Result<MPMEDIA> media = openMedia(source, errors);
    if (media)
        applySettings(*media, definition.stored);
    return media;
}

Result<MPMEDIA> openDefined(const RESREF& clip, EngineErrors errors)
{
    TRY_SET(const ClipDefinition definition, ClipDefinition::load(clip));
    const Result<MPMEDIA> media = openSource(definition, errors);
    // An engine error was raised in openMedia already and comes back with another status, so
    // nothing is raised twice.
    if (errors == EngineErrors::Raised && media.status() == Status::MediaNotFound)
        return raiseClipError(Status::MediaNotFound, definition.source);
    return media;
}

bool hasClips(VALUE book)
{
    const BookEntry* const entry = bookEntryOf(book);
    bool found = false;
    // Without captures the lambda can pass as a plain callback, which is why the result travels
    // through the out pointer.
    const ResMgrEnumCallback noteFirst = [](const RESREF*, void* out, VALUE) {
        *static_cast<bool*>(out) = true;
        return 0;
    };
    if (entry)
        (void)ask(ResMgrEnum, ResourceType::Clip, entry->number, noteFirst, &found, 0);
    return found;
}

}

void getReadyForClips()
{
    constexpr uint32_t untilThePageIsSeen = 1000;
    static VALUE known = noValue;
    const VALUE book = mainViewer().bookRef;
    // The exchange comes first, so a book without clips is remembered too and isn't searched again
    // until another book has been in the main viewer.
    if (std::exchange(known, book) == book || !hasClips(book))
        return;
    // A timer without a window gets its number from the system, so the callback kills the one it
    // is handed. Left alive, it would fire every second.
    SetTimer(0, 0, untilThePageIsSeen, [](HWND, uint32_t, uintptr_t timer, uint32_t) {
        KillTimer(0, timer);
        loadMediaPlayer();
    });
}

Result<MPMEDIA> openClip(const RESREF& clip, EngineErrors errors)
{
    // A row that is still closing counts as open too.
    if (findOpenClip(clip))
        return Status::MediaAlreadyOpen;
    // Tested before anything is opened, so a full table leaves no media behind that would have to
    // be closed.
    if (openClips.size() == mostOpenClips)
        return Status::TableFull;
    TRY_SET(const MPMEDIA media, (clip.type == ResourceType::Bitmap ? openBitmap : openDefined)(clip, errors));
    openClips.push_back({clip, media});
    // Taken only when the open has succeeded. closeClip gives it back, once for each row.
    TesselRefBook(clip.book);
    return media;
}

// The row goes before the engine is asked: a script that hears of the close may open the clip again.
void closeClip(MPMEDIABLOCK block)
{
    OpenClip* const row = findOpenClip(block.media);
    assert(row);
    // Set before the stage is told, since that may run other code: readyMediaOf then answers
    // MediaBusy, and ClipNotifyProc doesn't close the clip a second time.
    row->isClosing = true;
    // Copied because the row is gone by the time the book is released.
    const uint16_t book = row->clip.book;
    ClipDetachStage(block.media, Stage::Release);
    std::erase_if(openClips, [&](const OpenClip& open) { return open.media == block.media; });
    mpCloseMedia(&block);
    TesselDerefBook(book);
}

Status ApplyMediaPaths(uint16_t book)
{
    const struct {
        Property property;
        int (*apply)(MPAPPHANDLE, const char*);
    } lists[] = {{Property::RuntimeHDMediaPath, mpSetHDMediaPath}, {Property::RuntimeCDMediaPath, mpSetCDMediaPath}};
    for (const auto& [property, apply] : lists) {
        // A failure returns at once, so the hard disk list may be in force already when the CD
        // list fails.
        TRY_SET(const ARG answer,
                getProperty(environment.instance, bookOfResource({.book = book}), property, &environment));
        const std::string paths(textOf(&environment, valueIn(answer)));
        VALUEfree(&environment, valueIn(answer));
        if (!apply(blockOf(0).application, paths.c_str()))
            return Status::MediaFailed;
    }
    return Status::Ok;
}

}
