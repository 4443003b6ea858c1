// The life of values that are automation objects, and what they are converted to.
//
// A text never becomes an address: an object that must be written as text gets a number, which names it
// for as long as a value holds it.

#include "base/store/inner/automation.h"

#include "base/value/convert.h"
#include "base/value/simple.h"
#include "common/records.h"
#include "platform/dispatch.h"

#include <charconv>
#include <unordered_map>

namespace base {
namespace {

struct Known {
    uint32_t number = 0;
    uint32_t companions = 0;
};

// It never ends: the last values may end behind it.
std::unordered_map<IDispatch*, Known>& knownObjects()
{
    static auto& all = *new std::unordered_map<IDispatch*, Known>;
    return all;
}

int newValue(ENVPACKET* packet, VALUE* out, uint16_t frame, uint16_t subType, ComPtr<Companion> companion)
{
    *out = ValExtObjAlloc(std::make_unique<CValExtObj>(subType, std::move(companion)), packet->heap, frame);
    return *out != noValue;
}

CValExtObj* automationOf(ENVPACKET* packet, VALUE value) { return asAutomation(extendedObject(packet->heap, value)); }

// A value that is needed for one conversion. Objects may lead to each other without end.
class DefaultProperty {
public:
    DefaultProperty(ENVPACKET* packet, CValExtObj& object) : packet_(packet)
    {
        constexpr int deepest = 8;
        exists_ =
            ++depth_ <= deepest && CValExtObj_Get(packet, &object, nullptr, &value_, false) == DispatchResult::Done;
    }
    ~DefaultProperty() { --depth_; }
    DefaultProperty(const DefaultProperty&) = delete;
    DefaultProperty& operator=(const DefaultProperty&) = delete;

    // A new value; the property's own is freed.
    bool convert(uint16_t type, VALUE* out) const
    {
        const bool isDone = exists_ && VALUEconvert(packet_, type, out, value_);
        if (exists_ && *out != value_)
            VALUEfree(packet_, value_);
        return isDone;
    }

private:
    static inline int depth_ = 0;
    ENVPACKET* packet_;
    VALUE value_;
    bool exists_;
};

}

Companion::Companion(SIMPLEDISPATCH* made) : dispatch(made), object(ACXCVlkSimpleOLEDispatch_GetIDispatch(made))
{
    static uint32_t lastNumber = 0;
    Known& known = knownObjects()[object];
    if (known.companions++ == 0 && object)
        known.number = ++lastNumber;
}

Companion::~Companion()
{
    if (--knownObjects()[object].companions == 0)
        knownObjects().erase(object);
    ACXCVlkSimpleOLEDispatch_delete(dispatch);
}

IDispatch* findAutomationObject(std::string_view text)
{
    uint32_t number = 0;
    if (std::from_chars(text.begin(), text.end(), number).ptr != text.end())
        return nullptr;
    for (const auto& [object, known] : knownObjects())
        if (known.number == number)
            return object;
    return nullptr;
}

int CValExtObj::toString(ENVPACKET* packet, VALUE* out, VALUE)
{
    const uint32_t number = companion ? knownObjects()[companion->object].number : 0;
    *out = noValue;
    return DefaultProperty(packet, *this).convert(KindString, out) || newString(packet, out, std::to_string(number));
}

int CValExtObj::copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE)
{
    if (newValue(packet, out, frame, subType_, companion))
        return 1;
    CDBsetPLErr(packet, SeverityNumber, Status::TableFull);
    return 0;
}

// The object itself isn't stored.
int CValExtObj::store(ENVPACKET*, VALUE, std::span<std::byte> stream)
{
    storeNumber<uint32_t>(stream.data(), 0);
    return 1;
}

int CValExtObj::convert(ENVPACKET* packet, uint16_t type, ExtendedObject* like, VALUE* out, VALUE value)
{
    if (type == KindString)
        return toString(packet, out, value);
    if (type == KindExtended && like && like->subType() == subType_)
        return copy(packet, packet->frame, out, value);
    *out = noValue;
    return DefaultProperty(packet, *this).convert(type, out);
}

int CValExtObj::convertToC(ENVPACKET* packet, uint16_t type, ExtendedObject* like, CDatum* out, VALUE value)
{
    if (type == KindExtended && like && like->subType() == subType_) {
        out->record = companion ? companion->object : nullptr;
        return 1;
    }
    VALUE converted;
    return convert(packet, type, like, &converted, value) && VALUEasCEx(packet, type, like, out, converted);
}

int CValExtObj::getProperty(ENVPACKET* packet, const char* name, VALUE* out)
{
    return CValExtObj_Get(packet, this, name, out, true) == DispatchResult::Done;
}

int CValExtObj::setProperty(ENVPACKET* packet, const char* name, VALUE value)
{
    setAutomationProperty(packet, this, name, value, {});
    return packet->severity == 0;
}

int VALUEnewEXTENDED(ENVPACKET* packet, VALUE* out, uint16_t subType, IDispatch* const* object, int)
{
    IUnknown* const unknown = object ? *object : nullptr;
    SIMPLEDISPATCH* const dispatch = unknown && isAutomation(subType) ? ACXCVlkSimpleOLEDispatch_new(unknown) : nullptr;
    if (isAutomation(subType) && (dispatch || !unknown)
        && newValue(packet, out, packet->frame, subType, dispatch ? new Companion(dispatch) : nullptr))
        return 1;
    *out = emptyValue;
    return 0;
}

VALUE CreateAutomationObject(ENVPACKET* packet, const char* className, uint16_t instance, VALUE eventTarget)
{
    SIMPLEDISPATCH* dispatch = nullptr;
    int isConnected = 0;
    if (!ACXCreateObject(className, instance, eventTarget, &dispatch, &isConnected))
        return emptyValue;
    const ComPtr<Companion> companion = new Companion(dispatch);
    if (isConnected)
        companion->eventTarget = Reference(CdbRefVALUE(eventTarget));
    VALUE made;
    return newValue(packet, &made, packet->frame, AutomationForwarded, companion) ? made : emptyValue;
}

int VALUEextendedSubType(ENVPACKET* packet, VALUE value, uint16_t* subType)
{
    ExtendedObject* const object = extendedObject(packet->heap, value);
    *subType = object ? object->subType() : 0;
    return object != nullptr;
}

uint16_t VALUEextSubType(ENVPACKET* packet, VALUE value)
{
    uint16_t subType;
    VALUEextendedSubType(packet, value, &subType);
    return subType;
}

int VALUEextendedSpecialAbilities(ENVPACKET* packet, VALUE value, uint16_t* abilities)
{
    ExtendedObject* const object = extendedObject(packet->heap, value);
    *abilities = asAutomation(object) ? hasProperties | hasMethods : 0;
    return object != nullptr;
}

int VALUEidispatchGetIDispatch(ENVPACKET* packet, VALUE value, IDispatch** object)
{
    const CValExtObj* const automation = automationOf(packet, value);
    *object = automation && automation->companion ? automation->companion->object : nullptr;
    return automation != nullptr;
}

}
