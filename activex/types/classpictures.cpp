// The small pictures that stand for a class, which its keys in the registry name.

#include "activex/inner/descriptor.h"

#include "activex/inner/pictures.h"
#include "platform/classicon.h"
#include "platform/image.h"
#include "platform/module.h"
#include "platform/text.h"
#include "util/objecticons.h"

namespace activex {

HBITMAP CControlTypeDescriptor::GetIcon() const
{
    constexpr int side = 20;
    // Only a server has an icon fetched; for other classes the result is 0.
    const HGLOBAL icon = isServer() ? OleGetIconOfClass(classId) : 0;
    if (!icon)
        return 0;
    const HBITMAP bitmap = BRIS_CreateBitmapFromOleIcon(icon, side, side);
    // The bitmap is a copy of its own, so the icon can go; the caller owns the bitmap.
    BRIS_FreeOleIcon(icon);
    return bitmap;
}

HBITMAP CControlTypeDescriptor::GetToolboxBitmap() const { return loadToolboxBitmap(classId, "ToolboxBitmap"); }

HBITMAP loadToolboxBitmap(const GUID& classId, const char* key)
{
    constexpr size_t longest = 260;
    constexpr int noNumber = 0xFFFF;
    const std::string place = classId.isNull() ? "" : ClassKeyValue(classId, key);
    if (place.empty() || place.size() > longest)
        return 0;
    // The value names a module and a resource number: "thing.ocx,101" loads bitmap 101 from
    // thing.ocx. Without a comma, the whole text is the module.
    const size_t comma = place.find(',');
    const HMODULE library = LoadLibrary(place.substr(0, comma).c_str());
    // What doesn't load as a module is tried as a bitmap file, under the whole value.
    if (!library)
        return loadBitmapFile(place);
    const HBITMAP bitmap =
        LoadBitmap(library, uint32_t(comma == place.npos ? noNumber : IntegerOfText(place.substr(comma + 1))));
    // The loaded bitmap doesn't depend on its module any longer.
    FreeLibrary(library);
    return bitmap;
}

}
