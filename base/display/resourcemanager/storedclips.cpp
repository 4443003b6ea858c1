// Reading and changing what a book stores of a clip.

#include "base/model/storedclip.h"

#include "common/globalblock.h"
#include "util/paths.h"

#include <algorithm>

namespace base {

// Turns the stored data of a clip, a CLIPDEF followed by a file name that ends in a zero, into a
// StoredClip and back. load reads a copy of the data, and changes reach the book only through
// store.
Result<StoredClip> StoredClip::load(const RESREF& clip)
{
    if (clip.type != ResourceType::Clip)
        return Status::NotAClip;
    TRY_SET(const HGLOBAL copy, ask(ResMgrExtract, clip.type, clip.id, clip.book));
    TRY_SET(StoredClip loaded, read(GlobalBlock(copy).bytes()));
    loaded.clip = clip;
    return loaded;
}

Result<StoredClip> StoredClip::read(std::span<const std::byte> data)
{
    // Data of just the record's size are refused too, since not even the name's zero would fit.
    if (data.size() <= sizeof(CLIPDEF))
        return Status::NotAClip;
    const std::span text = data.subspan(sizeof(CLIPDEF));
    const auto* const first = reinterpret_cast<const char*>(text.data());
    return StoredClip{{}, *recordIn<CLIPDEF>(data), {first, std::find(first, first + text.size(), '\0')}};
}

Status StoredClip::store() const
{
    TRY_SET(const GlobalBlock block, data());
    return ask(ResMgrReplaceData, &clip, block.handle()).status();
}

Result<GlobalBlock> StoredClip::data() const
{
    CLIPDEF record = stored;
    // Counts the closing zero: a name of 5 characters adds 6.
    record.header.length = uint32_t(sizeof record + source.size() + 1);
    return joinInBlock({bytesOfRecord(record), std::as_bytes(std::span(source.c_str(), source.size() + 1))});
}

void StoredClip::nameFile(const std::string& name)
{
    source = name;
    stored.searchesHardDisk |= !isWholePath(name);
}

}
