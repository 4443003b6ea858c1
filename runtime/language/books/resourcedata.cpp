// The data of resources and pictures on their way into, out of and within a book: a font to the system, a file
// into a clip, an object's image into a file, one resource over another.

#include "base/display/embeddedfonts.h"
#include "base/display/resourcerequests.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/books/clipproperties.h"
#include "runtime/books/clips.h"
#include "runtime/language/inner/references.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "util/paths.h"

namespace runtime {
namespace {

// Nothing with a script error.
std::optional<RESREF> resourceIn(VALUE value)
{
    if (kindOf(value) != KindResource)
        return refuseArgument(value), std::nullopt;
    return resourceOfValue(&environment, value);
}

// The first argument is not used. A value that is no resource has already raised its error in
// resourceIn, so nothing more is reported for it here.
void installFont(uint16_t, VALUE value)
{
    if (const auto font = resourceIn(value))
        succeeded(ask(ResMgrInstall, &*font, FontRequest::InstallOne).status());
}

// Creates an empty clip in the current book first and then gives it the file as its source.
// Failures come back as a status, which newClip turns into the script's error.
Result<VALUE> makeClip(std::string_view file)
{
    // Compared in lower case, so "a.ANX" is refused as well, and before there is a clip to undo.
    if (AsciiLower(file).ends_with(".anx"))
        return Status::NotForThisResource;
    RESREF clip;
    TRY(ask(ResMgrImport, &clip, bookNumberOf(environment.currentBook), ResourceType::Clip, nullptr,
            ResourceSource::Empty, 0));
    // From here on each early return deletes the half-made clip again, until undo.cancel() below.
    // The result of the deletion is dropped, so the status that reaches the script is that of the
    // step that failed.
    AtExit undo([&] { (void)ask(ResMgrDelete, &clip); });
    const VALUE value = resourceValue(clip);
    if (value == emptyValue)
        return Status::Failed;
    TRY(setClipProperty(&clip, Property::MmSource, textValue(file)));
    undo.cancel();
    return value;
}

VALUE newClip(std::string_view file, uint16_t type)
{
    if (ResourceType(type) != ResourceType::Clip)
        return raiseError(SeverityNumber, ScriptError::NotSupported), emptyValue;
    const Result<VALUE> clip = makeClip(file);
    endIfUserWants();  // it may have failed by that
    return succeeded(clip.status()) ? *clip : emptyValue;
}

// The object, the text that names it, or a list of one of these.
std::optional<Subject> pictureIn(VALUE value)
{
    VALUE object;
    if (ObjectArgResolve(value, &object, false) == ResolvedObject::Failed)
        return {};
    const Subject picture(object);
    if (!isPicture(picture.objectClass()))
        return refuseArgument(value), std::nullopt;
    return picture;
}

// The file is looked for before the picture is rendered, so a refusal to overwrite costs no
// bitmap.
Status exportImage(const Subject& picture, const ResourceExport& file, bool overwrite)
{
    if (!overwrite && isFileThere(file.path))
        return Status::TargetExists;
    // No answer from the store becomes a null handle, which the next test turns into
    // Status::Failed.
    const GlobalBlock image(HGLOBAL(storeSend(picture.reference, StoreMessage::MakeBitmapData).value_or(0)));
    if (!image)
        return Status::Failed;
    return ask(ResMgrExportByHandle, image.handle(), ResourceType::Bitmap, nullptr, &file).status();
}

// Returns 1 for a written file and 0 otherwise. How a failure is told depends on its status: a
// read-only or existing target is an outcome, the others that are told raise a script error.
uint32_t exportGraphic(uint16_t ownColors, const char*, const char* path, uint16_t overwrite, VALUE object)
{
    const auto picture = pictureIn(object);
    if (!picture)
        return 0;
    // A null path becomes an empty text, so the path is never null in the file test or in the
    // error text below.
    const ResourceExport file{path ? path : "", state.gifInterlaced, ownColors != 0};
    const Status status = exportImage(*picture, file, overwrite);
    if (status == Status::Ok)
        return 1;
    if (status == Status::ReadOnly || status == Status::TargetExists) {
        // The two expected refusals are told by the outcome alone, so the error state is reset
        // before it is set.
        CDBresetPLErr(&environment);
        reportOutcome(status == Status::ReadOnly ? Outcome::ReadOnly : Outcome::FileExists);
        return 0;
    }
    // Status::Failed adds no error of its own here; a bad argument names the path, and other
    // statuses go out by number.
    reportOutcome(Outcome::Answered);
    if (status == Status::BadArgument)
        raiseError(SeverityText, ScriptError::BadFileName, file.path);
    else if (status != Status::Failed)
        raiseError(SeverityNumber, status);
    return 0;
}

uint32_t exportGraphicShort(const char* unused, const char* path, uint16_t overwrite, VALUE object)
{
    return exportGraphic(0, unused, path, overwrite, object);
}

// The order of the tests decides which error a script sees. An open clip onto a bitmap gives
// MediaAlreadyOpen, a closed clip onto a bitmap gives ResourceTypesDiffer, and a closed clip onto
// another clip gives NotForThisResource.
Status replaceData(const RESREF& source, const RESREF& target)
{
    if (source.type == ResourceType::Clip && isClipOpen(source))
        return Status::MediaAlreadyOpen;
    if (source.type != target.type)
        return Status::ResourceTypesDiffer;
    // The types are equal by now, so testing the source covers the target too.
    if (source.type == ResourceType::Font || source.type == ResourceType::Clip)
        return Status::NotForThisResource;
    return sendRequest(requestAbout(target, ResourceRequest::ReplaceByOther, toArg(&target), toArg(&source))).status();
}

// The target is examined first, and the source only if the target is a resource. With two wrong
// arguments the script gets one error, about the target.
void replaceResource(VALUE from, VALUE to)
{
    const auto target = resourceIn(to);
    if (const auto source = target ? resourceIn(from) : std::nullopt)
        succeeded(replaceData(*source, *target));
}

}

BUILTIN(InstallFontResource, installFont)
BUILTIN(NewClip, newClip)
BUILTIN(MediaYield, yieldToMedia)
BUILTIN(ExportGraphic, exportGraphic)
BUILTIN(ExportGraphicShort, exportGraphicShort)
BUILTIN(ReplaceResourceByResource, replaceResource)

}
