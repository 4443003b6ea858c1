// Finds out whether there is a font of some name, and what kind it is.

#include "base/books/installedfaces.h"

#include "base/model/arguments.h"
#include "base/model/fonts.h"
#include "platform/window.h"

namespace base {

int EnumFontFaceFunc(const ENUMLOGFONT* font, const TEXTMETRIC*, uint32_t type, LPARAM parameter)
{
    FDESC& description = *pointerIn<FDESC>(parameter);
    description.pitchAndFamily = font->elfLogFont.lfPitchAndFamily;
    description.charset = font->elfLogFont.lfCharSet;
    description.style = (description.style & ~FDESC::Scalable) | (type & RASTER_FONTTYPE ? 0 : FDESC::Scalable);
    return 0;
}

int wwFontFaceLookup(STATUS* status, FDESC* description, const char* face, HWND window)
{
    return answer(status, [&]() -> Result<int> {
        description->setFace(face ? face : "");
        const HDC screen = GetDC(window);
        if (!screen)
            return Status::NoDrawingMemory;
        // Without a name all fonts would be listed.
        const std::string asked(description->face());
        const bool found =
            !asked.empty() && EnumFontFamilies(screen, asked.c_str(), EnumFontFaceFunc, toArg(description)) == 0;
        ReleaseDC(window, screen);
        return found;
    });
}

}
