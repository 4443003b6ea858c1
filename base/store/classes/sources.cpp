// Which libraries, system books and controls a book is linked to. A class that has
// objects in the book is never unlinked: another might get its number.

#include "base/store/sources.h"

#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/classtableparts.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/value/heap.h"
#include "base/value/stack.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/text.h"
#include "util/language.h"

namespace base {
namespace {

// Links a book's table to libraries, system books and controls, and undoes that. A source is
// described by a file or, for a control, by a clsid with a null file, and that choice decides how
// it is looked up. Single changes go through changeTable, which finds the table, holds the book
// open and runs linkSource or unlinkSource; both ask the instances that view the book. linkAgain
// links what a loaded table lists, and the listing calls only read. The variants with Notify add a
// message box about the outcome.
enum Text : uint16_t {
    AddCaption = 214,
    RemoveCaption = 215,
    AlreadyInstalled = 216,
    NotInstalled = 217,
    ControlInUse = 218,
    SystemBookInUse = 219,
    WishToRemove = 281,
};

int showBox(const std::string& text, Text caption, uint32_t flags)
{
    // MessageBox runs a message loop in which other code may run, so the context is saved around
    // it.
    const SavedContext saved;
    return MessageBox(GetActiveWindow(), text.c_str(), localizedString(caption).c_str(), flags);
}

std::string sourceNameOf(const std::string& path) { return SourceNameOfPath(path.c_str()); }

bool contains(const std::vector<std::string>& names, const std::string& name)
{
    return std::ranges::any_of(names,
                               [&](const std::string& other) { return isSameName(other.c_str(), name.c_str()); });
}

// The file is borrowed from the record, which must outlive the description.
SourceDescription describe(const SourceRecord& source)
{
    return {source.kind >= SourceKind::OldControl ? nullptr : source.name.c_str(), source.clsid, source.kind};
}

// Files are compared by source name, so that a path can match a stored name. A file never matches
// a control, and two controls are compared by clsid alone, whatever their kinds.
bool isSameSource(const SourceDescription& a, const SourceDescription& b)
{
    return a.file && b.file ? sourceNameOf(a.file) == sourceNameOf(b.file) : !a.file && !b.file && a.clsid == b.clsid;
}

bool isLinked(const CLASSTABLE& table, const SourceDescription& source)
{
    return source.file ? contains(sourcesOfTable(&table), sourceNameOf(source.file))
                       : ClassEntryByClsid(&table, source.clsid, source.kind) != nullptr;
}

std::vector<CLASSENTRY*> classesOf(const CLASSTABLE& table, const SourceDescription& source)
{
    auto entries = classEntriesOf(&table);
    std::erase_if(entries, [&](const CLASSENTRY* entry) {
        const char* const file = entry->isControl() ? nullptr : entry->text(entry->sourceName);
        const SourceDescription own{file, entry->findClsid() ? *entry->findClsid() : CLSID()};
        // An entry with neither a file nor a control's kind comes from no source. Without the
        // first test its null file would make it look like a control, and it could match by clsid.
        return (!own.file && !entry->isControl()) || !isSameSource(own, source);
    });
    return entries;
}

// One class with objects is enough to hold the whole source.
bool hasObjects(const CLASSTABLE& table, const SourceDescription& source)
{
    return std::ranges::any_of(classesOf(table, source),
                               [](const CLASSENTRY* entry) { return entry->objectCount != 0; });
}

// The name is worked out once and kept in the lambda, which therefore doesn't depend on the
// caller's text.
auto isLoadedAs(const char* file)
{
    return [name = sourceNameOf(file)](const CLASSTABLE::LoadedSource& loaded) {
        return sourceNameOf(loaded.name) == name;
    };
}

// False for a null file, so the file of a control's description can be passed as it is.
bool isSystemBook(const CLASSTABLE& table, const char* file)
{
    return file && std::ranges::any_of(table.loadedSources, isLoadedAs(file));
}

void removeSource(CLASSTABLE& table, const SourceDescription& source)
{
    // classesOf answers a list of its own, so entries can be removed while it is walked.
    for (CLASSENTRY* const entry : classesOf(table, source))
        CdbClassEntryRemove(&table, entry);
    if (!source.file)
        return;
    const std::string name = sourceNameOf(source.file);
    removeSourceName(&table, name.c_str());
    std::erase_if(table.loadedSources, isLoadedAs(source.file));
    // Last, because the rows removed above may hold handlers that lie in these modules. A module
    // stays in the list when FreeLibrary fails, and ClassTblDelete tries it again.
    std::erase_if(table.modules, [&](HMODULE module) {
        return sourceNameOf(GetModuleFileName(module)) == name && FreeLibrary(module);
    });
}

Result<void> askInstances(CLASSTABLE& table)
{
    const auto agrees = [](STATUS*, OH, CDBINSTANCE* instance, void* table) -> int {
        // An instance refuses the change by answering 0; the caller gets that as
        // ExtensionNotLoaded.
        return InstNotifyClient(instance, Notice::MayChangeClassTable, 1, table) != 0;
    };
    return InstEnumPageViewers(agrees, &table) ? Status::Ok : Status::ExtensionNotLoaded;
}

Result<Linked> linkSource(CLASSTABLE& table, const SourceDescription& source)
{
    // This test also protects the undoing below: a source that was linked before never gets as far
    // as removeSource.
    if (isLinked(table, source))
        return Linked::Already;
    const SavedContext saved;
    // Linking works on the current table, so it has to be this one for the time being.
    storeContext.classes = &table;
    const Status linked = source.file ? LinkSourceFile(source.file, table.file, source.kind).status()
                                      : LinkActiveXClass(source.clsid, source.kind, 0).status();
    // Retry is of use only to linkAgain, which calls the linking itself. Callers of this function
    // see NotFound, which LinkAllSourcesFrom may pass over.
    TRY(linked == Status::Retry ? Status::NotFound : linked);
    // Here the table has already changed when the instances are asked, so a refusal has to be
    // undone. unlinkSource asks first and then has nothing to undo.
    if (const auto agreed = askInstances(table); !agreed) {
        removeSource(table, source);
        return agreed.status();
    }
    return Linked::Done;
}

Result<Unlinked> unlinkSource(CLASSTABLE& table, const SourceDescription& source)
{
    if (!isLinked(table, source))
        return Unlinked::NotLinked;
    // Checked before anyone is asked. Whether it is a system book only chooses the reason that is
    // answered.
    if (hasObjects(table, source))
        return isSystemBook(table, source.file) ? Unlinked::SystemBookInUse : Unlinked::InUse;
    TRY(askInstances(table));
    removeSource(table, source);
    (void)askInstances(table);  // whoever keeps a list of system books sees that it has gone
    return Unlinked::Done;
}

// Notices may close what nobody holds.
template<class Outcome> Result<Outcome> changeTable(OP record, const SourceDescription& source,
                                                    Result<Outcome> (*change)(CLASSTABLE&, const SourceDescription&))
{
    TRY_SET(CLASSTABLE* const table, tableOf(record));
    const BookLock open(BookFindByNumber(table->file));
    return change(*table, source);
}

// Empty when the file isn't found; LinkAllSourcesFrom tests for that.
std::string findFile(const CLASSTABLE& table, const char* name) { return FindSourceFile(name, table.file).valueOr({}); }

SourceList listSources(const CLASSTABLE& table)
{
    SourceList sources;
    for (const std::string& name : sourcesOfTable(&table)) {
        const SourceKind kind = isSystemBook(table, name.c_str()) ? SourceKind::SystemBook : SourceKind::Library;
        sources.push_back({kind, name, findFile(table, name.c_str())});
    }
    // Controls follow the files. One without a clsid is left out, since a control is linked by
    // nothing else.
    for (const CLASSENTRY* entry : classEntriesOf(&table))
        if (entry->isControl() && entry->findClsid()) {
            const auto textOrEmpty = [&](uint16_t field) { return field ? entry->text(field) : ""; };
            // Where a library has its name and the path found for it, a control has its file and
            // its unique name. Its path field is therefore no path, and must not be used as one.
            sources.push_back({entry->sourceKind, textOrEmpty(entry->controlFile), textOrEmpty(entry->uniqueName),
                               *entry->findClsid()});
        }
    return sources;
}

// No names give the empty value, not a list without elements.
Result<VALUE> listUnlessEmpty(ENVPACKET* packet, const std::vector<std::string>& names)
{
    return names.empty() ? emptyValue : listOfNames(packet, names);
}

// The texts of a list, each followed by the file that the book finds by it.
std::vector<std::string> filesInList(ENVPACKET* packet, VALUE list, const CLASSTABLE& table)
{
    std::vector<std::string> files;
    // Anything but a list gives no files, and elements that aren't texts are skipped. A list of
    // two texts and a number gives four: each text, and behind it its file, which is empty when
    // none is found.
    for (uint32_t i = 0; kindOf(list) == KindStack && i < STACKgetSize(packet, list); i++) {
        VALUE element;
        if (!STACKelement(packet, &element, list, i) || !isString(element))
            continue;
        files.emplace_back(textOf(packet, element));
        files.push_back(findFile(table, files.back().c_str()));
    }
    return files;
}

}

Result<void> linkAgain(CLASSTABLE& table)
{
    // Whatever a book lists that isn't trusted, the user is asked nothing about it: no library of it is ever linked.
    const bool asks = isTrusted(BookFindByNumber(table.file));
    std::vector<std::string> unwanted;
    for (const std::string& name : sourcesOfTable(&table)) {
        const Status linked = LinkSourceFile(name.c_str(), table.file, SourceKind::Library).status();
        // Only Retry leaves a choice, between removing the source and putting placeholders in its
        // place. Other failures end the loading.
        if (linked != Status::Retry) {
            // The user is asked only when no object would lose its class, and the button chosen
            // beforehand is No.
            TRY(linked);
        } else if (asks && !hasObjects(table, {name.c_str()})
                   && showBox(Format(localizedString(WishToRemove).c_str(), name.c_str()), RemoveCaption,
                              MB_YESNO | MB_DEFBUTTON2)
                       == IDYES) {
            // Only noted here and removed after the loop, the last one listed first.
            unwanted.insert(unwanted.begin(), name);
        } else {
            CLASSDESC desc{.table = &table, .sourceName = name.c_str(), .sourceKind = SourceKind::Library};
            // Placeholders give the stored entries their rows, without which ClassTblLoad would
            // refuse the book.
            TRY(LinkPlaceholderClasses(name.c_str(), &desc));
        }
    }
    for (const std::string& name : unwanted)
        removeSource(table, {name.c_str()});
    table.hasLostSources = !unwanted.empty();
    // Listed afresh after the removals. The libraries were dealt with above, so only the controls
    // are left.
    for (const SourceRecord& source : listSources(table))
        if (source.kind >= SourceKind::OldControl)
            TRY(LinkActiveXClass(source.clsid, source.kind, 0));
    return {};
}

Result<void> LinkAllSourcesFrom(OP from, OP into)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(from));
    for (const SourceRecord& source : listSources(*table)) {
        // Where the one book has found it, so that it needn't lie beside the other too.
        const std::string file = source.path.empty() ? SourceFileName(source.name) : source.path;
        SourceDescription wanted = describe(source);
        // A control keeps its null file, so the text made from its record above is ignored.
        wanted.file = wanted.file ? file.c_str() : nullptr;
        const BookEntry* const book = BookFindByNumber(table->file);
        const bool isFromAfar = book && book->isRemote;
        // A remote book passes on nothing but system books. Sources that were linked earlier in
        // the loop stay linked when this refuses.
        if (isFromAfar && source.kind != SourceKind::SystemBook)
            return Status::ExtensionsNotAllowed;
        if (isFromAfar && source.path.empty())
            continue;  // it lies on the server
        const auto linked = ClassTblLinkSource(into, wanted);
        // What is gone, and has nothing in the book, is no reason to refuse its pages.
        if (!linked && (linked.status() != Status::NotFound || hasObjects(*table, describe(source))))
            return linked.status();
    }
    return Status::Ok;
}

Result<Linked> ClassTblLinkSource(OP record, const SourceDescription& source)
{
    return changeTable(record, source, linkSource);
}

Result<Linked> ClassTblLinkSourceNotify(OP record, const SourceDescription& source)
{
    TRY_SET(const Linked outcome, ClassTblLinkSource(record, source));
    // Only this outcome is told. A new link is silent, and a failure goes to the caller without a
    // box.
    if (outcome == Linked::Already)
        showBox(localizedString(AlreadyInstalled), AddCaption, MB_OK);
    return outcome;
}

Result<Unlinked> ClassTblUnlinkSource(OP record, const SourceDescription& source)
{
    return changeTable(record, source, unlinkSource);
}

Result<Unlinked> ClassTblUnlinkSourceNotify(OP record, const SourceDescription& source)
{
    TRY_SET(const Unlinked outcome, ClassTblUnlinkSource(record, source));
    if (outcome != Unlinked::Done) {
        const Text why = outcome == Unlinked::NotLinked ? NotInstalled
            : outcome == Unlinked::InUse                ? ControlInUse
                                                        : SystemBookInUse;
        showBox(localizedString(why), RemoveCaption, MB_OK);
    }
    return outcome;
}

Result<void> ClassTblSetSources(OP record, const SourceList& sources)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    // First everything that isn't wanted goes, then the wanted is linked. listSources answers a
    // copy, so the table may change during the loop.
    for (const SourceRecord& linked : listSources(*table)) {
        const auto isIt = [&](const SourceRecord& wanted) { return isSameSource(describe(wanted), describe(linked)); };
        // A source that is still in use is reported to the user and stays linked; that is an
        // outcome and no failure, so the loop goes on.
        if (std::ranges::none_of(sources, isIt))
            TRY(ClassTblUnlinkSourceNotify(record, describe(linked)));
    }
    for (const SourceRecord& wanted : sources) {
        SourceDescription source = describe(wanted);
        // The path is preferred for files only: in a control's record that field holds a name.
        if (source.file && !wanted.path.empty())
            source.file = wanted.path.c_str();
        // What is linked already answers Already, which passes as success.
        TRY(ClassTblLinkSource(record, source));
    }
    return Status::Ok;
}

Result<void> ClassTblListSources(OP record, SourceList* sources)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    *sources = listSources(*table);
    return Status::Ok;
}

// Answers 0 with an empty use when the object has no class table, otherwise 1.
int ClassTblSourceUse(OP record, const SourceRecord& source, SourceUse* use)
{
    *use = {};
    const CLASSTABLE* const table = ClassTblOfObject(record);
    if (!table)
        return 0;
    for (const CLASSENTRY* entry : classesOf(*table, describe(source)))
        if (entry->objectCount != 0)
            use->classes.push_back({entry->objectCount, entry->uniqueName ? entry->text(entry->uniqueName) : ""});
    use->loaded = isLinked(*table, describe(source));
    // The same rule by which unlinkSource decides: classes without objects don't hold a source.
    use->mayRemove = use->classes.empty();
    return 1;
}

// A file counts as linked as a source of the table or as the file of one of its controls. Null is
// never linked.
Result<bool> isSourceLinked(OP record, const char* file)
{
    TRY_SET(const CLASSTABLE* const table, tableOf(record));
    return file
        && (isLinked(*table, {file}) || std::ranges::any_of(classEntriesOf(table), [&](const CLASSENTRY* entry) {
                return entry->controlFile && isSameName(entry->text(entry->controlFile), file);
            }));
}

Result<VALUE> ClassTblSourceNames(CLASSTABLE* table, ENVPACKET* packet)
{
    return listUnlessEmpty(packet, sourcesOfTable(table));
}

Result<VALUE> ClassTblSourceFiles(CLASSTABLE* table, ENVPACKET* packet)
{
    std::vector<std::string> names = sourcesOfTable(table);
    for (const CLASSENTRY* entry : classEntriesOf(table))
        if (entry->controlFile && !contains(names, entry->text(entry->controlFile)))
            names.emplace_back(entry->text(entry->controlFile));
    return listUnlessEmpty(packet, names);
}

int addLoadedSources(ENVPACKET* packet, VALUE* list, const CLASSTABLE* table)
{
    if (table->loadedSources.empty())
        return 1;
    const HeapSection section(packet->heap);
    // Looked up once: a file takes its time, and each new system book has all of them listed again.
    const std::vector<std::string> before = filesInList(packet, *list, *table);
    // A value that isn't a list is replaced by a new list, and what it held is dropped.
    if (kindOf(*list) != KindStack && !VALUEnewSTACK(packet, list, 0))
        return 0;
    for (const CLASSTABLE::LoadedSource& loaded : table->loadedSources) {
        VALUE name;
        // The earlier list holds both the texts and the files found by them, so a system book that
        // is listed under either isn't added again.
        if (!contains(before, loaded.name)
            && !(newString(packet, &name, loaded.name) && STACKpushOne(packet, *list, name)))
            return 0;
    }
    return 1;
}

}
