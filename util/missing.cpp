// Functions that others call and that have no body: each fails when it is called.

#include "common/missing.h"

#include "util/classregistry.h"
#include "util/plugin.h"

MISSING(BRIS_CLSIDFromString)
MISSING(BRIS_DetermineExtensionType)
MISSING(BRIS_DetermineGUIDType)
MISSING(BRIS_GetOleClsidsFromOleFile)
MISSING(FileRequiresINetAPI)
MISSING(FileRequiresPluginAPIEx)
MISSING(GetUrlFromContext)
MISSING(PluginGetFileEx)
MISSING(PluginGetFileUrl)
MISSING(SetTaskDownloadContextPaths)
