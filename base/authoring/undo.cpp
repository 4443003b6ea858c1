// The undo log of a thread: adding entries, playing them back, throwing them away. What
// entries hold: undostates.cpp and undoorder.cpp.
//
// Between calls:
// - A log is about the page and background that its thread shows, and their book.
// - Others may change these meanwhile. So an entry is played back only when what it
//   names is still there, under the same id.

#include "base/authoring/inner/authoring.h"

#include "base/model/handlers.h"
#include "base/model/viewer.h"
#include "base/store/textsteps.h"
#include "base/tables/classkinds.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"

namespace base {
namespace {

// One switch for all threads. While it is on, nothing is recorded or played back, and groups are
// neither begun nor ended; a log can still be flushed.
bool suspended = false;

// Null when there is no thread to record for, or when it is no longer alive.
THREADREC* threadOrCurrent(THREADREC* given)
{
    THREADREC* const thread = given ? given : storeContext.notingThread();
    return thread && isAlive(thread) ? thread : nullptr;
}

void nameRecord(UNDOENTRY& entry, OP record)
{
    // No record means the book itself, for which the class is enough.
    entry.recordClass = record ? classOf(record) : ObjectClass::Book;
    if (entry.recordClass == ObjectClass::Book)
        return;
    entry.onBackground = classOf(principalOf(record)) == ObjectClass::Background;
    // The object stays 0 for a layer, and recordOf takes that as the layer itself.
    if (isLayer(record))
        return;
    entry.object = nearOffsetOf(record);
    // Goes along with the place, as the place alone may later belong to something else.
    entry.id = entry.recordClass == ObjectClass::Viewer ? viewerOf(record).id : scriptedOf(record).id;
}

// Gives the layer that the thread shows now. The entry itself tells only whether it is the page or
// the background.
OP layerNamedBy(const THREADREC& thread, const UNDOENTRY& entry)
{
    return thread.layer() ? (entry.onBackground ? thread.background : thread.page)->record : nullptr;
}

// Null when it is gone.
OP recordOf(const THREADREC& thread, const UNDOENTRY& entry)
{
    if (!thread.layer() || !thread.book->record)
        return nullptr;
    if (entry.recordClass == ObjectClass::Book)
        return thread.book->record;
    // Viewers are found by their id alone; the place in the entry isn't used.
    if (entry.recordClass == ObjectClass::Viewer) {
        const auto found = sendMessage(thread.book->record, StoreMessage::FindMember, FindBy::Id, entry.id);
        const auto viewer = found ? lockNear(thread.book->viewers, LOWORD(*found)) : found.status();
        return viewer ? viewer->op() : nullptr;
    }
    const OP layer = layerNamedBy(thread, entry);
    if (!layer || entry.object == 0)
        return layer;
    const OP object = scriptedObjectAt(layer, entry.object);
    // The place may have been given to a new object. If a field with id 7 was deleted and a button
    // with id 9 now lies there, class and id differ and the answer is null.
    return object && classOf(object) == entry.recordClass && scriptedOf(object).id == entry.id ? object : nullptr;
}

// True for entries that may hold objects which are no longer in their layer.
bool hasTaken(const UNDOENTRY& entry)
{
    using enum UndoType;
    return entry.type == Cut || entry.type == Clear || entry.type == PasteUndone;
}

void tellState(THREADREC& thread)
{
    if (isAlive(&thread) && thread.layer())
        InstCallThreadClient(&thread, Notice::UndoChanged, thread.undo.state());
}

// The thread is current.
void freeEntry(THREADREC& thread, UNDOENTRY& entry)
{
    // Without a living thread that shows a page there is no layer to discard from, and the data
    // alone is freed.
    if (const OP layer = isAlive(&thread) ? layerNamedBy(thread, entry) : nullptr) {
        // An entry that was played has given back what it held, so it must not be discarded too.
        // playEntries marks it by playing.
        if (auto* const step = dynamic_cast<UndoStep*>(entry.data.get()); step && !entry.playing)
            step->discard(layer, entry);
        else if (const OP record = recordOf(thread, entry);
                 record && isTextStep(entry.type) && isTextClass(entry.recordClass))
            (void)sendMessage(record, StoreMessage::FreeTextUndo, &entry);
    }
    entry.data.reset();
}

// What only the log held was no part of the book.
void freeEntries(THREADREC& thread, std::vector<UNDOENTRY> entries)
{
    if (entries.empty() || !isAlive(&thread) || !thread.book)
        return;
    // freeEntry counts on this.
    const InThread current(thread);
    const KeepUnchanged unchanged(thread.book->file);
    // From the newest to the oldest, as in playing back.
    for (; !entries.empty(); entries.pop_back())
        freeEntry(thread, entries.back());
}

// The log is emptied before the entries are freed, so code that looks at it meanwhile finds none
// of them.
void emptyLog(THREADREC& thread) { freeEntries(thread, std::exchange(thread.undo.entries, {})); }

// Notes both present ends as one entry for the way back, then moves both with recording off.
// Otherwise each setter would add an entry of its own.
Status playEndPoints(THREADREC& thread, OP line, const UNDOENTRY& entry)
{
    TRY_SET(const ARG start, getProperty(line, Property::Vertex, 0, 0));
    TRY_SET(const ARG end, getProperty(line, Property::Vertex, 0, 1));
    TRY(UndoRecordChange(&thread, line, UndoType::LineEndPoints, start, end));
    const WithoutUndo recorded;
    TRY(setProperty(line, Property::Vertex, entry.first, 0));
    return setProperty(line, Property::Vertex, entry.second, 1).status();
}

// The setters record the way back themselves.
Status playEntry(THREADREC& thread, UNDOENTRY& entry)
{
    // What an entry names may be gone. playEntries goes on after this status but not after others.
    const OP record = recordOf(thread, entry);
    if (!record)
        return Status::NotFound;
    if (isTextStep(entry.type))
        return sendMessage(record, StoreMessage::PlayTextUndo, &entry).status();
    if (auto* const step = dynamic_cast<UndoStep*>(entry.data.get()))
        return step->play(thread, record, entry);

    using enum UndoType;
    // From here on Property is a value of UndoType, brought in by the line above, so the
    // properties themselves need the leading colons.
    switch (entry.type) {
    case Bounds:
        return setProperty(record, ::Property::Bounds, entry.first, entry.second).status();
    case Vertex:
        return setProperty(record, ::Property::Vertex, entry.first, entry.second).status();
    case BookSize:
    case BackgroundSize:
        return setProperty(record, ::Property::Size, entry.first, entry.second).status();
    case LineEndPoints:
        return playEndPoints(thread, record, entry);
    case MovePage:
        return sendMessage(record, StoreMessage::MovePage, entry.first, entry.second).status();
    // For these types the second value is the property and the first is what it is set to.
    case Property:
    case BookCaptionShown:
    case BookProperty:
    case BackgroundColor:
    case BackgroundPattern:
    case BackgroundStoreImage:
    case PageStoreImage:
    case ViewerProperty:
        return setProperty(record, ::Property(entry.second), entry.first).status();
    // Other types have nothing to set and count as played.
    default:
        return Status::Ok;
    }
}

// From the newest to the oldest, until one fails. The others stay in the list.
Status playEntries(THREADREC& thread, std::vector<UNDOENTRY>& entries)
{
    // Gathers what the setters record into one group, so that the way back is a single step as
    // well.
    const UndoGroup wayBack(&thread);
    const Replaced recording(changeRecorded, false);
    for (; !entries.empty(); entries.pop_back()) {
        UNDOENTRY& entry = entries.back();
        entry.playing = true;
        const Status played = playEntry(thread, entry);
        // Stays true only after success. For an entry whose record is gone, freeEntry then
        // discards what it holds.
        entry.playing = played == Status::Ok;
        // A script may have deleted what it names: the others are played all the same.
        if (played != Status::Ok && played != Status::NotFound)
            return played;
        // Playing can run other code that ends the thread, so its log isn't touched before this
        // check.
        if (!isAlive(&thread))
            return Status::WrongHandle;
        // The entry just recorded leads the other way: playing an undo gives a redo, and playing
        // that gives an undo again.
        if (!thread.undo.entries.empty())
            thread.undo.entries.back().isRedo = !entry.isRedo;
        freeEntry(thread, entry);
    }
    return Status::Ok;
}

Status playBack(THREADREC& thread)
{
    if (suspended || thread.undo.entries.empty())
        return Status::Ok;
    const InThread current(thread);
    storeContext.undoThread = &thread;
    // The log is moved out below, so mayUndoBringBack can't see its entries during the step. It
    // goes by this pointer instead.
    const Replaced<const THREADREC*> stepping(steppingThread, &thread);
    // Moved out because playing fills the same log with the way back.
    auto entries = std::exchange(thread.undo.entries, {});
    const Status played = playEntries(thread, entries);
    // After a failure neither direction is whole: the entries left over are freed and the way back
    // is flushed.
    if (played != Status::Ok) {
        freeEntries(thread, std::move(entries));
        UndoFlush(&thread);
    }
    const Status painted = syncScreensOfSelection(&thread);
    tellState(thread);
    // An error in playing comes before one in painting.
    return played != Status::Ok ? played : painted;
}

Status run(THREADREC& thread, UndoCommand command)
{
    switch (command) {
    case UndoCommand::Undo:
        TRY(playBack(thread));
        FocusNotifyClient(storeContext.instance);
        break;
    case UndoCommand::Discard:
        UndoFlush(&thread);
        break;
    case UndoCommand::BeginGroup:
        UndoBeginGroup(&thread);
        break;
    case UndoCommand::EndGroup:
        UndoEndGroup(&thread);
        break;
    }
    return Status::Ok;
}

Result<void> recordChange(THREADREC* given, OP record, UndoType type, ARG first, ARG second, OldEntries old)
{
    THREADREC* const thread = recorderOf(given, record);
    // Having nobody to record for is no error: the change goes ahead unrecorded.
    return thread ? addUndoEntry(*thread, record, {.type = type, .first = first, .second = second, .data = {}}, old)
                  : Status::Ok;
}

}

// Set during playBack and null otherwise.
const THREADREC* steppingThread = nullptr;

// Null means that the change isn't to be recorded: undo is suspended or blocked, or the record is
// outside what the thread shows.
THREADREC* recorderOf(THREADREC* given, OP record)
{
    THREADREC* const thread = suspended ? nullptr : threadOrCurrent(given);
    if (!thread || !thread->layer() || thread->undo.blocked)
        return nullptr;
    const OP principal = record ? principalOf(record) : thread->book->record;
    // A viewer counts, but not the record that holds all viewers. That is what the last condition
    // tells apart.
    const bool inView = principal == thread->page->record || principal == thread->background->record
        || principal == thread->book->record || (principal == thread->book->viewers && record != principal);
    return principal && inView ? thread : nullptr;
}

Status addUndoEntry(THREADREC& thread, OP record, UNDOENTRY entry, OldEntries old)
{
    nameRecord(entry, record);
    // Outside a group the caller decides whether older entries go. Inside one the first entry
    // empties the log and the rest are added: of three changes, the first clears what was there
    // and all three stay. A group that records nothing leaves the log as it was.
    if (thread.undo.groupDepth == 0 ? old == OldEntries::Replace : std::exchange(thread.undo.groupIsNew, false))
        emptyLog(thread);
    // Emptying the log may have ended the thread, and then there is nothing left to record in.
    if (!isAlive(&thread))
        return Status::Ok;
    try {
        thread.undo.entries.push_back(std::move(entry));
    } catch (const std::bad_alloc&) {
        return undoOutOfMemory(thread);
    }
    tellState(thread);
    return Status::Ok;
}

// Asks the client whether to go on without undo. Ok lets the change proceed unrecorded; NoMemory
// tells the caller to give it up.
Status undoOutOfMemory(THREADREC& thread)
{
    const bool goesOn = InstCallThreadClient(&thread, Notice::ConfirmWithoutUndo) != 0;
    if (!isAlive(&thread))
        return Status::NoMemory;
    // Half a group is of no use: it is taken back, or can't be any more.
    const bool inGroup = thread.undo.groupDepth > 0;
    if (inGroup && !goesOn) {
        // Keeps the playing back below from recording a way back.
        thread.undo.blocked = true;
        // While the group is new, the log still holds the step before it, which must not be taken
        // back.
        if (!thread.undo.groupIsNew)
            (void)playBack(thread);
    }
    // Comes before blocked is set below, since flushing clears it.
    if (inGroup || goesOn)
        UndoFlush(&thread);
    if (isAlive(&thread))
        thread.undo.blocked = inGroup && goesOn;
    return goesOn ? Status::Ok : Status::NoMemory;
}

// The outcome is in the status; the value returned is always 0.
int CdbSendUndo(STATUS* status, uint16_t handle, UndoCommand command)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(THREADREC* const thread, enterShown(handle));
        if (!thread)
            return {};
        const BookLock open(thread->book);
        const Status done = run(*thread, command);
        // The command may have ended the thread.
        if (isAlive(thread))
            SelNotifyChanged(thread);
        return done;
    });
    return 0;
}

Result<void> UndoRecordChange(THREADREC* thread, OP object, UndoType type, ARG first, ARG second)
{
    return recordChange(thread, object, type, first, second, OldEntries::Replace);
}

Result<void> UndoRecordChangeEx(THREADREC* thread, OP object, UndoType type, ARG first, ARG second)
{
    // Keeps older entries, so outside a group this change joins the last step and is undone along
    // with it.
    return recordChange(thread, object, type, first, second, OldEntries::Keep);
}

// Groups nest, and only the outermost begins a new step. Begin and end must both come with undo
// suspended or both without: one that is passed over leaves the depth wrong.
void UndoBeginGroup(THREADREC* given)
{
    THREADREC* const thread = suspended ? nullptr : threadOrCurrent(given);
    if (thread && thread->undo.groupDepth++ == 0)
        thread->undo.groupIsNew = true;
}

void UndoEndGroup(THREADREC* given)
{
    THREADREC* const thread = suspended ? nullptr : threadOrCurrent(given);
    // The end of the outermost group also lifts a block set by undoOutOfMemory. An end without a
    // beginning does nothing.
    if (thread && thread->undo.groupDepth > 0 && --thread->undo.groupDepth == 0)
        thread->undo.blocked = thread->undo.groupIsNew = false;
}

// Works while undo is suspended too, unlike the calls that record.
void UndoFlush(THREADREC* given)
{
    THREADREC* const thread = threadOrCurrent(given);
    if (!thread)
        return;
    thread->undo.blocked = false;
    emptyLog(*thread);
    tellState(*thread);
}

// Flushes the whole log of each thread that holds something taken from the layer, or a group that
// was dissolved there, and tells whether there was one.
bool dropWhatUndoKeeps(OP layer)
{
    const auto isKeptThere = [&](const THREADREC& thread) {
        return std::ranges::any_of(thread.undo.entries, [&](const UNDOENTRY& entry) {
            return (hasTaken(entry) || entry.type == UndoType::Ungroup) && layerNamedBy(thread, entry) == layer;
        });
    };
    bool wasKept = false;
    for (THREADREC* const thread : allThreads())
        if (isKeptThere(*thread)) {
            UndoFlush(thread);
            wasKept = true;
        }
    return wasKept;
}

// Flushes the logs of other threads that show the holder and have a text step on this field. Their
// steps no longer fit the text once it is changed here.
void forgetTextStepsOfOthers(const THREADREC& thread, OP field, OP holder)
{
    for (THREADREC* const other : allThreads()) {
        // Each page has a text of its own in a record field.
        if (other == &thread || !other->layer()
            || (other->page->record != holder && other->background->record != holder))
            continue;
        const auto isAboutText = [&](const UNDOENTRY& entry) {
            // Compares the record that the entry leads to now, so an entry whose field is gone
            // doesn't match.
            return isTextStep(entry.type) && recordOf(*other, entry) == field;
        };
        // All of that step: half a group is of no use.
        if (std::ranges::any_of(other->undo.entries, isAboutText))
            UndoFlush(other);
    }
}

bool mayUndoBringBack(OP background)
{
    const auto hasTakenThere = [](const UNDOENTRY& entry) { return entry.onBackground && hasTaken(entry); };
    return std::ranges::any_of(allThreads(), [&](const THREADREC* thread) {
        // A thread that is just playing back counts in any case, as its log is out of sight
        // meanwhile.
        return thread->background && thread->background->record == background
            && (thread == steppingThread || std::ranges::any_of(thread->undo.entries, hasTakenThere));
    });
}

// Returns the former state, which a caller passes back in to end its own suspension without ending
// an outer one.
bool UndoSuspend(bool on) { return std::exchange(suspended, on); }

}
