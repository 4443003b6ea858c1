// What the files of the button share: which faces are alike, where the parts of a
// button lie, and its pictures.
#pragma once

#include "base/model/arguments.h"
#include "base/model/button.h"
#include "base/model/resources.h"

#include <string_view>

namespace base {

class Walk;
struct DRAWCTX;
struct DRAWPASS;

constexpr bool isRadioButton(ButtonFace face)
{
    return face == ButtonFace::RadioButton || face == ButtonFace::RadioButton3D;
}
constexpr bool hasFlatMark(ButtonFace face) { return face == ButtonFace::CheckBox || face == ButtonFace::RadioButton; }
constexpr bool hasSunkenMark(ButtonFace face)
{
    return face == ButtonFace::CheckBox3D || face == ButtonFace::RadioButton3D;
}
constexpr bool hasMark(ButtonFace face) { return hasFlatMark(face) || hasSunkenMark(face); }
// Push buttons with a bevel of two pixels.
constexpr bool hasDeepBevel(ButtonFace face)
{
    return face == ButtonFace::PushButton || face == ButtonFace::CommandButton;
}
// These paint nothing but their parts, so that what lies under them shows between.
constexpr bool hasNoGround(ButtonFace face) { return hasMark(face) || face == ButtonFace::Label; }

// The book's EffectiveControlStyle: how bevels, ticks and greyed captions are drawn.
enum class ControlLook : uint16_t { Outlined = 1, Chiselled = 2 };
ControlLook lookOf(OP control);

// The colours of controls that don't use the desktop's.
constexpr COLORREF black = 0, darkGrey = 0x808080, lightGrey = 0xC0C0C0, white = 0xFFFFFF;

constexpr uint32_t PATAND = 0x00A000C9;  // the brush darkens what is there

// Layout (buttonlayout.cpp)

// Page units; right and bottom lie outside.
struct ButtonLayout {
    RECT face, content;
    RECT caption;
    RECT picture;  // or the mark of a check box or radio button that shows none

    std::string_view text;  // what fits of the caption, with its ampersands; good until the caption changes
    int overflow = 0;       // characters that don't fit
    uint16_t font = 0;      // in the font cache
    const RESSLOT* shownPicture = nullptr;
    bool showsInvertPicture = false, stretches = false;
    ControlLook look = ControlLook::Chiselled;
};

// Empty where it is damaged.
std::string_view captionOf(OP button);
ButtonLayout layOut(OP button);
RECT inPixels(const RECT& rect);

// A caption, character by character. An ampersand marks the one behind it; two stand for one.
struct CaptionCharacter {
    std::string_view bytes;  // none: the caption has ended
    bool isMnemonic = false;
};
CaptionCharacter takeCharacter(std::string_view& caption);

// Drawing (faces.cpp, caption.cpp)

void drawButton(DRAWPASS& pass, OP button);
void drawCaption(DRAWCTX* ctx, const ButtonRecord& button, const ButtonLayout& layout);
void fillRect(DRAWCTX* ctx, const RECT& pixels, COLORREF colour);
// A frame one pixel of the screen wide. Answers what lies inside.
RECT drawEdges(DRAWCTX* ctx, const RECT& pixels, COLORREF topLeft, COLORREF bottomRight);
// The colour of what is disabled.
COLORREF greyedOn(COLORREF fill);
// A pixel of the screen, in those of the present output.
int screenPixel();

// Pictures (pictures.cpp)

// Null when the button never had one, or the block is damaged.
ButtonPictures* findPictures(OP button);
// That of its present state, else null.
const RESSLOT* findShownPicture(OP button);
void drawPicture(DRAWPASS& pass, OP button, const ButtonLayout& layout);

// The answers to the gets of a picture, and of all at once.
ARG getPicture(OP button, ButtonPictures::State state, RESREF* out);
ARG getAllPictures(OP button, ButtonPictures* out);
// Each tells whether the button looks different now.
Result<bool> setPicture(OP button, ButtonPictures::State state, int mode, const RESREF* source);
Result<bool> setStretch(OP button, bool stretches);
Result<bool> setAllPictures(OP button, const ButtonPictures& from);

// Takes what the pictures are drawn with, and gives it back.
Status lockPictures(OP button);
void unlockPictures(OP button);
void freePictures(OP button);
bool usesResource(OP button, ResourceType type, uint16_t storedId);
Status walkPictures(const Walk& walk, uint16_t block);

}
