// Metafiles for tests, record by record. Numbers stand as records hold them: the last argument first.
#pragma once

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
