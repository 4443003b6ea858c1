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

constexpr Band bothBands[] = {Band::Header, Band::Footer};

bool hasDateAndTime = false;

StoredBand& storedBand(Band band) { return band == Band::Header ? settings.header : settings.footer; }

void setItemText(VALUE field, StoreMessage message, const std::string& text)
{
    (void)sendMessage(0, field, message, text.c_str(), text.size());
}

Result<Reference> hiddenPage()
{
    return askReference(CdbCreatePageRef, currentViewer().bookRef, PageBy::Hidden, ARG{0});
}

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
    TRY_SET(storedBand(band).fieldId,
            ask(CdbNewObject, view, ObjectClass::Field, uint16_t{2}, corners, &attributes, 0));
    TRY_SET(const Reference field, fieldOn(page, band));
    return setProperty(view, *field, Property::BorderStyle, plainBorder).status();
}

void SetHeaderFooterBands(const Paper& paper, int pageHeight)
{
    const SIZE size = GetPrinterPageSize(paper);
    const Margins border = GetPrinterMargins(paper);
    RECT inside = insideMargins(paper);
    if (settings.scaling() == Scaling::ActualSize && pageHeight && pageHeight < heightOf(inside)) {
        inside.top = (size.cy - pageHeight) / 2;
        inside.bottom = inside.top + pageHeight;
    }
    settings.header.place = ShortRect::of({inside.left, border.top, inside.right, inside.top});
    settings.footer.place = ShortRect::of({inside.left, inside.bottom, inside.right, size.cy - border.bottom});
}

Status drawBand(const Sheet& sheet, Band band)
{
    const auto [left, top, right, bottom] = storedBand(band).place;
    RECT place{left, top, right, bottom};
    TRY_SET(const Reference page, hiddenPage());
    const Result<Reference> field = fieldOn(*page, band);
    const Result<ARG> length = field ? getProperty(0, **field, Property::TextLength) : ARG{0};
    if (!length || *length == 0 || IsRectEmpty(&place))
        return Status::Ok;
    SetPageNumberText(**field, sheet.number);
    if (!std::exchange(hasDateAndTime, true))
        for (const BandItem item : {BandItem::Date, BandItem::Time})
            SetDateTimeText(**field, item);

    const TextSheet text(sheet);
    if (!text)
        return Status::NoMemory;
    TRY_SET(const int height, text.measure(**field, widthOf(place), false));
    // Up over the page, for below it the paper ends.
    if (band == Band::Footer)
        place.top = std::max(std::min(place.top, place.bottom - height), 0);
    ReportCell cell;
    cell.bounds = place;
    return text.DrawReportCell(**field, cell);
}

}

int16_t& presenceOf(Band band) { return band == Band::Header ? settings.headerPresent : settings.footerPresent; }

Result<Reference> openBandField(CDBID view, Band band, SIZE area)
{
    TRY_SET(const Reference page, hiddenPage());
    TRY(ask(CdbViewPageVALUE, view, *page, Repaint::No));
    for (const Band each : bothBands)
        if (!fieldOn(*page, each))
            TRY(makeField(view, *page, each, area));
    return fieldOn(*page, band);
}

void SetPageNumberText(VALUE field, int sheetNumber)
{
    setItemText(field, StoreMessage::SetPageNumberText, std::to_string(sheetNumber));
}

void SetDateTimeText(VALUE field, BandItem item)
{
    const bool isDate = item == BandItem::Date;
    const VALUE now = systemValue(isDate ? SystemProperty::SysDate : SystemProperty::SysTime);
    setItemText(field, isDate ? StoreMessage::SetDateText : StoreMessage::SetTimeText, textOfValue(now));
}

void forgetDateAndTime() { hasDateAndTime = false; }

Status DrawHeaderFooter(const Sheet& sheet, int pageHeight)
{
    SetHeaderFooterBands(sheet.paper, pageHeight);
    for (const Band band : bothBands)
        if (presenceOf(band))
            TRY(drawBand(sheet, band));
    return Status::Ok;
}

}
