/*
 * Carries out one task of a session, from resume to the last word to its delegate. The work runs
 * on the loading queue, the delegate hears of it through line_, and status_ and keptSession_ are
 * shared under the mutex. A network request goes from send through cache, body and cookies to
 * startExchange. Its phase then goes from Sending to Receiving, or to Deciding while a redirect or
 * challenge is in question, and from there on with the response or by way of Draining to the next
 * send. finish and cancel both put complete on the line as its last event.
 */
#include "platform/url/load.h"

#include <openssl/evp.h>
#include <unistd.h>

#include "net/cookies/cookie_rules.h"
#include "net/url/percent_escape.h"
#include "platform/base/encoding.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "platform/system/process_info.h"
#include "platform/url/sealed.h"

namespace dulm {

// Stands in when a request's timeoutInterval is zero or less.
constexpr Duration defaultTimeout = 60s;
constexpr int mostRedirects = 20;
constexpr size_t restWorthWaitingFor = 64 << 10;  // of a response that nobody wants: else its connection is closed
constexpr Duration longestWaitForRest = 1s;
// take pauses the exchange above this number; it goes on once no more than half, 524288, are left.
constexpr int64_t mostUnheard = 1 << 20;  // bytes that may wait for the delegate before the server has to
constexpr size_t mostCacheable = 512 << 10;

// session_ doesn't keep the session alive; keptSession_ does, from resume or cancel until complete
// or abandon.
URLLoad::URLLoad(const Session& session, Kind k, std::shared_ptr<NSURLRequest> request, UploadBody b)
    : kind(k),
      originalRequest(std::move(request)),
      body(std::move(b)),
      loading_(strong(&URLLoading::current())),
      session_(session),
      line_(make<EventLine>(session->deliver_)) {
    status_.currentRequest = originalRequest;
}

URLLoad::Status URLLoad::status() const {
    std::lock_guard guard(mutex_);
    return status_;
}

// Runs `how` with the mutex held, so it should set fields and call nothing that locks it, such as
// status().
void URLLoad::change(const std::function<void(Status&)>& how) {
    std::lock_guard guard(mutex_);
    how(status_);
}

void URLLoad::resume() {
    {
        std::lock_guard guard(mutex_);
        // A second call finds the state running and does nothing, so the work below isn't queued
        // twice.
        if (status_.state != NSURLSessionTask::NSURLSessionTaskStateSuspended) return;
        status_.state = NSURLSessionTask::NSURLSessionTaskStateRunning;
        keptSession_ = session_.lock();
    }
    if (const Session session = session_.lock()) session->saveTasks();
    loading_->queue->async([self = strong(this)] {
        self->suspended_ = false;
        // The first resume begins the load; a later one restarts the protocol object that suspend
        // stopped and lets the exchange go on.
        if (!std::exchange(self->begun_, true)) return self->begin();
        if (self->protocol_) self->protocol_->startLoading();
        self->setPaused(false);
    });
}

void URLLoad::suspend() {
    {
        std::lock_guard guard(mutex_);
        if (status_.state != NSURLSessionTask::NSURLSessionTaskStateRunning) return;
        status_.state = NSURLSessionTask::NSURLSessionTaskStateSuspended;
    }
    loading_->queue->async([self = strong(this)] {
        if (self->over_ || !self->begun_) return;
        // This also holds the idle clock in watchTime, and keeps a setPaused(false) from elsewhere
        // from undoing the pause.
        self->suspended_ = true;
        if (self->protocol_) self->protocol_->stopLoading();
        self->setPaused(true);
    });
}

void URLLoad::cancel(ResumeDataBlock resumeDataBlock) {
    bool isOver = false;
    {
        std::lock_guard guard(mutex_);
        // Canceling and Completed are the highest states, so a second cancel, or one after the
        // end, changes nothing but still answers its block, with no data.
        isOver = status_.state >= NSURLSessionTask::NSURLSessionTaskStateCanceling;
        if (!isOver) status_.state = NSURLSessionTask::NSURLSessionTaskStateCanceling;
        // A task that was never resumed has no keptSession_ yet, and call needs the session to
        // tell the delegate of the end.
        if (!keptSession_ && !isOver) keptSession_ = session_.lock();
    }
    loading_->queue->async([self = strong(this), isOver, block = std::move(resumeDataBlock)] {
        NSError error = urlError(NSURLErrorCancelled, self->status().currentRequest->URL, "cancelled");
        auto data = block && !isOver && !self->over_ ? self->resumeData() : std::nullopt;
        if (block)
            if (auto session = self->session_.lock()) session->deliver_([block, data] { block(data); });
        if (isOver) return;
        if (data) {
            Dictionary info = error.userInfo();
            info[NSURLSessionDownloadTaskResumeData] = *data;
            error = NSError(error.domain(), error.code(), std::move(info));
        }
        self->stopSource();
        self->over_ = true;
        // What the delegate hasn't heard yet is dropped; it hears of the cancelling next, even
        // while the line waits for one of its answers.
        self->line_->endNow([self, error] { self->complete(error); });
    });
}

void URLLoad::abandon() {
    // Declared outside the lock: the session may die with this reference, and that should happen
    // with the mutex free.
    Session kept;
    {
        std::lock_guard guard(mutex_);
        kept.swap(keptSession_);
    }
    line_->close();
    exchange_ = nullptr;
    protocol_ = nullptr;
}

URLLoad::Task URLLoad::currentTask() const {
    std::lock_guard guard(mutex_);
    return task.lock();
}

void URLLoad::tell(Call what) {
    line_->tell([self = strong(this), what = std::move(what)] { self->call(what); });
}

void URLLoad::call(const Call& what) {
    // Takes the calls when no delegate is set, so the base class's methods run and no caller has
    // to check.
    static NSURLSessionDelegate nobody;
    // Looked up only when the event runs: if the session or the task has gone by then, nobody is
    // told.
    const Session session = session_.lock();
    const Task about = currentTask();
    if (!session || !about) return;
    const auto delegate = session->delegate();
    what(delegate ? *delegate : nobody, session, about);
}

// Sending

void URLLoad::begin() {
    if (over_) return;
    const Session session = session_.lock();
    if (!session) return;
    // watchTime reads these times and request_, so they are set before its first run.
    began_ = lastActivity_ = loading_->now();
    request_ = originalRequest;
    watchTime();
    if (session->configuration->HTTPAdditionalHeaders.empty()) return send(originalRequest);
    // A copy gets the session's headers, so originalRequest stays as the caller gave it, while
    // currentRequest shows them.
    auto request = originalRequest->mutableCopy();
    request->allHTTPHeaderFields.insert(session->configuration->HTTPAdditionalHeaders.begin(),
                                        session->configuration->HTTPAdditionalHeaders.end());
    send(request);
}

void URLLoad::send(std::shared_ptr<NSURLRequest> request) {
    if (over_) return;
    // Redirects and retries with a credential come here too: what the last request left behind
    // must be gone before its successor starts.
    stopSource();
    // Answers that come late compare this number with the one they noted, and are dropped when
    // another request has begun since.
    ++requests_;
    phase_ = Sending;
    request_ = std::move(request);
    next_ = nullptr;
    pending_ = nullptr;
    held_.clear();
    held_end_.reset();
    change([&](Status& status) { status.currentRequest = request_; });
    const Session session = session_.lock();
    if (!session) return;
    // Protocol classes come before cache, files and network; the first that wants the request gets
    // it.
    for (auto& protocolClass : session->configuration->protocolClasses) {
        if (!protocolClass.canInitWithRequest(*request_)) continue;
        protocol_ = protocolClass.make(request_, weak(this));
        return protocol_->startLoading();
    }
    const std::string scheme = lowercaseAscii(request_->URL.scheme());
    if (scheme != "http" && scheme != "https") return loadLocally(request_->URL);
    if (!answerFromCache()) findBody();
}

// True when the load has been dealt with, which includes failing it because the policy forbids the
// network.
bool URLLoad::answerFromCache() {
    const Session session = session_.lock();
    const auto policy = request_->cachePolicy;
    if (kind != DataLoad || request_->HTTPMethod != "GET" || !session || policy == NSMutableURLRequest::ReloadIgnoringLocalCacheData)
        return false;
    const auto cache = session->configuration->URLCache;
    const auto cached = cache ? cache->cachedResponseForRequest(request_) : std::nullopt;
    // Under the usual policy an entry must still be fresh; the other policies that get this far
    // take a stale one as well.
    if (cached && (policy != NSMutableURLRequest::UseProtocolCachePolicy || NSURLCache::isFresh(*cached))) {
        // Keeps askAboutCaching from offering the same response to the cache again.
        isCached_ = true;
        // accept, take and finish are the way of a network response too, so the delegate hears the
        // same events in the same order.
        accept(cached->response);
        take(cached->data.view());
        finish({});
        return true;
    }
    if (policy != NSMutableURLRequest::ReturnCacheDataDontLoad) return false;
    finish(urlError(NSURLErrorResourceUnavailable, request_->URL, "resource unavailable"));
    return true;
}

/// "data:text/plain;base64,SGk=" holds its own answer, and so does a file.
void URLLoad::loadLocally(const NSURL& url) {
    if (url.isFileURL()) {
        auto file = NSFileManager::defaultManager().read(url.path());
        if (!file)
            return finish(
                urlError(NSURLErrorFileDoesNotExist, url, "The file can't be read.", {{NSError::underlyingErrorKey, file.error()}}));
        accept(make<NSURLResponse>(url, "application/octet-stream", int64_t(file->size())));
        take(file->view());
        return finish({});
    }
    const std::string_view text = url.absoluteString();
    const size_t comma = text.find(',');
    if (!equalIgnoringAsciiCase(url.scheme(), "data")) return finish(urlError(NSURLErrorUnsupportedURL, url, "unsupported URL"));
    if (comma == std::string_view::npos) return finish(urlError(NSURLErrorBadURL, url, "bad URL"));
    // In "data:text/plain;base64,SGk=" the comma is at 22, so substr(5, 17) gives
    // "text/plain;base64". Without its last 7 characters that is "text/plain", and the bytes
    // become "Hi".
    std::string type(text.substr(5, comma - 5)), bytes;
    // A "#" begins the fragment, which is no part of the data.
    for (size_t i = comma + 1; i < text.size() && text[i] != '#'; ++i) {
        unsigned char byte = 0;
        // Escapes are resolved before base64 is, so "SGk%3D" works like "SGk=". The i += 2 and the
        // loop's own step pass over all three characters.
        const bool escaped = net::DecodePercentTripletAt(text, i, byte);
        bytes += escaped ? char(byte) : text[i];
        if (escaped) i += 2;
    }
    if (type.ends_with(";base64")) {
        type.resize(type.size() - 7);
        const auto decoded = bytesFromBase64(bytes);
        if (!decoded) return finish(urlError(NSURLErrorCannotDecodeContentData, url, "cannot decode raw data"));
        bytes = *decoded;
    }
    // "data:,a" gets the type "text/plain", and ";charset=utf-8" becomes
    // "text/plain;charset=utf-8".
    if (type.empty() || type[0] == ';') type.insert(0, "text/plain");
    // Made only to have the Content-Type taken apart into MIME type and encoding; the delegate
    // gets the plain response below.
    const NSHTTPURLResponse described(url, 0, "", {{"Content-Type", type}});
    accept(make<NSURLResponse>(url, described.MIMEType, int64_t(bytes.size()), described.textEncodingName));
    take(bytes);
    finish({});
}

/// A stream can be read once: for every further request, and for streamed uploads from the start, the delegate has another.
void URLLoad::findBody() {
    // The request's own stream counts only when it has no HTTPBody and this is no upload task.
    const bool hasStream = body.isStreamed || (request_->HTTPBodyStream && !request_->HTTPBody && kind != UploadLoad);
    if (!hasStream || request_->HTTPMethod == "GET" || request_->HTTPMethod == "HEAD") {
        stream_ = nullptr;
        return findCookies();
    }
    // The request's own stream serves once; after a redirect or a challenge streamUsed_ is set and
    // the delegate is asked instead.
    if (!body.isStreamed && !std::exchange(streamUsed_, true)) {
        stream_ = request_->HTTPBodyStream;
        return findCookies();
    }
    line_->ask([self = strong(this), request = requests_](EventLine::Next next) {
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.needNewBodyStream(session, task, [self, request, next](std::shared_ptr<NSInputStream> stream) {
                // The answer may come on another thread, and after a timeout or cancel: hence the
                // queue and the check.
                self->onQueue([self, request, stream] {
                    if (self->over_ || request != self->requests_) return;
                    self->stream_ = stream;
                    if (!stream)
                        return self->finish(
                            urlError(NSURLErrorRequestBodyStreamExhausted, self->request_->URL, "request body stream exhausted"));
                    self->findCookies();
                });
                next();
            });
        });
    });
}

void URLLoad::findCookies() {
    const Session session = session_.lock();
    if (!session) return;
    auto& configuration = *session->configuration;
    if (!request_->HTTPShouldHandleCookies || !configuration.HTTPShouldSetCookies || !configuration.HTTPCookieStorage)
        return startExchange({});
    const Task asking = currentTask();
    if (!asking) return;
    configuration.HTTPCookieStorage->getCookiesForTask(asking, [self = strong(this), request = requests_](auto& cookies) {
        self->onQueue([self, request, cookies] {
            // The test of exchange_ keeps a completion that is called twice from starting a second
            // exchange.
            if (!self->over_ && request == self->requests_ && !self->exchange_) self->startExchange(cookies);
        });
    });
}

void URLLoad::startExchange(const std::vector<NSHTTPCookie>& cookies) {
    ExchangeRequest exchange;
    exchange.method = request_->HTTPMethod.empty() ? "GET" : request_->HTTPMethod;
    if (!std::all_of(exchange.method.begin(), exchange.method.end(), [](char c) { return c > ' ' && c < 0x7f; }))
        return finish(urlError(NSURLErrorBadURL, request_->URL, "bad method"));  // a blank or a line end in it would make another request
    exchange.url = request_->URL;
    exchange.fields = request_->allHTTPHeaderFields;
    exchange.accepted = acceptedTrust_;
    exchange.credential = credential_;
    exchange.proxyCredential = proxyCredential_;
    exchange.authenticationMethod = authenticationMethod_;
    const bool mayHaveBody = exchange.method != "GET" && exchange.method != "HEAD";
    // The first source that applies wins: the stream, then the upload's file, then its data, and
    // last the request's HTTPBody, which goes along even with GET.
    if (stream_) {
        // What has been read from a stream is gone, so a second call gets null; the file and data
        // variants below make a new stream for each call.
        exchange.openBody = [stream = stream_, opened = false]() mutable { return std::exchange(opened, true) ? nullptr : stream; };
        // Read here because the field is erased further down; for a stream nothing else tells the
        // length.
        if (auto length = exchange.fields.value("Content-Length")) exchange.bodyLength = integerFromText(*length);
    } else if (!body.file.empty() && mayHaveBody) {
        auto attributes = NSFileManager::defaultManager().attributes(body.file);
        if (!attributes) return finish(attributes.error());
        exchange.openBody = [file = body.file] { return NSInputStream::fromFile(file); };
        exchange.bodyLength = int64_t(attributes->size);
    } else if (auto data = body.data && mayHaveBody ? body.data : request_->HTTPBody) {
        exchange.openBody = [data] { return NSInputStream::fromData(*data); };
        exchange.bodyLength = int64_t(data->size());
    }
    exchange.fields.erase("Content-Length");
    if (exchange.openBody && exchange.method == "POST") exchange.fields.emplace("Content-Type", "application/x-www-form-urlencoded");
    if (!cookies.empty()) exchange.fields.set("Cookie", NSHTTPCookie::requestHeader(cookies));
    exchange.fields.emplace("Accept", "*/*");
    exchange.fields.emplace("User-Agent", processName() + "/" + NSBundle::mainBundle().bundleVersion);
    // The caller's own Authorization must not stand beside what is made from the credential.
    if (credential_) exchange.fields.erase("Authorization");
    if (partial_.written > 0) {
        // With 1000 bytes on disk this asks for "bytes=1000-". If-Range has the server send the
        // whole file instead when the validator no longer matches, so parts of two versions aren't
        // joined.
        exchange.fields.set("Range", "bytes=" + std::to_string(partial_.written) + "-");
        exchange.fields.set("If-Range", partial_.validator);
    }
    // sentReported_ is used on the line, so its reset queues up behind the reports of the previous
    // request.
    if (sent.exchange(0) > 0) line_->tell([self = strong(this)] { self->sentReported_ = 0; });
    // Until accept this is the length of the request's body, for didSendBodyData; from then on it
    // is that of the response.
    expected_ = exchange.openBody ? exchange.bodyLength : 0;
    if (!loading_->transport)
        return finish(urlError(NSURLErrorNotConnectedToInternet, request_->URL, "The Internet connection appears to be offline."));
    exchange_ = loading_->transport->begin(std::move(exchange), weak(this));
}

void URLLoad::exchangeSent(int64_t bytes) {
    lastActivity_ = loading_->now();
    sent += bytes;
    // One report at a time is queued: pieces of 10, 20 and 30 bytes that go out before it is heard
    // make one report of 60.
    if (sentReportIsComing_.exchange(true)) return;
    tell([this, expected = expected_.load()](auto& delegate, auto& session, auto& task) {
        // Cleared before `sent` is read, so bytes that go out after the reading queue a report of
        // their own. The other way round they could stay unreported.
        sentReportIsComing_ = false;
        const int64_t total = sent;
        const int64_t now = total - std::exchange(sentReported_, total);
        if (now != 0) delegate.didSendBodyData(session, task, now, total, expected);
    });
}

// The response

void URLLoad::storeCookies(const ExchangeHead& head) {
    const Session session = session_.lock();
    if (!session || !request_->HTTPShouldHandleCookies || !session->configuration->HTTPCookieStorage) return;
    std::optional<Date> serverTime;
    std::vector<std::string_view> lines;
    // The lines are collected first, since Date may follow Set-Cookie and is needed for every
    // cookie.
    for (auto& [name, value] : head.fields) {
        if (equalIgnoringAsciiCase(name, "Set-Cookie")) lines.push_back(value);
        if (!equalIgnoringAsciiCase(name, "Date")) continue;
        // A date that can't be read leaves serverTime empty, and the cookies' dates go
        // uncorrected.
        if (const net::Time date = net::ParseCookieDate(value); !date.IsNull()) serverTime = date.ToDate();
    }
    std::vector<NSHTTPCookie> cookies;
    for (auto line : lines)
        if (auto cookie = NSHTTPCookie::fromSetCookie(request_->URL, line, serverTime)) cookies.push_back(*cookie);
    const Task receiving = currentTask();
    if (receiving && !cookies.empty()) session->configuration->HTTPCookieStorage->storeCookies(cookies, receiving);
}

void URLLoad::exchangeGotHead(ExchangeHead head) {
    lastActivity_ = loading_->now();
    // One request gets one head; another that comes when the phase has moved on is ignored.
    if (phase_ != Sending) return;
    // Done before the redirect is looked at: a login often sets a cookie and redirects, and the
    // next request should carry it. The raw fields still have each cookie on a line of its own.
    storeCookies(head);
    HTTPHeaderFields fields;
    for (auto& [name, value] : head.fields) fields.add(name, value);
    auto response = make<NSHTTPURLResponse>(request_->URL, head.status, head.version, std::move(fields));
    if (auto next = redirectedRequest(*response)) return askAboutRedirect(response, next);
    if (!askForCredential(response)) accept(response);
}

// Null means no redirect: the response is then treated like any other, also when Location is
// absent or can't be resolved.
std::shared_ptr<NSURLRequest> URLLoad::redirectedRequest(const NSHTTPURLResponse& response) const {
    const int64_t status = response.statusCode;
    const auto location = response.allHeaderFields.value("Location");
    if (!location || (status != 301 && status != 302 && status != 303 && status != 307 && status != 308)) return nullptr;
    const NSURL target = request_->URL.resolve(*location);
    if (!target) return nullptr;
    auto next = request_->mutableCopy();
    next->URL = target;
    const std::string& method = request_->HTTPMethod;
    // After 303 all but HEAD become GET; after 301 and 302 only POST does, so a PUT stays a PUT.
    // 307 and 308 keep method and body.
    if ((status == 303 && method != "HEAD") || (status < 303 && method == "POST")) {
        next->HTTPMethod = "GET";
        next->HTTPBody.reset();
        next->HTTPBodyStream = nullptr;
        next->setValue({}, "Content-Type");
        next->setValue({}, "Content-Length");
    }
    if (!mayShareCredentials(request_->URL, target)) next->allHTTPHeaderFields.removeCredentials();
    return next;
}

void URLLoad::askAboutRedirect(const std::shared_ptr<NSHTTPURLResponse>& response, const std::shared_ptr<NSURLRequest>& next) {
    // Counts over the whole load: the 20th redirect may be followed, the 21st ends it. Retries
    // with a credential go straight to follow and don't count.
    if (++redirects_ > mostRedirects) return finish(urlError(NSURLErrorHTTPTooManyRedirects, request_->URL, "too many HTTP redirects"));
    // From here on exchangeGotBytes keeps the body in held_, for follow to use or throw away.
    phase_ = Deciding;
    pending_ = response;
    const Session session = session_.lock();
    if (!session || !session->configuration->identifier.empty()) return follow(next);  // in the background nobody is asked
    // Holds the idle clock, as the delegate may take its time.
    waitsForDelegate_ = true;
    line_->ask([self = strong(this), response, next](EventLine::Next goOn) {
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.willPerformHTTPRedirection(session, task, response, next, [self, goOn](std::shared_ptr<NSURLRequest> chosen) {
                self->onQueue([self, chosen] { self->follow(chosen); });
                goOn();
            });
        });
    });
}

static bool isOnThisPhone(const NSURL& url) { return url.isFileURL() || equalIgnoringAsciiCase(url.scheme(), "data"); }

/// To the next request, or, without one, on with the response that was in question.
void URLLoad::follow(std::shared_ptr<NSURLRequest> next) {
    // The first answer moves the phase on from Deciding, so a second one finds nothing to decide.
    if (over_ || phase_ != Deciding) return;
    waitsForDelegate_ = false;
    lastActivity_ = loading_->now();
    if (next) {
        if (isOnThisPhone(next->URL) && !isOnThisPhone(request_->URL))  // no server may have our files read
            return finish(urlError(NSURLErrorUnsupportedURL, next->URL, "unsupported URL"));
        // The proxy's credential is left alone, since it isn't the server's.
        if (!mayShareCredentials(request_->URL, next->URL)) {  // what was for that server stays with it
            credential_ = nullptr;
            acceptedTrust_ = nullptr;
        }
        phase_ = Draining;
        next_ = std::move(next);
        // Nothing is left to wait for, or too much: send starts at once and cancels an exchange
        // that still runs.
        if (held_end_ || held_.size() > restWorthWaitingFor) return send(next_);
        // When the rest comes in time, exchangeEnded sends next_ and requests_ goes up, so this
        // timer then does nothing.
        loading_->queue->after(longestWaitForRest, [weak = weak(this), request = requests_] {
            const auto self = weak.lock();
            if (self && !self->over_ && self->requests_ == request) self->send(self->next_);
        });
        return setPaused(false);
    }
    // The order counts: accept tells of the response and sets the phase, the held bytes follow,
    // then the end if it has come already. Otherwise the exchange goes on, which exchangeGotBytes
    // may have paused.
    const std::string bytes = std::exchange(held_, {});
    accept(std::exchange(pending_, nullptr));
    take(bytes);
    if (held_end_) return finish(*held_end_);
    setPaused(false);
}

// `name` must be in lower case. The search ignores the line's case, but the value is cut from the
// line itself: in Basic realm="Shop" the name is at 6, so the value begins at 13. Without a
// closing quote it goes to the end.
static std::string parameter(const std::string& line, const std::string& name) {
    const size_t at = lowercaseAscii(line).find(name + "=\"");
    if (at == std::string::npos) return "";
    const size_t begin = at + name.size() + 2;
    return line.substr(begin, line.find('"', begin) - begin);
}

bool URLLoad::askForCredential(const std::shared_ptr<NSHTTPURLResponse>& response) {
    const bool isProxy = response->statusCode == 407;
    if (response->statusCode != 401 && !isProxy) return false;
    const std::string asked = response->allHeaderFields.value(isProxy ? "Proxy-Authenticate" : "WWW-Authenticate").value_or("");
    const std::string scheme = lowercaseAscii(asked);
    NSURLAuthenticationChallenge challenge;
    // Digest wins when both are offered; it doesn't send the password itself.
    if (scheme.find("digest ") != std::string::npos)
        challenge.protectionSpace.authenticationMethod = NSURLAuthenticationMethodHTTPDigest;
    else if (scheme.find("basic") != std::string::npos)
        challenge.protectionSpace.authenticationMethod = NSURLAuthenticationMethodHTTPBasic;
    else
        return false;
    challenge.protectionSpace.host = request_->URL.host();
    challenge.protectionSpace.port = request_->URL.port().value_or(0);
    challenge.protectionSpace.protocol = request_->URL.scheme();
    challenge.protectionSpace.realm = parameter(asked, "realm");
    challenge.protectionSpace.isProxy = isProxy;
    // 0 the first time; a higher number tells the delegate that this load has asked before.
    challenge.previousFailureCount = failures_++;
    challenge.failureResponse = response;
    phase_ = Deciding;
    pending_ = response;
    waitsForDelegate_ = true;
    line_->ask([self = strong(this), challenge, isProxy](EventLine::Next goOn) {
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.didReceiveChallenge(session, task, challenge, [=](auto disposition, std::shared_ptr<NSURLCredential> credential) {
                self->onQueue([=] {
                    if (self->over_ || self->phase_ != Deciding) return;
                    if (disposition == NSURLSessionAuthChallengeCancelAuthenticationChallenge)
                        return self->finish(urlError(NSURLErrorCancelled, self->request_->URL, "cancelled"));
                    // Without a credential the 401 or 407 itself becomes the task's response, with
                    // its body.
                    if (disposition != NSURLSessionAuthChallengeUseCredential || !credential) return self->follow(nullptr);
                    (isProxy ? self->proxyCredential_ : self->credential_) = credential;
                    self->authenticationMethod_ = challenge.protectionSpace.authenticationMethod;
                    // The same request again; startExchange now hands the credential to the
                    // transport.
                    self->follow(self->request_);
                });
                goOn();
            });
        });
    });
    return true;
}

/// The system's check has refused the server's certificate: somebody may know better.
void URLLoad::askForTrust(const std::shared_ptr<SecTrust>& trust, const NSError& error) {
    NSURLAuthenticationChallenge challenge;
    challenge.protectionSpace.host = request_->URL.host();
    challenge.protectionSpace.port = request_->URL.port().value_or(443);
    challenge.protectionSpace.protocol = "https";
    challenge.protectionSpace.authenticationMethod = NSURLAuthenticationMethodServerTrust;
    challenge.protectionSpace.serverTrust = trust;
    challenge.error = error;
    phase_ = Deciding;
    // The exchange is over already: with held_end_ set, follow sends again at once instead of
    // waiting for a rest.
    held_end_ = error;
    waitsForDelegate_ = true;
    line_->ask([self = strong(this), challenge, error](EventLine::Next goOn) {
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.didReceiveChallenge(session, task, challenge, [=](auto disposition, std::shared_ptr<NSURLCredential> credential) {
                self->onQueue([=] {
                    if (self->over_ || self->phase_ != Deciding) return;
                    // A name and password don't help here: it takes a trust, which startExchange
                    // passes on as `accepted`.
                    if (disposition == NSURLSessionAuthChallengeUseCredential && credential && credential->trust) {
                        self->acceptedTrust_ = credential->trust;
                        return self->follow(self->request_);
                    }
                    const bool isCancelled = disposition == NSURLSessionAuthChallengeCancelAuthenticationChallenge;
                    // Any other answer leaves the system's refusal in force.
                    self->finish(isCancelled ? urlError(NSURLErrorCancelled, self->request_->URL, "cancelled") : error);
                });
                goOn();
            });
        });
    });
}

/// Where the bytes of a partial response belong: not always where it was asked to begin.
static int64_t offsetOf(const NSURLResponse& response, int64_t asked) {
    // For "bytes 500-999/1000" the text from "500" on is read. Without that header the offset
    // asked for holds. A negative number counts as 0, since accept turns the result into an
    // unsigned file size.
    auto* http = dynamic_cast<const NSHTTPURLResponse*>(&response);
    const std::string range = http ? http->allHeaderFields.value("Content-Range").value_or("") : "";
    return range.starts_with("bytes ") ? std::max(integerFromText(range.substr(6)), int64_t(0)) : asked;
}

void URLLoad::accept(const std::shared_ptr<NSURLResponse>& response) {
    phase_ = Receiving;
    expected_ = response->expectedContentLength;
    change([&](Status& status) { status.response = response; });
    if (kind != DownloadLoad) {
        // Bytes may arrive meanwhile: their events queue behind this one, so no data is heard
        // before the delegate has decided.
        line_->ask([self = strong(this), response](EventLine::Next goOn) {
            self->call([&](auto& delegate, auto& session, auto& task) {
                delegate.didReceiveResponse(session, task, response, [self, goOn](NSURLSessionResponseDisposition disposition) {
                    // There is no goOn here, because cancel's endNow gives the line its answer.
                    if (disposition == NSURLSessionResponseCancel) return self->cancel();
                    // This comes before goOn, for hearData looks at becameDownload_ when the
                    // waiting bytes have their turn.
                    if (disposition == NSURLSessionResponseBecomeDownload) self->becomeDownload();
                    goOn();
                });
            });
        });
        return;
    }
    // With 1000 bytes on disk, a 206 from 800 cuts the file to 800 and goes on, a 206 from 1200
    // would leave a gap and fails, and a 200 starts again from 0.
    const int64_t offset = statusCodeOf(response) == 206 && partial_.written > 0 ? offsetOf(*response, partial_.written) : 0;
    if (offset > partial_.written) return finish(urlError(NSURLErrorBadServerResponse, request_->URL, "bytes are missing"));
    if (statusCodeOf(response) >= 300) partial_ = {};  // an error must not take the place of what has come so far
    if (auto* http = dynamic_cast<NSHTTPURLResponse*>(response.get())) {
        auto& fields = http->allHeaderFields;
        const bool canResume =
            request_->HTTPMethod == "GET" && !fields.contains("Content-Encoding") && (http->statusCode == 200 || http->statusCode == 206);
        const std::string tag = fields.value("ETag").value_or("");
        // A tag that begins with W/ promises equal meaning, not equal bytes, so it can't vouch for
        // joining two parts; Last-Modified is taken then.
        partial_.validator = !canResume ? "" : !tag.empty() && !tag.starts_with("W/") ? tag : fields.value("Last-Modified").value_or("");
    }
    if (!openFile(partial_)) return;
    if (offset < partial_.written) {  // the server has something else now, or goes further back
        const NSError error = partial_.file->truncate(uint64_t(offset)).error();
        if (error) return finish(error);
        partial_.written = offset;
    }
    if (offset > 0) {
        // The response counts only the rest: 600 expected from offset 400 on make 1000 for the
        // whole file.
        if (expected_ >= 0) expected_ += offset;
        written_ = offset;
        tell([this, offset, expected = expected_.load()](auto& delegate, auto& session, auto& task) {
            reported_ = offset;
            delegate.didResumeAtOffset(session, task, offset, expected);
        });
    }
}

void URLLoad::exchangeGotBytes(std::string_view bytes) {
    lastActivity_ = loading_->now();
    if (phase_ == Receiving) return take(bytes);
    // While the delegate decides, a long body makes the server wait; while draining, it isn't
    // worth reading to its end, and the next request begins.
    held_ += bytes;
    if (held_.size() <= restWorthWaitingFor) return;
    if (phase_ == Draining) return send(next_);
    if (exchange_) exchange_->setPaused(true);
}

void URLLoad::take(std::string_view bytes) {
    if (over_ || bytes.empty()) return;
    received += int64_t(bytes.size());
    if (kind == DownloadLoad) return write(bytes);
    const Data data(bytes.data(), bytes.size());
    // Goes on counting after the pieces are cleared, so none is kept again and askAboutCaching
    // sees that the response was too big.
    cacheableSize_ += data.size();
    if (cacheableSize_ <= mostCacheable)
        cacheable_.push_back(data);
    else
        cacheable_.clear();
    // fetch_add gives the number before this piece, hence the second addition.
    if (unheard_.fetch_add(int64_t(data.size())) + int64_t(data.size()) > mostUnheard) setPaused(true);
    line_->tell([self = strong(this), data] {
        self->hearData(data);
        const int64_t before = self->unheard_.fetch_sub(int64_t(data.size()));
        // True just for a piece that crosses the half: from 600000, one of 100000 leaves 500000,
        // which is below 524288. exchange_ belongs to the loading queue, so the pause is lifted
        // there.
        if (before > mostUnheard / 2 && before - int64_t(data.size()) <= mostUnheard / 2)
            self->loading_->queue->async([self] { self->setPaused(false); });
    });
}

void URLLoad::hearData(const Data& data) {
    // These bytes were queued as data before the delegate's choice of a download was heard.
    if (becameDownload_) return write(data.view());
    call([&](auto& delegate, auto& session, auto& task) { delegate.didReceiveData(session, task, data); });
}

void URLLoad::exchangeEnded(const NSError& error, const std::shared_ptr<SecTrust>& untrusted) {
    // Cleared first, so that the send or finish below doesn't cancel an exchange that has ended.
    exchange_ = nullptr;
    if (over_) return;
    if (phase_ == Draining) return send(next_);
    if (phase_ == Deciding) {
        // Even an empty error counts: that one is there tells follow that no more bytes will come.
        held_end_ = error;
        return;
    }
    // Only before a head has come, so the request can be sent again without the delegate having
    // heard of a response.
    if (phase_ == Sending && untrusted) return askForTrust(untrusted, error);
    finish(error);
}

// The end

void URLLoad::askAboutCaching() {
    const Session session = session_.lock();
    const auto cache = session ? session->configuration->URLCache : nullptr;
    const auto response = status().response;
    auto* http = dynamic_cast<NSHTTPURLResponse*>(response.get());
    // A response longer than mostCacheable can't be offered, as its pieces are gone.
    if (!cache || !http || isCached_ || kind != DataLoad || cacheableSize_ > mostCacheable || !NSURLCache::mayKeep(*request_, *http))
        return;
    std::string whole;
    for (auto& piece : std::exchange(cacheable_, {})) whole += piece.view();
    // Asked on the line, so the delegate decides about the cache before it hears of the end.
    line_->ask([self = strong(this), cache, request = request_,
                proposed = NSCachedURLResponse{response, Data(std::move(whole))}](EventLine::Next goOn) {
        if (self->becameDownload_) return goOn();
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.willCacheResponse(session, task, proposed, [cache, request, goOn](const std::optional<NSCachedURLResponse>& kept) {
                if (kept) cache->storeCachedResponse(*kept, request);
                goOn();
            });
        });
    });
}

void URLLoad::finish(NSError error) {
    if (over_) return;
    // The resume data travels in the error's userInfo, where complete looks for it before it
    // deletes the partial file.
    if (error && kind == DownloadLoad)
        if (auto data = resumeData()) {
            Dictionary info = error.userInfo();
            info[NSURLSessionDownloadTaskResumeData] = *data;
            error = NSError(error.domain(), error.code(), std::move(info));
        }
    // Set before stopSource, which ends the watchdog only when the load is over.
    over_ = true;
    stopSource();
    if (!error) {
        // Both must be queued before the end, after which the line takes no more events.
        askAboutCaching();
        if (kind == DownloadLoad) line_->tell([self = strong(this)] { self->hearFinishedFile(); });
    }
    line_->end([self = strong(this), error] {
        // Looked at here and not above: the last byte may have arrived before the delegate chose a
        // download.
        if (self->becameDownload_ && !error) self->hearFinishedFile();
        self->complete(error);
    });
}

void URLLoad::complete(const NSError& error) {
    // Keeps the session alive until the delegate has been told, for call finds it only through the
    // weak session_.
    Session kept;
    {
        std::lock_guard guard(mutex_);
        status_.state = NSURLSessionTask::NSURLSessionTaskStateCompleted;
        status_.error = error;
        kept.swap(keptSession_);
    }
    const bool keepsFile = error.userInfo().contains(NSURLSessionDownloadTaskResumeData);
    // The partial file of a failed load goes, unless the error carries resume data.
    if (error && !partial_.path.empty() && !keepsFile) ::unlink(partial_.path.c_str());
    call([&](auto& delegate, auto& session, auto& task) {
        delegate.didCompleteWithError(session, task, error);
        session->taskCompleted(task.get());
    });
}

void URLLoad::stopSource() {
    // Each member is cleared before its object is stopped, so a report made during the stop finds
    // it gone already.
    if (auto exchange = std::exchange(exchange_, nullptr)) exchange->cancel();
    if (auto protocol = std::exchange(protocol_, nullptr)) protocol->stopLoading();
    // The watchdog runs on from one request to the next, since began_ and the limit on the whole
    // load span them all.
    if (over_ && watchdog_) std::exchange(watchdog_, nullptr)->invalidate();
}

void URLLoad::setPaused(bool paused) {
    // Lifting a pause is only a wish: while the task is suspended or too many bytes are unheard,
    // the exchange stays paused.
    if (exchange_) exchange_->setPaused(paused || suspended_ || unheard_ > mostUnheard);
}

/// Gives up when no byte has moved for as long as the request allows. Time that passes for the caller's reasons doesn't
/// count.
void URLLoad::watchTime() {
    const Duration now = loading_->now();
    const Session session = session_.lock();
    if (over_ || !session) return;
    // Only the idle clock starts anew here; timeoutIntervalForResource runs on from began_
    // regardless.
    if (waitsForDelegate_ || suspended_ || unheard_ > 0) lastActivity_ = now;
    const Duration longest = session->configuration->timeoutIntervalForResource;
    const Duration idle = request_->timeoutInterval > 0s ? request_->timeoutInterval : defaultTimeout;
    if (now - lastActivity_ >= idle || now - began_ >= longest)
        return finish(urlError(NSURLErrorTimedOut, request_->URL, "The request timed out."));
    // Arriving bytes only set lastActivity_ and don't move the timer. With 60 s allowed and the
    // last byte at 50, it fires at 60, finds 10 s idle and waits another 50.
    watchdog_ = loading_->queue->after(std::min(lastActivity_ + idle, began_ + longest) - now, [weak = weak(this)] {
        if (auto self = weak.lock()) self->watchTime();
    });
}

// What a protocol object reports

void URLLoad::wasRedirectedToRequest(const std::shared_ptr<NSURLRequest>& request, const std::shared_ptr<NSHTTPURLResponse>& response) {
    onQueue([self = strong(this), request, response] {
        if (self->over_ || self->phase_ != Sending) return;
        // With this set, follow sends the chosen request at once.
        self->held_end_ = NSError();  // nothing more will come of it
        self->askAboutRedirect(response, request);
    });
}

void URLLoad::didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) {
    onQueue([self = strong(this), response] {
        if (!self->over_) self->accept(response);
    });
}

void URLLoad::didLoadData(const Data& data) {
    // Bytes take the same way as those from the network, so what comes during a decision is held
    // as well.
    onQueue([self = strong(this), data] { self->exchangeGotBytes(data.view()); });
}

void URLLoad::didFinishLoading() {
    // finish does nothing once the load is over, so a late report can't end it twice.
    onQueue([self = strong(this)] { self->finish({}); });
}

void URLLoad::didFailWithError(const NSError& error) {
    onQueue([self = strong(this), error] { self->finish(error); });
}

}  // namespace dulm
