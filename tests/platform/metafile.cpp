/*
 * Plays metafiles onto bitmaps in memory and checks the pixels: against stored pictures, against
 * the same drawing made directly, or one by one. TestMetafile or a file supplies the record bytes,
 * SetMetaFileBitsEx makes a handle of them, and Canvas::play scales the result into a given
 * rectangle and uses the handle up. The later cases feed records that reach for the caller's
 * state, claim much memory or are damaged.
 */
#include "tests/platform/metafiles.h"

#include "platform/inner/image.h"
#include "tests/platform/picture.h"

#include <doctest/doctest.h>

#include <QFile>

#include <random>

using namespace platform;

namespace {

using F = MetaFunction;

// A 32-bit bitmap with a memory context of its own. The context is declared first and so exists
// before the bitmap; the constructor's body then joins the two.
struct Canvas {
    Canvas(int width, int height) : bitmap(CreateBitmap(width, height, 1, 32, nullptr))
    {
        SelectObject(context, bitmap);
        // A new bitmap has no defined contents, and the checks count on white wherever nothing was
        // drawn.
        PatBlt(context, 0, 0, width, height, WHITENESS);
    }
    ~Canvas()
    {
        // The context goes first, because a bitmap can't be deleted while a context has it
        // selected.
        DeleteDC(context);
        DeleteObject(bitmap);
    }

    // It is deleted afterwards.
    void play(HMETAFILE metafile, POINT corner, SIZE size) const
    {
        // The default mapping mode ignores extents, so the mode is set before them. A metafile
        // with a window of 200 by 100 units that is played at {400, 200} then gets two pixels to a
        // unit.
        SetMapMode(context, MM_ANISOTROPIC);
        SetViewportOrgEx(context, corner.x, corner.y, nullptr);
        SetViewportExtEx(context, size.cx, size.cy, nullptr);
        CHECK(PlayMetaFile(context, metafile));
        DeleteMetaFile(metafile);
    }
    QImage image() const { return BitmapOf(bitmap)->surface->image.copy(); }

    HDC context = CreateCompatibleDC(0);
    HBITMAP bitmap;
};

}

TEST_CASE("a placeable metafile plays at three sizes as it did")
{
    const std::vector<std::byte> drawing = TestMetafile::drawing().bytes();
    const std::vector<std::byte> file = WritePlaceableMetafile({{0, 0, 200, 100}, 96, drawing});
    const std::optional<PlaceableMetafile> read = ReadPlaceableMetafile(file);
    REQUIRE(read);
    CHECK(read->frame == RECT{0, 0, 200, 100});
    // Canvas::play deletes what it is given, so every size needs a new handle from the same bytes.
    const auto make = [&] { return SetMetaFileBitsEx(uint32_t(read->metafile.size()), read->metafile.data()); };
    const Canvas canvas(400, 300);
    canvas.play(make(), {0, 0}, {200, 100});
    canvas.play(make(), {250, 25}, {100, 50});
    canvas.play(make(), {0, 100}, {400, 200});
    CHECK(looksLike(canvas.image(), "metafile"));
}

TEST_CASE("regions, fill rules, floods and old bitmaps grow with their metafile")
{
    const Canvas canvas(400, 300);
    canvas.play(TestMetafile::areas().make(), {0, 0}, {200, 100});
    // Negative extents mirror both ways: unit (0, 0) lands on pixel (400, 100) and (200, 100) on
    // (200, 0), which fills the upper right quarter.
    canvas.play(TestMetafile::areas().make(), {400, 100}, {-200, -100});
    canvas.play(TestMetafile::areas().make(), {0, 100}, {400, 200});
    CHECK(looksLike(canvas.image(), "metafile-areas"));
}

// Both are files/drawing.svg, as two drawing programs export it.
TEST_CASE("metafiles of other programs play at three sizes as they did")
{
    const Canvas canvas(700, 500);
    int top = 0;
    for (const QString name : {"drawing-paths", "drawing-shapes"}) {
        QFile file(TEST_FOLDER "/files/" + name + ".wmf");
        REQUIRE(file.open(QFile::ReadOnly));
        const QByteArray bytes = file.readAll();
        const auto read = ReadPlaceableMetafile(std::as_bytes(std::span(bytes.data(), size_t(bytes.size()))));
        REQUIRE(read);
        // The pictures stand side by side: widths 100, 200 and 400 start at 0, 100 and 300 and end
        // at 700. The highest is 400 * 5 / 8 = 250, which is the step to the next row.
        for (const int width : {100, 200, 400})
            canvas.play(SetMetaFileBitsEx(uint32_t(read->metafile.size()), read->metafile.data()), {width - 100, top},
                        {width, width * 5 / 8});
        top += 250;
    }
    CHECK(looksLike(canvas.image(), "metafile-foreign"));
}

TEST_CASE("what is recorded plays with the same pixels")
{
    const auto draw = [](HDC context) {
        SelectObject(context, GetStockObject(GRAY_BRUSH));
        Ellipse(context, 2, 1, 29, 12);
    };
    const HDC recorder = CreateMetaFile(nullptr);
    // The recorded window is as large as the viewport that play sets, so one unit is one pixel, as
    // in the direct drawing.
    SetWindowExtEx(recorder, 31, 20, nullptr);
    draw(recorder);
    const Canvas played(31, 20), drawn(31, 20);
    played.play(CloseMetaFile(recorder), {}, {31, 20});
    draw(drawn.context);
    CHECK(played.image() == drawn.image());
}

TEST_CASE("a metafile gets beyond neither the clip nor the saved states of its context")
{
    TestMetafile file;
    // Two restores without a save of their own, a request to drop the clip, and a save that is
    // never undone.
    file.add(F::RestoreState, {-1}).add(F::RestoreState, {-2}).add(F::SelectClipRegion, {0}).add(F::SaveState, {});
    // Numbers stand last first, so this moves the clip 2 to the right. Together with the caller's
    // columns 0 to 3, only columns 2 and 3 may turn black.
    file.add(F::IntersectClip, {9, 9, 0, 0}).add(F::OffsetClip, {0, 2});
    file.add(F::PatternFill, {LOWORD(BLACKNESS), HIWORD(BLACKNESS), 9, 9, 0, 0});
    const Canvas canvas(9, 9);
    SaveDC(canvas.context);
    IntersectClipRect(canvas.context, 0, 0, 4, 9);
    canvas.play(file.make(), {}, {1, 1});
    CHECK(canvas.image().pixel(3, 3) == 0xFF000000);
    CHECK(canvas.image().pixel(5, 3) == 0xFFFFFFFF);
    // The caller's own SaveDC was the first level. A 1 here would mean that the metafile had
    // popped it, a 3 that its own save was left behind.
    CHECK(SaveDC(canvas.context) == 2);
}

TEST_CASE("pattern brushes and saved clips that a few bytes claim keep to a limit together")
{
    BITMAPINFOHEADER header;
    header.biWidth = header.biHeight = 4096;
    header.biBitCount = 8;
    header.biCompression = BI_RLE8;
    header.biSizeImage = 2;
    header.biClrUsed = 1;
    // After the header come one colour of four zero bytes, which is black, and two bytes of packed
    // picture. These few bytes claim 4096 * 4096 pixels, 16 MiB at 8 bits each.
    std::vector<std::byte> dib(sizeof header + 6);
    std::memcpy(dib.data(), &header, sizeof header);
    dib.back() = std::byte(1);  // the end of the picture
    TestMetafile file;
    for (int i = 0; i < 5; i++)
        file.add(F::CreateDibBrush, {5, 0}, dib);
    // Works on a copy of the records, so that the selection and the rectangle don't pile up in
    // file, while records added to file later are seen.
    const auto filledBy = [&](int brush) {
        const Canvas canvas(9, 9);
        canvas.play(TestMetafile(file).add(F::SelectObject, {brush}).add(F::Rectangle, {9, 9, 0, 0}).make(), {},
                    {1, 1});
        return canvas.image().pixel(4, 4);
    };
    CHECK(filledBy(3) == 0xFF000000);
    // The fifth brush was not made, so the rectangle is filled with the white brush that a context
    // starts with.
    CHECK(filledBy(4) == 0xFFFFFFFF);

    // Nor is there any room for a saved clip then.
    file.add(F::SaveState, {}).add(F::IntersectClip, {0, 0, 0, 0}).add(F::RestoreState, {-1});
    // Brush 3 painted black before. White now means that the empty clip stayed, as there was no
    // saved one to return to.
    CHECK(filledBy(3) == 0xFFFFFFFF);
}

TEST_CASE("a metafile with any byte changed is refused or played")
{
    const std::vector<std::byte> good[] = {TestMetafile::drawing().bytes(), TestMetafile::areas().bytes()};
    const Canvas canvas(40, 20);
    std::mt19937 random(1);
    int refused = 0;
    for (size_t i = 0; i < 2000; i++) {
        std::vector<std::byte> bytes = good[i % 2];
        // The two metafiles take turns, and i / 2 walks through the bytes of each, starting over
        // at the end. The fixed seed gives the same changes on every run.
        bytes[i / 2 % bytes.size()] = std::byte(random());
        if (const HMETAFILE metafile = SetMetaFileBitsEx(uint32_t(bytes.size()), bytes.data()))
            canvas.play(metafile, {}, {40, 20});
        else
            refused++;
    }
    // Both outcomes must be frequent, or the loop would test only one path: fewer than 1800
    // refusals leave more than 200 metafiles that were played.
    CHECK(refused > 100);
    CHECK(refused < 1800);
}
