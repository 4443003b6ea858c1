// Picture objects for controls, of a file or of a book's resource.

#include "activex/commands.h"

#include "activex/inner/host.h"
#include "activex/inner/pictures.h"
#include "base/display/dib.h"
#include "base/value/automation.h"
#include "common/globalblock.h"
#include "platform/draw.h"
#include "platform/file.h"
#include "platform/hosting.h"
#include "platform/image.h"

#include <cstring>

using namespace activex;

namespace {

Result<PICTDESC> describeFile(const char* name)
{
    const HANDLE file = CreateFile(name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return Status::BadPath;
    CloseHandle(file);
    return PICTDESC{PICTYPE_BITMAP, loadBitmapFile(name)};
}

Result<PICTDESC> describe(const OCXPICTURE& source)
{
    switch (source.type) {
    case OCXPICTURE::File:
        return describeFile(reinterpret_cast<const char*>(source.data.data()));
    case OCXPICTURE::Icon:
        return PICTDESC{PICTYPE_ICON, MakeIconFromBlob(source.data)};
    case OCXPICTURE::Bitmap: {
        const HBITMAP bitmap = MakeBitmapFromBlob(source.data);
        return PICTDESC{PICTYPE_BITMAP, bitmap, bitmap ? MakePaletteFromBlob(source.data) : 0};
    }
    default:
        return Status::WrongResourceType;
    }
}

}

int DoCmdOcxLoadPictureVariant(OP, STATUS* status, const OCXPICTURE* source, VARIANT* result, OCXSITE*)
{
    answer(status, [&]() -> Result<void> {
        *result = VariantOfPointer(VT_DISPATCH, nullptr);
        if (source->type == OCXPICTURE::File && source->data.size() <= 1)
            return Status::Ok;
        TRY_SET(const PICTDESC picture, describe(*source));
        return picture.handle && SUCCEEDED(OleCreatePictureIndirect(&picture, true, &result->pdispVal))
            ? Status::Ok
            : Status::BadResource;
    });
    return *status == 0;
}

VALUE DoCmdOcxLoadPicture(OP object, STATUS* status, ENVPACKET* packet, const char* file, OCXSITE* site)
{
    const OCXPICTURE source = {OCXPICTURE::File, std::as_bytes(std::span(file, file ? std::strlen(file) + 1 : 0))};
    OwnedVariant picture;
    VALUE value;
    return DoCmdOcxLoadPictureVariant(object, status, &source, &picture, site)
            && host::VLCtoVALUEEx(packet, &value, KindExtended, AutomationForwarded, &picture.pdispVal, 0)
        ? value
        : emptyValue;
}
