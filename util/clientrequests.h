// What this library asks of the store and its clients, which lie above it.
#pragma once

#include "common/types.h"

namespace base {
enum class Notice : uint16_t;
}

// The store has the names of all notices, and checks these against them.
namespace clientNotice {
constexpr Notice GetMapping{82}, GetEnvPacket{83}, GetInstanceWindow{101}, DeactivateOleSite{104},
    GetOleInPlaceRecord{106}, GetBookVersion{111};
}

// To the frame of a viewer. wParam: CallBackKind; lParam: CallBackRequest.
constexpr uint32_t callBackMessage = 1195;

enum class CallBackKind : WPARAM { Store, Preview, HeaderEditor, Heap };

// The arguments of the call-back, the last one first.
struct CallBackRequest {
    ARG first, second;
    uint16_t code;
};

// A message of an extension's class, whose arguments are VARIANTs.
struct VlxVariantRequest {
    uint16_t argumentCount = 0;
    uint16_t handle = 0;  // of an instance or thread; 0: the current one
    uint16_t message = 0;
};
