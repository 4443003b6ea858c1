// The filter of palettes. Their files are of the RIFF kind, whose data chunk is what a resource holds.

#include "filter/inner/filters.h"

namespace filter {
namespace {

// Moves palettes between RIFF files, palette objects and resource data. Files and resources both
// end up in entriesIn, which checks version and count and gives a view of the entries; dataOf goes
// the other way and puts a fresh head before them. paletteFilter sends Import and Convert to
// dataOf, and the messages about an existing resource to answerAbout. The views own nothing, so
// the bytes under them must live longer.
constexpr size_t mostColors = 256;

using Tag = std::array<char, 4>;
constexpr Tag riffTag = {'R', 'I', 'F', 'F'}, paletteTag = {'P', 'A', 'L', ' '}, dataTag = {'d', 'a', 't', 'a'};

struct Chunk {
    Tag tag;
    Stored<uint32_t> size;  // of what follows; an odd one is filled up
};

struct FileHead : Chunk {
    Tag form;
};
static_assert(liesInPlace<FileHead>(12));

Result<std::span<const PALETTEENTRY>> entriesIn(Bytes palette)
{
    const auto* const head = recordIn<PaletteHead>(palette);
    // The count is held to 1 to 256 first; 16 colours then need 64 bytes behind the head. Bytes
    // beyond those are allowed.
    if (!head || head->version != PaletteHead::currentVersion || head->count == 0 || head->count > mostColors
        || palette.size() < sizeof *head + head->count * sizeof(PALETTEENTRY))
        return Status::BadResource;
    return std::span(reinterpret_cast<const PALETTEENTRY*>(head + 1), head->count);
}

Result<std::span<const PALETTEENTRY>> entriesInFile(Bytes file)
{
    const auto* const head = recordIn<FileHead>(file);
    if (!head || head->tag != riffTag || head->form != paletteTag)
        return Status::BadResource;
    size_t at = sizeof *head;
    while (const auto* const chunk = recordIn<Chunk>(file, at)) {
        at += sizeof *chunk;
        // The chunk's own size isn't looked at; entriesIn measures against the rest of the file.
        if (chunk->tag == dataTag)
            return entriesIn(file.subspan(at));
        // A chunk of 5 bytes takes up 6, or the next head would be read one byte too early.
        at += size_t{chunk->size} + chunk->size % 2;
    }
    return Status::BadResource;
}

Result<ARG> dataOf(std::span<const PALETTEENTRY> entries)
{
    if (entries.empty())
        return Status::BadResource;
    const PaletteHead head{.count = uint16_t(entries.size())};
    return handOver(makeResourceData(ResourceType::Palette, {bytesOfRecord(head), std::as_bytes(entries)}));
}

Result<ARG> exportFile(const FILTERPARAM& call, Bytes palette)
{
    const Chunk data{dataTag, uint32_t(palette.size())};
    // The outer size counts what follows it: 4 bytes of form, 8 for the head of the data chunk,
    // and the palette.
    const FileHead head{{riffTag, uint32_t(sizeof(Tag) + sizeof data + palette.size())}, paletteTag};
    return writeFile(call, {bytesOfRecord(head), bytesOfRecord(data), palette});
}

Result<ARG> answerAbout(const FILTERPARAM& call)
{
    TRY_SET(const Bytes body, resourceBody(call.resource));
    TRY_SET(const auto entries, entriesIn(body));
    // Leaves out bytes that lie behind the last entry.
    if (call.message == FilterMessage::Export)
        return exportFile(call, body.first(sizeof(PaletteHead) + entries.size_bytes()));
    if (call.message == FilterMessage::Ask)
        return questionOf(call) == ResourceQuestion::PaletteSize ? Result<ARG>(ARG(entries.size())) : notHandled;
    if (const HPALETTE palette = CreatePalette(entries))
        return palette;
    return Status::NoDrawingMemory;
}

}

std::vector<PALETTEENTRY> entriesOf(HPALETTE palette)
{
    // Asked for no entries, GetPaletteEntries tells how many there are.
    std::vector<PALETTEENTRY> entries(GetPaletteEntries(palette, 0, 0, nullptr));
    GetPaletteEntries(palette, 0, uint32_t(entries.size()), entries.data());
    return entries;
}

Result<ARG> paletteFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::Import: {
        TRY_SET(const std::vector<std::byte> file, readFile(call));
        TRY_SET(const auto entries, entriesInFile(file));
        return dataOf(entries);
    }
    case FilterMessage::Convert:
        // The vector from entriesOf lives until dataOf has returned, so the span stays valid.
        return dataOf(entriesOf(HPALETTE(call.data)));
    case FilterMessage::Ask:
    case FilterMessage::Export:
    case FilterMessage::MakeObject:
        return answerAbout(call);
    default:
        return notHandled;
    }
}

}
