// One exchange with a server, on libcurl.
//
// It moves only while somebody waits for it, so no more arrives than is asked for. What
// libcurl reports is noted, and told to the call-back once libcurl has returned: a
// call-back may run scripts, and those may do anything.
#pragma once

#include "platform/internet/inner/handles.h"
#include "platform/internet/inner/spool.h"

#include <curl/curl.h>

#include <chrono>
#include <deque>

namespace platform::internet {

// Keeps the connection to a server from one transfer to the next.
struct Line {
    Line() = default;
    ~Line();
    Line(const Line&) = delete;
    Line& operator=(const Line&) = delete;

    CURLM* const multi = curl_multi_init();
    curl_socket_t idleSocket = CURL_SOCKET_BAD;
    bool busy = false;
};

class Transfer {
public:
    // Path and extra information are escaped as far as they must be; "%" is left alone.
    Transfer(const Node& node, std::shared_ptr<Line> line, const URL_COMPONENTS& address);
    ~Transfer();
    Transfer(const Transfer&) = delete;
    Transfer& operator=(const Transfer&) = delete;

    // Before the first wait.
    template<class T> void set(CURLoption option, T value) { curl_easy_setopt(easy_, option, value); }
    void set(CURLoption option, const std::vector<std::string>& lines);
    void post(const std::string& body);

    // Each answers false with the last error set.
    bool awaitAnswer();  // the headers; of FTP, that the file is on its way
    // As many, or a piece of them. `received` stays empty at the end only.
    bool awaitBytes(size_t count = SIZE_MAX);
    bool awaitEnd();
    bool send(std::string_view bytes);
    bool endSending();
    // Where the server has led to; "" when it didn't.
    std::string redirectedTo() const;
    // Drops the connection when the transfer is still going on.
    void stop();

    std::string received;  // the caller takes it away
    std::string requestHeaders, headers;
    std::string reply;  // the last one of an FTP server

private:
    bool awaitThat(InternetOption timeout, const std::function<bool()>& reached);
    void advance();
    void end(uint32_t error);
    void tellEvents();
    void noteHeaderLine(std::string_view line);
    void noteReplyLine(std::string_view line);
    void noteTraffic(curl_infotype kind, std::string_view bytes);
    size_t take(std::string_view bytes);
    size_t fill(std::span<char> room);
    void listen();

    const Node& node_;
    const std::shared_ptr<Line> line_;
    CURL* const easy_ = curl_easy_init();
    std::vector<curl_slist*> lists_;
    std::deque<InternetEvent> events_;
    std::string host_, openReply_, toSend_;
    bool sends_ = false;    // what may be the user's work
    uint64_t traffic_ = 0;  // bytes, both ways
    std::chrono::steady_clock::duration waited_{};
    uint32_t error_ = 0;
    bool running_ = false, ended_ = false, connecting_ = false, connected_ = false;
    bool inHeaders_ = false, answered_ = false, heldBack_ = false, sendsNoMore_ = false;
};

// Of an HTTP response or an FTP reply; 0 when there is none.
uint32_t statusCodeIn(std::string_view headers);
uint32_t replyCodeIn(std::string_view reply);
std::optional<std::string_view> headerIn(std::string_view headers, std::string_view name);

// A handle that is read from.
class Body : public Node {
public:
    using Node::Node;

    // Starts the transfer, again when it has run before.
    bool open();
    bool read(std::span<char> to, uint32_t& done);
    uint32_t finish() override;

    std::function<std::shared_ptr<Transfer>()> makeTransfer;  // null with the last error set
    std::shared_ptr<Transfer> transfer;
    std::string url;  // of the stored copy
    uint32_t flags = 0;
    uint64_t position = 0;

private:
    bool fetchPiece(size_t wanted);
    bool fetchAgain();

    std::string piece_;  // the bytes that came last
    uint64_t pieceStart_ = 0;
    std::optional<Spool> spool_;  // all so far, unless no copy is kept
    bool complete_ = false;
};

}
