// The icon of a class, recorded as a metafile.

#include "platform/classicon.h"

#include "platform/clipboard.h"
#include "platform/draw.h"
#include "platform/hosting.h"
#include "platform/image.h"
#include "platform/memory.h"
#include "platform/module.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr int sidePixels = 32, pixelsPerInch = 96;

HMETAFILE recordIcon(HICON icon)
{
    const HDC context = icon ? CreateMetaFile(nullptr) : 0;
    if (!context)
        return 0;
    SetWindowExtEx(context, sidePixels, sidePixels, nullptr);
    DrawIcon(context, 0, 0, icon);
    return CloseMetaFile(context);
}

}

HGLOBAL OleGetIconOfClass(const GUID& classId)
{
    const std::string place = ClassKeyValue(classId, "DefaultIcon");
    const size_t comma = place.rfind(',');
    const HMODULE library = comma != place.npos ? LoadLibrary(place.substr(0, comma).c_str()) : 0;
    if (!library)
        return 0;
    const HMETAFILE picture = recordIcon(LoadIcon(library, uint32_t(IntegerOfText(place.substr(comma + 1)))));
    FreeLibrary(library);
    const HGLOBAL block = picture ? GlobalAlloc(GHND, sizeof(METAFILEPICT)) : 0;
    if (!block) {
        DeleteMetaFile(picture);
        return 0;
    }
    const int side = MulDiv(sidePixels, himetricPerInch, pixelsPerInch);
    *static_cast<METAFILEPICT*>(GlobalLock(block)) = {MM_ANISOTROPIC, side, side, picture};
    GlobalUnlock(block);
    return block;
}

}
