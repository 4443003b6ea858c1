// The properties that a control reads of its container.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "base/model/fonts.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace activex {
namespace {

// Lets a control read its container's properties by number. PlainProperties::Invoke checks the
// request, refuses whatever isn't a property read, and passes the number to the read of the class
// at hand. AmbientProperties answers from the site's state, or asks the book for its default
// colour and font; ExtendedControl knows only whether the object is visible. An unknown number
// yields DISP_E_MEMBERNOTFOUND.
enum Ambient : DISPID {
    BackColor = -701,
    DisplayName = -702,
    Font = ambientFont,
    ForeColor = -704,
    LocaleId = -705,
    MessageReflect = -706,
    ScaleUnits = -707,
    UserMode = -709,
    UIDead = -710,
    ShowGrabHandles = -711,
    ShowHatching = -712,
    DisplayAsDefault = -713,
    SupportsMnemonics = -714,
    AutoClip = -715,
};

// GetIDsOfNames gives this number out and read compares with it, so both must use the same one.
constexpr auto extendedVisible = DISPID(0x80010007);

// For what new objects of the book get.
void askBook(const Site& site, StoreMessage question, void* answer)
{
    STATUS status = 0;
    const ARG book = host::VLOLEGet(&status, site.bookObject(), Property::BookRecord, 0, 0, site.viewId());
    // Without a book record the answer is left untouched, so callers pass something already
    // initialised: ForeColor then gives 0, which is black.
    if (book)
        host::VLOLESend(&status, pointerIn<void>(book), question, toArg(answer), 0, site.viewId());
}

}

HRESULT PlainProperties::Invoke(DISPID id, const IID& reserved, uint32_t, uint16_t flags, DISPPARAMS*, VARIANT* result,
                                EXCEPINFO*, uint32_t*)
{
    if (reserved != IID_NULL || !result)
        return E_INVALIDARG;
    *result = {};
    // The flags are bits and may be combined: a call that also allows a method still passes if it
    // asks for a property.
    if (!(flags & DISPATCH_PROPERTYGET))
        return DISP_E_MEMBERNOTFOUND;
    return site_.bookObject() ? read(id, *result) : E_UNEXPECTED;
}

HRESULT AmbientProperties::read(DISPID id, VARIANT& result)
{
    const auto give = [&](VARIANT value) { return result = value, S_OK; };
    COLORREF color = 0;
    switch (id) {
    case BackColor:
        // White stands in when no fill colour can be had.
        if (!ask(host::VLGetBkgndRgbFillColor, site_.bookObject(), &color, site_.viewId()))
            color = RGB(255, 255, 255);
        return give(VariantOfNumber(VT_I4, color));
    case ForeColor:
        askBook(site_, StoreMessage::GetDefaultStrokeColor, &color);
        return give(VariantOfNumber(VT_I4, color));
    case Font:
        return readFont(result);
    case DisplayName:
        return site_.typeDescriptor() ? give(VariantOfText(site_.typeDescriptor()->name)) : DISP_E_MEMBERNOTFOUND;
    case LocaleId:
        return give(VariantOfNumber(VT_I4, LOCALE_USER_DEFAULT));
    case ScaleUnits:
        return give(VariantOfText("PageUnits"));
    case UserMode:
        // A reader's control always runs. An author's does so only while loading or active in
        // place; otherwise it gets false and should behave as in design.
        return give(VariantOfBool(!site_.isAuthorMode() || site_.isLoading || site_.inPlace));
    case ShowGrabHandles:
    case ShowHatching:
        return give(VariantOfBool(site_.isEditedByAuthor));
    case SupportsMnemonics:
        return give(VariantOfBool(true));
    case MessageReflect:
    case UIDead:
    case DisplayAsDefault:
    case AutoClip:
        return give(VariantOfBool(false));
    default:
        return DISP_E_MEMBERNOTFOUND;
    }
}

HRESULT AmbientProperties::readFont(VARIANT& result)
{
    constexpr int64_t perPoint = 10000;
    constexpr int16_t normal = 400, bold = 700;
    // Made at the first request and then shared by later ones, so a changed default shows only
    // once font_ has been emptied.
    if (!font_) {
        FDESC font;
        askBook(site_, StoreMessage::GetDefaultFont, &font);
        const int points = host::VLCYTtoTYT(host::VLPYTtoCYT(font.size, 0), 0);
        // cySize is a currency value, counted in ten-thousandths: 12 points become 120000. abs is
        // there because the converted size can be negative.
        const FONTDESC description = {.name = std::string(font.face()),
                                      .cySize = std::abs(points) * perPoint,
                                      .sWeight = font.style & FDESC::Bold ? bold : normal,
                                      .sCharset = font.charset,
                                      .fItalic = bool(font.style & FDESC::Italic),
                                      .fUnderline = bool(font.style & FDESC::Underline),
                                      .fStrikethrough = bool(font.style & FDESC::Strikeout)};
        if (const HRESULT made = OleCreateFontIndirect(&description, font_.put()); FAILED(made))
            return made;
    }
    // The copy adds a reference and detach hands it to the caller, so font_ keeps its own.
    result = VariantOfPointer(VT_DISPATCH, ComPtr(font_).detach());
    return S_OK;
}

HRESULT ExtendedControl::GetIDsOfNames(std::string_view name, uint32_t, DISPID* id)
{
    *id = AsciiCompare(name, "Visible") == 0 ? extendedVisible : DISPID_UNKNOWN;
    // DISPID_UNKNOWN serves as the mark for a name that isn't known, and is also what the caller
    // finds in id then.
    return *id == DISPID_UNKNOWN ? DISP_E_UNKNOWNNAME : S_OK;
}

HRESULT ExtendedControl::read(DISPID id, VARIANT& result)
{
    if (id != extendedVisible)
        return DISP_E_MEMBERNOTFOUND;
    result = VariantOfBool(site_.isVisible());
    return S_OK;
}

}
