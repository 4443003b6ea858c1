// Controls as an author has them, which no reader's script can be, and what a control may ask of its site.

#include "activex/commands.h"
#include "activex/inner/members.h"
#include "activex/inner/site.h"
#include "base/model/graphic.h"
#include "base/model/layer.h"
#include "base/model/selection.h"
#include "base/model/transfer.h"
#include "base/store/insertion.h"
#include "base/store/sources.h"
#include "base/tables/notice.h"
#include "base/value/stack.h"
#include "common/globalblock.h"
#include "ole/objectdescriptor.h"
#include "platform/compoundfile.h"
#include "platform/control.h"
#include "platform/draw.h"
#include "platform/test.h"
#include "platform/transfer.h"
#include "tests/base/book.h"
#include "tests/base/value/client.h"
#include "tests/plugins/gauge/gauge.h"
#include "util/classregistry.h"

#include <fstream>
#include <ranges>

using namespace activex;

namespace {

// Runs real controls, the gauge and the chart of GAUGE.DLL, in a book with a real window, and
// follows their state between the running control, the stored image and the clipboard. GaugeBook
// does the setup, and the tests go from an object's id to its record, from there to its site, and
// from the site to the control. Saving and reopening replace records and sites, so these are
// looked up anew for each use. The gauge's level, the property below, serves as the probe: it
// shows whether a change was kept, dropped or refused. What tells the cases apart is mostly
// whether the book is in author mode.
constexpr Property level{CPropertyTable::firstNumber};

// A book in a real window, with one gauge at 50 per cent that an author has drawn.
struct GaugeBook : TestBook {
    // The order matters: the DLL is registered before its class is linked, and the class is linked
    // before its number can be asked for by name. The client and the window are in place before
    // the first control is made.
    GaugeBook()
    {
        int found = 0;
        REQUIRE(BRIS_DllRegisterServer("GAUGE.DLL", &found) == S_OK);
        // These two notices need 0. The answer to GetEnvPacket is used as a pointer, so the usual
        // 1 would be a bad address, and a 1 for RefusesControls would turn the gauge away.
        client = [](Notice notice, ARG, ARG) -> ARG {
            return notice != Notice::GetEnvPacket && notice != Notice::RefusesControls;
        };
        // Replaces the made-up window number that TestBook registered, so that controls have a
        // real parent to draw in.
        must(ask(CdbRegisterInstWindow, instance, window, noValue));
        setAuthor(true);
        const SourceDescription source = {.clsid = std::bit_cast<CLSID>(gaugeClass), .kind = SourceKind::Control};
        send(*book(), StoreMessage::LinkClassSource, &source);
        const auto gauge = ObjectClass(send(*book(), StoreMessage::ClassOfName, "gauge"));
        const POINT corners[] = {{150, 150}, {1650, 450}};
        const OBJATTRS attributes = plainAttributes();
        id = must(ask(CdbNewObject, instance, gauge, 2, corners, &attributes, 1));
        setLevel(50);
    }
    // The book is closed first, so that its controls go while their parent window still exists.
    // The count then shows any COM object that was not released. What a test holds in variables
    // declared after its book is gone by now, but an object left on the clipboard would be
    // counted. The base class closes the book again and ignores the status.
    ~GaugeBook()
    {
        close();
        DestroyWindow(window);
        CHECK(LiveObjectCount() == objectsBefore);
    }

    void setAuthor(bool on) const
    {
        must(ask(CdbDisplayState, instance, uint16_t((on ? DISPLAY_SET : DISPLAY_CLEAR) | DISPLAY_AUTHOR_MODE), 0));
    }
    // Found anew each time, because a record's address is no longer good after a save that reopens
    // the book. It follows id, so a test that changes id also moves site(), setLevel() and
    // getLevel() to the other object.
    OP record() const { return findObjectOfLayer(enter().page, id); }
    ComPtr<Site> site() const { return Site::find(findControlSite(record())); }
    void setLevel(int value) const
    {
        VARIANT variant = VariantOfNumber(VT_I4, value);
        STATUS status = 0;
        REQUIRE(DoSetInstalledPropVariant(record(), &status, level, &variant, site().get()));
    }
    // -1: it can't be read.
    int getLevel() const
    {
        STATUS status = 0;
        VARIANT variant;
        return DoGetInstalledPropVariant(record(), &status, level, &variant, site().get()) ? variant.lVal : -1;
    }

    // Initialised after the TestBook base but before the constructor's body, so the count does not
    // include the gauge.
    const size_t objectsBefore = LiveObjectCount();
    // Visible, since IsWindowVisible is true for a control's window only if its parents are
    // visible too.
    const HWND window = CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, 0, 0, 300, 200, 0, 0, 0, nullptr);
    uint32_t id = 0;
};

// A gauge as another program puts it on the clipboard.
struct OfferedGauge : ComObject<IDataObject> {
    // Looks only at the medium and not at the format: a stream gets the state, any other medium
    // the descriptor in a global block. The caller must therefore ask for one medium at a time.
    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override
    {
        const OBJECTDESCRIPTOR descriptor = {.clsid = gaugeClass};
        // The level alone. A stored state is longer, 40 bytes, but the level comes first in it,
        // and the gauge takes this short stream too.
        const int32_t state[] = {30};
        medium->tymed = format->tymed;
        if (format->tymed == TYMED_ISTREAM)
            return CreateStreamOnMemory(std::as_bytes(std::span(state)), &medium->pstm);
        medium->hGlobal = GlobalAlloc(GHND, sizeof descriptor);
        std::memcpy(LockedGlobal(medium->hGlobal).bytes().data(), &descriptor, sizeof descriptor);
        return S_OK;
    }
    // Says yes to every format while the enumerator below lists none, so a paste must ask for what
    // it wants instead of searching the list.
    HRESULT QueryGetData(const FORMATETC*) override { return S_OK; }
    HRESULT EnumFormatEtc(uint32_t, IEnumFORMATETC** formats) override
    {
        return CreateFormatEnumerator({}, nullptr, formats);
    }
};

}

TEST_CASE("a control is the author's to change: the reader gets it active, and his changes are not kept")
{
    GaugeBook book;
    // For an author the control has no window; its picture is painted into the book's own.
    CHECK(book.site()->objectWindow() == 0);
    const HDC context = GetDC(book.window);
    book.site()->repaintNow();
    // 1440 page units and 96 pixels to the inch make 15 units a pixel. With the page at the
    // window's corner the gauge spans x from 10 to 110, and at 50 per cent its bar ends near 60:
    // the first probe lies in the bar, the second beyond it.
    CHECK(GetPixel(context, 20, 25) == RGB(0, 128, 0));
    CHECK(GetPixel(context, 100, 25) == RGB(192, 192, 192));
    ReleaseDC(book.window, context);

    book.setAuthor(false);
    CHECK(GetParent(book.site()->objectWindow()) == book.window);
    CHECK(book.getLevel() == 50);
    // Works while the reader has the control, but going back to author mode loads the stored
    // state, and 50 returns.
    book.setLevel(70);
    book.setAuthor(true);
    CHECK(book.site()->objectWindow() == 0);
    CHECK(book.getLevel() == 50);

    // The only change since the last save.
    book.save();
    book.setLevel(60);
    book.reopen();
    CHECK(book.getLevel() == 60);
    // Nothing has changed, so nothing is stored anew.
    const uint16_t image = controlDataOf(book.record()).imageId;
    book.save();
    CHECK(controlDataOf(book.record()).imageId == image);

    // He sets no value that he can't read back.
    constexpr Property tint{CPropertyTable::firstNumber + 2};
    VARIANT red = VariantOfNumber(VT_I4, RGB(255, 0, 0));
    STATUS status = 0;
    // The same call for tint fails while the level is -1 and succeeds at 60, so it is the gauge's
    // state that decides and not the colour.
    book.setLevel(-1);
    CHECK(!DoSetInstalledPropVariant(book.record(), &status, tint, &red, book.site().get()));
    book.setLevel(60);
    CHECK(DoSetInstalledPropVariant(book.record(), &status, tint, &red, book.site().get()));
}

TEST_CASE("a control that is pasted for a reader shows at once, with the state that was offered")
{
    GaugeBook book;
    book.setAuthor(false);
    // The clipboard takes its own reference, so the temporary pointer may go at once. Emptying the
    // clipboard below releases the object, as the count in ~GaugeBook requires.
    REQUIRE(OleSetClipboard(ComPtr(new OfferedGauge).get()) == S_OK);
    CHECK(must(sendMessage(book.record(), StoreMessage::InitialisePasted)) == 1);
    OleSetClipboard(nullptr);
    CHECK(IsWindowVisible(book.site()->objectWindow()));
    // Writes the pasted state of 30, though a reader is at work: the object has not been in an
    // author's hands yet.
    book.save();

    // It is the author's once he has had it, as it was last saved whole.
    book.setLevel(-5);
    book.save();
    book.setAuthor(true);
    CHECK(book.getLevel() == 30);
    book.setAuthor(false);
    // Now that an author has had the object, a reader's change is lost even when the book is
    // saved.
    book.setLevel(70);
    book.reopen();
    CHECK(book.getLevel() == 30);
}

TEST_CASE("an object that another program describes is pasted where it was dropped")
{
    GaugeBook book;
    const ComPtr<IDataObject> offered = new OfferedGauge;
    REQUIRE(OleSetClipboard(offered.get()) == S_OK);
    PASTEINFO request{.format = objectDescriptorFormat(), .data = offered.get(), .position = {600, 900}};
    const OBJATTRS defaults = book.plainAttributes();
    // Takes the request by reference, so the second call sees the class id that is filled in
    // between.
    const auto paste = [&] {
        return ask(CdbSendSelect, book.instance, SelectCommand::Paste, toArg(&request), toArg(&defaults)).status();
    };
    // The offered descriptor names the gauge's class, but the request does not, and the request is
    // what counts.
    CHECK(paste() == Status::CreateObjectFailed);
    request.classId = std::bit_cast<decltype(request.classId)>(gaugeClass);
    CHECK(paste() == Status::Ok);
    OleSetClipboard(nullptr);
    // The new object has the next id after the gauge's: the paste that failed has used none up.
    book.id++;
    book.reopen();
    REQUIRE(book.record());
    CHECK(book.getLevel() == 30);
    CHECK(graphicOf(book.record()).bounds.get().top == 900);
}

TEST_CASE("the stored state is a compound file that other programs read")
{
    GaugeBook book;
    book.reopen();
    const std::vector<std::byte> image = must(readImage(book.record()));
    // The shell and std::ofstream need the path as the host system knows it, not the form with a
    // drive letter that pathInHome makes.
    const std::string file = std::getenv("VELLUMIA_HOME") + std::string("/state.bin");
    // The unnamed stream is closed at the end of this statement, so the file is complete when gsf
    // reads it.
    std::ofstream(file).write(reinterpret_cast<const char*>(image.data()), std::streamsize(image.size()));
    // The pipe's result is that of grep: 0 if the listing has a stream CONTENTS of 40 bytes.
    CHECK(std::system(("gsf list '" + file + "' | grep -q ' 40 CONTENTS$'").c_str()) == 0);
}

TEST_CASE("a state is loaded from a stream of the earlier name; one that is damaged is kept as it is")
{
    GaugeBook book;
    book.reopen();
    book.setAuthor(false);
    ComPtr<IStorage> storage;
    std::vector<std::byte> image = must(readImage(book.record()));
    REQUIRE(StgOpenOnMemory(image, storage.put()) == S_OK);
    // Only the stream's name changes, so a level of 50 after reopening shows that the state was
    // found under this name.
    REQUIRE(storage->RenameElement("CONTENTS", "Ian") == S_OK);
    REQUIRE(StgBytes(storage.get(), &image) == S_OK);
    storage.reset();
    // The running control has not changed, so the save within reopen() must not write its state
    // over this image.
    REQUIRE(replaceImage(book.record(), image) == Status::Ok);
    book.reopen();
    CHECK(book.getLevel() == 50);

    // Not even the header of a compound file is left, which takes 512 bytes.
    image.resize(100);
    REQUIRE(replaceImage(book.record(), image) == Status::Ok);
    book.reopen();
    CHECK(book.getLevel() == -1);
    book.setAuthor(true);
    book.reopen();
    // Equal to the last byte: neither the failed load, nor the change to author mode, nor the
    // saves may put a fresh state in its place.
    CHECK(must(readImage(book.record())) == image);
}

TEST_CASE("a site answers a control's questions, and is harmless once its object has gone")
{
    GaugeBook book;
    // Held beyond reopen() below, to call a site whose object no longer exists.
    const ComPtr<Site> site = book.site();
    const auto controlSite = QueryAs<IOleControlSite>(site->unknown());
    POINT himetric = {2540, 1270};
    POINTF onPage;
    // A position or a size is not enough; the flags must also give the direction. In the next call
    // 2540 by 1270 hundredths of a millimetre are 1 by 1/2 inch, thus 1440 by 720 page units.
    CHECK(controlSite->TransformCoords(&himetric, &onPage, XFORMCOORDS_POSITION) == E_INVALIDARG);
    CHECK(controlSite->TransformCoords(&himetric, &onPage, XFORMCOORDS_SIZE | XFORMCOORDS_HIMETRICTOCONTAINER) == S_OK);
    CHECK(POINT{LONG(onPage.x), LONG(onPage.y)} == POINT{1440, 720});

    MSG tab = {.hwnd = book.window, .message = WM_KEYDOWN, .wParam = '\t', .pt = {}}, letter = tab;
    letter.wParam = 'A';
    // S_OK means that the site has used the key, as it does for Tab; S_FALSE leaves the letter to
    // the control.
    CHECK(controlSite->TranslateAccelerator(&tab, 0) == S_OK);
    CHECK(controlSite->TranslateAccelerator(&letter, 0) == S_FALSE);

    ComPtr<IDispatch> extended;
    DISPID visible;
    VARIANT result;
    REQUIRE(controlSite->GetExtendedControl(extended.put()) == S_OK);
    CHECK(extended->GetIDsOfNames("Name", 0, &visible) == DISP_E_UNKNOWNNAME);
    REQUIRE(extended->GetIDsOfNames("visible", 0, &visible) == S_OK);
    const auto read = [&] {
        return extended->Invoke(visible, IID_NULL, 0, DISPATCH_PROPERTYGET, nullptr, &result, nullptr, nullptr);
    };
    // The inner brackets are needed because doctest's CHECK can't take apart an expression with
    // &&.
    CHECK((read() == S_OK && result.boolVal == VARIANT_TRUE));

    book.reopen();
    const RECT elsewhere = {0, 0, 10, 10};
    // find() no longer knows the pointer although the memory is still held. The calls through the
    // interfaces that are left must then end with a status and not reach for the object.
    CHECK(!Site::find(site.get()));
    CHECK(read() == E_UNEXPECTED);
    CHECK(site->inPlaceSite.OnPosRectChange(&elsewhere) == E_UNEXPECTED);
    CHECK(controlSite->OnFocus(true) == S_OK);

    // Holds the latest box only, so each check below needs a message of its own.
    std::string told;
    const TestAnswers before = TestAnswer([&](const TestQuestion& box) { return told = box.text, IDOK; });
    // Starts as a real window, so that a 0 afterwards proves that GetWindow has written it.
    HWND window = book.window;
    const auto isTold = [&](const char* text) { return told.find(text) != told.npos; };
    CHECK((site->clientSite.SaveObject() == S_OK && isTold("'ICLISITE' line 239")));
    CHECK((site->clientSite.ShowObject() == S_OK && isTold("'ICLISITE' line 389")));
    CHECK((site->clientSite.OnShowWindow(true) == S_OK && isTold("'ICLISITE' line 422")));
    CHECK((site->inPlaceSite.GetWindow(&window) == S_FALSE && window == 0 && isTold("'INPSITE' line 341")));
    TestAnswer(before);
}

TEST_CASE("what an author does in edit mode or in the control's own dialog is in the book when that ends")
{
    GaugeBook book;
    // Reads the level from the image in the store and not from the running control. No test step
    // here saves the book, so the number shows what the end of edit mode or of the dialog has
    // stored.
    const auto storedLevel = [&] {
        const std::vector<std::byte> image = must(readImage(book.record()));
        ComPtr<IStorage> storage;
        ComPtr<IStream> stream;
        int32_t stored = -1;
        REQUIRE(
            (StgOpenOnMemory(image, storage.put()) == S_OK && storage->OpenStream("CONTENTS", stream.put()) == S_OK));
        return stream->Read(&stored, sizeof stored, nullptr), stored;
    };
    must(sendMessage(book.record(), StoreMessage::EnterEditMode));
    CHECK(IsWindowVisible(book.site()->objectWindow()));
    // The gauge answers this key by raising its level from 50 to 60.
    must(sendMessage(book.record(), StoreMessage::Mnemonic, 'L'));
    must(sendMessage(book.record(), StoreMessage::LeaveEditMode));
    CHECK(book.site()->objectWindow() == 0);
    CHECK(storedLevel() == 60);
    CHECK(must(sendMessage(book.record(), StoreMessage::ShowControlDialog)) == 1);
    CHECK(storedLevel() == 77);

    const SIZE inch = {himetricPerInch, himetricPerInch};
    RECT given;
    book.site()->as<IOleObject>()->SetExtent(DVASPECT_CONTENT, &inch);
    // Takes the area from the control's extent of one inch, 96 pixels each way, and not from the
    // object's bounds, which are about 100 by 20 pixels.
    REQUIRE(book.site()->doVerb(OLEIVERB_SHOW, VerbArea::Extent));
    GetClientRect(book.site()->objectWindow(), &given);
    CHECK(given == RECT{0, 0, 96, 96});
}

TEST_CASE("an object of another program is inserted anew, as an icon or from a file, but not as a link")
{
    GaugeBook book;
    const HMODULE library = LoadLibrary("GAUGE.DLL");
    // Only the type of RegisterChart is used here; the function itself is looked up in the loaded
    // DLL.
    REQUIRE(reinterpret_cast<decltype(&RegisterChart)>(GetProcAddress(library, "RegisterChart"))() == S_OK);
    const OBJATTRS attributes = book.plainAttributes();
    // A success also moves book.id to the new object, so that record() and site() mean that one
    // from then on.
    const auto insert = [&](uint32_t flags, std::string file = {}) {
        const OLEUIINSERTOBJECT chosen = {flags, chartClass, file};
        const Result<uint32_t> id = insertOleObject(book.instance, &chosen, POINT{0, 1500}, &attributes);
        return id ? book.id = *id, Status::Ok : id.status();
    };
    const auto barColour = [&] {
        const HDC context = GetDC(book.window);
        book.site()->drawInWindow();
        const COLORREF colour = GetPixel(context, 5, 150);
        return ReleaseDC(book.window, context), colour;
    };
    REQUIRE(insert(OLEUIINSERTOBJECT::CreateNew) == Status::Ok);
    CHECK(barColour() == RGB(0, 128, 0));
    REQUIRE(insert(OLEUIINSERTOBJECT::CreateNew | OLEUIINSERTOBJECT::AsIcon) == Status::Ok);

    // The last insertion was the icon, so this is the image of that object and not of the first
    // chart.
    const std::vector<std::byte> image = must(readImage(book.record()));
    std::ofstream(std::getenv("VELLUMIA_HOME") + std::string("/blue.bin"))
        .write(reinterpret_cast<const char*>(image.data()), std::streamsize(image.size()));
    CHECK(insert(OLEUIINSERTOBJECT::Link, pathInHome("blue.bin")) == Status::CreationRefused);
    REQUIRE(insert(0, pathInHome("blue.bin")) == Status::Ok);
    book.reopen();
    CHECK(barColour() == RGB(0, 0, 255));

    // It is hatched while it is open in a window of its own.
    book.site()->clientSite.OnShowWindow(true);
    const HDC context = GetDC(book.window);
    // Black is 0, hence the negation. Four neighbouring pixels are one period of the hatch, so the
    // count is the same wherever its lines begin.
    const auto blackInRow = [&](int left, int y) {
        return std::ranges::count_if(std::views::iota(left, left + 4), [&](int x) { return !GetPixel(context, x, y); });
    };
    CHECK(blackInRow(0, 150) == 1);
    // White ground, so that only the hatch is counted. The band of 4 covers rows 7 to 10: it
    // includes the rectangle's first row and reaches three rows beyond it.
    PatBlt(context, 0, 0, 40, 40, WHITENESS);
    drawHatch(context, {10, 10, 30, 30}, Hatch::BorderOutside, 4);
    CHECK(std::array{blackInRow(12, 6), blackInRow(12, 7), blackInRow(12, 10), blackInRow(12, 11)}
          == std::array<ptrdiff_t, 4>{0, 1, 1, 0});
    ReleaseDC(book.window, context);

    // Classes that are served as charts, up to the limit.
    for (size_t classes = 2; classes <= mostClassSources; ++classes) {
        OLEUIINSERTOBJECT chosen = {OLEUIINSERTOBJECT::CreateNew, chartClass};
        // A different first field makes a new class id, which TreatAs below leads back to the
        // chart's class.
        chosen.classId.Data1 = uint32_t(classes);
        const std::string key = "CLSID\\" + StringFromCLSID(chosen.classId);
        enterClassKey(key + "\\ProgID", "Test.Chart" + std::to_string(classes));
        enterClassKey(key + "\\LocalServer32", "CHART.EXE");
        enterClassKey(key + "\\TreatAs", StringFromCLSID(chartClass));
        CHECK(insertOleObject(book.instance, &chosen, POINT(), &attributes).status()
              == (classes < mostClassSources ? Status::Ok : Status::TooManyExtensions));
    }
    const ComPtr<IDataObject> offered = new OfferedGauge;
    PASTEINFO request{.format = objectDescriptorFormat(), .data = offered.get(), .position = {}};
    request.classId = std::bit_cast<decltype(request.classId)>(chartClass);
    // A paste is held to the limit too, even for the chart's class, of which the book already has
    // objects.
    CHECK(ask(CdbSendSelect, book.instance, SelectCommand::Paste, toArg(&request), toArg(&attributes)).status()
          == Status::TooManyExtensions);
    FreeLibrary(library);
}

TEST_CASE("a control's members are reached with script values too")
{
    GaugeBook book;
    Client heap;
    book.client = [&](Notice notice, ARG, ARG) -> ARG {
        return notice == Notice::GetEnvPacket ? toArg(&heap.packet) : notice != Notice::RefusesControls;
    };
    book.setAuthor(false);
    const OP object = book.record();
    OcxSite* const site = findControlSite(object);
    // Arguments travel as a script list, here of one text: the control's member gets "-707" or "2"
    // and has to make a number of it.
    const auto listOf = [&](const char* item) {
        VALUE list;
        REQUIRE((VALUEnewSTACK(&heap.packet, &list, 0) && STACKpush(&heap.packet, list, heap.string(item))));
        return list;
    };
    STATUS status = 0;
    CHECK(DoSetInstalledProp(object, &status, level, 30, 0, site));
    CHECK(heap.text(DoCmdCallInstalledMethod(object, &status, "extAmbient", listOf("-707"), site)) == "PageUnits");
    CHECK(heap.text(DoGetInstalledProp(object, &status, level, 0, 0, site)) == "30");
    // The value comes first and the index after it.
    VARIANT valueAndIndex[] = {VariantOfText("two"), VariantOfNumber(VT_I2, 2)};
    CHECK(DoCmdSetPropertyArrayValueVariant(object, &status, "extMark", 2, valueAndIndex, site));
    // Clears the first element, the text; the number in the second owns nothing.
    VariantClear(valueAndIndex);
    CHECK(heap.text(DoCmdGetPropertyArrayValue(object, &status, "extMark", listOf("2"), site)) == "two");
    CHECK(heap.text(DoGetMethodNames(object, &status, site)).find("extWiden") != std::string::npos);
    // Still 0 after all the calls above, so none of them has reported an error.
    CHECK(status == 0);

    // From here on only the status counts. Each call fails in another way: a property that is not
    // the control's own, a method it does not have, and no value or index for an array.
    DoGetInstalledProp(object, &status, Property::Name, 0, 0, site);
    CHECK(status == STATUS(Status::PropertyFailed));
    DoCmdCallInstalledMethod(object, &status, "extNone", emptyValue, site);
    CHECK(status == STATUS(Status::UnknownControlMember));
    DoCmdSetPropertyArrayValue(object, &status, "extMark", emptyValue, site);
    CHECK(status == STATUS(Status::Failed));
    // The client uses heap, which is destroyed before book. ~GaugeBook closes the book and may
    // cause notices, so the client must be gone by then.
    book.client = nullptr;
}
