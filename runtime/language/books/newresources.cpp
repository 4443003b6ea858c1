// Resources of the current book that scripts make out of a file, a handle, or the look of pages and objects.

#include "base/display/resourcerequests.h"
#include "base/value/convert.h"
#include "common/globalblock.h"
#include "common/records.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/references.h"
#include "runtime/language/inner/thumbnails.h"
#include "runtime/language/subject.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// Counted in bytes without the closing zero: a name of 32 passes, one of 33 is refused with this
// number in the error.
constexpr int longestName = 32;

// Makes a resource of the current book out of a GDI object. A pen or brush, say, is turned away
// before the resource manager is asked.
Result<RESREF> importHandle(HGDIOBJ handle, const char* name)
{
    const uint32_t kind = GetObjectType(handle);
    if (kind != OBJ_PAL && kind != OBJ_BITMAP)
        return Status::NotForThisResource;
    // The request carries the address of this record, so it has to live until the manager has
    // answered.
    const ResourceConversion source{.source = handle, .form = PictureForm::Handle};
    RESREF resource;
    TRY(ask(ResMgrImport, &resource, bookNumberOf(environment.currentBook),
            kind == OBJ_PAL ? ResourceType::Palette : ResourceType::Bitmap, name, ResourceSource::Converted,
            toArg(&source)));
    return resource;
}

Result<RESREF> importFile(const char* path, const char* name)
{
    // The order decides what a file becomes: the first type that accepts it wins.
    for (const auto type : {ResourceType::Bitmap, ResourceType::Icon, ResourceType::Cursor, ResourceType::Palette}) {
        const auto resource = importResourceFile(bookNumberOf(environment.currentBook), type, name, path);
        // Only BadResource leads to the next type. Any other failure is handed back at once, so
        // that the last type's answer doesn't hide it.
        if (resource || resource.status() != Status::BadResource)
            return resource;
    }
    return Status::BadResource;
}

VALUE valueOf(const Result<RESREF>& resource)
{
    // A failure becomes the empty value here, and its status goes no further.
    return succeeded(resource.status()) ? resourceValue(*resource) : emptyValue;
}

// 0 for what is no number, or that of nothing to draw with.
HGDIOBJ handleIn(VALUE value)
{
    // A path is no number either, and createResource tries it as a path after this. The failed
    // conversion must therefore leave no script error behind.
    const ErrorsOff quietly;
    const std::optional<CDatum> number = datumOf(TypeCode::Dword, value);
    const HGDIOBJ handle = number ? loadNumber<HGDIOBJ>(&*number) : 0;
    return GetObjectType(handle) ? handle : 0;
}

// Checks the name first, then takes the source as a handle, and only if it is none as the path of
// a file.
VALUE createResource(VALUE nameValue, VALUE source)
{
    std::string name;
    // Both values stand for a name that was left out. The name then stays empty, and the import
    // gets a null pointer.
    if (nameValue != emptyValue && nameValue != noValue) {
        if (!VALUEstringPOINTER(&environment, nameValue))
            return raiseError(SeverityValue, ScriptError::NotAString, nameValue), emptyValue;
        name = textOf(&environment, nameValue);
    }
    if (name.size() > longestName)
        return raiseError(SeverityNumber, ScriptError::ResourceNameTooLong, longestName), emptyValue;
    // Points into name, which must therefore stay unchanged until the import is over.
    const char* const given = name.empty() ? nullptr : name.c_str();
    if (const HGDIOBJ handle = handleIn(source))
        return valueOf(importHandle(handle, given));
    const std::optional<std::string> path = asText(source);
    // Permission is asked for only once the source has proved to be a text. Without it the file
    // isn't imported and the answer is empty.
    return path && pcode::mayReach(pcode::Reach::BringsIn) ? valueOf(importFile(path->c_str(), given)) : emptyValue;
}

// A colour that was left out arrives as the word of the empty value.
std::optional<OwnedBitmap> thumbnailOf(VALUE subject, POINT size, COLORREF ground)
{
    return makeThumbnail(subject, {size.x, size.y},
                         ground == emptyValue.word ? state.newObjectDefaults.fillColor : ground);
}

VALUE createThumbnail(COLORREF ground, POINT size, VALUE subject)
{
    const std::optional<OwnedBitmap> image = thumbnailOf(subject, size, ground);
    // The image outlives the import, which is given only its handle. The new resource has no name.
    return image ? valueOf(importHandle(image->handle(), nullptr)) : emptyValue;
}

Status replaceData(const RESREF& resource, const OwnedBitmap& image)
{
    if (resource.type != ResourceType::Bitmap)
        return Status::NotForThisResource;
    // ResMgrReplaceData is given a global block and not a bitmap handle, so the image is converted
    // first.
    TRY_SET(const ARG converted,
            sendRequest({.type = ResourceType::Bitmap,
                         .request = ResourceRequest::Convert,
                         .first = image.handle(),
                         .second = ARG(PictureForm::Handle)}));
    const GlobalBlock data{HGLOBAL(converted)};
    // A conversion may succeed and still answer a null handle, which is reported as a lack of
    // memory.
    return data ? ask(ResMgrReplaceData, &resource, data.handle()).status() : Status::NoMemory;
}

VALUE replaceThumbnail(COLORREF ground, POINT size, VALUE resource, VALUE subject)
{
    // Checked before the thumbnail is made, so that a wrong value costs no drawing.
    if (kindOf(resource) != KindResource)
        return raiseError(SeverityValue, ScriptError::NotAResource, resource), emptyValue;
    const std::optional<OwnedBitmap> image = thumbnailOf(subject, size, ground);
    // On success the answer is the same resource that came in, now with new data.
    return image && succeeded(replaceData(resourceOfValue(&environment, resource), *image)) ? resource : emptyValue;
}

}

BUILTIN(CreateResource, createResource)
BUILTIN(CreateThumbnail, createThumbnail)
BUILTIN(ReplaceThumbnail, replaceThumbnail)

}
