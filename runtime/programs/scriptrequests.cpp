// Runs script text for other libraries and programs. Only processes of the same user can
// reach a window at all; what they send is checked against the length that came with it.

#include "runtime/programs/scriptrequests.h"

#include "base/store/files.h"
#include "base/value/convert.h"
#include "common/guards.h"
#include "common/records.h"
#include "platform/otherprocesses.h"
#include "platform/text.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/errors.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

constexpr uint16_t longestTextResult = 65503;

struct ResultForm {
    TypeCode type;
    uint8_t bytesInProcess, bytesSent;
    int64_t least = 0, most = 0;  // both 0: the type's own range
};

// By ResultKind. Points don't travel between processes.
constexpr ResultForm resultForms[] = {
    {TypeCode::Long, 1, 1, INT8_MIN, INT8_MAX},
    {TypeCode::Long, 1, 1, 0, UINT8_MAX},
    {TypeCode::Long, 4, 2, INT16_MIN, INT16_MAX},
    {TypeCode::Long, 4, 2, 0, UINT16_MAX},
    {TypeCode::Long, 4, 4},
    {TypeCode::Dword, 4, 4},
    {TypeCode::Float, 4, 4},
    {KindDouble, 8, 8},
    {KindPoint, 4, 0},
    {KindString, 0, 0},
};
static_assert(std::size(resultForms) == size_t(ResultKind::String) + 1);

bool takesRequests(HWND despiteDialog = 0)
{
    return !environment.suspendMessages && !state.quitting && (!waitsForDialog(currentViewer()) || despiteDialog);
}

bool writeResult(VALUE value, const EVALREQUEST& request)
{
    if (request.kind == ResultKind::String) {
        VALUE text = emptyValue;
        if (request.size > 0 && value != noValue && !VALUEtoSTRING(&environment, &text, value))
            return false;
        if (request.size > 0)
            CopyText(static_cast<char*>(request.result), request.size, textOf(&environment, text));
        return true;
    }
    const std::optional<CDatum> datum = numberResultOf(value, request.kind);
    if (datum)
        std::memcpy(request.result, &*datum, resultForms[size_t(request.kind)].bytesInProcess);
    return datum.has_value();
}

// An error that no script has met, such as one of the compiler, is kept for them too.
int finishRequest(bool ran)
{
    const bool failed = !ran || environment.severity != 0;
    recordError();
    ResetScriptError();
    return !failed;
}

// Null unless the text behind a head of so many bytes ends within the data. In a guest's reader only our own
// libraries are heard: that is how a book learns of a download's progress.
const char* textIn(HWND receiver, const COPYDATASTRUCT& data, size_t head)
{
    const auto* const bytes = static_cast<const char*>(data.lpData);
    if (environment.isGuests && IsFromOtherProcess(receiver, WM_COPYDATA))
        return nullptr;
    if (data.cbData <= head || !std::memchr(bytes + head, 0, data.cbData - head))
        return nullptr;
    return bytes + head;
}

}

int RunExecuteRequest(uint32_t quiet, const char* text)
{
    if (!text || !takesRequests(state.aboutDialog))
        return 0;
    std::optional<Replaced<bool>> noQuestions;
    if (quiet)
        noQuestions.emplace(state.changesDb, false);
    return finishRequest(RunScriptText(text, SpecialRun::Request, emptyValue));
}

TimerTurn runTimerRequest(const char* text)
{
    const CurrentViewerKept viewer;
    if (!text || !takesRequests(state.aboutDialog))
        return TimerTurn::Refused;
    const OnBehalf whose(OnBehalf::OfBook);
    const AnsweringUser byItself(Cause::Time);
    const uint32_t boxes = errorBoxesShown;
    RunExecuteRequest(0, text);
    return errorBoxesShown == boxes ? TimerTurn::Done : TimerTurn::ShowedError;
}

int RunEvaluateRequest(uint32_t quiet, const EVALREQUEST* request)
{
    if (!request || !request->text || request->kind > ResultKind::String || !takesRequests())
        return 0;
    std::optional<OnBehalf> system;
    if (request->isOfSystem)
        system.emplace(OnBehalf::OfBook);
    const HGLOBAL block = CompileScriptText(request->text, 0);
    if (!block)
        return finishRequest(false);
    const AtExit freeBlock([&] { FreeCompiledScript(block); });
    const VALUE value = RunCompiledScript(block);
    const HeapSection kept(environment.heap);
    const bool ran = !environment.severity, fits = ran && writeResult(value, *request);
    if (!quiet || !ran || fits)
        return finishRequest(fits);
    // An answer of another kind is none, and no error of the script's.
    ResetScriptError();
    return 0;
}

std::optional<CDatum> numberResultOf(VALUE value, ResultKind kind)
{
    const ResultForm& form = resultForms[size_t(kind)];
    CDatum datum;
    if (!VALUEasC(&environment, form.type, &datum, value))
        return std::nullopt;
    if (form.most != 0 && (datum.number < form.least || datum.number > form.most)) {
        raiseError(SeverityNumber, ScriptError::WrongLinkedArgument);
        return std::nullopt;
    }
    if (kind == ResultKind::Point)
        datum.number = MAKELONG(uint32_t(datum.point.y), uint32_t(datum.point.x));
    return datum;
}

int HandleExecuteCopyData(HWND receiver, const COPYDATASTRUCT& data)
{
    const char* const text = textIn(receiver, data, sizeof(uint32_t));
    return text && SendMessage(receiver, state.messages.execute, loadNumber<uint32_t>(data.lpData), toArg(text));
}

int HandleEvaluateCopyData(HWND receiver, HWND sender, const COPYDATASTRUCT& data)
{
    const char* const text = textIn(receiver, data, sizeof(uint32_t) + sizeof(ResultKind));
    if (!text)
        return 0;
    const auto kind = ResultKind(loadNumber<uint16_t>(text - sizeof(ResultKind)));
    if (kind > ResultKind::String || kind == ResultKind::Point)
        return 0;
    std::vector<char> result(kind == ResultKind::String ? longestTextResult : sizeof(double));
    const EVALREQUEST request{text, kind, result.data(), uint16_t(result.size())};
    if (!SendMessage(receiver, state.messages.evaluate, loadNumber<uint32_t>(data.lpData), toArg(&request)))
        return 0;
    const uint32_t size = kind == ResultKind::String ? longestTextResult : resultForms[size_t(kind)].bytesSent;
    if (const COPYDATASTRUCT reply{CopyDataResult, size, result.data()}; sender)
        SendMessage(sender, WM_COPYDATA, receiver, toArg(&reply));
    return 1;
}

}
