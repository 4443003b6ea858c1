// Metafiles for tests, record by record. Numbers stand as records hold them: the last argument first.
#pragma once

#include "common/records.h"
#include "platform/metafile.h"

#include <string_view>

class TestMetafile {
public:
    using F = platform::MetaFunction;

    TestMetafile& add(F function, std::initializer_list<int> numbers, std::span<const std::byte> rest = {})
    {
        const size_t words = 3 + numbers.size() + (rest.size() + 1) / 2, start = bytes_.size();
        put({int(words & 0xFFFF), int(words >> 16), int(function)});
        put(numbers);
        bytes_.insert(bytes_.end(), rest.begin(), rest.end());
        bytes_.resize(start + 2 * words);
        // Other programs rely on both lengths in the header.
        storeNumber<uint32_t>(&bytes_[6], uint32_t(bytes_.size() / 2));
        storeNumber<uint32_t>(&bytes_[12], std::max(loadNumber<uint32_t>(&bytes_[12]), uint32_t(words)));
        return *this;
    }
    // These take the first free place and are selected.
    TestMetafile& pen(int place, int style, int width, int rgb)
    {
        return add(F::CreatePen, {style, width, 0, low(rgb), rgb & 0xFF}).add(F::SelectObject, {place});
    }
    TestMetafile& brush(int place, int style, int rgb, int hatch = 0)
    {
        return add(F::CreateBrush, {style, low(rgb), rgb & 0xFF, hatch}).add(F::SelectObject, {place});
    }

    std::vector<std::byte> bytes() const { return TestMetafile(*this).add(F::End, {}).bytes_; }
    platform::HMETAFILE make() const { return platform::SetMetaFileBitsEx(uint32_t(bytes().size()), bytes().data()); }

    // 200 by 100 units: most of what there is to play.
    static TestMetafile drawing()
    {
        const auto text = [](std::string_view letters) { return std::as_bytes(std::span(letters)); };
        TestMetafile file;
        file.add(F::SetWindowOrigin, {0, 0}).add(F::SetWindowExtent, {100, 200});
        file.pen(0, 0, 2, 0x0028A0).brush(1, 0, 0xFFC83C);
        file.add(F::Rectangle, {45, 45, 5, 5}).add(F::Ellipse, {45, 95, 5, 55});
        file.add(F::DeleteObject, {1}).brush(1, 2, 0xC00000, 5);
        file.add(F::Pie, {25, 100, 25, 150, 45, 145, 5, 105}).add(F::Chord, {0, 175, 50, 175, 45, 195, 5, 155});
        file.brush(2, 0, 0x30A050);
        file.add(F::PolyPolygon, {2, 4, 3, 5, 55, 45, 55, 45, 95, 5, 95, 25, 62, 38, 88, 12, 88});
        file.add(F::SaveState, {}).add(F::IntersectClip, {80, 95, 55, 55});
        file.add(F::RoundRect, {20, 20, 95, 95, 55, 55}).add(F::RestoreState, {-1});
        file.add(F::MoveTo, {95, 55}).add(F::LineTo, {85, 95});
        file.add(F::CreateFont, {-26, 0, 0, 0, 700, 0, 0, 0, 0}, text("Sans")).add(F::SelectObject, {3});
        file.add(F::SetBackMode, {1}).add(F::ExtTextOut, {60, 105, 5, 0}, text("Words"));
        return file;
    }

    // 200 by 100 units. Above: a ring as a region filled, framed, inverted and as a clip that is moved. Below: a star
    // by both fill rules, floods to a border and over a colour, and old bitmaps as a brush and as a picture.
    static TestMetafile areas()
    {
        TestMetafile file;
        const auto from = [&](int x) -> TestMetafile& { return file.add(F::SetWindowOrigin, {0, -x}); };
        file.add(F::SetWindowExtent, {100, 200});
        file.add(F::CreateRegion, {0, 6, 0,  0, 0,  3, 4, 5,  5,  45, 45,  //
                                   2, 5, 18, 5, 45, 2, 4, 18, 32, 5,  18, 32, 45, 4, 2, 32, 45, 5, 45, 2});
        file.brush(1, 0, 0x30A050).brush(2, 0, 0xFFC83C).add(F::FillRegion, {0, 1});
        from(50).add(F::PaintRegion, {0}).add(F::FrameRegion, {0, 1, 2, 4});
        from(100).add(F::Ellipse, {45, 45, 5, 5}).add(F::InvertRegion, {0});
        from(140).add(F::SaveState, {}).add(F::SelectObject, {0}).add(F::OffsetClip, {0, 10});
        file.add(F::Ellipse, {45, 55, 5, 15}).add(F::RestoreState, {-1});

        const auto star = [&] { file.add(F::Polygon, {5, 22, 55, 35, 95, 2, 70, 42, 70, 9, 95}); };
        from(0).add(F::SaveState, {}).add(F::SetFillMode, {2}), star();
        file.add(F::RestoreState, {-1}), from(42), star();
        from(84), star();
        file.add(F::SelectObject, {1}).add(F::FloodFill, {0, 0, 77, 22});
        file.add(F::ExtFloodFill, {1, low(0xFFC83C), 0x3C, 65, 22});
        from(130).add(F::CreatePatternBrush,
                      {0, 8, 4, 2, 0x101, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xF0, 0xF0, 0x0F, 0x0F});
        file.add(F::SelectObject, {3}).add(F::Rectangle, {95, 30, 55, 0});
        file.add(F::StretchBitmap, {0x20, 0xCC, 1, 2, 0, 0, 40, 30, 55, 35, 0, 2, 1, 6, 0x1801, 0, 0xFFFF, 0});
        return file;
    }

private:
    static int low(int rgb) { return rgb >> 16 | (rgb & 0xFF00); }
    void put(std::initializer_list<int> words)
    {
        for (const int word : words)
            bytes_.insert(bytes_.end(), {std::byte(word), std::byte(word >> 8)});
    }

    // In memory, a header of 9 words, version 3, room for 8 objects.
    std::vector<std::byte> bytes_ = [] {
        std::vector<std::byte> header(18);
        header[0] = std::byte(1), header[2] = std::byte(9), header[5] = std::byte(3), header[10] = std::byte(8);
        return header;
    }();
};
