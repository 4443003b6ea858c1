// Where the caption and the picture or mark of a button lie, and how much of the
// caption there is room for. Drawing, the focus rectangle and textOverflow all go by this.

#include "base/text/inner/button.h"

#include "base/display/fontcache.h"
#include "base/display/geometry.h"
#include "base/model/classes.h"
#include "base/model/fonts.h"
#include "base/model/loaded.h"
#include "pcode/property.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/units.h"

namespace base {
namespace {

// Used as a divisor, not as a length: the content of a rounded face lies in by a sixth of its
// shorter side.
constexpr int roundingPixels = 6;
constexpr int widestShadowPixels = 4;
// Both margins of a label together. drawCaption centres the letters in the widened box, which
// leaves four pixels on either side.
constexpr int labelMarginsPixels = 8;
constexpr int standardMarkTwips = 195;  // 13 pixels, for the sizes of type that dialogs have
// Two thirds of this, 160, stand in for the ascent when there is no font to ask.
constexpr int lineWithoutFontTwips = 240;

// How caption and picture stand together.
struct Arrangement {
    bool sideBySide, captionFirst;
};

// The four named sides settle it by themselves. With any other position the face decides: those
// without a ground go side by side, the rest one above the other, and only a label puts its
// caption first.
Arrangement arrangementOf(ButtonFace face, CaptionPosition position)
{
    switch (position) {
    case CaptionPosition::Top:
        return {false, true};
    case CaptionPosition::Bottom:
        return {false, false};
    case CaptionPosition::Left:
        return {true, true};
    case CaptionPosition::Right:
        return {true, false};
    default:
        return {hasNoGround(face), face == ButtonFace::Label};
    }
}

SIZE sizeOf(const RECT& rect) { return {rect.right - rect.left, rect.bottom - rect.top}; }

// Answers the part of the face that caption and picture share, in page units. The insets have to
// agree with what faces.cpp paints, or the caption would run over frame, bevel or shadow.
RECT contentOf(const ButtonRecord& button, const RECT& face, ControlLook look)
{
    const SIZE pixel = pixelInPageUnits();
    RECT content = face;
    if (button.face() == ButtonFace::Rounded) {
        const int margin = std::min(sizeOf(face).cx, sizeOf(face).cy) / roundingPixels;
        InflateRect(&content, -margin, -margin);
        return content;
    }

    InflateRect(&content, -pixel.cx, -pixel.cy);
    if (button.face() == ButtonFace::Shadowed) {
        // A small button gives up a quarter at most. At 15 units to the pixel, a content 200 wide
        // loses 50 to the shadow, while one 400 wide loses the full 60.
        content.right -= std::min(sizeOf(content).cx / 4, widestShadowPixels * pixel.cx);
        content.bottom -= std::min(sizeOf(content).cy / 4, widestShadowPixels * pixel.cy);
    } else if (hasDeepBevel(button.face()) && button.pressed && look == ControlLook::Outlined) {
        // With the pixel already taken off, this leaves 4 at the left and top and 1 at the right
        // and bottom, against 3 all round when not pressed. Being centred, the caption so moves
        // down and right by itself.
        content.left += 3 * pixel.cx;
        content.top += 3 * pixel.cy;
    } else if (hasDeepBevel(button.face())) {
        InflateRect(&content, -2 * pixel.cx, -2 * pixel.cy);
    }
    return content;
}

// In page units: the system gives cursor and icon sizes in pixels, which need converting, while a
// slot's own size is used as it is, read as unsigned.
SIZE pictureSize(const RESSLOT& slot)
{
    const SIZE pixel = pixelInPageUnits();
    switch (slot.type) {
    case ResourceType::Cursor:
        return {GetSystemMetrics(SM_CXCURSOR) * pixel.cx, GetSystemMetrics(SM_CYCURSOR) * pixel.cy};
    case ResourceType::Icon:
        return {GetSystemMetrics(SM_CXICON) * pixel.cx, GetSystemMetrics(SM_CYICON) * pixel.cy};
    default:
        return {uint16_t(slot.width), uint16_t(slot.height)};
    }
}

SIZE markSize(ButtonFace face, const FONTENTRY* font)
{
    if (!hasMark(face))
        return {};
    const int ascent = font ? font->ascent : lineWithoutFontTwips * 2 / 3;
    // Adding 10 rounds to the nearest point: an ascent of 190 gives 200 * 72 / 1440 = 10, so a
    // sunken mark gets the standard size. Ascents from 150 to 209 come out as 8 to 10; outside
    // them the mark is as large as the ascent.
    const int points = (ascent + 10) * 72 / 1440;
    const int side = hasSunkenMark(face) && points >= 8 && points <= 10 ? standardMarkTwips : ascent;
    return {side, side};
}

int gapPixels(ButtonFace face) { return hasSunkenMark(face) ? 6 : hasNoGround(face) ? 4 : 2; }

// Takes as much of the caption as fits into the length, and answers the size of that.
SIZE fitCaption(ButtonLayout& layout, const ButtonRecord& button, std::string_view caption, const FONTENTRY& font,
                int room)
{
    const int lineHeight = font.ascent + font.descent;
    const int margins = button.face() == ButtonFace::Label ? labelMarginsPixels * pixelInPageUnits().cx : 0;
    int length = button.verticalText ? 0 : margins;
    std::string_view rest = caption;
    for (CaptionCharacter next; !(next = takeCharacter(rest)).bytes.empty();) {
        // Downwards, a single byte counts for half a line and a double-byte character for a whole
        // one. That is an estimate; drawDownwards measures the letters again.
        const int advance = button.verticalText ? lineHeight * int(next.bytes.size()) / 2
                                                : FontEntryGetCharWidth(&font, next.bytes.data(), WidthSet::Screen);
        // Once one character is left out, so are all after it, even narrower ones, so that the
        // text stays an unbroken beginning of the caption.
        if (layout.overflow > 0 || length + advance > room) {
            ++layout.overflow;
            continue;
        }
        length += advance;
        // Cut from the caption itself, so the ampersands stay in for lettersOf to find. If "&Open"
        // has room for two letters, the text is "&Op" and the overflow 2.
        layout.text = caption.substr(0, caption.size() - rest.size());
    }
    // Without this a label with no letters would still claim its margins.
    if (layout.text.empty())
        return {};
    return button.verticalText ? SIZE{lineHeight, length} : SIZE{length, lineHeight};
}

// A size larger than the outer rectangle sticks out equally on both sides: 300 in 200 starts 50
// before it.
RECT centredIn(const RECT& outer, SIZE size)
{
    const POINT corner{outer.left + (sizeOf(outer).cx - size.cx) / 2, outer.top + (sizeOf(outer).cy - size.cy) / 2};
    return {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
}

// Both are centred in the content when this is called, and stay so across the way they are lined up.
// A mark keeps to its side of the content, a label's caption to its; all others keep to the middle.
void lineUp(ButtonLayout& layout, ButtonFace face, Arrangement how, int gap)
{
    // Pointers to members let the same steps work from left to right and from top to bottom.
    const auto low = how.sideBySide ? &RECT::left : &RECT::top, high = how.sideBySide ? &RECT::right : &RECT::bottom;
    const auto length = [&](const RECT& rect) { return rect.*high - rect.*low; };
    const auto moveTo = [&](RECT& rect, int place) {
        // The far edge goes first, because length still needs the old near edge.
        rect.*high = place + length(rect);
        rect.*low = place;
    };
    RECT& first = how.captionFirst ? layout.caption : layout.picture;
    RECT& second = how.captionFirst ? layout.picture : layout.caption;

    // Negative when the two don't fit; they then stick out of the content.
    const int spare = length(layout.content) - length(first) - gap - length(second);
    const bool keepsToStart = how.captionFirst == (face == ButtonFace::Label);
    // Take a content of 1000, a caption of 400, a gap of 90 and a mark of 195: 315 are spare. With
    // the caption first, the caption of a check box starts at 315 and its mark ends at the far
    // edge.
    moveTo(first, layout.content.*low + (!hasNoGround(face) ? spare / 2 : keepsToStart ? 0 : spare));
    moveTo(second, first.*high + gap);
}

}

// Without a book, or if it can't tell its style, the button is drawn chiselled.
ControlLook lookOf(OP control)
{
    const OP book = BookRecordOfFile(fileOfRecord(control));
    const Result<ARG> look = book ? getProperty(book, Property::EffectiveControlStyle) : Status::WrongState;
    return look ? ControlLook(*look) : ControlLook::Chiselled;
}

// A caption that can't be read counts as an empty one, so callers needn't handle a failure.
std::string_view captionOf(OP button)
{
    const Result<std::string_view> caption = storedText(ObjNearToOP(button, buttonOf(button).caption));
    return caption ? *caption : "";
}

ButtonLayout layOut(OP object)
{
    const ButtonRecord& button = buttonOf(object);
    const ButtonFace face = button.face();
    const SIZE pixel = pixelInPageUnits();

    ButtonLayout layout;
    layout.look = lookOf(object);
    layout.face = widened(button.bounds);
    layout.face.right += pixel.cx;
    layout.face.bottom += pixel.cy;
    layout.content = contentOf(button, layout.face, layout.look);
    layout.font = BookFontGetHandle(button.font);
    layout.shownPicture = findShownPicture(object);
    if (layout.shownPicture) {
        const ButtonPictures& pictures = *findPictures(object);
        // Compares addresses, not contents: what counts is which slot was chosen. drawPressedMarks
        // then leaves out its own inversion on a face without a frame.
        layout.showsInvertPicture = layout.shownPicture == &pictures.slots[ButtonPictures::Invert];
        layout.stretches = pictures.stretches;
    }

    const FONTENTRY* const font = GetFontEntry(layout.font);
    // The same rectangle serves for picture or mark; a shown picture takes the place of the mark.
    SIZE picture = layout.shownPicture ? pictureSize(*layout.shownPicture) : markSize(face, font);
    // Relies on the order of the enumeration: positions from Center on are not lined up beside the
    // picture.
    const bool overlaid = button.captionPosition() >= CaptionPosition::Center;
    const Arrangement how = arrangementOf(face, button.captionPosition());
    int gap = picture == SIZE{} ? 0 : gapPixels(face) * (how.sideBySide ? pixel.cx : pixel.cy);

    // The picture takes room from the caption only where it stands in line with its letters.
    SIZE room = sizeOf(layout.content), caption;
    if (font && button.captionPosition() != CaptionPosition::Hidden) {
        const auto along = button.verticalText ? &SIZE::cy : &SIZE::cx;
        // Letters across compete with a picture beside them, letters downwards with one above or
        // below.
        const bool inLine = !overlaid && how.sideBySide != button.verticalText;
        caption =
            fitCaption(layout, button, captionOf(object), *font, room.*along - (inLine ? picture.*along + gap : 0));
    }
    // fitCaption may have found no room at all, and a gap would then push the picture off its
    // place.
    if (layout.text.empty())
        gap = 0;

    // Comes after the caption, which was fitted against the picture's natural size. Here the
    // picture can only shrink, and each way by itself: with 900 by 500 left, one of 2000 by 300
    // becomes 900 by 300.
    if (layout.stretches && !hasNoGround(face) && layout.shownPicture->type == ResourceType::Bitmap) {
        const auto along = how.sideBySide ? &SIZE::cx : &SIZE::cy;
        room.*along -= overlaid ? 0 : caption.*along + gap;
        picture = {std::min(picture.cx, std::max(room.cx, 0)), std::min(picture.cy, std::max(room.cy, 0))};
    }

    // Centring comes before lineUp, which moves both along one axis only. Overlaid ones stay as
    // they are here.
    layout.caption = centredIn(layout.content, caption);
    layout.picture = centredIn(layout.content, picture);
    if (!overlaid)
        lineUp(layout, face, how, gap);
    // The outlined look has its shift from contentOf already; doing it here too would move the
    // parts twice.
    if (hasDeepBevel(face) && button.pressed && layout.look == ControlLook::Chiselled)
        for (RECT* const part : {&layout.caption, &layout.picture})
            OffsetRect(part, pixel.cx, pixel.cy);
    return layout;
}

// By corner and size, so that a square stays one wherever its corner is rounded to.
RECT inPixels(const RECT& rect)
{
    const POINT corner = pageToClientPoint({rect.left, rect.top});
    return {corner.x, corner.y, corner.x + FmPXTtoCXT(sizeOf(rect).cx), corner.y + FmPYTtoCYT(sizeOf(rect).cy)};
}

// Takes one character off the front, and an ampersand before it. "&Open" gives a mnemonic O, "&&"
// a plain ampersand. Empty bytes mean the end, also after a single ampersand at the end, so loops
// must test the bytes and not the mnemonic flag.
CaptionCharacter takeCharacter(std::string_view& caption)
{
    const bool marked = caption.starts_with('&');
    caption.remove_prefix(marked);
    // A lead byte with nothing after it is taken as a single byte, so the view never reaches past
    // the caption.
    const std::string_view bytes = caption.substr(0, caption.size() > 1 && IsDBCSLeadByte(caption[0]) ? 2 : 1);
    caption.remove_prefix(bytes.size());
    return {bytes, marked && bytes != "&"};
}

}
