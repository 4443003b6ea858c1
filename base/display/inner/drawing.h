// Drawing whole levels, for the passes that go through them.
#pragma once

#include "base/display/draw.h"
#include "base/display/inner/views.h"

namespace base {

// The objects of the pass's column where its level is damaged. With a background,
// its backdrop comes first. Cancelled when the user has ended it.
Result<void> DrawLevelObjects(DRAWPASS pass, const ShownLayers& layers, OP backdropOf);

// The stored byte of a background.
enum RecordFieldOverlap : uint8_t { OverlapUnknown = 0, NoneOverlapped = 0x80, SomeOverlapped = 0x81 };

// Whether other objects of the background lie over the text of a record field.
// Those texts are drawn in level 0 then, the others in level 1.
bool textsLieInBackground(OP background);
// Builds the lists, gives the record fields the page's texts and finds out about the overlap.
Result<ShownLayers> prepareLayers(CDBINSTANCE& view);
// How level 0 is drawn.
DrawMode backgroundMode(OP background);

struct ObjectColours {
    COLORREF stroke, fill, text;
};
ObjectColours coloursOf(OP object);

// Lets a draw context work on a device context of the client's, which is as it was afterwards.
class BorrowedDevice {
public:
    explicit BorrowedDevice(HDC hdc);
    ~BorrowedDevice();
    BorrowedDevice(const BorrowedDevice&) = delete;
    BorrowedDevice& operator=(const BorrowedDevice&) = delete;

    DRAWCTX* ctx() { return &ctx_; }

private:
    DRAWCTX ctx_;
    int saveLevel_;
};

}
