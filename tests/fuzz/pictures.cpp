// Any bytes may be the data of a bitmap, an icon or a cursor in a book, or a file that claims to
// be one: they are refused or drawn. The files of tests/filter/files are a good start.

#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "base/model/resourcedata.h"
#include "platform/file.h"
#include "platform/image.h"

namespace {

void draw(ResourceType type, HGLOBAL data)
{
    const RECT all{0, 0, 40, 40};
    const HDC hdc = CreateCompatibleDC(0);
    const HBITMAP bitmap = CreateBitmap(all.right, all.bottom, 1, 32, nullptr);
    SelectObject(hdc, bitmap);
    const ARG arguments[] = {data, hdc, toArg(&all)};
    (void)sendRequest(requestAbout({.type = type}, ResourceRequest::RenderBlock, toArg(arguments)));
    DeleteDC(hdc);
    DeleteObject(bitmap);
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const std::string path = GetTempFileName(GetTempPath(), "pic");
    ReplaceFile(path, [&](HANDLE file) {
        uint32_t done = 0;
        return WriteFile(file, data, uint32_t(size), &done);
    });
    for (const ResourceType type : {ResourceType::Bitmap, ResourceType::Icon, ResourceType::Cursor}) {
        if (const Result<GlobalBlock> stored =
                makeResourceData(type, {std::as_bytes(std::span(data, size))}, RESDATAHEADER::extendedVersion))
            draw(type, stored->handle());
        if (const Result<ARG> imported =
                sendRequest(requestAbout({.type = type}, ResourceRequest::Import, toArg(path.c_str()))))
            draw(type, GlobalBlock(HGLOBAL(*imported)).handle());
    }
    DeleteFile(path);
    return 0;
}
