// The line tables of all loaded texts. A record only says that it has one; the table is found by
// book, layer and id, so that a copy of the record, or one that was saved like that, gets nobody else's.

#include "base/text/inner/linetable.h"

#include "base/classes/layer.h"
#include "base/store/stored.h"

#include <unordered_map>

namespace text {

namespace {

std::unordered_map<uint64_t, LINETABLE> tables;

uint64_t keyOf(const FieldRecord& record)
{
    return uint64_t{fileOfRecord(&record)} << 48 | uint64_t{HIWORD(handleOfRecord(&record))} << 32 | record.id;
}

uint32_t pageIdOf(const FieldRecord& record, OP holder)
{
    return classOf(&record) == ObjectClass::RecordField && classOf(holder) == ObjectClass::Page ? layerOf(holder).id + 1
                                                                                                : 0;
}

}

LINETABLE* findLineTable(FieldRecord& record, OP holder)
{
    const auto found = record.lineTable ? tables.find(keyOf(record)) : tables.end();
    return found != tables.end() && found->second.pageId == pageIdOf(record, holder) ? &found->second : nullptr;
}

LINETABLE& ensureLineTable()
{
    assert(!wwContext().addressesItems);
    if (!wwContext().lines) {
        FieldRecord& field = wwField();
        tables[keyOf(field)] = {{wwDefaultLineMetrics()}, pageIdOf(field, wwHolder())};
        field.lineTable = 1;
        wwMarkLayoutStale();
        refreshLineTables();
    }
    return *wwContext().lines;
}

void wwFreeLineTable(OP record)
{
    FieldRecord& field = fieldOf(record);
    tables.erase(keyOf(field));
    field.lineTable = 0;
    field.layoutStale = true;
    field.layoutComplete = false;
    refreshLineTables();
}

}
