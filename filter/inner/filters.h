// What the filters share. Each answers the messages that it knows, and NotForThisResource to the
// others. Files and resources come from outside: what doesn't fit is BadResource.
#pragma once

#include "base/display/resourceproperties.h"
#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "base/model/resourcedata.h"
#include "platform/image.h"

namespace filter {

using Bytes = std::span<const std::byte>;

constexpr Status notHandled = Status::NotForThisResource;

Result<ARG> bitmapFilter(const FILTERPARAM& call);
Result<ARG> iconFilter(const FILTERPARAM& call);  // and of cursors
Result<ARG> menuFilter(const FILTERPARAM& call);
Result<ARG> fontFilter(const FILTERPARAM& call);
Result<ARG> paletteFilter(const FILTERPARAM& call);
Result<ARG> clipFilter(const FILTERPARAM& call);
Result<ARG> scriptFilter(const FILTERPARAM& call);

inline Result<ARG> handOver(Result<GlobalBlock> block)
{
    return block ? Result<ARG>(block->release()) : block.status();
}

inline ResourceQuestion questionOf(const FILTERPARAM& call) { return ResourceQuestion(call.first); }

// palettes.cpp

// None for what is no palette.
std::vector<PALETTEENTRY> entriesOf(HPALETTE palette);

// files.cpp

// Those that the messages Import and Export name.
Result<std::vector<std::byte>> readFile(const FILTERPARAM& import);
Result<ARG> writeFile(const FILTERPARAM& exporting, ByteParts parts);
// All of the data but their header.
Result<ARG> writeBody(const FILTERPARAM& exporting);

// rendering.cpp

inline bool isDrawing(FilterMessage message)
{
    return message == FilterMessage::Render || message == FilterMessage::Preview || message == FilterMessage::Print;
}

// Where the message says. Deletes the bitmaps.
Result<ARG> render(const FILTERPARAM& call, const MaskedBitmap& picture, SIZE size, uint32_t imageOperation);

}
