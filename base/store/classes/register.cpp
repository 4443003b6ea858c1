// How a class gets into a table: it finds its stored entry again or is given one, and
// its row is filled from what it says about itself.

#include "base/store/classtableparts.h"

#include "base/model/builtins.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "platform/text.h"
#include "util/names.h"

namespace base {
namespace {

// Turns what a class says about itself into a row of the table. Registration ends in enterClass:
// the row is built, a stored entry is found again or made, and the number of that entry is the
// place of the row. CLASSDESC carries data both ways: it says what to look for, and gets back the
// number and whether the stored entry is older. tellRemoved and freeRow serve the end of a row's
// life, when a table is unlinked.
CLASSENTRY* findStoredEntry(const CLASSTABLE& table, const CLASSINFO& info, const CLASSDESC& desc)
{
    if (desc.fixed)
        return ClassEntryByNumber(&table, desc.number);
    // Without a clsid the registered name decides. A missing source is asked for as an empty text,
    // because null would match the classes of every source.
    if (desc.clsid.isNull())
        return findClassBySource(&table, info.name, desc.sourceName ? desc.sourceName : "", SourceKind::Any);
    CLASSENTRY* entry = ClassEntryByClsid(&table, desc.clsid, desc.sourceKind);
    // A library may take over the class of a control.
    if (!entry && desc.sourceKind == SourceKind::Library
        && (entry = ClassEntryByClsid(&table, desc.clsid, SourceKind::Any))) {
        entry->sourceKind = SourceKind::Library;
        touchQuietly(entry);
    }
    return entry;
}

// The entry stays when it doesn't fit: the book's objects need their number.
Result<void> updateEntry(CLASSENTRY& entry, const CLASSINFO& info, CLASSDESC& desc)
{
    const bool isOlder = entry.classVersion < info.version;
    // An entry of version 3 fits a class of version 4 whatever its extraBytes, and one of version
    // 3 only with equal extraBytes. A class of version 2 doesn't fit it.
    const bool fits = isOlder || (entry.classVersion == info.version && entry.extraBytes == info.extraBytes);
    if (desc.fixed && !(entry.fixed && fits))
        return Status::Damaged;
    // The book was made with a later library. Its objects wait for that as placeholders, and lose nothing.
    if (!fits)
        return Status::ExtensionNotLoaded;
    desc.storedIsOlder = isOlder;
    return setOwnData(entry, info.ownData);
}

Result<CLASSROW> makeRow(ARG linkArgument, const CLASSINFO& info, const CLASSDESC& desc)
{
    CLASSROW row;
    row.ownHandlers = info.handlers;
    // A control is reached through the general OCX handlers; its own stay beside them in
    // ownHandlers.
    row.handlers = info.isControl ? ClassHandlers{OCXObjMsgProc, OCXObjGetProp, OCXObjSetProp} : info.handlers;
    row.behaviours = desc.behaviours;
    row.constants = desc.constants;
    row.inUse = true;
    row.linked = desc.linked;
    row.isTool = info.isTool;
    row.isControl = info.isControl;
    row.option = info.option;
    row.iconEnabled = desc.iconEnabled;
    row.name = CharLower(std::string_view(info.name));
    // Taken from the lowered name, so the name must be set first.
    row.nameHash = uint16_t(SymHash(0, row.name.c_str()));
    row.messages.assign(info.messages.begin(), info.messages.end());
    row.linkArgument = linkArgument;
    row.toolWords = info.toolWords;
    row.toolBitmap = info.toolBitmap;
    row.properties.reserve(info.properties.size());
    for (const PropertyListEntry& listed : info.properties) {
        TRY_SET(auto description, makePropDesc(listed));
        // A listed property may yield no description without being an error, so the row can have
        // fewer properties than the class lists.
        if (description)
            row.properties.push_back(std::move(description));
    }
    return row;
}

Result<void> enterClass(ARG linkArgument, const CLASSINFO& info, CLASSDESC& desc)
{
    if (!desc.table || !desc.table->record || (desc.fixed && uint16_t(desc.number) > lastLinkedClass))
        return Status::Failed;
    CLASSTABLE& table = *desc.table;
    // Built before the stored entries are touched, so that a bad property list fails without
    // changing the book.
    TRY_SET(CLASSROW row, makeRow(linkArgument, info, desc));
    row.entry = findStoredEntry(table, info, desc);
    if (row.entry) {
        TRY(updateEntry(*row.entry, info, desc));
    } else {
        TRY_SET(row.entry, makeEntry(table, info, desc));
    }
    // Read after the entry was updated or made, as the place and size of the data come from it.
    // The span points into the locked record.
    row.ownData = {static_cast<std::byte*>(ObjNearToOP(table.record, row.entry->ownData)), row.entry->ownDataSize};

    desc.number = row.entry->number;
    const auto place = size_t(desc.number);
    // The index is the class number: number 60 in a table of 58 rows makes it 61 long, with 58 and
    // 59 left empty.
    table.rows.resize(std::max(table.rows.size(), place + 1));
    // A class that is entered again with the same bitmap hands it on to the new row; only a
    // different one is deleted.
    if (table.rows[place].toolBitmap != row.toolBitmap)
        freeRow(table.rows[place]);
    table.rows[place] = std::move(row);
    return {};
}

}

// Must come before freeRow, which clears the handlers and the entry that are used here.
void tellRemoved(const CLASSROW& row)
{
    if (!row.inUse || !row.linked || !row.handlers.message)
        return;
    ClassRemoval removal{row.ownData, row.entry->sourceKind == SourceKind::Control};
    STATUS ignored = 0;
    row.handlers.message(&ignored, nullptr, StoreMessage::ClassRemoved, toArg(&removal), 0);
}

void freeRow(CLASSROW& row)
{
    if (row.toolBitmap)
        DeleteObject(row.toolBitmap);
    row = {};
}

int CdbClassTblRegister(ARG linkArgument, CLASSINFO* info, CLASSDESC* desc)
{
    if (!info->desc)
        info->desc = desc;
    STATUS own;
    return answerDone(info->status ? info->status : &own, [&] { return enterClass(linkArgument, *info, *desc); });
}

Result<void> CdbRegisterBuiltinClass(CLASSDESC* desc, CLASSINFO info, ObjectClass number, Behaviours behaviours,
                                     ClassConstants constants)
{
    std::vector<PropertyListEntry> properties = standardPropertiesOf(number);
    properties.insert(properties.end(), info.properties.begin(), info.properties.end());
    info.properties = properties;
    *desc = {.table = desc->table, .number = number, .behaviours = behaviours, .constants = constants, .fixed = true};
    return enterClass(0, info, *desc);
}

}
