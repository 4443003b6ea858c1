// A picture that has been read from a file becomes an object, or a bitmap resource.

#include "runtime/exchange/importgraphic.h"

#include "base/display/resourcerequests.h"
#include "base/model/picture.h"
#include "base/model/undo.h"
#include "base/store/objectvalues.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "runtime/books/graphicimport.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/selection.h"

namespace runtime {
namespace {

// Loads a picture file and makes of it either an object or a bitmap resource. Both entry points
// load into a GRAPHICIMPORT and free it on each way out after that. ImportGraphicCommand has
// PlaceImportedGraphic select and make the object, then sorts the Status into script errors and
// sysError. ImportGraphicFile has the metafile converted into a block and hands that to the
// resource manager.
Status PlaceImportedGraphic(const GRAPHICIMPORT& picture)
{
    const CDBID instance = currentViewer().instance;
    const OBJATTRS defaults = newObjectAttributes();
    TRY(ask(CdbSendSelect, instance, SelectCommand::PlacePicture, toArg(&picture), toArg(&defaults)));
    if (!SendToSelection(ScriptMessage::Make)) {
        settleError();
        return Status::Failed;
    }
    return ask(ZaCdbSendUndo, instance, UndoCommand::Discard).status();
}

Status ConvertImportToResource(const GRAPHICIMPORT& picture, RESREF& resource, const char* file, const char* name,
                               ImportAs as)
{
    TRY_SET(const ARG block,
            sendRequest(requestAbout({.type = resource.type, .book = resource.book}, ResourceRequest::FromMetafile,
                                     picture.metafile, toArg(file))));
    GlobalBlock data{HGLOBAL(block)};
    // A replacement changes the data behind the given resource; otherwise a new bitmap is imported
    // under the name, and the reference is passed along to receive it.
    if (as == ImportAs::Replacement)
        return ask(ResMgrReplaceData, &resource, data.handle()).status();
    const ResourceDataSource source{.block = data.handle()};
    return ask(ResMgrImport, &resource, resource.book, ResourceType::Bitmap, name, ResourceSource::BlockOrFile,
               toArg(&source))
        .status();
}

// Ok for those that become script errors.
Status reportLoadError(ScriptError error, const char* file)
{
    using enum ScriptError;
    // A missing or unusable filter goes back as a Status, without a script error.
    if (error == CannotLoadFilter || error == NotAFilter)
        return Status::NoFilter;
    if (error == NoMemory || error == BitmapMayBeDamaged)
        raiseError(SeverityNumber, error);
    else if (error == FileNotFound || error == ReadFailed || (error >= TypeNotInFilter && error <= NotAMetafile))
        raiseError(SeverityText, error, file);
    else
        return Status::ReadFailed;
    return Status::Ok;
}

}

void ImportGraphicCommand(const char* file)
{
    GRAPHICIMPORT picture;
    const AtExit release([&] { FreeGraphicImport(&picture); });
    // An empty name is not loaded and counts as failed, as does a load that returns other than 0.
    const Status placed =
        *file && LoadGraphicFile(file, &picture) == 0 ? PlaceImportedGraphic(picture) : Status::Failed;
    // Lack of room in the book or on the disk becomes a script error; the rest, a failed load
    // among them, is told by Outcome::Cancel.
    if (placed == Status::TooManyHuge)
        raiseError(SeverityText, ScriptError::LargeObjectsFull, file);
    else if (placed == Status::BeyondLimits)
        raiseError(SeverityText, ScriptError::BitmapTooLarge, file);
    else if (placed == Status::DiskFull || placed == Status::NoFileSpace)
        raiseError(SeverityNumber, placed);
    else if (placed != Status::Ok)
        reportOutcome(Outcome::Cancel);
}

std::optional<Status> ImportGraphicFile(RESREF* resource, const char* file, const char* name, ImportAs as)
{
    // The last dot decides: photo.v2.JPG gives jpg. A name without a dot, or one ending in .jpeg,
    // is left to the resource manager.
    const char* const dot = std::strrchr(file, '.');
    const std::string extension = dot ? AsciiLower(dot + 1) : "";
    if (!extension.starts_with("jpg") && !extension.starts_with("gif"))
        return std::nullopt;
    GRAPHICIMPORT picture;
    const AtExit release([&] { FreeGraphicImport(&picture); });
    const ScriptError error{uint16_t(LoadGraphicFile(file, &picture))};
    return error == ScriptError::None ? ConvertImportToResource(picture, *resource, file, name, as)
                                      : reportLoadError(error, file);
}

}
