// What a library with classes of its own sees of the store. It exports
//
//     int VLXInit(STATUS* status, int version, CLASSDESC* desc);
//
// and there registers each class, with that desc and status. For all else it calls through
// the table of GetVlxLinkPtr: linkslots.def lists the slots. Most hold a function of the store
// itself; these are the others.
//
// Objects are locked records. A handle of 0 is no instance; a null object means the current book.
// The bodies lie in base/authoring/extensions/ and base/display/views/.
#pragma once

#include "base/model/classes.h"
#include "base/model/client.h"
#include "base/model/instance.h"
#include "util/clientrequests.h"
#include "util/help.h"

namespace platform {
struct VARIANT;
}

namespace base {

struct DRAWPASS;
struct RESREF;
struct XFERSTREAM;
enum class ResourceSource : uint16_t;
enum class ResourceType : uint16_t;

constexpr int extensionVersion = 2;
using ExtensionInit = int (*)(STATUS* status, int version, CLASSDESC* desc);

struct VlxClassInfo : CLASSINFO {
    Behaviours behaviours = {};  // SolidColors, TakesFocus, and those from Graphic on
};

enum class LinkSlot : uint8_t {
#define SLOT(number, name, function) name = number,
#include "base/model/linkslots.def"
#undef SLOT
};
constexpr size_t linkSlotCount = 121;

// A C value of the type KindPropEnum.
struct VlxPropertyChoice {
    uint16_t number = 0;
    const char* name = nullptr;
};
// A C value of this type has 16 bits and no sign.
constexpr uint16_t vlxWordType = 42;

enum class HelpRequest : uint16_t { Ask = 1, ShowHelp, SaveContext, Dialog, RestoreContext, ShowContextHelp };
struct VlxHelp {
    uint16_t result = 0;
    HWND window = 0;
    uint16_t id = 0;  // of the dialog or topic
    HelpContext context;
    bool isSaved = false;
};

// Begins with a window that knows its instance.
struct VlxWindow {
    HWND window = 0;
};

using InstanceCallback = int (*)(STATUS* status, CDBID instance, void* data);

#pragma GCC visibility push(default)

// By LinkSlot, and behind them a pointer with all bits set.
void* const* GetVlxLinkPtr();

// Classes

int LinkRegisterClass(ARG linkArgument, VlxClassInfo* info);
int LinkAddLoadedSource(const CLASSDESC* desc, const char* name);
// The data that the book keeps for the class.
void* LinkGetClassData(OP object, ObjectClass number);
uint16_t LinkGetClassID(STATUS* status, OP object, const char* name, const char* source);
ARG LinkReturnZero();

// Records

// In the object's segment. Without a name a plain block; with a size of 0 as large as the class says.
OP LinkNearAlloc(STATUS* status, OP object, uint32_t size, const char* className, const char* source);
OP LinkNearRealloc(STATUS* status, OP record, uint32_t size);
int LinkNearFree(OP record);
ARG LinkSend(STATUS* status, OP object, StoreMessage message, ARG first, ARG second);
ARG LinkGet(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG LinkSet(STATUS* status, OP object, Property property, ARG first, ARG second);
ARG LinkSendByParts(STATUS* status, OP anyOfSegment, uint16_t nearOffset, StoreMessage message, ARG first, ARG second);
OP LinkObjTouch(OP object);
uint16_t LinkHugeAlloc(STATUS* status, OP object, uint32_t size);
int LinkHugeFree(STATUS* status, OP object, uint16_t id);
uint32_t LinkHugeSetData(STATUS* status, OP object, uint16_t id, const void* bytes, uint32_t count);
uint32_t LinkHugeGetData(STATUS* status, OP object, uint16_t id, void* buffer, uint32_t count);
int LinkStreamOut(STATUS* status, XFERSTREAM* stream, OP record, uint32_t size);
OP LinkStreamIn(STATUS* status, XFERSTREAM* stream, OP anyOfSegment);
// What XferWriteBlock has written, without its count.
int LinkRdStreamBuff(XFERSTREAM* stream, void* buffer, uint32_t count);

// Resources of the current book

int LinkResMgrAddResource(STATUS* status, RESREF* out, ResourceType type, const char* name, ResourceSource kind,
                          ARG source);
void LinkResMgrAddRef(STATUS* status, ResourceType type, uint16_t storedId);
void LinkResMgrReleaseRef(STATUS* status, ResourceType type, uint16_t storedId, int deleteWhenUnused);
HPALETTE LinkBuildBookPalette(ARG, OP object);

// Instances

ARG LinkSendInst(CDBID instance, Notice notice, ARG first, ARG second);
int LinkAuthorMode(ARG, CDBID instance);
CDBID LinkGetCDBID(const CDBID* record);
CDBID LinkCurrentCDBID();
// The number of the loaded book that the current instance has.
uint16_t LinkCurrentThreadWord();
ARG LinkNotifyInstance74(STATUS* status, CDBID instance, ARG argument);
int LinkNotifyBookViewers(Notice notice, ARG first, ARG second);
ARG LinkNotifyWindowInstance(VlxWindow* record, Notice notice, ARG first, ARG second);
int LinkEnumAllCdbIDInstances(STATUS* status, InstanceCallback callback, void* data);
// Length + 1; 0 for a book that has no file.
int LinkGetBookPath(char* buffer, int size);
int LinkContextHelp(CDBID, ARG, HelpRequest kind, VlxHelp* request);
// 0: no message was waiting.
int LinkMessagePump(uint32_t milliseconds);

// Drawing

HDC LinkGetHDC(const DRAWPASS* pass);
int LinkDrawCtxSetPen(ARG, DRAWPASS* pass, int style, COLORREF color);
void LinkFixPenRect(RECT* pixels, const RECT* pageUnits);
void LinkClientToPage(POINT* point, int16_t scrollX, int16_t scrollY, uint16_t scale);
void LinkPageToClient(POINT* point, int16_t scrollX, int16_t scrollY, uint16_t scale);
int LinkPixelSize(ARG, int16_t* width, int16_t* height);
int LinkImagingToPrinter();
void LinkDamagedObject(CDBID view, unsigned options, OP object);
// The window of the next object above this one that has any.
HWND LinkGetHWNDInsertAfter(OP object, CDBID view);
int LinkGetBkgndRgbFillColor(STATUS* status, OP object, COLORREF* color);
// The image that the view draws into; 0 when it draws straight into its window. The rectangle is the box round
// the damage of a level, or with -1 all of the image.
HBITMAP LinkViewBitmap(RECT* rect, CDBID view, int level);
int LinkViewSelectBitmap(CDBID view);

// Values

// 0 for a type that has no C form. That of an automation object is its IDispatch*.
int LinkCtoVALUEEx(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t subType, const void* data);
int LinkCtoVALUE(ENVPACKET* packet, VALUE* out, uint16_t type, const void* data);
int LinkIntegerVALUE(ENVPACKET*, VALUE* out, int32_t number);
int LinkVALUEnewSTRING(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length);
// The near offset of an object; 0 for other values.
uint16_t LinkGraphicRefWord(ENVPACKET* packet, VALUE value);
int LinkCdbSendVALUE(STATUS* status, ARG* result, VALUE reference, StoreMessage message, ARG first, ARG second);
int LinkCdbGetVALUE(STATUS* status, ARG* result, VALUE reference, Property property, ARG first, ARG second);
int LinkSetEnvironmentPacketError(ENVPACKET* packet, uint16_t code, const char* text);
int LinkShowEnvironmentPacketError(ENVPACKET* packet, int show, int alwaysClear);

// Messages to scripts, which the client of an instance sends. 1 when it has. Arguments are those of ScriptRequest.

// One of the messages that the object's class has registered.
int LinkExecScript(STATUS* status, OP object, uint16_t message, uint16_t category, uint16_t count,
                   const void* const* arguments, ARG = 0, ARG = 0, ARG = 0);
int LinkExecScriptDynamic(STATUS* status, CDBID instance, OP object, const char* name, uint16_t category,
                          uint16_t count, const void* const* arguments, ARG, ARG, ARG, uint16_t typeCount,
                          const VLXARGINFO* types);
int LinkExecScriptVariant(STATUS* status, OP object, const VlxVariantRequest* request, VARIANT* arguments);
// One more VARIANT follows the arguments; it points to the name of the message.
int LinkExecScriptArgs(STATUS* status, VALUE target, uint16_t count, VARIANT* arguments);
// The upper byte of the count is 1: the first argument is a point, written as text.
int LinkExecScriptVariantSpcl(STATUS* status, OP object, uint16_t message, uint16_t modeAndCount, VARIANT* arguments);

#pragma GCC visibility pop

}
