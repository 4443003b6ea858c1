// The resource manager as other programs see it: they connect, open a book by its path, and send
// a few requests of their own.

#include "base/display/resourceclients.h"

#include "base/display/inner/resources.h"
#include "base/display/resourceproperties.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/objectvalues.h"
#include "base/value/heap.h"
#include "common/guards.h"

namespace base {

// Serves programs that connect from outside by giving each an instance and a value heap, which
// ResMgrConnect creates and ResMgrDisconnect gives back. Books are opened through the client's
// instance but afterwards addressed by number alone. Requests go through ResMgrSendMsg to serve,
// which picks the function for the request and leaves a status. That status is turned into a
// FilterError by ResMgrStatusCode, as are those of the other calls by way of codeOf.
struct ResourceClient {
    CDBID instance = 0;
    VALUEHEAP* heap = nullptr;
};

namespace {

constexpr uint8_t withoutImages = 3;

// Three kinds of shortage become the same NoMemory. A status that isn't listed is reported as
// Cancelled.
constexpr std::pair<Status, FilterError> statusCodes[] = {
    {Status::Ok, FilterError::None},
    {Status::DiskFull, FilterError::DiskFull},
    {Status::NoMemory, FilterError::NoMemory},
    {Status::TableFull, FilterError::NoMemory},
    {Status::NoDrawingMemory, FilterError::NoMemory},
    {Status::NoPenOrPattern, FilterError::NoDrawingObject},
    {Status::NotFound, FilterError::NotFound},
    {Status::BadPath, FilterError::FileNotFound},
    {Status::BadResource, FilterError::NotThisKind},
};

// A client keeps no values.
ARG markNothing(uint32_t, ARG, ARG) { return 0; }

// Runs the work, drops its value and keeps the status as a code.
FilterError codeOf(auto work)
{
    STATUS status = 0;
    answer(&status, work);
    return ResMgrStatusCode(status);
}

ARG add(STATUS* status, const RESMSG& request)
{
    const ResourceDataSource source{.block = HGLOBAL(request.first)};
    RESREF added;
    ResMgrImport(status, &added, request.book, request.type, pointerIn<const char>(request.second),
                 ResourceSource::BlockOrFile, toArg(&source));
    // The status is the low word and the id the high one: id 5 with status 0 gives 0x00050000.
    return MAKELONG(*status, added.id);
}

ARG serve(STATUS* status, RESMSG& request)
{
    const RESREF resource{request.type, request.id, request.book};
    switch (ClientRequest(request.request)) {
    case ClientRequest::Add:
        return add(status, request);
    case ClientRequest::Extract:
        return ResMgrExtract(status, request.type, request.id, request.book);
    case ClientRequest::Replace:
        // The block in the source is used up even if the replacement fails, so the client must not
        // free it afterwards.
        answer(status, [&] { return ResMgrReplace(&resource, pointerIn<const ResourceDataSource>(request.first)); });
        return *status == 0;
    case ClientRequest::Enumerate:
        return ResMgrEnum(status, request.type, request.book, reinterpret_cast<ResMgrEnumCallback>(request.first),
                          pointerIn<void>(request.second), 0);
    case ClientRequest::Render: {
        // Clients number their requests differently from ResourceRequest, though both stand in the
        // same field. The client's own number is put back after the call.
        const Replaced meant(request.request, ResourceRequest::Render);
        return ResMgrSendMessage(status, &request);
    }
    case ClientRequest::GetName:
        return ResMgrGetName(status, pointerIn<char>(request.first), clientNameSize, request.type, request.id,
                             request.book);
    case ClientRequest::SetName:
        ResMgrSetName(status, pointerIn<const char>(request.first), request.type, request.id, request.book);
        return *status == 0;
    }
    // Status is still 0 here, so the result must be set directly, or ResMgrSendMsg would report
    // success.
    request.result = FilterError::NotHandled;
    return 0;
}

}

FilterError ResMgrConnect(ResourceClient** client)
{
    *client = nullptr;
    return codeOf([&]() -> Result<void> {
        TRY(ask(CdbInit));
        auto made = std::make_unique<ResourceClient>();
        TRY_SET(made->instance, ask(CdbCreateInstance, ResMgrClientProc, 0, withoutImages));
        made->heap = HeapRegister(markNothing);
        if (!made->heap) {
            (void)ask(CdbDestroyInstance, made->instance);
            return Status::NoMemory;
        }
        *client = made.release();
        return {};
    });
}

FilterError ResMgrDisconnect(ResourceClient* client)
{
    const std::unique_ptr<ResourceClient> ending(client);
    // Guards run in reverse order after the instance has been destroyed: the heap is deregistered,
    // then the client is freed. This one still reads client, so it must be declared after ending.
    const AtExit deregister([&] { HeapDeregister(client->heap); });
    return codeOf([&] { return ask(CdbDestroyInstance, client->instance); });
}

FilterError ResMgrOpenBook(ResourceClient* client, const char* path, uint16_t* book)
{
    *book = 0;
    return codeOf([&]() -> Result<void> {
        // The reference is kept on success and holds until ResMgrCloseBook gives it back.
        TRY_SET(const VALUE reference, ask(CdbCreateBookRef, client->instance, path));
        *book = bookEntryOf(reference)->number;
        return {};
    });
}

FilterError ResMgrCloseBook(uint16_t book, SaveBookCallback askToSave)
{
    return codeOf([&]() -> Result<int> {
        // Opened just to check that the number names a book, before its reference is given up.
        TRY(ask(ResMgrOpenBookFile, book));
        CdbDerefVALUE(bookOfResource({.book = book}));
        return ask(CdbClearBookRefs, askToSave);
    });
}

ARG ResMgrSendMsg(RESMSG* request)
{
    STATUS status = 0;
    // None means that serve has set no code of its own; the status then decides.
    request->result = FilterError::None;
    const ARG result = serve(&status, *request);
    if (request->result == FilterError::None)
        request->result = ResMgrStatusCode(status);
    return result;
}

FilterError ResMgrStatusCode(STATUS status)
{
    for (const auto& [known, code] : statusCodes)
        if (status == known)
            return code;
    return FilterError::Cancelled;
}

}
