// Where the events of objects and controls arrive, to be sent on as messages. An event is over when its
// handler has run; one that the same object raises meanwhile is dropped.
#pragma once

#include "activex/inner/descriptor.h"

namespace activex {

class CVlkSimpleOLEDispatch;

// An argument of an event in the form that scripts take; empty for a type that they don't have.
HRESULT CopyEventArgument(const VARIANT& source, VARIANT& destination);

// What both sinks answer alike.
class EventSink : public IDispatch {
public:
    HRESULT QueryInterface(const IID& wanted, void** object) override;
    HRESULT GetTypeInfoCount(uint32_t* count) override;
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo** info) override;
    HRESULT GetIDsOfNames(std::string_view, uint32_t, DISPID* id) override;
    HRESULT Invoke(DISPID event, const IID& reserved, uint32_t, uint16_t flags, DISPPARAMS* parameters, VARIANT* result,
                   EXCEPINFO*, uint32_t* badArgument) override;

protected:
    ~EventSink() = default;

    // Null when there is none.
    virtual const CMemberTable* eventTable() const = 0;
    virtual HRESULT deliver(DISPID event, const DISPPARAMS& parameters, uint32_t* badArgument) = 0;

    // The first one first. Those with names go where their numbers say, or stay empty.
    enum class Named { Dropped, Placed };
    static HRESULT copyArguments(const DISPPARAMS& parameters, Named named, VariantList& out, uint32_t* badArgument);
};

// Of an object that lies on no page: its events go by name to its target. It may outlive its owner, in the
// hands of an object that keeps it.
class ObjectEventSink final : public EventSink {
public:
    explicit ObjectEventSink(CVlkSimpleOLEDispatch& owner) : owner_(&owner) {}
    void disown() { owner_ = nullptr; }

    uint32_t AddRef() override { return ++count_; }
    uint32_t Release() override;

private:
    const CMemberTable* eventTable() const override;
    HRESULT deliver(DISPID event, const DISPPARAMS& parameters, uint32_t* badArgument) override;

    CVlkSimpleOLEDispatch* owner_;
    uint32_t count_ = 0;
    bool firing_ = false;
};

// What the sink of a control needs of its site.
class EventSite {
public:
    virtual IUnknown& controllingObject() = 0;
    // Null when the class has none.
    virtual const CControlTypeDescriptor* typeDescriptor() const = 0;
    virtual OP bookObject() const = 0;
    virtual uint16_t viewId() const = 0;
    // In author mode, with "suspendMessages", or while events are frozen.
    virtual bool dropsEvents() = 0;
    // "sendVellumiaMessages": mouse and key events become those of the book.
    virtual bool sendsBookMessages() = 0;
    // In page units.
    virtual POINT cursorOnPage() = 0;
    virtual bool liesInObject(POINT onPage) = 0;

    // The site clears it while it calls the control, so that the events of that call get through.
    bool isSendingEvent = false;

protected:
    ~EventSite() = default;
};

// A member of the site, whose count it shares. Events go by number to the site's object.
class ControlEventSink final : public EventSink {
public:
    explicit ControlEventSink(EventSite& site) : site_(site) {}

    uint32_t AddRef() override { return site_.controllingObject().AddRef(); }
    uint32_t Release() override { return site_.controllingObject().Release(); }

    // Into an argument by reference, counted from 0, of the event that is being handled. True also when there is none.
    bool WriteBackArgument(int position, const VARIANT& value);

private:
    const CMemberTable* eventTable() const override;
    HRESULT deliver(DISPID event, const DISPPARAMS& parameters, uint32_t* badArgument) override;

    bool recordStockEvent(DISPID event, const DISPPARAMS& parameters);
    std::optional<BookMessage> bookMessageOf(DISPID event);
    void sendBookMessage(BookMessage message, uint16_t number);
    HRESULT sendOwnEvent(DISPID event, const DISPPARAMS& parameters, uint32_t* badArgument);

    // What the last mouse and key events have said.
    struct StockState {
        int32_t button = 0;
        POINT cursor;
        bool shift = false, control = false;
        uint16_t key = 0, character = 0;
    };
    struct Delivery {
        const DISPPARAMS* parameters = nullptr;
        uint16_t view = 0;
    };

    EventSite& site_;
    StockState stock_;
    Delivery innermost_;
};

}
