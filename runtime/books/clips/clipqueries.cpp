// What the store asks about clips, and the search for their files.

#include "runtime/books/mediapaths.h"

#include "base/display/resourceproperties.h"
#include "base/display/resourcerequests.h"
#include "base/model/classes.h"
#include "base/model/storedclip.h"
#include "base/store/objectvalues.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/books/clipproperties.h"
#include "runtime/books/clips.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/needs.h"

namespace runtime {

using Kind = ClipResourceRequest::Kind;

namespace {

// A value that isn't a string counts as an empty text, not as a failure.
std::string textIn(VALUE value) { return std::string(isString(value) ? textOf(&environment, value) : ""); }

Result<std::string> bookText(VALUE book, Property property)
{
    TRY_SET(const ARG text, getProperty(environment.instance, book, property, &environment));
    return textIn(valueIn(text));
}

Result<ARG> answerAboutFlag(const ClipResourceRequest& query)
{
    TRY_SET(StoredClip clip, StoredClip::load(*query.clip));
    CLIPDEF& definition = clip.stored;
    // Questions are answered from the loaded clip and leave before anything is written.
    if (query.kind == Kind::GetSearchHD || query.kind == Kind::GetSearchCD)
        return query.kind == Kind::GetSearchHD ? definition.searchesHardDisk : definition.searchesCd;
    // Every kind left that isn't SetSearchHD sets the flag for the CD. This relies on answerQuery,
    // which lets only kinds below GetSource through.
    if (query.kind == Kind::SetSearchHD)
        definition.searchesHardDisk = query.flag & 1;
    else
        definition.searchesCd = query.flag & 1;
    TRY(clip.store());
    return 0;
}

Result<ARG> answerSource(const ClipResourceRequest& query)
{
    const Result<VALUE> stored = getClipProperty(query.clip, Property::MmSource);
    // A source that can't be read becomes an empty text, so the caller still gets an answer.
    std::string source = stored ? textIn(*stored) : "";
    // With the flag set, a file is searched for unless the source has a colon as its second
    // character, as in "c:\a.wav". For "a.wav" the search runs, and if it finds nothing the answer
    // is empty.
    if (query.flag && source.find(':') != 1)
        source = FindClipSource(*query.clip).value_or("");
    VALUE text;
    if (!newString(&environment, &text, CharLower(source)))
        return Status::NoMemory;
    return toArg(text);
}

Result<ARG> answerQuery(const ClipResourceRequest& query)
{
    // Depends on the order of the enumeration: the kinds about the two flags stand before
    // GetSource.
    if (query.kind < Kind::GetSource)
        return answerAboutFlag(query);
    if (query.kind == Kind::GetSource)
        return answerSource(query);
    if (query.kind != Kind::SetSource)
        return Status::NotSupported;
    TRY(setClipProperty(query.clip, Property::MmSource, query.source));
    return 0;
}

}

bool isHiddenClip(const RESREF& resource)
{
    constexpr uint16_t hiddenMediaType = 13;
    const auto clip = StoredClip::load(resource);
    // A resource that can't be loaded as a clip is not hidden.
    return clip && clip->stored.mediaType == hiddenMediaType;
}

// Collects from the book what a search needs: its two path lists, its folder and its ShowConfirm
// setting. The first property that fails ends it, so a block is returned only when complete.
Result<ClipSearch> BuildMediaPathBlock(uint16_t number)
{
    const VALUE book = bookOfResource({.book = number});
    ClipSearch block;
    TRY_SET(block.hardDiskPaths, bookText(book, Property::HDMediaPath));
    TRY_SET(block.cdPaths, bookText(book, Property::CDMediaPath));
    TRY_SET(block.bookFolder, bookText(book, Property::BookFolder));
    TRY(getProperty(environment.instance, book, Property::ShowConfirm, &block.showConfirm));
    return block;
}

std::optional<std::string> FindClipSource(const RESREF& clip)
{
    Result<ClipSearch> search = BuildMediaPathBlock(clip.book);
    if (!search)
        return std::nullopt;
    // The handler gets the address of the search block and leaves the file's name in it. Its
    // answer is 0 when the file was found, so the block must live until the request returns.
    const Result<ARG> missing =
        sendRequest(requestAbout(clip, ResourceRequest::Ask, toArg(ResourceQuestion::ClipSource), toArg(&*search)));
    return missing && !*missing ? std::optional(search->found) : std::nullopt;
}

ARG ClipResourceQuery(ClipResourceRequest* query)
{
    const Result<ARG> result = answerQuery(*query);
    // A failure gives 0, which is a valid answer too, as for a flag that is off. Only this member
    // tells them apart.
    query->handled = bool(result);
    return result ? *result : 0;
}

Result<void> registerNewClip(RESREF* clip, const char* name)
{
    // Takes the handle out of the clip and leaves 0 there, so that the block has a single holder
    // and the clip doesn't refer to it later.
    const GlobalBlock data(std::exchange(clip->data, 0));
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, clip->book));
    TRY_SET(clip->id, IconResNew(file, ResourceType::Clip, name, uint32_t(data.bytes().size()), data.bytes().data()));
    // Setting the source finds out what kind of media it holds.
    AtExit giveUp([&] { (void)ask(ResMgrDelete, clip); });
    TRY_SET(const VALUE source, getClipProperty(clip, Property::MmSource));
    TRY(setClipProperty(clip, Property::MmSource, source));
    // From here on the resource stays, as its source has been set.
    giveUp.cancel();
    return {};
}

}
