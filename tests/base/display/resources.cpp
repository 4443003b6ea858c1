// The resource manager: what is drawn with, what travels between books, and what others request.

#include "tests/base/resources.h"

#include "base/display/inner/backdrop.h"
#include "base/display/resourceclients.h"
#include "base/display/resourcetransfer.h"
#include "common/guards.h"
#include "platform/endrequest.h"
#include "platform/process.h"
#include "platform/worklimit.h"
#include "tests/base/display/window.h"

#include <filesystem>
#include <fstream>

using namespace std::chrono_literals;

namespace {

using enum ResourceType;

constexpr COLORREF red = RGB(255, 0, 0), green = RGB(0, 255, 0), blue = RGB(0, 0, 255);

// A slot keeps the id plus one, so id 100 is stored as 101. The other fields start at zero, and
// locking fills in the width that the tests read back.
RESSLOT slotFor(const RESREF& resource)
{
    RESSLOT slot{};
    slot.type = resource.type;
    slot.storedId = uint16_t(resource.id + 1);
    return slot;
}

// The tests read single pixels, and tiling repeats the picture so that it reaches the points they
// look at.
void showBackdrop(const ResourceBook& book, const RESREF& bitmap)
{
    book.set(*book.background(), Property::Backdrop, 0, &bitmap);
    book.set(*book.background(), Property::BackdropStyle, BackdropStyle::Tiled);
}

}

// Each slot counts as a holder of its own. Slots 0 and 1 lock before the data is replaced and slot
// 2 after it, so the old and the new picture exist side by side until the first two let go.
TEST_CASE("holders share a bitmap until its resource changes, and keep theirs until they let go")
{
    ResourceBook book;
    const RESREF bitmap = must(book.add(Bitmap, plainBitmap(red, {3000, 2})));
    const ResourceHolder holder{.owner = &book};
    RESSLOT slots[] = {slotFor(bitmap), slotFor(bitmap), slotFor(bitmap)};
    const auto lock = [&](RESSLOT& slot) {
        must(ResMgrLockObjectGDI(book.objectFile(), &slot, &holder, 1));
        return lockedPicture(&slot)->image;
    };
    const auto unlock = [&](RESSLOT& slot) { return ResMgrUnlockObjectGDI(book.objectFile(), &slot).status(); };

    const HANDLE shared = lock(slots[0]);
    CHECK(lock(slots[1]) == shared);
    // At 15 twips a pixel, 3000 pixels make 45000 twips, which is more than a signed 16-bit field
    // can hold. The slot stops at 32767, while the locked picture keeps the full size.
    CHECK(slots[1].width == 32767);
    CHECK(lockedPicture(&slots[1])->sizeTwips.cx == 45000);
    // Two buttons of one size may differ by a pixel.
    const HBITMAP smaller = smallerImage(&slots[0], {20, 1});
    const HBITMAP another = smallerImage(&slots[1], {21, 1});
    // Asking for 21 by 1 in between must not push out the 20 by 1 image: the first handle comes
    // back, and the second is still a live bitmap.
    CHECK(smallerImage(&slots[0], {20, 1}) == smaller);
    CHECK(GetObjectType(another) == OBJ_BITMAP);
    must(ask(ResMgrReplaceData, &bitmap, plainBitmap(green).handle()));
    CHECK(lock(slots[2]) != shared);
    // The new picture is 8 pixels wide, and 8 * 15 = 120. Slot 2 thus describes the replacement
    // and not the old 3000 pixels.
    CHECK(slots[2].width == 120);

    CHECK(unlock(slots[0]) == Status::Ok);
    // A second unlock of the same slot has to fail without using up the hold of slot 1. That is
    // why the shared handle is still a bitmap here and is gone only after slot 1 unlocks.
    CHECK(unlock(slots[0]) == Status::BadResource);
    CHECK(GetObjectType(shared) == OBJ_BITMAP);
    CHECK(unlock(slots[1]) == Status::Ok);
    CHECK(GetObjectType(shared) == 0);
    CHECK(unlock(slots[2]) == Status::Ok);
}

TEST_CASE("who wants an end to a page that is slow to draw or print gets it, and sees all of it when he stays")
{
    // A few bytes that claim the largest picture.
    const auto hugeBitmap = [](int width) {
        DibHeader header;
        header.width = width;
        header.height = 8000;
        header.bitCount = 8;
        header.compression = BI_RLE8;
        header.imageSize = 2;
        header.colorsUsed = 1;
        constexpr std::array<uint8_t, 4> color{};
        // In RLE8 a zero followed by a one ends the bitmap, so these two bytes are a complete
        // stream that codes no pixel. They must agree with imageSize above, as the single palette
        // entry must with colorsUsed.
        constexpr std::array<uint8_t, 2> endOfPicture{0, 1};
        ResourceBytes info(sizeof header + sizeof color);
        std::memcpy(info.data(), &header, sizeof header);
        return must(makeBitmapData(must(readDibApart(info, std::as_bytes(std::span(endOfPicture)))), {}));
    };
    ResourceBook book;
    (void)book.addPage();
    book.show(1);
    for (int i = 0; i < 4; i++) {
        // The widths run from 8000 to 8003, so no two buttons share the same picture data.
        const RESREF bitmap = must(book.add(Bitmap, hugeBitmap(8000 + i)));
        const Reference button = book.newObject(ObjectClass::Button, {0, 300 * i, 900, 300 * i + 300});
        book.set(*button, Property::NormalGraphic, 0, &bitmap);
    }
    (void)newBox(book, {1500, 0, 2400, 900}, green);
    const PageWindow window(book, {160, 100}, ImageModel::TwoImages);
    const Replaced<std::chrono::nanoseconds> slowObjects(testCostOfLook, 300ms);
    // The flag is registered by address, so it has to outlive its registration. It is unregistered
    // below before the variable goes out of scope.
    std::atomic<uint8_t> bothShiftKeys = 3;
    SetBreakFlag(&bothShiftKeys);
    window.show(1);
    const HDC paper = CreateCompatibleDC(0);
    // The page is in twips: 2400 by 1500 is the window's 160 by 100 pixels at 15 twips each.
    const RECT page{0, 0, 2400, 1500};
    CHECK(ask(CdbPaintClient, window.instance, &page, paper, PRINT_ON, 0).status() == Status::Cancelled);
    DeleteDC(paper);
    SetBreakFlag(nullptr);
    // The box covers pixels 100 to 160 across and 0 to 60 down, so this point is inside it.
    // Drawing was broken off before it got there. With the flag gone, the next paint reaches the
    // box although the objects are as slow as before.
    CHECK(window.at(130, 30) != green);
    window.uncover();
    CHECK(window.at(130, 30) == green);
}

// The target already has a blue bitmap with the same name and a red one with the same bits.
// Neither may be taken for the source's bitmap, so the copy becomes a third one, with id 102.
TEST_CASE("a bitmap comes into another book once, and stays there as it was")
{
    ResourceBook source, target;
    const RESREF bitmap = must(source.add(Bitmap, plainBitmap(red), "wall"));
    must(target.add(Bitmap, plainBitmap(blue), "wall"));
    must(target.add(Bitmap, plainBitmap(red)));
    showBackdrop(source, bitmap);

    // Twice in one transfer, and once in another.
    RESREMAP first, second;
    for (RESREMAP* const table : {&first, &first, &second})
        CHECK(must(ask(ResMgrRemapRef, target.objectFile(), table, &bitmap)) == 103);
    const RESREF copy{Bitmap, 102, target.number()};
    CHECK(target.ids(Bitmap).size() == 3);
    CHECK(usesOf(copy) == 3);
    showBackdrop(target, copy);

    const PageWindow sourceWindow(source, {60, 40}, ImageModel(2)), targetWindow(target, {60, 40}, ImageModel(2));
    CHECK(sourceWindow.at(50, 30) == red);
    must(ask(ResMgrReplaceData, &bitmap, plainBitmap(green).handle()));
    // The target is painted afresh, so that red can't be just old pixels left on the screen. The
    // source window gets no such help: replacing the data has to redraw it.
    targetWindow.uncover();
    CHECK(sourceWindow.at(50, 30) == green);
    CHECK(targetWindow.at(50, 30) == red);
    CHECK(ask(ResMgrDelete, &bitmap).status() == Status::ResourceInUse);
    CHECK(ask(ResMgrCopy, source.number(), &bitmap).status() == Status::ResourceInSameBook);
    CHECK(target.findings() == "");
}

TEST_CASE("a chroma key is a block behind the bits, which is there only when it says something")
{
    ResourceBook book;
    const GlobalBlock plain = bitmapData({8, 8}, [](int x, int) { return x < 4 ? red : green; });
    // As editors write it: the version of those with a key, and none.
    reinterpret_cast<RESDATAHEADER*>(plain.bytes().data())->version = RESDATAHEADER::extendedVersion;
    const RESREF bitmap = must(book.add(Bitmap, plain));
    // Colour zero and a switched-off key say nothing, so setting them must leave the data byte for
    // byte as it was.
    must(ask(ResMgrSetChromaColor, 0, &bitmap));
    must(ask(ResMgrSetUseChromaKey, 0, &bitmap));
    CHECK(dataOf(bitmap) == bytesIn(plain));

    book.set(*book.background(), Property::RgbFill, blue);
    showBackdrop(book, bitmap);
    const PageWindow window(book, {60, 40}, ImageModel(2));
    must(ask(ResMgrSetChromaColor, green, &bitmap));
    must(ask(ResMgrSetUseChromaKey, 1, &bitmap));
    CHECK(dataOf(bitmap).size() == plain.bytes().size() + 12);
    CHECK(must(ask(ResMgrGetChromaColor, &bitmap)) == green);
    // The tiles are 8 pixels wide. Pixel 11 falls on column 3, which is red, and pixel 12 on
    // column 4, whose green is the key and lets the blue fill through.
    CHECK(window.at(11, 9) == red);
    CHECK(window.at(12, 9) == blue);
}

TEST_CASE("requests that can't be served tell why")
{
    using R = ResourceRequest;
    ResourceBook book;
    RESREF bitmap = must(book.add(Bitmap, plainBitmap(red)));
    const GlobalBlock noise = must(makeResourceData(Sound, {}));
    const RESREF sound = must(book.add(Sound, noise));
    // Status and result are separate answers: an unknown request returns Ok as its status, and
    // only the result says that it was not handled.
    const struct {
        std::string_view what;
        RESMSG request;
        Status status;
        FilterError result;
    } cases[] = {
        {"no such request", requestAbout(bitmap, R(24)), Status::Ok, FilterError::NotHandled},
        {"no filter", requestAbout(sound, R::Ask), Status::NoFilter, FilterError::NoFilter},
        {"not the filter's", requestAbout(bitmap, R::OwnImport), Status::NotForThisResource, FilterError::NotHandled},
        {"no such id", requestAbout({Bitmap, 7, bitmap.book}, R::Ask), Status::NotFound, FilterError::None},
        {"no such book", requestAbout({Bitmap, 100, 999}, R::Ask), Status::NotFound, FilterError::None},
        {"no editor", requestAbout(bitmap, R::Edit), Status::NoResourceEditor, FilterError::Failed},
        {"other data", requestAbout(bitmap, R::ReplaceByBlock, toArg(&bitmap), noise.handle()),
         Status::WrongResourceType, FilterError::None},
        {"other resource", requestAbout(bitmap, R::ReplaceByOther, toArg(&bitmap), toArg(&sound)),
         Status::WrongResourceType, FilterError::None},
    };
    // Each case is copied because the call writes its result into the request, and the table is
    // const.
    for (auto c : cases) {
        CAPTURE(c.what);
        CHECK(ask(ResMgrSendMessage, &c.request).status() == c.status);
        CHECK(c.request.result == c.result);
    }
    // Duplicating writes the new reference over the one passed in, so the id goes from 100 to 101.
    // That the copy is red also shows that the refused replacements above changed nothing.
    must(sendRequest(requestAbout(bitmap, R::Duplicate, toArg(&bitmap))));
    CHECK(bitmap.id == 101);
    CHECK(dataOf(bitmap) == bytesIn(plainBitmap(red)));
}

TEST_CASE("an editor gets the book's path in one argument, and no shell sees it")
{
    const std::string home = std::getenv("VELLUMIA_HOME"), told = home + "/told";
    // The script prints each argument on a line of its own, so a split path would show. It writes
    // under another name and renames at the end, so the awaited file is complete as soon as it
    // exists.
    std::ofstream(home + "/editor") << "#!/bin/sh\nprintf '%s\\n' \"$@\" > " << told << ".new; mv " << told << ".new "
                                    << told;
    std::filesystem::permissions(home + "/editor", std::filesystem::perms::owner_all);
    // A shell would split this name at the spaces, run what is in the parentheses and end the
    // command at the semicolon.
    const std::string path = pathInHome("a $(b); c.vlk");
    {
        const ResourceBook made;
        must(ask(CdbFileSaveAs, made.instance, SaveAsRequest{.path = path.c_str()}));
    }
    const ResourceBook book(path);
    WriteVlkIniProfileString("Resource Editors", "Icon", (pathInHome("editor") + " -x").c_str());
    must(sendRequest(requestAbout({Icon, 104, book.number()}, ResourceRequest::Edit)));
    // The request doesn't wait for the editor to finish, so the test polls for up to 1000 * 10 ms,
    // or ten seconds.
    for (int waited = 0; waited < 1000 && !std::filesystem::exists(told); waited++)
        Sleep(10);
    std::ifstream arguments(told);
    CHECK(std::string(std::istreambuf_iterator<char>(arguments), {})
          == "-x\n-VL300" + path + "," + std::to_string(book.number()) + ",2,104\n");
    TesselDerefBook(book.thread().book->number);
}

TEST_CASE("a program without an instance adds a resource to a book, which is saved when it closes")
{
    ResourceBook book;
    book.save();
    book.close();

    ResourceClient* client = nullptr;
    REQUIRE(ResMgrConnect(&client) == FilterError::None);
    RESMSG request{.type = Bitmap};
    CHECK(ResMgrOpenBook(client, pathInHome("none.vlk").c_str(), &request.book) != FilterError::None);
    REQUIRE(ResMgrOpenBook(client, book.path.c_str(), &request.book) == FilterError::None);
    // All calls go through the one request, so type, id and book carry over from call to call, and
    // the result can be read afterwards.
    const auto send = [&](ClientRequest what, Argument first = {}, Argument second = {}) {
        request.request = ResourceRequest(what);
        request.first = first.word;
        request.second = second.word;
        return ResMgrSendMsg(&request);
    };
    CHECK(send(ClientRequest::Extract) == 0);
    CHECK(request.result == FilterError::NotFound);
    // Adding returns the new id in the high word, which is why the request is then set to id 100.
    CHECK(send(ClientRequest::Add, plainBitmap(red).handle(), "mine") == 100 << 16);
    request.id = 100;
    // The block is released from its owner here, because the request passes it on to be kept as
    // the new data.
    const ResourceDataSource other{.block = plainBitmap(green).release()};
    send(ClientRequest::Replace, &other);
    char name[clientNameSize];
    send(ClientRequest::GetName, name);
    CHECK(std::string(name) == "mine");
    CHECK(ResMgrCloseBook(request.book, [](const char*, SaveKind, const char*) { return 1; }) == FilterError::None);
    CHECK(ResMgrDisconnect(client) == FilterError::None);

    // Opening the book again reads it from disk, so finding green shows that both the addition and
    // the later replacement were saved.
    book.open();
    CHECK(dataOf({Bitmap, 100, book.number()}) == bytesIn(plainBitmap(green)));
}
