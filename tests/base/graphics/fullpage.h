// A page with objects of every sort, and what comes of pasting a stream that was made of it.
#pragma once

#include "base/model/objectstreams.h"
#include "base/model/picture.h"
#include "base/model/selection.h"
#include "base/model/transfer.h"
#include "base/tables/objectclass.h"
#include "common/records.h"
#include "pcode/property.h"
#include "tests/base/resources.h"

// Two buttons share one picture, and there is a group in a group.
inline void fillPage(const ResourceBook& book)
{
    const auto command = [&](SelectCommand what, Argument first = {}, Argument second = {}) {
        must(ask(CdbSendSelect, book.instance, what, first.word, second.word));
    };
    using enum ObjectClass;
    for (const ObjectClass kind : {Rectangle, Line, Arc}) {
        book.newObject(kind, {0, 0, 900, 600});
        command(SelectCommand::SelectAll);
        if (kind != Rectangle)
            command(SelectCommand::Group);
    }
    const RESREF red = must(book.add(ResourceType::Bitmap, plainBitmap(RGB(255, 0, 0), {2, 2}), "red"));
    for (int i = 0; i < 2; i++)
        book.set(*book.newObject(Button, {0, 900, 900, 1500}), Property::NormalGraphic, 0, &red);
    for (const ObjectClass kind : {Field, RecordField, ComboBox})
        book.set(*book.newObject(kind, {1500, 0, 3000, 600}), Property::Text, "text");
    book.newObject(Polygon, {3000, 0, 4000, 900});
    book.newObject(Stage, {4000, 0, 5500, 900});

    const GlobalBlock data = plainBitmap(RGB(0, 0, 255), {3, 3});
    const GlobalBlock file = must(joinInBlock({must(readBitmapData(data.bytes())).file}));
    const GRAPHICIMPORT picture{.kind = GRAPHICIMPORT::Kind::Bitmap, .frame = {}, .bitmap = file.handle()};
    const OBJATTRS attributes = book.plainAttributes();
    command(SelectCommand::PlacePicture, &picture, &attributes);
}

inline ResourceBytes streamOfPage(const ResourceBook& book)
{
    book.enter();
    ResourceBytes stream = bytesIn(must(XferWritePage(PageAlone::No)));
    stream.resize(loadNumber<uint32_t>(stream.data()));  // its code page stands behind it, and may be missing
    return stream;
}

// The stream says that it is as long as it is.
inline Status pastePage(const ResourceBook& book, std::span<const std::byte> stream)
{
    const GlobalBlock block = must(joinInBlock({stream}));
    if (stream.size() >= sizeof(uint32_t))
        storeNumber<uint32_t>(block.bytes().data(), uint32_t(stream.size()));
    return PageInsertFromBlock(book.enter().page, block.handle(), nullptr).status();
}
