// The entries through which extensions reach the store without being linked against it. Most come
// from extensionentries.def and sinkentries.def; base/model/extension.h tells what their slots do.
//
// While the store can't be loaded they do nothing and answer 0. An argument without a name is ignored.
#pragma once

#include "util/clientrequests.h"
#include "util/inplacerecord.h"

#include <tuple>
#include <utility>

namespace platform {
struct IDispatch;
struct VARIANT;
}
enum class Property : uint16_t;
namespace base {
class ClipData;
class ExtendedObject;
struct CDBINSTANCE;
struct CLASSROW;
struct DRAWPASS;
struct ENVPACKET;
struct FDESC;
struct FONTENTRY;
struct VLXARGINFO;
struct VlxClassInfo;
struct XFERSTREAM;
union CDatum;
enum class FocusMode : uint16_t;
enum class HandleKind : uint8_t;
enum class ObjectClass : uint16_t;
enum class StoreMessage : uint16_t;
}

#pragma GCC visibility push(default)

// The function in a slot of the store's table; null without a store.
void* linkSlot(int slot);

// VLVALUEtoCEx and VLCtoVALUEEx without a sub-type.
int VLVALUEtoC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, ARG);
int VLCtoVALUE(ENVPACKET* packet, VALUE* out, uint16_t type, const void* data, ARG);

// A message of the object's class, for the client of that instance. The first argument comes first.
int VLExecScriptVariant(STATUS* status, OP object, uint16_t instance, uint16_t message, uint16_t count,
                        VARIANT* arguments, ARG);
// The same where the first argument is a point, written as text: the count has 256 added.
int VLExecScriptVariantSpcl(STATUS* status, OP object, uint16_t instance, uint16_t message, uint16_t modeAndCount,
                            VARIANT* arguments, ARG);
// Any message to any book, layer or object.
int VLAutoExecScriptVariant(STATUS* status, VALUE target, uint16_t instance, const char* message, uint16_t count,
                            VARIANT* arguments, ARG);

// The default handlers of extension classes.
void* VLGetNearDataSendProc();
void* VLGetNearDataGetProc();
void* VLGetNearDataSetProc();
// Each a function that answers 0.
void* VLGetNearSendProc();
void* VLGetNearGetProc();
void* VLGetNearSetProc();
// Obsolete: an internal error, and Status::Failed.
ARG VLNearSend(STATUS* status, ARG, ARG, ARG, ARG);
ARG VLNearSet(STATUS* status, ARG, ARG, ARG, ARG);
ARG VLNearGet(STATUS* status, ARG, ARG, ARG, ARG);

void VLFatal(const char* source, int line, int mayContinue);

// These do nothing without a record. All answer 0.
int VLZAOLEINPLACE_SetHasInPlaceActiveObject(ZAOLEINPLACE* record, int has, ARG);
int VLZAOLEINPLACE_SetInPlaceActiveWindow(ZAOLEINPLACE* record, HWND window, ARG);
int VLZAOLEINPLACE_GetCurrentObject(ZAOLEINPLACE* record, OP* object, ARG);
int VLZAOLEINPLACE_SetCurrentObject(ZAOLEINPLACE* record, OP object, ARG);
int VLZAOLEINPLACE_GetCDBID(ZAOLEINPLACE* record, uint32_t* instance, ARG);
int VLZAOLEINPLACE_GetTypeIdentifier(ZAOLEINPLACE* record, uint32_t* type, ARG);
int VLZAOLEINPLACE_CallOLENotifyProc(ZAOLEINPLACE* record, ARG code, ARG first, ARG second, ARG* result, ARG);

// Fields of a stored record, at any offset.
uint32_t VLGetFieldWord(const void* record, ARG, uint32_t offset, ARG);
int VLSetFieldWord(void* record, ARG, uint32_t offset, uint32_t value, ARG);
uint32_t VLGetFieldDWord(const void* record, ARG, uint32_t offset, ARG);
int VLSetFieldDWord(void* record, ARG, uint32_t offset, uint32_t value, ARG);

#pragma GCC visibility pop

namespace util {

template<int slot, class Function> struct Link;
template<int slot, class R, class... P> struct Link<slot, R(P...)> {
    static R call(P... arguments)
    {
        const auto function = reinterpret_cast<R (*)(P...)>(linkSlot(slot));
        return function ? function(arguments...) : R();
    }
    static R callPlus(P... arguments, ARG) { return call(arguments...); }
};

template<auto function> struct Short;
template<class R, class... P, R (*function)(P...)> struct Short<function> {
    template<size_t... i> static R with(std::tuple_element_t<i, std::tuple<P...>>... arguments)
    {
        return function(arguments..., 0);
    }
    template<size_t... i> static constexpr auto& pick(std::index_sequence<i...>) { return with<i...>; }
    static constexpr auto& call = pick(std::make_index_sequence<sizeof...(P) - 1>());
};

}

#define LINK(ordinal, name, slot, ...) inline constexpr auto& VL##name = util::Link<slot, __VA_ARGS__>::call;
#define LINK_PLUS(ordinal, name, slot, ...) inline constexpr auto& VL##name = util::Link<slot, __VA_ARGS__>::callPlus;
#include "util/extensionentries.def"
#undef LINK
#undef LINK_PLUS

#define SINK(name) inline constexpr auto& VLSink##name = VL##name;
#define SINK_SHORT(name) inline constexpr auto& VLSink##name = util::Short<VL##name>::call;
#include "util/sinkentries.def"
#undef SINK
#undef SINK_SHORT
