// Header and footer: two fields on the book's hidden page, drawn into the margins of each sheet.

#include "runtime/printing/printreport.h"

#include "base/authoring/creation.h"
#include "base/model/attributes.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "runtime/machine/routines.h"
#include "runtime/machine/systemvalues.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// Draws header and footer on a sheet and widens its margins to make room. DrawHeaderFooter skips a
// band whose presenceOf is 0; for the others drawBand sets page number, date and time in the
// field, then measures and draws it. Drawing makes no field and takes a missing one for an empty
// one; openBandField makes them, for a view that edits. Date and time are set once and then stand
// until forgetDateAndTime is called, so that sheets drawn in between agree.
constexpr Band bothBands[] = {Band::Header, Band::Footer};

bool hasDateAndTime = false;

void setItemText(VALUE field, StoreMessage message, const std::string& text)
{
    (void)sendMessage(0, field, message, text.c_str(), text.size());
}

Result<Reference> hiddenPage()
{
    return askReference(CdbCreatePageRef, currentViewer().bookRef, PageBy::Hidden, ARG{0});
}

// Fails while the field hasn't been made: drawBand takes that for no text, openBandField for the
// sign to make it.
Result<Reference> fieldOn(VALUE page, Band band)
{
    return askReference(CdbCreateGraphicRef, page, ObjectClass::Field, ObjectBy::Id, ARG(band));
}

// The page is new, so the ids come out as those of the bands.
Status makeField(CDBID view, VALUE page, Band band, SIZE area)
{
    constexpr int plainBorder = 2;
    const int top = int(band) * area.cy;
    const POINT corners[] = {{0, top}, {area.cx, top + area.cy}};
    OBJATTRS attributes;
    attributes.font = state.newObjectDefaults.font;
    attributes.activated = false;
    uint32_t& storedId = band == Band::Header ? settings.headerId : settings.footerId;
    TRY_SET(storedId, ask(CdbNewObject, view, ObjectClass::Field, uint16_t{2}, corners, &attributes, 0));
    // CdbNewObject answers with an id, so the reference is looked up by the band, which works only
    // if the id came out as the band's.
    TRY_SET(const Reference field, fieldOn(page, band));
    return setProperty(view, *field, Property::BorderStyle, plainBorder).status();
}

// Answers how far its text goes from the place's edge at the rim of the paper, beyond the place if it has to.
Result<int> drawBand(const Sheet& sheet, Band band, RECT place)
{
    TRY_SET(const Reference page, hiddenPage());
    const Result<Reference> field = fieldOn(*page, band);
    const Result<ARG> length = field ? getProperty(0, **field, Property::TextLength) : ARG{0};
    if (!length || *length == 0)
        return 0;
    SetPageNumberText(**field, sheet.number);
    if (!std::exchange(hasDateAndTime, true))
        for (const BandItem item : {BandItem::Date, BandItem::Time})
            SetDateTimeText(**field, item);

    const TextSheet text(sheet);
    if (!text)
        return Status::NoMemory;
    TRY_SET(const int height, text.measure(**field, widthOf(place), false));
    // The place grows only away from the rim: with a height of 130, a footer place from 900 to 980
    // starts at 850, while one from 800 stays as it is.
    if (band == Band::Header)
        place.bottom = std::max(place.bottom, place.top + height);
    else
        place.top = std::max(std::min(place.top, place.bottom - height), 0);
    ReportCell cell;
    cell.bounds = place;
    TRY(text.DrawReportCell(**field, cell));
    return height;
}

}

int16_t& presenceOf(Band band) { return band == Band::Header ? settings.headerPresent : settings.footerPresent; }

Result<Reference> openBandField(CDBID view, Band band, SIZE area)
{
    TRY_SET(const Reference page, hiddenPage());
    TRY(ask(CdbViewPageVALUE, view, *page, Repaint::No));
    // Both are made, header first, whichever was asked for: the ids follow the order of making.
    for (const Band each : bothBands)
        if (!fieldOn(*page, each))
            TRY(makeField(view, *page, each, area));
    return fieldOn(*page, band);
}

void SetPageNumberText(VALUE field, int sheetNumber)
{
    setItemText(field, StoreMessage::SetPageNumberText, std::to_string(sheetNumber));
}

// Any item but Date gets the time.
void SetDateTimeText(VALUE field, BandItem item)
{
    const bool isDate = item == BandItem::Date;
    const VALUE now = systemValue(isDate ? SystemProperty::SysDate : SystemProperty::SysTime);
    setItemText(field, isDate ? StoreMessage::SetDateText : StoreMessage::SetTimeText, textOfValue(now));
}

void forgetDateAndTime() { hasDateAndTime = false; }

Status DrawHeaderFooter(Sheet& sheet)
{
    const SIZE size = GetPrinterPageSize(sheet.paper);
    const Margins border = GetPrinterMargins(sheet.paper);
    const RECT inside = sheet.inside();
    const int left = std::max<int>(inside.left, border.left);
    const int right = std::min<int>(inside.right, size.cx - border.right);
    const int most = std::max(heightOf(inside), 0) / 4;  // half is left to the pages
    const auto draw = [&](Band band, int top, int bottom, int rim, uint16_t& margin) -> Status {
        if (!presenceOf(band))
            return Status::Ok;
        TRY_SET(const int height, drawBand(sheet, band, {left, top, right, bottom}));
        // The margin never shrinks, and grows by `most` at most: rim 20 and height 130 turn a
        // margin of 100 into 150; with `most` 200, a height of 400 gives 300, not 420.
        margin = uint16_t(std::clamp(rim + height, int{margin}, margin + most));
        return Status::Ok;
    };
    TRY(draw(Band::Header, border.top, inside.top, border.top, sheet.margins.top));
    return draw(Band::Footer, inside.bottom, size.cy - border.bottom, border.bottom, sheet.margins.bottom);
}

}
