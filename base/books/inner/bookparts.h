// What the files of the Book class call of each other.
#pragma once

#include "base/model/arguments.h"
#include "base/model/book.h"
#include "base/model/stored.h"

namespace base {

class Walk;
struct XFERSTREAM;

// bookrecord.cpp

Status initialiseBook(OP book, const BookCreation& creation);
// The answer to Loaded.
Status upgradeBook(OP book);
// A segment that has once had a near handle keeps its table of them, which tells it from those of old books.
Status giveHandleTable(OP anyOfSegment);
bool hasHandleTable(OP anyOfSegment);
// The list of user properties of an old book, in the present form.
Status upgradeUserProperties(OP owner, Stored<uint16_t>& list);
Result<RecordLock> lockMainViewer(OP book);
// All that show this book, whichever is the current one.
void tellClients(OP book, Notice notice, Argument first = {}, Argument second = {});

// bookwalk.cpp

Status walkBook(const Walk& walk);

// pageediting.cpp. What fails leaves the book as it was.

// Without a background it gets a new one.
Result<OH> addPage(OP book, OH background, uint16_t position);
Result<int> insertTransferredPage(OP book, XFERSTREAM* stream, PagePlace& place);
// 1: its background has gone too.
Result<int> deletePage(OP book, uint32_t number, PagePlace& place);
Status movePage(OP book, uint16_t from, uint16_t to);
Status reorderPages(OP book, const PageOrder& request);
Result<OH> ensureHiddenPage(OP book);

// nametable.cpp

Status makeNameIndex(OP book, LayerList list);
// While the lock is held, taking that name out again needs neither the file nor memory.
Result<RecordLock> holdNameBucket(OP book, LayerList list, std::string_view name);
Status walkNameIndex(const Walk& walk, uint16_t nearOffset);

// enumerations.cpp

Status enumerate(OP book, StoreMessage which, BookEnumCallback callback, BookEnumeration* record);
Result<uint32_t> BookCountWindows(OP book);

// mediapaths.cpp. The property is one of the four media paths.

// In lower case. With two drives "<cdrom>\media;" becomes "d:\\media;e:\\media;".
Result<std::string> expandCdDrives(std::string paths, const std::vector<std::string>& roots, size_t room);
Result<VALUE> getMediaPath(OP book, Property which, ENVPACKET* packet);
Status setMediaPath(OP book, Property which, const char* paths);
Status BookSetDefaultMediaPath(OP book);
Result<VALUE> BookRuntimeFolder(OP book, ENVPACKET* packet);
bool getShowConfirm(OP book);
Status setShowConfirm(OP book, bool confirms);

}
