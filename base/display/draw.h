// Drawing objects: the draw context that remembers what is selected into a device
// context, the pass that an object is handed with StoreMessage::Draw, and what
// several classes draw alike. Pens and patterns: pens.h.
#pragma once

#include "base/display/levels.h"
#include "common/result.h"
#include "common/types.h"
#include "platform/draw.h"

#include <memory>

namespace base {

struct CDBINSTANCE;
struct LineEnd;

// Whoever changes these in the device context itself puts them back. It starts as
// a new device context does.
struct DRAWCTX {
    HDC hdc = 0;
    HBRUSH brush = 0;
    HPEN pen = 0;
    HFONT font = 0;
    int rop2 = R2_COPYPEN, bkMode = OPAQUE;
    COLORREF bkColor = 0xFFFFFF, textColor = 0;

    // What it has taken since the last push, and gives back at the next pop.
    uint16_t lockedPattern = 0, lockedPen = 0;
    HBRUSH ownBrush = 0;
    HPEN ownPen = 0;

    DRAWCTX* saved = nullptr;  // as it was before the last push
    int saveLevel = 0;
};

// How much of a record field a pass draws. Its frame belongs to the background,
// its text to the page.
enum class DrawMode : uint16_t {
    Everything = 1,
    PageText,     // only the classes whose look depends on the page
    WithoutText,  // everything but the texts of those
};

struct DRAWPASS {
    CDBINSTANCE* view = nullptr;  // null: into a bitmap or onto paper, whatever the damage
    DRAWCTX* ctx = nullptr;
    Level level{};   // whose damage is repaired
    Level column{};  // whose objects are drawn
    DrawMode mode = DrawMode::Everything;
    // The object's last picture is still there, so that it may draw only what has changed.
    bool groundKept = false;
};

#pragma GCC visibility push(default)

// With a memory device context of its own; null without memory.
DRAWCTX* NewDrawCtx();
DRAWCTX* NewDrawCtxWithoutDC();
// Deletes the device context too. Whatever was pushed has been popped.
void FreeDrawCtx(DRAWCTX* ctx);
// Answers the context itself, or null when its state can't be saved.
DRAWCTX* PushDrawCtx(DRAWCTX* ctx);
void PopDrawCtx(DRAWCTX* ctx);

// These borrow; a printer gets copies.
void DrawCtxSelectBrush(DRAWCTX* ctx, HBRUSH brush);
void DrawCtxSelectPen(DRAWCTX* ctx, HPEN pen);
void DrawCtxSelectFont(DRAWCTX* ctx, HFONT font);
// False leaves the context as it was.
bool DrawCtxSetPattern(DRAWCTX* ctx, int pattern, COLORREF foreground, COLORREF background);
bool DrawCtxSetPen(DRAWCTX* ctx, int style, COLORREF colour);
bool DrawCtxSetOwnPen(DRAWCTX* ctx, int style, int widthPixels, COLORREF colour);
void DrawCtxSetROP2(DRAWCTX* ctx, int rop);
void DrawCtxSetBkMode(DRAWCTX* ctx, int mode);
void DrawCtxSetBkColor(DRAWCTX* ctx, COLORREF colour);
void DrawCtxSetTextColor(DRAWCTX* ctx, COLORREF colour);

// Selects the object's pen, brush and colours and sends it StoreMessage::Draw, if the pass has a use for it.
void GraphicDraw(DRAWPASS* pass, OP object, ARG argument);

// A rectangle of pixels in the pen and brush, with a shadow inside its right and
// lower sides. Answers the part that is not shadow.
enum class Shadow { Black, SystemColour };
RECT DrawFrameRect(DRAWCTX* ctx, const RECT& rect, Shadow shadow);
// At the tip of a line that comes from the other point; both in page units.
void DrawLineEnd(DRAWPASS* pass, OP object, LineEnd end, POINT from, POINT tip);
// Fills a region of pixels with a background's pattern and backdrop.
Result<void> DrawLayerBackdrop(CDBINSTANCE* view, OP background, HRGN region, HDC hdc);

#pragma GCC visibility pop

struct DrawCtxDeleter {
    void operator()(DRAWCTX* ctx) const { FreeDrawCtx(ctx); }
};
using OwnedDrawCtx = std::unique_ptr<DRAWCTX, DrawCtxDeleter>;

// Puts a draw context back as it is now. False: it could not be saved; draw nothing.
class PushedDrawCtx {
public:
    explicit PushedDrawCtx(DRAWCTX* ctx) : ctx_(PushDrawCtx(ctx)) {}
    ~PushedDrawCtx()
    {
        if (ctx_)
            PopDrawCtx(ctx_);
    }
    PushedDrawCtx(const PushedDrawCtx&) = delete;
    PushedDrawCtx& operator=(const PushedDrawCtx&) = delete;

    explicit operator bool() const { return ctx_ != nullptr; }

private:
    DRAWCTX* ctx_;
};

}
