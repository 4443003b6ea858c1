// An automation object that lies on no page. A member is called through the object's description
// first, which knows the types of the arguments, and else through its IDispatch.
#pragma once

#include "activex/inner/wrapper.h"
#include "common/counted.h"
#include "util/dispatchresults.h"

#include <forward_list>

namespace activex {

// A member as a script names it: by name, or without one by number.
struct Member {
    Member(const char* named) : name(named) {}
    Member(DISPID number) : id(number) {}

    std::string_view name;
    DISPID id = DISPID_UNKNOWN;
};

// A name that a script has called, and what the description has said of it.
struct KnownMember {
    std::string name;
    DISPID id;
    const FUNCDESC* function;  // null: a variable, which is read

    bool isNamed(const char* wanted) const
    {
        for (const char* own = name.c_str(); *own == *wanted; ++own, ++wanted)
            if (!*own)
                return true;
        return false;
    }
};

// Operations answer whether they have succeeded, and leave the reason in `error`. Arguments are the last
// one first, a new value before them, and are changed in place to the types declared.
class CAutomationObject {
public:
    explicit CAutomationObject(uint16_t instance) : instanceId(instance) {}

    // Without an object it is only emptied.
    void Attach(IUnknown* object);
    void ReleaseAll() { held_.reset(); }

    bool HasMethod(std::string_view name);
    bool HasProperty(std::string_view name);
    bool SetPropertyVariant(Member member, std::span<VARIANT> arguments);
    bool GetPropertyVariant(Member member, VARIANT& result, std::span<VARIANT> indexes);
    // What is only a property is read.
    bool CallMethodVariant(Member member, VARIANT& result, std::span<VARIANT> arguments);
    // The short way of the same, for a member that has been called by that name before.
    const KnownMember* findKnown(const char* name) const;
    bool callKnown(const KnownMember& member, VARIANT& result, std::span<VARIANT> arguments);

    // Null when there is none.
    IDispatch* dispatch() const { return held_ ? held_->wrapper.GetDispatch() : nullptr; }
    const CPropertyTable* members() const { return held_ && held_->members ? &*held_->members : nullptr; }
    const CMemberTable* events() const { return held_ && held_->events ? &*held_->events : nullptr; }

    const uint16_t instanceId;
    CAutomationError error;

protected:
    // A call holds it too: an event may have the object emptied meanwhile.
    struct Held : Counted<Held> {
        ComPtr<IUnknown> object;
        CDispatchWrapper wrapper;
        std::optional<CPropertyTable> members;
        std::optional<CMemberTable> events;
        std::forward_list<KnownMember> known;  // a few for each member at most
    };
    ComPtr<Held> held_;

    // Of the class, or with none of the first class in the object's library that has events.
    void findEvents(const GUID& classId);
    bool fail(Failure failure, std::string_view name = {});

private:
    bool invokeDescribed(const Held& held, DISPID id, INVOKEKIND kind, std::span<VARIANT> arguments, VARIANT* result,
                         std::string_view name);
    bool putDescribed(const Held& held, Member member, std::span<VARIANT> arguments);
    bool getProperty(const Held& held, Member member, VARIANT& result, std::span<VARIANT> indexes);
    bool callDescribed(Held& held, Member member, VARIANT& result, std::span<VARIANT> arguments);
    bool callAfterFailure(const Held& held, const KnownMember& member, const Outcome& outcome, VARIANT& result,
                          std::span<VARIANT> arguments);
    bool callUndescribed(const Held& held, Member member, VARIANT& result, std::span<VARIANT> arguments);
    bool failAsDescribed(const Held& held, Member member, const CAutomationError& described);
    bool callLate(const Held& held, Member member, VARIANT& result, std::span<VARIANT> arguments);
    bool mayTryAgain() const;
};

inline const KnownMember* CAutomationObject::findKnown(const char* name) const
{
    if (held_)
        for (const KnownMember& member : held_->known)
            if (member.isNamed(name))
                return &member;
    return nullptr;
}

[[gnu::always_inline]] inline bool CAutomationObject::callKnown(const KnownMember& member, VARIANT& result,
                                                                std::span<VARIANT> arguments)
{
    const ComPtr<Held> held = held_;
    if (member.function)
        fitUsualArguments(held->members->typeInfo(), *member.function, arguments);
    const INVOKEKIND kind = member.function ? member.function->invkind : DISPATCH_PROPERTYGET;
    Outcome outcome;
    if (!held->members->InvokeMember(held->wrapper.GetDispatch(), member.id, kind, arguments, &result, outcome)
        && !callAfterFailure(*held, member, outcome, result, arguments))
        return false;
    if (result.vt > VT_R8 && result.vt != VT_BSTR)
        NormalizeVariant(result);
    return true;
}

class ObjectEventSink;

// With events, which go to a book, layer or object, and two properties of its own for them.
class CVlkSimpleOLEDispatch : public CAutomationObject {
public:
    explicit CVlkSimpleOLEDispatch(uint16_t instance);
    ~CVlkSimpleOLEDispatch();

    // A registered one is emptied by ReleaseAllDispatchObjects.
    enum class Registered { No, Yes };
    void Attach(IUnknown* object, Registered registered);
    void ReleaseAll();

    bool HasProperty(std::string_view name);
    bool SetPropertyVariant(Member member, std::span<VARIANT> arguments, uint16_t owner = 0);
    bool GetPropertyVariant(Member member, VARIANT& result, std::span<VARIANT> indexes);
    bool CallMethodVariant(Member member, VARIANT& result, std::span<VARIANT> arguments);

    // An object that has no events stays unconnected. The owner is the instance whose client sends them.
    void ConnectEvents(const GUID& classId, uint16_t owner, VALUE target);
    void DisconnectEvents();
    bool isConnected() const { return bool(sink_); }

private:
    friend ObjectEventSink;

    ComPtr<IConnectionPoint> findConnectionPoint() const;
    void setEventTarget(VALUE target, uint16_t owner);

    ComPtr<ObjectEventSink> sink_;
    uint32_t cookie_ = 0;
    uint16_t ownerId_ = 0;
    bool suspended_ = false;
    VALUE eventTarget_ = noValue;  // counted by whoever has set it
};

// For the sites, before a control goes: what was made of its objects lets go of them.
void ReleaseAllDispatchObjects();

}
