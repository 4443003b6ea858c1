// Books, layers, objects and resources by their path, number, id or name. What the store
// answers with a status becomes the script error that names what was sought.

#include "base/store/inner/references.h"

#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/pagerequests.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "base/tables/objectclass.h"
#include "base/value/kinds.h"
#include "base/value/textcompare.h"
#include "common/records.h"
#include "common/urls.h"
#include "generated/scripterror.h"
#include "platform/text.h"
#include "util/names.h"

namespace base {
namespace {

// What a value of kind 25 has in the heap.
struct ResourceValue : RESREF {
    // The order here is that of the bytes in the heap. newResource writes them and resourceIn
    // reads them by this one layout.
    static constexpr void layout(auto& bytes, auto& r) { bytes.fields(r.type, r.id, r.book, r.data); }
};
// A field of another width in RESREF would change what every value of this kind takes up in the
// heap; this stops the build first.
static_assert(storedSize<ResourceValue>() == 10);

// The empty reference lets a search end with return fail(...). handOver and slotFor then turn it
// into the answer 0.
Reference fail(ENVPACKET* packet, ErrorCode error, ErrorArgument argument = {})
{
    CDBsetPLErr(packet, SeverityNumber, error, argument);
    return {};
}

// Those whose key is itself a text. NameInBackground is left out, since its key points to a
// PageOfBackground that holds the name.
bool isByName(PageBy by) { return by == PageBy::Name || by == PageBy::BackgroundName; }

struct Complaint {
    ScriptError error;
    ErrorArgument argument;
};

// The key means something else for each way of searching, so the cases must match what the caller
// passed: a number, a text or a PageOfBackground.
Complaint missingPage(PageBy by, ARG key)
{
    switch (by) {
    case PageBy::Index:
    case PageBy::NextOfBackground:
    case PageBy::PreviousOfBackground:
        // Keys count from 0 and scripts from 1: key 4 is reported as page 5. It is widened before
        // the addition.
        return {ScriptError::NoPageNumber, int64_t{key} + 1};
    case PageBy::IndexInBackground:
        return {ScriptError::NoPageNumber, pointerIn<PageOfBackground>(key)->index + 1};
    case PageBy::Name:
        return {ScriptError::NoPageNamed, pointerIn<const char>(key)};
    case PageBy::NameInBackground:
        return {ScriptError::NoPageNamed, pointerIn<PageOfBackground>(key)->name};
    case PageBy::BackgroundName:
        return {ScriptError::NoBackgroundNamed, pointerIn<const char>(key)};
    case PageBy::BackgroundId:
        return {ScriptError::NoBackgroundId, uint32_t(key)};
    default:
        return {ScriptError::NoPageId, uint32_t(key)};
    }
}

Result<Reference> askPage(VALUE book, PageBy by, ARG key)
{
    // Keeps indexes that no page can have from the store, unknownIndex among them. The text "-2"
    // gives the key -3 and is answered here with NotFound.
    if (by == PageBy::Index && (key < 0 || key >= unknownIndex))
        return Status::NotFound;
    return askReference(CdbCreatePageRef, book, by, key);
}

Reference findLayer(ENVPACKET* packet, VALUE book, ObjectClass layerClass, PageBy by, ARG key)
{
    // These ways read the key as a text below, so a null one has to be refused first.
    if (isByName(by) && !key)
        return fail(packet, ScriptError::BadObjectReference);
    // A page's name may be its number: "12" is first sought as the page with index 11, and by name
    // only if that fails. 0 means that there is no number to try.
    const int32_t number =
        layerClass == ObjectClass::Page && by == PageBy::Name ? VALUEatol(pointerIn<const char>(key)) : 0;
    if (number != 0)
        if (Result<Reference> page = askPage(referenceIn(packet, book), PageBy::Index, ARG{number} - 1))
            return std::move(*page);

    Result<Reference> layer = askPage(referenceIn(packet, book), by, key);
    // Neither the number nor the name was found. The error names the number, as the script most
    // likely meant that.
    if (number != 0 && layer.status() == Status::NotFound)
        return fail(packet, ScriptError::NoPageNumber, int64_t{number});
    // The search has found a page, and the background is taken from it. If that fails, its status
    // goes through the same complaint below.
    if (layer && layerClass == ObjectClass::Background)
        layer = askReference(CdbCreateBkgndRef, **layer);
    if (layer)
        return std::move(*layer);
    const Complaint missing = missingPage(by, key);
    // Only NotFound becomes the error for what was sought. Any other status is passed on as the
    // error itself, with the same argument.
    return fail(packet, layer.status() == Status::NotFound ? ErrorCode(missing.error) : layer.status(),
                missing.argument);
}

Reference findObject(ENVPACKET* packet, VALUE container, ObjectClass objectClass, ObjectBy by, ARG key)
{
    Result<Reference> object = askReference(CdbCreateGraphicRef, referenceIn(packet, container), objectClass, by, key);
    if (object)
        return std::move(*object);
    const bool byName = by == ObjectBy::Name, isOfOtherClass = object.status() == Status::WrongKind;
    // The id exists but belongs to an object of another class, so the message names the class that
    // was asked for. By name the same status counts as not found.
    if (isOfOtherClass && !byName)
        return fail(packet, ScriptError::IdOfOtherClass, symbolName(SYM_CLASSES, uint16_t(objectClass)).c_str());
    // A null name is reported as an empty one.
    const ErrorArgument sought = byName ? ErrorArgument(key ? pointerIn<const char>(key) : "") : uint32_t(key);
    if (object.status() != Status::NotFound && !isOfOtherClass)
        return fail(packet, object.status(), sought);
    return fail(packet, byName ? ScriptError::NoObjectNamed : ScriptError::BadObjectReference, sought);
}

int handOver(VALUE* out, Reference reference)
{
    *out = reference.release();
    // The count has gone to the caller with the value. An empty reference leaves noValue, and so
    // the answer is 0.
    return *out != noValue;
}

int refuseResource(ENVPACKET* packet, ResourceType type, ResourceBy by, ARG key)
{
    std::string text = symbolName(SYM_RESOURCES, uint16_t(type));
    // With a word for the type the text goes on with the name, or with the id as in " id 7".
    // Without one it stays empty, and the key isn't mentioned.
    if (!text.empty())
        text += by == ResourceBy::Name ? Format(" %s", key ? pointerIn<const char>(key) : "")
                                       : Format(" id %u", uint32_t(key));
    CDBsetPLErr(packet, SeverityText, ScriptError::NotAResource, text.c_str());
    return 0;
}

}

VALUE referenceIn(ENVPACKET* packet, VALUE value)
{
    // A slot is replaced by the reference it holds, without a count of its own. Other values come
    // back unchanged, so callers may pass either.
    if (kindOf(value) >= KindBook && kindOf(value) <= KindGraphic)
        HeapValueToCdbValue(packet->heap, value, &value);
    return value;
}

RESREF resourceIn(ENVPACKET* packet, VALUE resource)
{
    // A copy, which stays good when the heap changes. The size always fits, as newResource writes
    // the same layout.
    return *readRecord<ResourceValue>({inHeap(packet, resource), storedSize<ResourceValue>()});
}

int slotFor(ENVPACKET* packet, VALUE* out, const Reference& reference)
{
    *out = noValue;
    // The slot keeps its own count, so the caller's reference still gives back its own when it
    // goes. Without a reference, noValue stays.
    return reference && VALUEfromCDBvalue(packet, out, *reference);
}

// The value has only the number of the book, which is no longer the book's once its entry has gone.
int newResource(ENVPACKET* packet, VALUE* out, uint16_t frame, const RESREF& resource)
{
    // The first value that names a book takes a reference on its entry, so that the number stays
    // the book's. The flag makes it one per entry, however many values and copies follow.
    if (BookEntry* const book = bookEntryOf(bookOfResource(resource)); book && !book->isNamedByValues) {
        book->isNamedByValues = true;
        BookNewRefVALUE(book);
    }
    const std::vector<std::byte> bytes = writeRecord(ResourceValue{resource});
    return newObject(packet, out, frame, KindResource, bytes.data(), uint32_t(bytes.size()));
}

Reference openBook(ENVPACKET* packet, CDBID instance, const char* path)
{
    // An empty path counts as none, and so means the book of the instance.
    const char* const named = path && *path ? path : nullptr;
    Result<Reference> book = askReference(CdbCreateBookRef, instance, named);
    // When room runs short, references to books are cleared and the opening is tried once more.
    // The status of the clearing doesn't matter, as the second try shows whether it helped.
    if (isShortOfRoom(book.status())) {
        STATUS ignored;
        CdbClearBookRefs(&ignored, nullptr);
        book = askReference(CdbCreateBookRef, instance, named);
    }
    if (book)
        return std::move(*book);
    // BadArgument becomes NotABook; other statuses are the error themselves. The path goes through
    // withoutLogin before it is shown in a message.
    return fail(packet, book.status() == Status::BadArgument ? ErrorCode(ScriptError::NotABook) : book.status(),
                withoutLogin(named ? named : "").c_str());
}

int CDBValueNewBookRef(ENVPACKET* packet, VALUE* out, const char* path)
{
    return handOver(out, openBook(packet, packet->instance, path));
}

int CDBValueNewLayerRef(ENVPACKET* packet, VALUE* out, VALUE book, ObjectClass layerClass, PageBy by, ARG key)
{
    return handOver(out, findLayer(packet, book, layerClass, by, key));
}

int CDBValueNewGraphicRef(ENVPACKET* packet, VALUE* out, VALUE container, ObjectClass objectClass, ObjectBy by, ARG key)
{
    return handOver(out, findObject(packet, container, objectClass, by, key));
}

int VALUEnewBOOK(ENVPACKET* packet, VALUE* out, const char* path)
{
    return slotFor(packet, out, openBook(packet, packet->instance, path));
}

int VALUEnewLAYER(ENVPACKET* packet, VALUE* out, VALUE book, ObjectClass layerClass, PageBy by, ARG key)
{
    // A failure in slotFor leaves noValue, and layers promise emptyValue, so it is replaced
    // afterwards.
    if (slotFor(packet, out, findLayer(packet, book, layerClass, by, key)))
        return 1;
    *out = emptyValue;
    return 0;
}

int VALUEnewLAYEREx(uint16_t instance, ENVPACKET* packet, VALUE* out, VALUE book, ObjectClass layerClass, PageBy by,
                    ARG key)
{
    *out = emptyValue;
    // The context is entered before the search, as a search without a book depends on it. If that
    // fails, out already holds emptyValue.
    if (const Result<void> entered = enterContext(instance); !entered) {
        CDBsetPLErr(packet, SeverityNumber, entered.status());
        return 0;
    }
    return VALUEnewLAYER(packet, out, book, layerClass, by, key);
}

int VALUEnewGRAPHIC(ENVPACKET* packet, VALUE* out, VALUE container, ObjectClass objectClass, ObjectBy by, ARG key)
{
    // A missing container is refused here, before the store is asked.
    return slotFor(packet, out,
                   container == noValue ? fail(packet, ScriptError::BadObjectReference)
                                        : findObject(packet, container, objectClass, by, key));
}

int VALUEnewRESOURCE(ENVPACKET* packet, VALUE* out, VALUE book, ResourceType type, ResourceBy by, ARG key)
{
    *out = noValue;
    // The key is already a complete RESREF, so neither the book nor its resources are searched.
    if (by == ResourceBy::Record)
        return newResource(packet, out, packet->frame, *pointerIn<const RESREF>(key));
    const BookEntry* const entry = bookEntryOf(referenceIn(packet, book));
    RESREF found;
    // A book that isn't known and a resource that isn't in it end in the same error.
    if (!entry || !ResMgrLookup(entry->number, &found, type, by, key))
        return refuseResource(packet, type, by, key);
    return newResource(packet, out, packet->frame, found);
}

int VALUEfromCDBvalue(ENVPACKET* packet, VALUE* out, VALUE reference)
{
    *out = reference;
    // Values that are no references of the store pass through with the answer 1. So 0 always means
    // that the heap had no slot to give.
    if (kindOf(reference) < KindCdbBook || kindOf(reference) > KindCdbGraphic
        || HeapFindCDBValue(packet->heap, packet->frame, reference, out))
        return 1;
    CDBsetPLErr(packet, SeverityNumber, ScriptError::NoMemory);
    return 0;
}

uint8_t VALUEobjRefToCdbValue(ENVPACKET* packet, VALUE* value)
{
    *value = referenceIn(packet, *value);
    // Classes up to 255 arrive whole. A larger one is cut: 300 becomes 44.
    return uint8_t(classOfReference(*value));
}

VALUE bookOfResource(const RESREF& resource)
{
    // The same form as other references: the class in the upper half, the number of the entry in
    // the lower. Book entry 5 gives 0x10005 below the kind.
    return makeValue(KindCdbBook, uint32_t(ObjectClass::Book) << 16 | resource.book);
}

RESREF resourceOfValue(ENVPACKET* packet, VALUE resource)
{
    const RESREF held = resourceIn(packet, resource);
    // A refusal gives an empty RESREF, so callers have to look for the error in the packet before
    // they use it.
    if (bookTrust.mayScriptAsk(bookOfResource(held)))
        return held;
    CDBsetPLErr(packet, SeverityNumber, ScriptError::NotForRemoteBook);
    return {};
}

}
