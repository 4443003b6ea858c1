/*
 * Carries pages, objects and viewers between books by stream, clipboard and drag and drop, deletes
 * objects, and checks what a book holds after success and after failure. The stream cases take the
 * bytes of a filled page and hand them whole, cut short or altered to pastePage, then ask the
 * target for findings and its number of pages. The clipboard cases select first, because Cut works
 * on the selection. The drop case sends Qt events to a registered window and compares what the
 * book's client callback wrote down.
 */
#include "tests/base/graphics/fullpage.h"

#include "base/authoring/objectcopies.h"
#include "base/graphics/clipdata.h"
#include "base/model/containers.h"
#include "base/model/loaded.h"
#include "base/model/streams.h"
#include "base/model/viewer.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/test.h"
#include "tests/base/pictures.h"
#include "tests/base/value/client.h"
#include "tools/longloops.h"

#include <QDropEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QWindow>

TEST_CASE("a page arrives whole in another book, and not at all when its stream is cut short")
{
    const ResourceBook source, target;
    fillPage(source);
    const ResourceBytes stream = streamOfPage(source);
    // Tries each proper prefix: a stream of 100 bytes is cut to 1 up to 99. The same target takes
    // them all, so a remnant of any failed paste would still be there at the count below.
    for (size_t length = 1; length < stream.size(); length++) {
        CAPTURE(length);
        REQUIRE(int(pastePage(target, std::span(stream).first(length))) == int(Status::EndOfStream));
        REQUIRE(target.findings() == "");
    }
    CHECK(target.pageCount() == 1);

    REQUIRE(pastePage(target, stream) == Status::Ok);
    CHECK(target.findings() == "");
    const std::vector<uint16_t> bitmaps = target.ids(ResourceType::Bitmap);
    // The bitmap arrives once but has two uses; a paste that made a bitmap for each use would give
    // two ids here.
    REQUIRE(bitmaps.size() == 1);
    CHECK(usesOf({ResourceType::Bitmap, bitmaps[0], target.number()}) == 2);
    // The pasted page comes second in the target, after the one that was there already, so page 1
    // is compared with the source's page 0.
    CHECK(target.send(*target.page(1), StoreMessage::CountMembers)
          == source.send(*source.page(0), StoreMessage::CountMembers));
}

TEST_CASE("whichever byte of a stream is wrong, the book that reads it stays sound")
{
    const ResourceBook source;
    fillPage(source);
    ResourceBytes stream = streamOfPage(source);
    for (const size_t at : placesToTry(stream.size(), 7)) {
        CAPTURE(at);
        // A paste with a wrong byte may succeed and add a page, so each place gets a fresh target.
        const ResourceBook target;
        // Inverting all eight bits makes sure that the byte differs: 0x0F becomes 0xF0.
        const Replaced wrong(stream[at], ~stream[at]);
        const Status pasted = pastePage(target, stream);
        // Either outcome is allowed, but it has to be complete: a second page with Ok, no new page
        // with any other status.
        CHECK(target.pageCount() == (pasted == Status::Ok ? 2 : 1));
        CHECK(target.findings() == "");
    }
}

TEST_CASE("deleting passes over what is deleted already, and reports a reference that names nothing")
{
    TestBook book;
    const Reference picture = newPicture(book);
    Client client;
    ENVPACKET& packet = client.packet;
    CHECK(CdbDeleteObjectVALUE(&packet, 0, *picture));
    // The second call returns false as well, but with severity 0, which tells it from an error.
    // The packet is used again below, so this is checked first.
    CHECK((!CdbDeleteObjectVALUE(&packet, 0, *picture) && packet.severity == 0));
    // The value is put together by hand, with the class in the upper 16 bits and 999 in the lower
    // ones, a number that this book hasn't given to a picture.
    CHECK(!CdbDeleteObjectVALUE(&packet, 0, makeValue(KindCdbGraphic, uint32_t(ObjectClass::Picture) << 16 | 999)));
    CHECK(packet.code == uint16_t(Status::NotFound));
}

TEST_CASE("the page on show isn't deleted for another to which a damaged book gave the same number")
{
    const TestBook book;
    book.addPage();
    // Setting the counter back makes the next page take a number that is already in use.
    bookOf(book.enter().book).pages.nextNumber = 0;
    const Reference twin = book.addPage();
    Client client;
    CHECK(!CdbDeleteObjectVALUE(&client.packet, book.instance, *twin));
    // The first page and the two added ones are all still there.
    CHECK(book.pageCount() == 3);
}

TEST_CASE("what is cut stays when the clipboard doesn't take it")
{
    const TestBook book;
    book.newObject(ObjectClass::Rectangle, {0, 0, 900, 600});
    must(ask(CdbSendSelect, book.instance, SelectCommand::SelectAll, 0, 0));
    // Keeps the clipboard open for another owner until the end of the test, so Cut finds it taken.
    const OpenedClipboard byAnother(1);
    CHECK(ask(CdbSendSelect, book.instance, SelectCommand::Cut, 0, 0).status() == Status::CopyFailed);
    // Cut may delete only after the copy has succeeded, so the rectangle must still be counted.
    CHECK(book.send(*book.page(0), StoreMessage::CountMembers) == 1);
}

TEST_CASE("a viewer is cut and pasted")
{
    const TestBook book;
    // Looks the viewers up anew on each call, so nothing fetched before the cut is used after the
    // paste.
    const auto viewers = [&] { return BookFindByNumber(book.file())->viewers; };
    const ARG id = book.send(*book.book(), StoreMessage::NewViewer, ObjectClass::Viewer);
    // NewViewer returns an id, while ObjNearToOP and AddViewer want the offset, so the id is
    // looked up first.
    const auto made = uint16_t(book.send(*book.book(), StoreMessage::FindMember, FindBy::Id, id));
    must(setProperty(ObjNearToOP(viewers(), made), Property::Caption, "Title"));
    must(ask(CdbSendSelect, book.instance, SelectCommand::AddViewer, made, 0));
    must(ask(CdbSendSelect, book.instance, SelectCommand::Cut, 0, 0));
    CHECK(book.get(*book.book(), Property::ViewerCount) == 1);
    // Registering the same name again gives the same format number, which is how this request
    // meets what Cut put on the clipboard.
    PASTEINFO request{.format = uint16_t(RegisterClipboardFormat("VL90 Window"))};
    must(ask(CdbSendSelect, book.instance, SelectCommand::Paste, toArg(&request), 0));
    // Two steps lead to the text: request.viewer, filled in by the paste, is the offset of the
    // viewer, and its caption is in turn an offset among the viewers.
    CHECK(must(storedText(ObjNearToOP(viewers(), viewerOf(ObjNearToOP(viewers(), request.viewer)).caption)))
          == "Title");
}

TEST_CASE("what another program drops on a page window reaches the client, if a page can take it")
{
    TestBook book;
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "DropPage"};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(0, "DropPage", "", WS_POPUP | WS_VISIBLE, 0, 0, 200, 200, 0, 0, 0, nullptr);
    // With 0 the call ends a registration, so it fails while there is none; with 1 it makes one.
    CHECK(InitDragDrop(window, 0, book.instance) == DRAGDROP_E_NOTREGISTERED);
    REQUIRE(InitDragDrop(window, 1, book.instance) == S_OK);
    std::string heard;
    book.client = [&](Notice notice, ARG first, ARG second) -> ARG {
        if (notice == Notice::FileDropped)
            heard += Format("%s at %d", pointerIn<const char>(first), unpackPoint(second).x);
        if (auto* const request = pointerIn<PASTEINFO>(first); notice == Notice::DataDropped) {
            // The client picks the format and pastes from inside the notice, with the request that
            // the notice brought.
            request->format = CF_DIB;
            heard += Format("pasted: %d",
                            ask(CdbSendSelect, book.instance, SelectCommand::Paste, first, 0).status() == Status::Ok);
        }
        // Answers 0 to the question about edit mode and 1 to all other notices.
        return notice != Notice::IsInGenericEditMode;
    };
    const auto drop = [&](const char* type, const QByteArray& bytes) {
        QMimeData data;
        data.setData(type, bytes);
        QDragEnterEvent enter({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QDragMoveEvent move({10, 10}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QDropEvent end({10, 10}, Qt::CopyAction, &data, {}, {});
        for (QEvent* const event : std::initializer_list<QEvent*>{&enter, &move, &end}) {
            // The receiver is looked up by screen position. The window lies at 0,0 and is 200 wide
            // and high, so it covers 5,5.
            QGuiApplication::sendEvent(QGuiApplication::topLevelAt({5, 5}), event);
            TestPump(100);
        }
        // Hands over what was heard and empties it, so the next drop starts from nothing.
        return std::exchange(heard, "");
    };
    const GlobalBlock bitmap = plainBitmap(0);
    const auto file = must(readBitmapData(bitmap.bytes())).file;
    CHECK(drop("text/plain", "words") == "");
    // The place is that of the drop, not of the enter event: 10 pixels of 15 units are 150, where
    // 5 would give 75.
    CHECK(drop("text/uri-list", "file:///tmp/a.bmp\r\n") == "C:\\tmp\\a.bmp at 150");
    CHECK(drop("image/bmp", {reinterpret_cast<const char*>(file.data()), qsizetype(file.size())}) == "pasted: 1");
    CHECK(book.send(*book.page(0), StoreMessage::CountOfClass, ObjectClass::PaintObject) == 1);
    // The registration is ended while the window still exists.
    CHECK(InitDragDrop(window, 0, book.instance) == S_OK);
    DestroyWindow(window);
}
