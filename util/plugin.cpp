// What this process knows about the browser that it runs in. One record, made
// when the runtime starts and freed when it ends.

#include "util/plugin.h"

#include "platform/text.h"
#include "util/browser.h"

#include <memory>
#include <new>

namespace {

// Keeps one record for the whole process, which the functions below fill and read. PluginSvcInit
// must come first: before it, and after PluginSvcShutdown, setters and questions answer 0 and
// getters null. The pointers handed out lead into this record, so they end with it, at the
// shutdown or at another PluginSvcInit.
std::unique_ptr<PluginData> data;

// A string_view can't be made from a null pointer, so null counts as an empty text.
std::string_view textOf(const char* text) { return text ? text : ""; }

}

int PluginSvcInit(uint32_t, uint32_t instance, HWND window, uint32_t useServices)
{
    // Without memory the record is null and the answer 0. An earlier record is freed in either
    // case.
    data.reset(new (std::nothrow) PluginData{.instance = instance, .useServices = useServices, .window = window});
    return data != nullptr;
}

int PluginSvcShutdown()
{
    data.reset();
    return 1;
}

PluginData* GetTaskRemoteData() { return data.get(); }

int SetTaskDownloadContextPaths(const char* url, const char* folder)
{
    // Both lengths are checked before anything is copied, so a refusal leaves the old pair whole.
    if (!data || textOf(url).size() >= urlSize || textOf(folder).size() >= localPathSize)
        return 0;
    CopyText(data->context.url, urlSize, textOf(url));
    CopyText(data->context.folder, localPathSize, textOf(folder));
    return 1;
}

int SetTaskDownloadNotifyWnd(HWND window)
{
    if (data)
        data->context.notifyWindow = window;
    return data != nullptr;
}

PluginData* GetPluginData() { return data.get(); }

int SetPluginData(const PluginData* from)
{
    if (!data)
        return 0;
    // The download context has setters of its own and outlasts the copying of the whole record.
    const DOWNLOADCONTEXT context = data->context;
    *data = *from;
    data->context = context;
    return 1;
}

// A record with instance 0 exists but doesn't count as running in a browser.
int IsPluginInstance() { return data && data->instance; }

int UsePluginServices() { return IsPluginInstance() && data->useServices; }

HWND GetPluginWindow() { return IsPluginInstance() ? data->window : 0; }

int PluginSetVLFrameWnd(HWND frame)
{
    if (IsPluginInstance())
        data->frameWindow = frame;
    // Tells whether there is a record, not whether the frame was stored.
    return data != nullptr;
}

int PluginSetLaunchBook(const char* path)
{
    if (!data || textOf(path).size() >= localPathSize)
        return 0;
    CopyText(data->launchBook, localPathSize, textOf(path));
    return 1;
}

int SetTaskDownloadFlags(uint32_t flags)
{
    if (data)
        data->context.flags = flags;
    return data != nullptr;
}

DOWNLOADCONTEXT* GetTaskDownloadContext() { return data ? &data->context : nullptr; }

// A context is remote once it has a URL; setting a null or empty one makes it local again.
int TaskContextIsRemote() { return data && *data->context.url; }
