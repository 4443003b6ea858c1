// The entries for extensions that do more than pass their arguments on.

#include "util/extensionentries.h"

#include "common/records.h"
#include "platform/variant.h"
#include "util/config.h"
#include "util/inner/late.h"

#include <vector>

using namespace util;

namespace {

// The slots that these entries use.
enum Slot {
    DefSend = 1,
    DefGet,
    DefSet,
    NearSend = 12,
    NearGet,
    NearSet,
    ExecScriptVariant = 115,
    ExecScriptArgs,
    ExecScriptVariantSpcl
};

constexpr HandleKind instanceOrThread{1};

bool enter(STATUS* status, uint16_t instance)
{
    VLVerifyID(status, instance, instanceOrThread, 0);
    return *status == 0;
}

ARG refuseObsolete(STATUS* status, int line)
{
    internalError(line);
    *status = STATUS(Status::Failed);
    return 0;
}

template<class Field, class Value> int setField(ZAOLEINPLACE* record, Field ZAOLEINPLACE::*field, Value value)
{
    if (record)
        record->*field = Field(value);
    return 0;
}

template<class Field, class Value> int getField(const ZAOLEINPLACE* record, Field ZAOLEINPLACE::*field, Value* value)
{
    if (record)
        *value = record->*field;
    return 0;
}

}

void* linkSlot(int slot)
{
    void* const* const table = callEntry<void* const*>(Entry::Store_GetVlxLinkPtr, [] { return nullptr; });
    return table ? table[slot] : nullptr;
}

int VLVALUEtoC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, ARG)
{
    return VLVALUEtoCEx(packet, type, nullptr, out, value, 0);
}

int VLCtoVALUE(ENVPACKET* packet, VALUE* out, uint16_t type, const void* data, ARG)
{
    return VLCtoVALUEEx(packet, out, type, 0, data, 0);
}

int VLExecScriptVariant(STATUS* status, OP object, uint16_t instance, uint16_t message, uint16_t count,
                        VARIANT* arguments, ARG)
{
    const VlxVariantRequest request = {count, instance, message};
    return Link<ExecScriptVariant, int(STATUS*, OP, const VlxVariantRequest*, VARIANT*)>::call(status, object, &request,
                                                                                               arguments);
}

int VLExecScriptVariantSpcl(STATUS* status, OP object, uint16_t instance, uint16_t message, uint16_t modeAndCount,
                            VARIANT* arguments, ARG)
{
    using Send = Link<ExecScriptVariantSpcl, int(STATUS*, OP, uint16_t, uint16_t, VARIANT*)>;
    return enter(status, instance) && Send::call(status, object, message, modeAndCount, arguments);
}

int VLAutoExecScriptVariant(STATUS* status, VALUE target, uint16_t instance, const char* message, uint16_t count,
                            VARIANT* arguments, ARG)
{
    using Send = Link<ExecScriptArgs, int(STATUS*, VALUE, uint16_t, VARIANT*)>;
    std::vector<VARIANT> withName(arguments, arguments + count);
    withName.push_back(VariantOfPointer(VT_LPSTR, const_cast<char*>(message)));
    return enter(status, instance) && Send::call(status, target, count, withName.data());
}

void* VLGetNearDataSendProc() { return linkSlot(DefSend); }
void* VLGetNearDataGetProc() { return linkSlot(DefGet); }
void* VLGetNearDataSetProc() { return linkSlot(DefSet); }
void* VLGetNearSendProc() { return linkSlot(NearSend); }
void* VLGetNearGetProc() { return linkSlot(NearGet); }
void* VLGetNearSetProc() { return linkSlot(NearSet); }

ARG VLNearSend(STATUS* status, ARG, ARG, ARG, ARG) { return refuseObsolete(status, 759); }
ARG VLNearSet(STATUS* status, ARG, ARG, ARG, ARG) { return refuseObsolete(status, 785); }
ARG VLNearGet(STATUS* status, ARG, ARG, ARG, ARG) { return refuseObsolete(status, 811); }

void VLFatal(const char* source, int line, int mayContinue) { VellumiaFatal(source, line, mayContinue); }

int VLZAOLEINPLACE_SetHasInPlaceActiveObject(ZAOLEINPLACE* record, int has, ARG)
{
    return setField(record, &ZAOLEINPLACE::hasActiveObject, has);
}

int VLZAOLEINPLACE_SetInPlaceActiveWindow(ZAOLEINPLACE* record, HWND window, ARG)
{
    return setField(record, &ZAOLEINPLACE::activeWindow, LOWORD(window));
}

int VLZAOLEINPLACE_GetCurrentObject(ZAOLEINPLACE* record, OP* object, ARG)
{
    return getField(record, &ZAOLEINPLACE::siteObject, object);
}

int VLZAOLEINPLACE_SetCurrentObject(ZAOLEINPLACE* record, OP object, ARG)
{
    return setField(record, &ZAOLEINPLACE::siteObject, object);
}

int VLZAOLEINPLACE_GetCDBID(ZAOLEINPLACE* record, uint32_t* instance, ARG)
{
    return getField(record, &ZAOLEINPLACE::instance, instance);
}

int VLZAOLEINPLACE_GetTypeIdentifier(ZAOLEINPLACE* record, uint32_t* type, ARG)
{
    return getField(record, &ZAOLEINPLACE::type, type);
}

int VLZAOLEINPLACE_CallOLENotifyProc(ZAOLEINPLACE* record, ARG code, ARG first, ARG second, ARG* result, ARG)
{
    if (record && record->notify)
        *result = record->notify(record, code, first, second);
    return 0;
}

uint32_t VLGetFieldWord(const void* record, ARG, uint32_t offset, ARG)
{
    return loadNumber<uint16_t>(static_cast<const std::byte*>(record) + offset);
}

int VLSetFieldWord(void* record, ARG, uint32_t offset, uint32_t value, ARG)
{
    storeNumber<uint16_t>(static_cast<std::byte*>(record) + offset, uint16_t(value));
    return 1;
}

uint32_t VLGetFieldDWord(const void* record, ARG, uint32_t offset, ARG)
{
    return loadNumber<uint32_t>(static_cast<const std::byte*>(record) + offset);
}

int VLSetFieldDWord(void* record, ARG, uint32_t offset, uint32_t value, ARG)
{
    storeNumber<uint32_t>(static_cast<std::byte*>(record) + offset, value);
    return 1;
}
