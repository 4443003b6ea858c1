// Views: what an instance of the store needs to show a page over its background,
// or a background alone, in its client's window. Functions name a view by its
// instance; null is none.
//
// A change marks damage (damage.h); the next update repairs it (paint.h) by
// drawing the objects there (draw.h). hit.h finds the object at a point, and
// geometry.h and base/model/vertices.h know where shapes lie.
#pragma once

#include "base/display/levels.h"
#include "base/display/region.h"
#include "base/objfile/objfile.h"
#include "common/result.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace base {

struct BookEntry;
struct CDBINSTANCE;

// What must be drawn again in a level, in pixels from the page's corner.
struct DAMAGE {
    bool whole = false;     // all of the page; more damage adds nothing
    bool deferred = false;  // accumulated may reach beyond pending
    GdiRegion pending;      // is drawn from the ground up
    GdiRegion accumulated;  // pending, and where marked objects will draw over themselves
};

// The visible objects of a page and its background, sorted into levels. Views
// that show the same page share one.
struct DRAWLISTS {
    ObjFile file = 0;
    OH page = 0, background = 0;  // the same when a background is shown alone
    SIZE sizeTwips, sizePixels;
    bool stale = true;  // objects came, went or changed their order since the lists were built

    // Near offsets in the level's layer, the lowest object first.
    std::array<std::vector<uint16_t>, std::size(allLevels)> objects;
    // Also for a level whose windowed objects are all hidden.
    std::array<bool, std::size(allLevels)> present{};

    std::span<const uint16_t> of(Level level) const { return objects[size_t(level)]; }
    bool has(Level level) const { return present[size_t(level)]; }
};

enum class ImageModel : uint8_t {
    NotSetUp,
    OneImage,   // image 0 holds the background with the page over it
    TwoImages,  // and image 1 the background alone
    NoImage,    // everything is drawn straight into the window
};

// Several views may draw through the same images, one after the other.
struct LEVELIMAGES;

// How the client shows the page. StoreMessage::MappingChanged has it as its first argument.
struct ViewMapping {
    uint16_t magnification = 1;
    int32_t scrollX = 0, scrollY = 0;  // pixels before they are magnified
};

// The requests of CdbDisplayState, and the bits of the state that it answers.
enum DisplayStateBits : uint16_t {
    DISPLAY_HOTWORDS_SHOWN = 0x0002,
    DISPLAY_PAINTING_HELD = 0x0004,
    DISPLAY_AUTHOR_MODE = 0x0008,
    DISPLAY_SET_TEXT_BYTE = 0x0010,  // from the argument; nothing else changes
    DISPLAY_NO_SCROLL_BY_COPY = 0x0020,
    DISPLAY_DAMAGE_ALL = 0x0200,
    DISPLAY_FOCUS_INVISIBLE = 0x0400,  // objects that don't show may be given the focus
    DISPLAY_MODE_REFUSED = 0x0800,     // in the answer: the page did not agree to the change of mode
    DISPLAY_CLEAR = 0x1000,            // the other bits of the request; with neither they replace the state
    DISPLAY_SET = 0x2000,
    DISPLAY_GET_PALETTE = 0x4000,
    DISPLAY_GET = 0x8000,
};

struct View {
    bool hotwordsShown = false, paintingHeld = false, noScrollByCopy = false;
    bool authorMode = false, focusInvisible = false;
    uint8_t textByte = 0;  // the character at which decimal tabs align

    std::shared_ptr<DRAWLISTS> lists;  // null while nothing is shown
    std::shared_ptr<LEVELIMAGES> images;
    DAMAGE evenDamage, oddDamage;   // of the levels that are drawn into the window
    DAMAGE* paperDamage = nullptr;  // stands for that of all levels while the view is printed
    bool refreshAll = false;        // the next paint request names the whole page
    bool waitsForWindow = false;    // the user has ended a pass: it is painted again when its window asks
    RECT unpainted;                 // pixels that were filled with grey for lack of memory

    bool hasLevels() const { return lists != nullptr; }
    bool backgroundOnly() const { return lists && lists->page == lists->background; }
};

// What ViewSetupLevels answers.
enum class ViewSetup : uint8_t { SameSize, NewSize };

// What LayerNotifyObjects tells.
enum class LayerNotice : uint16_t { AuthorMode = 1, HotwordsShown = 2, LayoutStale = 5 };

using DrawListVisitor = void (*)(OP object, void* data);

#pragma GCC visibility push(default)

// Gives an instance its view, with images of its own or those of another.
void createView(CDBINSTANCE& instance, CDBINSTANCE* shareImagesWith, uint8_t model);
void destroyView(CDBINSTANCE& instance);
// The model that was asked for.
uint8_t requestedImageModel(const CDBINSTANCE& instance);
// When the last instance has gone. Harmless the second time.
void ReleaseDisplayObjects();

// The view shows this page from now on, or the background alone when both handles
// are the same. The layers that it showed must still be loaded. A failure leaves
// it as it was. NewSize asks for ViewInvalidateAll, SameSize for ViewRefresh.
Result<ViewSetup> ViewSetupLevels(CDBINSTANCE* view, ObjFile file, OH page, OH background);
void ViewReleaseLevels(CDBINSTANCE* view);
// Paints the page that has been turned to.
Result<void> ViewRefresh(CDBINSTANCE* view);
// Draws everything again and tells the client the page's size and that the view changed.
Result<void> ViewInvalidateAll(CDBINSTANCE* view);
// After a change of size: of one background, or with 0 of the book.
Result<void> RefreshViewsOfBook(ObjFile file, OH background, int widthTwips, int heightTwips);

// Before objects move within a segment.
void ViewsInvalidateLists();
// Objects of the page or background came, went or changed their order.
void ViewsMarkListsStale(ObjFile file, OH layer);
// A page or background is deleted: its handle may soon be another's.
void ViewsForgetObject(ObjFile file, OH layer);
// Does nothing unless they are stale.
Result<void> ViewBuildDrawLists(CDBINSTANCE* view);
// Every object that is not a group, hidden ones too, from the topmost down.
Result<void> ViewEnumDrawList(CDBINSTANCE* view, DrawListVisitor visit, void* data);
void LayerNotifyObjects(CDBINSTANCE* view, OP layer, LayerNotice notice);
// All texts of a book that are loaded get new lines. Null: those of all books.
void textsOfViewsChanged(const BookEntry* book);
// After a font has come to the machine or gone: all texts are measured anew, too.
void fontsOfViewsChanged();

// The first view that shows the layer in which a record lies, as page or background.
CDBINSTANCE* ViewOfObject(OP object);
CDBINSTANCE* ViewFindByLayerRef(ObjFile file, OP layer);
ViewLayer ViewDefaultLayer(const CDBINSTANCE* view);
ViewLayer ObjectLayerIndex(OP object);
Plane ObjectOnUpperLevel(OP object);

// As the instance's client has it now.
ViewMapping mappingOf(uint16_t instance);

// Answers the state after the request, or the palette of the layers on show.
uint32_t CdbDisplayState(STATUS* status, uint16_t instance, uint16_t request, uint32_t argument);

#pragma GCC visibility pop

}
