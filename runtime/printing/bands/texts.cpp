// Header and footer as scripts see them: date, time and page number are "~D", "~T" and "~P".

#include "runtime/books/printsettings.h"

#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "runtime/machine/properties.h"
#include "runtime/machine/routines.h"
#include "runtime/printing/printreport.h"
#include "runtime/shared/environment.h"
#include "runtime/viewers/preview.h"

namespace runtime {
namespace {

// In the order of BandItem.
constexpr std::string_view itemLetters = "DTP", itemLettersOfBothCases = "DTPdtp";
// Counts only when openBandField has to make the fields; existing ones keep their size.
constexpr SIZE fieldArea{6660, 1860};

Band bandOf(Property property) { return property == Property::Header ? Band::Header : Band::Footer; }

// An item is stored as one character whose code is its BandItem: 3, the page number, becomes "~P".
std::string withCodes(std::string_view stored)
{
    std::string text;
    for (const char c : stored)
        if (c >= char(BandItem::Date) && c <= char(BandItem::PageNumber))
            text += {'~', itemLetters[size_t(c - 1)]};
        else
            text += c;
    return text;
}

struct CodedText {
    std::string plain;
    std::vector<std::pair<BandItem, size_t>> items;  // a place counts the items before it
};

// "a~Db~p" gives the plain text "ab" with Date at 1 and PageNumber at 3, that is two letters and
// one item before it. A "~" at the end or before any other letter stays as text.
CodedText StripHeaderCodes(std::string_view text)
{
    CodedText split;
    for (size_t i = 0; i < text.size(); i++) {
        const size_t code =
            text[i] == '~' && i + 1 < text.size() ? itemLettersOfBothCases.find(text[i + 1]) : text.npos;
        if (code == text.npos) {
            split.plain += text[i];
        } else {
            split.items.emplace_back(BandItem(code % itemLetters.size() + 1), split.plain.size() + split.items.size());
            i++;
        }
    }
    return split;
}

}

Result<VALUE> GetHeaderFooterText(VALUE book, Property band)
{
    TRY_SET(const Reference page, askReference(CdbCreatePageRef, book, PageBy::Hidden, ARG{0}));
    const Result<Reference> field =
        askReference(CdbCreateGraphicRef, *page, ObjectClass::Field, ObjectBy::Id, ARG(bandOf(band)));
    // A field that was never made reads as empty text, and empty text is answered with emptyValue,
    // without making a string.
    const std::string text = field ? withCodes(textOfValue(PropGetString(Property::Text, **field))) : "";
    VALUE value = emptyValue;
    if (!text.empty() && !newString(&environment, &value, text))
        return Status::Failed;
    return value;
}

Result<void> SetHeaderFooterText(Property band, const char* text)
{
    const SettingsInUse own;
    const ClonedView view(PreviewNotifyProc);
    if (!view)
        return Status::Failed;
    TRY_SET(const Reference field, openBandField(*view, bandOf(band), fieldArea));
    const CodedText split = StripHeaderCodes(text);
    PropSetString(Property::Text, split.plain.c_str(), *field);
    // PropSetString gives no status here; its failure shows in the environment.
    if (environment.severity)
        return Status::Failed;
    // The plain text must be in first, and the items must follow from left to right, since each
    // place counts those already inserted.
    for (const auto& [item, place] : split.items)
        TRY(sendMessage(*view, *field, StoreMessage::FieldInsertItem, item, place));
    // Judged by the text as given, so a lone "~P" counts as present although its plain part is
    // empty.
    presenceOf(bandOf(band)) = *text != 0;
    return SavePrintSettings();
}

}
