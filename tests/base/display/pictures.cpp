/*
 * Follows pictures, bitmaps, metafiles, stages and stored page images from the data that make them
 * to the pixels of a window, the clipboard, a saved copy and paper. The usual path is to build an
 * object in a TestBook, open a PageWindow on it, change a property and compare pixels, and often
 * to look again at a compacted copy. Sizes of objects are in twips, 15 to the pixel, and window
 * positions in pixels. Some cases change state outside the book, such as the break flag, the
 * clipboard or the cost of a look, and have to put it back.
 */
#include "tests/base/display/window.h"

#include "base/display/bitmaps.h"
#include "base/display/metafiles.h"
#include "base/display/pictures.h"
#include "base/display/storedimages.h"
#include "base/model/layer.h"
#include "base/model/picturedata.h"
#include "base/model/pictureroom.h"
#include "base/model/prepare.h"
#include "base/model/requests.h"
#include "base/model/stage.h"
#include "base/store/screen.h"
#include "common/guards.h"
#include "media/media.h"
#include "platform/clipboard.h"
#include "platform/endrequest.h"
#include "platform/worklimit.h"
#include "tests/base/pictures.h"
#include "tests/base/walker.h"

using namespace std::chrono_literals;

namespace {

constexpr COLORREF green = RGB(0, 128, 0);
constexpr SIZE windowSize{160, 100};

PictureRecord& recordOf(const Reference& picture) { return pictureOf(CdbObjectOfVALUE(*picture)); }

// Counts the kinds that picture data live in, so that a test can compare before and after and see
// whether a picture was let go. Pens and brushes are left out.
size_t drawingObjects()
{
    return size_t(std::ranges::count_if(gdiRegistry.entries, [](const GdiRegistry::Entry& entry) {
        return entry.kind == GdiKind::Bitmap || entry.kind == GdiKind::GlobalBlock || entry.kind == GdiKind::MetaFile;
    }));
}

// Checked, and through a compacting save, which keeps only the huge data that the walk meets.
std::string compactedCopy(const TestBook& book)
{
    // Gives each copy a name of its own, so a second copy doesn't write over one that is still
    // open.
    static int count;
    const std::string path = pathInHome("compact" + std::to_string(++count) + ".vlk");
    CHECK(checkBook(book.enter().file, 0) == "");
    must(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = path.c_str(), .overwrite = true, .compact = true}));
    return path;
}

std::vector<uint32_t> pixelsOf(const TestBook& book)
{
    return PageWindow(book, windowSize, ImageModel::TwoImages).pixels().pixels;
}

}

TEST_CASE("a bitmap of any depth shows with and without its chroma key, also from the saved book")
{
    for (const int bitCount : {1, 4, 8, 24, 32}) {
        CAPTURE(bitCount);
        // Taken before the inner block, at whose end book, window and saved copy are gone; what is
        // then left over was not released.
        const size_t before = drawingObjects();
        {
            TestBook book;
            book.set(*book.background(), Property::FillColor, green);
            const Reference picture = newPaintObject(book, bitCount, 90);
            // Without a border the edge pixels belong to the bitmap itself, and those are the ones
            // looked at.
            book.set(*picture, Property::LineStyle, PEN_NONE);
            CHECK(book.get(*picture, Property::Size) == packPoint(1350, 1350));
            const PageWindow window(book, windowSize, ImageModel::TwoImages);
            // Sets a property, waits for the window and reads pixel 2, 2, which has the bitmap's
            // key colour.
            const auto cornerAfter = [&](Property property, Argument value) {
                book.set(*picture, property, value);
                window.sync();
                return window.at(2, 2);
            };
            CHECK(window.at(2, 0) == testInk);
            // Chroma keying alone changes nothing as long as the fill colour isn't the key; once
            // it is, the green background shows through.
            CHECK(cornerAfter(Property::UseChromakey, true) == testKey);
            CHECK(cornerAfter(Property::FillColor, testKey) == green);
            CHECK(cornerAfter(Property::UseChromakey, false) == testKey);
            CHECK(cornerAfter(Property::UseChromakey, true) == green);
            CHECK(pixelsOf(TestBook(compactedCopy(book))) == window.pixels().pixels);
        }
        CHECK(drawingObjects() == before);
    }
}

TEST_CASE("a picture's data lie near up to 1024 bytes, and are packed only when that is shorter")
{
    TestBook book;
    PictureRecord& record = recordOf(newPaintObject(book, 8, 8));
    for (const size_t size : {1024u, 1025u}) {
        std::vector<std::byte> data(size);
        REQUIRE(PictureStoreData(&record, data, PackData::Yes) == Status::Ok);
        // Zeros pack well, so even 1025 bytes end up short enough to lie near.
        CHECK((record.packed && !record.dataIsHuge && record.dataSize == size));
        // Counting up, no two neighbours are equal and there are no runs to shorten. The second
        // store must also clear the packed size of the first.
        for (size_t i = 0; i < size; i++)
            data[i] = std::byte(i);
        REQUIRE(PictureStoreData(&record, data, PackData::Yes) == Status::Ok);
        CHECK((!record.packed && record.packedSize == 0 && record.dataIsHuge == (size > 1024)));
        CHECK(must(loadPictureData(&record)) == data);
    }
}

TEST_CASE("what is no picture is refused, and damaged data leave their page readable")
{
    TestBook book;
    std::vector<std::byte> dib = testDib(8, 40);
    dib.resize(dib.size() - 100);
    CHECK(tryPlaceBitmap(book, dib).status() == Status::WrongResourceType);
    CHECK(tryPlacePicture(book, {}).status() == Status::EmptyPicture);
    // 3000 pixels are 45000 twips, more than a signed 16-bit coordinate can hold.
    const HBITMAP wide = CreateBitmap(3000, 1, 1, 1, nullptr);
    CHECK(newPaintObjectFromBitmap(book.thread().page->record, wide).status() == Status::BeyondLimits);
    DeleteObject(wide);

    // The damage goes straight into the records, past the checks of the property calls; the book
    // is then reopened so that they are read from the start.
    recordOf(newPaintObject(book, 24, 60)).dataSize = 0x7FFFFFFF;
    recordOf(newPicture(book)).data = 2;
    (void)newBox(book, {1500, 0, 2400, 900}, green);
    book.reopen();
    CHECK(PageWindow(book, windowSize, ImageModel::OneImage).at(130, 30) == green);
}

TEST_CASE("a picture shows as its frame while others leave no room")
{
    // Takes the whole room that pictures may use, so that the book's picture finds none left.
    PictureRoom others = takePictureRoom(mostForPictures());
    REQUIRE(others);  // all before have given theirs back
    TestBook book;
    (void)newPicture(book,
                     TestMetafile().add(MetaFunction::StretchPicture, {0x20, 0xCC, 0, 48, 48, 0, 0, 100, 200, 0, 0},
                                        testDib(1, 48)));
    // Reopening makes the picture load again; one that became a frame could otherwise stay a frame
    // after room is free.
    const auto isShown = [&] {
        book.reopen();
        return PageWindow(book, windowSize, ImageModel::OneImage).at(50, 25) == testInk;
    };
    CHECK(!isShown());
    others.reset();
    CHECK(isShown());
}

TEST_CASE("a metafile picture becomes a paint object that looks the same and keeps id, name and place")
{
    TestBook book;
    (void)newBox(book, {1800, 0, 2100, 900}, green);
    const Reference picture = newPicture(book);
    book.set(*picture, Property::Name, "drawing");
    // Hatches repeat after eight pixels.
    book.set(*picture, Property::Position, packPoint(120, 240));
    (void)newBox(book, {0, 0, 600, 600}, green);
    CHECK(getProperty(book.instance, *picture, Property::Transparent).status() == Status::NotSupported);
    CHECK(setProperty(book.instance, *picture, Property::BorderStyle, 2).status() == Status::OutOfRange);
    const auto id = uint32_t(book.get(*picture, Property::IdNumber));
    const ARG place = book.get(*picture, Property::Layer);
    const std::vector<uint32_t> before = pixelsOf(book);

    CHECK(book.send(*picture, StoreMessage::ConvertToBitmap) == 1);
    CHECK(pixelsOf(book) == before);
    const TestBook saved(compactedCopy(book));
    const Reference painted = saved.object(ObjectClass::PaintObject, id);
    CHECK(saved.nameOf(*painted) == "drawing");
    CHECK(saved.get(*painted, Property::Layer) == place);
    CHECK(saved.send(*painted, StoreMessage::ConvertToBitmap) == 1);
    CHECK(pixelsOf(saved) == before);
}

TEST_CASE("a metafile without a window of its own is scaled with its group, which is rendered as it shows")
{
    TestBook book;
    TestMetafile drawing;
    // Metafile records hold their parameters in reverse: bottom 100, right 200, top 0, left 100,
    // which is the right half of a drawing 200 wide.
    drawing.brush(0, 0, 0x008000).add(MetaFunction::Rectangle, {100, 200, 0, 100});
    const Reference picture = newPicture(book, drawing), box = newBox(book, {0, 750, 1500, 900}, testInk);
    const uint32_t ids[] = {recordOf(picture).id, uint32_t(book.get(*box, Property::IdNumber))};
    const IdList list{ids};
    book.send(*book.shownPage(), StoreMessage::GroupByIds, 2, &list);
    const Reference group = must(askReference(CdbParentVALUE, *picture));
    book.set(*group, Property::Bounds, packPoint(300, 150), packPoint(2100, 1050));

    const PageWindow window(book, windowSize, ImageModel::TwoImages);
    // The group now starts at pixel 20, and the drawing in it is stretched to 120 pixels. Its
    // green half thus begins at 20 + 60 = 80: 75 is still bare and 85 is green.
    CHECK(std::array{window.at(75, 50) == green, window.at(85, 50) == green, window.at(135, 15) == green}
          == std::array{false, true, true});
    // The given colour fills what no member covers. The bitmap belongs to the caller, and the
    // device context that holds it has to go before the bitmap can be deleted.
    const auto bitmap = HBITMAP(book.get(*group, Property::RenderedBitmap, testKey));
    const HDC hdc = CreateCompatibleDC(0);
    SelectObject(hdc, bitmap);
    CHECK(std::array{GetPixel(hdc, 55, 40), GetPixel(hdc, 65, 40), GetPixel(hdc, 65, 55)}
          == std::array{testKey, green, testInk});
    DeleteDC(hdc);
    DeleteObject(bitmap);
}

TEST_CASE("a drawing that takes the user too long is a frame until its page is shown anew")
{
    TestBook book;
    TestMetafile drawing;
    drawing.brush(0, 0, 0x008000).add(MetaFunction::Rectangle, {100, 200, 0, 0});
    const Reference quick = newPicture(book, drawing);
    book.set(*quick, Property::Position, packPoint(0, 750));
    // The same drawing grows, so pictures made from here on carry 41 rectangles while quick keeps
    // one.
    for (int i = 0; i < 40; i++)
        drawing.add(MetaFunction::Rectangle, {100, 200, 0, 0});
    // Each alone is quick enough.
    for (int i = 0; i < 9; i++)
        book.set(*newPicture(book, drawing), Property::Position, packPoint(0, 750));
    const Reference picture = newPicture(book, drawing);
    const auto colourIn = [](const PageWindow& window) { return window.at(50, 25); };
    {
        // Makes the work seem slow for this block, so that a few dozen records are enough to reach
        // the limit.
        const Replaced<std::chrono::nanoseconds> slowRecords(testCostOfLook, 2ms);
        std::atomic<uint8_t> bothShiftKeys = 3;
        SetBreakFlag(&bothShiftKeys);
        const PageWindow window(book, windowSize, ImageModel::TwoImages);
        // The flag points at a local variable, so it has to be taken back before that goes out of
        // scope.
        SetBreakFlag(nullptr);
        // Moves the picture by one pixel, so that the window has to draw it again with the keys
        // released; it must still be a frame.
        book.set(*picture, Property::Position, packPoint(15, 0));
        window.sync();
        CHECK(colourIn(window) != green);
        // Who ends a script with these keys keeps his drawings.
        CHECK(window.at(50, 75) == green);
    }
    book.reopen();
    CHECK(colourIn(PageWindow(book, windowSize, ImageModel::TwoImages)) == green);
}

TEST_CASE("who doesn't wait until a drawing is on paper keeps it in his window")
{
    TestBook book;
    TestMetafile drawing;
    drawing.brush(0, 0, 0x008000);
    for (int i = 0; i < 400; i++)
        drawing.add(MetaFunction::Rectangle, {100, 200, 0, 0});
    (void)newPicture(book, drawing);
    const PageWindow window(book, windowSize, ImageModel::TwoImages);
    // Plays the printer: it answers a paint notice by having the image copied to its device
    // context, and agrees to everything else.
    const CDBCLIENTPROC printer = [](Notice notice, ARG record, const NoticeBlock*) -> ARG {
        if (auto* const paint = pointerIn<PAINTREC>(record); notice == Notice::Paint && paint->hdc)
            paint->callback(paint, nullptr, SRCCOPY);
        return 1;
    };
    const CDBID printing = must(ask(CdbCreateInstance, printer, true, uint8_t(ImageModel::TwoImages)));
    must(ask(CdbFileClone, printing, book.instance));
    must(ask(CdbViewPage, printing, PageBy::Index, 0));
    std::atomic<uint8_t> bothShiftKeys = 3;
    SetBreakFlag(&bothShiftKeys);
    const HDC paper = GetDC(window.window);
    const RECT page{0, 0, 2400, 1500};
    const Replaced<std::chrono::nanoseconds> slowRecords(testCostOfLook, 2ms);
    CHECK(ask(CdbPaintClient, printing, &page, paper, PRINT_ON, 0).status() == Status::Cancelled);
    ReleaseDC(window.window, paper);
    // From here on no keys are held. The records are still slow up to the end of the test, but
    // nobody breaks off the drawing below.
    SetBreakFlag(nullptr);
    must(ask(CdbViewNone, printing));
    must(ask(CdbFileClose, printing, 1));
    must(ask(CdbDestroyInstance, printing));
    // Drawn again.
    must(ask(CdbSetImageMemoryModel, window.instance, uint16_t(ImageModel::OneImage)));
    window.sync();
    CHECK(window.at(50, 25) == green);
}

TEST_CASE("what a picture offers the clipboard makes the same picture again")
{
    TestBook book;
    const OP page = book.thread().page->record;
    const auto offersOf = [](const Reference& picture) {
        std::map<uint32_t, HANDLE> offers;
        (void)offerPictureFormats(&recordOf(picture), [&](uint32_t format, HANDLE data) { offers[format] = data; });
        return offers;
    };
    const Reference bitmap = newPaintObject(book, 24, 21), drawing = newPicture(book);
    book.set(*bitmap, Property::FillColor, testKey);
    book.set(*bitmap, Property::UseChromakey, true);
    const auto offered = offersOf(bitmap), drawn = offersOf(drawing);
    const GlobalBlock dib(offered.at(CF_DIB)), described(drawn.at(CF_METAFILEPICT)), pixels(drawn.at(CF_DIB));
    const auto* const metafile = reinterpret_cast<const METAFILEPICT*>(described.bytes().data());

    // Compares the stored bytes as well as the bounds, so a picture that merely looks alike would
    // fail.
    const auto checkSame = [&](OH made, const Reference& original) {
        const OP copy = ObjNearToOP(page, LOWORD(made));
        CHECK(must(loadPictureData(copy)) == must(loadPictureData(&recordOf(original))));
        CHECK(pictureOf(copy).bounds.get() == recordOf(original).bounds.get());
    };
    checkSame(must(NewPaintObject(page, dib.handle())), bitmap);
    checkSame(must(newPaintObjectFromBitmap(page, offered.at(CF_BITMAP))), bitmap);
    checkSame(must(NewPictureFromMetaFilePict(page, metafile)), drawing);
    // A bitmap and a metafile are GDI objects; freeing the memory block that names the metafile
    // wouldn't delete it.
    DeleteObject(offered.at(CF_BITMAP));
    DeleteMetaFile(metafile->hMF);
    // For programs that take no metafiles.
    CHECK(must(readDib(pixels.bytes())).size == SIZE{100, 50});

    const GlobalBlock resource(HGLOBAL(book.send(*drawing, StoreMessage::MakeBitmapData)));
    CHECK(must(readBitmapData(resource.bytes())).dib.size == SIZE{100, 50});
}

TEST_CASE("a drawing that sets no window takes its frame along to the clipboard")
{
    TestBook book;
    TestMetafile file;
    file.brush(0, 0, 0x000000).add(MetaFunction::Rectangle, {150, 300, 100, 200});
    // The frame is 200 by 100 units at 192 to the inch, thus 1500 by 750 twips, and doesn't start
    // at zero. If it were lost on the way, the black rectangle would come out in another place.
    const GRAPHICIMPORT source{.metafile = file.make(), .frame = {100, 50, 300, 150}, .unitsPerInch = 192};
    const Reference drawing = book.object(ObjectClass::Picture, must(tryPlacePicture(book, source)));
    DeleteMetaFile(source.metafile);
    GlobalBlock offered, pixels;
    (void)offerPictureFormats(&recordOf(drawing), [&](uint32_t format, HANDLE data) {
        (format == CF_METAFILEPICT ? offered : pixels) = GlobalBlock(data);
    });
    const auto& picture = *reinterpret_cast<const METAFILEPICT*>(offered.bytes().data());

    // Its lower right quarter is black.
    const HBITMAP bitmap = must(MetafileToBitmap(picture, {0, 0, 1500, 750}));
    const HDC hdc = CreateCompatibleDC(0);
    SelectObject(hdc, bitmap);
    CHECK(std::array{GetPixel(hdc, 47, 40), GetPixel(hdc, 90, 22), GetPixel(hdc, 53, 28), GetPixel(hdc, 97, 47)}
          == std::array{0xFFFFFFu, 0xFFFFFFu, 0u, 0u});
    DeleteDC(hdc);
    DeleteObject(bitmap);
    DeleteMetaFile(picture.hMF);
}

TEST_CASE("a pasted metafile that is one bitmap gets its size only from a program that is known to tell it wrong")
{
    TestBook book;
    const OP page = book.thread().page->record;
    TestMetafile file;
    file.add(MetaFunction::StretchPicture, {0x20, 0xCC, 0, 48, 48, 0, 0, 48, 48, 0, 0}, testDib(1, 48));
    // 2540 hundredths of a millimetre are one inch, 1440 twips, while the 48 pixels of the bitmap
    // make 720.
    const METAFILEPICT pasted{MM_ANISOTROPIC, 2540, 2540, file.make()};
    const OpenedClipboard opened(0);
    // The contents of the block don't matter, just that the format is there. With the first name
    // the bitmap's pixels give the size, with the other the stated inch does.
    for (const auto& [format, twips] : {std::pair{"psp clipboard image 5", 720}, {"Other", 1440}}) {
        // The first format must be gone before the second round, or it would decide that one as
        // well.
        EmptyClipboard();
        SetClipboardData(RegisterClipboardFormat(format), GlobalAlloc(GHND, 1));
        const OH made = must(NewPictureFromMetaFilePict(page, &pasted));
        CHECK(pictureOf(ObjNearToOP(page, LOWORD(made))).bounds->right == twips);
    }
    EmptyClipboard();
    DeleteMetaFile(pasted.hMF);
}

TEST_CASE("straight from its bits a picture is cut to its rectangle, or squeezed where it has too many pixels")
{
    const TestStore store;
    const std::vector<std::byte> dib = testDib(8, 20);
    const std::byte* const bits = dib.data() + DIBHeaderSize(dib.data());
    const HBITMAP bitmap = CreateBitmap(20, 20, 1, 32, nullptr);
    const HDC hdc = CreateCompatibleDC(0);
    SelectObject(hdc, bitmap);
    // 300 twips are the 20 pixels of the bitmap, so nothing is scaled, and the rectangle ends at
    // pixel 10, which must stay untouched.
    const RECT half{0, 0, 150, 150};
    must(DrawDIBTransparent(hdc, dib.data(), bits, Stretch::No, SIZE{300, 300}, &half, testKey));
    CHECK(std::array{GetPixel(hdc, 0, 0), GetPixel(hdc, 0, 1), GetPixel(hdc, 10, 0)} == std::array{testInk, 0u, 0u});
    must(DIBStretchToDC(hdc, dib.data(), bits, Stretch::No, SIZE{300, 300}, &half, SRCCOPY));
    CHECK(std::array{GetPixel(hdc, 0, 0), GetPixel(hdc, 0, 1), GetPixel(hdc, 10, 0)}
          == std::array{testInk, testKey, 0u});
    // 20 pixels have to fit into one. That succeeds although stretching is ruled out.
    CHECK(DIBStretchToDC(hdc, dib.data(), bits, Stretch::No, SIZE{15, 15}, &half, SRCCOPY));
    DeleteDC(hdc);
    DeleteObject(bitmap);
}

TEST_CASE("a metafile's size and bitmaps are told from its records")
{
    using F = MetaFunction;
    const TestStore store;
    // Without an extent there is a default of 1920; a side given alone as -2540 counts by its
    // amount and serves for both.
    CHECK(MetaPictExtentToPage(MM_ANISOTROPIC, {0, 0}) == SIZE{1920, 1920});
    CHECK(MetaPictExtentToPage(MM_ISOTROPIC, {-2540, 0}) == SIZE{1440, 1440});
    // With the origin moved by 5, the bitmap no longer starts at the drawing's corner, so the
    // metafile doesn't pass as a plain bitmap.
    for (const int origin : {0, 5}) {
        TestMetafile file;
        file.add(F::SetWindowOrigin, {origin, 0})
            .add(F::StretchPicture, {0x20, 0xCC, 0, 9, 9, 0, 0, 9, 9, 0, 0}, testDib(1, 9));
        const HMETAFILE metafile = file.make();
        CHECK(MetaHasBitmaps(metafile));
        CHECK(MetaGetPaletteInfo(metafile, WhichPalette::First) == std::vector{testKey, testInk});
        CHECK(plainBitmapSizeOfMetafile(metafile) == (origin ? std::nullopt : std::optional(SIZE{9, 9})));
        DeleteMetaFile(metafile);
    }
}

TEST_CASE("a stage's bounds and its media size follow each other")
{
    TestBook book;
    // 1635 by 885 twips are 109 by 59 pixels, of which the media get 100 by 50; border and frame
    // take the other nine.
    const Reference stage = book.newObject(ObjectClass::Stage, {1500, 1500, 3135, 2385});
    const auto bounds = [&] { return widened(recordOf(stage).bounds); };
    CHECK(book.get(*stage, Property::MediaSize) == packPoint(100, 50));
    // 2150 pixels are too wide; the request is dropped and the old size stays.
    book.set(*stage, Property::MediaSize, packPoint(2150, 100));
    CHECK(book.get(*stage, Property::MediaSize) == packPoint(100, 50));
    book.set(*stage, Property::BorderWidth, 150);
    // The border grows outwards and the media keep their size: 1500 for them, twice 150 for the
    // border and 45 for the rest make 1845.
    CHECK(bounds() == RECT{1500, 1500, 3345, 2595});
    book.set(*stage, Property::Size, 1995, 1095);
    // What isn't media takes 345 twips: (1995 - 345) / 15 = 110 and (1095 - 345) / 15 = 50.
    CHECK(book.get(*stage, Property::MediaSize) == packPoint(110, 50));

    book.set(*stage, Property::StageSizing, 3);
    book.set(*stage, Property::StageAnchor, 0);
    book.set(*stage, Property::MediaSize, packPoint(90, 30));
    // The stage shrinks by 300 each way and keeps its middle, so each side moves in by 150.
    CHECK(bounds() == RECT{1650, 1650, 3345, 2445});
    RECT inner, media;
    book.get(*stage, Property::InnerBounds, &inner);
    book.get(*stage, Property::MediaBounds, &media, book.instance);
    CHECK(inner == RECT{1830, 1830, 3180, 2280});
    CHECK(media == RECT{122, 122, 212, 152});

    const TestBook saved(compactedCopy(book));
    const Reference again = saved.object(ObjectClass::Stage, uint32_t(book.get(*stage, Property::IdNumber)));
    CHECK(widened(recordOf(again).bounds) == bounds());
    CHECK(getProperty(saved.instance, *again, Property::MediaBounds, &media, book.instance).status()
          == Status::NoMediaInView);
}

TEST_CASE("a stage takes the size of its media, tells the engine where it lies, and lets go when the page is left")
{
    TestBook book;
    const Reference stage = book.newObject(ObjectClass::Stage, {150, 150, 900, 900});
    book.set(*stage, Property::StageSizing, 3);
    book.set(*stage, Property::PostEffect, "wipe left");
    (void)book.addPage();
    const PageWindow window(book, windowSize, ImageModel::TwoImages);

    MPMEDIABLOCK block{mpAppCheckin()};
    MPOPENPARMS source;
    source.source = MPOPENPARMS::Source::Memory;
    // A bitmap in memory serves as the media, so no file is needed. It is deleted after the
    // checkout, when the engine no longer has a use for it.
    source.bitmap = CreateBitmap(64, 24, 1, 32, nullptr);
    REQUIRE(mpOpenMedia(&block, &source));
    const auto video = [&] {
        MPVIDEOPARMS now;
        mpGetVideoParms(&block, &now);
        return now;
    };
    const StageMediaRequest request{window.instance, block.application};
    CHECK(book.set(*stage, Property::StageMedia, block.media, &request) == block.media);
    CHECK(book.get(*stage, Property::MediaSize) == packPoint(64, 24));
    book.set(*stage, Property::Position, packPoint(300, 150));
    CHECK(video().window == window.window);
    // The stage lies at pixel 20, 10. Border and frame take another 45 + 30 twips, or five pixels,
    // so the media start at 25, 15.
    CHECK(video().rect == RECT{25, 15, 89, 39});
    CHECK(video().postEffect == "wipe left color 192,192,192");

    window.show(1);
    CHECK(video().window == 0);
    CHECK(book.get(*stage, Property::StageMedia, &request) == 0);
    mpAppCheckout(block.application);
    DeleteObject(source.bitmap);
}

TEST_CASE("a page is shown from its stored image until it or its background changes")
{
    const auto shownPixels = [](const TestBook& of) {
        return PageWindow(of, windowSize, ImageModel::TwoImages).onScreen().pixels;
    };
    TestBook book;
    must(ask(CdbViewBkgnd, book.instance));
    const auto backId = uint32_t(book.get(*newBox(book, {1200, 0, 1800, 600}, testInk), Property::IdNumber));
    book.show(0);
    const auto id = uint32_t(book.get(*newBox(book, {0, 0, 600, 600}, green), Property::IdNumber));
    (void)newShape(book, ObjectClass::Ellipse, {300, 300, 900, 900}, TestBook::plainAttributes());
    const std::vector<uint32_t> drawn = shownPixels(book);
    book.set(*book.shownPage(), Property::StoreImage, true);
    // Returning 0 breaks off the storing; the plus sign below turns the lambda into a function
    // pointer.
    const auto cancel = [](ARG, uint32_t, uint32_t) { return 0; };
    CHECK(ask(CdbImageStore, book.instance, 0, 1, +cancel, 0).status() == Status::Cancelled);
    must(ask(CdbImageStore, book.instance, 0, 1, nullptr, 0));
    // The second takes the place of the first, and needs a view of its own.
    must(ask(CdbViewBkgnd, book.instance));
    must(ask(CdbImageStore, book.instance, 0, 1, nullptr, 0));
    const std::string path = compactedCopy(book);

    for (const bool changesBackground : {false, true}) {
        // Each round opens the copy again, as a round ends with the stored image out of date.
        const TestBook saved(path);
        HGLOBAL list = 0;
        // Still one after storing twice. The list is handed over to the caller, who frees it.
        CHECK(saved.get(*saved.shownPage(), Property::StoredImages, &list) == 1);
        GlobalFree(list);
        CHECK(saved.get(*saved.shownPage(), Property::ImageInvalid) == 0);
        // Behind the display's back: only the image still has it.
        const Reference box = saved.object(ObjectClass::Rectangle, id);
        // If the page were drawn from its objects, the box would be missing and the comparison
        // would fail.
        graphicOf(CdbObjectOfVALUE(*box)).hiddenFromReaders = true;
        CHECK(shownPixels(saved) == drawn);

        if (changesBackground)
            must(ask(CdbViewBkgnd, saved.instance));
        // This change goes through the property call, which does mark the image; a box on the
        // background counts as much as one on the page.
        saved.set(changesBackground ? *saved.object(ObjectClass::Rectangle, backId) : *box, Property::LineStyle, 5);
        saved.show(0);
        CHECK(saved.get(*saved.shownPage(), Property::ImageInvalid) == 1);
        // 20, 20 lies in the hidden box, so once the image is out of use the green is gone.
        CHECK(PageWindow(saved, windowSize, ImageModel::TwoImages).at(20, 20) != green);
    }
}

TEST_CASE("a background is shown from its stored image, which goes when it is asked for in another size")
{
    TestBook book;
    must(ask(CdbViewBkgnd, book.instance));
    const auto id = uint32_t(book.get(*newBox(book, {0, 0, 600, 600}, green), Property::IdNumber));
    book.set(*book.background(), Property::StoreImage, true);
    must(ask(CdbImageStore, book.instance, 1, 1, nullptr, 0));

    const TestBook saved(compactedCopy(book));
    must(ask(CdbViewBkgnd, saved.instance));
    graphicOf(CdbObjectOfVALUE(*saved.object(ObjectClass::Rectangle, id))).hiddenFromReaders = true;
    saved.show(0);
    CHECK(PageWindow(saved, windowSize, ImageModel::TwoImages).at(20, 20) == green);

    // The stored image doesn't have 9 by 9 pixels, so there is no result, and the image is dropped
    // as well: the count below is 0.
    CHECK(!must(LevelImageFromStored(HDC{}, saved.thread().background->record, SIZE{9, 9})));
    HGLOBAL list = 0;
    CHECK(saved.get(*saved.background(), Property::StoredImages, &list) == 0);
}
