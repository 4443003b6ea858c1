// An object's state in the book: its storage as a compound file, in one block of huge data. The old image
// is freed only when the new one is complete.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "base/value/errors.h"
#include "platform/choose.h"
#include "platform/compoundfile.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/language.h"
#include "util/messages.h"

namespace activex {
namespace {

// A player of media that can't be saved on one version of the system.
bool isKnownNotToSave(const Site& site)
{
    constexpr uint32_t itsVersion = 6;
    OSVERSIONINFO version;
    return site.isOfClass(GuidOfText("{22D6F312-B0F6-11D0-94AB-0080C74C7E95}")) && GetVersionEx(&version)
        && version.dwMajorVersion == itsVersion;
}

HRESULT saveAsStream(IPersistStreamInit& object, IStorage& storage)
{
    ComPtr<IStream> stream;
    HRESULT result = storage.OpenStream(contentsName, stream.put());
    if (result == STG_E_FILENOTFOUND)
        result = storage.CreateStream(contentsName, STGM_CREATE, stream.put());
    if (FAILED(result))
        return result;
    if (uint64_t size; SUCCEEDED(object.GetSizeMax(&size)))
        stream->SetSize(size);
    result = object.Save(stream.get(), true);
    return FAILED(result) ? result : stream->Commit();
}

HRESULT saveAsStorage(IPersistStorage& object, IStorage& storage)
{
    const HRESULT result = OleSave(&object, &storage, true);
    object.SaveCompleted(nullptr);
    return FAILED(result) && result != OLE_E_BLANK ? result : storage.Commit();
}

}

Result<std::vector<std::byte>> readImage(OP object)
{
    const OCXOBJDATA& data = controlDataOf(object);
    if (data.imageSize == 0)
        return std::vector<std::byte>();
    TRY_SET(const uint32_t stored, ask(host::VLHugeGetData, object, data.imageId, nullptr, 0, 0));
    if (stored < data.imageSize)
        return Status::Damaged;
    std::vector<std::byte> image(data.imageSize);
    TRY(ask(host::VLHugeGetData, object, data.imageId, image.data(), data.imageSize, 0));
    return image;
}

Status replaceImage(OP object, std::span<const std::byte> image)
{
    const auto size = uint32_t(image.size());
    TRY_SET(const uint16_t id, ask(host::VLHugeAlloc, object, size, 0));
    if (const auto written = ask(host::VLHugeSetData, object, id, image.data(), size, 0); !written) {
        (void)ask(host::VLHugeFree, object, id, 0);
        return written.status();
    }
    freeImage(object);
    controlDataOf(object).imageId = id;
    controlDataOf(object).imageSize = size;
    host::VLObjTouch(object, 0);
    return Status::Ok;
}

void freeImage(OP object)
{
    OCXOBJDATA& data = controlDataOf(object);
    if (data.imageId)
        (void)ask(host::VLHugeFree, object, data.imageId, 0);
    data.forgetImage();
}

// A reader's doings are not saved over what the author has left. A control that was made for him has no other author,
// until the program ends.
bool Site::isSavedWithBook()
{
    return !isEmpty() && storage_ && (isServer() || isAuthorMode() || isMadeForReader(record_));
}

Status Site::saveIntoStorage()
{
    const ComPtr<IStorage> storage = storage_;
    const auto byStream = as<IPersistStreamInit>();
    const auto byStorage = as<IPersistStorage>();
    const HRESULT result = GuardedCall([&] {
        return byStream ? saveAsStream(*byStream, *storage) : byStorage ? saveAsStorage(*byStorage, *storage) : E_FAIL;
    });
    error.SetCode(FAILED(result) && result != E_NOTIMPL ? Failure::InObject : Failure::None);
    if (result != E_NOTIMPL || !isKnownNotToSave(*this))
        return FAILED(result) ? Status::Failed : Status::Ok;
    if (ENVPACKET* const packet = error.GetEnvironment(view_)) {
        packet->severity = SeverityNumber;
        packet->code = uint16_t(Status::CannotCopyObject);
    }
    return Status::CannotCopyObject;
}

Status Site::save()
{
    if (!isSavedWithBook())
        return Status::Ok;
    TRY(saveIntoStorage());
    std::vector<std::byte> image;
    if (!record_ || FAILED(StgBytes(storage_.get(), &image)))
        return Status::Failed;
    // Looking at a book doesn't change it.
    if (const auto old = readImage(record_); !old || *old != image)
        TRY(replaceImage(record_, image));
    return Status::Ok;
}

Status Site::saveOrReport()
{
    const Status saved = save();
    isFailureKnown_ = saved != Status::Ok;
    if (saved == Status::Failed)
        error.ReportForSite(nullptr, view_ ? view_ : host::VLCurrentCDBID(0));
    return saved;
}

void Site::saveOrTell()
{
    const Status saved = save();
    const std::string reason = saved == Status::Failed ? error.GetMessageText() : messageText(uint32_t(saved));
    if (std::exchange(isFailureKnown_, saved != Status::Ok) || saved == Status::Ok || reason.empty())
        return;
    const std::string text = Format("The changes to this %s could not be kept.\n%s",
                                    typeDescriptor() ? typeDescriptor()->name : "object", reason);
    MessageBox(0, text.c_str(), localizedString(captionText).c_str(), MB_TASKMODAL | MB_ICONEXCLAMATION);
}

// In a view, the image can wait for a save or for the leaving; outside one, the page may be let go at any time.
Status Site::noteChange()
{
    if (!isSavedWithBook())
        return Status::Ok;
    isFailureKnown_ = false;
    return ensureControlState(record_).views.empty() ? saveOrReport() : Status::Ok;
}

}
