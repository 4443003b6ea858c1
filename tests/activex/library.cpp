// The library's start, its classes in a book, and its small services.

#include "tests/activex/counter.h"

#include "activex/automation.h"
#include "activex/inner/descriptor.h"
#include "activex/inner/library.h"
#include "activex/inner/pictures.h"
#include "base/model/dib.h"
#include "common/records.h"
#include "platform/image.h"
#include "platform/settings.h"
#include "platform/test.h"
#include "platform/window.h"
#include "util/classkeys.h"

using namespace activex;

// Tries the library's services one at a time: binding a host DLL, deferring a focus message,
// describing control classes, loading bitmaps that class keys name, splitting lists and decoding
// icon blobs. The cases share no variables, but they do touch state of the whole process, namely
// the message box handler and the class keys, and put both back before they end. Cases that work
// with the counter control or its class id keep a CounterClass alive from their first statement
// on.
TEST_CASE("a host is bound whole or not at all, and counted")
{
    std::string shown;
    // TestAnswer returns the handler it replaces, which is put back below. Each box is appended,
    // so the comparison also fails if a second box follows the first.
    const TestAnswers before =
        TestAnswer([&](const TestQuestion& box) { return shown += box.title + ": " + box.text, 1; });
    HostLink link;
    CHECK(!link.load("VLGRAPH.DLL"));
    CHECK(shown == "Could not load function: VLGetClassData");
    CHECK(link.useCount() == 0);
    TestAnswer(before);

    // Two loads make two uses: the entry must outlive the first release and be gone after the
    // second.
    REQUIRE((link.load("VLUTIL.DLL") && link.load("VLUTIL.DLL")));
    link.release();
    CHECK(link.entry(HostLink::VLMessagePump));
    link.release();
    CHECK(!link.entry(HostLink::VLMessagePump));
}

TEST_CASE("a control's window hears later that it has lost the focus")
{
    const CounterClass started;
    // Static, because a window procedure can't be a lambda that captures.
    static WPARAM lostTo;
    const WNDCLASS plain = {.lpfnWndProc =
                                [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) {
                                    lostTo = message == WM_KILLFOCUS ? wParam : lostTo;
                                    return DefWindowProc(window, message, wParam, lParam);
                                },
                            .lpszClassName = "Hosted"};
    RegisterClass(&plain);
    const HWND outer = CreateWindowEx(0, "Hosted", "", WS_POPUP, 0, 0, 9, 9, 0, 0, 0, nullptr);
    const HWND inner = CreateWindowEx(0, "Hosted", "", WS_CHILD, 0, 0, 9, 9, outer, 0, 0, nullptr);
    // Asked for twice on purpose: the message must still arrive. It is sent to the child, though
    // only the outer window is named here.
    deferFocusLoss(outer);
    deferFocusLoss(outer);
    // SendMessage returns after the window procedure has run, so without the delay lostTo would be
    // 77 already.
    SendMessage(inner, WM_KILLFOCUS, 77, 0);
    CHECK(lostTo == 0);
    TestPump(100);
    CHECK(lostTo == 77);
    DestroyWindow(outer);
}

TEST_CASE("a control's class tells the store its properties and messages")
{
    const CounterClass started;
    const uint32_t number = holdDescriptor(counterClass, SourceKind::Control, nullptr);
    // The same class gives the same number and a second hold. One release therefore leaves the
    // descriptor to be found, and the release at the end removes it.
    CHECK(holdDescriptor(counterClass, SourceKind::Control, nullptr) == number);
    releaseDescriptor(number);
    const CControlTypeDescriptor* const type = findDescriptor(number);
    REQUIRE(type);
    CHECK(type->name == "Counter");

    const PropTemplate& way = type->propertyTemplates()[4];
    CHECK(std::string(way.name) == "extWay");
    CHECK(way.number == Property(36968));
    CHECK(way.type == PropertyType::Enumerated);
    CHECK((way.low == -1 && way.high == 1 && std::string(way.choices[1].name) == "Down"));
    CHECK(int(type->propertyTemplates()[3].type) == 22);
    REQUIRE(type->messages().size() == 4 + 10);
    CHECK(type->messages()[0].name == "extAnnounced");
    // Message numbers count from 0x8000, so 0x8004 would be index 4 of messages().
    CHECK(type->messages()[*type->messageOf(BookMessage::KeyChar) - 0x8000].name == "KeyChar");
    releaseDescriptor(number);
    CHECK(!findDescriptor(number));
}

TEST_CASE("a class's keys name its toolbox bitmap and a server's icon")
{
    const CounterClass started;
    const std::string key = "CLSID\\" + StringFromCLSID(counterClass);
    const CControlTypeDescriptor server(counterClass, SourceKind::Embedded, nullptr);
    // A sum of 0 means that neither handle exists. The same descriptor finds both once the keys
    // are written, so it can't have settled the answer here.
    CHECK(server.GetIcon() + server.GetToolboxBitmap() == 0);
    // One value has a blank after its comma and the other has none; both forms must be read.
    setClassesValue(key + "\\ToolboxBitmap", "MIMRECANALYZER.DLL, 101");
    setClassesValue(key + "\\DefaultIcon", "VL90ENU1.DLL,40");
    for (const auto& [bitmap, side] : {std::pair(server.GetToolboxBitmap(), 16), std::pair(server.GetIcon(), 20)}) {
        BITMAP facts;
        REQUIRE(GetObject(bitmap, sizeof facts, &facts));
        CHECK(facts.bmWidth == side);
        const HDC context = CreateCompatibleDC(0);
        SelectObject(context, bitmap);
        CHECK(GetPixel(context, side / 2, side / 2) != GetSysColor(COLOR_BTNFACE));
        // The context goes first, because a bitmap can't be deleted while it is selected into one.
        DeleteDC(context);
        DeleteObject(bitmap);
    }
    for (const char* const name : {"\\ToolboxBitmap", "\\DefaultIcon"})
        RegDeleteKey(HKEY_CLASSES_ROOT, (key + name).c_str());
}

TEST_CASE("a list becomes an array of its first 20 items")
{
    // A dash stands for VT_EMPTY and brackets for a text. A gap between commas is VT_EMPTY, but
    // nothing after the last comma is an empty text. The last list has 21 items, so y is dropped.
    const std::pair<const char*, std::string> cases[] = {{nullptr, ""},
                                                         {"", "<>"},
                                                         {"a,,b", "<a>-<b>"},
                                                         {"a,", "<a><>"},
                                                         {",,,,,,,,,,,,,,,,,,,x,y", std::string(19, '-') + "<x>"}};
    for (const auto& [list, expected] : cases) {
        const OwnedVariant array = VariantOfPointer(VT_ARRAY, GetSafeArray(list));
        std::string items;
        // Each item adds exactly one '-' or '<', so their count is the next index: after "<a>-" it
        // is 2. The loop ends at the first index that the array refuses.
        for (OwnedVariant item;
             SafeArrayGetElement(array.parray,
                                 int(std::ranges::count_if(items, [](char c) { return c == '-' || c == '<'; })), &item)
             == S_OK;)
            items += item.vt == VT_EMPTY ? "-" : "<" + SysStringBytes(item.bstrVal) + ">";
        CHECK(items == expected);
    }
}

TEST_CASE("an icon's best image is taken, and one that is cut short is refused")
{
    // Eight bytes come before the icon directory, which has a head of 6 bytes and two entries of
    // 16.
    std::vector<std::byte> blob(8 + 6 + 2 * 16);
    blob[8 + 4] = std::byte{2};
    for (const int index : {0, 1}) {
        const int side = 16 << index;
        // Taken anew in each pass, since the insertion below may move the blob's bytes.
        std::byte* const entry = &blob[8 + 6 + 16 * size_t(index)];
        entry[0] = entry[1] = std::byte(side);
        // Offsets count from the directory, not from the blob. This must precede the insertion,
        // while the size still marks where the image will start: 46 - 8 = 38 for the first.
        storeNumber<uint32_t>(entry + 12, uint32_t(blob.size() - 8));
        // The height is doubled because an icon's bitmap holds the colours and then the mask.
        const BITMAPINFOHEADER header = {.biWidth = side, .biHeight = 2 * side, .biBitCount = 24};
        const auto bytes = std::as_bytes(std::span(&header, 1));
        blob.insert(blob.end(), bytes.begin(), bytes.end());
        // Rows are padded to 4 bytes, so the image of side 16 takes 16 * (48 + 4) = 832 bytes.
        blob.resize(blob.size() + size_t(side) * (dibRowBytes(side, 24) + dibRowBytes(side, 1)), std::byte{0x0F});
    }
    CHECK(ChooseIconImage(blob, IconSize::Normal) == 1);
    CHECK(ChooseIconImage(blob, IconSize::Small) == 0);
    CHECK(DestroyIcon(MakeIconFromBlob(blob)));
    // The smaller image ends at byte 918 of 4158, so many of these cuts leave it whole and must be
    // refused all the same.
    for (size_t size = 0; size < blob.size(); size += 7) {
        const std::vector cut(blob.begin(), blob.begin() + ptrdiff_t(size));
        CHECK(MakeIconFromBlob(cut) + MakeBitmapFromBlob(cut) + MakePaletteFromBlob(cut) == 0);
    }
}
