// Conversations that the reader begins.
//
// Between calls:
// - A conversation has at most one transaction; a script that asks meanwhile gets another conversation.
// - The atom and the block of a transaction are the caller's to free, however it ends, unless the server
//   has taken them.
// - A window goes only when everybody whom it has sent WM_DDE_TERMINATE has answered, or has gone.

#include "runtime/programs/inner/dde.h"

#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/codepage.h"
#include "platform/memory.h"
#include "platform/text.h"
#include "platform/window.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

constexpr size_t mostIdle = 10, mostTerminating = 5;

struct Transaction {
    uint32_t message;
    OwnedAtom item;
    HGLOBAL block = 0;
    std::optional<DdeStatus> status = {};
    std::string result = {};

    ~Transaction()
    {
        if (block)
            GlobalFree(block);
    }
};

class Client;
std::vector<std::weak_ptr<Client>> allClients;
uint32_t useCounter = 0;
bool someWentIdle = false;

std::shared_ptr<Client> findIdle(const DdeAddress& server);

class Client : public Conversation {
public:
    enum class State { Initiating, Transacting, Idle, Terminating };
    enum class Keep { No, Kept, CloseAfterTransaction };

    explicit Client(DdeAddress server) : server_(std::move(server)) {}

    Keep keep = Keep::No;

    bool is(State state) const { return !hasEnded() && !isClosed_ && state_ == state; }
    uint32_t age() const { return useCounter - stamp_; }
    bool talksTo(const DdeAddress& server) const
    {
        return !server.application.empty() && lstrcmpi(server.application, server_.application) == 0
            && lstrcmpi(server.topic, server_.topic) == 0;
    }

    // Nothing: it has a partner.
    std::optional<DdeStatus> initiate()
    {
        const OwnedAtom application(server_.application), topic(server_.topic);
        if (application.failed() || topic.failed() || !open())
            return ddeNoMemory;
        SendMessage(HWND_BROADCAST, WM_DDE_INITIATE, window(), MAKELONG(*application, *topic));
        if (!is(State::Initiating))
            return ddeInterrupted;
        if (partner_)
            return std::nullopt;
        terminate();
        return ddeNoServer;
    }

    void run(Transaction& transaction)
    {
        stamp_ = useCounter++;
        state_ = State::Transacting;
        running_ = &transaction;
        const AtExit forget([&] { running_ = running_ == &transaction ? nullptr : running_; });
        const bool isCommand = transaction.message == WM_DDE_EXECUTE;
        post(partner_, transaction.message, transaction.message == WM_DDE_REQUEST ? CF_TEXT : transaction.block,
             isCommand ? transaction.block : *transaction.item);
        waitUntil([&] { return transaction.status.has_value(); });
    }

    void terminate()
    {
        state_ = State::Terminating;
        if (const HWND partner = std::exchange(partner_, 0))
            dismiss(partner);
        endWhenAlone();
    }

private:
    void receive(const DdeMessage& message, LPARAM packed) override
    {
        const bool isAnswer = message.sender == partner_ && state_ == State::Transacting;
        if (message.number == WM_DDE_TERMINATE)
            takeTerminate(message.sender);
        else if (message.number == WM_DDE_DATA)
            takeData(HGLOBAL(message.low), isAnswer && running_ && running_->message == WM_DDE_REQUEST);
        else if (message.number == WM_DDE_ACK && isAnswer)
            takeAcknowledgement(uint16_t(message.low));
        else if (message.number == WM_DDE_ACK && (state_ == State::Initiating || !knows(message.sender)))
            takeOffer(message.sender, LOWORD(packed), HIWORD(packed));
    }

    void close() override
    {
        isClosed_ = true;
        finish(ddeInterrupted);
        terminate();
        waitUntil([&] { return awaited_.empty(); });
    }

    std::vector<HWND> partners() const override
    {
        std::vector<HWND> all = awaited_;
        if (partner_)
            all.push_back(partner_);
        return all;
    }

    bool knows(HWND window) const { return std::ranges::count(partners(), window) != 0; }

    void dismiss(HWND server)
    {
        awaited_.push_back(server);
        post(server, WM_DDE_TERMINATE);
    }

    void endWhenAlone()
    {
        if (state_ == State::Terminating && awaited_.empty())
            end();
    }

    void finish(DdeStatus status)
    {
        if (Transaction* const transaction = std::exchange(running_, nullptr))
            transaction->status = status;
    }

    // The reader never talks to itself. A server that was slow may answer long after the search.
    void takeOffer(HWND server, ATOM application, ATOM topic)
    {
        GlobalDeleteAtom(application);
        GlobalDeleteAtom(topic);
        if (knows(server))
            return;
        uint32_t process = 0;
        GetWindowThreadProcessId(server, &process);
        if (state_ == State::Initiating && !partner_ && process != GetCurrentProcessId())
            partner_ = server;
        else
            dismiss(server);
    }

    void takeTerminate(HWND sender)
    {
        std::erase(awaited_, sender);
        if (sender == partner_) {
            finish(ddeInterrupted);
            state_ = State::Terminating;
            post(std::exchange(partner_, 0), WM_DDE_TERMINATE);
        }
        endWhenAlone();
    }

    void takeAcknowledgement(uint16_t word)
    {
        const uint32_t asked = running_ ? running_->message : 0;
        const bool isAccepted = word & DDE_FACK && asked != WM_DDE_REQUEST;
        if (isAccepted && asked == WM_DDE_POKE)
            running_->block = 0;
        endTransaction(DdeStatus((isAccepted ? ddeAccepted : ddeRefused) | (word & (DDE_FBUSY | DDE_FAPPSTATUS))));
    }

    void takeData(HGLOBAL block, bool isAwaited)
    {
        const std::optional<std::string> text = dataIn(block);
        const uint16_t flags = flagsOf(block);
        if (flags & DDE_FRELEASE)
            GlobalFree(block);
        if (!isAwaited)
            return;
        running_->result = text.value_or("");
        if (flags & DDE_FACKREQ)
            post(partner_, WM_DDE_ACK, DDE_FACK, running_->item.release());
        endTransaction(text ? ddeAccepted : ddeRefused);
    }

    void endTransaction(DdeStatus status)
    {
        finish(status);
        const bool isWanted = keep != Keep::CloseAfterTransaction && !server_.application.empty() && !findIdle(server_);
        if (!is(State::Transacting))
            return;
        if (!isWanted)
            return terminate();
        someWentIdle = true;
        state_ = State::Idle;
    }

    DdeAddress server_;
    State state_ = State::Initiating;
    bool isClosed_ = false;
    HWND partner_ = 0;
    std::vector<HWND> awaited_;
    Transaction* running_ = nullptr;
    uint32_t stamp_ = useCounter;
};

std::vector<std::shared_ptr<Client>> clientsThatAre(Client::State state)
{
    std::erase_if(allClients, [](const auto& client) { return client.expired(); });
    std::vector<std::shared_ptr<Client>> found;
    for (const auto& client : allClients)
        if (client.lock()->is(state))
            found.push_back(client.lock());
    return found;
}

bool destroyOldest(Client::State state, size_t most)
{
    const auto clients = clientsThatAre(state);
    return clients.size() > most && DestroyWindow(std::ranges::max(clients, {}, &Client::age)->window());
}

std::shared_ptr<Client> findIdle(const DdeAddress& server)
{
    while (destroyOldest(Client::State::Terminating, mostTerminating) || destroyOldest(Client::State::Idle, mostIdle)) {
    }
    for (const auto& client : clientsThatAre(Client::State::Idle))
        if (client->talksTo(server))
            return client;
    return nullptr;
}

DdeStatus transact(const DdeAddress& server, Transaction& transaction)
{
    if ((transaction.message != WM_DDE_EXECUTE && !*transaction.item)
        || (transaction.message != WM_DDE_REQUEST && !transaction.block))
        return ddeNoMemory;
    std::shared_ptr<Client> client = findIdle(server);
    if (!client) {
        allClients.push_back(client = std::make_shared<Client>(server));
        if (const std::optional<DdeStatus> failure = client->initiate())
            return *failure;
    }
    client->run(transaction);
    return transaction.status.value_or(ddeInterrupted);
}

}

DdeStatus DdeExecute(const DdeAddress& server, const std::string& command)
{
    Transaction transaction{WM_DDE_EXECUTE, OwnedAtom(""), makeDdeBlock({}, command)};
    return transact(server, transaction);
}

DdeStatus DdeRequest(const DdeAddress& server, const std::string& item, std::string* result)
{
    Transaction transaction{WM_DDE_REQUEST, OwnedAtom(ForTextFile(item))};
    const DdeStatus status = transact(server, transaction);
    *result = std::move(transaction.result);
    return status;
}

DdeStatus DdePoke(const DdeAddress& server, const std::string& item, const std::string& value)
{
    Transaction transaction{WM_DDE_POKE, OwnedAtom(ForTextFile(item)),
                            makeDdeBlock(DdeHead{DDE_FRELEASE, CF_TEXT}, value)};
    return transact(server, transaction);
}

void DdeCloseConversations(const DdeAddress& server, DdeClose which)
{
    if (which == DdeClose::All)
        for (const Client::State atWork : {Client::State::Initiating, Client::State::Transacting})
            for (const auto& client : clientsThatAre(atWork))
                client->keep = Client::Keep::CloseAfterTransaction;
    for (const auto& client : clientsThatAre(Client::State::Idle))
        if (which == DdeClose::All
            || (server.application.empty() ? client->keep != Client::Keep::Kept : client->talksTo(server)))
            client->terminate();
    someWentIdle = false;
}

void DdeKeepConversation(const DdeAddress& server)
{
    const std::shared_ptr<Client> client = server.application.empty() ? nullptr : findIdle(server);
    if (client && client->keep == Client::Keep::No)
        client->keep = Client::Keep::Kept;
}

void closeIdleConversations()
{
    if (someWentIdle)
        DdeCloseConversations({}, DdeClose::Named);
}

}
