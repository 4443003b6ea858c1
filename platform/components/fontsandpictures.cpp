// Fonts and pictures as objects, which is how controls take them.

#include "platform/automationobject.h"
#include "platform/hosting.h"
#include "platform/image.h"

namespace platform {
namespace {

constexpr std::string_view standardTypes = R"(
library Standard 1.0
interface Font
    variable 0 Name string
    variable 2 Size currency
    variable 3 Bold bool
    variable 4 Italic bool
    variable 5 Underline bool
    variable 6 Strikethrough bool
    variable 7 Weight short
    variable 8 Charset short
interface Picture
    variable 0 Handle long readonly
    variable 2 hPal long readonly
    variable 3 Type short readonly
    variable 4 Width long readonly
    variable 5 Height long readonly
)";

ComPtr<ITypeInfo> standardType(uint32_t index)
{
    ComPtr<ITypeLib> library;
    ComPtr<ITypeInfo> type;
    LoadTypeLibFromText(standardTypes, library.put());
    library->GetTypeInfo(index, type.put());
    return type;
}

// Its properties are kept by their numbers, in the types declared.
template<const IID& own> class PropertyObject : public AutomationObject<> {
public:
    using AutomationObject::AutomationObject;

    HRESULT QueryInterface(const IID& wanted, void** object) override
    {
        return AutomationObject::QueryInterface(wanted == own ? IDispatch::iid : wanted, object);
    }

protected:
    HRESULT callMember(const MemberCall& call) override
    {
        VARIANT& property = properties_[size_t(call.id)];
        return call.kind == DISPATCH_PROPERTYGET ? VariantCopy(&call.result, &property)
                                                 : VariantCopy(&property, &call.arguments[0]);
    }

    VariantList properties_{9};
};

class FontObject final : public PropertyObject<IID_IFontDisp> {
public:
    explicit FontObject(const FONTDESC& font) : PropertyObject(standardType(0))
    {
        properties_[Name] = VariantOfText(font.name);
        properties_[Size] = VariantOfNumber(VT_CY, font.cySize);
        properties_[Bold] = VariantOfBool(font.sWeight > heaviestPlain);
        properties_[Italic] = VariantOfBool(font.fItalic);
        properties_[Underline] = VariantOfBool(font.fUnderline);
        properties_[Strikethrough] = VariantOfBool(font.fStrikethrough);
        properties_[Weight] = VariantOfNumber(VT_I2, font.sWeight);
        properties_[Charset] = VariantOfNumber(VT_I2, font.sCharset);
    }

private:
    enum { Name = 0, Size = 2, Bold, Italic, Underline, Strikethrough, Weight, Charset };
    static constexpr int16_t plainWeight = 400, heaviestPlain = 550, boldWeight = 700;

    HRESULT callMember(const MemberCall& call) override
    {
        const HRESULT result = PropertyObject::callMember(call);
        if (call.kind != DISPATCH_PROPERTYGET && call.id == Bold)
            properties_[Weight].iVal = properties_[Bold].boolVal ? boldWeight : plainWeight;
        properties_[Bold] = VariantOfBool(properties_[Weight].iVal > heaviestPlain);
        return result;
    }
};

class PictureObject final : public PropertyObject<IID_IPictureDisp> {
public:
    PictureObject(const PICTDESC& picture, SIZE extent, bool own)
        : PropertyObject(standardType(1)), owned_(own ? picture : PICTDESC())
    {
        properties_[Handle] = VariantOfNumber(VT_I4, picture.handle);
        properties_[Palette] = VariantOfNumber(VT_I4, picture.hpal);
        properties_[Type] = VariantOfNumber(VT_I2, picture.picType);
        properties_[Width] = VariantOfNumber(VT_I4, extent.cx);
        properties_[Height] = VariantOfNumber(VT_I4, extent.cy);
    }
    ~PictureObject() override
    {
        if (owned_.picType == PICTYPE_ICON)
            DestroyIcon(owned_.handle);
        if (owned_.picType == PICTYPE_BITMAP)
            DeleteObject(owned_.handle);
        if (owned_.picType == PICTYPE_METAFILE)
            DeleteMetaFile(owned_.handle);
        if (owned_.hpal)
            DeleteObject(owned_.hpal);
    }

private:
    enum { Handle = 0, Palette = 2, Type, Width, Height };

    PICTDESC owned_;
};

SIZE extentOfPixels(int width, int height)
{
    constexpr int pixelsPerInch = 96;
    return {MulDiv(width, himetricPerInch, pixelsPerInch), MulDiv(height, himetricPerInch, pixelsPerInch)};
}

}

HRESULT OleCreateFontIndirect(const FONTDESC* description, IDispatch** font)
{
    return description && font ? GiveOut(new FontObject(*description), font) : E_POINTER;
}

HRESULT OleCreatePictureIndirect(const PICTDESC* description, bool own, IDispatch** picture)
{
    if (!description || !picture)
        return E_POINTER;
    *picture = nullptr;
    SIZE extent = description->extent;
    if (description->picType == PICTYPE_ICON) {
        extent = extentOfPixels(GetSystemMetrics(SM_CXICON), GetSystemMetrics(SM_CYICON));
    } else if (description->picType == PICTYPE_BITMAP) {
        BITMAP bitmap;
        if (!GetObject(description->handle, sizeof bitmap, &bitmap))
            return E_INVALIDARG;
        extent = extentOfPixels(bitmap.bmWidth, bitmap.bmHeight);
    }
    return GiveOut(new PictureObject(*description, extent, own), picture);
}

}
