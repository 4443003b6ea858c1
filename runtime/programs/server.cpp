// Conversations that other programs begin with the reader.
//
// Between calls:
// - One transaction is answered at a time; what comes meanwhile waits in its order.
// - Nothing follows our WM_DDE_TERMINATE. The client frees what is unanswered then.

#include "runtime/programs/inner/dde.h"

#include "platform/clipboard.h"
#include "platform/codepage.h"
#include "platform/memory.h"
#include "platform/text.h"
#include "platform/window.h"
#include "runtime/books/books.h"
#include "runtime/programs/remotecontrol.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"

#include <deque>

namespace runtime {
namespace {

constexpr char applicationName[] = "Vellumia";

class Server : public Conversation, DdeQuestion {
public:
    Server(HWND client, const DdeCallbacks& callbacks) : client_(client), callbacks_(callbacks) {}

private:
    void receive(const DdeMessage& message, LPARAM) override
    {
        if (message.sender != client_ || message.number == WM_DDE_ACK || message.number == WM_DDE_DATA)
            return;
        if (message.number == WM_DDE_TERMINATE) {
            cancel();
            return end();
        }
        if (isCancelled_)
            return;
        heldBack_.push_back(message);
        if (std::exchange(isAnswering_, true))
            return;
        while (!heldBack_.empty()) {
            takeNext();
            ask(*pending_);
            reply(ddeRefused, {});
        }
        isAnswering_ = false;
    }

    void close() override
    {
        cancel();
        waitUntil([] { return false; });  // the client's WM_DDE_TERMINATE ends it
    }

    std::vector<HWND> partners() const override { return {client_}; }

    void takeNext()
    {
        pending_ = heldBack_.front();
        heldBack_.pop_front();
    }

    void ask(DdeMessage message)
    {
        if (state.quitting)
            return;
        if (message.number == WM_DDE_EXECUTE) {
            if (const auto command = commandIn(HGLOBAL(message.high)))
                callbacks_.execute(*this, *command);
            return;
        }
        const std::string item = InCodePage(GlobalGetAtomName(ATOM(message.high)));
        if (item.empty())
            return;
        if (message.number == WM_DDE_REQUEST && message.low == CF_TEXT)
            callbacks_.request(*this, item);
        else if (message.number == WM_DDE_POKE)
            if (const auto value = dataIn(HGLOBAL(message.low)))
                callbacks_.poke(*this, item, *value);
    }

    void reply(DdeStatus status, const std::optional<std::string>& text) override
    {
        if (!pending_)
            return;
        const DdeMessage asked = *std::exchange(pending_, std::nullopt);
        HGLOBAL data = 0;
        if (asked.number == WM_DDE_REQUEST) {
            data = text ? makeDdeBlock(DdeHead{DDE_FRESPONSE | DDE_FRELEASE, CF_TEXT}, *text) : 0;
            status = text ? ddeRefused : status | ddeRefused;
        }
        const bool isAccepted = !(status & ddeRefused);
        if (asked.number == WM_DDE_POKE && isAccepted && flagsOf(HGLOBAL(asked.low)) & DDE_FRELEASE)
            GlobalFree(HGLOBAL(asked.low));
        const uintptr_t word = (isAccepted ? DDE_FACK : 0) | (status & (DDE_FBUSY | DDE_FAPPSTATUS));
        if (data ? post(client_, WM_DDE_DATA, data, asked.high) : post(client_, WM_DDE_ACK, word, asked.high))
            return;
        // The client has died, and frees nothing.
        if (data)
            GlobalFree(data);
        if (asked.number != WM_DDE_EXECUTE)
            GlobalDeleteAtom(ATOM(asked.high));
    }

    void cancel()
    {
        if (std::exchange(isCancelled_, true))
            return;
        // A client that lives takes the end for the answer to the transaction in hand.
        if (pending_ && !IsDdePartnerAlive(client_))
            reply(ddeRefused, {});
        for (pending_.reset(); !heldBack_.empty(); reply(ddeRefused, {}))
            takeNext();
        post(client_, WM_DDE_TERMINATE);
    }

    HWND client_;
    DdeCallbacks callbacks_;
    std::optional<DdeMessage> pending_;  // has had no reply yet
    std::deque<DdeMessage> heldBack_;
    bool isAnswering_ = false, isCancelled_ = false;
};

bool matches(ATOM wanted, const std::string& name) { return wanted == 0 || wanted == GlobalFindAtom(name); }

std::vector<std::string> topics()
{
    const std::string mainPath = isMainBookUntitled() ? "" : bookPathOf(mainViewer().bookRef);
    return {mainPath.empty() ? runtimeText(RuntimeText::Untitled)
                             : CharUpper(std::string_view(SplitPath(mainPath).name)),
            bookPathOf(currentViewer().bookRef), "System"};
}

}

void DdeOnInitiate(HWND client, ATOM application, ATOM topic)
{
    uint32_t process = 0;
    GetWindowThreadProcessId(client, &process);
    // No error is raised in a guest's reader: it would end whichever script runs next.
    if (process == GetCurrentProcessId() || environment.isGuests || state.starting || state.busy || state.quitting
        || !IsWindowEnabled(state.mainFrame) || !matches(application, applicationName))
        return;
    for (const std::string& name : topics())
        if (!name.empty() && matches(topic, name))
            DdeAcceptConversation(client, {applicationName, name}, remoteMessageCallbacks());
}

void DdeAcceptConversation(HWND client, const DdeAddress& names, const DdeCallbacks& callbacks)
{
    OwnedAtom application(names.application), topic(names.topic);
    const auto server = std::make_shared<Server>(client, callbacks);
    if (IsDdePartnerAlive(client) && !application.failed() && !topic.failed() && server->open())
        SendMessage(client, WM_DDE_ACK, server->window(), MAKELONG(application.release(), topic.release()));
}

}
