// Classes that are not built in enter a book's table: those of a library that is loaded, and
// placeholders for those of one that is missing.

#include "base/model/extension.h"

#include "base/model/builtins.h"
#include "base/model/hostedcontrol.h"
#include "base/store/classfacts.h"
#include "base/store/classtableparts.h"
#include "base/store/sources.h"
#include "util/config.h"
#include "util/late.h"

namespace base {
namespace {

// Enters the classes that an extension describes into a class table, and placeholders for classes
// whose library is missing. Both ways end in registerClass, which resets the shared description,
// lets only certain behaviours through, works out the instance size and registers.
// LinkPlaceholderClasses takes its input from the entries that the table already has and gives
// them the default handlers; hasPlaceholderObjects later knows placeholders by that message
// handler.
Behaviours allowedOf(Behaviours wanted)
{
    Behaviours allowed;
    for (int i = 0; i < behaviourCount; i++) {
        const Behaviour one{uint8_t(i)};
        if (wanted.has(one)
            && (one == Behaviour::SolidColors || one == Behaviour::TakesFocus || one >= Behaviour::Graphic))
            allowed.add(one);
    }
    return allowed;
}

// An instance holds the parent's data followed by its own extra bytes. With an offset of 60 for
// the parent and 10 extra bytes the size is 70.
Result<uint16_t> instanceSizeOf(const CLASSTABLE& table, const CLASSINFO& info)
{
    uint32_t size = info.extraBytes;
    if (info.parentName) {
        const CLASSENTRY* const parent = findClassBySource(&table, info.parentName, nullptr, SourceKind::Any);
        if (!parent) {
            internalError(10565);
            return Status::Failed;
        }
        size += ClassInstanceDataOffset(&table, parent->number);
    }
    // The sum is kept in 32 bits so that an overflow shows: 65530 + 10 gives 65540 and is refused,
    // where 16 bits would have wrapped to 4.
    if (size > UINT16_MAX)
        return Status::TooLarge;
    return uint16_t(size);
}

// The info is a copy, so the bitmap and status set here don't reach the caller's. The description
// behind its pointer is shared and does change.
Status registerClass(ARG linkArgument, VlxClassInfo info)
{
    if (!info.desc || !info.desc->table || !info.name)
        return Status::BadArgument;
    CLASSDESC& desc = *info.desc;
    // One description may serve for several classes in a row, as in LinkPlaceholderClasses, so
    // what the previous registration left in it is reset first.
    desc.number = {};
    desc.fixed = false;
    desc.linked = true;
    desc.behaviours = allowedOf(info.behaviours);
    desc.constants = constantsOf<ExtensionRecord>();
    TRY_SET(desc.constants.instanceSize, instanceSizeOf(*desc.table, info));
    if (!info.toolBitmap && !desc.clsid.isNull() && desc.sourceKind != SourceKind::Embedded && desc.iconEnabled)
        info.toolBitmap = ACXGetToolboxBitmap(&desc.clsid);

    STATUS status = 0;
    info.status = &status;
    // The current class table is switched only when registration succeeds; the reason for a
    // failure comes back through the local status.
    if (CdbClassTblRegister(linkArgument, &info, &desc))
        storeContext.classes = desc.table;
    return Status(status);
}

const CLASSTABLE* tableOfObjectOrBook(OP object) { return object ? ClassTblOfObject(object) : storeContext.classes; }

}

int LinkRegisterClass(ARG linkArgument, VlxClassInfo* info)
{
    STATUS own;
    // The caller may leave the status null; a local one then takes the answer.
    return answerDone(info->status ? info->status : &own, [&] { return registerClass(linkArgument, *info); });
}

Result<void> LinkPlaceholderClasses(const char* name, CLASSDESC* desc)
{
    desc->iconEnabled = false;
    auto entries = classEntriesOf(desc->table);
    // Sorted so that the classes are registered by ascending number, whatever order the table
    // gives them in.
    std::ranges::sort(entries, {}, [](const CLASSENTRY* entry) { return entry->number.get(); });
    for (const CLASSENTRY* const entry : entries) {
        // An entry belongs to the missing library if its class ID is that of the control or,
        // failing that, if its source has the given name.
        const bool isOfControl = !desc->clsid.isNull() && entry->findClsid() && *entry->findClsid() == desc->clsid;
        if (!isOfControl && (!entry->sourceName || !isSameName(entry->text(entry->sourceName), name)))
            continue;
        // Its own data stay in the book for the day when the library is back.
        const auto* const data = reinterpret_cast<const std::byte*>(entry->text(entry->ownData));
        // Without stored data the pointer is null and the length is taken as 0, which gives an
        // empty vector.
        const std::vector<std::byte> ownData(data, data + (data ? entry->ownDataSize.get() : 0));
        VlxClassInfo info{{.version = entry->classVersion,
                           .extraBytes = uint16_t(entry->extraBytes),
                           .name = entry->text(entry->name),
                           .parentName = placeholderBaseName,
                           .ownData = ownData,
                           .handlers = {LinkDefSend, LinkDefGet, LinkDefSet},
                           .isTool = true,
                           .desc = desc},
                          {Behaviour::Graphic}};
        // The first failure ends the loop; the placeholders registered before it stay.
        TRY(registerClass(0, info));
    }
    return Status::Ok;
}

int hasPlaceholderObjects(const CLASSTABLE* table)
{
    return std::ranges::any_of(table->rows, [](const CLASSROW& row) {
        return row.linked && row.handlers.message == LinkDefSend && row.entry->objectCount != 0;
    });
}

int LinkAddLoadedSource(const CLASSDESC* desc, const char* name)
{
    STATUS status;
    return answerDone(&status, [&] {
        desc->table->loadedSources.push_back({name, desc->table});
        return Status::Ok;
    });
}

void* LinkGetClassData(OP object, ObjectClass number)
{
    // Without an object the current table is searched, and that may be null too. An unknown class
    // also gives null.
    const CLASSTABLE* const table = tableOfObjectOrBook(object);
    const CLASSROW* const row = table ? table->find(number) : nullptr;
    return row ? row->ownData.data() : nullptr;
}

uint16_t LinkGetClassID(STATUS* status, OP object, const char* name, const char* source)
{
    const CLASSTABLE* const table = tableOfObjectOrBook(object);
    return answer(status,
                  [&] { return CdbClassTblFind(table ? table->record : nullptr, name, source, SourceKind::Any); });
}

}
