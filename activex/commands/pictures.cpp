// Picture objects for controls, of a file or of a book's resource.

#include "activex/commands.h"

#include "activex/inner/host.h"
#include "activex/inner/pictures.h"
#include "base/model/dib.h"
#include "base/store/automation.h"
#include "common/wholefile.h"
#include "platform/draw.h"
#include "platform/hosting.h"
#include "platform/image.h"
#include "platform/metafile.h"

#include <cstring>

using namespace activex;

namespace {

// Turns a picture source, either a file's name or a resource's bytes, into an OLE picture object
// in a VARIANT. describe chooses by the source's type and yields a PICTDESC; for a file it tries
// bitmap, then placeable metafile, then icon. DoCmdOcxLoadPictureVariant makes the picture from
// that, and DoCmdOcxLoadPicture wraps a plain file name as such a source and converts the
// resulting pointer to a VALUE.
PICTDESC describeDrawing(const PlaceableMetafile& drawing)
{
    const auto extent = [&](int units) { return MulDiv(std::abs(units), himetricPerInch, int(drawing.unitsPerInch)); };
    return {PICTYPE_METAFILE,
            SetMetaFileBitsEx(uint32_t(drawing.metafile.size()), drawing.metafile.data()),
            0,
            {extent(drawing.frame.right - drawing.frame.left), extent(drawing.frame.bottom - drawing.frame.top)}};
}

// Its bytes say what kind it is, whatever its name.
Result<PICTDESC> describeFile(const char* name)
{
    if (const HBITMAP bitmap = loadBitmapFile(name))
        return PICTDESC{PICTYPE_BITMAP, bitmap};
    // Reached only when the bitmap loader gave no handle, so the file is opened a second time
    // here.
    const auto file = readWholeFile(name);
    if (!file)
        return file.status() == Status::OpenFailed ? Status::BadPath : Status::BadResource;
    if (const std::optional<PlaceableMetafile> drawing = ReadPlaceableMetafile(*file))
        return describeDrawing(*drawing);
    // The last guess. Its handle isn't tested here: the caller refuses a null one as BadResource.
    return PICTDESC{PICTYPE_ICON, makeIconOfFile(*file)};
}

Result<PICTDESC> describe(const OcxPicture& source)
{
    switch (source.type) {
    case OcxPicture::File:
        // Read as a C string, so the data must include its closing zero, which DoCmdOcxLoadPicture
        // counts in.
        return describeFile(reinterpret_cast<const char*>(source.data.data()));
    case OcxPicture::Icon:
        return PICTDESC{PICTYPE_ICON, MakeIconFromBlob(source.data)};
    case OcxPicture::Bitmap: {
        const HBITMAP bitmap = MakeBitmapFromBlob(source.data);
        return PICTDESC{PICTYPE_BITMAP, bitmap, bitmap ? MakePaletteFromBlob(source.data) : 0};
    }
    default:
        return Status::WrongResourceType;
    }
}

}

int DoCmdOcxLoadPictureVariant(OP, STATUS* status, const OcxPicture* source, VARIANT* result, OcxSite*)
{
    answer(status, [&]() -> Result<void> {
        *result = VariantOfPointer(VT_DISPATCH, nullptr);
        // One byte is only the closing zero: an empty name succeeds and leaves the null pointer
        // set above.
        if (source->type == OcxPicture::File && source->data.size() <= 1)
            return Status::Ok;
        TRY_SET(const PICTDESC picture, describe(*source));
        // The true makes the picture own the handle and destroy it at its end.
        return picture.handle && SUCCEEDED(OleCreatePictureIndirect(&picture, true, &result->pdispVal))
            ? Status::Ok
            : Status::BadResource;
    });
    return *status == 0;
}

VALUE DoCmdOcxLoadPicture(OP object, STATUS* status, ENVPACKET* packet, const char* file, OcxSite* site)
{
    const OcxPicture source = {OcxPicture::File, std::as_bytes(std::span(file, file ? std::strlen(file) + 1 : 0))};
    OwnedVariant picture;
    VALUE value;
    return DoCmdOcxLoadPictureVariant(object, status, &source, &picture, site)
            && host::VLCtoVALUEEx(packet, &value, KindExtended, AutomationForwarded, &picture.pdispVal, 0)
        ? value
        : emptyValue;
}
