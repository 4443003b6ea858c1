// The classes of one book as another numbers them. Objects that are copied between
// books carry their old class numbers; the stream begins with what those mean.
#pragma once

#include "base/model/classes.h"
#include "common/result.h"

namespace base {

struct XFERSTREAM;

struct ClassMap {
    struct Entry {
        ObjectClass sourceNumber = {};
        std::string name, sourceName, uniqueName;
        SourceKind kind = SourceKind::BuiltIn;
        CLSID clsid;
        std::optional<ObjectClass> resolved;
    };

    CLASSTABLE* target = nullptr;
    std::vector<Entry> entries;
};

#pragma GCC visibility push(default)

Result<void> ClassMapWrite(const CLASSTABLE* table, XFERSTREAM* stream);
Result<ClassMap*> ClassMapRead(CLASSTABLE* target, XFERSTREAM* stream);
void ClassMapFree(ClassMap* map);
// The number in the target book, into which the class is linked when it isn't there.
Result<ObjectClass> ClassMapResolve(ClassMap* map, ObjectClass sourceNumber);

#pragma GCC visibility pop

}
