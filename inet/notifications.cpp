// Events of the internet client and of transfers become calls of script functions, which
// the notify window evaluates while the operation waits.

#include "inet/inner/object.h"

#include "platform/window.h"
#include "util/runtimewindow.h"
#include "util/scriptliteral.h"

namespace inet {
namespace {

struct NotificationRow {
    Word name;
    std::string_view handler;
    InternetStatus status{};  // none: sent by transfers
};

constexpr NotificationRow notifications[] = {
    {Word::ResolvingName, "INetNotifyResolvingName", InternetStatus::ResolvingName},
    {Word::NameResolved, "INetNotifyNameResolved", InternetStatus::NameResolved},
    {Word::Connecting, "INetNotifyConnecting", InternetStatus::Connecting},
    {Word::Connected, "INetNotifyConnected", InternetStatus::Connected},
    {Word::Sending, "INetNotifySending", InternetStatus::Sending},
    {Word::Sent, "INetNotifySent", InternetStatus::Sent},
    {Word::Receiving, "INetNotifyReceivingResponse", InternetStatus::Receiving},
    {Word::ReceivedResponse, "INetNotifyReceivedResponse", InternetStatus::Received},
    {Word::ConnectionClosing, "INetNotifyClosingConnection", InternetStatus::ClosingConnection},
    {Word::ConnectionClosed, "INetNotifyClosedConnection", InternetStatus::ConnectionClosed},
    {Word::RequestComplete, "INetNotifyRequestComplete", InternetStatus::RequestComplete},
    {Word::CopyProgress, "INetNotifyCopyProgress"},
    {Word::CopyComplete, "INetNotifyCopyComplete"},
};
static_assert(std::size(notifications) == size_t(Notification::Count));

enum class Answer : uint32_t { GoOn = 0, Stop = 1, NeverAgain = 2 };

constexpr uint32_t bitOf(Notification which) { return 1u << uint32_t(which); }

// Texts come from servers too.
std::string quoted(std::string text)
{
    constexpr std::string_view mark = "\1";  // never half of a letter
    text = replaced(std::move(text), "\"", "<q>");
    for (const std::string_view lineEnd : {"\r\n", "\r", "\n"})
        text = replaced(std::move(text), lineEnd, mark);
    return replaced(scriptLiteral(text), mark, "\" & crlf & \"");
}

std::string argumentsOf(const InternetEvent& event, const std::string& details)
{
    switch (event.status) {
    case InternetStatus::ResolvingName:
    case InternetStatus::NameResolved:
        return "," + quoted(event.text);
    case InternetStatus::Sending:
        return "," + quoted(details);
    case InternetStatus::Received:
        return "," + quoted(details) + "," + quoted(std::to_string(event.number));
    case InternetStatus::RequestComplete:
        return "," + quoted(Format("Result: %uError: %u", event.number, event.error));
    default:
        return "";
    }
}

Answer evaluate(HWND window, const std::string& text)
{
    static const uint32_t message = RegisterWindowMessage("VLM_EVALUATE");
    constexpr WPARAM quiet = 1;
    Answer answer = Answer::GoOn;
    const EVALREQUEST request{text.c_str(), ResultKind::Dword, &answer, sizeof answer};
    return IsWindow(window) && SendMessage(window, message, quiet, reinterpret_cast<LPARAM>(&request)) ? answer
                                                                                                       : Answer::GoOn;
}

}

void CINetObject::onStatus(HINTERNET handle, void* context, const InternetEvent& event)
{
    if (const Pointer object = static_cast<CINetObject*>(context)->weak_from_this().lock())
        object->OnStatus(handle, event);
}

void CINetObject::OnStatus(HINTERNET handle, const InternetEvent& event)
{
    if (event.status == InternetStatus::Waiting)
        return tellWaiting();
    const auto which =
        Notification(std::ranges::find(notifications, event.status, &NotificationRow::status) - notifications);
    current_ = bitOf(which);
    if (which == Notification::ConnectionClosed && handle == handle_) {
        InternetSetStatusCallback(handle, nullptr);
        if (state == State::Open)
            Close();
    }
    if (wants(which))
        notify(which, argumentsOf(event, detailsOf(handle, event)));
}

void CINetObject::notifyCopy(Notification which, std::initializer_list<uint64_t> numbers)
{
    if (!wants(which))
        return;
    std::string arguments;
    for (const uint64_t number : numbers)
        arguments += "," + std::to_string(number);
    notify(which, arguments);
}

bool CINetObject::wants(Notification which) const { return notifyWindow_ && enabled_ & bitOf(which); }

void CINetObject::notify(Notification which, const std::string& furtherArguments)
{
    std::string text = Format("%s(%s%s)", notifications[size_t(which)].handler, quoted(alias), furtherArguments);
    if (!notifyObject_.empty())
        text += " of " + notifyObject_;

    // What the script does with these objects is no part of the operation that waits.
    std::vector<std::pair<CINetObject*, CINetStatus>> records;
    for (CINetObject* object = this; object; object = object->owner_.get())
        records.emplace_back(object, object->status);
    const Answer answer = evaluate(notifyWindow_, text);
    for (auto& [object, record] : records)
        object->status = std::move(record);

    if (answer == Answer::Stop && state == State::Open)
        Close();
    else if (answer == Answer::NeverAgain)
        enabled_ &= ~bitOf(which);
}

PropertyTable CINetObject::notificationProperties()
{
    const auto describeState = [this] {
        const std::string event = notificationNames(current_);
        return textOf(state == State::Open          ? Word::Open
                          : state == State::Closing ? Word::Closing
                                                    : Word::Closed)
            + (event.empty() ? "" : delimiters_.output + event);
    };
    return {
        {Word::NotifyWindow, [this] { return notifyWindow_ ? Format("0x%x", notifyWindow_) : "0"; },
         std::bind_front(&CINetObject::setNotifyWindow, this)},
        textProperty(Word::NotifyObject, notifyObject_),
        {Word::EnabledNotifications, [this] { return notificationNames(enabled_); },
         std::bind_front(&CINetObject::enableNotifications, this)},
        {Word::DisabledNotifications, [this] { return notificationNames(~enabled_); }},
        {Word::Status, describeState},
    };
}

std::string CINetObject::notificationNames(uint32_t mask) const
{
    std::vector<std::string> names;
    for (size_t row = 0; row < std::size(notifications); row++)
        if (mask & bitOf(Notification(row)))
            names.push_back(textOf(notifications[row].name));
    return joined(names, delimiters_.output);
}

void CINetObject::enableNotifications(const std::string& names)
{
    std::vector<std::string> items = itemsOf(names, delimiters_.input);
    uint32_t mask = 0;
    for (size_t row = 0; row < std::size(notifications); row++) {
        const auto item =
            std::ranges::find_if(items, [&](auto& text) { return isWord(text, notifications[row].name); });
        if (item != items.end()) {
            items.erase(item);
            mask |= bitOf(Notification(row));
        }
    }
    if (items.empty())
        enabled_ = mask;
    else
        status.set(Outcome::BadValue, textOf(Message::BadNotifications, joined(items, delimiters_.input)));
}

void CINetObject::setNotifyWindow(const std::string& number)
{
    const std::optional<int64_t> window = numberIn(number);
    if (!window)
        status.set(Outcome::Internal);
    else if (!IsWindow(uint16_t(*window)))
        status.set(Outcome::BadValue);
    else
        notifyWindow_ = uint16_t(*window);
}

}
