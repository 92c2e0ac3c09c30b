#include "platform/proxy/proxy_auto_configuration.h"

#include <sstream>

#include "platform/proxy/script_functions.h"
#include "platform/sockets/network.h"
#include "platform/url/session.h"
#include "platform/url/transport.h"

namespace dulm {
namespace {

constexpr auto proxyScriptTimeLimit = 5s;
constexpr auto proxyScriptLookUpTimeout = 2s;
constexpr auto proxyScriptFetchTimeout = 30s;
constexpr auto proxyScriptLifetime = 30min;
constexpr auto proxyScriptFailureLifetime = 10s;  // at least, or every request would wait for a dead server
constexpr int proxyScriptPause = 10;              // after a failure, times as long as it took
constexpr size_t proxyScriptLimitBytes = 1 << 20;
constexpr size_t proxyScriptAnswerLimitBytes = 64 << 10;

NSError proxyScriptError(NSURLError code) { return NSError(NSURLErrorDomain, code); }

/// "PROXY a:80; DIRECT". What isn't understood is skipped; an empty text means no proxy.
std::vector<Dictionary> proxiesInAnswer(const std::string& answer) {
    static const std::map<std::string, const char*> types = {{"direct", kCFProxyTypeNone}, {"proxy", kCFProxyTypeHTTP},
                                                             {"http", kCFProxyTypeHTTP},   {"https", kCFProxyTypeHTTPS},
                                                             {"socks", kCFProxyTypeSOCKS}, {"socks5", kCFProxyTypeSOCKS}};
    std::vector<Dictionary> proxies;
    std::istringstream items(answer.empty() ? "DIRECT" : answer);
    for (std::string item; std::getline(items, item, ';');) {
        std::string word, place;
        std::istringstream(item) >> word >> place;
        const auto type = types.find(lowercaseAscii(word));
        if (type == types.end()) continue;
        Dictionary& proxy = proxies.emplace_back(Dictionary{{kCFProxyTypeKey, type->second}});
        const NSURL url = NSURL::fromString("http://" + place);
        if (!url || url.host().empty()) continue;
        proxy[kCFProxyHostNameKey] = url.host();
        if (url.port()) proxy[kCFProxyPortNumberKey] = *url.port();
    }
    return proxies;
}

/// The address from which packets would leave; none is sent.
Value ownAddress() {
    if (const auto socket = Network::current()->openDatagramSocket(IPVersion::V4, URLLoading::current().queue)) {
        std::string address;
        if ((*socket)->connect({"192.0.2.1", 53})) address = (*socket)->localAddress().valueOr({}).address;
        if (!address.empty() && address != "0.0.0.0") return address;
    }
    return "127.0.0.1";
}

}  // namespace

/// All waiting goes through here, so that it can be ended.
struct ProxyAutoConfiguration::Waiting {
    Lock lock;
    Condition changed;
    std::atomic<bool> isAborted = false;

    void change(const std::function<void()>& what) {
        std::lock_guard guard(lock);
        what();
        changed.wakeAll();
    }
    /// The answer is set once, in a change. None when it didn't come.
    template <class T>
    std::optional<T> waitFor(const std::optional<T>& answer, Duration atMost) {
        std::lock_guard guard(lock);
        changed.wait(lock, atMost, [&] { return isAborted || answer.has_value(); });
        return answer;
    }
};

struct ProxyAutoConfiguration::Download : NSObject, NSURLSessionDelegate {
    explicit Download(std::shared_ptr<Waiting> waiting) : waiting(std::move(waiting)) {}

    void didReceiveData(const Session&, const Task& task, const Data& data) override {
        if (text.size() <= proxyScriptLimitBytes) text += data.view();
        if (text.size() > proxyScriptLimitBytes) task->cancel();
    }
    void didCompleteWithError(const Session&, const Task& task, const NSError& error) override {
        const int64_t status = statusCodeOf(task->response());  // a file has none
        const bool isScript = (status == 0 || status == 200) && text.size() <= proxyScriptLimitBytes;
        waiting->change([&] {
            if (error)
                outcome.emplace(error);
            else if (isScript)
                outcome.emplace(std::move(text));
            else
                outcome.emplace(proxyScriptError(NSURLErrorBadServerResponse));
        });
    }

    const std::shared_ptr<Waiting> waiting;
    std::string text;
    std::optional<Result<std::string>> outcome;
};

ProxyAutoConfiguration::ProxyAutoConfiguration(NSURL scriptURL)
    : scriptURL_(scriptURL ? std::move(scriptURL) : NSURL::fromString(discoveredProxyScriptURL)), waiting_(std::make_shared<Waiting>()) {}

Result<std::vector<Dictionary>> ProxyAutoConfiguration::proxiesForURL(const NSURL& url) {
    if (waiting_->isAborted) return proxyScriptError(NSURLErrorCancelled);
    Engine& clock = Process::current().engine;
    if (!loadAgainAt_ || clock.now() >= *loadAgainAt_) {
        const Duration began = clock.now();
        loaded_ = load();
        const Duration now = clock.now();
        const Duration pause = std::max<Duration>(proxyScriptFailureLifetime, proxyScriptPause * (now - began));
        loadAgainAt_ = now + (loaded_ ? proxyScriptLifetime : pause);
    }
    if (!loaded_) return loaded_.error();
    const auto answer = script_->call("FindProxyForURL", {url.absoluteString(), url.host()});
    if (!answer) return answer.error();
    const auto* text = answer->getIf<std::string>();
    if (!text || text->size() > proxyScriptAnswerLimitBytes) return proxyScriptError(NSURLErrorBadServerResponse);
    return proxiesInAnswer(*text);
}

void ProxyAutoConfiguration::abort() {
    waiting_->change([&] { waiting_->isAborted = true; });
}

/// The old script still says more than none, or than a web page that is served in its place.
Result<> ProxyAutoConfiguration::load() {
    auto next = std::make_unique<ScriptContext>(proxyScriptTimeLimit, [this] { return waiting_->isAborted.load(); });
    const auto text = fetch();
    const Result<> outcome = text ? evaluate(*next, *text) : text.error();
    if (outcome) script_ = std::move(next);
    return script_ ? Result<>() : outcome;
}

Result<> ProxyAutoConfiguration::evaluate(ScriptContext& script, const std::string& text) {
    script.define("dnsResolve",
                  [this](const Array& arguments) { return arguments.empty() ? Value() : addressOfHost(arguments[0].string()); });
    script.define("myIpAddress", [](const Array&) { return ownAddress(); });
    if (const auto functions = script.evaluate(proxyScriptFunctions); !functions) return functions.error();
    const auto evaluated = script.evaluate(utf8FromUtf16(utf16FromUtf8(text)));  // the engine refuses even a comment that isn't UTF-8
    if (!evaluated) return evaluated.error();
    const auto isWhole = script.evaluate("typeof FindProxyForURL == 'function'");
    return isWhole && isWhole->boolean() ? Result<>() : proxyScriptError(NSURLErrorBadServerResponse);
}

Result<std::string> ProxyAutoConfiguration::fetch() {
    const auto download = make<Download>(waiting_);
    const auto session = make<NSURLSession>(NSURLSessionConfiguration::ephemeralSessionConfiguration(), download, nullptr);
    session->dataTaskWithRequest(make<NSMutableURLRequest>(scriptURL_))->resume();
    const auto outcome = waiting_->waitFor(download->outcome, proxyScriptFetchTimeout);
    session->invalidateAndCancel();
    return outcome.value_or(proxyScriptError(NSURLErrorTimedOut));
}

Value ProxyAutoConfiguration::addressOfHost(const std::string& host) {
    using Addresses = std::vector<std::string>;
    const auto answer = std::make_shared<std::optional<Addresses>>();
    Network::current()->resolve(host, URLLoading::current().queue,
                                [answer, waiting = waiting_](const Addresses& found) { waiting->change([&] { *answer = found; }); });
    for (const std::string& address : waiting_->waitFor(*answer, proxyScriptLookUpTimeout).value_or(Addresses()))
        if (!SocketAddress{address}.isIPv6()) return address;
    return {};
}

}  // namespace dulm
