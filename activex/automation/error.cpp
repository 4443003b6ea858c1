// From the result of a call to the words that an author reads.

#include "activex/inner/error.h"

#include "activex/inner/host.h"
#include "base/tables/notice.h"
#include "platform/text.h"
#include "util/language.h"

namespace activex {
namespace {

using enum Failure;

// Scripts see this number plus the value of the Failure, so a new order of the enumeration would
// change the numbers that scripts test for.
constexpr uint32_t firstScriptError = 16000;
constexpr uint32_t unknownErrorText = 1145;
constexpr size_t longestMessage = 255;

// Numbers of the localized texts. A failure that isn't listed gets unknownErrorText.
constexpr std::pair<Failure, uint32_t> texts[] = {
    {NoContainer, 1142},
    {InObject, 1143},
    {Fatal, 1144},
    {UnknownName, 1156},
    {NoMemory, 1158},
    {UnknownMember, 1159},
    {ParameterMissing, 1160},
    {TypeMismatch, 1161},
    {Exception, 1162},
    {OutOfRange, 1163},
    {BadIndex, 1164},
    {ParameterCount, 1165},
    {NoCollection, 1166},
    {CannotActivateServer, 1157},
    {CannotLoadFile, 1168},
    {ServerNotFound, 1169},
    {ServerExited, 1170},
    {NoServerForFile, 1171},
    {NotRegistered, 1147},
    {IndexCount, 1148},
    {NotGettableNow, 1151},
    {NotSettableNow, 1152},
    {NotGettable, 1153},
    {NotSettable, 1154},
};

// A failed result that isn't listed counts as InObject.
constexpr std::pair<HRESULT, Failure> failures[] = {
    {RPC_E_CONNECTION_TERMINATED, ServerExited},
    {RPC_E_SERVER_DIED, ServerExited},
    {DISP_E_MEMBERNOTFOUND, UnknownName},
    {DISP_E_UNKNOWNNAME, UnknownName},
    {DISP_E_PARAMNOTFOUND, ParameterMissing},
    {DISP_E_TYPEMISMATCH, TypeMismatch},
    {DISP_E_BADVARTYPE, TypeMismatch},
    {DISP_E_EXCEPTION, Exception},
    {DISP_E_OVERFLOW, OutOfRange},
    {DISP_E_BADINDEX, BadIndex},
    {DISP_E_BADPARAMCOUNT, ParameterCount},
    {DISP_E_PARAMNOTOPTIONAL, ParameterCount},
    {DISP_E_NOTACOLLECTION, NoCollection},
    {E_OUTOFMEMORY, NoMemory},
};

// The first match wins; a key that isn't in the table gives otherwise.
template<class Key, class Value, size_t count>
Value lookUp(const std::pair<Key, Value> (&table)[count], Key key, Value otherwise)
{
    const auto found = std::ranges::find(table, key, &std::pair<Key, Value>::first);
    return found != std::end(table) ? found->second : otherwise;
}

}

// Sets a new code and what it is about, but keeps lastResult, by which later steps decide whether
// another way may be tried. The text is copied before SetCode, so about may be a view of this
// error's own text.
void CAutomationError::SetCodeAndText(Failure failure, std::string_view about)
{
    std::string copy(about);
    const int32_t result = lastResult;
    SetCode(failure);
    lastResult = result;
    text = std::move(copy);
}

// True means that the result was a failure and is now recorded; for a success the error is
// cleared.
bool CAutomationError::SetFromHResult(HRESULT result, const EXCEPINFO* exception, std::string_view member,
                                      uint32_t position)
{
    SetCode(None);
    if (SUCCEEDED(result))
        return false;
    SetCodeAndText(lookUp(failures, result, InObject), member);
    // Must come after SetCodeAndText, which puts the earlier lastResult back.
    lastResult = result;
    if (code == ParameterMissing)
        argumentPosition = position;
    // Only DISP_E_EXCEPTION brings words of the object's own. They are copied, and the strings
    // stay with the EXCEPINFO.
    if (code == Exception && exception) {
        source = SysStringBytes(exception->bstrSource);
        description = SysStringBytes(exception->bstrDescription);
    }
    return true;
}

// Builds the text from the table. For an exception the source replaces that text, and the member
// and the description follow: "Calc", "Open" and "No file" give "Calc : Open : No file". Empty
// parts are left out.
std::string CAutomationError::GetMessageText() const
{
    if (code == None)
        return "";
    if (code == NoObject || code == CannotCall)
        return "Runtime OLE Automation Error";
    std::string message = Format(localizedString(lookUp(texts, code, unknownErrorText)), text);
    if (code == Exception) {
        if (!source.empty())
            message = source;
        for (const std::string& part : {text, description})
            if (!part.empty())
                message += " : " + part;
    }
    // Cut by bytes, after all parts have been joined, so a long description loses its end.
    return message.substr(0, longestMessage);
}

// True when there was nothing to report. A failure without a packet answers false, and the error
// itself stays as it is.
bool CAutomationError::Report(ENVPACKET* packet, uint16_t instance) const
{
    const auto number = uint16_t(firstScriptError + uint32_t(code));
    return code == None
        || (packet && host::VLSetEnvironmentPacketError(packet, number, GetMessageText().c_str(), instance));
}

// Without a packet of the caller's, the one of the view is used.
bool CAutomationError::ReportForSite(ENVPACKET* packet, uint16_t view)
{
    return Report(packet ? packet : GetEnvironment(view), view);
}

// Asks the view once and keeps the answer. A null answer isn't kept, so the next call asks again.
ENVPACKET* CAutomationError::GetEnvironment(uint16_t view)
{
    if (!environment && view)
        environment = reinterpret_cast<ENVPACKET*>(host::VLSendInst(view, Notice::GetEnvPacket, 0, 0, view));
    return environment;
}

// These results count as a call turned down before the member did anything, so another way may be
// tried. DISP_E_EXCEPTION must stay out: the member has then already run, and a second try could
// repeat its effects.
bool wasRefused(HRESULT result)
{
    constexpr HRESULT refusals[] = {
        DISP_E_MEMBERNOTFOUND, DISP_E_UNKNOWNNAME, DISP_E_TYPEMISMATCH, DISP_E_BADPARAMCOUNT, DISP_E_PARAMNOTOPTIONAL,
        DISP_E_PARAMNOTFOUND,  E_INVALIDARG,       E_POINTER,           E_NOINTERFACE};
    return std::ranges::count(refusals, result);
}

}
