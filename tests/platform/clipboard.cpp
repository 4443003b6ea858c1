/*
 * Puts data on the clipboard with the Win32 calls and checks what Qt makes of it, then goes the
 * other way, from QMimeData to formats, blocks and bitmaps. blockOf makes the blocks that are
 * handed over, while fetched and formats read back the bytes and their order. passToAnotherOwner
 * swaps the data for a plain copy, so that the same checks run on both. The clipboard is shared,
 * so each test first replaces what was left there.
 */
#include "platform/clipboard.h"

#include "common/globalblock.h"
#include "platform/draw.h"
#include "platform/image.h"
#include "platform/test.h"

#include <doctest/doctest.h>

#include <QBuffer>
#include <QClipboard>
#include <QGuiApplication>
#include <QImage>
#include <QMimeData>

#include <cstring>

using namespace platform;

namespace {

HGLOBAL blockOf(std::string_view bytes)
{
    GlobalBlock block(GlobalAlloc(GHND, bytes.size()));
    std::memcpy(block.bytes().data(), bytes.data(), bytes.size());
    // The handle is given up without being freed, since a successful SetClipboardData makes the
    // clipboard its owner.
    return block.release();
}

std::string fetched(uint32_t format)
{
    const OpenedClipboard clipboard(0);
    const LockedGlobal block(GetClipboardData(format));
    // The bytes are copied before the locals go: the block is unlocked first, then the clipboard
    // is closed.
    return {reinterpret_cast<const char*>(block.bytes().data()), block.bytes().size()};
}

std::vector<uint32_t> formats()
{
    std::vector<uint32_t> all;
    // Zero both starts the enumeration and ends it.
    for (uint32_t format = 0; (format = EnumClipboardFormats(format));)
        all.push_back(format);
    return all;
}

// As another process finds it: nothing but names and bytes.
void passToAnotherOwner()
{
    const QMimeData* const ours = QGuiApplication::clipboard()->mimeData();
    auto* const theirs = new QMimeData;
    // The clipboard deletes ours when it gets theirs, so everything is copied before that.
    for (const QString& type : ours->formats())
        theirs->setData(type, ours->data(type));
    QGuiApplication::clipboard()->setMimeData(theirs);
}

}

TEST_CASE("what is put on the clipboard comes back in its order, in this process and in another")
{
    const BITMAPINFOHEADER header{.biWidth = 1, .biHeight = 1, .biBitCount = 24, .biSizeImage = 4};
    // A row is padded to four bytes, so one pixel of three bytes takes a zero more. Blue comes
    // first: 10 20 30 is read below as 0xFF302010.
    const std::string picture =
        std::string(reinterpret_cast<const char*>(&header), sizeof header) + "\x10\x20\x30" + '\0';
    const uint32_t own = RegisterClipboardFormat("Own Format");
    // The zeros must not end the data early, and "end" shows that the last bytes arrive too.
    const std::pair<uint32_t, std::string> data[] = {{own, std::string(100'000, '\0') + "end"},
                                                     {CF_TEXT, std::string("d\xE9j\xE0\r\nvu") + '\0'},
                                                     {CF_DIB, picture}};
    {
        const OpenedClipboard clipboard(1);
        CHECK(!OpenClipboard(2));
        REQUIRE(EmptyClipboard());
        for (const auto& [format, bytes] : data)
            CHECK(SetClipboardData(format, blockOf(bytes)));
    }
    CHECK(QGuiApplication::clipboard()->text() == QString::fromUtf8("déjà\nvu"));
    CHECK(QGuiApplication::clipboard()->image().pixel(0, 0) == 0xFF302010);

    for (const bool elsewhere : {false, true}) {
        CAPTURE(elsewhere);
        if (elsewhere)
            passToAnotherOwner();
        // CF_BITMAP was never set; it is offered last, as made from CF_DIB.
        CHECK(formats() == std::vector<uint32_t>{own, CF_TEXT, CF_DIB, CF_BITMAP});
        for (const auto& [format, bytes] : data)
            CHECK(fetched(format) == bytes);
    }
}

TEST_CASE("a formatted text is HTML for programs that know no rich text")
{
    {
        const OpenedClipboard clipboard(1);
        REQUIRE(EmptyClipboard());
        REQUIRE(SetClipboardData(RegisterClipboardFormat("HTML"), blockOf("<b>d\xE9j\xE0</b>")));
    }
    CHECK(QGuiApplication::clipboard()->mimeData()->html() == QString::fromUtf8("<b>déjà</b>"));
}

TEST_CASE("a picture of another program is a bitmap too, and a damaged one is nothing")
{
    QImage image(3, 2, QImage::Format_ARGB32);
    image.fill(0xFF102030);
    // Such a pixel has no colour of its own and is expected as white below.
    image.setPixel(0, 0, 0);  // transparent
    QBuffer file;
    image.save(&file, "PNG");
    auto* const picture = new QMimeData;
    picture->setData("image/png", file.data());
    QGuiApplication::clipboard()->setMimeData(picture);
    CHECK(!IsClipboardFormatAvailable(CF_TEXT));
    {
        const OpenedClipboard clipboard(0);
        uint32_t pixels[6] = {};
        CHECK(GetBitmapBits(GetClipboardData(CF_BITMAP), sizeof pixels, pixels) == sizeof pixels);
        // The last of 3 * 2 pixels; the mask drops the top byte.
        CHECK((pixels[5] & 0xFFFFFF) == 0x102030);
        CHECK((pixels[0] & 0xFFFFFF) == 0xFFFFFF);
    }

    auto* const damaged = new QMimeData;
    damaged->setData("image/bmp", "BM and no more");
    QGuiApplication::clipboard()->setMimeData(damaged);
    const OpenedClipboard clipboard(0);
    CHECK(GetClipboardData(CF_BITMAP) == 0);
}

TEST_CASE("a program that hangs is asked once for a while, and the next one at once")
{
    struct HangingOwner : QMimeData {
        QStringList formats() const override
        {
            questions++;
            // The clock is moved instead of waiting, so the answer seems to come late.
            TestClock(5000);
            return {};
        }
        mutable int questions = 0;
    };
    auto* const hanging = new HangingOwner;
    QGuiApplication::clipboard()->setMimeData(hanging);
    // It may only have been busy, so the user's next try soon counts.
    for (const int pause : {4000, 8000, 60'000}) {
        // Counted anew in each round, so that earlier questions do not matter.
        const int before = hanging->questions;
        for (const uint32_t format : {CF_TEXT, CF_DIB, CF_BITMAP})
            CHECK(!IsClipboardFormatAvailable(format));
        CHECK(hanging->questions == before + 1);
        TestClock(pause);
    }
    CHECK(!IsClipboardFormatAvailable(CF_TEXT));
    // This deletes hanging, which must not be used from here on.
    QGuiApplication::clipboard()->setText("next");
    CHECK(IsClipboardFormatAvailable(CF_TEXT));
    QGuiApplication::clipboard()->clear();
    TestClock(-1);
}
