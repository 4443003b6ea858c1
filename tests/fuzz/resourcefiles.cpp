// Any file may claim to be a menu bar, a palette, a font or a picture that is read for the runtime: it is refused, or
// its resource can be used. The first byte says as what it comes.

#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "common/globalblock.h"
#include "filter/graphic/graphicfilter.h"
#include "platform/file.h"
#include "platform/metafile.h"
#include "platform/module.h"
#include "runtime/viewers/inner/menus.h"

#include <cstdlib>

using namespace base;

namespace {

void importGraphic(const std::string& path)
{
    // Looked up once, by name, in the loaded library; the declaration of ImportGR only lends its
    // type. A library that cannot be found is a broken setup and no fault of the input, hence the
    // abort.
    static const auto read = reinterpret_cast<decltype(&ImportGR)>(GetProcAddress(LoadLibrary("vlgrflt"), "ImportGR"));
    if (!read)
        std::abort();
    FilterFile file;
    CopyText(file.path, sizeof file.path, path);
    FilterPicture picture;
    // Only after Done is there a metafile to play and to delete.
    if (read(0, &file, &picture, 0) != FilterResult::Done)
        return;
    const HDC hdc = CreateCompatibleDC(0);
    const HBITMAP bitmap = CreateBitmap(40, 40, 1, 32, nullptr);
    SelectObject(hdc, bitmap);
    PlayMetaFile(hdc, picture.metafile);
    DeleteDC(hdc);
    DeleteObject(bitmap);
    DeleteMetaFile(picture.metafile);
}

void importResource(ResourceType type, const std::string& path)
{
    const Result<ARG> imported =
        sendRequest(requestAbout({.type = type}, ResourceRequest::Import, toArg(path.c_str())));
    if (!imported)
        return;
    const GlobalBlock data{HGLOBAL(*imported)};
    // A menu that was imported must also be readable for the runtime's own reader; the result
    // itself does not matter.
    if (type == ResourceType::Menu)
        (void)runtime::readMenuDefinition(data.bytes());
    // The export overwrites the file that the import has read. That does no harm, as the next
    // input writes it anew.
    const ResourceExport file{.path = path.c_str()};
    STATUS status = 0;
    ResMgrExportByHandle(&status, data.handle(), type, "a", &file);
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    static const std::string path = GetTempFileName(GetTempPath(), "res");
    ReplaceFile(path, [&](HANDLE file) {
        uint32_t done = 0;
        // The importers see the bytes behind the first one, so an input of one byte makes an empty
        // file.
        return WriteFile(file, data + 1, uint32_t(size - 1), &done);
    });
    constexpr ResourceType types[] = {ResourceType::Menu, ResourceType::Palette, ResourceType::Font};
    // The remainders 0 to 2 are places in types, and 3 is left for a graphic: a first byte of 6
    // imports a font, 7 a graphic.
    if (const size_t kind = data[0] % 4; kind < std::size(types))
        importResource(types[kind], path);
    else
        importGraphic(path);
    DeleteFile(path);
    return 0;
}
