// The objects behind values that are automation objects.
#pragma once

#include "base/model/store.h"
#include "base/store/automation.h"
#include "common/counted.h"
#include "platform/variant.h"
#include "util/late.h"

namespace base {

// What the copies of one value share. A call holds it too, for scripts that hear of an event may drop the value.
class Companion : public Counted<Companion> {
public:
    // Takes the library's object over.
    explicit Companion(SIMPLEDISPATCH* dispatch);
    ~Companion();

    SIMPLEDISPATCH* const dispatch;
    IDispatch* const object;
    Reference eventTarget;
};

class CValExtObj final : public ExtendedObject {
public:
    CValExtObj(uint16_t subType, ComPtr<Companion> shared) : companion(std::move(shared)), subType_(subType) {}

    int toString(ENVPACKET* packet, VALUE* out, VALUE) override;
    int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE) override;
    uint32_t streamSize(ENVPACKET*, VALUE) override { return sizeof(uint32_t); }
    int store(ENVPACKET*, VALUE, std::span<std::byte> stream) override;
    int convert(ENVPACKET* packet, uint16_t type, ExtendedObject* like, VALUE* out, VALUE value) override;
    int convertToC(ENVPACKET* packet, uint16_t type, ExtendedObject* like, CDatum* out, VALUE value) override;
    uint16_t subType() override { return subType_; }
    int getProperty(ENVPACKET* packet, const char* name, VALUE* out) override;
    int setProperty(ENVPACKET* packet, const char* name, VALUE value) override;

    int mode() const { return subType_ == AutomationForwarded; }

    const ComPtr<Companion> companion;  // null: it holds no object

private:
    uint16_t subType_;
};

constexpr bool isAutomation(uint32_t subType) { return subType == AutomationBound || subType == AutomationForwarded; }

// Null for other objects.
inline CValExtObj* asAutomation(ExtendedObject* object)
{
    return object && isAutomation(object->subType()) ? static_cast<CValExtObj*>(object) : nullptr;
}

inline VARIANT variantOfInteger(int32_t number)
{
    return VariantOfNumber(number == int16_t(number) ? VT_I2 : VT_I4, number);
}

// The text of an object without a default property is a number. Null: no object that lives has this one.
IDispatch* findAutomationObject(std::string_view text);

}
