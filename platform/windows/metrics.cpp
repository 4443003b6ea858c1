// Sizes and colours that never change: they enter stored layout and pictures.

#include "platform/inner/look.h"

namespace platform {
namespace {

struct Metric {
    int index, value;
};

constexpr Metric metrics[] = {
    // clang-format off
    {SM_CXVSCROLL, 17},  {SM_CYHSCROLL, 17},  {SM_CYCAPTION, 19},     {SM_CXBORDER, 1},       {SM_CYBORDER, 1},
    {SM_CXDLGFRAME, 3},  {SM_CYDLGFRAME, 3},  {SM_CYVTHUMB, 17},      {SM_CXHTHUMB, 17},      {SM_CXICON, 32},
    {SM_CYICON, 32},     {SM_CXCURSOR, 32},   {SM_CYCURSOR, 32},      {SM_CYMENU, 19},        {SM_MOUSEPRESENT, 1},
    {SM_CYVSCROLL, 17},  {SM_CXHSCROLL, 17},  {SM_CXMIN, 112},        {SM_CYMIN, 27},         {SM_CXSIZE, 18},
    {SM_CYSIZE, 18},     {SM_CXFRAME, 4},     {SM_CYFRAME, 4},        {SM_CXMINTRACK, 112},   {SM_CYMINTRACK, 27},
    {SM_CXDOUBLECLK, 4}, {SM_CYDOUBLECLK, 4}, {SM_CXICONSPACING, 75}, {SM_CYICONSPACING, 75}, {SM_CMOUSEBUTTONS, 3},
    {SM_CXEDGE, 2},      {SM_CYEDGE, 2},      {SM_CXSMICON, 16},      {SM_CYSMICON, 16},      {SM_CYSMCAPTION, 16},
    {SM_CXDRAG, 4},      {SM_CYDRAG, 4},
    // clang-format on
};

constexpr COLORREF face = RGB(0xF0, 0xF0, 0xF0), shadow = RGB(0xA0, 0xA0, 0xA0), white = RGB(255, 255, 255), black = 0;
constexpr COLORREF highlight = RGB(0x2F, 0x6F, 0xBD);

constexpr COLORREF colours[] = {
    face,                   // scroll bar
    RGB(0x3A, 0x6E, 0xA5),  // desktop
    highlight,              // active caption
    shadow,                 // inactive caption
    face,                   // menu
    white,                  // window
    black,                  // its frame
    black,                  // text of menus
    black,                  // text of windows
    white,                  // text of captions
    face,                   // active border
    face,                   // inactive border
    shadow,                 // workspace
    highlight,              // selection
    white,                  // its text
    face,                   // buttons
    shadow,                 // their shadow
    RGB(0x6D, 0x6D, 0x6D),  // grey text
    black,                  // text of buttons
    face,                   // text of inactive captions
    white,                  // edges: highlight
    RGB(0x69, 0x69, 0x69),  // dark shadow
    RGB(0xE3, 0xE3, 0xE3),  // light
    black,                  // text of tips
    RGB(0xFF, 0xFF, 0xE1),  // tips
};
static_assert(std::size(colours) == COLOR_INFOBK + 1);

}

int GetSystemMetrics(int index)
{
    for (const Metric& m : metrics)
        if (m.index == index)
            return m.value;
    const RECT work = workArea();
    const SIZE screen = screenSize();
    switch (index) {
    case SM_CXSCREEN:
        return screen.cx;
    case SM_CYSCREEN:
        return screen.cy;
    case SM_CXFULLSCREEN:
        return work.right - work.left;
    case SM_CYFULLSCREEN:
        return work.bottom - work.top - 19;
    case SM_CXMAXTRACK:
        return desktopSize().cx + 12;
    case SM_CYMAXTRACK:  // in full screen the caption isn't seen
        return desktopSize().cy + 12 + GetSystemMetrics(SM_CYCAPTION);
    case SM_CXMAXIMIZED:
        return work.right - work.left + 8;
    case SM_CYMAXIMIZED:
        return work.bottom - work.top + 8;
    }
    return 0;
}

COLORREF GetSysColor(int index)
{
    if (index < 0 || size_t(index) >= std::size(colours))
        return 0;
    return desktopColour(index).value_or(colours[index]);
}

// A system colour + 1 is a brush wherever one is taken.
HBRUSH GetSysColorBrush(int index) { return index >= 0 && size_t(index) < std::size(colours) ? HBRUSH(index + 1) : 0; }

}
