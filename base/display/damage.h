// Damage: what views must draw again. Nothing is painted here; CdbSyncScreens
// (paint.h) repairs it. Rectangles are in page units and are cut to the page,
// regions are in pixels from the page's corner. A null view, or one that shows
// nothing, takes no damage.
//
// Most callers need only the first group of functions.
#pragma once

#include "base/display/levels.h"
#include "common/types.h"

namespace base {

struct CDBINSTANCE;
struct DAMAGE;

enum DamageOptions : unsigned {
    DAMAGE_ORDER = 0x01,       // objects came, went or changed places: the draw lists are stale
    DAMAGE_LEVELS = 0x02,      // one shows, hides or changes its level: the same
    DAMAGE_OVERLAPS = 0x04,    // which fields lie under other objects must be found out again
    DAMAGE_WHOLE_VIEW = 0x08,  // DamageLayer only
    DAMAGE_PAGE_TEXT = 0x10,   // of a record field: only the text that belongs to the page changed
    DAMAGE_IN_IMAGE = 0x20,    // the object moves between the image and the window
};

#pragma GCC visibility push(default)

// Each of these reaches all views that show the layer. Where an object is given,
// a null view stands for ViewOfObject.

// Where the object is now; to be called before it moves, shrinks or goes.
void InvalidateObject(OP object);
void DamageObjectIn(CDBINSTANCE* view, ViewLayer layer, Plane plane, OP object);
// The object looks different. One that shows text and hides what lies under it
// is marked and draws over itself; any other is drawn from the ground up.
void DamageObject(CDBINSTANCE* view, ViewLayer layer, Plane plane, unsigned options, OP object);
void DamageObjectRect(CDBINSTANCE* view, ViewLayer layer, Plane plane, unsigned options, OP object, const RECT* rect);
void DamageLayer(CDBINSTANCE* view, ViewLayer layer, Plane plane, unsigned options);
void DamageWholeLevel(CDBINSTANCE* view, Level level);

// One level of one view.

DAMAGE* ViewGetDamage(CDBINSTANCE* view, Level level);
void DamageAddRect(CDBINSTANCE* view, Level level, const RECT* rect);
// In an image, for an object that is marked: what lies under it isn't drawn again.
void DamageAddRectDeferred(CDBINSTANCE* view, Level level, const RECT* rect);
void DamageAddRgn(CDBINSTANCE* view, Level level, HRGN region);
// The damage becomes the one rectangle round what it was and this.
void DamageExtendBox(CDBINSTANCE* view, Level level, const RECT* rect);
// Levels 0 to 3 each become the rectangle round their damage.
void CdbUnionDamage(STATUS* status, uint16_t instance);

RECT DamageBox(CDBINSTANCE* view, Level level);
// Whether it reaches into the pending damage. Without a view: true.
bool ObjectNeedsDraw(CDBINSTANCE* view, Level level, OP object);

// Clips, while a level is drawn.

// To the pending damage, after the deferred damage within the rectangle has joined it.
void BeginLevelClip(CDBINSTANCE* view, Level level, HDC hdc, const RECT* rect);
// With the object's bounds. False when they lie off the page.
bool BeginObjectClip(CDBINSTANCE* view, Level level, HDC hdc, OP object);
// Narrows the clip to a rectangle of pixels, as far as it is damaged, until PopLevelClip.
void PushLevelClip(CDBINSTANCE* view, Level level, HDC hdc, const RECT* pixels);
void PopLevelClip(CDBINSTANCE* view, Level level, HDC hdc);
// The region lies where the page does in the device context; 0 is no clip.
void SelectLevelClip(HDC hdc, HRGN region);

#pragma GCC visibility pop

}
