// Text output and its measures.

#include "platform/inner/font.h"

#include "platform/endrequest.h"
#include "platform/inner/draw.h"
#include "platform/inner/filenames.h"
#include "platform/inner/look.h"
#include "platform/text.h"
#include "platform/worklimit.h"

#include <QGlyphRun>
#include <QPainter>

#include <cmath>
#include <cstring>

namespace platform {
namespace {

// Distances from one character to the next, in pixels.
std::vector<int> advancesOf(const Context& context, const Typeface& face, std::string_view text)
{
    std::vector<int> result(text.size());
    const int extra = context.deviceWidth(context.extra);
    // The whole extra width is turned into pixels once and then shared out, so rounding can't add
    // up over the blanks.
    const int all = context.deviceWidth(context.blankExtra);
    int blank = 0;
    for (size_t i = 0; i < text.size(); i++) {
        result[i] = face.widths[uint8_t(text[i])] + extra;
        // The count starts anew with each call. With blanks at 0 this is never true, which also
        // keeps the division below from dividing by 0. For 10 pixels on 4 blanks, the first two
        // get 3 and the others 2.
        if (text[i] == ' ' && blank < context.blanks) {
            // What doesn't divide goes to the first ones.
            result[i] += all / context.blanks + (blank < all % context.blanks ? 1 : 0);
            blank++;
        }
    }
    return result;
}

int sum(const std::vector<int>& advances)
{
    int width = 0;
    for (const int a : advances)
        width += a;
    return width;
}

int logicalWidth(const Context& c, int pixels)
{
    // toLogical() takes the viewport origin off and adds the window origin, so both are undone
    // here and only the scale remains. The result is negative where the axis runs backwards;
    // callers that need a size take its absolute value.
    return c.mapping.toLogical({pixels + c.mapping.viewportOrigin.x, 0}).x - c.mapping.windowOrigin.x;
}
int logicalHeight(const Context& c, int pixels)
{
    return c.mapping.toLogical({0, pixels + c.mapping.viewportOrigin.y}).y - c.mapping.windowOrigin.y;
}

// Who closes meanwhile sees the rest no more.
bool isLeft(LateWorkLimit& limit) { return limit.isOver() && IsBreakAsked(); }

// Where the characters begin. A sheet shows small letters finer than its pixels: there those of a word stand by their own
// widths, between its rounded ends.
std::vector<double> placesOf(const Typeface& face, std::string_view text, const std::vector<int>& advances, bool isFine)
{
    constexpr double mostRounded = 0.25;
    std::vector<double> places;
    int at = 0;
    for (const int advance : advances)
        places.push_back(std::exchange(at, at + advance));
    // One entry more than there are characters: the last is the end of the text, which
    // paintGlyphs() uses as its width.
    places.push_back(at);
    // Goes word by word; blanks keep their rounded places, and so do the first letter of a word
    // and the place behind its last.
    for (size_t from = 0, end; isFine && from < text.size(); from = end + 1) {
        end = std::min(text.find(' ', from), text.size());
        double own = 0;
        for (size_t i = from; i < end; i++)
            own += face.design.widths[uint8_t(text[i])];
        // Pixels for each design unit, as the rounded steps have it. Between two adjacent blanks
        // the word is empty: the stretch is 0 and the check below passes over it.
        const double stretch = (places[end] - places[from]) / std::max(own, 1.0);
        // The quotient is 1 where the steps are the font's own. If a word would take 20 pixels by
        // itself, one of 22 is adjusted, while one of 26 is off by 0.3 and keeps the places it was
        // given.
        if (std::abs(stretch * designSize / face.size - 1) > mostRounded)
            continue;  // a picture has spaced them
        for (size_t i = from + 1; i < end; i++)
            places[i] = places[i - 1] + face.design.widths[uint8_t(text[i - 1])] * stretch;
    }
    return places;
}

// Called by drawRun() within paint(), so it may run several times for one text: for the surface,
// for the finer picture and for a sheet. It must therefore leave the context as it is and take its
// scale from the painter.
void paintGlyphs(Context& context, QPainter& painter, const Typeface& face, int x, int baseline, std::string_view text,
                 const std::vector<int>& advances, Look look)
{
    const LOGFONT& font = context.font.object->description;
    std::vector<quint32> glyphs, plainGlyphs;
    std::vector<QPointF> places, plainPlaces;
    glyphs.reserve(text.size());
    places.reserve(text.size());
    const std::vector<double> begins = placesOf(face, text, advances, context.surface->page);
    // Lifted characters need another font, and a glyph run has only one. Each list of glyphs keeps
    // its own list of places, index by index.
    for (size_t i = 0; i < text.size(); i++) {
        const uint8_t c = uint8_t(text[i]);
        const bool plain = face.isLifted(c);
        (plain ? plainGlyphs : glyphs).push_back(face.design.glyphs[c]);
        (plain ? plainPlaces : places).emplace_back(begins[i], 0);
    }
    const QColor colour = QColor::fromRgb(context.pixel(context.text));
    painter.setPen(colour);
    // The letters are moved up only where the painter enlarges; at scale 1 they stand on the given
    // row.
    const double scale = painter.transform().m22(), feet = baseline - (scale > 1 ? face.rise(scale) : 0);
    // The root of the determinant gives the enlargement whatever the turn: at 90 degrees m22 is 0,
    // yet this still gives 2 for a doubled picture.
    const double enlarged = std::sqrt(std::abs(painter.transform().determinant()));
    // Letters 20 high on a doubled picture count as 40 and go 256 at a time; those 40 high count
    // as 80 and go singly, with a look at the limit between them.
    const size_t atOnce = face.height() * enlarged < 64 ? 256 : 1;  // Qt fills large ones as a single shape
    // Shared by both runs below, so the second doesn't get a new second of its own.
    LateWorkLimit limit(std::chrono::seconds(1));
    const auto draw = [&](const QRawFont& raw, const std::vector<quint32>& which, const std::vector<QPointF>& where) {
        QGlyphRun run;
        run.setRawFont(raw);
        // The first portion of each run is drawn even when time is up.
        for (size_t i = 0; i < which.size() && !(i > 0 && isLeft(limit)); i += atOnce) {
            // The run only points into the vectors, so they must stay unchanged until it is drawn.
            run.setRawData(&which[i], &where[i], int(std::min(atOnce, which.size() - i)));
            painter.drawGlyphRun(QPointF(x, feet), run);
            // Bold is made by drawing again a little to the right: one pixel up to size 47, two
            // from 48 on.
            if (face.design.isThickened)
                painter.drawGlyphRun(QPointF(x + std::max(1, face.size / 24), feet), run);
        }
    };
    draw(face.font(look), glyphs, places);
    if (!plainGlyphs.empty())
        draw(face.plainFont(look), plainGlyphs, plainPlaces);
    // With height 32 and descent 6 the line is 2 thick and starts 2 below the baseline. With
    // descent 2 it starts right at the baseline, so that it still ends inside the cell.
    const int width = int(begins.back()), thickness = std::max(1, face.height() / 16);
    // Small letters have no room for a gap above it.
    if (font.lfUnderline)
        painter.fillRect(x, baseline + std::min(std::max(1, face.descent / 3), face.descent - thickness), width,
                         thickness, colour);
    if (font.lfStrikeOut)
        painter.fillRect(x, baseline - face.ascent / 3, width, thickness, colour);
}

// Draws a run whose cell begins at a place on the surface. Text is never combined
// with what lies below, but only plain copying smooths it.
void drawRun(Context& context, const Typeface& face, POINT at, std::string_view text, const std::vector<int>& advances,
             bool ground)
{
    const int width = sum(advances);
    const LOGFONT& font = context.font.object->description;
    // The mode is put aside so that paint() copies plainly, and set back at the end. The look
    // still goes by the old mode.
    const int mode = std::exchange(context.rop2, R2_COPYPEN);
    static const bool wanted = smoothsText();
    // Smooth edges need shades between two colours, which a mono surface doesn't have.
    const Look look = wanted && mode == R2_COPYPEN && !context.surface->mono ? Look::Smooth : Look::Sharp;
    // Escapement counts tenths of a degree, so full turns are upright too.
    if (font.lfEscapement % 3600 == 0) {
        // A separate fill, because the ground is exactly the cell, while the letters may reach
        // beyond it.
        if (ground)
            context.fill(QRect(at.x, at.y, width, face.height()), context.back);
        // Slanted letters lean out of their cells sideways. Up and down nothing may, or
        // it would stay when the line is painted again.
        const int beyond = face.height() / 2;
        context.paint({at.x - beyond, at.y, at.x + width + beyond, at.y + face.height()}, [&](QPainter& painter) {
            paintGlyphs(context, painter, face, at.x, at.y + face.ascent, text, advances, look);
        });
    } else {
        // The cell turns about its corner, and its farthest point is the diagonal away, which is
        // never more than width plus height: 102 against 120 for a cell of 100 by 20. So this
        // square holds it at any angle.
        const int reach = width + face.height();
        context.paint({at.x - reach, at.y - reach, at.x + reach, at.y + reach}, [&](QPainter& painter) {
            // Moved first, then turned, so that the corner of the cell stays in place.
            painter.translate(at.x, at.y);
            // Escapement runs against the clock and Qt's angle with it, hence the sign: 900
            // becomes -90 degrees.
            painter.rotate(-font.lfEscapement / 10.0);
            // Painted with the turned painter, as fill() knows only upright pixels.
            if (ground)
                painter.fillRect(0, 0, width, face.height(), QColor::fromRgb(context.pixel(context.back)));
            paintGlyphs(context, painter, face, 0, face.ascent, text, advances, look);
        });
    }
    context.rop2 = mode;
}

// One line of DrawText: the characters to draw and those with a line below.
struct Line {
    std::string text;
    // Indexes into text, from which the marking '&' has already been taken out.
    std::vector<size_t> underlined;
};

constexpr int tabCharacters = 8;

int tabWidth(const Typeface& face) { return face.average * tabCharacters; }

// Each character's width; a tab reaches to the next stop.
std::vector<int> lineAdvances(const Context& context, const Typeface& face, std::string_view text, bool tabs)
{
    std::vector<int> advances = advancesOf(context, face, text);
    int at = 0;
    for (size_t i = 0; i < text.size(); i++) {
        // The tab's own width is replaced. With stops every 56 pixels, a tab at 60 gets 52 and
        // ends at 112; one right at a stop goes on to the next, so it is never without width.
        if (tabs && text[i] == '\t')
            advances[i] = tabWidth(face) - at % tabWidth(face);
        at += advances[i];
    }
    return advances;
}

std::vector<Line> linesOf(const Context& context, const Typeface& face, std::string_view text, uint32_t format,
                          int width)
{
    // Begins with one line, so that empty text still has the height of a line.
    std::vector<Line> lines(1);
    for (size_t i = 0; i < text.size(); i++) {
        const char c = text[i];
        // CR, LF and both together each end one line. For a single line they stay in the text as
        // characters.
        if (!(format & DT_SINGLELINE) && (c == '\r' || c == '\n')) {
            if (c == '\r' && i + 1 < text.size() && text[i + 1] == '\n')
                i++;
            lines.emplace_back();
            continue;
        }
        // The character after '&' is taken as it is and, unless it is another '&', noted for a
        // line below. "A&&B &Cut" becomes "A&B Cut" with index 4 noted. A '&' at the very end
        // stays.
        if (c == '&' && !(format & DT_NOPREFIX) && i + 1 < text.size()) {
            if (text[i + 1] != '&')
                lines.back().underlined.push_back(lines.back().text.size());
            i++;
        }
        lines.back().text += text[i];
    }
    if (!(format & DT_WORDBREAK) || (format & DT_SINGLELINE))
        return lines;
    // A line ends at the last blank that fits; one without blanks is not broken.
    std::vector<Line> broken;
    for (Line& line : lines) {
        for (;;) {
            // Measured again for each rest, since tab stops and justified blanks count from where
            // its line begins.
            const std::vector<int> advances = lineAdvances(context, face, line.text, format & DT_EXPANDTABS);
            size_t fits = 0;
            int used = 0;
            // Blanks may hang over the edge, so the loop stops only at the end or at another
            // character.
            while (fits < line.text.size() && (used + advances[fits] <= width || line.text[fits] == ' '))
                used += advances[fits++];
            if (fits == line.text.size())
                break;
            size_t cut = line.text.rfind(' ', fits);
            // Only leading blanks come before the word that is too long. Cutting there would give
            // a line without a word, so the word stays whole and the cut moves to the blank behind
            // it.
            if (cut == std::string::npos || line.text.find_first_not_of(' ') > cut)
                cut = line.text.find(' ', fits);
            if (cut == std::string::npos)
                break;
            // The blanks at the cut belong to neither line. If nothing follows them, the rest is
            // empty.
            const size_t next = std::min(line.text.find_first_not_of(' ', cut), line.text.size());
            Line rest{line.text.substr(next), {}};
            // In "one two three" cut at 7, the rest begins at 8, so a mark at 8 becomes 0 there.
            // Marks on the dropped blanks vanish.
            std::erase_if(line.underlined, [&](size_t at) {
                if (at >= next)
                    rest.underlined.push_back(at - next);
                return at >= cut;
            });
            // Only now, since the rest was copied from the uncut text.
            line.text.resize(cut);
            broken.push_back(std::move(line));
            line = std::move(rest);
            if (line.text.empty())
                break;
        }
        // An empty last line is left out unless it is the only one: "a" with a line break behind
        // it gives one line here, but two when words aren't broken.
        if (!line.text.empty() || broken.empty() || &line != &lines.back())
            broken.push_back(std::move(line));
    }
    return broken;
}

// In dialogs: the code page need not have their letters.
int drawWithTrueNames(Context& context, const QString& text, RECT& rect, uint32_t format)
{
    // Where several flags are set, centre wins over right, and the middle over the bottom.
    const int flags = int(format & DT_CENTER      ? Qt::AlignHCenter
                              : format & DT_RIGHT ? Qt::AlignRight
                                                  : Qt::AlignLeft)
        | int(format & DT_VCENTER      ? Qt::AlignVCenter
                  : format & DT_BOTTOM ? Qt::AlignBottom
                                       : Qt::AlignTop)
        | (format & DT_SINGLELINE ? Qt::TextSingleLine : 0) | (format & DT_WORDBREAK ? Qt::TextWordWrap : 0)
        | (format & DT_EXPANDTABS ? Qt::TextExpandTabs : 0) | (format & DT_NOPREFIX ? 0 : Qt::TextShowMnemonic);
    const QRect place = context.deviceRect(rect);
    const QRect used = QFontMetrics(desktopQtFont()).boundingRect(place, flags, text);
    // Measuring paints nothing and leaves the left and top edges as they are.
    if (format & DT_CALCRECT) {
        rect.right = rect.left + used.width();
        rect.bottom = rect.top + used.height();
    } else {
        // QRect's right and bottom are the last pixels inside, a RECT's are the first ones
        // outside.
        context.paint({place.left(), place.top(), place.right() + 1, place.bottom() + 1}, [&](QPainter& painter) {
            painter.setFont(desktopQtFont());
            painter.setPen(QColor(GetRValue(context.text), GetGValue(context.text), GetBValue(context.text)));
            painter.drawText(place, flags, text);
        });
    }
    return used.height();
}

std::string_view viewOf(const char* text, int length)
{
    // A negative length means that the text ends with a null character. A null pointer gives empty
    // text whatever the length.
    return text ? std::string_view(text, length < 0 ? std::strlen(text) : size_t(length)) : std::string_view();
}

}

bool GetTextMetrics(HDC handle, TEXTMETRIC* metrics)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const Typeface& face = typefaceOf(*context);
    const LOGFONT& font = context->font.object->description;
    // Absolute, since a logical axis may point the other way while sizes are expected to be
    // positive.
    const auto height = [&](int pixels) { return std::abs(logicalHeight(*context, pixels)); };
    const auto width = [&](int pixels) { return std::abs(logicalWidth(*context, pixels)); };
    *metrics = {};
    metrics->tmHeight = height(face.height());
    metrics->tmAscent = height(face.ascent);
    // Taken as the difference, so that both parts add up to the height after rounding. At two
    // pixels to a unit, height 14 and ascent 11 become 7 and 6, which leaves 1, while 3 pixels
    // rounded by themselves would give 2.
    metrics->tmDescent = metrics->tmHeight - metrics->tmAscent;
    metrics->tmInternalLeading = height(face.leading);
    metrics->tmAveCharWidth = width(face.average);
    metrics->tmMaxCharWidth = width(face.widest);
    metrics->tmWeight = font.lfWeight > 550 ? FW_BOLD : FW_NORMAL;
    metrics->tmDigitizedAspectX = context->measures.dpiX;
    metrics->tmDigitizedAspectY = context->measures.dpiY;
    metrics->tmFirstChar = 32;
    metrics->tmLastChar = 255;
    metrics->tmDefaultChar = 31;
    metrics->tmBreakChar = 32;
    metrics->tmItalic = font.lfItalic;
    metrics->tmUnderlined = font.lfUnderline;
    metrics->tmStruckOut = font.lfStrikeOut;
    // The bit called TMPF_FIXED_PITCH means the opposite by the Windows convention: it is set for
    // fonts whose widths vary.
    metrics->tmPitchAndFamily =
        uint8_t(face.design.group | TMPF_VECTOR | TMPF_TRUETYPE | (face.design.fixed ? 0 : TMPF_FIXED_PITCH));
    return true;
}

int GetTextFace(HDC handle, int size, char* buffer)
{
    const std::string name = GetTextFace(handle);
    // Without a buffer the answer is the length of the name, without a terminator. A negative size
    // counts as 0.
    return name.empty() ? 0 : buffer ? CopyText(buffer, size_t(std::max(0, size)), name) : int(name.size());
}

std::string GetTextFace(HDC handle)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    return context ? typefaceOf(*context).design.name : "";
}

bool GetCharWidth32(HDC handle, uint32_t first, uint32_t last, int* widths)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    // Ranges of two bytes would need fonts that have them.
    if (!context || first > last || last > 255)
        return false;
    const Typeface& face = typefaceOf(*context);
    // The caller's array needs last - first + 1 places. These are the widths of the face alone,
    // without the extra spacing that GetTextExtentPoint32() includes.
    for (uint32_t i = first; i <= last; i++)
        widths[i - first] = logicalWidth(*context, face.widths[i]);
    return true;
}

bool GetTextExtentPoint32(HDC handle, const char* text, int length, SIZE* extent)
{
    *extent = {};
    const std::shared_ptr<Context> context = ContextOf(handle);
    // The extent has already been cleared, so a failed call leaves zeros.
    if (!context || length < 0)
        return false;
    const Typeface& face = typefaceOf(*context);
    // Summed in pixels and converted once at the end, so that rounding doesn't add up over the
    // characters.
    int width = 0;
    // Only spacing and justification need the list of steps; otherwise the plain sum is the same
    // and needs no memory.
    if (context->extra || context->blanks)
        width = sum(advancesOf(*context, face, viewOf(text, length)));
    else
        for (int i = 0; i < length; i++)
            width += face.widths[uint8_t(text[i])];
    *extent = {std::abs(logicalWidth(*context, width)), std::abs(logicalHeight(*context, face.height()))};
    return true;
}

bool GetTextExtentPoint(HDC handle, const char* text, int length, SIZE* extent)
{
    return GetTextExtentPoint32(handle, text, length, extent);
}

uint32_t SetTextAlign(HDC handle, uint32_t align)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    // Returns the former setting; 0xFFFFFFFF tells of a bad handle.
    return context ? uint32_t(std::exchange(context->align, int(align))) : 0xFFFFFFFF;
}

bool SetTextJustification(HDC handle, int extra, int blanks)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    // Takes effect in advancesOf(), for measuring as well as drawing, until it is set again; 0
    // blanks switch it off.
    context->blankExtra = extra;
    context->blanks = std::max(0, blanks);
    return true;
}

int SetTextCharacterExtra(HDC handle, int extra)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    return context ? std::exchange(context->extra, extra) : int(0x80000000);
}

bool TextOut(HDC handle, int x, int y, const char* text, int length)
{
    // A negative length is refused here, as it would become a huge one when made unsigned.
    return length >= 0 && ExtTextOut(handle, x, y, 0, nullptr, text, uint32_t(length), nullptr);
}

bool ExtTextOut(HDC handle, int x, int y, uint32_t options, const RECT* rect, const char* text, uint32_t length,
                const int* advances)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    // Null text counts as none, so that a call can be used just to fill the rectangle.
    const std::string_view bytes(text ? text : "", text ? length : 0);
    const Typeface& face = typefaceOf(*context);
    std::vector<int> steps;
    if (advances) {
        // Rounded places, not rounded steps: a long line must end where it should.
        int logical = 0, before = 0;
        for (size_t i = 0; i < bytes.size(); i++) {
            // At two units to a pixel, three steps of 3 end at 2, 3 and 5, which makes the steps
            // 2, 1 and 2. Rounded singly, they would be 2 each and the line would end at 6.
            const int after = context->deviceWidth(logical += advances[i]);
            steps.push_back(after - std::exchange(before, after));
        }
    } else {
        steps = advancesOf(*context, face, bytes);
    }
    const int width = sum(steps);
    const bool moves = context->align & TA_UPDATECP;
    // With TA_UPDATECP the context's own position counts, and x and y are ignored.
    POINT at = context->device(moves ? context->position : POINT{x, y});
    // TA_CENTER contains the bit of TA_RIGHT, and TA_BASELINE that of TA_BOTTOM. Each is therefore
    // the mask of its group, and what is left is compared as a whole.
    const int across = context->align & TA_CENTER, down = context->align & TA_BASELINE;
    const int left = across == TA_CENTER ? width / 2 : across == TA_RIGHT ? width : 0;
    const int top = down == TA_BASELINE ? face.ascent : down == TA_BOTTOM ? face.height() : 0;
    // The way from the reference point to the cell's corner turns with the text. At 900, left 50
    // and top 10 move the corner 10 to the left and 50 down, from where the text runs upwards.
    if (const int turned = context->font.object->description.lfEscapement % 3600) {
        const double angle = turned * M_PI / 1800;
        at.x -= int(std::lround(left * std::cos(angle) + top * std::sin(angle)));
        at.y -= int(std::lround(top * std::cos(angle) - left * std::sin(angle)));
    } else {
        at.x -= left;
        at.y -= top;
    }
    // Meant for the next call, as the place for this one is already fixed. Text aligned right
    // moves the position back by its width; centred text leaves it.
    if (moves && across != TA_CENTER)
        context->position.x += logicalWidth(*context, across == TA_RIGHT ? -width : width);

    // Narrowed only for this call; every way out below passes the line that sets it back.
    const Region before = context->clip;
    const QRect area = rect ? context->deviceRect(*rect) : QRect();
    if (rect && (options & ETO_OPAQUE))
        context->fill(area, context->back);
    if (rect && (options & ETO_CLIPPED))
        context->clip &= area;
    // An opaque rectangle serves as the ground by itself, even where the text reaches beyond it.
    if (!bytes.empty())
        drawRun(*context, face, at, bytes, steps, context->backMode == OPAQUE && !(rect && (options & ETO_OPAQUE)));
    context->clip = before;
    return true;
}

int DrawText(HDC handle, const char* text, int length, RECT* rect, uint32_t format)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    // Qt breaks, aligns and draws such text by itself, so nothing below applies to it.
    if (desktopColour(COLOR_WINDOWTEXT) && mayHaveMark(viewOf(text, length)))
        return drawWithTrueNames(*context, WithTrueNames(viewOf(text, length)), *rect, format);
    const Typeface& face = typefaceOf(*context);
    const QRect place = context->deviceRect(*rect);
    const std::vector<Line> lines = linesOf(*context, face, viewOf(text, length), format, place.width());
    const int height = face.height() * int(lines.size());
    // Nothing is painted. Only the right and bottom edges change, to fit the widest line and the
    // height of all lines.
    if (format & DT_CALCRECT) {
        int widest = 0;
        for (const Line& line : lines)
            widest = std::max(widest, sum(lineAdvances(*context, face, line.text, format & DT_EXPANDTABS)));
        rect->right = rect->left + logicalWidth(*context, widest);
        rect->bottom = rect->top + logicalHeight(*context, height);
        return std::abs(logicalHeight(*context, height));
    }
    int y = place.top();
    if (format & DT_SINGLELINE) {
        if (format & DT_VCENTER)
            y += (place.height() - height) / 2;
        else if (format & DT_BOTTOM)
            y += place.height() - height;
    }
    const Region before = context->clip;
    if (!(format & DT_NOCLIP))
        context->clip &= place;
    for (const Line& line : lines) {
        const std::vector<int> advances = lineAdvances(*context, face, line.text, format & DT_EXPANDTABS);
        int x = place.left();
        if (format & DT_CENTER)
            x += (place.width() - sum(advances)) / 2;
        else if (format & DT_RIGHT)
            x += place.width() - sum(advances);
        std::string shown = line.text;
        // The tab's width is already in its advance, so a blank can stand for it. The text must
        // keep its length, as each character has one advance.
        if (format & DT_EXPANDTABS)
            std::replace(shown.begin(), shown.end(), '\t', ' ');
        drawRun(*context, face, {x, y}, shown, advances, context->backMode == OPAQUE);
        for (const size_t at : line.underlined)
            if (at < advances.size()) {
                // The steps before the character give its left edge: with steps 5, 6 and 7, index
                // 2 begins 11 pixels from x. The fill comes after the run, whose ground could
                // otherwise cover the line.
                const int from = x + sum({advances.begin(), advances.begin() + ptrdiff_t(at)});
                context->fill(QRect(from, y + face.ascent + 1, advances[at], 1), context->text);
            }
        y += face.height();
    }
    context->clip = before;
    return std::abs(logicalHeight(*context, height));
}

uint32_t TabbedTextOut(HDC handle, int x, int y, const char* text, int length, int tabCount, const int* tabs,
                       int tabOrigin)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context || length < 0)
        return 0;
    // In logical units, like the tabs given and the places handed to TextOut().
    const int usual = logicalWidth(*context, tabWidth(typefaceOf(*context)));
    // A list of several stops is searched for the first one behind the place. Past its end, or
    // without a list, stops follow at the usual step; a single entry is itself the step.
    const auto stopBehind = [&](int from) {
        if (tabCount > 1)
            for (int i = 0; i < tabCount; i++)
                if (tabOrigin + tabs[i] > from)
                    return tabOrigin + tabs[i];
        const int step = std::max(1, tabCount == 1 ? tabs[0] : usual);
        // The remainder is made positive for places before the origin. With origin 0 and step 50,
        // 120 leads to 150, 150 to 200 and -10 to 0, so the result always lies further on.
        return from + step - ((from - tabOrigin) % step + step) % step;
    };
    const std::string_view whole = viewOf(text, length);
    int at = x;
    SIZE extent;
    for (size_t from = 0;;) {
        // Without a further tab the part runs to the end, and the loop stops after drawing it.
        const size_t tab = std::min(whole.find('\t', from), whole.size());
        TextOut(handle, at, y, whole.data() + from, int(tab - from));
        // Asked for empty parts too: the height comes from the font, so extent.cy is right even
        // when the text ends with a tab.
        GetTextExtentPoint32(handle, whole.data() + from, int(tab - from), &extent);
        at += extent.cx;
        if (tab == whole.size())
            break;
        at = stopBehind(at);
        from = tab + 1;
    }
    // Width in the low half and height in the high half, 16 bits each.
    return MAKELONG(uintptr_t(at - x), uintptr_t(extent.cy));
}

}
