// Follows all references from the roots of a book, before a compacting save. A segment
// that nobody refers to is damage, since its records can't be told their new handles;
// huge data that nobody refers to is only left out.

#include "base/books/inner/references.h"

#include "base/model/classes.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "util/config.h"

#include <set>
#include <unordered_map>

namespace base {
namespace {

constexpr uint16_t mostResourcesOfType = 8196;

class Collector final : public SaveWalker {
public:
    Collector(ObjFileRecord& book, const Contents& contents, Progress& progress)
        : SaveWalker(book.number), book_(book), contents_(contents), progress_(progress)
    {
    }

    Result<std::vector<LiveSegment>> run()
    {
        for (const Root& root : rootsOf(book_.header)) {
            walkedType = root.isResourceTable() ? root.type() : walkedType;
            TRY(walk(root.record, WalkMode::Collect));
        }
        if (order_.size() != contents_.segments.size())
            return Status::Damaged;
        std::vector<LiveSegment> live;
        for (const uint16_t number : order_)
            live.push_back(std::move(segments_[number]));
        return live;
    }

    Result<uint32_t> reportReference(ObjectClass reporterClass, OH reporter, WalkReference kind,
                                     uint32_t value) override
    {
        TRY(progress_.tell(SaveProgress::References, order_.size(), contents_.segments.size()));
        if (!contents_.hasSegment[HIWORD(reporter)])
            return Status::Damaged;
        const bool isOfResources =
            reporterClass == ObjectClass::ResourceTable || reporterClass == ObjectClass::Resource;
        switch (kind) {
        case WalkReference::Segment:
            TRY(addSegment(HIWORD(reporter)));
            return ++timesMet_[reporter];
        case WalkReference::HugeData:
            TRY(addHugeData(HIWORD(reporter), value));
            return 1u;
        case WalkReference::Resource:
            // From a table, not from a user: the resource is there, and only once.
            if (isOfResources && !resources_.insert(value).second)
                return Status::Damaged;
            return 1u;
        case WalkReference::ResourceTable:
            if (LOWORD(value) >= resourceTypeCount || HIWORD(value) > mostResourcesOfType
                || !tables_.insert(LOWORD(value)).second)
                return Status::Damaged;
            return 1u;
        }
        internalError(6317);
        return Status::Damaged;
    }

    Status refer(OH record) override
    {
        return record == 0 || contents_.hasSegment[HIWORD(record)] ? Status::Ok : Status::Damaged;
    }

    Result<ARG> send(OH record, StoreMessage message, ARG first, ARG second) override
    {
        if (message == StoreMessage::WalkReferences && mainClassOf(HIWORD(record)) == ObjectClass::ResourceSegment
            && LOWORD(record) != principalRecord) {
            // A record that is listed twice would be translated twice.
            if (timesMet_[record]++ != 0)
                return Status::Damaged;
            segments_[HIWORD(record)].resources.push_back(LOWORD(record));
        }
        return SaveWalker::send(record, message, first, second);
    }

private:
    ObjectClass mainClassOf(uint16_t number) const
    {
        return ObjectClass(contents_.hasSegment[number] ? book_.directory.findLoaded(number)->mainClass : 0);
    }

    Status addSegment(uint16_t number)
    {
        if (isReferenced_[number])
            return Status::Ok;
        isReferenced_.set(number);
        order_.push_back(number);
        LiveSegment& segment = segments_[number];
        segment.number = number;
        TRY_SET(segment.pass, passOf(book_, mainClassOf(number), cacheTypeOf(book_.header), walkedType));
        return Status::Ok;
    }

    Status addHugeData(uint16_t owner, uint32_t id)
    {
        if (id > UINT16_MAX || isHugeReferenced_[id] || !book_.huge.find(uint16_t(id)))
            return Status::Damaged;
        isHugeReferenced_.set(id);
        segments_[owner].hugeData.push_back(uint16_t(id));
        return Status::Ok;
    }

    ObjFileRecord& book_;
    const Contents& contents_;
    Progress& progress_;
    std::vector<uint16_t> order_;
    std::unordered_map<uint16_t, LiveSegment> segments_;
    std::unordered_map<OH, uint32_t> timesMet_;
    std::bitset<65536> isReferenced_, isHugeReferenced_;
    std::set<uint32_t> resources_;  // id and type
    std::set<uint16_t> tables_;
};

// What a reader needs as soon as the book opens.
bool isPreferred(ResourceType type) { return type <= ResourceType::Dialog || type == ResourceType::Script; }
bool isMedia(ResourceType type) { return type >= ResourceType::Sound && type <= ResourceType::Score; }

}

Result<Pass> passOf(const ObjFileRecord& file, ObjectClass mainClass, CacheType cache, ResourceType type)
{
    const auto resourcesIf = [&](bool preferred) {
        const bool inFront = cache == CacheType::AllResources || (cache == CacheType::PreferredItems && preferred);
        return inFront ? Pass::Resources : Pass::Rest;
    };
    using enum ObjectClass;
    switch (mainClass) {
    case MemoryBlock:
        return Pass::Book;
    case Book:
    case PageList:
    case NameTable:
    case WindowSegment:
    case Viewer:
        return cache == CacheType::Directory ? Pass::Rest : Pass::Book;
    case ResourceTable:
        return resourcesIf(isPreferred(type) || isMedia(type));
    case ResourceSegment:
    case Resource:
        return resourcesIf(isPreferred(type));
    default:
        if (!ClassRowFlag(static_cast<const CLASSTABLE*>(file.classTable), mainClass))
            return Status::Damaged;
        return Pass::Rest;
    }
}

Result<std::vector<LiveSegment>> collectReferences(ObjFileRecord& file, const Contents& contents, Progress& progress)
{
    return Collector(file, contents, progress).run();
}

}
