// The records of inline graphics, and the pictures that are kept ready to draw them.
//
// Between calls:
// - A record counts one use of its resource for as long as it lives.
// - All graphics of a layer that show one resource share a locked picture. It may be let go
//   at any time: whoever draws next takes it again.

#include "base/text/inner/inlinegraphics.h"

#include "base/display/bitmaps.h"
#include "base/display/draw.h"
#include "base/display/endabledrawing.h"
#include "base/model/blocks.h"
#include "base/model/stored.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/painting.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "util/units.h"

#include <map>
#include <tuple>

namespace base {
namespace {

// By book, segment and resource: a save may move a record within its segment.
using PictureName = std::tuple<ObjFile, uint16_t, ResourceType, uint16_t>;
// Entries of a map keep their address while others come and go, so a pointer handed out by
// wwLoadInlinePicture holds until its own entry is erased.
std::map<PictureName, RESSLOT> lockedPictures;

// Works from the address of the record, so it needs the record in its place in the book. A copy on
// the stack would give a wrong name.
PictureName nameOf(const RESSLOT& graphic)
{
    return {fileOfRecord(&graphic), HIWORD(handleOfRecord(principalOf(&graphic))), graphic.type, graphic.storedId};
}

// Width and height are written only once the resource has been measured, so a failure leaves the
// former size.
Status wwMeasureInlineGraphic(RESSLOT& graphic, ObjFile file)
{
    RESREF resource;
    ResMgrMakeRef(file, graphic.type, graphic.storedId, &resource);
    TRY_SET(const SIZE pixels, sizeOfPictureResource(&resource));
    graphic.width = clamp16(FmCXTtoPXT(pixels.cx));
    graphic.height = clamp16(FmCYTtoPYT(pixels.cy));
    return Status::Ok;
}

Result<const RESSLOT*> wwLoadInlinePicture(const RESSLOT& graphic)
{
    // The record is copied on first use and the copy is locked. Further graphics with the same
    // name find that entry and lock nothing.
    const auto [place, isNew] = lockedPictures.try_emplace(nameOf(graphic), graphic);
    if (isNew) {
        // If locking fails the entry is taken out again. Otherwise the next caller would take it
        // for a locked picture.
        AtExit forget([&, place = place] { lockedPictures.erase(place); });
        const ResourceHolder holder{.owner = principalOf(&graphic)};
        TRY(ResMgrLockObjectGDI(fileOfRecord(&graphic), &place->second, &holder, 1));
        forget.cancel();
    }
    return &place->second;
}

// Lets go of the picture for every graphic that shares it. The others lock it again when they are
// next drawn.
void wwReleaseInlinePicture(const RESSLOT& graphic)
{
    const auto found = lockedPictures.find(nameOf(graphic));
    if (found == lockedPictures.end())
        return;
    (void)ResMgrUnlockObjectGDI(fileOfRecord(&graphic), &found->second);
    lockedPictures.erase(found);
}

std::vector<RESSLOT*> graphicsOfBlock(OP block)
{
    std::vector<RESSLOT*> graphics;
    // The slot holds a colour or the offset of a graphic. For a run of plain text 0 is passed, so
    // that a colour is never followed as an offset.
    for (const TextRun& run : runsOfBlock(block))
        if (const auto graphic = storedNear<RESSLOT>(block, run.isGraphic ? LOWORD(run.colorOrGraphic.get()) : 0))
            graphics.push_back(*graphic);
    return graphics;
}

}

std::span<TextRun> runsOfBlock(OP block)
{
    const auto text = storedAt<TEXTBLOCK>(block);
    const auto runs = text ? runsOf(*text) : text.status();
    // A block that can't be read gives no runs, so loops over it simply do nothing.
    return runs ? *runs : std::span<TextRun>();
}

Result<uint16_t> wwNewInlineGraphic(OP holder, const RESREF& resource)
{
    // Refused before anything is reserved, so there is nothing to give back.
    if (resource.type > ResourceType::Icon)
        return Status::WrongResourceType;
    TRY_SET(const uint16_t offset, newNearBlock(holder, sizeof(RESSLOT)));
    // From here until the cancel, each early return frees the new block again, with the use of the
    // resource if the record already names one.
    AtExit giveUp([&] { wwFreeInlineGraphic(holder, offset); });
    StoredResourceRef held{};
    TRY(ResMgrAssignRef(fileOfRecord(holder), &held, resource.type, 0, &resource));
    RESSLOT& graphic = *static_cast<RESSLOT*>(ObjNearToOP(holder, offset));
    graphic.type = held.type;
    graphic.storedId = held.storedId;
    TRY(wwMeasureInlineGraphic(graphic, fileOfRecord(holder)));
    // From now on the record belongs to the holder, and wwFreeInlineGraphic has to end it.
    giveUp.cancel();
    return offset;
}

void wwFreeInlineGraphic(OP holder, uint16_t offset)
{
    const Result<RESSLOT*> found = storedNear<RESSLOT>(holder, offset);
    if (!found || classOf(*found) != ObjectClass::MemoryBlock)
        return;
    // Type and id are needed after the block is gone, so they are copied first.
    const RESSLOT graphic = **found;
    // Takes the record itself and not the copy, as the picture is found by the record's address.
    // It therefore has to come before the block is freed.
    wwReleaseInlinePicture(**found);
    (void)freeNearBlock(holder, offset);
    if (graphic.storedId)
        (void)ask(ResMgrReleaseRef, fileOfRecord(holder), graphic.type, graphic.storedId, 0);
}

void drawInlineGraphic(const TextLines& text, DRAWCTX* ctx, int x, int y, const RESSLOT& graphic)
{
    const RECT area = text.textRect();
    // Cut off at the right and bottom edges of the text: a graphic 40 wide at x 90 in an area that
    // ends at 100 gets a rectangle 10 wide. Without stretching it is cropped, not shrunk.
    const RECT rect{x, y, std::min(x + graphic.width, area.right), std::min(y + graphic.height, area.bottom)};
    if (const Result<const RESSLOT*> picture = wwLoadInlinePicture(graphic); picture && !IsRectEmpty(&rect))
        DrawResource(ctx->hdc, *picture, &rect, Stretch::No, nullptr);
}

void wwClearInlinePictures(OP block)
{
    // Resets the records only. Locked pictures stay in the map until they are released.
    for (RESSLOT* const graphic : graphicsOfBlock(block))
        graphic->held = 0;
}

int wwLoadInlineGraphics(OP block, ObjFile file, int load)
{
    if (!load) {
        wwClearInlinePictures(block);
        return 1;
    }
    for (RESSLOT* const graphic : graphicsOfBlock(block)) {
        // The checks run in this order: has drawing been ended, can the graphic be measured, can
        // its picture be locked. The first that fails lets go of the pictures of the whole block
        // and answers 0.
        if (EndableDrawing::isEnded() || wwMeasureInlineGraphic(*graphic, file) != Status::Ok
            || !wwLoadInlinePicture(*graphic)) {
            wwFreeInlineGraphics(block);
            return 0;
        }
    }
    return 1;
}

// Lets go of the pictures alone. The records and their uses of the resources stay, so the block
// can be drawn again.
void wwFreeInlineGraphics(OP block)
{
    for (const RESSLOT* const graphic : graphicsOfBlock(block))
        wwReleaseInlinePicture(*graphic);
}

}
