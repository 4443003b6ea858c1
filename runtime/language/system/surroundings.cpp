// Properties of the system that describe the program and the machine on which it runs.

#include "runtime/language/inner/systemproperty.h"

#include "base/objfile/streams.h"
#include "base/store/files.h"
#include "base/value/dates.h"
#include "base/value/simple.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/time.h"
#include "runtime/books/clipproperties.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/windowprocs.h"
#include "util/browser.h"
#include "util/language.h"
#include "util/units.h"

namespace runtime {
namespace {

using enum SystemProperty;
using S = SystemProperty;

// Answers the system properties that tell scripts about the program, the machine, the clock and
// the media engine. The table at the end pairs a property with its reading function and, for two
// of them, with a writing one; surroundingProperties hands that table out. A reading function is
// given the property itself, so that one function can serve several rows, and returns the word of
// a VALUE or a plain number. A numbered text that is lacking raises an error here and then reads
// as empty; several other functions answer 0 when they have no value.
ARG textOrError(const std::optional<std::string>& text)
{
    if (!text)
        raiseError(SeverityNumber, ScriptError::CannotGetSystemProperty);
    return textValue(text.value_or("")).word;
}

// The number is a template argument because the table wants functions that take nothing but the
// property.
template<uint16_t number> ARG systemText(S) { return textOrError(LoadRuntimeString(TextNumber(number))); }

ARG operatingSystem(S)
{
    // The first row that a version reaches names it.
    constexpr struct {
        // Rows of one platform must stay in falling order, for the search stops at the first row
        // that the version reaches. Platform 1 is compared with 0 as its major number, so 4.10
        // becomes (0, 10) and takes 5881. On platform 2, version 6.3 is past (6, 1) and takes
        // 5765, with its true numbers 6 and 3 handed to the text.
        uint32_t platform, major, minor;
        uint16_t text;
    } names[] = {
        {1, 0, 90, 5884}, {1, 0, 10, 5881}, {1, 0, 0, 5764}, {2, 7, 0, 5890}, {2, 6, 1, 5765}, {2, 6, 0, 5890},
        {2, 5, 3, 5765},  {2, 5, 2, 5889},  {2, 5, 1, 5885}, {2, 5, 0, 5882}, {2, 0, 0, 5765},
    };
    OSVERSIONINFO v;
    if (GetVersionEx(&v))
        for (const auto& name : names)
            if (name.platform == v.dwPlatformId
                && std::pair(name.platform == 1 ? 0 : v.dwMajorVersion, v.dwMinorVersion)
                    >= std::pair(name.major, name.minor))
                return textOrError(formatRuntimeString(TextNumber(name.text), {v.dwMajorVersion, v.dwMinorVersion}));
    // Reached when the version cannot be read or no row fits: the lacking text raises the error.
    return textOrError({});
}

ARG commandLine(S) { return textValue(commandLineForScripts()).word; }

ARG programFolder(S) { return textValue(WithoutFileName(GetLongPathName(GetModuleFileName(state.module)))).word; }

ARG languages(S)
{
    std::vector<VALUE> codes;
    // A null pointer ends the list; without any list the script gets an empty one.
    for (const char* const* code = GetLanguageList(); code && *code; ++code)
        codes.push_back(textValue(*code));
    return listValue(codes).word;
}

ARG pluginUrl(S)
{
    LaunchFolderRecord request{GetPluginWindow()};
    return IsPluginInstance() && ObjNetGetAxoliteUrl(&request) ? textValue(request.folder).word : 0;
}

// One bit of the context's flags. Switching it must leave the other bits as they are.
constexpr uint32_t notifiesOfDownloads = 8;

// Null: the process fetches nothing by itself.
DOWNLOADCONTEXT* ownDownloads()
{
    PluginData* const plugin = GetTaskRemoteData();
    return plugin && !plugin->useServices ? &plugin->context : nullptr;
}

void notifyOfDownloads(S, ARG on)
{
    DOWNLOADCONTEXT* const context = ownDownloads();
    if (!context)
        return;
    // Whoever downloads something tells that window, if there is one.
    if (on && !context->notifyWindow)
        CreateDownloadNotifyWindow();
    else if (!on)
        context->notifyWindow = 0;
    context->flags = on ? context->flags | notifiesOfDownloads : context->flags & ~notifiesOfDownloads;
}

// An inch has 1440 page units, so 96 pixels per inch give 15. The division is done in floating
// point because other densities leave a remainder.
ARG pageUnitsPerPixel(S)
{
    GDIMETRICS metrics;
    GetGDIMetrics(&metrics);
    VALUE across, down;
    if (!VALUEnewDOUBLE(&environment, &across, 1440.0 / metrics.perInchX)
        || !VALUEnewDOUBLE(&environment, &down, 1440.0 / metrics.perInchY))
        return 0;
    return listValue(std::array{across, down}).word;
}

// The clock is read once for both records, so a date carries the time of the same moment.
ARG now(S property)
{
    SYSTEMTIME t;
    GetLocalTime(&t);
    const TimeRecord time{uint8_t(t.wHour), uint8_t(t.wMinute), uint8_t(t.wSecond)};
    const DateRecord date{t.wYear, uint8_t(t.wMonth), uint8_t(t.wDay), time.hour, time.minute, time.second};
    VALUE value;
    const bool made =
        property == SysDate ? VALUEnewDATE(&environment, &value, &date) : VALUEnewTIME(&environment, &value, &time);
    return made ? value.word : 0;
}

ARG ofMedia(S property)
{
    const auto value = getMediaProperty(property);
    return succeeded(value.status()) ? value->word : 0;
}

// Keeps the low 16 bits of the word; a failure still reads as 0.
ARG numberOfMedia(S property) { return uint16_t(ofMedia(property)); }

constexpr SystemAccess properties[] = {
    {SysVersion, systemText<5022>},
    {SysProductName, systemText<5886>},
    {SysCompanyName, systemText<5887>},
    {SysCopyright, systemText<5888>},
    {SysOperatingSystem, operatingSystem},
    {SysVellumiaDirectory, programFolder},
    {SysCommandLine, commandLine},
    {SysLanguageCode, [](S) -> ARG { return textValue(textIn(toArg(GetLanguageCode()))).word; }},
    {SysLanguageList, languages},
    {SysPluginUrl, pluginUrl},
    {SysDownloadNotify, [](S) -> ARG { return ownDownloads() && ownDownloads()->flags & notifiesOfDownloads; },
     notifyOfDownloads},
    {SysPageUnitsPerPixel, pageUnitsPerPixel},
    {SysDate, now},
    {SysTime, now},
    {SysMMEngineVersion, ofMedia},
    {SysSupportedMedia, ofMedia},
    {SysOpenMedia, ofMedia},
    {SysSoundManager, numberOfMedia},
    {SysMediaBreakKey, numberOfMedia,
     [](S property, ARG key) { succeeded(setMediaProperty(property, integerValue(int32_t(key))).status()); }},
};

}

// The table has static storage, so the span stays valid after the call.
std::span<const SystemAccess> surroundingProperties() { return properties; }

}
