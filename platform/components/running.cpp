// A running object has a hidden window that bears the name of its class. Questions and answers are rows
// of texts, each ended by a NUL:
//
//     nothing                     ->  name, number, count of parameters, type of the result; for each method
//     number, arguments           ->  result code, result
//
// A call waits in the queue as a posted message, so it never runs in the middle of another piece of work; only who waits
// for an answer himself gives his meanwhile, as two that ask each other would wait for ever.

#include "platform/inner/running.h"

#include "platform/automationobject.h"
#include "platform/inner/far.h"
#include "platform/inner/shared.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/window.h"

#include <future>
#include <map>
#include <ranges>

namespace platform {
namespace {

constexpr char windowClass[] = "RunningObject";
constexpr uint32_t callWaits = WM_USER;
constexpr auto lookForWindow = std::chrono::milliseconds(50);
constexpr int mostParameters = 16;

using Row = std::vector<std::string>;

std::string bytesOf(const Row& row)
{
    std::string bytes;
    for (const std::string& text : row)
        bytes.append(text.c_str()).push_back('\0');
    return bytes;
}

Row rowOf(std::string_view bytes)
{
    Row row;
    for (size_t end; (end = bytes.find('\0')) != bytes.npos; bytes.remove_prefix(end + 1))
        row.emplace_back(bytes.substr(0, end));
    return row;
}

struct Call {
    HWND window;
    std::string question;
    std::promise<std::string> answer;
};

// By the number that their message carries.
class WaitingCalls {
public:
    WPARAM add(Call call)
    {
        const std::lock_guard hold(lock_);
        calls_.emplace(++last_, std::move(call));
        return last_;
    }
    auto take(WPARAM number)
    {
        const std::lock_guard hold(lock_);
        return calls_.extract(number);
    }
    // 0: none waits for this thread.
    HWND firstWindowHere()
    {
        const std::lock_guard hold(lock_);
        for (const auto& [number, call] : calls_)
            if (GetWindowThreadProcessId(call.window, nullptr) == GetCurrentThreadId())
                return call.window;
        return 0;
    }

private:
    std::mutex lock_;
    std::map<WPARAM, Call> calls_;
    WPARAM last_ = 0;
};

WaitingCalls& waiting = *new WaitingCalls;  // callers' threads may outlive the program's end

Row describe(IDispatch& object)
{
    Row row;
    if (ComPtr<ITypeInfo> type; SUCCEEDED(object.GetTypeInfo(0, 0, type.put())))
        for (const FUNCDESC& method : type->GetTypeAttr().functions)
            if (method.invkind == DISPATCH_METHOD)
                row.insert(row.end(),
                           {method.name, std::to_string(method.memid), std::to_string(method.parameters.size()),
                            std::to_string(method.result.vt)});
    return row;
}

Row invoke(IDispatch& object, const Row& question)
{
    const size_t count = question.size() - 1;
    VariantList arguments(count);
    for (size_t n = 0; n < count; n++)
        arguments[n] = VariantOfText(question[count - n]);
    DISPPARAMS parameters{.rgvarg = count ? &arguments[0] : nullptr, .cArgs = uint32_t(count)};
    OwnedVariant result;
    const HRESULT outcome = GuardedCall([&] {
        return object.Invoke(IntegerOfText(question[0]), IID_NULL, 0, DISPATCH_METHOD, &parameters, &result, nullptr,
                             nullptr);
    });
    return {std::to_string(outcome), result.vt == VT_BSTR ? SysStringBytes(result.bstrVal) : ""};
}

LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message != callWaits)
        return message == WM_CLOSE ? 0 : DefWindowProc(window, message, wParam, lParam);
    const auto object = QueryAs<IDispatch>(reinterpret_cast<IUnknown*>(GetWindowLong(window, GWL_USERDATA)));
    if (auto call = waiting.take(wParam)) {
        const Row question = rowOf(call.mapped().question);
        call.mapped().answer.set_value(
            object ? bytesOf(question.empty() ? describe(*object) : invoke(*object, question)) : "");
    }
    return 0;
}

HRESULT callFar(HWND window, const MemberCall& call, VARTYPE resultType)
{
    Row question{std::to_string(call.id)};
    for (const VARIANT& argument : call.arguments)
        question.push_back(SysStringBytes(argument.bstrVal));
    const Row answer = rowOf(askRunningObject(window, bytesOf(question)).value_or(""));
    if (answer.size() != 2)
        return RPC_E_SERVER_DIED;
    const HRESULT outcome = IntegerOfText(answer[0]);
    if (SUCCEEDED(outcome) && resultType == VT_BSTR)
        call.result = VariantOfText(answer[1]);
    return outcome;
}

ComPtr<IUnknown> makeProxy(HWND window)
{
    const Row row = rowOf(askRunningObject(window, "").value_or(""));
    std::vector<FUNCDESC> methods;
    std::map<DISPID, VARTYPE> results;
    for (size_t at = 0; at + 4 <= row.size(); at += 4) {
        FUNCDESC& method = methods.emplace_back(FUNCDESC{.name = row[at], .memid = IntegerOfText(row[at + 1])});
        for (int n = 0; n < std::min(IntegerOfText(row[at + 2]), mostParameters); n++)
            method.parameters.push_back({Format("text%d", n + 1), {VT_BSTR}, PARAMFLAG_FIN});
        results[method.memid] = method.result.vt = IntegerOfText(row[at + 3]) == VT_BSTR ? VT_BSTR : VT_VOID;
    }
    ComPtr<ITypeInfo> type;
    ComPtr<IDispatch> proxy;
    if (!methods.empty() && SUCCEEDED(CreateDispTypeInfo(std::move(methods), type.put())))
        CreateStdDispatch(
            type.get(), [=](const MemberCall& call) { return callFar(window, call, results.at(call.id)); },
            proxy.put());
    return proxy.get();
}

}

HWND offerToOtherProcesses(IUnknown* object, const GUID& classId)
{
    static const WNDCLASS description{.lpfnWndProc = procedure, .lpszClassName = windowClass};
    [[maybe_unused]] static const ATOM registered = RegisterClass(&description);
    const HWND window =
        CreateWindowEx(0, windowClass, StringFromCLSID(classId).c_str(), WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr);
    SetWindowLong(window, GWL_USERDATA, reinterpret_cast<intptr_t>(object));
    return window;
}

ComPtr<IUnknown> findInOtherProcesses(const GUID& classId)
{
    const std::vector<FarWindow> windows = FarWindows();
    for (const FarWindow& far : std::views::reverse(windows))
        if (far.className == windowClass && far.title == StringFromCLSID(classId))
            if (ComPtr<IUnknown> proxy = makeProxy(far.window))
                return proxy;
    return {};
}

void answerWaitingCalls()
{
    MSG call;
    for (HWND window;
         (window = waiting.firstWindowHere()) && PeekMessage(&call, window, callWaits, callWaits, PM_REMOVE);)
        DispatchMessage(&call);
}

std::optional<std::string> answerForRunningObject(HWND window, std::string question)
{
    if (GetClassName(window) != windowClass)
        return std::nullopt;
    Call call{window, std::move(question), {}};
    std::future<std::string> answer = call.answer.get_future();
    const WPARAM number = waiting.add(std::move(call));
    const bool isPosted = PostMessage(window, callWaits, number, 0);
    // A window that ends takes its messages along.
    while (answer.wait_for(lookForWindow) != std::future_status::ready)
        if ((!isPosted || !IsWindow(window)) && waiting.take(number))
            return std::nullopt;
    return answer.get();
}

}
