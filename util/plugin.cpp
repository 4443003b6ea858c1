// What this process knows about the browser that it runs in. One record, made
// when the runtime starts and freed when it ends.

#include "util/plugin.h"

#include <memory>
#include <new>

namespace {

std::unique_ptr<PLUGINDATA> data;

}

int PluginSvcInit(uint32_t, uint32_t instance, HWND window, uint32_t useServices)
{
    data.reset(new (std::nothrow) PLUGINDATA{.instance = instance, .useServices = useServices, .window = window});
    return data != nullptr;
}

int PluginSvcShutdown()
{
    data.reset();
    return 1;
}

PLUGINDATA* GetTaskRemoteData() { return data.get(); }

int SetTaskDownloadNotifyWnd(HWND window)
{
    if (data)
        data->context.notifyWindow = window;
    return data != nullptr;
}
