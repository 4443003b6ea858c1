// Leads the walk through a whole book, for tests:
//
//     CHECK(checkBook(file) == "");
#pragma once

#include "base/model/classes.h"
#include "base/model/walk.h"
#include "base/objfile/format.h"
#include "base/tables/storemessage.h"

#include <map>
#include <set>
#include <string>

struct TestWalker : WALKCTX {
    explicit TestWalker(ObjFile book) { file = book; }

    // One record. True: it lets the walk go on.
    bool walk(OH record, WalkMode mode, uint32_t flags = 0)
    {
        const auto wentOn = send(record, StoreMessage::WalkReferences, uint16_t(mode) | flags, toArg(this));
        return wentOn && *wentOn;
    }

    // From the roots of the file.
    bool collect()
    {
        const auto root = [&](uint16_t index) {
            const auto record = ask(ObjGetHdrLong, file, index);
            return record && (*record == 0 || walk(*record, WalkMode::Collect));
        };
        bool good = root(HDR_CLASS_TABLE);
        for (uint16_t type = 0; type < resourceTypeCount; type++) {
            walkedType = ResourceType(type);
            good = good && root(uint16_t(HDR_ROOTS + 4 * type));
        }
        return good && root(HDR_BOOK);
    }

    Result<uint32_t> reportReference(ObjectClass, OH reporter, WalkReference kind, uint32_t value) override
    {
        if (kind == WalkReference::Segment)
            return ++segments[reporter];
        if (kind == WalkReference::HugeData && !hugeData.insert(uint16_t(value)).second)
            return Status::Damaged;
        return 1u;
    }
    Status refer(OH record) override { return record == 0 || hasRecord(record) ? Status::Ok : Status::Damaged; }
    Result<OH> translateHandle(OH record) override { return newHandles.contains(record) ? newHandles[record] : record; }
    Result<uint16_t> translateHugeData(uint16_t id) override { return newHugeIds.contains(id) ? newHugeIds[id] : id; }
    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override
    {
        TRY_SET(const RecordLock lock, lockRecord(file, record));
        return sendMessage(lock.op(), message, first, second);
    }

    bool hasRecord(OH record) override { return bool(lockRecord(file, record)); }
    bool hasResource(ResourceType type, uint16_t storedId) override
    {
        const auto table = ask(ObjGetHdrLong, file, uint16_t(HDR_ROOTS + 4 * uint16_t(type)));
        return int(type) < resourceTypeCount && table && *table != 0
            && sendMessage(file, *table, StoreMessage::FindResourceId, 0, storedId - 1);
    }
    bool hasHugeData(uint16_t id, uint32_t size) override
    {
        const auto stored = ask(HugeGetData, file, id, nullptr, 0);
        return stored && *stored >= size;
    }
    Status report(OP record, uint32_t) override
    {
        findings += "class " + std::to_string(int(classOf(record))) + ": kind " + std::to_string(int(errorKind))
            + (structureName ? std::string(" in ") + structureName : "") + "; ";
        return Status::Ok;
    }

    std::map<OH, uint32_t> segments;  // the principal records that were collected, and how often
    std::set<uint16_t> hugeData;
    std::map<OH, OH> newHandles;  // for the translation; what isn't here stays
    std::map<uint16_t, uint16_t> newHugeIds;
    std::string findings;
};

// What the book's own check finds in all that can be reached from its roots.
inline std::string checkBook(ObjFile file, uint32_t flags = 0)
{
    TestWalker walker(file);
    const bool collected = walker.collect();
    if (!collected && walker.findings.empty())
        walker.findings = "references can't be collected; ";
    for (const auto& [record, times] : collected ? walker.segments : std::map<OH, uint32_t>())
        if (!walker.walk(record, WalkMode::Check, flags) && walker.findings.empty())
            walker.findings = "a check fails without a finding; ";
    return walker.findings;
}
