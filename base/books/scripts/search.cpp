// The search for the handler that answers a message: in the object's own script, then in its
// shared one, and so on upwards through groups, page, background and book to the system books.
//
// On the first layer that the message reaches it finds who else wants to hear of it.

#include "base/model/scripthandlers.h"

#include "base/books/inner/scripts.h"
#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/model/loaded.h"
#include "base/tables/objectclass.h"
#include "base/value/value.h"
#include "generated/scriptmessage.h"
#include "platform/letters.h"

using pcode::CompiledBlockView;

namespace base {
namespace {

// The header of a compiled block has a mask with one bit for each of the messages 1 to 31. Others
// have no bit and must be looked for in the index.
constexpr uint16_t lastMaskedMessage = 31;

// More than any book has, whose owners don't lead in a circle.
constexpr int mostLevels = 64;

// A handler as it lies in its block, and its position in the index. The bytes belong to the block.
struct FoundHandler {
    Handler handler;
    uint16_t index;
};
using Found = Result<std::optional<FoundHandler>>;

// Goes from the cheapest test to the dearest: mask, hash, then category and name. The first
// handler that fits wins. Nothing found is an empty optional, not a failure.
Found findInBlock(Bytes block, MSGPACKET& packet)
{
    const Result<CompiledBlockView> view = CompiledBlockView::checkIndex(block);
    // The version is the first number of the block. It is noted in the packet before the status
    // ends the search, so that the caller can tell which version it met.
    if (view.status() == Status::ScriptTooOld)
        packet.oldVersion = loadNumber<uint16_t>(block.data());
    TRY(view);
    const auto number = uint16_t(packet.symbol);
    // Message 5 is tested by bit 4. If that is clear, the script has no handler for it and the
    // index needn't be read.
    if (number >= 1 && number <= lastMaskedMessage && !(view->header().messageMask >> (number - 1) & 1))
        return {std::nullopt};
    // For some names the hash is no proof. Then every handler is compared by name, whatever its
    // hash.
    const bool anyHash = !HashTellsName(packet.name);
    for (uint16_t n = 0; n < view->handlerCount(); n++) {
        if (view->nameHash(n) != packet.nameHash && !anyHash)
            continue;
        // Checked only when the hash lets it through, so damage in a handler that is passed over
        // doesn't stop the search.
        TRY_SET(const Handler handler, view->checkedHandler(n));
        // The same name may occur in several categories, such as one handler that gets a property
        // and one that sets it.
        if (handler.header.kind == packet.category && sameName(handler.name.data(), packet.name))
            return {FoundHandler{handler, n}};
    }
    return {std::nullopt};
}

// True: the answer has the handler, though not yet its owner.
Result<bool> answerFromBlock(Bytes block, ObjFile file, MSGPACKET& packet, HandlerAnswer& answer)
{
    TRY_SET(const std::optional<FoundHandler> found, findInBlock(block, packet));
    if (!found)
        return false;
    // The address is that of the kept copy, not of the block, which may go when the script is
    // released.
    TRY_SET(answer.code, runnableCode(found->handler.bytes, BookFindByNumber(file)));
    answer.index = found->index;
    answer.sourceStart = found->handler.header.sourceStart;
    answer.sourceLength = found->handler.header.sourceLength;
    return true;
}

// Asks one script of one object. No code there is the answer false.
Result<bool> answerFromScript(VALUE object, OP record, ScriptPlace place, MSGPACKET& packet, HandlerAnswer& answer)
{
    // Set before loading and left as it is, because noteOwner learns from it which script was
    // asked last.
    packet.ownScript = place.storage != ScriptStorage::Shared;
    TRY_SET(const StoredScript script, loadScriptToRun(object, record, place));
    return script.hasCode() ? answerFromBlock(script.compiled, fileOfRecord(record), packet, answer) : false;
}

// Fills the packet from a fresh or a cached answer alike, so every field is written, also when
// nobody answered.
void tell(const HandlerAnswer& answer, MSGPACKET& packet)
{
    packet.handlerOwner = *answer.owner;
    packet.code = answer.code;
    // Code 0 means that no handler was found. search returns this flag as its result.
    packet.codeValid = answer.code != 0;
    packet.handlerKind = answer.kind;
    packet.handlerIndex = answer.index;
    packet.sourceOffset = answer.sourceStart;
    packet.sourceLength = answer.sourceLength;
    packet.levelClass = answer.levelClass;
    packet.levelRecord = answer.levelRecord;
    packet.layerClass = answer.layerClass;
    packet.layerId = answer.layerId;
    packet.levelViewer = answer.levelClass == ObjectClass::Viewer ? *answer.owner : noValue;
    packet.cacheWord = answer.hasListeners;
}

// Whether a message that was sent to this object passes a page on its way up.
bool liesOnPage(VALUE object)
{
    const LAYERENTRY* const layer = layerEntryOf(object);
    return layer && layer->isPage();
}

// One search for one packet. run walks up from searchFrom, then asks the system books if still
// needed; askLevel asks the scripts of one object and noteOwner completes the answer. An object of
// this class is used once, since run moves its answer out.
class Search {
public:
    explicit Search(MSGPACKET& packet) : packet_(packet), skipsOwnScript_(packet.sharedScriptFirst) {}

    Result<HandlerAnswer> run()
    {
        const SavedContext context;
        // An empty start goes straight to the system books.
        if (packet_.searchFrom != emptyValue)
            TRY(walkFrom(packet_.searchFrom));
        if (packet_.mode == SearchUpward && !answer_.owner)
            TRY(askSystemBooks());
        // A page that forwards the message has told them already.
        if (!startsBehindPage() && !startsAmidLayer())
            packet_.event = listeners_.release();
        return std::move(answer_);
    }

private:
    // In this case and the next the packet gets no listeners, and the record that was found is
    // freed with the search. The answer's hasListeners stays set all the same.
    bool startsAmidLayer() const { return packet_.sharedScriptFirst && kindOf(packet_.searchFrom) == KindCdbLayer; }

    bool startsBehindPage() const
    {
        return classOfReference(packet_.searchFrom) == ObjectClass::Background && liesOnPage(packet_.target);
    }

    // Asks the start and then parent after parent. It ends at a handler or at a book, and in any
    // mode but SearchUpward after the first level. Ending without an owner is Ok.
    Status walkFrom(VALUE start)
    {
        Reference level(CdbRefVALUE(start));
        for (int levels = 0; levels < mostLevels; levels++) {
            TRY(askLevel(level));
            if (answer_.owner || packet_.mode != SearchUpward || kindOf(*level) == KindCdbBook)
                return Status::Ok;
            // Only the first level may have its own script skipped.
            skipsOwnScript_ = false;
            TRY_SET(level, askReference(CdbParentVALUE, *level));
        }
        // 64 levels without reaching a book: the owners must lead in a circle.
        return Status::Damaged;
    }

    Status askSystemBooks()
    {
        // May still be set here: walkFrom leaves it so when it ends on its first level, and
        // doesn't run at all for an empty start.
        skipsOwnScript_ = false;
        // A book that is opened again for this may change the list.
        const std::vector books(packet_.searchList, packet_.searchList + packet_.searchCount);
        for (const VALUE book : books) {
            TRY(askLevel(Reference(CdbRefVALUE(book))));
            if (answer_.owner) {
                // A handler from the shared script of a system book keeps that kind.
                if (answer_.kind != HandlerInSharedScript)
                    answer_.kind = HandlerInSystemBook;
                break;
            }
        }
        return Status::Ok;
    }

    // The own script comes before the shared one. The record stays locked until the end, since a
    // small script is read in place and noteOwner still needs the record.
    Status askLevel(const Reference& level)
    {
        const OP unlocked = CdbObjectOfVALUEex(*level);
        if (!unlocked)
            return Status::NotFound;
        TRY_SET(const RecordLock record, lockNear(unlocked, nearOffsetOf(unlocked)));
        // Before the scripts are asked, so listeners are found even if this layer itself has the
        // handler.
        if (kindOf(*level) == KindCdbLayer)
            TRY(reachLayer(*level));

        // A damaged script answers nothing, nor does one whose version nobody knows. Those above it still do, and the
        // system: else the user couldn't even leave.
        const auto askScript = [&](ScriptPlace place) {
            const Result<bool> found = answerFromScript(*level, record.op(), place, packet_, answer_);
            const bool isDamaged = found.status() == Status::Damaged || found.status() == Status::NotABook;
            return isDamaged ? Result(false) : found;
        };
        Result<bool> found = false;
        if (!skipsOwnScript_)
            found = askScript(ownScriptOf(record.op()));
        // Reached only if the own script gave no answer and no error. One that is too old ends the
        // search here, instead of letting a shared script answer in its place.
        if (found && !*found)
            found = askScript(sharedScriptPlace);
        // Names the object whose script has to be compiled again. The packet gets a count of its
        // own.
        if (found.status() == Status::ScriptTooOld)
            packet_.handlerOwner = CdbRefVALUE(*level);
        if (found && *found)
            noteOwner(level, record.op());
        return found.status();
    }

    Status reachLayer(VALUE layer)
    {
        // The flag is set by the first layer, whatever the other conditions say. On the way from a
        // page to its background only the page is looked at.
        if (std::exchange(reachedLayer_, true) || packet_.category != MessageHandle || packet_.mode != SearchUpward)
            return Status::Ok;
        TRY_SET(listeners_, findListeners(layer, packet_));
        answer_.hasListeners = listeners_ != nullptr;
        return Status::Ok;
    }

    // Must follow directly on the script that answered, as packet_.ownScript tells which one that
    // was.
    void noteOwner(const Reference& owner, OP record)
    {
        answer_.owner = owner;
        answer_.kind = packet_.ownScript ? HandlerInHierarchy : HandlerInSharedScript;
        answer_.levelClass = classOf(record);
        answer_.levelRecord = handleOfRecord(record);
        if (const LAYERENTRY* const layer = layerEntryOf(*owner)) {
            answer_.layerClass = layer->layerClass();
            answer_.layerId = layer->id;
        }
        const auto shared = packet_.ownScript ? std::nullopt : sharedScriptOf(record);
        // Code with breakpoints takes the place of the plain copy. Without any the result is 0 and
        // the address from runnableCode stays.
        if (const Addr32 withBreaks = codeWithBreaks(*owner, shared, answer_.sourceStart))
            answer_.code = withBreaks;
    }

    MSGPACKET& packet_;
    bool skipsOwnScript_;
    bool reachedLayer_ = false;
    HandlerAnswer answer_;
    // Owned here until run gives it to the packet.
    std::unique_ptr<NotificationRecord> listeners_;
};

// A name that nobody knows ends in an error, and is seldom sent twice.
bool isWorthKeeping(const HandlerAnswer& answer, const MSGPACKET& packet)
{
    // A plain message without a symbol doesn't count. If nobody answers it, it isn't kept.
    const bool comesAgain =
        packet.symbol != ScriptMessage::None || packet.category == MessageGet || packet.category == MessageSet;
    return answer.owner || (packet.mode == SearchUpward && comesAgain && !answer.hasListeners);
}

// Returns 1 if there is code to run, else 0. The cache serves only the modes SearchUpward and
// SearchReported.
Result<int> search(MSGPACKET& packet)
{
    const bool usesCache = packet.mode == SearchUpward || packet.mode == SearchReported;
    const HandlerAnswer* const known = usesCache ? findCachedAnswer(packet) : nullptr;
    // An answer with listeners can't be reused whole: their record is handed over with each
    // packet, so it has to be made anew by a search.
    if (known && !known->hasListeners) {
        tell(*known, packet);
        return packet.codeValid;
    }
    // Read before the search, which may itself change the cache. If the number differs afterwards,
    // the known entry may be gone, and the answer is entered again.
    const uint32_t generation = handlerGeneration;
    TRY_SET(HandlerAnswer answer, Search(packet).run());
    // The caller only asks whether its code is still the one that answers. If not, the answer
    // isn't written into the packet.
    if (packet.mode == SearchKnownCode && answer.code != packet.code)
        return 0;
    // Before the answer is moved into the cache.
    tell(answer, packet);
    const bool isStillKnown = known && generation == handlerGeneration;
    // The entry has the only count of an owner above the object.
    if (usesCache && !isStillKnown && isWorthKeeping(answer, packet))
        cacheAnswer(packet, std::move(answer));
    return packet.codeValid;
}

// For a block that was given directly: there is no owner, and the kind is that of a shared script.
// The packet is filled even if nothing was found, which clears its code.
Result<int> tellIfFound(Result<bool> found, HandlerAnswer& answer, MSGPACKET& packet)
{
    TRY(found);
    answer.kind = HandlerInSharedScript;
    tell(answer, packet);
    return *found;
}

}

int CdbScriptSearch(STATUS* status, uint16_t, MSGPACKET* packet)
{
    return answer(status, [&] { return search(*packet); });
}

// Looks through this one block, without hierarchy or cache. The book of the store's current
// context decides in which folder the code is copied.
Result<int> findScriptHandler(MSGPACKET* packet, std::span<const std::byte> block)
{
    HandlerAnswer found;
    return tellIfFound(answerFromBlock(block, storeContext.file, *packet, found), found, *packet);
}

}
