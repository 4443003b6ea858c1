// Values and script errors on their way between extensions and scripts.

#include "base/model/extension.h"

#include "base/model/store.h"
#include "base/store/automation.h"
#include "base/value/simple.h"
#include "common/guards.h"
#include "platform/choose.h"
#include "util/language.h"

namespace base {

// Makes script values from C data, passes messages and properties to objects behind references,
// and puts errors of extensions into the environment packet. The type alone decides how
// LinkCtoVALUEEx reads the data, so it must match what the pointer leads to; an unknown type gives
// 0 and leaves the output untouched. Errors take two steps: LinkSetEnvironmentPacketError stores
// code and text, and LinkShowEnvironmentPacketError later shows and clears them.
int LinkCtoVALUEEx(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t subType, const void* data)
{
    switch (type) {
    case KindInteger:
        return LinkIntegerVALUE(packet, out, loadNumber<int32_t>(data));
    // Read as unsigned, so 0xFFFF becomes 65535 and not -1.
    case vlxWordType:
        return LinkIntegerVALUE(packet, out, loadNumber<uint16_t>(data));
    case KindCPoint:
        return ValuenewCPOINT(packet, out, data);
    case KindString:
        return newString(packet, out, static_cast<const char*>(data));
    case KindDouble:
        return VALUEnewDOUBLE(packet, out, loadNumber<double>(data));
    case KindLong:
        return VALUEnewFromLong(packet, out, loadNumber<int32_t>(data));
    case KindRgbColor:
        return VALUEnewCOLOR(packet, out, loadNumber<COLORREF>(data), 1);
    case KindPropEnum: {
        const auto& named = *static_cast<const VlxPropertyChoice*>(data);
        return VALUEnewPROPENUM(packet, out, named.number, named.name);
    }
    case KindExtended:
        return VALUEnewEXTENDED(packet, out, subType, static_cast<IDispatch* const*>(data));
    default:
        return 0;
    }
}

int LinkCtoVALUE(ENVPACKET* packet, VALUE* out, uint16_t type, const void* data)
{
    return LinkCtoVALUEEx(packet, out, type, 0, data);
}

int LinkIntegerVALUE(ENVPACKET* packet, VALUE* out, int32_t number) { return ValuenewINTEGER(packet, out, number); }

int LinkVALUEnewSTRING(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length)
{
    return VALUEnewSTRING(packet, out, text, length);
}

uint16_t LinkGraphicRefWord(ENVPACKET* packet, VALUE value)
{
    // Other kinds of value hold no object and give 0.
    const bool isObject = kindOf(value) == KindGraphic || kindOf(value) == KindCdbGraphic;
    return isObject ? nearOffsetOf(CdbObjectOfHeapVALUE(packet, value)) : uint16_t{0};
}

int LinkCdbSendVALUE(STATUS* status, ARG* result, VALUE reference, StoreMessage message, ARG first, ARG second)
{
    *result = CdbSendVALUE(status, reference, message, first, second);
    // The result is written even on failure; this return value tells whether the status was good.
    return *status == 0;
}

int LinkCdbGetVALUE(STATUS* status, ARG* result, VALUE reference, Property property, ARG first, ARG second)
{
    *result = CdbGetVALUE(status, reference, property, first, second);
    return *status == 0;
}

int LinkSetEnvironmentPacketError(ENVPACKET* packet, uint16_t code, const char* text)
{
    CDBresetPLErr(packet);
    packet->severity = SeverityNumber;
    packet->code = code;
    // The text outlives the handler that fails.
    const Replaced<uint16_t> globalFrame(packet->frame, 0);
    VALUE made;
    // If the text can't be made the answer is 0, although severity and code have already been
    // written.
    if (!newString(packet, &made, text))
        return 0;
    packet->text = made;
    return 1;
}

int LinkShowEnvironmentPacketError(ENVPACKET* packet, int show, int alwaysClear)
{
    constexpr uint16_t firstOfExtensions = 16000, lastOfExtensions = 17999, caption = 275;
    // Errors outside 16000 to 17999 are left in the packet untouched, for example 15999 or 18000,
    // and the answer is 1 all the same.
    if (packet->severity == 0 || packet->code < firstOfExtensions || packet->code > lastOfExtensions)
        return 1;
    if (!packet->quiet && show)
        MessageBox(0, std::string(textOf(packet, packet->text)).c_str(), localizedString(caption).c_str(),
                   MB_TASKMODAL | MB_ICONASTERISK);
    // A quiet packet keeps its error for whoever made it quiet, unless alwaysClear is set. Any
    // other loses it, even when show was 0 and no message appeared.
    if (!packet->quiet || alwaysClear)
        CDBresetPLErr(packet);
    return 1;
}

}
