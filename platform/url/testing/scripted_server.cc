/*
 * Plays the network for tests. begin() asks the tables what a URL should get, lays out the whole
 * course of the exchange as a list of events, and returns a Playing that hands them to the
 * listener one by one on the loading queue. Errors and handlers are looked up by the beginning of
 * the URL, under a lock that also covers the list of requests heard.
 */
#include "platform/url/testing/scripted_server.h"

namespace dulm {

// 16384 bytes: a body of 40000 arrives as pieces of 16384, 16384 and 7232.
constexpr size_t pieceSize = 16 << 10;

// Each queued turn holds a strong reference to this object, so it lives on until its events are
// used up. The listener is held weakly: once it is gone, the remaining events are taken off the
// list unheard.
class ScriptedServer::Playing : public Exchange {
public:
    std::weak_ptr<ExchangeListener> listener;
    std::deque<std::function<void(ExchangeListener&)>> events;
    ServerAnswer said;
    bool paused = false, ended = false;

    // A turn that is already queued finds the list empty and does nothing. end() is needed here
    // because an exchange that never answers has no last event to trigger it.
    void cancel() override {
        listener.reset();
        events.clear();
        end();
    }
    void setPaused(bool now) override {
        if (std::exchange(paused, now) && !now) go();
    }
    /// One event a turn of the queue, as bytes from a network come.
    void go() {
        // Checked here and again inside the turn, since a pause or a cancel can come between the
        // two.
        if (paused || events.empty()) return;
        URLLoading::current().queue->async([self = strong(this)] {
            if (self->paused || self->events.empty()) return;
            // Taken off the list before it runs, because the listener may call cancel() from
            // within the event, and that clears the list.
            auto event = std::move(self->events.front());
            self->events.pop_front();
            // Before the last event is delivered, so that a listener that begins its next request
            // on hearing the end doesn't find this one still counted as under way.
            if (self->events.empty()) self->end();
            if (auto hearing = self->listener.lock()) event(*hearing);
            self->go();
        });
    }
    std::function<void()> whenEnded;
    void end() {
        if (!std::exchange(ended, true) && whenEnded) whenEnded();
    }
};

// The transport keeps the server alive; the reference is good for as long as no other transport
// takes its place.
ScriptedServer& ScriptedServer::install() {
    auto server = make<ScriptedServer>();
    URLLoading::current().transport = server;
    return *server;
}

void ScriptedServer::on(const std::string& urlPrefix, ServerHandler handler) {
    std::lock_guard guard(lock_);
    // Errors are looked up before handlers, so an old one for the same text would hide the new
    // handler.
    errors_.erase(urlPrefix);
    handlers_[urlPrefix] = std::move(handler);
}

void ScriptedServer::failOn(const std::string& urlPrefix, NSURLError error) {
    std::lock_guard guard(lock_);
    errors_[urlPrefix] = error;
}

void ScriptedServer::showCertificate(const std::string& urlPrefix, SecTrustResultType result) {
    std::lock_guard guard(lock_);
    certificates_[urlPrefix] = result;
}

std::vector<ScriptedServer::Heard> ScriptedServer::heard() {
    std::lock_guard guard(lock_);
    return heard_;
}

void ScriptedServer::forget() {
    std::lock_guard guard(lock_);
    heard_.clear();
}

// The result points into the table, so use it only while lock_ is held. Null means that nothing
// fits.
template <class T>
const T* ScriptedServer::find(const std::map<std::string, T>& table, const std::string& url) {
    const T* best = nullptr;
    for (auto& [prefix, value] : table)  // sorted: of two that fit, the longer one comes later
        if (url.starts_with(prefix)) best = &value;
    return best;
}

// begin() calls this with lock_ already held, so Lock has to let the same thread in twice. A
// request is noted before its answer is sought, so those that fail are heard too.
Result<ServerAnswer> ScriptedServer::answerTo(const std::string& url, const ServerRequest& request) {
    std::lock_guard guard(lock_);
    heard_.push_back({url, request, URLLoading::current().now()});
    if (onRequest) onRequest(heard_.back());
    if (auto* error = find(errors_, url)) return urlError(*error);
    auto* handler = find(handlers_, url);
    if (!handler) return urlError(NSURLErrorCannotFindHost);
    return (*handler)(request);
}

std::shared_ptr<Exchange> ScriptedServer::begin(ExchangeRequest request, std::weak_ptr<ExchangeListener> listener) {
    auto playing = make<Playing>();
    playing->listener = std::move(listener);
    const std::string url = request.url.absoluteString();
    // Even a refusal goes through the queue, so the listener hears of it on a later turn and not
    // from inside begin().
    auto refuse = [&](NSURLError code, const std::shared_ptr<SecTrust>& trust = nullptr) {
        const NSError error = urlError(code, request.url, "The test's server wants it so.");
        playing->events.push_back([error, trust](auto& hearing) { hearing.exchangeEnded(error, trust); });
        playing->go();
    };

    std::lock_guard guard(lock_);
    // Any entry stops the request, whatever its result says, until the request carries an accepted
    // certificate. One that is stopped here is neither heard nor counted.
    if (auto* result = find(certificates_, url); result && !request.accepted) {
        refuse(NSURLErrorServerCertificateUntrusted, make<SecTrust>(Data(std::string("certificate")), *result));
        return playing;
    }
    ServerRequest said{.method = request.method,
                       .fields = request.fields,
                       .host = std::string(request.url.host()),
                       .isSecure = request.url.scheme() == "https"};
    const size_t path = url.find('/', url.find("//") + 2);
    said.target = path == std::string::npos ? "/" : url.substr(path);
    // User and password stay readable here, without the Base64 of real Basic authentication, so
    // handlers compare plain text.
    if (request.credential) said.fields.set("Authorization", "Basic " + request.credential->user + ":" + request.credential->password);
    if (auto body = request.openBody ? request.openBody() : nullptr) {
        char bytes[512];
        body->open();
        for (int64_t count = 0; (count = body->read(bytes, sizeof bytes)) > 0;) said.body.append(bytes, size_t(count));
        said.bodySize = int64_t(said.body.size());
    }
    most_ = std::max(most_.load(), ++underWay_);
    // Set only after the count went up, so that each decrement has its increment.
    playing->whenEnded = [this] { --underWay_; };
    const auto answered = answerTo(url, said);
    if (!answered) {
        refuse(NSURLError(answered.error().code()));
        return playing;
    }
    const ServerAnswer& answer = *answered;
    if (answer.neverAnswers) return playing;
    if (answer.hangsUp) {
        refuse(NSURLErrorNetworkConnectionLost);
        return playing;
    }
    if (said.bodySize) playing->events.push_back([size = said.bodySize](auto& hearing) { hearing.exchangeSent(size); });
    std::string body = answer.body;
    // Repeats the body until it is long enough, then cuts it: "abc" with a bodySize of 7 grows to
    // 9 bytes and ends as "abcabca". A negative bodySize leaves the body as it is.
    for (const auto size = size_t(std::max(answer.bodySize, int64_t(0))); body.size() < size;)
        body += answer.body.empty() ? "x" : answer.body;
    if (answer.bodySize >= 0) body.resize(size_t(answer.bodySize));
    ExchangeHead head{answer.status, "HTTP/1.1", answer.fields};
    head.fields.emplace_back("Content-Length", std::to_string(body.size()));
    playing->events.push_back([head](auto& hearing) { hearing.exchangeGotHead(head); });
    // Comes after Content-Length was set: of 1000 bytes announced, with breaksOffAfter at 100,
    // only 100 arrive before the connection is lost.
    if (answer.breaksOffAfter >= 0) body.resize(size_t(answer.breaksOffAfter));
    for (size_t at = 0; at < body.size(); at += pieceSize)
        playing->events.push_back([piece = body.substr(at, pieceSize)](auto& hearing) { hearing.exchangeGotBytes(piece); });
    const NSError lost = answer.breaksOffAfter >= 0 ? urlError(NSURLErrorNetworkConnectionLost, request.url) : NSError();
    if (!answer.staysSilent) playing->events.push_back([lost](auto& hearing) { hearing.exchangeEnded(lost, nullptr); });
    // The delay holds back the whole course, not each event. If the exchange is cancelled
    // meanwhile, go() finds nothing to do.
    if (answer.delay == Duration())
        playing->go();
    else
        URLLoading::current().queue->afterInOrder(answer.delay, [playing] { playing->go(); });
    return playing;
}

}  // namespace dulm
