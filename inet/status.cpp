// Status records, and the codes and messages that they become.

#include "inet/inner/status.h"

#include "platform/inet.h"

namespace inet {
namespace {

struct ResultRow {
    Outcome status;
    int32_t code;
    Message message = Message::None;
};

// AlreadyOpen has no row: scripts get -2 for it, and its text from the property errorText.
constexpr int32_t codeWithoutRow = -2;
constexpr ResultRow resultRows[] = {
    {Outcome::Ok, 0},
    {Outcome::NoResult, -1, Message::UnknownError},
    {Outcome::Internal, -2, Message::InternalError},
    {Outcome::NotImplemented, -3, Message::NotImplemented},
    {Outcome::SystemError, -4},
    {Outcome::BadPropertyName, -5, Message::BadPropertyName},
    {Outcome::NotSettable, -6, Message::NotSettable},
    {Outcome::OwnsObjects, -7, Message::OwnsObjects},
    {Outcome::NoMemory, -8, Message::NoMemory},
    {Outcome::AliasInUse, -9, Message::AliasInUse},
    {Outcome::NoSuchAlias, -10},
    {Outcome::BadObjectType, -11},
    {Outcome::BadOwner, -12, Message::BadOwner},
    {Outcome::BadValue, -13},
    {Outcome::NoServerName, -14},
    {Outcome::OwnsFileObject, -16, Message::OwnsFileObject},
    {Outcome::NoCurrentFile, -17, Message::NoCurrentFile},
    {Outcome::UrlNotBuilt, -18, Message::UrlNotBuilt},
    {Outcome::Reserved19, -19},
    {Outcome::Reserved20, -20},
    {Outcome::WildCards, -21, Message::WildCards},
    {Outcome::ExistsOnServer, -22},
    {Outcome::Offline, -23, Message::Offline},
    {Outcome::SeekFromEnd, -24, Message::SeekFromEnd},
    {Outcome::SeekNeedsCache, -25, Message::SeekNeedsCache},
    {Outcome::SeekFailed, -26},
    {Outcome::NoUrl, -27},
    {Outcome::LocalFileExists, -28},
    {Outcome::NotOnServer, -29},
    {Outcome::NotAvailable, -30, Message::NotAvailable},
    {Outcome::OnlyHttp, -31, Message::OnlyHttp},
};

constexpr std::pair<uint32_t, std::string_view> systemErrorNames[] = {
    // clang-format off
    {2, "ERROR_FILE_NOT_FOUND"},     {3, "ERROR_PATH_NOT_FOUND"},         {5, "ERROR_ACCESS_DENIED"},
    {6, "ERROR_INVALID_HANDLE"},     {8, "ERROR_NOT_ENOUGH_MEMORY"},      {80, "ERROR_FILE_EXISTS"},
    {87, "ERROR_INVALID_PARAMETER"}, {120, "ERROR_CALL_NOT_IMPLEMENTED"}, {997, "ERROR_IO_PENDING"},
    // clang-format on
};

std::string describeError(uint32_t error)
{
    const bool ofClient = error > INTERNET_ERROR_BASE && error <= INTERNET_ERROR_LAST;
    std::string name = InternetErrorName(error);
    for (const auto& [number, text] : systemErrorNames)
        if (number == error)
            name = text;
    const std::string explanation = FormatMessage(error);
    return textOf(Message::SystemErrorForm, ofClient ? "wininet.dll" : textOf(Message::SystemLabel), error,
                  name.empty() ? "[Unknown error constant]" : name,
                  explanation.empty() ? textOf(Message::NoExplanation) : explanation);
}

// From the first word that is a code 4xx or 5xx.
std::string refusalIn(const std::string& response)
{
    const auto isSpace = [&](size_t at) { return std::isspace(uint8_t(response[at])); };
    const auto isDigit = [&](size_t at) { return std::isdigit(uint8_t(response[at])); };
    for (size_t at = 0; at + 3 < response.size(); at++)
        if ((response[at] == '4' || response[at] == '5') && (at == 0 || isSpace(at - 1)) && isDigit(at + 1)
            && isDigit(at + 2) && isSpace(at + 3))
            return response.substr(at);
    return "";
}

}

bool CINetStatus::set(Outcome outcome, std::string text)
{
    if (!failed()) {
        status = outcome == Outcome::SystemError ? Outcome::Internal : outcome;
        errorText = std::move(text);
    }
    return !failed();
}

bool CINetStatus::recordError(uint32_t error, uint32_t replyCode, std::string reply)
{
    if (error == 0)
        return set(Outcome::Internal);
    if (!failed())
        *this = {Outcome::SystemError, {}, error, describeError(error), replyCode, std::move(reply)};
    return false;
}

bool CINetStatus::recordLastError(Reply reply)
{
    const uint32_t error = GetLastError();
    const std::string refusal = reply == Reply::Wanted ? refusalIn(InternetGetLastResponseInfo()) : "";
    return recordError(error, uint32_t(IntegerOfText(refusal)), refusal);
}

bool CINetStatus::merge(const CINetStatus& other, const std::string& aliasOfItsOwner)
{
    if (!failed()) {
        *this = other;
        if (failed() && origin.empty())
            origin = aliasOfItsOwner;
    }
    return !failed();
}

CINetCallResult CINetCallResult::of(const CINetStatus& status, std::string value, std::string message)
{
    const ResultRow* const row = std::ranges::find(resultRows, status.status, &ResultRow::status);
    if (row == std::end(resultRows))
        return {.code = codeWithoutRow};
    if (status.status == Outcome::Ok)
        return {std::move(value), {}, row->code};
    if (message.empty())
        message = status.errorText;
    if (message.empty() && status.status == Outcome::SystemError)
        message = status.systemErrorText + (status.remoteErrorText.empty() ? "" : ";") + status.remoteErrorText;
    if (message.empty() && row->message != Message::None)
        message = textOf(row->message);
    return {{}, std::move(message), row->code};
}

}
