// Calls of a control with the values of scripts, and its events.

#include "tests/activex/counter.h"

#include "activex/automation.h"
#include "activex/inner/object.h"
#include "activex/inner/sinks.h"
#include "base/store/keywords.h"
#include "base/value/stack.h"
#include "platform/automationobject.h"
#include "platform/hosting.h"
#include "platform/module.h"
#include "tests/base/value/client.h"
#include "tests/plugins/host/host.h"

#include <bit>

using namespace activex;

namespace {

// Drives the counter control from the side of scripts: calls and properties with script values,
// objects that can only be asked by name, the ownership of variants, and events that turn into
// messages. Described supplies the control with its member tables, and Site plays the host that
// receives its events. Both lean on CounterClass, which fails a test that leaves an object behind,
// so every reference taken has to be given back.
struct Described : CounterClass {
    using CounterClass::CounterClass;
    const CControlTypeDescriptor type{counterClass, SourceKind::Control, nullptr};
    const ComPtr<IDispatch> counter = make();
};

// Holds the description by reference, so the Described has to outlive it. The cursor starts inside
// the object, whose area ends at x 200.
struct Site final : ComObject<IUnknown>, EventSite {
    explicit Site(const CControlTypeDescriptor& described) : type(described) {}

    IUnknown& controllingObject() override { return *this; }
    const CControlTypeDescriptor* typeDescriptor() const override { return &type; }
    OP bookObject() const override { return nullptr; }
    uint16_t viewId() const override { return 2; }
    bool dropsEvents() override { return false; }
    bool sendsBookMessages() override { return true; }
    POINT cursorOnPage() override { return cursor; }
    bool liesInObject(POINT point) override { return point.x < 200; }

    void raise(DISPID event, std::vector<VARIANT> lastFirst)
    {
        // DISPPARAMS carries arguments in reverse, so callers list the last one first.
        DISPPARAMS parameters = {lastFirst.data(), nullptr, uint32_t(lastFirst.size())};
        CHECK(sink.Invoke(event, IID_NULL, 0, DISPATCH_METHOD, &parameters, nullptr, nullptr, nullptr) == S_OK);
    }

    const CControlTypeDescriptor& type;
    POINT cursor = {120, 45};
    ControlEventSink sink{*this};
};

}

TEST_CASE("a control is called with the values of scripts")
{
    const Described the;
    Client client;
    const Caller caller = {&client.packet, 0};
    CDispatchWrapper wrapper;
    CAutomationError error;
    ArgumentValue out;
    REQUIRE(wrapper.AttachUnknown(the.counter.get(), error));
    const auto listOf = [&](std::initializer_list<VALUE> arguments) {
        VALUE list;
        VALUEnewSTACK(&client.packet, &list, 0);
        for (const VALUE argument : arguments)
            STACKpushOne(&client.packet, list, argument);
        return list;
    };
    const auto property = [&](const char* name) -> auto& { return *the.type.propertyTable->find(name); };
    const auto call = [&](const char* name, std::initializer_list<VALUE> arguments) {
        const CMemberTable& methods = *the.type.methodTable;
        // The name is first turned into a member id and then into the function. The result lands
        // in the shared out, which the next call overwrites.
        return wrapper.CallMethodWithScriptArgs(caller, methods, *methods.FindFunction(methods.FindMemberId(name)),
                                                listOf(arguments), ResultAs::Argument, out, error);
    };
    const auto number = [](int n) { return makeValue(KindInteger, uint32_t(n)); };

    // 40000 does not fit a signed 16-bit number, and would come back as -25536 if it were narrowed
    // on the way.
    REQUIRE(call("extJoin", {number(40000), emptyValue}));
    CHECK(textOf(&client.packet, valueIn(out.value)) == "40000+");

    // A single real keeps its fraction and its sign.
    const ArgumentValue real = {ArgumentType::Single, std::bit_cast<uint32_t>(-1.5f)};
    // Written under one name and read under another: the equal result shows that both reach the
    // same property.
    REQUIRE(wrapper.SetPropertyFromScript(caller, property("extAnything"), real, error));
    REQUIRE(wrapper.GetPropertyToScript(caller, property("anything"), emptyValue, ResultAs::Argument, out, error));
    CHECK((out.type == real.type && out.value == real.value));

    // Two indexes find a cell. The same property asked without any fails with its own code, not
    // with an error of the control.
    CHECK(wrapper.GetPropertyToScript(caller, property("Cell"), listOf({number(1), number(3)}), ResultAs::Argument, out,
                                      error));
    CHECK(!wrapper.GetPropertyToScript(caller, property("Cell"), emptyValue, ResultAs::Argument, out, error));
    CHECK(error.code == Failure::IndexCount);

    CHECK(!call("Fail", {number(2)}));
    CHECK(error.lastResult == CO_E_ERRORINDLL);
    REQUIRE(call("Add", {number(0)}));
    CHECK((out.type == ArgumentType::Long && out.value == 1));  // it has failed once only
    // Each argument gets its own declared type.
    REQUIRE(call("Add", {client.string("2"), client.string("3")}));
    CHECK(out.value == 7);
}

TEST_CASE("an object without a description is asked by name, and again without a result")
{
    struct Plain : ComObject<IDispatch> {
        HRESULT GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
        HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
        HRESULT GetIDsOfNames(std::string_view name, uint32_t, DISPID* id) override
        {
            // The id is written even for an unknown name; the value of the whole expression is its
            // last part, the result code.
            return *id = name == "extra" ? 1 : 2, name == "extra" || name == "Size" ? S_OK : DISP_E_UNKNOWNNAME;
        }
        HRESULT Invoke(DISPID id, const IID&, uint32_t, uint16_t flags, DISPPARAMS*, VARIANT* result, EXCEPINFO*,
                       uint32_t*) override
        {
            // This member refuses to give a result, so it works only when asked again without a
            // place for one.
            if (id == 1)
                return result ? E_INVALIDARG : S_OK;
            // Answers only when the flag is exactly that of reading a property; the method flag,
            // alone or combined, is turned down.
            return flags == DISPATCH_PROPERTYGET ? (*result = VariantOfNumber(VT_INT, 7), S_OK) : DISP_E_MEMBERNOTFOUND;
        }
    };
    // Declared first so that it is destroyed last, when the objects of the test are gone and can
    // be counted.
    const CounterClass started;
    // The temporary pointer is gone after this line, so the wrapper has to live on a reference of
    // its own.
    SIMPLEDISPATCH* const dispatch = CVlkSimpleOLEDispatch_new(0, ComPtr<IDispatch>(new Plain).get());
    VARIANT result;
    const auto call = [&](const char* name) {
        return CVlkSimpleOLEDispatch_CallMethodVariant(dispatch, name, &result, 0, nullptr, false, nullptr);
    };
    // The name has to be tried whole first: without its first three letters it would be "ra",
    // which the object does not know.
    CHECK(call("extra") == DispatchResult::Done);
    // Unknown as it stands, but "Size" is known and gets id 2. Reading it as a property gives a
    // VT_INT of 7, which arrives as VT_I4.
    CHECK(call("extSize") == DispatchResult::Done);
    CHECK((result.vt == VT_I4 && result.lVal == 7));
    CHECK(call("other") == DispatchResult::NoSuchMember);

    CVlkSimpleOLEDispatch_CreateInstance(dispatch, started.make().get());
    // Takes the object away from the wrapper but leaves the wrapper itself, which still has to be
    // deleted.
    ReleaseAllDispatchObjects();
    CHECK(CVlkSimpleOLEDispatch_GetIDispatch(dispatch) == nullptr);
    CVlkSimpleOLEDispatch_delete(dispatch);
}

TEST_CASE("what an object makes of a variant is freed once, and the caller's stays as it was")
{
    const CounterClass started;
    ComPtr<ITypeInfo> type;
    CreateDispTypeInfo({{"Take", 1, DISPATCH_METHOD, {}, {{"any", {VT_VARIANT}}}}}, type.put());
    ComPtr<IDispatch> object;
    const ComPtr<IDispatch> counter = started.make();
    // Overwrites the argument it was called with. VariantCopy clears the old content and adds a
    // reference to the counter, which somebody has to release afterwards.
    const auto replace = [&](const MemberCall& call) {
        const VARIANT other = VariantOfPointer(VT_DISPATCH, counter.get());
        return VariantCopy(&call.arguments[0], &other);
    };
    REQUIRE(CreateStdDispatch(type.get(), replace, object.put()) == S_OK);
    // A number owns nothing, while a text has memory that must be freed exactly once.
    for (const VARIANT made : {VariantOfNumber(VT_I2, 7), VariantOfText("7")}) {
        OwnedVariant given = made;
        DISPPARAMS parameters = {&given, nullptr, 1};
        CHECK(object->Invoke(1, IID_NULL, 0, DISPATCH_METHOD, &parameters, nullptr, nullptr, nullptr) == S_OK);
        // The handler has put an object into its argument, so an unchanged type shows that it
        // worked on a copy.
        CHECK(given.vt == made.vt);
        counter->AddRef();
        // Release returns what is left. One is the test's own pointer; 2 would mean that the copy
        // was never freed.
        CHECK(counter->Release() == 1);
    }
}

TEST_CASE("the events of a control become messages")
{
    const Described the(1);
    const ComPtr<Site> site = new Site(the.type);
    std::string heard;
    // Does nothing unless a subcase puts in its own.
    std::function<void()> handler = [] {};
    const ControlMessageSpy spy = [&](uint16_t message, uint16_t count, VARIANT* arguments) {
        // Messages are numbered from 0x8000, so 0x8002 is the third entry of the table.
        heard += the.type.messages()[message - 0x8000].name;
        // The number of arguments is in the low byte. One that cannot become text is written as a
        // question mark.
        for (OwnedVariant text; const VARIANT& argument : std::span(arguments, LOBYTE(count)))
            heard +=
                " " + (SUCCEEDED(VariantChangeType(&text, &argument, VT_BSTR)) ? SysStringBytes(text.bstrVal) : "?");
        heard += ";";
        handler();
    };
    // GetModuleHandle finds only a module that is already loaded. The spy is passed by address and
    // must stay where it is.
    reinterpret_cast<decltype(&SpyOnMessages)>(GetProcAddress(GetModuleHandle("VLRMT"), "SpyOnMessages"))(&spy);
    const auto number = [](int n) { return VariantOfNumber(VT_I2, n); };

    // The test starts anew from the top for each subcase, so each has an empty record and a fresh
    // cursor.
    SUBCASE("those of the mouse are the book's, but for a click outside")
    {
        // Last first, these are y, x, shift state and button. Button 2 with state 2 gives
        // RightButtonDown with 0 for Shift and -1 for Ctrl. The position is that of the cursor,
        // 120,45, not the 0,0 of the event.
        site->raise(DISPID_MOUSEDOWN, {number(0), number(0), number(2), number(2)});
        // Too few arguments for a mouse event: it leaves no message.
        site->raise(DISPID_MOUSEDOWN, {number(1)});
        site->raise(DISPID_MOUSEDOWN, {number(0), number(0), number(1), number(1)});
        // A click has no arguments, so its Shift and Ctrl are those of the last button press.
        site->raise(DISPID_CLICK, {});
        site->cursor.x = 300;
        // At x 300 the cursor is outside the object, and the control's own event is heard instead.
        site->raise(DISPID_CLICK, {});
        CHECK(heard == "RightButtonDown 120,45 0 -1;ButtonDown 120,45 -1 0;ButtonClick 120,45 -1 0;extClick;");
    }
    SUBCASE("a handler changes an argument by reference, and an event meanwhile is dropped")
    {
        ComPtr<IConnectionPoint> point;
        uint32_t cookie;
        QueryAs<IConnectionPointContainer>(the.counter.get())
            ->FindConnectionPoint(the.type.eventTable->guid(), point.put());
        REQUIRE(point->Advise(&site->sink, &cookie) == S_OK);
        handler = [&] {
            // Comes while the first event is still being handled, so nothing of it may show up in
            // what is heard.
            site->raise(DISPID_CLICK, {});
            // Arguments count from zero and the event has four. The last takes the text "42",
            // which comes back as the number 42; the first cannot be changed, and 4 lies past the
            // end.
            CHECK(site->sink.WriteBackArgument(3, OwnedVariant(VariantOfText("42"))));
            CHECK(!site->sink.WriteBackArgument(0, number(1)));
            CHECK(!site->sink.WriteBackArgument(4, number(1)));
        };
        CAutomationObject object(0);
        object.Attach(the.counter.get());
        OwnedVariant text = VariantOfText("hello"), answer;
        REQUIRE(object.CallMethodVariant("Announce", answer, {static_cast<VARIANT*>(&text), 1}));
        CHECK(heard == "extAnnounced hello -1 ? 0;");
        CHECK(answer.lVal == 42);
        // Ends the connection, so that control and sink do not keep each other alive.
        point->Unadvise(cookie);
    }
}
