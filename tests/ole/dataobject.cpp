/*
 * Tests the data object behind the clipboard through both its plain functions and its COM
 * interface. Blocks of global memory go into the object, which owns them from then on and lends
 * them out. The cases follow who frees them and when, the order in which formats are listed, and
 * what the clipboard returns before and after a flush.
 */
#include "ole/datastubs.h"

#include "ole/objectdescriptor.h"

#include <doctest/doctest.h>

namespace {

ComPtr<IDataObject> newObject()
{
    ComPtr<IDataObject> data;
    *data.put() = CreateVlkDataObject();
    return data;
}

bool isAlive(HGLOBAL block) { return GlobalFlags(block) != GMEM_INVALID_HANDLE; }

}

TEST_CASE("the newest data of a format count, and are only lent out")
{
    ComPtr<IDataObject> data = newObject();
    const HGLOBAL older = GlobalAlloc(GHND, 4), newer = GlobalAlloc(GHND, 4);
    REQUIRE((DataStubSetData(data.get(), CF_TEXT, older) && DataStubSetData(data.get(), CF_TEXT, newer)));
    CHECK(DataStubGetData(data.get(), CF_TEXT) == newer);
    CHECK(DataStubGetData(data.get(), CF_DIB) == 0);

    const FORMATETC text = plainFormat(CF_TEXT);
    STGMEDIUM medium;
    REQUIRE(data->GetData(&text, &medium) == S_OK);
    // The medium now holds the last reference to the object. Its release frees both blocks, the
    // replaced one too.
    data.reset();
    CHECK(isAlive(newer));
    ReleaseStgMedium(&medium);
    CHECK((!isAlive(older) && !isAlive(newer)));
}

TEST_CASE("formats are listed from the newest on, also after the object was emptied")
{
    const ComPtr<IDataObject> data = newObject();
    for (const uint16_t format : {CF_TEXT, CF_DIB, uint16_t(0xC000)})
        DataStubSetData(data.get(), format, GlobalAlloc(GHND, 4));
    ComPtr<IEnumFORMATETC> formats, copy;
    REQUIRE(data->EnumFormatEtc(DATADIR_GET, formats.put()) == S_OK);
    // Empties the object. The list was made before and keeps its three formats.
    CHECK(data->SetData(nullptr, nullptr, true) == S_OK);
    CHECK(DataStubGetData(data.get(), CF_TEXT) == 0);

    FORMATETC found[3];
    uint32_t count = 0;
    CHECK(formats->Skip(1) == S_OK);
    REQUIRE(formats->Clone(copy.put()) == S_OK);
    // Without a place for the count only one format may be asked for. The failed call doesn't move
    // on, so the next one still finds two.
    CHECK(formats->Next(3, found, nullptr) == E_POINTER);
    CHECK(formats->Next(3, found, &count) == S_FALSE);
    CHECK((count == 2 && found[0].cfFormat == CF_DIB && found[1].cfFormat == CF_TEXT));
    // The copy began where the list stood, behind the first of three.
    CHECK(copy->Skip(2) == S_OK);
    CHECK(copy->Skip(1) == S_FALSE);
}

TEST_CASE("the clipboard hands back the object that it got, and its data once it has let it go")
{
    const ComPtr<IDataObject> data = newObject();
    const GUID described = StandardGuid(77);
    GlobalBlock descriptor(GlobalAlloc(GHND, 52));
    // The class id stands behind the size field of the descriptor, 4 bytes in.
    std::memcpy(&descriptor.bytes()[4], &described, sizeof described);
    DataStubSetData(data.get(), objectDescriptorFormat(), descriptor.release());
    REQUIRE(DataStubSetClipboard(data.get()));
    for (const bool isFlushed : {false, true}) {
        GUID classId;
        IDataObject* const fetched = DataStubGetClipboard(0, &classId, 0);
        // The first round gets the very object back. The flush at its end replaces it by a copy of
        // the data, so the second round gets another one with the same class id.
        CHECK((fetched != data.get()) == isFlushed);
        CHECK(classId == described);
        DataStubRelease(fetched);
        OleFlushClipboard();
    }
    CHECK(OleSetClipboard(nullptr) == S_OK);
    CHECK(!IsClipboardFormatAvailable(objectDescriptorFormat()));
}
