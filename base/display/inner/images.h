// The level images: the background, and the page over it, as they were last drawn.
//
// Between passes:
// - Outside the damage of levels 0 and 1 the images show what `held` names.
// - They name only layers that one of their views shows, so that every change reaches them.
// - Whatever damages them damages the windows of those views too. So a window is
//   right outside its own damage, whichever view has used the images since.
#pragma once

#include "base/display/draw.h"
#include "base/display/view.h"

namespace base {

// A bitmap to draw on.
class LevelImage {
public:
    // Null without memory.
    static std::unique_ptr<LevelImage> make(SIZE pixels);
    ~LevelImage();

    DRAWCTX* ctx() const { return ctx_.get(); }
    HDC hdc() const { return ctx_->hdc; }
    HBITMAP bitmap() const { return bitmap_; }
    SIZE size() const { return size_; }

private:
    OwnedDrawCtx ctx_;
    HBITMAP bitmap_ = 0;
    SIZE size_;
};

struct HeldLayers {
    ObjFile file = 0;
    OH background = 0, page = 0;
    OH textsOf = 0;  // whose texts are part of level 0: the page, when objects there cover them, or a background alone
    bool authorMode = false;
};

struct LEVELIMAGES {
    ImageModel requested = ImageModel::OneImage, model = ImageModel::NotSetUp;
    std::unique_ptr<LevelImage> composed, backgroundAlone;  // images 0 and 1
    DAMAGE backgroundDamage, pageDamage;
    HeldLayers held;
    // Else level 0 has no objects and isn't drawn: level 1 begins with the backdrop.
    bool backgroundIsDrawn = false;
};

ImageModel modelOfNumber(unsigned number);

// Makes the images when they are missing or too small, as many as memory allows,
// and damages what they don't hold of the view's layers.
void prepareImages(CDBINSTANCE& view, OP background, OP page);
// Whether they show the view's layers with nothing left to draw.
bool imagesAreCurrent(const CDBINSTANCE& view);
// The one that is copied to the view's window, and the one that level 0 is drawn into. Null without images.
LevelImage* imageToShow(const View& view);
LevelImage* imageOfBackground(const LEVELIMAGES& images);
LevelImage* imageOfIndex(const LEVELIMAGES& images, int index);

void freeImages(LEVELIMAGES& images);
// After one of their views has left its layers.
void forgetUnshownLayers(LEVELIMAGES& images);

}
