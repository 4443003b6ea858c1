// The properties of resources.

#include "runtime/language/subject.h"

#include "base/display/resourceproperties.h"
#include "base/display/resourcetransfer.h"
#include "base/model/properties.h"
#include "pcode/property.h"
#include "pcode/propertyrows.h"
#include "pcode/routinecalls.h"
#include "runtime/books/clipproperties.h"
#include "runtime/machine/objects.h"
#include "runtime/shared/reach.h"

namespace runtime {
namespace {

using P = Property;

bool isOfClips(Property property)
{
    return (property >= P::MmPosition && property <= P::MmDeviceHandle) || property == P::MmDeviceHandle32
        || property == P::MmClipHandle32;
}

bool isHandle(Property property) { return property >= P::MmClipHandle; }

Result<VALUE> infoOf(VALUE resource, const RESREF& r)
{
    using Q = ResourceQuestion;
    TRY_SET(const uint32_t uses, ask(ResMgrGetRefCnt, r.type, r.id, r.book));
    std::vector<VALUE> info = {longValue(uses)};
    const auto add = [&](std::initializer_list<Q> questions) -> Result<void> {
        for (const Q question : questions) {
            char text[256] = "";
            TRY_SET(const uint32_t answer, askResource(&r, question, std::span<char>(text)));
            if (question == Q::Size || question == Q::HotSpot)
                info.insert(info.end(), {integerValue(LOWORD(answer)), integerValue(HIWORD(answer))});
            else
                info.push_back(question >= Q::FontFamily ? textValue(text) : longValue(answer));
        }
        return {};
    };
    switch (r.type) {
    case ResourceType::Cursor:
        TRY(add({Q::Size, Q::ColorDepth, Q::HotSpot}));
        break;
    case ResourceType::Bitmap:
        TRY(add({Q::Size, Q::ColorDepth, Q::ByteCount}));
        break;
    case ResourceType::Icon:
        TRY(add({Q::Size, Q::ColorDepth}));
        break;
    case ResourceType::Font:
        TRY(add({Q::FontFamily, Q::FontStyle, Q::FontFullName, Q::FontCopyright}));
        break;
    case ResourceType::Palette:
        TRY(add({Q::PaletteSize}));
        break;
    case ResourceType::Clip: {
        VALUE name = emptyValue;
        OBJECTname(&environment, &name, resource, NameWithNames | NameWithPageNumber);
        TRY_SET(const VALUE type, getClipProperty(&r, P::MmMediaType));
        TRY_SET(const VALUE source, getClipProperty(&r, P::MmSource));
        info.insert(info.end(), {name, type, source});
        TRY(add({Q::ClipFirst, Q::ClipSecond}));
        const auto format = getClipProperty(&r, P::MmTimeFormat);
        info.push_back(format ? *format : integerValue(0));
        break;
    }
    case ResourceType::Menu:
    case ResourceType::SharedScript:
        break;
    default:
        info.clear();
    }
    return listValue(info);
}

Result<VALUE> get(const Subject& subject, const RESREF& r, Property property)
{
    const bool isBitmap = r.type == ResourceType::Bitmap;
    if (isOfClips(property) && (!isHandle(property) || isBitmap || r.type == ResourceType::Clip))
        return getClipProperty(&r, property);
    switch (property) {
    case P::Name: {
        char name[33] = "";
        TRY(ask(ResMgrGetName, name, uint32_t(sizeof name), r.type, r.id, r.book));
        return textValue(name);
    }
    case P::IdNumber:
        return integerValue(r.id);
    case P::Script:
        return resourceScriptText(subject.given);
    case P::ChangedBits:
        return ask(ResMgrGetProperty, &environment, &r, property);
    case P::ResourceInfo:
        return infoOf(subject.given, r);
    case P::UseChromakey: {
        TRY_SET(const int used, isBitmap ? ask(ResMgrGetUseChromaKey, &r) : Status::NotSupported);
        return logicalValue(used != 0);
    }
    case P::KeyColor: {
        TRY_SET(const COLORREF color, isBitmap ? ask(ResMgrGetChromaColor, &r) : Status::NotSupported);
        return longValue(color);
    }
    default:
        return subject.refuse(), emptyValue;
    }
}

Result<void> set(const Subject& subject, const RESREF& r, Property property, VALUE value)
{
    const bool isBitmap = r.type == ResourceType::Bitmap;
    switch (property) {
    case P::MmSearchHD:
    case P::MmSearchCD:
    case P::MmBackgroundPalette:
    case P::MmPriority:
    case P::MmTimeFormat:
    case P::MmBeginPoint:
    case P::MmEndPoint:
    case P::MmVolume:
        return setClipProperty(&r, property, value);
    case P::MmSource:
        return pcode::mayReach(pcode::Reach::BringsIn) ? setClipProperty(&r, property, value) : Result<void>();
    case P::Name:
        if (const std::string name(textOf(&environment, value)); isGoodName(name.c_str(), subject.given))
            return ask(ResMgrSetName, name.c_str(), r.type, r.id, r.book);
        return {};
    case P::Script:
        setResourceScript(subject.given, std::string(textOf(&environment, value)).c_str());
        return {};
    case P::ChangedBits:
        return ask(ResMgrSetProperty, &environment, &r, property, value);
    case P::UseChromakey:
        return isBitmap ? ask(ResMgrSetUseChromaKey, uint16_t(value.word), &r) : Status::NotSupported;
    case P::KeyColor: {
        const auto color = COLORREF(datumOf(TypeCode::Dword, value).value_or(CDatum()).number);
        return isBitmap ? ask(ResMgrSetChromaColor, color, &r) : Status::NotSupported;
    }
    default:
        subject.refuse();
        return {};
    }
}

}

VALUE getOfResource(const Subject& resource, Property property)
{
    const auto value = get(resource, resourceOfValue(&environment, resource.given), property);
    if (!value)
        raiseError(SeverityValue, value.status(), resource.given);
    return value ? *value : emptyValue;
}

void setOfResource(const Subject& resource, Property property, VALUE value)
{
    if (const auto done = set(resource, resourceOfValue(&environment, resource.given), property, value); !done)
        raiseError(SeverityValue, done.status(), resource.given);
}

bool holdsResource(Property property)
{
    return pcode::rowOf(property).has(pcode::Described) && StdPropByNumber(property)->type == PropertyType::Resource;
}

bool importPicture(RESREF* out, VALUE book, ResourceType type, const char* path)
{
    if (!pcode::mayReach(pcode::Reach::BringsIn))
        return false;
    const auto import = [&](ResourceType as) { return importResourceFile(uint16_t(book.word), as, nullptr, path); };
    auto imported = import(type);
    for (const ResourceType other : {ResourceType::Icon, ResourceType::Cursor})
        if (!imported && type == ResourceType::Bitmap)
            imported = import(other);
    if (!imported) {
        raiseError(SeverityText, imported.status(), path);
        return false;
    }
    *out = *imported;
    // A button that takes its pictures from files whenever the mouse passes would fill the book with them.
    if (const auto first = ResMgrFindCopy(uint16_t(book.word), out); first && *first != out->id + 1) {
        (void)ask(ResMgrDelete, out);
        out->id = uint16_t(*first - 1);
    }
    return true;
}

}
