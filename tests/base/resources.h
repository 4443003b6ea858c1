// A book with resources.
#pragma once

#include "base/display/resourceproperties.h"
#include "base/display/resourcerequests.h"
#include "base/model/resourcedata.h"
#include "base/model/resourcerecords.h"
#include "platform/image.h"
#include "tests/base/book.h"
#include "tests/base/walker.h"

using ResourceBytes = std::vector<std::byte>;

inline ResourceBytes bytesIn(const GlobalBlock& block) { return {block.bytes().begin(), block.bytes().end()}; }

inline ResourceBytes dataOf(const RESREF& resource)
{
    return bytesIn(GlobalBlock(must(ask(ResMgrExtract, resource.type, resource.id, resource.book))));
}

inline uint32_t usesOf(const RESREF& resource)
{
    return must(ask(ResMgrGetRefCnt, resource.type, resource.id, resource.book));
}

// The data of a bitmap resource of 32 bits.
inline GlobalBlock bitmapData(SIZE size, auto colorAt)
{
    DibHeader header;
    header.width = size.cx;
    header.height = size.cy;
    header.bitCount = 32;
    std::vector<RGBQUAD> rows;
    for (int y = size.cy; y-- > 0;)
        for (int x = 0; x < size.cx; x++) {
            const COLORREF color = colorAt(x, y);
            rows.push_back({GetBValue(color), GetGValue(color), GetRValue(color)});
        }
    return must(makeBitmapData(must(readDibApart(bytesOfRecord(header), std::as_bytes(std::span(rows)))), {}));
}

inline GlobalBlock plainBitmap(COLORREF color, SIZE size = {8, 8})
{
    return bitmapData(size, [&](int, int) { return color; });
}

struct ResourceBook : TestBook {
    using TestBook::TestBook;

    uint16_t number() const { return thread().book->number; }
    ObjFile objectFile() const { return thread().book->file; }
    std::string findings(uint32_t flags = 0) const { return checkBook(enter().file, flags); }

    Result<RESREF> add(ResourceType type, const GlobalBlock& data, const char* name = nullptr) const
    {
        const ResourceDataSource source{.block = data.handle()};
        RESREF added;
        TRY(ask(ResMgrImport, &added, number(), type, name, ResourceSource::BlockOrFile, toArg(&source)));
        return added;
    }
    Result<RESREF> import(ResourceType type, const std::string& file) const
    {
        return importResourceFile(number(), type, nullptr, file.c_str());
    }
    std::vector<uint16_t> ids(ResourceType type) const
    {
        std::vector<uint16_t> all;
        const auto note = [](const RESREF* resource, void* list, VALUE) {
            static_cast<std::vector<uint16_t>*>(list)->push_back(resource->id);
            return 1;
        };
        const int calls = must(ask(ResMgrEnum, type, number(), note, &all, 0));
        CHECK(calls == int(all.size()));
        return all;
    }
};
