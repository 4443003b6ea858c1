// What a resource has beside its data, and what its filter can tell about that. Read resources.h first.
#pragma once

#include "base/model/resources.h"
#include "common/result.h"

namespace base {

struct ENVPACKET;

// What is asked of a resource's filter. Pairs are packed, the first number in the lower half; texts are written
// into a buffer.
enum class ResourceQuestion : uint16_t {
    ByteCount = 0,
    Size = 1,
    ColorDepth = 2,
    HotSpot = 3,
    PaletteSize = 4,
    ClipMediaType = 5,
    ClipSourceName = 6,  // as it is stored
    ClipFirst = 7,
    ClipSecond = 8,
    ClipTimeFormat = 9,
    FontFamily = 10,
    FontStyle = 11,
    FontFullName = 12,
    FontCopyright = 13,
    HasOwnColors = 14,
    ChangeCount = 15,  // of any type
    ClipSource = 16,
};

#pragma GCC visibility push(default)

uint32_t ResMgrGetRefCnt(STATUS* status, ResourceType type, uint16_t id, uint16_t book);
void ResMgrSetName(STATUS* status, const char* name, ResourceType type, uint16_t id, uint16_t book);
// Only Property::ChangedBits.
VALUE ResMgrGetProperty(STATUS* status, ENVPACKET* packet, const RESREF* resource, Property property);
void ResMgrSetProperty(STATUS* status, ENVPACKET* packet, const RESREF* resource, Property property, VALUE value);
// Of bitmaps: the colour that lets the ground show through.
int ResMgrGetUseChromaKey(STATUS* status, const RESREF* bitmap);
void ResMgrSetUseChromaKey(STATUS* status, int on, const RESREF* bitmap);
COLORREF ResMgrGetChromaColor(STATUS* status, const RESREF* bitmap);
void ResMgrSetChromaColor(STATUS* status, COLORREF color, const RESREF* bitmap);

// ResMgrSendMessage for those who only ask.
Result<uint32_t> askResource(const RESREF* resource, ResourceQuestion question, std::span<char> buffer);

#pragma GCC visibility pop

}
