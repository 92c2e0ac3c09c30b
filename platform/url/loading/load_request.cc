// A load's requests, one after the other, until a response stands.

#include "platform/url/loading/load.h"
#include "platform/url/loading/local_answer.h"

namespace dulm {

constexpr int mostRedirects = 20;
constexpr size_t restWorthWaitingFor = 64 << 10;  // of a response that nobody wants: else its connection is closed
constexpr Duration longestWaitForRest = 1s;

void URLLoad::begin() {
    const Session session = session_.lock();
    if (over_ || !session) return;
    began_ = lastActivity_ = loading_->now();
    // Set even before send, since errors and cookieJar read the request of the current attempt.
    attempt_.request = originalRequest;
    watchTime();
    const auto& additional = session->configuration->HTTPAdditionalHeaders;
    if (additional.empty()) return send(originalRequest);
    // The session's headers go into a copy, and originalRequest stays as it was given. cookieJar
    // looks for Authorization in the original, so one that comes from the session doesn't turn
    // cookies off.
    const auto request = originalRequest->mutableCopy();
    request->allHTTPHeaderFields.insert(additional.begin(), additional.end());
    send(request);
}

/// Where redirects lead is still for them, also when the jar is the next user's by then. A request that a protocol has made itself is new.
void URLLoad::noteWhoAsks(const NSURLRequest& request) {
    const Session session = session_.lock();
    const auto jar = session ? session->configuration->HTTPCookieStorage : nullptr;
    // The count stands for the jar's user at this moment. findCookies and exchangeGotHead compare
    // with it later, and a jar emptied in between neither gives cookies to this load nor takes any
    // from it.
    if (jar) timesJarWasEmptied_ = jar->timesEmptiedBefore(request);
}

/// The one for the cookies of the request under way; mostly none.
std::shared_ptr<NSHTTPCookieStorage> URLLoad::cookieJar() const {
    const Session session = session_.lock();
    // Judged by the original request, so a load that came with its own Authorization stays without
    // cookies after redirects too. This holds for sending as well as for storing.
    const bool isSigned = originalRequest->allHTTPHeaderFields.contains("Authorization");
    return session && !isSigned && attempt_.request->HTTPShouldHandleCookies ? session->configuration->HTTPCookieStorage : nullptr;
}

// Begins a new attempt, be it the first, a redirect or a repetition with a credential. The request
// is taken by value because callers pass attempt_.next, which is overwritten below.
void URLLoad::send(std::shared_ptr<NSURLRequest> request) {
    const Session session = session_.lock();
    if (over_ || !session) return;
    stopSource();
    // Whatever was held for the previous attempt goes with it. The higher number lets late
    // callbacks, such as cookies or the timer in follow, notice that they belong to an earlier
    // one.
    attempt_ = {.number = attempt_.number + 1, .request = request};
    change([&](Status& status) { status.currentRequest = request; });
    // The first class that accepts the request gets it, before the scheme or the cache is looked
    // at. So a protocol can also take over http, file and data addresses.
    for (auto& protocolClass : session->configuration->protocolClasses) {
        if (!protocolClass.canInitWithRequest(*request)) continue;
        attempt_.protocolClass = protocolClass;
        return findBody();
    }
    const std::string scheme = lowercaseAscii(request->URL.scheme());
    if (scheme != "http" && scheme != "https") {
        const auto answer = localAnswer(request->URL);
        return answer ? answerAtOnce(*answer) : finish(answer.error());
    }
    if (!answerFromCache(*session->configuration)) findBody();
}

// True means that the load is settled, by an answer or by an error, and that nothing may be sent
// any more.
bool URLLoad::answerFromCache(const NSURLSessionConfiguration& configuration) {
    const auto& request = attempt_.request;
    const auto policy = request->cachePolicy;
    // This relies on the order of the policies: those numbered after ReturnCacheDataDontLoad want
    // new data as well.
    const bool wantsNewData =
        policy == NSMutableURLRequest::ReloadIgnoringLocalCacheData || policy > NSMutableURLRequest::ReturnCacheDataDontLoad;
    if (kind != DataLoad || request->HTTPMethod != "GET" || wantsNewData) return false;
    const auto cached = configuration.URLCache ? configuration.URLCache->cachedResponseForRequest(request) : std::nullopt;
    // Under the default policy a stored answer has to be fresh. The policies that ask for stored
    // data take it however old it is.
    if (cached && (policy != NSMutableURLRequest::UseProtocolCachePolicy || NSURLCache::isFresh(*cached))) {
        answerAtOnce(*cached);
        return true;
    }
    if (policy != NSMutableURLRequest::ReturnCacheDataDontLoad) return false;
    finish(urlError(NSURLErrorResourceUnavailable, request->URL, "resource unavailable"));
    return true;
}

/// A stream can be read once: for every further request, and for streamed uploads from the start, the delegate has another.
void URLLoad::findBody() {
    NSURLRequest& request = *attempt_.request;
    // A body in memory wins over a stream in the request, and an upload has its body from
    // elsewhere, so its request's stream doesn't count.
    const bool hasStream = body.isStreamed || (request.HTTPBodyStream && !request.HTTPBody && kind != UploadLoad);
    if (!hasStream || request.HTTPMethod == "GET" || request.HTTPMethod == "HEAD") return startWithBody(nullptr);
    // The exchange marks the request's own stream as used. If a POST with a stream is answered by
    // 401 and repeated with a credential, the second pass finds the mark set and goes on to ask
    // the delegate.
    if (!body.isStreamed && !std::exchange(streamUsed_, true)) return startWithBody(request.HTTPBodyStream);
    const auto use = [this](const std::shared_ptr<NSInputStream>& stream) {
        if (stream) return startWithBody(stream);
        finish(urlError(NSURLErrorRequestBodyStreamExhausted, attempt_.request->URL, "request body stream exhausted"));
    };
    ask([use](auto& delegate, auto& session, auto& task, const Answered& answered) {
        delegate.needNewBodyStream(session, task, [=](std::shared_ptr<NSInputStream> stream) { answered([=] { use(stream); }); });
    });
}

void URLLoad::startWithBody(const std::shared_ptr<NSInputStream>& stream) {
    // A repeated body is counted from zero again. reported belongs to the delegate's side and is
    // reset through the line, behind what already waits there; if nothing had been sent, there is
    // nothing to reset.
    if (sent_.total.exchange(0) > 0) line_->tell([self = strong(this)] { self->sent_.reported = 0; });
    attempt_.protocolClass ? startProtocol(stream) : findCookies(stream);
}

void URLLoad::startProtocol(const std::shared_ptr<NSInputStream>& stream) {
    const auto request = requestWithBody(*attempt_.request, body, stream);
    if (!request) return finish(request.error());
    file_.askForTheRest((*request)->allHTTPHeaderFields);
    (*request)->HTTPShouldHandleCookies = cookieJar() == NSHTTPCookieStorage::sharedHTTPCookieStorage();  // protocols know no other
    // The count travels with the request, so that noteWhoAsks can still tell whose cookies are
    // meant when the protocol hands back a request derived from this one.
    if ((*request)->HTTPShouldHandleCookies)
        (*request)->properties.insert_or_assign(NSHTTPCookieStorage::timesEmptiedKey, int64_t(timesJarWasEmptied_));
    attempt_.protocol = make<ProtocolRun>(*attempt_.protocolClass, *request, weak(this));
    attempt_.protocol->start();
}

void URLLoad::findCookies(const std::shared_ptr<NSInputStream>& stream) {
    const Task asking = currentTask();
    if (session_.expired() || !asking) return;
    const auto jar = cookieJar();
    // If the count was 2 when the load was noted and is 3 now, the jar holds somebody else's
    // cookies, and the request goes out without them.
    if (!jar || jar->timesEmptied() != timesJarWasEmptied_) return startExchange(stream, {});
    // The cookies come later and perhaps on another thread. By then the load may be over, have
    // moved on to another attempt or have its exchange already, and starting one more would leave
    // two answers for one load.
    jar->getCookiesForTask(asking, [self = strong(this), number = attempt_.number, stream](auto& cookies) {
        self->onQueue([self, number, stream, cookies] {
            if (!self->over_ && number == self->attempt_.number && !self->attempt_.exchange) self->startExchange(stream, cookies);
        });
    });
}

void URLLoad::startExchange(const std::shared_ptr<NSInputStream>& stream, const std::vector<NSHTTPCookie>& cookies) {
    auto exchange = exchangeForRequest(*attempt_.request, body, stream, cookies);
    if (!exchange) return finish(exchange.error());
    // Credentials outlive the attempt that asked for them, so each new exchange gets those
    // gathered so far; follow drops the server's when the next address may not share them.
    exchange->accepted = credentials_.trust;
    exchange->credential = credentials_.forServer;
    exchange->proxyCredential = credentials_.forProxy;
    exchange->authenticationMethod = credentials_.method;
    // A credential given in answer to a challenge takes the place of the header that came with the
    // request.
    if (credentials_.forServer) exchange->fields.erase("Authorization");
    file_.askForTheRest(exchange->fields);
    // Without a body the expected length stays untouched.
    if (exchange->openBody) sent_.expected = exchange->bodyLength;
    if (!loading_->transport)
        return finish(urlError(NSURLErrorNotConnectedToInternet, attempt_.request->URL, "The Internet connection appears to be offline."));
    attempt_.exchange = loading_->transport->begin(std::move(*exchange), weak(this));
}

// What comes back

void URLLoad::exchangeSent(int64_t bytes) {
    lastActivity_ = loading_->now();
    sent_.total += bytes;
    reportSoon(sent_, &NSURLSessionDelegate::didSendBodyData);
}

// A protocol names the sum sent so far, while exchangeSent adds up single pieces. So this sets the
// total instead of adding to it.
void URLLoad::didSendBody(int64_t sent, int64_t expected) {
    sent_.total = sent;
    sent_.expected = expected;
    reportSoon(sent_, &NSURLSessionDelegate::didSendBodyData);
}

void URLLoad::exchangeGotHead(ExchangeHead head) {
    lastActivity_ = loading_->now();
    const Task receiving = currentTask();
    // A head counts only while the request is still being sent; once a response is held or stands,
    // another one is ignored.
    if (attempt_.phase != Sending || session_.expired() || !receiving) return;
    const auto request = attempt_.request;
    // Cookies are stored before anything is decided about the response, so that those set by a 302
    // can already go along with the request it leads to. The jar does the storing only if it
    // hasn't been emptied since the load was noted.
    if (const auto jar = cookieJar())
        if (const auto cookies = cookiesOfHead(head, request->URL); !cookies.empty())
            jar->storeUnlessEmptiedSince(timesJarWasEmptied_, cookies, [&] { jar->storeCookies(cookies, receiving); });

    HTTPHeaderFields fields;
    for (auto& [name, value] : head.fields) fields.add(name, value);
    const auto response = make<NSHTTPURLResponse>(request->URL, head.status, head.version, std::move(fields));
    // A redirect is looked for first, then a demand for a password. Only a response that is
    // neither goes to the delegate as the answer.
    if (const auto next = redirectedRequest(*request, *response)) return askAboutRedirect(response, next);
    auto challenge = passwordChallenge(request->URL, response);
    if (!challenge) return didReceiveResponse(response);
    // Counted after use: the first challenge shows 0 failures, the next one 1.
    challenge->previousFailureCount = credentials_.failures++;
    askAboutChallenge(*challenge, response);
}

void URLLoad::exchangeGotBytes(std::string_view bytes) {
    if (attempt_.phase == Receiving) return take(bytes);
    lastActivity_ = loading_->now();
    // As long as nobody has decided, the bytes are held, because the response may still turn out
    // to be the answer and then needs its beginning.
    attempt_.heldBytes += bytes;
    if (attempt_.heldBytes.size() <= restWorthWaitingFor) return;
    // More than 64 KiB of an unwanted rest aren't worth reading, so the next request goes out at
    // once. While a decision is pending the source is paused instead, and nothing is lost.
    if (attempt_.phase == Draining) return send(attempt_.next);
    setPaused(true);
}

void URLLoad::exchangeEnded(const NSError& error, const std::shared_ptr<SecTrust>& untrusted) {
    attempt_.exchange = nullptr;
    // Kept also when all went well: a held end, with or without an error, tells follow and
    // keepResponse that no more bytes will come.
    attempt_.heldEnd = error;
    // Whoever decides will find heldEnd and act on it, so the end must not finish the load here.
    if (over_ || attempt_.phase == Deciding) return;
    // The unwanted rest has been read completely, which is what the next request was waiting for.
    if (attempt_.phase == Draining) return send(attempt_.next);
    // The system's check has refused the server's certificate: somebody may know better.
    if (attempt_.phase == Sending && untrusted) return askAboutChallenge(trustChallenge(attempt_.request->URL, untrusted, error), nullptr);
    finish(error);
}

void URLLoad::wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request, const std::shared_ptr<NSHTTPURLResponse>& response) {
    if (attempt_.phase != Sending)
        return finish(urlError(NSURLErrorBadServerResponse, attempt_.request->URL, "a redirect after the answer"));
    // With an end already held, follow sends the next request at once instead of waiting for a
    // rest.
    attempt_.heldEnd = NSError();  // nothing more will come of it
    noteWhoAsks(*request);
    askAboutRedirect(response, request);
}

// Deciding

void URLLoad::askAboutRedirect(const std::shared_ptr<NSHTTPURLResponse>& response, const std::shared_ptr<NSURLRequest>& next) {
    // A changing request may be answered by a redirect, and such a response never passes through
    // didReceiveResponse if it is followed.
    forgetChangedAnswer(response);
    const NSURL from = attempt_.request->URL;
    // Twenty redirects are followed; the twenty-first ends the load.
    if (++redirects_ > mostRedirects) return finish(urlError(NSURLErrorHTTPTooManyRedirects, from, "too many HTTP redirects"));
    attempt_.phase = Deciding;
    attempt_.heldResponse = response;
    if (const Session session = session_.lock(); session && !session->configuration->identifier.empty()) {
        const auto safe = next->mutableCopy();  // in the background nobody is asked who could keep it to https
        if (equalIgnoringAsciiCase(from.scheme(), "https") && equalIgnoringAsciiCase(next->URL.scheme(), "http"))
            safe->URL = next->URL.withScheme("https");
        return follow(safe);
    }
    // Without a request from the delegate, the redirect itself becomes the answer, body included.
    const auto decide = [this](const std::shared_ptr<NSURLRequest>& chosen) { return chosen ? follow(chosen) : keepResponse(); };
    ask([=](auto& delegate, auto& session, auto& task, const Answered& answered) {
        delegate.willPerformHTTPRedirection(session, task, response, next,
                                            [=](std::shared_ptr<NSURLRequest> chosen) { answered([=] { decide(chosen); }); });
    });
}

// For a refused certificate there is no response, so null is held, and heldEnd already has the
// error from exchangeEnded.
void URLLoad::askAboutChallenge(const NSURLAuthenticationChallenge& challenge, const std::shared_ptr<NSURLResponse>& response) {
    attempt_.phase = Deciding;
    attempt_.heldResponse = response;
    const auto decide = [this, challenge](NSURLSessionAuthChallengeDisposition disposition,
                                          const std::shared_ptr<NSURLCredential>& credential) {
        if (disposition == NSURLSessionAuthChallengeCancelAuthenticationChallenge) {
            // The code is that of a cancellation in both cases; just the text tells that the
            // certificate was the cause.
            const auto why = challenge.protectionSpace.serverTrust ? NSURLErrorServerCertificateUntrusted : NSURLErrorCancelled;
            return finish(urlError(NSURLErrorCancelled, attempt_.request->URL, urlError(why).localizedDescription()));
        }
        // A question about the certificate can only be answered by a credential that carries a
        // trust; a name and password don't fit there.
        const bool fits = credential && (credential->trust || !challenge.protectionSpace.serverTrust);
        if (disposition == NSURLSessionAuthChallengeUseCredential && fits) return useCredential(challenge, credential);
        // Also reached by default handling and by a credential that doesn't fit. After a 401 its
        // page becomes the answer; after a refused certificate nothing is held but the error, and
        // the load finishes with it.
        keepResponse();
    };
    ask([=](auto& delegate, auto& session, auto& task, const Answered& answered) {
        delegate.didReceiveChallenge(session, task, challenge, [=](auto disposition, std::shared_ptr<NSURLCredential> credential) {
            answered([=] { decide(disposition, credential); });
        });
    });
}

void URLLoad::useCredential(const NSURLAuthenticationChallenge& challenge, const std::shared_ptr<NSURLCredential>& credential) {
    const NSURLProtectionSpace& space = challenge.protectionSpace;
    if (space.serverTrust) {
        credentials_.trust = credential->trust;
    } else if (space.isProxy) {
        credentials_.forProxy = credential;
    } else {
        credentials_.forServer = credential;
        credentials_.method = space.authenticationMethod;
    }
    if (!space.isProxy) cacheable_.reset();  // others have shown no such thing
    // The same request once more. It passes through follow so that the rest of the refused
    // response can be drained first.
    follow(attempt_.request);
}

void URLLoad::follow(std::shared_ptr<NSURLRequest> next) {
    const NSURL& from = attempt_.request->URL;
    if (isOnThisPhone(next->URL) && !isOnThisPhone(from))  // no server may have our files read
        return finish(urlError(NSURLErrorUnsupportedURL, next->URL, "unsupported URL"));
    // The proxy's credential stays, since it belongs to the proxy and not to the server that was
    // left.
    if (!mayShareCredentials(from, next->URL)) {  // what was for that server stays with it
        credentials_.forServer = nullptr;
        credentials_.trust = nullptr;
    }
    // A short rest is read to its end, for up to a second, so that the connection can be used
    // again. If the response has ended or already exceeds 64 KiB, waiting would gain nothing.
    if (attempt_.heldEnd || attempt_.heldBytes.size() > restWorthWaitingFor) return send(next);
    attempt_.phase = Draining;
    attempt_.next = std::move(next);
    // Whatever comes first sends the next request: the end, too many bytes or this timer. send
    // raises the number, so a timer set in attempt 3 does nothing once attempt 4 is under way.
    loading_->queue->after(longestWaitForRest, weakly(this, [this, number = attempt_.number] {
                               if (attempt_.number == number) send(attempt_.next);
                           }));
    setPaused(false);
}

/// The response that was in question is the answer after all.
void URLLoad::keepResponse() {
    // Replays what was held in the order in which it came: response, bytes, end. The response has
    // to go first, since it changes the phase to Receiving. If the end hasn't come yet, the source
    // may go on, as exchangeGotBytes may have paused it.
    if (attempt_.heldResponse) didReceiveResponse(std::exchange(attempt_.heldResponse, nullptr));
    take(std::exchange(attempt_.heldBytes, {}));
    if (attempt_.heldEnd) return finish(*attempt_.heldEnd);
    setPaused(false);
}

}  // namespace dulm
