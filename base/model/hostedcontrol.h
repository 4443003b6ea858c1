// Objects that host a control or the object of another program. The store keeps the record and knows in
// which views it shows; the control itself belongs to a site of the library that hosts controls
// (util/controlcommands.h), which reads and writes the same data.
// The bodies lie in base/graphics/controls/.
#pragma once

#include "base/model/shapes.h"
#include "platform/com.h"

struct OcxSite;

namespace base {

struct BookEntry;

enum class HostedKind : uint16_t { None = 0, StaticPicture = 1, Other = 2 };

// The object of another program as old books have it: it is only kept.
struct EmbeddedRecord : GraphicRecord {
    uint8_t kept[27];
};
static_assert(liesInPlace<EmbeddedRecord>(61));

// What objects of extensions begin with.
struct ExtensionRecord : BoxRecord {
    uint8_t unused[16];
};
static_assert(liesInPlace<ExtensionRecord>(56));

// Behind that.
struct OCXOBJDATA {
    Stored<uint16_t> hasFocus;
    uint8_t unused1[6];
    Stored<uint32_t> imageSize;  // of the compound file with the control's state; 0: there is none
    Stored<uint16_t> imageId;    // huge data
    uint8_t unused2[10];
    Stored<uint16_t> sendVellumiaMessages, allowAuthorActivate, allowReaderActivate;
    uint8_t unused3[10];
    Stored<uint32_t> alwaysOne;
    uint8_t unused4[12];
    Stored<HostedKind> hosted;
    uint8_t unused5[4];
    Stored<uint16_t> isCreated;  // 0 while a new control is being made
    uint8_t unused6[2];
    Stored<uint16_t> suspendMessages;
    uint8_t unused7[56];

    void forgetImage()
    {
        imageSize = 0;
        imageId = 0;
    }
};
static_assert(liesInPlace<OCXOBJDATA>(124) && offsetof(OCXOBJDATA, hosted) == 56
              && offsetof(OCXOBJDATA, suspendMessages) == 66);

inline OCXOBJDATA& controlDataOf(OP object) { return *static_cast<OCXOBJDATA*>(ClassInstanceData(object, {})); }

// What an object has only while its layer is loaded.
struct ControlState {
    OcxSite* site = nullptr;
    std::vector<CDBID> views;  // the control lives in the first; the others wait for it
};

// Why a control is asked to save itself.
enum class SaveOccasion : ARG {
    Book = 0,
    BookAsOtherFile = 1,
    InPassing = 2,  // its page or its book may be let go, and no script waits for the outcome
};

// How it is drawn. For the next two numbers the store draws a placeholder.
enum class ControlDrawing : uint16_t {
    InView = 0,
    AsPicture = 3,  // onto paper or into a bitmap, wherever the control lives
};

// First argument of StoreMessage::InitialiseControl.
enum class ControlOrigin : int { Inserted = 1, Drawn = 2 };

// Its second argument with ControlOrigin::Inserted: what the user has chosen.
struct OLEUIINSERTOBJECT {
    static constexpr uint32_t CreateNew = 2, Link = 8, AsIcon = 0x10;

    uint32_t flags = 0;
    GUID classId = {};
    std::string file = {};
    HGLOBAL icon = 0;  // a METAFILEPICT, which stays the caller's
};

#pragma GCC visibility push(default)

// Good until the next call of a control or a client.
ControlState& ensureControlState(OP object);
// Null when it has none.
OcxSite* findControlSite(OP object);
// What a user does to a control marks no record. So before a book that isn't marked is taken to be unchanged,
// those that are in a view save themselves.
Status askShownControls(BookEntry& book, SaveOccasion occasion);

// Drawn, inserted, pasted or copied for a reader, in this run of the program.
bool isMadeForReader(OP object);
void setMadeForReader(OP object, bool isSo);
// They are that in the other file too.
void noteControlsSavedAs(const BookEntry& book, const std::string& path);

#pragma GCC visibility pop

}
