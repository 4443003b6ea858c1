// The block of a transfer stream that says what its class numbers mean: a count, then
// for each class its number, three names, the kind of its source and a CLSID.

#include "base/store/classmap.h"

#include "base/model/transfer.h"
#include "base/store/classtableparts.h"
#include "base/store/insertion.h"
#include "base/store/sources.h"

namespace base {
namespace {

bool writeBytes(XFERSTREAM* stream, const void* bytes, size_t count)
{
    if (!XferReserve(stream, uint32_t(count)))
        return false;
    XferPut(stream, bytes, uint32_t(count));
    return true;
}

bool writeText(XFERSTREAM* stream, const char* text)
{
    const size_t length = text ? std::strlen(text) : 0;
    return XferWriteWord(stream, uint16_t(length)) && (length == 0 || writeBytes(stream, text, length));
}

bool writeEntry(XFERSTREAM* stream, const CLASSENTRY& entry)
{
    const CLSID clsid = entry.findClsid() ? *entry.findClsid() : CLSID();
    return XferWriteWord(stream, uint16_t(entry.number.get())) && writeText(stream, entry.text(entry.name))
        && writeText(stream, entry.text(entry.sourceName)) && writeText(stream, entry.text(entry.uniqueName))
        && XferWriteLong(stream, uint32_t(entry.sourceKind.get())) && writeBytes(stream, &clsid, sizeof clsid);
}

Result<std::string> readText(XFERSTREAM* stream)
{
    TRY_SET(const uint16_t length, XferReadWord(stream));
    std::string text(length, 0);
    if (length != 0 && !XferRead(stream, text.data(), length))
        return Status::EndOfStream;
    return text;
}

Result<ClassMap::Entry> readEntry(XFERSTREAM* stream)
{
    ClassMap::Entry entry;
    TRY_SET(const uint16_t number, XferReadWord(stream));
    TRY_SET(entry.name, readText(stream));
    TRY_SET(entry.sourceName, readText(stream));
    TRY_SET(entry.uniqueName, readText(stream));
    TRY_SET(const uint32_t kind, XferReadLong(stream));
    if (!XferRead(stream, &entry.clsid, sizeof entry.clsid))
        return Status::EndOfStream;
    entry.sourceNumber = ObjectClass(number);
    entry.kind = SourceKind(kind);
    return entry;
}

Result<ObjectClass> resolve(CLASSTABLE& table, const ClassMap::Entry& wanted)
{
    const auto byName = [&] {
        return findClassBySource(&table, wanted.name.c_str(), wanted.sourceName.c_str(), wanted.kind);
    };
    const CLASSENTRY* found = byName();
    if (!found) {
        const bool isFile = wanted.clsid.isNull();
        if (isFile && wanted.sourceName.empty())
            return Status::UnknownClass;
        SourceList sources;
        TRY(ClassTblListSources(table.record, &sources));
        if (sources.size() >= mostClassSources)
            return Status::TooManyExtensions;
        // The stream may come from anywhere: it names a file, never a place.
        const std::string file = SourceFileName(wanted.sourceName);
        const SourceDescription source =
            isFile ? SourceDescription{file.c_str()} : SourceDescription{nullptr, wanted.clsid, wanted.kind};
        TRY(ClassTblLinkSource(table.record, source));
        found = isFile ? byName() : ClassEntryByClsid(&table, wanted.clsid, wanted.kind);
    }
    if (!found)
        return Status::UnknownClass;
    return found->number.get();
}

}

Result<void> ClassMapWrite(const CLASSTABLE* table, XFERSTREAM* stream)
{
    const auto entries = classEntriesOf(table);
    const bool written = XferWriteWord(stream, uint16_t(entries.size()))
        && std::ranges::all_of(entries, [&](const CLASSENTRY* entry) { return writeEntry(stream, *entry); });
    return written ? Status::Ok : Status::NoMemory;
}

Result<ClassMap*> ClassMapRead(CLASSTABLE* target, XFERSTREAM* stream)
{
    auto map = std::make_unique<ClassMap>();
    map->target = target;
    TRY_SET(const uint16_t count, XferReadWord(stream));
    while (map->entries.size() < count) {
        TRY_SET(ClassMap::Entry entry, readEntry(stream));
        map->entries.push_back(std::move(entry));
    }
    return map.release();
}

void ClassMapFree(ClassMap* map) { delete map; }

Result<ObjectClass> ClassMapResolve(ClassMap* map, ObjectClass sourceNumber)
{
    const auto entry = std::ranges::find(map->entries, sourceNumber, &ClassMap::Entry::sourceNumber);
    if (entry == map->entries.end())
        return Status::UnknownClass;
    if (!entry->resolved) {
        TRY_SET(entry->resolved, resolve(*map->target, *entry));
    }
    return *entry->resolved;
}

}
