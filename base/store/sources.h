// The files that bring classes into a book: libraries of extensions, bound system
// books, controls. The book is named by any locked record of it.
#pragma once

#include "base/model/classes.h"
#include "common/result.h"

namespace base {

// What to link or unlink: a file, or without one a control.
struct SourceDescription {
    const char* file = nullptr;
    CLSID clsid = {};
    SourceKind kind = SourceKind::Library;
};

struct SourceRecord {
    SourceKind kind = SourceKind::Library;
    std::string name;
    std::string path;  // where the file was found, or what the control is called
    CLSID clsid = {};
};
using SourceList = std::vector<SourceRecord>;

struct SourceUse {
    struct Class {
        uint32_t objects = 0;
        std::string name;
    };

    bool mayRemove = false;
    bool loaded = false;
    std::vector<Class> classes;  // those that have objects
};

enum class Linked : int { Done = 1, Already = 3 };
enum class Unlinked : int { Done = 1, NotLinked = 2, InUse = 3, SystemBookInUse = 4 };

#pragma GCC visibility push(default)

// The forms with Notify tell the user when there was nothing to do, or it can't be done.
Result<Linked> ClassTblLinkSource(OP record, const SourceDescription& source);
Result<Linked> ClassTblLinkSourceNotify(OP record, const SourceDescription& source);
Result<Unlinked> ClassTblUnlinkSource(OP record, const SourceDescription& source);
Result<Unlinked> ClassTblUnlinkSourceNotify(OP record, const SourceDescription& source);
// Links and unlinks until the book has just these.
Result<void> ClassTblSetSources(OP record, const SourceList& sources);

Result<void> ClassTblListSources(OP record, SourceList* sources);
int ClassTblSourceUse(OP record, const SourceRecord& source, SourceUse* use);
Result<bool> isSourceLinked(OP record, const char* file);
// Lists of names, or emptyValue. The second has the files of controls too.
Result<VALUE> ClassTblSourceNames(CLASSTABLE* table, ENVPACKET* packet);
Result<VALUE> ClassTblSourceFiles(CLASSTABLE* table, ENVPACKET* packet);
// Adds the loaded sources that the list doesn't have yet.
int addLoadedSources(ENVPACKET* packet, VALUE* list, const CLASSTABLE* table);

// Find the file or the control, and let it enter its classes. Retry: the file is not
// there, and the user did not find it either.
Result<void> LinkSourceFile(const char* name, ObjFile file, SourceKind kind);
Result<void> LinkActiveXClass(const CLSID& clsid, SourceKind kind, ARG argument);
// Enters the classes that the book has of a missing file as placeholders.
Result<void> LinkPlaceholderClasses(const char* name, CLASSDESC* desc);
// Whether the book has objects of such classes. Nobody knows what else of the book they hold.
int hasPlaceholderObjects(const CLASSTABLE* table);
// Beside the book, in the system's places, beside the program, or where it was when the user linked it. NotFound.
Result<std::string> FindSourceFile(const char* name, ObjFile file);
// A copy of the book in another folder finds its files where this one has them.
void keepPlacesForCopy(const CLASSTABLE& table, const std::string& copy);
// As books know their sources: a name is never taken for a place.
std::string SourceFileName(const std::string& path);
// The same in capitals, to compare them.
std::string SourceNameOfPath(const char* path);
// Links all sources of the one record's book into that of the other.
Result<void> LinkAllSourcesFrom(OP from, OP into);

#pragma GCC visibility pop

}
