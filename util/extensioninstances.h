// For extensions whose objects show in several instances of the store: asking the client of one,
// and keeping something for each.
#pragma once

#include "util/inplacerecord.h"

namespace base {
struct ENVPACKET;
enum class Notice : uint16_t;
}

#pragma GCC visibility push(default)

class CDBIDWrapper {
public:
    explicit CDBIDWrapper(uint16_t instance) : instance_(instance) {}

    ENVPACKET* GetEnvPacket() const;
    HWND GetInstanceWindow() const;
    ARG DeactivateOLESite(int flag) const;
    ZAOLEINPLACE* GetOleInPlaceStruct() const;
    // 0: the client doesn't say; they are (0, 0) and 1 then.
    ARG GetMagScroll(POINT* scroll, uint16_t* magnification) const;

private:
    ARG SendInstMsg(Notice notice, ARG first = 0, ARG second = 0) const;

    uint16_t instance_;
};

// One of a list that hangs on an object. A derived class says where the object keeps the first.
// A record is removed before it is destroyed.
class VLXInstance {
public:
    // Without one of them it has neither.
    VLXInstance(OP object, uint16_t instance);
    virtual ~VLXInstance() = default;

    // Makes it the first of its object.
    int Initialize();
    VLXInstance* GetFirst() { return object_ ? readFirst(object_) : nullptr; }
    void SetFirst(VLXInstance* first);
    VLXInstance* GetNext() const { return next_; }
    uint16_t GetCdbID() const { return instance_; }
    OP GetObjectA() const { return object_; }

    // The first of the object's list that has this instance, or null.
    VLXInstance* Lookup(uint16_t instance);
    // Takes that one out of the list.
    VLXInstance* Remove(uint16_t instance);

protected:
    virtual VLXInstance* readFirst(OP object) = 0;
    virtual void storeFirst(OP object, VLXInstance* first) = 0;

private:
    OP object_;
    VLXInstance* next_ = nullptr;
    uint16_t instance_;
};

#pragma GCC visibility pop
