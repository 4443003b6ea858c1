// Whether a stored class table is sound. One check serves the loading of a table and
// the walk through a book; only the walk writes down what it finds.

#include "base/store/classtableparts.h"

#include "base/model/walk.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "platform/file.h"

#include <bitset>

namespace base {
namespace {

bool hasBlock(OP table, uint16_t offset, size_t bytes)
{
    const auto block = lockNear(table, offset);
    return block && classOf(block->op()) == ObjectClass::MemoryBlock && storedBytesFrom(block->op()) >= bytes;
}

// All are names of files and classes. Thousands of entries may have one in common.
bool hasText(OP table, uint16_t offset)
{
    const auto text = hasBlock(table, offset, 1) ? storedText(ObjNearToOP(table, offset)) : Status::Damaged;
    return text && text->size() < MAX_PATH;
}

// Some writers left two bytes of padding in front of the last field.
void closeGap(CLASSENTRY& entry)
{
    auto* const kind = reinterpret_cast<std::byte*>(&entry.sourceKind);
    if (storedBytesFrom(&entry) >= sizeof entry + 2 && loadNumber<uint16_t>(kind) == 0
        && loadNumber<uint16_t>(kind + 2) != 0) {
        entry.sourceKind = loadNumber<SourceKind>(kind + 2);
        storeNumber<uint16_t>(kind + sizeof entry.sourceKind, 0);
    }
}

bool hasItsBlocks(OP table, const CLASSENTRY& entry)
{
    const auto isTextOrNone = [&](uint16_t offset) { return offset == 0 || hasText(table, offset); };
    return isTextOrNone(entry.name) && isTextOrNone(entry.sourceName) && isTextOrNone(entry.uniqueName)
        && isTextOrNone(entry.controlFile)
        && (entry.ownDataSize == 0 || hasBlock(table, entry.ownData, entry.ownDataSize))
        && (!entry.hasClsid || hasBlock(table, entry.clsid, sizeof(CLSID)));
}

bool hasItsSources(OP table, const ClassTableRecord& stored)
{
    if (stored.sourceCount == 0)
        return true;
    if (stored.sourceCount > mostSources || !hasBlock(table, stored.sources, stored.sourceCount * sizeof(uint16_t)))
        return false;
    const std::span names(static_cast<Stored<uint16_t>*>(ObjNearToOP(table, stored.sources)), stored.sourceCount);
    return std::ranges::all_of(names, [&](uint16_t name) { return hasText(table, name); });
}

// No two entries have one number, so the chain ends.
WalkFinding findFlaw(OP table)
{
    const auto stored = storedAt<ClassTableRecord>(table);
    if (!stored)
        return WalkFinding::Unreadable;
    if ((*stored)->version != ClassTableRecord::currentVersion)
        return WalkFinding::BadValue;
    if (!hasItsSources(table, **stored))
        return WalkFinding::Unreadable;
    std::bitset<lastLinkedClass + 1> seen;
    for (uint16_t offset = (*stored)->firstEntry; offset != 0;) {
        const auto lock = lockNear(table, offset);
        if (!lock || classOf(lock->op()) != ObjectClass::ClassEntry || !lock->as<CLASSENTRY>())
            return WalkFinding::Unreadable;
        CLASSENTRY& entry = **lock->as<CLASSENTRY>();
        if (entry.version != CLASSENTRY::currentVersion)
            return WalkFinding::BadValue;
        if (!hasItsBlocks(table, entry))
            return WalkFinding::Unreadable;
        const auto number = size_t(entry.number.get());
        if (number >= seen.size() || seen[number])
            return WalkFinding::BadValue;
        seen.set(number);
        closeGap(entry);
        offset = entry.next;
    }
    return WalkFinding::None;
}

Status walkTable(const Walk& walk)
{
    if (walk.collects())
        return walk.enter().status();
    const WalkFinding finding = walk.checks() ? findFlaw(walk.op()) : WalkFinding::None;
    return finding == WalkFinding::None ? Status::Ok : walk.fail(finding, uint32_t(ObjectClass::ClassTable));
}

}

Result<void> checkStoredTable(OP record)
{
    return findFlaw(record) == WalkFinding::None ? Status::Ok : Status::Damaged;
}

ARG classTableMessage(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, record, first, second, walkTable);
    // Where an object should be, it is damage.
    if (message != StoreMessage::Loaded)
        *status = STATUS(Status::Damaged);
    return 0;
}

}
