#include "platform/url/loading/curl_transport.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <csignal>

#include "net/url/request_methods.h"
#include "platform/base/text.h"
#include "platform/sockets/machine_network.h"
#include "platform/system/network.h"
#include "platform/system/network_settings.h"
#include "platform/url/loading/body_inflater.h"
#include "platform/url/loading/server_trust.h"

namespace dulm {

constexpr long mostConnections = 32;       // else the library closes them when fewer exchanges are under way
constexpr int mostPerServer = 10;          // exchanges at once: as many as a fetcher service begins
constexpr long connectTimeout = 60;        // seconds
constexpr auto nameIsKept = 60s;           // what a server of names has said
constexpr long bytesAtOnce = 60 << 10;     // freeing a larger piece makes the system tidy up all memory, after each exchange
constexpr size_t mostInHeads = 300 << 10;  // of one exchange, what stands behind its body included
constexpr Duration longestTurn = 10ms;     // then it's the others', however fast a server is
constexpr Duration surelyOpen = 500ms;     // servers keep an idle connection for longer
constexpr long longestIdle = 60;           // seconds, of a connection: then a router may have forgotten it without a word
constexpr int serverWaitedInVain = 408;

URLLoading::URLLoading() : queue(Queue::serial("URL loading")) {
    if (!Process::current().engine.simulated()) transport = make<CurlTransport>(queue);
}

static std::string withoutPath(const std::string& url) { return url.substr(0, url.find_first_of("/?#", url.find("//") + 2)); }

class CurlTransport::CurlExchange : public Exchange {
public:
    CurlExchange(CurlTransport& transport, ExchangeRequest request, std::weak_ptr<ExchangeListener> listener)
        : server(withoutPath(request.url.absoluteString())),
          transport_(transport),
          request_(std::move(request)),
          listener_(std::move(listener)) {}
    ~CurlExchange() override {
        curl_slist_free_all(lines_);
        curl_slist_free_all(detour_);
    }

    void prepare(CURL* handle);
    bool beginsAnew(CURLcode code);
    void leaveNetwork();
    void ended(CURLcode code);
    void cancel() override;
    void setPaused(bool paused) override;
    bool isWaiting() const override { return isWaiting_; }
    void waitForOthers() { isWaiting_ = true; }

    const std::string server;

private:
    static size_t takeLine(char* line, size_t one, size_t count, void* self);
    static size_t takeBytes(char* bytes, size_t one, size_t count, void* self);
    static size_t giveBytes(char* into, size_t one, size_t count, void* self);
    static int rewind(void* self, curl_off_t offset, int origin);
    static int mayGoOut(void* self, char*, char*, int, int);

    template <class T>
    void set(CURLoption option, T value) {
        curl_easy_setopt(handle_, option, value);
    }
    void prepareDestination();
    void prepareMethodAndBody();
    void prepareFields();
    void prepareCredentials();

    void letOthers();
    void goOn();
    bool mayUnpack(const std::string& encodings);
    bool hasLostNetwork() const { return transport_.networkBegan_ > tryBegan_; }
    bool mayGoOutTwice() const { return net::IsIdempotent(request_.method); }
    bool isEasilyRepeated() const { return mayGoOutTwice() && !request_.openBody; }
    bool mayTryAgain() const;
    curl_socket_t socketInUse() const;
    bool mayUseAgain(curl_socket_t socket) const;
    void headIsComplete();
    CURLcode whatCameOfIt(CURLcode code) const;
    void tellOfProxysChallenge(CURL* handle);
    NSError errorOf(CURLcode code, CURL* handle) const;

    CurlTransport& transport_;
    const ExchangeRequest request_;
    std::weak_ptr<ExchangeListener> listener_;
    CURL* handle_ = nullptr;
    curl_slist* lines_ = nullptr;
    curl_slist* detour_ = nullptr;
    std::shared_ptr<NSInputStream> body_;
    int64_t given_ = 0;  // of the body
    ExchangeHead head_;
    size_t sizeOfHeads_ = 0;
    bool hasWholeHead_ = false, headIsTold_ = false, isWaiting_ = false;
    bool paused_ = false, letsOthers_ = false;  // until the listener has caught up, or it's its turn again
    bool holdsBytes_ = false;                   // the library, which had to keep them for us
    bool hasGoneOut_ = false, isAnswered_ = false, wasRepeated_ = false;
    bool isSecondTry_ = false, usesOldConnection_ = false;
    Duration tryBegan_{};
    bool unpacks_ = false;  // the answer, if it comes packed: we have asked for that
    std::optional<BodyInflater> inflater_;
    bool asksTwice_ = false;  // to learn how to prove a password: the first answer is the library's own business
    std::shared_ptr<std::string> certificate_ = std::make_shared<std::string>();  // that the server has shown
    char message_[CURL_ERROR_SIZE] = "";
};

// One exchange

/// A line end inside a field would begin another one.
static std::string withoutLineEnds(std::string text) {
    for (char& c : text)
        if (c == '\r' || c == '\n' || c == '\0') c = ' ';
    return text;
}

void CurlTransport::CurlExchange::prepare(CURL* handle) {
    handle_ = handle;
    hasGoneOut_ = isAnswered_ = usesOldConnection_ = false;
    tryBegan_ = Process::current().engine.now();
    for (curl_slist** ofFirstTry : {&lines_, &detour_}) curl_slist_free_all(std::exchange(*ofFirstTry, nullptr));
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // else whoever is stopped holds up all others until a silent name server is given up
    set(CURLOPT_ERRORBUFFER, message_);
    set(CURLOPT_CONNECTTIMEOUT, connectTimeout);
    set(CURLOPT_MAXAGE_CONN, longestIdle);
    const auto sinceArrival = std::chrono::duration_cast<std::chrono::seconds>(tryBegan_ - transport_.networkBegan_);
    set(CURLOPT_DNS_CACHE_TIMEOUT, long(std::min(sinceArrival, nameIsKept).count()));  // another network's addresses may lead nowhere
    set(CURLOPT_BUFFERSIZE, bytesAtOnce);
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);  // what a proxy says is not the server's answer
    set(CURLOPT_HEADERFUNCTION, takeLine);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, takeBytes);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_PREREQFUNCTION, mayGoOut);
    set(CURLOPT_PREREQDATA, this);
    set(CURLOPT_SOCKOPTFUNCTION, noteConnection);
    set(CURLOPT_SOCKOPTDATA, &transport_);
    set(CURLOPT_CLOSESOCKETFUNCTION, closeSocket);
    set(CURLOPT_CLOSESOCKETDATA, &transport_);
    set(CURLOPT_FRESH_CONNECT, long(isSecondTry_));
    prepareDestination();
    prepareMethodAndBody();
    prepareFields();
    prepareCredentials();
    checkServer(handle, request_.accepted.get(), certificate_);
    if (!std::exchange(isWaiting_, false)) return;
    if (auto listener = listener_.lock()) listener->exchangeBegan();
}

void CurlTransport::CurlExchange::prepareDestination() {
    const NSURL& url = request_.url;
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));  // over HTTP/2 it reads for as long as a server sends what is no answer
    set(CURLOPT_URL, url.absoluteString().c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    const int port = url.port().value_or(equalIgnoringAsciiCase(url.scheme(), "https") ? 443 : 80);
    if (const auto to = NetworkSettings::current().destination(url.host(), uint16_t(port))) {
        if (to->address == ownAddress) {
            set(CURLOPT_UNIX_SOCKET_PATH, socketOfOwnPort(to->port).c_str());
            // Such sockets have no ends by which the library's choice could be known, and looked at before something goes out only once.
            if (!isEasilyRepeated())
                for (const auto option : {CURLOPT_FRESH_CONNECT, CURLOPT_FORBID_REUSE}) set(option, 1L);
        } else {
            detour_ = curl_slist_append(nullptr, format("::%@:%d", to->address, to->port).c_str());
            set(CURLOPT_CONNECT_TO, detour_);
        }
        set(CURLOPT_PROXY, "");
    }
}

void CurlTransport::CurlExchange::prepareMethodAndBody() {
    const std::string& method = request_.method;
    if (method == "HEAD") {
        set(CURLOPT_NOBODY, 1L);
    } else if (request_.openBody || method == "POST" || method == "PUT" || method == "PATCH") {
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_INFILESIZE_LARGE, curl_off_t(request_.openBody ? request_.bodyLength : 0));
        set(CURLOPT_READFUNCTION, giveBytes);
        set(CURLOPT_READDATA, this);
        set(CURLOPT_SEEKFUNCTION, rewind);
        set(CURLOPT_SEEKDATA, this);
        set(CURLOPT_CUSTOMREQUEST, method.c_str());
    } else if (method != "GET") {
        set(CURLOPT_CUSTOMREQUEST, method.c_str());
    }
}

void CurlTransport::CurlExchange::prepareFields() {
    unpacks_ = !request_.fields.contains("Accept-Encoding") && !request_.fields.contains("Range");
    if (unpacks_) lines_ = curl_slist_append(lines_, "Accept-Encoding: gzip, deflate");
    for (auto& [name, value] : request_.fields) {
        const std::string line = value.empty() ? name + ";" : name + ": " + value;  // the library's ways of saying it
        lines_ = curl_slist_append(lines_, withoutLineEnds(line).c_str());
    }
    lines_ = curl_slist_append(lines_, "Expect:");
    set(CURLOPT_HTTPHEADER, lines_);
}

void CurlTransport::CurlExchange::prepareCredentials() {
    const bool answersDigest = request_.credential && request_.authenticationMethod == NSURLAuthenticationMethodHTTPDigest;
    asksTwice_ = answersDigest || request_.proxyCredential;
    if (request_.credential) {
        set(CURLOPT_HTTPAUTH, answersDigest ? CURLAUTH_DIGEST : CURLAUTH_BASIC);
        set(CURLOPT_USERNAME, request_.credential->user.c_str());
        set(CURLOPT_PASSWORD, request_.credential->password.c_str());
    }
    if (request_.proxyCredential) {
        set(CURLOPT_PROXYAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST);
        set(CURLOPT_PROXYUSERNAME, request_.proxyCredential->user.c_str());
        set(CURLOPT_PROXYPASSWORD, request_.proxyCredential->password.c_str());
    }
}

/// The one of its connection, which alone has both these ends.
curl_socket_t CurlTransport::CurlExchange::socketInUse() const {
    const auto end = [this](CURLINFO address, CURLINFO port) {
        const char* number = "";
        long ofNumber = 0;
        curl_easy_getinfo(handle_, address, &number);
        curl_easy_getinfo(handle_, port, &ofNumber);
        return SocketAddress{number, uint16_t(ofNumber)};
    };
    const std::pair ends(end(CURLINFO_LOCAL_IP, CURLINFO_LOCAL_PORT), end(CURLINFO_PRIMARY_IP, CURLINFO_PRIMARY_PORT));
    for (auto& [socket, itsEnds] : transport_.connections_) {
        if (itsEnds.second.port == 0) itsEnds = endsOf(socket);
        if (itsEnds == ends) return socket;
    }
    return -1;
}

/// What a server has said on a connection that nobody used would pass for the answer to the next request, though it mostly says that it is
/// going to close it. What can't easily be repeated takes none that may be closed on its way, or forgotten. And nobody takes one from
/// before the phone came into its network: even if that is the same, a router may have forgotten it.
bool CurlTransport::CurlExchange::mayUseAgain(curl_socket_t socket) const {
    const curl_tlssessioninfo* tls = nullptr;
    curl_easy_getinfo(handle_, CURLINFO_TLS_SSL_PTR, &tls);
    if (tls && tls->internals && SSL_has_pending(static_cast<SSL*>(tls->internals))) return false;
    char unasked;
    if (recv(socket, &unasked, 1, MSG_PEEK | MSG_DONTWAIT) >= 0) return false;
    tcp_info state{};
    socklen_t size = sizeof state;
    getsockopt(socket, IPPROTO_TCP, TCP_INFO, &state, &size);
    const Duration wasSilentFor = std::chrono::milliseconds(state.tcpi_last_data_recv);
    return wasSilentFor < tryBegan_ - transport_.networkBegan_ && (isEasilyRepeated() || wasSilentFor < surelyOpen);
}

/// The library asks before anything goes out. It closes the connection of whoever is refused, who then begins anew.
/// What got no answer on a used connection, it repeats by itself. The server may have heard it all the same, and an order must not arrive
/// twice.
int CurlTransport::CurlExchange::mayGoOut(void* self, char*, char*, int, int) {
    auto& exchange = *static_cast<CurlExchange*>(self);
    const bool wasAskedForPassword = std::exchange(exchange.isAnswered_, false);
    exchange.wasRepeated_ = exchange.hasGoneOut_ && !wasAskedForPassword;
    if (exchange.wasRepeated_ && !exchange.mayGoOutTwice()) return CURL_PREREQFUNC_ABORT;
    long connectionsMade = 0;
    curl_easy_getinfo(exchange.handle_, CURLINFO_NUM_CONNECTS, &connectionsMade);
    exchange.usesOldConnection_ = connectionsMade == 0;
    const curl_socket_t old = exchange.usesOldConnection_ && !wasAskedForPassword ? exchange.socketInUse() : -1;
    if (old >= 0 && !exchange.mayUseAgain(old)) return CURL_PREREQFUNC_ABORT;
    exchange.hasGoneOut_ = true;
    exchange.set(CURLOPT_FRESH_CONNECT, 1L);  // when it is repeated
    return CURL_PREREQFUNC_OK;
}

size_t CurlTransport::CurlExchange::takeLine(char* bytes, size_t, size_t count, void* self) {
    auto& exchange = *static_cast<CurlExchange*>(self);
    exchange.sizeOfHeads_ += count;
    if (exchange.sizeOfHeads_ > mostInHeads) return 0;
    const std::string line = trim({bytes, count}, "\r\n");
    if (line.starts_with("HTTP/")) {
        exchange.isAnswered_ = true;
        exchange.head_ = {};
        exchange.hasWholeHead_ = false;
        exchange.inflater_.reset();
        const size_t blank = std::min(line.find(' '), line.size());
        exchange.head_.version = line.substr(0, blank);
        exchange.head_.status = int(integerFromText(line.substr(blank)));
    } else if (exchange.hasWholeHead_) {
        return count;  // nobody asks for what stands behind a body
    } else if (const size_t colon = line.find(':'); colon != std::string::npos) {
        auto& [name, value] = exchange.head_.fields.emplace_back(line.substr(0, colon), trim(line.substr(colon + 1), " \t"));
        if (exchange.unpacks_ && equalIgnoringAsciiCase(name, "Content-Encoding") && !exchange.mayUnpack(value)) return 0;
    } else if (line.empty() && exchange.head_.status >= 200) {
        if (exchange.head_.status == serverWaitedInVain && exchange.usesOldConnection_ && exchange.mayTryAgain()) return 0;
        exchange.hasWholeHead_ = true;
        if (!exchange.asksTwice_) exchange.headIsComplete();
    }
    return count;
}

/// Once in each network, and never what a server may have heard and must not hear twice.
bool CurlTransport::CurlExchange::mayTryAgain() const {
    const bool mayRepeat = !hasGoneOut_ || isEasilyRepeated();
    return mayRepeat && (!isSecondTry_ || hasLostNetwork()) && !headIsTold_ && !listener_.expired();
}

/// On a connection of its own, unless nothing went out. On a used one, a server may have spoken before it heard the request: mostly to say
/// that it is going to close it.
bool CurlTransport::CurlExchange::beginsAnew(CURLcode code) {
    if (whatCameOfIt(code) == CURLE_OK || !mayTryAgain() || !(usesOldConnection_ || hasLostNetwork())) return false;
    isSecondTry_ |= hasGoneOut_;
    return true;
}

/// Whoever waited for an answer from the old one would wait in vain, for as long as a request may last. Its server of names may be given up
/// only after half a minute.
void CurlTransport::CurlExchange::leaveNetwork() {
    if (!handle_ || !hasLostNetwork()) return;
    if (!hasGoneOut_ || PhoneNetwork::hasLeftNetworkOf(socketInUse())) transport_.finish(handle_, CURLE_RECV_ERROR);
}

/// Once: what is packed in itself could become any amount. Some servers name a letter set there, or nothing that there is.
bool CurlTransport::CurlExchange::mayUnpack(const std::string& encodings) {
    for (const std::string& encoding : split(lowercaseAscii(encodings), ",")) {
        const std::string name = trim(encoding, " \t");
        if (name != "gzip" && name != "x-gzip" && name != "deflate") continue;
        if (inflater_) return false;
        inflater_.emplace();
    }
    return true;
}

void CurlTransport::CurlExchange::headIsComplete() {
    if (std::exchange(headIsTold_, true)) return;
    if (auto listener = listener_.lock()) listener->exchangeGotHead(std::move(head_));
}

size_t CurlTransport::CurlExchange::takeBytes(char* bytes, size_t, size_t count, void* self) {
    auto& exchange = *static_cast<CurlExchange*>(self);
    if (exchange.transport_.turnIsOver()) exchange.letOthers();
    if (exchange.paused_ || exchange.letsOthers_) {
        exchange.holdsBytes_ = true;
        return CURL_WRITEFUNC_PAUSE;
    }
    exchange.headIsComplete();
    const auto take = [&](std::string_view piece) {
        const auto listener = exchange.listener_.lock();
        if (listener) listener->exchangeGotBytes(piece);
        return listener != nullptr;
    };
    const bool goesOn = exchange.inflater_ ? exchange.inflater_->unpack({bytes, count}, take) : take({bytes, count});
    return goesOn ? count : CURL_WRITEFUNC_ERROR;
}

size_t CurlTransport::CurlExchange::giveBytes(char* into, size_t, size_t room, void* self) {
    auto& exchange = *static_cast<CurlExchange*>(self);
    if (!exchange.request_.openBody) return 0;
    if (!exchange.body_) {
        exchange.body_ = exchange.request_.openBody();
        if (!exchange.body_) return CURL_READFUNC_ABORT;
        exchange.body_->open();
    }
    // What was announced, and nothing else: the server would take more for another request, and wait for less.
    const int64_t announced = exchange.request_.bodyLength;
    if (announced >= 0) room = std::min(room, size_t(announced - exchange.given_));
    const int64_t count = exchange.body_->read(into, room);
    if (count < 0) return CURL_READFUNC_ABORT;
    exchange.given_ += count;
    char more;
    if (announced >= 0 && (exchange.given_ == announced ? exchange.body_->read(&more, 1) != 0 : count == 0)) return CURL_READFUNC_ABORT;
    auto listener = exchange.listener_.lock();
    if (listener && count > 0) listener->exchangeSent(count);
    return size_t(count);
}

/// The connection broke before anything was answered, or the server wants it again with a password.
int CurlTransport::CurlExchange::rewind(void* self, curl_off_t offset, int origin) {
    auto& exchange = *static_cast<CurlExchange*>(self);
    if (offset != 0 || origin != SEEK_SET) return CURL_SEEKFUNC_CANTSEEK;
    if (exchange.body_) exchange.body_->close();
    exchange.given_ = 0;
    exchange.body_ = exchange.request_.openBody ? exchange.request_.openBody() : nullptr;
    if (exchange.body_) exchange.body_->open();
    return exchange.body_ || !exchange.request_.openBody ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
}

void CurlTransport::CurlExchange::setPaused(bool paused) {
    if (std::exchange(paused_, paused) && !paused) goOn();  // a pause begins when the next bytes find it so
}

void CurlTransport::CurlExchange::letOthers() {
    if (std::exchange(letsOthers_, true)) return;
    transport_.queue_->async(weakly(&transport_, [self = strong(this)] {
        self->letsOthers_ = false;
        self->goOn();
    }));
}

void CurlTransport::CurlExchange::goOn() {
    transport_.callLibrary([self = strong(this)] {
        if (!self->handle_ || self->paused_ || self->letsOthers_ || !std::exchange(self->holdsBytes_, false)) return;
        const CURLcode code = curl_easy_pause(self->handle_, CURLPAUSE_CONT);  // it hands on what it has kept
        if (code != CURLE_OK) self->transport_.finish(self->handle_, code);
    });
}

void CurlTransport::CurlExchange::cancel() {
    listener_.reset();
    transport_.callLibrary([self = strong(this)] {
        if (self->isWaiting_) self->transport_.servers_[self->server].waiting.remove(self);
        if (self->handle_) self->transport_.finish(self->handle_, CURLE_ABORTED_BY_CALLBACK);
    });
}

/// A proxy that wants a password before it opens a tunnel. Nothing else of its answer is passed on.
void CurlTransport::CurlExchange::tellOfProxysChallenge(CURL* handle) {
    constexpr int proxyWantsPassword = 407;
    long status = 0, methods = 0;
    curl_easy_getinfo(handle, CURLINFO_HTTP_CONNECTCODE, &status);
    curl_easy_getinfo(handle, CURLINFO_PROXYAUTH_AVAIL, &methods);
    if (status != proxyWantsPassword) return;
    head_ = {proxyWantsPassword, "HTTP/1.1", {{"Proxy-Authenticate", methods & CURLAUTH_DIGEST ? "Digest " : "Basic"}}};
    headIsComplete();
}

/// The library takes a server that hangs up for the end of its answer, whatever is missing.
CURLcode CurlTransport::CurlExchange::whatCameOfIt(CURLcode code) const {
    if (inflater_ && inflater_->isGarbled()) return CURLE_BAD_CONTENT_ENCODING;
    // What the library says of its second try would pass for a request that never went out.
    const bool isOfFirstTry =
        code == CURLE_OK || code == CURLE_UNSUPPORTED_PROTOCOL || (code == CURLE_ABORTED_BY_CALLBACK && !wasRepeated_);
    if (hasGoneOut_ && !isAnswered_ && !isOfFirstTry) return CURLE_GOT_NOTHING;
    const bool isCutShort = !hasWholeHead_ || (inflater_ && inflater_->isCutShort());
    return code == CURLE_OK && isCutShort ? CURLE_PARTIAL_FILE : code;
}

void CurlTransport::CurlExchange::ended(CURLcode code) {
    code = whatCameOfIt(code);
    CURL* const handle = std::exchange(handle_, nullptr);  // the transport's again, even if the listener cancels at the sight of the head
    if (code == CURLE_OK)
        headIsComplete();
    else
        tellOfProxysChallenge(handle);
    const NSError error = code == CURLE_OK ? NSError() : errorOf(code, handle);
    const bool isUntrusted = code == CURLE_PEER_FAILED_VERIFICATION && !request_.accepted && !certificate_->empty();
    if (body_) body_->close();
    if (auto listener = listener_.lock())
        listener->exchangeEnded(error, isUntrusted ? make<SecTrust>(Data(*certificate_), kSecTrustResultRecoverableTrustFailure) : nullptr);
}

NSError CurlTransport::CurlExchange::errorOf(CURLcode code, CURL* handle) const {
    if (code == CURLE_ABORTED_BY_CALLBACK && body_ && body_->streamError()) return body_->streamError();
    long systemError = 0;
    curl_easy_getinfo(handle, CURLINFO_OS_ERRNO, &systemError);
    const bool isOffline = systemError == ENETUNREACH || systemError == ENETDOWN;
    auto meaning = [&] {
        switch (code) {
            case CURLE_UNSUPPORTED_PROTOCOL:
                return hasGoneOut_ ? NSURLErrorBadServerResponse : NSURLErrorUnsupportedURL;
            case CURLE_URL_MALFORMAT:
                return NSURLErrorBadURL;
            case CURLE_COULDNT_RESOLVE_HOST:
                return PhoneNetwork::current().flags("") == 0u ? NSURLErrorNotConnectedToInternet : NSURLErrorCannotFindHost;
            case CURLE_COULDNT_CONNECT:
                return isOffline ? NSURLErrorNotConnectedToInternet : NSURLErrorCannotConnectToHost;
            case CURLE_OPERATION_TIMEDOUT:
                return NSURLErrorTimedOut;
            case CURLE_SSL_CONNECT_ERROR:
                return NSURLErrorSecureConnectionFailed;
            case CURLE_PEER_FAILED_VERIFICATION:
            case CURLE_SSL_PINNEDPUBKEYNOTMATCH:
                return NSURLErrorServerCertificateUntrusted;
            case CURLE_GOT_NOTHING:
            case CURLE_SEND_ERROR:
            case CURLE_RECV_ERROR:
            case CURLE_PARTIAL_FILE:
                return NSURLErrorNetworkConnectionLost;
            case CURLE_BAD_CONTENT_ENCODING:
                return NSURLErrorCannotDecodeContentData;
            case CURLE_ABORTED_BY_CALLBACK:
            case CURLE_SEND_FAIL_REWIND:
                return NSURLErrorRequestBodyStreamExhausted;
            default:
                return NSURLErrorBadServerResponse;
        }
    };
    const Dictionary inItsOwnWords{{NSError::localizedDescriptionKey, message_[0] ? message_ : curl_easy_strerror(code)}};
    return urlError(meaning(), request_.url, "", {{NSError::underlyingErrorKey, NSError("curl", code, inItsOwnWords)}});
}

// All of them

CurlTransport::CurlTransport(QueueRef queue) : queue_(std::move(queue)), multi_(curl_multi_init()) {
    std::signal(SIGPIPE, SIG_IGN);  // a server that hangs up during a write must not end the program
    curl_multi_setopt(multi_, CURLMOPT_MAXCONNECTS, mostConnections);
    curl_multi_setopt(multi_, CURLMOPT_SOCKETFUNCTION, watchSocket);
    curl_multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
    curl_multi_setopt(multi_, CURLMOPT_TIMERFUNCTION, setTimer);
    curl_multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
}

void CurlTransport::didMake() {
    PhoneNetwork::current().whenNetworkChanges(strong(this),
                                               weakly(this, [this] { queue_->async(weakly(this, [this] { changeNetwork(); })); }));
}

CurlTransport::~CurlTransport() {
    if (timer_) timer_->invalidate();
    for (auto& [socket, watches] : std::exchange(sockets_, {})) {
        if (watches.reading) watches.reading->invalidate();
        if (watches.writing) watches.writing->invalidate();
    }
    curl_multi_setopt(multi_, CURLMOPT_SOCKETFUNCTION, nullptr);
    curl_multi_setopt(multi_, CURLMOPT_TIMERFUNCTION, nullptr);
    for (auto& [handle, exchange] : running_) {
        curl_multi_remove_handle(multi_, handle);
        curl_easy_cleanup(handle);
    }
    curl_multi_cleanup(multi_);
}

std::shared_ptr<Exchange> CurlTransport::begin(ExchangeRequest request, std::weak_ptr<ExchangeListener> listener) {
    const auto exchange = make<CurlExchange>(*this, std::move(request), std::move(listener));
    Server& server = servers_[exchange->server];
    if (server.running < mostPerServer) {
        ++server.running;
        start(exchange);
    } else {
        exchange->waitForOthers();
        server.waiting.push_back(exchange);
    }
    return exchange;
}

/// With a handle of its own: one that is used again carries over what earlier servers have said.
void CurlTransport::start(const ExchangeRef& exchange) {
    CURL* handle = curl_easy_init();
    exchange->prepare(handle);
    running_[handle] = exchange;
    callLibrary([this, handle] {
        if (running_.count(handle)) curl_multi_add_handle(multi_, handle);
    });
}

void CurlTransport::changeNetwork() {
    networkBegan_ = Process::current().engine.now();
    if (PhoneNetwork::current().flags("") == 0u) return;
    callLibrary([this] {
        for (const auto& [handle, exchange] : running_) callLibrary([exchange = exchange] { exchange->leaveNetwork(); });
    });
}

void CurlTransport::finish(CURL* handle, CURLcode code) {
    const auto exchange = std::exchange(running_[handle], nullptr);
    running_.erase(handle);
    curl_multi_remove_handle(multi_, handle);
    const bool beginsAnew = exchange->beginsAnew(code);
    if (!beginsAnew) exchange->ended(code);
    curl_easy_cleanup(handle);
    beginsAnew ? start(exchange) : giveUpPlace(exchange->server);
}

/// To the one who has waited longest, but not at once: when all of them are stopped, none needs to begin before.
void CurlTransport::giveUpPlace(const std::string& name) {
    Server& server = servers_[name];
    if (server.waiting.empty()) {
        if (--server.running == 0) servers_.erase(name);
        return;
    }
    queue_->async(weakly(this, [this, name] {
        auto& waiting = servers_[name].waiting;
        if (waiting.empty()) return giveUpPlace(name);
        const ExchangeRef next = waiting.front();
        waiting.pop_front();
        start(next);
    }));
}

/// Not from inside its callbacks: what they want of it waits until it has returned.
void CurlTransport::callLibrary(Job job) {
    calls_.push_back(std::move(job));
    if (!isCalling_) callLibrary();
}

void CurlTransport::callLibrary() {
    const std::shared_ptr<NSObject> alive = strong(this);
    isCalling_ = true;
    turnBegan_ = Process::current().engine.now();
    int left = 0;
    for (;;) {
        if (!calls_.empty()) {
            const Job call = std::move(calls_.front());
            calls_.pop_front();
            call();
        } else if (due_ <= Process::current().engine.now() && !turnIsOver()) {
            due_ = never;  // the library tells of a further time-out, but not that there is none
            curl_multi_socket_action(multi_, CURL_SOCKET_TIMEOUT, 0, &left);
        } else if (std::exchange(hasClosedSocket_, false)) {
            lookAtAll();
        } else if (const CURLMsg* message = curl_multi_info_read(multi_, &left)) {
            if (message->msg == CURLMSG_DONE) finish(message->easy_handle, message->data.result);
        } else {
            break;
        }
    }
    isCalling_ = false;
    armTimer();
}

bool CurlTransport::turnIsOver() const { return Process::current().engine.now() - turnBegan_ > longestTurn; }

/// When a server's address refuses, the library turns to the next one only once it looks at that exchange again. Else that might be half a
/// minute later.
void CurlTransport::lookAtAll() {
    int left = 0;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"  // for looking at all of them each time, which here we want
    curl_multi_socket_all(multi_, &left);
#pragma GCC diagnostic pop
}

int CurlTransport::watchSocket(CURL*, curl_socket_t socket, int what, void* self, void*) {
    auto& transport = *static_cast<CurlTransport*>(self);
    Socket& watches = transport.sockets_[socket];
    auto watch = [&](std::shared_ptr<DescriptorWatch>& place, bool wanted, bool forWriting) {
        if (!wanted && place) std::exchange(place, nullptr)->invalidate();
        if (!wanted || place) return;
        auto job = [&transport, socket, event = forWriting ? CURL_CSELECT_OUT : CURL_CSELECT_IN] {
            transport.callLibrary(
                [&transport, socket, event, left = 0]() mutable { curl_multi_socket_action(transport.multi_, socket, event, &left); });
        };
        place = forWriting ? transport.queue_->whenWritable(socket, job) : transport.queue_->whenReadable(socket, job);
    };
    watch(watches.reading, what == CURL_POLL_IN || what == CURL_POLL_INOUT, false);
    watch(watches.writing, what == CURL_POLL_OUT || what == CURL_POLL_INOUT, true);
    if (what == CURL_POLL_REMOVE) transport.sockets_.erase(socket);
    return 0;
}

int CurlTransport::noteConnection(void* self, curl_socket_t socket, curlsocktype) {
    static_cast<CurlTransport*>(self)->connections_[socket] = {};
    return CURL_SOCKOPT_OK;
}

/// Later, when the library has returned. Else a socket that it opens meanwhile gets the number, and it thinks that we watch that already.
int CurlTransport::closeSocket(void* self, curl_socket_t socket) {
    const std::shared_ptr<void> open(nullptr, [socket](void*) { ::close(socket); });
    auto& transport = *static_cast<CurlTransport*>(self);
    transport.connections_.erase(socket);
    transport.hasClosedSocket_ = true;
    transport.queue_->async([open] {});
    return 0;
}

int CurlTransport::setTimer(CURLM*, long milliseconds, void* self) {
    auto& transport = *static_cast<CurlTransport*>(self);
    transport.due_ = milliseconds < 0 ? never : Process::current().engine.now() + std::chrono::milliseconds(milliseconds);
    return 0;
}

/// The library moves its time-out at every step. A timer that is set already and comes earlier does no harm, and saves
/// setting another.
void CurlTransport::armTimer() {
    if (due_ >= armed_) return;
    if (timer_) timer_->invalidate();
    armed_ = due_;
    timer_ = queue_->after(due_ - Process::current().engine.now(), [this] {
        armed_ = never;
        callLibrary();
    });
}

}  // namespace dulm
