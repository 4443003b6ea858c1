// Enters the reader as an automation server, and hands on what other programs ask of it.

#include "ole/automationserver.h"

#include "platform/automationobject.h"
#include "platform/module.h"
#include "platform/window.h"
#include "util/classkeys.h"

namespace ole {
namespace {

// Keeps one COM object for the whole process and turns the calls that reach it into calls of three
// functions supplied by the reader. The shared state is server, which owns a count on that object
// and the cookies of its two registrations. InitializeOleRemote fills it, Factory gives its object
// to whoever asks for the class, and Application looks up the functions in it at each call.
// UninitializeOleRemote revokes both registrations before it gives up the count.
constexpr char programId[] = "Vellumia.Application", versionedId[] = "Vellumia.Application.2";
constexpr char description[] = "Vellumia Application";

// The numbers start at 0, which is DISPID_VALUE, so RemoteCommand is also the default member.
enum : DISPID { RemoteCommand, RemoteGet, RemoteSet, Quit };

struct Server {
    IDispatch* application = nullptr;  // counted
    uint32_t classCookie = 0, activeCookie = 0;
    void (*command)(const char*) = nullptr;
    std::string (*get)(const char*) = nullptr;
    void (*set)(const char*, const char*) = nullptr;
} server;

ComPtr<ITypeInfo> applicationType()
{
    const auto text = [](const char* name) { return PARAMDESC{name, {VT_BSTR}, PARAMFLAG_FIN}; };
    ComPtr<ITypeInfo> type;
    CreateDispTypeInfo({{"RemoteCommand", RemoteCommand, DISPATCH_METHOD, {}, {text("Command")}},
                        {"RemoteGet", RemoteGet, DISPATCH_METHOD, {VT_BSTR}, {text("Expression")}},
                        {"RemoteSet", RemoteSet, DISPATCH_METHOD, {}, {text("Expression"), text("Value")}},
                        {"Quit", Quit},
                        {"Exit", Quit}},
                       type.put());
    return type;
}

class Application : public AutomationObject<> {
public:
    using AutomationObject::AutomationObject;
    ~Application() override { PostQuitMessage(0); }

private:
    // Null functions are allowed: RemoteGet then answers empty text, and the others do nothing and
    // still succeed. The last branch excludes RemoteSet so that, without a set function, its
    // expression is not run as a command. Quit has no arguments, so text(0) must not be read for
    // it.
    HRESULT callMember(const MemberCall& call) override
    {
        const auto text = [&](size_t n) { return SysStringBytes(call.arguments[n].bstrVal); };
        if (call.id == RemoteGet)
            call.result = VariantOfText(server.get ? server.get(text(0).c_str()) : "");
        else if (call.id == RemoteSet && server.set)
            server.set(text(0).c_str(), text(1).c_str());
        else if (call.id != RemoteSet && server.command)
            server.command(call.id == Quit ? "send exit" : text(0).c_str());
        return S_OK;
    }
};

class Factory : public ComObject<IClassFactory> {
public:
    // Creates nothing: a client gets another interface of the one object, or E_FAIL while server
    // has none.
    HRESULT CreateInstance(IUnknown* outer, const IID& wanted, void** object) override
    {
        if (outer)
            return CLASS_E_NOAGGREGATION;
        return server.application ? server.application->QueryInterface(wanted, object) : E_FAIL;
    }
    HRESULT LockServer(bool) override { return S_OK; }
};

// A description that somebody has changed stays.
bool describe(const std::string& key) { return !classesValue(key).empty() || setClassesValue(key, description); }

bool registerNames(const std::string& id)
{
    const std::string versioned = versionedId, plain = programId;
    return describe(versioned) && setClassesValue(versioned + "\\CLSID", id) && describe(plain)
        && setClassesValue(plain + "\\CLSID", id) && setClassesValue(plain + "\\CurVer", versioned);
}

bool registerClass(const std::string& id, HMODULE runtime)
{
    const std::string key = "CLSID\\" + id;
    return describe(key) && setClassesValue(key + "\\ProgID", versionedId)
        && setClassesValue(key + "\\VersionIndependentProgID", programId)
        && setClassesValue(key + "\\LocalServer", GetModuleFileName(runtime) + " /Automation");
}

}

}

using namespace ole;

int InitializeOleRemote(HMODULE runtime, void (*command)(const char*), std::string (*get)(const char*),
                        void (*set)(const char*, const char*))
{
    registerNames(StringFromCLSID(applicationClass));
    registerClass(StringFromCLSID(applicationClass), runtime);
    // Must come before the next line, which sets both cookies to 0; the earlier registrations
    // could not be revoked after that.
    WithdrawOleRemote();
    // An object from an earlier call is kept, so clients that still hold it reach the new
    // functions.
    server = {server.application, 0, 0, command, get, set};
    if (!server.application) {
        const ComPtr<ITypeInfo> type = applicationType();
        if (!type)
            return 0;
        // detach leaves this one count with server, and UninitializeOleRemote releases it.
        server.application = ComPtr<IDispatch>(new Application(type)).detach();
    }
    if (FAILED(
            CoRegisterClassObject(applicationClass, ComPtr<IClassFactory>(new Factory).get(), &server.classCookie))) {
        UninitializeOleRemote();
        return 0;
    }
    RegisterActiveObject(server.application, applicationClass, &server.activeCookie);
    return 1;
}

void WithdrawOleRemote()
{
    // The cookies are set to 0 as they are used, so a second call revokes nothing twice.
    if (server.activeCookie)
        RevokeActiveObject(std::exchange(server.activeCookie, 0));
    if (server.classCookie)
        CoRevokeClassObject(std::exchange(server.classCookie, 0));
}

int UninitializeOleRemote()
{
    if (!server.application)
        return 0;
    WithdrawOleRemote();
    // server is emptied before Release, so nothing that runs during the release can find the
    // object there.
    std::exchange(server, {}).application->Release();
    return 1;
}
