// Drives libcurl for one exchange with a server, and turns what it reports into events
// and error numbers.

#include "platform/internet/inner/transfer.h"

#include "platform/download.h"
#include "platform/endrequest.h"
#include "platform/inner/queue.h"
#include "platform/inner/serversockets.h"

#include <arpa/inet.h>

#include <chrono>
#include <cstring>

namespace platform::internet {
namespace {

constexpr long receiveBufferBytes = 256 * 1024;
// take() compares before it adds, so `received` may pass this by what libcurl hands over in one
// call.
constexpr size_t mostWaitingBytes = 1 << 20;
constexpr long mostRedirections = 20;
constexpr size_t longestHeaders = 1 << 20;
// Also the longest single poll, and so about the longest time before a wish to break off is
// noticed.
constexpr std::chrono::milliseconds betweenNotices(100);
// The most that awaitBytes() waits for, and the traffic that must come within twice the time-out.
constexpr uint64_t pieceBytes = 4096;
// Of a user who has closed a window, with each transfer: a script of his own may be saving there, in several steps.
constexpr std::chrono::seconds patience(7);

// Codes that aren't here become ERROR_INTERNET_INTERNAL_ERROR. For an extended error the caller
// finds the server's own words in lastResponse(), where awaitThat() leaves them.
constexpr std::pair<CURLcode, uint32_t> errors[] = {
    {CURLE_OK, 0},
    {CURLE_COULDNT_RESOLVE_HOST, ERROR_INTERNET_NAME_NOT_RESOLVED},
    {CURLE_COULDNT_RESOLVE_PROXY, ERROR_INTERNET_NAME_NOT_RESOLVED},
    {CURLE_COULDNT_CONNECT, ERROR_INTERNET_CANNOT_CONNECT},
    {CURLE_OPERATION_TIMEDOUT, ERROR_INTERNET_TIMEOUT},
    {CURLE_FTP_ACCEPT_TIMEOUT, ERROR_INTERNET_TIMEOUT},
    {CURLE_PARTIAL_FILE, ERROR_INTERNET_CONNECTION_ABORTED},
    {CURLE_GOT_NOTHING, ERROR_INTERNET_CONNECTION_ABORTED},
    {CURLE_RECV_ERROR, ERROR_INTERNET_CONNECTION_RESET},
    {CURLE_SEND_ERROR, ERROR_INTERNET_CONNECTION_RESET},
    {CURLE_URL_MALFORMAT, ERROR_INTERNET_INVALID_URL},
    {CURLE_UNSUPPORTED_PROTOCOL, ERROR_INTERNET_UNRECOGNIZED_SCHEME},
    {CURLE_LOGIN_DENIED, ERROR_INTERNET_LOGIN_FAILURE},
    {CURLE_QUOTE_ERROR, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_REMOTE_ACCESS_DENIED, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_REMOTE_FILE_NOT_FOUND, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_REMOTE_DISK_FULL, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_UPLOAD_FAILED, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_FTP_COULDNT_RETR_FILE, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_FTP_COULDNT_SET_TYPE, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_FTP_PORT_FAILED, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_FTP_ACCEPT_FAILED, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_FTP_WEIRD_PASV_REPLY, ERROR_INTERNET_EXTENDED_ERROR},
    {CURLE_SSL_CONNECT_ERROR, ERROR_INTERNET_SECURITY_CHANNEL_ERROR},
    {CURLE_USE_SSL_FAILED, ERROR_INTERNET_SECURITY_CHANNEL_ERROR},
    {CURLE_SSL_CACERT_BADFILE, ERROR_INTERNET_INVALID_CA},
    {CURLE_WEIRD_SERVER_REPLY, ERROR_HTTP_INVALID_SERVER_RESPONSE},
    {CURLE_WRITE_ERROR, ERROR_HTTP_INVALID_SERVER_RESPONSE},  // headers without end
    {CURLE_TOO_MANY_REDIRECTS, ERROR_HTTP_REDIRECT_FAILED},
    {CURLE_OUT_OF_MEMORY, ERROR_NOT_ENOUGH_MEMORY},
};

uint32_t certificateError(CURL* easy)
{
    // As the check of the chain numbers them. The name is compared before that has a result.
    enum : long { Good = 0, NotChecked = 1, NotYetValid = 9, Expired = 10 };
    long reason = Good;
    curl_easy_getinfo(easy, CURLINFO_SSL_VERIFYRESULT, &reason);
    // The chain gave no cause for complaint, so it was the name that didn't match.
    if (reason == Good || reason == NotChecked)
        return ERROR_INTERNET_SEC_CERT_CN_INVALID;
    return reason == NotYetValid || reason == Expired ? ERROR_INTERNET_SEC_CERT_DATE_INVALID
                                                      : ERROR_INTERNET_INVALID_CA;
}

uint32_t errorOf(CURL* easy, CURLcode code)
{
    // This one code covers a wrong name, a wrong date and an unknown authority, so it can't have a
    // row in the table.
    if (code == CURLE_PEER_FAILED_VERIFICATION)
        return certificateError(easy);
    const auto* const row = std::ranges::find(errors, code, &std::pair<CURLcode, uint32_t>::first);
    return row != std::end(errors) ? row->second : ERROR_INTERNET_INTERNAL_ERROR;
}

std::string textOf(const sockaddr& address)
{
    // Zeroed, so an address that can't be written out gives an empty text.
    char text[INET6_ADDRSTRLEN] = {};
    if (address.sa_family == AF_INET6)
        inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr, text, sizeof text);
    else
        inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in&>(address).sin_addr, text, sizeof text);
    return text;
}

// Name and password are given apart, and a mark in the host's name can't begin another part.
std::string urlFor(const URL_COMPONENTS& address)
{
    // Without brackets the colons of an address such as ::1 would be read as the start of a port.
    const bool bareIpv6 = address.host.find(':') != std::string::npos && !address.host.starts_with('[');
    const std::string host = escaped(address.host, "/\\?#@");
    return *InternetCreateUrl({.scheme = address.scheme,
                               .host = bareIpv6 ? "[" + host + "]" : host,
                               .port = address.port,
                               .path = escaped(nameForServer(address.path)),
                               .extraInfo = escaped(nameForServer(address.extraInfo))},
                              0);
}

}

Line::~Line()
{
    // libcurl says goodbye to an FTP server, and would wait minutes for one that doesn't answer.
    if (idleSocket != CURL_SOCKET_BAD)
        shutdown(idleSocket, SHUT_RD);
    curl_multi_cleanup(multi);
}

// The node is kept by reference and must outlive the transfer. The texts given to libcurl may be
// temporaries, because it copies them.
Transfer::Transfer(const Node& node, std::shared_ptr<Line> line, const URL_COMPONENTS& address)
    : node_(node), line_(std::move(line)), host_(address.host)
{
    // Taken from here on, even before the first wait; end() gives the line back.
    line_->busy = true;
    lastResponse().clear();
    const Root& root = node.root();
    set(CURLOPT_URL, urlFor(address).c_str());
    if (!address.userName.empty()) {
        set(CURLOPT_USERNAME, address.userName.c_str());
        set(CURLOPT_PASSWORD, address.password.c_str());
    }
    set(CURLOPT_PROTOCOLS_STR, "http,https,ftp");
    set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https,ftp");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, mostRedirections);
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});  // later ones have no status text
    set(CURLOPT_USERAGENT, root.agent.c_str());
    set(CURLOPT_SHARE, root.cookies);
    set(CURLOPT_COOKIEFILE, "");
    if (const std::optional<std::string> proxy = root.proxyFor(address)) {
        set(CURLOPT_PROXY, proxy->c_str());
        set(CURLOPT_NOPROXY, "");
    }
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    // The named file takes the place of libcurl's own choice of authorities.
    if (const char* const authorities = std::getenv("SSL_CERT_FILE"))
        set(CURLOPT_CAINFO, authorities);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_BUFFERSIZE, receiveBufferBytes);
    set(CURLOPT_CONNECTTIMEOUT_MS, long{node.options.at(InternetOption::ConnectTimeout)});
    // For the replies that libcurl waits for without returning.
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, (long{node.options.at(InternetOption::ReceiveTimeout)} + 999) / 1000);
    listen();
}

Transfer::~Transfer()
{
    // The handle must leave the multi handle before it is cleaned up. After a transfer that has
    // ended this does nothing.
    stop();
    curl_easy_cleanup(easy_);
    // libcurl doesn't copy lists, so they are freed only after the handle that refers to them.
    for (curl_slist* const list : lists_)
        curl_slist_free_all(list);
}

void Transfer::listen()
{
    // libcurl keeps this pointer, which is one reason why a transfer can't be copied. The
    // functions below only note things, and tellEvents() passes them on later.
    for (const CURLoption data : {CURLOPT_WRITEDATA, CURLOPT_HEADERDATA, CURLOPT_READDATA, CURLOPT_DEBUGDATA,
                                  CURLOPT_OPENSOCKETDATA, CURLOPT_PREREQDATA})
        set(data, this);
    set(
        CURLOPT_WRITEFUNCTION, +[](char* bytes, size_t, size_t count, Transfer* self) {
            // libcurl gives 1 as the size of a unit, so the count alone is the number of bytes.
            return self->take({bytes, count});
        });
    set(
        CURLOPT_HEADERFUNCTION, +[](char* bytes, size_t, size_t count, Transfer* self) {
            self->noteHeaderLine({bytes, count});
            // Any answer but `count` makes libcurl fail with CURLE_WRITE_ERROR. An FTP reply that
            // never closes counts towards the limit too.
            return self->headers.size() + self->openReply_.size() > longestHeaders ? 0 : count;
        });
    set(
        CURLOPT_READFUNCTION, +[](char* room, size_t, size_t count, Transfer* self) {
            return self->fill({room, count});
        });
    set(CURLOPT_VERBOSE, 1L);
    set(
        CURLOPT_DEBUGFUNCTION, +[](CURL*, curl_infotype kind, char* bytes, size_t count, Transfer* self) {
            // The only source of the traffic count and of the request's headers; libcurl calls it
            // only when CURLOPT_VERBOSE is on.
            self->noteTraffic(kind, {bytes, count});
            return 0;
        });
    // FTP opens further sockets for its data; only the first connection is told of.
    set(
        CURLOPT_OPENSOCKETFUNCTION, +[](Transfer* self, curlsocktype, curl_sockaddr* to) {
            // The exchange lets only the first socket of an attempt through: when libcurl tries a
            // second address, nothing is told again.
            if (!self->connected_ && !std::exchange(self->connecting_, true)) {
                self->events_.push_back({InternetStatus::NameResolved, textOf(to->addr)});
                self->events_.push_back({InternetStatus::Connecting});
            }
            return openServerSocket(to->family, to->socktype, to->protocol);
        });
    set(
        CURLOPT_CLOSESOCKETFUNCTION, +[](void*, curl_socket_t socket) { return closeServerSocket(socket); });
    set(
        CURLOPT_PREREQFUNCTION, +[](Transfer* self, char*, char*, int, int) {
            // Reached for a reused connection too. From here on the time-outs of awaitThat()
            // count.
            self->connected_ = true;
            return CURL_PREREQFUNC_OK;
        });
}

void Transfer::set(CURLoption option, const std::vector<std::string>& lines)
{
    // The reference is into the vector, which doesn't grow again before the function ends. The
    // list starts as null, and each append answers its head.
    curl_slist*& list = lists_.emplace_back();
    for (const std::string& line : lines)
        list = curl_slist_append(list, line.c_str());
    set(option, list);
}

void Transfer::noteTraffic(curl_infotype kind, std::string_view bytes)
{
    // libcurl's own remarks never travelled, so they mustn't put off a time-out.
    if (kind == CURLINFO_TEXT)
        return;
    traffic_ += bytes.size();
    if (kind != CURLINFO_HEADER_OUT && kind != CURLINFO_HEADER_IN)
        return;
    // The first line of a protocol in either direction shows that the connection stands. A reused
    // one opened no socket, so nothing is told of it.
    if (std::exchange(connecting_, false))
        events_.push_back({InternetStatus::Connected});
    if (kind == CURLINFO_HEADER_IN)
        return;
    if (bytes.ends_with("\r\n\r\n"))  // no command of FTP, which may be the password
        requestHeaders = bytes;
    for (const InternetStatus status : {InternetStatus::Sending, InternetStatus::Sent, InternetStatus::Receiving})
        events_.push_back({status});
}

void Transfer::noteHeaderLine(std::string_view line)
{
    // While a reply is open, a line in it that happens to begin with "HTTP/" stays part of it.
    // Trailers behind a chunked body also go to noteReplyLine(), which drops lines without a code.
    if (!inHeaders_ && (!openReply_.empty() || !line.starts_with("HTTP/")))
        return noteReplyLine(line);
    // Each response begins anew, so after redirections `headers` holds the last one alone.
    if (!std::exchange(inHeaders_, true))
        headers.clear();
    headers += line;
    if (!trimmed(line).empty())
        return;
    inHeaders_ = false;
    events_.push_back({.status = InternetStatus::Received, .number = uint32_t(headers.size())});
    // 302 / 100 is 3: with a Location another response will follow, so the wait goes on. A 304
    // without one is final, while 100 is only a notice before the real answer.
    const uint32_t kind = statusCodeIn(headers) / 100;
    if (const auto location = headerIn(headers, "Location"); kind == 3 && location)
        events_.push_back({InternetStatus::Redirect, std::string(*location)});
    else if (kind != 1)
        answered_ = true;
}

// A reply of several lines ends with the one that has a blank behind the code.
void Transfer::noteReplyLine(std::string_view line)
{
    if (openReply_.empty() && !replyCodeIn(line))
        return;
    openReply_ += line;
    // After "220-Hello", a line "230 more" leaves the reply open because its code differs; "220
    // Ready" closes it.
    if (line.size() < 4 || line[3] == '-' || replyCodeIn(line) != replyCodeIn(openReply_))
        return;
    reply = std::exchange(openReply_, {});
    events_.push_back({InternetStatus::Received, reply, uint32_t(reply.size())});
}

// libcurl goes on reading for as long as a fast server sends, unless it is held back.
size_t Transfer::take(std::string_view bytes)
{
    // A file from FTP has no headers, so its first bytes are the answer.
    answered_ = true;
    // libcurl keeps refused bytes and hands them over again after the pause, so they mustn't be
    // added here as well. awaitBytes() ends the pause.
    heldBack_ = received.size() >= mostWaitingBytes;
    if (heldBack_)
        return CURL_WRITEFUNC_PAUSE;
    received += bytes;
    return bytes.size();
}

size_t Transfer::fill(std::span<char> room)
{
    answered_ = true;
    // An answer of 0 ends the upload for good, so a mere lack of bytes has to pause it until
    // send() brings more.
    if (toSend_.empty())
        return sendsNoMore_ ? 0 : CURL_READFUNC_PAUSE;
    const size_t count = toSend_.copy(room.data(), room.size());
    toSend_.erase(0, count);
    return count;
}

void Transfer::advance()
{
    if (AreServersCutOff())
        return end(ERROR_INTERNET_OPERATION_CANCELLED);
    // Only the first round adds the handle, which is why options must be set before the first
    // wait.
    if (!std::exchange(running_, true)) {
        // With a connection left from the last transfer, no name is expected to be looked up.
        if (line_->idleSocket == CURL_SOCKET_BAD)
            events_.push_back({InternetStatus::ResolvingName, host_});
        curl_multi_add_handle(line_->multi, easy_);
    }
    int count = 0;
    if (curl_multi_perform(line_->multi, &count) != CURLM_OK)
        return end(ERROR_INTERNET_INTERNAL_ERROR);
    if (const CURLMsg* const message = curl_multi_info_read(line_->multi, &count)) {
        // The message is gone once end() removes the handle; its result is read before that, as
        // the argument.
        end(errorOf(easy_, message->data.result));
        events_.push_back({.status = InternetStatus::RequestComplete, .number = error_ == 0, .error = error_});
    }
}

void Transfer::end(uint32_t error)
{
    // The first reason stays: a stop() after a time-out or a success changes nothing.
    if (std::exchange(ended_, true))
        return;
    error_ = error;
    line_->busy = false;
    if (!running_)
        return;
    // Removing an unfinished transfer closes its connection; that of a finished one stays with the
    // multi handle for the next.
    curl_multi_remove_handle(line_->multi, easy_);
    line_->idleSocket = CURL_SOCKET_BAD;
    // Asked after the removal, to learn which connection is left. ~Line() and the next transfer's
    // first round go by it.
    curl_easy_getinfo(easy_, CURLINFO_ACTIVESOCKET, &line_->idleSocket);
}

void Transfer::stop() { end(ERROR_INVALID_HANDLE); }

void Transfer::tellEvents()
{
    while (!events_.empty()) {
        // Taken out before it is told, since the call-back may come back to this transfer and its
        // queue.
        const InternetEvent event = std::move(events_.front());
        events_.pop_front();
        // Set first, so that the call-back can already read the reply.
        if (event.status == InternetStatus::Received)
            lastResponse() = event.text;
        node_.report(event);
    }
}

// The time-out counts while nothing travels, and a piece may take twice as long: a server that sends a byte now and
// then would hold the reader for ever. libcurl watches over the time for connecting, and what call-backs do takes none.
bool Transfer::awaitThat(InternetOption timeout, const std::function<bool()>& reached)
{
    using Clock = std::chrono::steady_clock;
    const std::chrono::milliseconds limit(node_.options.at(timeout));
    // Marks on the clock of `waited_`, which runs only during polls: the last traffic, the start
    // of the present piece, and the last notice.
    Clock::duration atTraffic = waited_, atPiece = waited_, atNotice = waited_;
    for (uint64_t traffic = traffic_, pieceStart = traffic_; !reached() && !ended_ && !node_.closed;) {
        advance();
        tellEvents();
        // Until the connection stands, both marks move along, so neither limit can be reached.
        if (std::exchange(traffic, traffic_) != traffic_ || !connected_)
            atTraffic = waited_;
        if (traffic_ >= pieceStart + pieceBytes || !connected_) {
            pieceStart = traffic_;
            atPiece = waited_;
        }
        if (reached() || ended_)
            break;
        // With a limit of 30 seconds, 30 of silence end it, as do 60 in which fewer than 4096
        // bytes travelled; 0 means no limit. UserWantsBreak() counts only after 7 seconds of
        // waiting, and not while the user's own data is being sent.
        if (limit.count() != 0 && (waited_ - atTraffic >= limit || waited_ - atPiece >= 2 * limit))
            end(ERROR_INTERNET_TIMEOUT);
        else if (IsBreakAsked() || (!sends_ && UserWantsBreak(patience) && waited_ >= patience))
            end(ERROR_INTERNET_OPERATION_CANCELLED);
        if (ended_)
            break;
        if (waited_ >= atNotice + betweenNotices) {
            atNotice = waited_;
            node_.report({InternetStatus::Waiting});
        }
        ShowDrawn();
        const Clock::time_point before = Clock::now();
        curl_multi_poll(line_->multi, nullptr, 0, betweenNotices.count(), nullptr);
        // A poll returns early when something arrives, so the time is measured and not taken to be
        // 100 ms.
        waited_ += Clock::now() - before;
    }
    lastResponse() = reply;
    // Comes before all else: once a call-back has closed the handle, even a wait that got what it
    // wanted fails.
    if (node_.closed)
        return failure(ERROR_INVALID_HANDLE);
    // An end without error also answers true, though `reached` may not hold; callers that need the
    // difference look for themselves.
    return reached() || error_ == 0 || failure(error_);
}

void Transfer::post(const std::string& body)
{
    // An empty body leaves nothing of the user's to lose. The size is set before the copy, because
    // libcurl then copies that many bytes instead of stopping at a zero byte.
    sends_ = !body.empty();
    set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
    set(CURLOPT_COPYPOSTFIELDS, body.c_str());
}

bool Transfer::awaitAnswer()
{
    const bool answered = awaitThat(InternetOption::ReceiveTimeout, [&] { return answered_; });
    sends_ = false;  // what was posted has arrived
    return answered;
}

bool Transfer::awaitBytes(size_t count)
{
    // Resumed only when the caller has emptied `received`. The mark is cleared before the call,
    // since libcurl may call take() within it and be held back again.
    if (received.empty() && !ended_ && std::exchange(heldBack_, false))
        curl_easy_pause(easy_, CURLPAUSE_CONT);
    // SIZE_MAX becomes 4096, and 0 becomes 1, so that true with nothing received can only mean the
    // end.
    const size_t enough = std::clamp<size_t>(count, 1, pieceBytes);
    const bool arrived = awaitThat(InternetOption::ReceiveTimeout, [&] { return received.size() >= enough; });
    // Those before a failure are handed out. Whoever asks for more meets it again.
    return arrived || (!received.empty() && !node_.closed);
}

bool Transfer::awaitEnd()
{
    // The condition never holds, so only an end without error answers true.
    return awaitThat(InternetOption::ReceiveTimeout, [] { return false; });
}

bool Transfer::send(std::string_view bytes)
{
    toSend_ += bytes;
    sends_ |= !bytes.empty();
    // Wakes an upload that fill() has paused; without it, libcurl wouldn't ask for the new bytes.
    if (!ended_)
        curl_easy_pause(easy_, CURLPAUSE_CONT);
    if (!awaitThat(InternetOption::SendTimeout, [&] { return toSend_.empty(); }))
        return false;
    // The transfer may have ended without error before it took everything; what is left over then
    // counts as a failure.
    return toSend_.empty() || failure(ERROR_INTERNET_CONNECTION_ABORTED);
}

bool Transfer::endSending()
{
    // Set before send({}) ends the pause, so that fill() answers 0 and the upload closes.
    // awaitEnd() then waits for the server's verdict.
    sendsNoMore_ = true;
    return send({}) && awaitEnd();
}

std::string Transfer::redirectedTo() const
{
    long count = 0;
    const char* url = nullptr;
    curl_easy_getinfo(easy_, CURLINFO_REDIRECT_COUNT, &count);
    curl_easy_getinfo(easy_, CURLINFO_EFFECTIVE_URL, &url);
    // libcurl names an effective URL without any redirection too, so the count decides.
    std::string place = count && url ? url : "";
    // libcurl takes "\\" for a letter. For whoever reads the URL after it, it would end the server's name.
    for (size_t at = 0; (at = place.find('\\', at)) != place.npos;)
        place.replace(at, 1, "%5C");
    return place;
}

uint32_t replyCodeIn(std::string_view reply)
{
    // "226 Done" gives 226, while a text of fewer than three characters, or with another character
    // among them, gives 0.
    const std::string_view code = reply.substr(0, 3);
    return code.size() == 3 && code.find_first_not_of("0123456789") == code.npos ? uint32_t(IntegerOfText(code)) : 0;
}

// In "HTTP/1.1 200 OK" the code follows the first blank. Without a blank, npos + 1 is 0 and the
// text is read from its start.
uint32_t statusCodeIn(std::string_view headers) { return replyCodeIn(headers.substr(headers.find(' ') + 1)); }

std::optional<std::string_view> headerIn(std::string_view headers, std::string_view name)
{
    // The first colon must stand right behind the name, so "Location" doesn't match
    // "Content-Location". The first of several equal headers wins, and the answer is a view into
    // `headers`.
    for (const std::string_view line : piecesOf(headers, "\r\n"))
        if (line.find(':') == name.size() && AsciiCompare(line.substr(0, name.size()), name) == 0)
            return trimmed(line.substr(name.size() + 1));
    return std::nullopt;
}

}
