// Functions that others call and that have no body: each fails when it is called.

#include "common/missing.h"

#include "util/plugin.h"

MISSING(FileRequiresINetAPI)
MISSING(FileRequiresPluginAPIEx)
MISSING(GetUrlFromContext)
MISSING(PluginGetFileEx)
MISSING(PluginGetFileUrl)
MISSING(SetTaskDownloadContextPaths)
