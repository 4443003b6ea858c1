// The analyzer as a client has it: made by its name, called by IDispatch, with a sink for its events.
#pragma once

#include "capture/analyzer.h"
#include "platform/automationobject.h"
#include "platform/window.h"

class AnalyzerClient {
public:
    AnalyzerClient()
    {
        GUID id;
        CLSIDFromProgID("MimrecAnalyzer.Analyzer", &id);
        CoCreateInstance(id, nullptr, CLSCTX_INPROC_SERVER, IDispatch::iid, control.putVoid());
        ComPtr<IConnectionPoint> point;
        if (control
            && SUCCEEDED(
                QueryAs<IConnectionPointContainer>(control.get())->FindConnectionPoint(analyzerEvents, point.put())))
            point->Advise(ComPtr<IDispatch>(new Sink(*this)).get(), &cookie_);
    }

    void set(const char* property, const std::string& text)
    {
        VariantList value(1);
        value[0] = VariantOfText(text);
        invoke(property, DISPATCH_PROPERTYPUT, {&value[0], &DISPID_PROPERTYPUT, 1, 1});
    }
    int call(const char* member) { return invoke(member, DISPATCH_METHOD | DISPATCH_PROPERTYGET, {}); }
    void waitForEnd()
    {
        MSG message;
        while (GetMessage(&message, 0, 0, 0) > 0 && message.message != ended)
            DispatchMessage(&message);
    }

    ComPtr<IDispatch> control;
    std::function<void(AnalyzerEvent, const std::string& argument)> onEvent;

private:
    static constexpr uint32_t ended = WM_USER;

    struct Sink : AutomationObject<> {
        explicit Sink(AnalyzerClient& client) : AutomationObject({}), client(client) {}
        HRESULT QueryInterface(const IID& wanted, void** object) override
        {
            return AutomationObject::QueryInterface(wanted == analyzerEvents ? IDispatch::iid : wanted, object);
        }
        HRESULT callMember(const MemberCall&) override { return E_NOTIMPL; }
        HRESULT Invoke(DISPID id, const IID&, uint32_t, uint16_t, DISPPARAMS* given, VARIANT*, EXCEPINFO*,
                       uint32_t*) override
        {
            OwnedVariant text;
            if (given->cArgs > 0)
                VariantChangeType(&text, given->rgvarg, VT_BSTR);
            if (AnalyzerEvent(id) == AnalyzerEvent::End)
                PostMessage(0, ended, 0, 0);
            if (client.onEvent)
                client.onEvent(AnalyzerEvent(id), text.vt == VT_BSTR ? SysStringBytes(text.bstrVal) : "");
            return S_OK;
        }
        AnalyzerClient& client;
    };

    int invoke(const char* name, uint16_t kind, DISPPARAMS parameters)
    {
        DISPID id = DISPID_UNKNOWN;
        OwnedVariant result;
        control->GetIDsOfNames(name, 0, &id);
        control->Invoke(id, IID_NULL, 0, kind, &parameters, &result, nullptr, nullptr);
        return result.vt == VT_I2 ? result.iVal : 0;
    }

    uint32_t cookie_ = 0;
};
