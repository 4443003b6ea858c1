// The list of the filters, and what is the same for all of them.

#include "filter/filter.h"

#include "filter/inner/filters.h"

using namespace filter;

namespace {

using Filter = Result<ARG> (*)(const FILTERPARAM& call);

FilterError errorOf(Status status)
{
    if (status == Status::Damaged)
        return FilterError::NotThisKind;
    if (status == Status::NoDrawingMemory)
        return FilterError::NoDrawingObject;
    const Status* const found = std::ranges::find(filterStatuses, status);
    return found == std::end(filterStatuses) ? FilterError::Failed : FilterError(found - filterStatuses);
}

Result<ARG> serve(Filter filter, FILTERPARAM call)
{
    if (call.message == FilterMessage::Register || call.message == FilterMessage::Exit)
        return 0;
    if (call.message == FilterMessage::Ask && questionOf(call) == ResourceQuestion::ByteCount) {
        TRY_SET(const Bytes body, resourceBody(call.resource));
        return ARG(body.size());
    }
    // These bring the data in a block.
    const bool hasBlock = call.message == FilterMessage::Export || call.message == FilterMessage::RenderBlock;
    const LockedGlobal block(hasBlock ? HGLOBAL(call.data) : 0);
    if (hasBlock)
        call.resource = block.bytes();
    if (call.message == FilterMessage::RenderBlock)
        call.message = FilterMessage::Render;

    const Result<ARG> result = filter(call);
    // What has no picture leaves its square empty.
    if (result.status() == notHandled
        && (call.message == FilterMessage::Render || call.message == FilterMessage::Preview))
        return 0;
    return result;
}

template<Filter filter> ARG procedure(FILTERPARAM* call)
{
    STATUS status = 0;
    const ARG result = answer(&status, [&] { return serve(filter, *call); });
    call->error = errorOf(Status(status));
    return result;
}

using enum ResourceType;

// clang-format off
constexpr RESTYPEINFO descriptors[] = {
    {Cursor,       procedure<iconFilter>,    "Cursor",        "The shape of the mouse pointer",       "*.cur",
     "Cursors (*.cur)|*.cur|All Files (*.*)|*.*"},
    {Bitmap,       procedure<bitmapFilter>,  "Bitmap",        "A picture",                            "*.bmp",
     "Bitmaps (*.bmp;*.dib)|*.bmp;*.dib|GIF Pictures (*.gif)|*.gif|All Files (*.*)|*.*"},
    {Icon,         procedure<iconFilter>,    "Icon",          "A small picture with an outline",      "*.ico",
     "Icons (*.ico)|*.ico|All Files (*.*)|*.*"},
    {Menu,         procedure<menuFilter>,    "Menu Bar",      "The menus of a viewer",                "*.mnu",
     "Menu Bars (*.mnu)|*.mnu|All Files (*.*)|*.*"},
    {Font,         procedure<fontFilter>,    "Font",          "A font that travels with the book",    "*.ttf",
     "Fonts (*.ttf;*.otf)|*.ttf;*.otf|All Files (*.*)|*.*"},
    {Palette,      procedure<paletteFilter>, "Palette",       "A list of colors",                     "*.pal",
     "Palettes (*.pal)|*.pal|All Files (*.*)|*.*"},
    {Clip,         procedure<clipFilter>,    "Clip",          "A part of a sound, video or picture",  "*.*",
     "All Files (*.*)|*.*"},
    {SharedScript, procedure<scriptFilter>,  "Shared Script", "A script that objects have in common", "*.txt",
     "Texts (*.txt)|*.txt|All Files (*.*)|*.*", RESTYPEINFO::offersEditing},
};
// clang-format on

constexpr FILTERLIST list = descriptors;

}

const FILTERLIST* VLRegisterFilter() { return &list; }
