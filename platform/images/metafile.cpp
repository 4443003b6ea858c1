// Metafiles: refused.

#include "platform/image.h"

namespace platform {

namespace {

int refuse()
{
    SetLastError(ERROR_CALL_NOT_IMPLEMENTED);
    return 0;
}

}

HDC CreateMetaFile(const char*) { return HDC(refuse()); }
HMETAFILE CloseMetaFile(HDC) { return HMETAFILE(refuse()); }
HMETAFILE SetMetaFileBitsEx(uint32_t, const void*) { return HMETAFILE(refuse()); }
uint32_t GetMetaFileBitsEx(HMETAFILE, uint32_t, void*) { return uint32_t(refuse()); }
HMETAFILE CopyMetaFile(HMETAFILE, const char*) { return HMETAFILE(refuse()); }
bool DeleteMetaFile(HMETAFILE) { return refuse() != 0; }
bool PlayMetaFile(HDC, HMETAFILE) { return refuse() != 0; }
bool EnumMetaFile(HDC, HMETAFILE, MFENUMPROC, LPARAM) { return refuse() != 0; }
bool PlayMetaFileRecord(HDC, HANDLETABLE*, METARECORD*, uint32_t) { return refuse() != 0; }

}
