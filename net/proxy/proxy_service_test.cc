/*
 * Drives a ProxyService from its settings to its answers and checks what requesters, the network
 * delegate and the log see. Most tests build a ProxyWorld with a simulated clock: Ask starts a
 * request and keeps its record, and Way also runs the clock until the answer is there. Changes to
 * the world's config or served answers count from the service's next poll or download. Fetcher and
 * SlowFactory replace the download and the resolvers where a test needs exact timing or failures.
 */
#include "net/proxy/proxy_service.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "net/base/testing/recording_net_log.h"
#include "net/dns/testing/scripted_host_resolver.h"
#include "net/dns/testing/scripted_network_change_notifier.h"
#include "net/proxy/system_proxy.h"
#include "net/runtime/message_loop/message_loop.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/storage/testing/limits.h"
#include "platform/url/server/http_server.h"
#include "platform/url/testing/scripted_server.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using Texts = std::vector<std::string>;

ProxyConfig Scripted(bool mandatory = false) { return {.pac_url = QURL::FromText("http://pac.test/s"), .pac_mandatory = mandatory}; }

struct Asked {
    int code = ERR_UNEXPECTED;
    ProxyResolution result;
    ProxyResolveRequest* handle = nullptr;
    Closure then;
    std::string Outcome() const { return code == OK ? result.PacText() : NetErrorShortName(code); }
};

struct Fetcher : PacFileFetcher {
    // Answers at once with the current script, whatever the URL, so the callback goes unused.
    int Fetch(const QURL& url, std::u16string* text, CompletionCallback) override {
        fetched.push_back(url.SpecOrEmpty());
        *text = script;
        return OK;
    }
    void Cancel() override {}
    HostResolver* GetHostResolver() const override { return &hosts; }

    mutable ScriptedHostResolver hosts;
    std::u16string script = u"<html>";
    Texts fetched;
};

/// Its resolvers take a second, and die of the host "fatal".
struct SlowFactory : MultiThreadedProxyResolverFactory {
    struct Resolver : ProxyResolver {
        int ResolveUrl(const QURL& url, ProxyResolution* result, CompletionCallback, Request**, const BoundNetLog&) override {
            dulm::Semaphore().wait(1s);
            result->SetProxyListText(url.Part(kHost));
            return url.Part(kHost) == "fatal" ? ERR_PAC_SCRIPT_TERMINATED : OK;
        }
    };
    struct PerThread : ProxyResolverFactory {
        explicit PerThread(int successes) : ProxyResolverFactory(true), successes(successes) {}
        int CreateResolver(const PacScriptData&, std::unique_ptr<ProxyResolver>* made, CompletionCallback,
                           std::unique_ptr<Request>*) override {
            // Counts down across the threads that share this factory, hence the atomic. With 1,
            // the first thread gets a resolver and later ones fail.
            if (successes-- <= 0) return ERR_FAILED;
            *made = std::make_unique<Resolver>();
            return OK;
        }
        std::atomic<int> successes;
    };
    // With bytes set, the service has to fetch the script's text before a resolver can be made;
    // otherwise the URL is enough.
    explicit SlowFactory(int successes = 4, bool bytes = false) : MultiThreadedProxyResolverFactory(4, bytes), successes(successes) {}
    std::unique_ptr<ProxyResolverFactory> CreatePerThreadFactory() override { return std::make_unique<PerThread>(successes); }
    const int successes;
};

struct ProxyWorld : dulm::SimulatedWorld {
    explicit ProxyWorld(ProxyConfig first, std::unique_ptr<ProxyResolverFactory> factory = nullptr, int seed = 1)
        : World(seed), config(std::move(first)) {
        loop.Attach();
        network->hosts = {{"inside.test", {"2001:db8::1", "10.1.2.3"}}};
        dulm::Network::setCurrent(network);
        if (!factory) factory = std::make_unique<SystemResolverFactory>(4);
        // Reads config afresh at each poll, so a test changes the settings by assigning to config
        // and letting the 10 seconds pass.
        const auto read = [this] {
            ++polls;
            return config;
        };
        service = std::make_unique<ProxyService>(std::make_unique<ProxyConfigPoller>(10s, read), std::move(factory), &log);
    }

    void Serve(dulm::ServerAnswer answer) {
        servers.on("http://", [answer](auto&) { return answer; });
    }
    Asked& Ask(const std::string& url) {
        Asked& one = asked.emplace_back();
        // The code is ERR_UNEXPECTED until ResolveProxy returns and ERR_IO_PENDING only while an
        // answer is due. One check thus catches a call from inside ResolveProxy, a second call,
        // and a call after cancellation if the canceller has overwritten the code.
        const auto answer = [&one](int code) {
            EXPECT_EQ(one.code, ERR_IO_PENDING) << "answered twice, too early, or though cancelled";
            one.code = code;
            // Comes last because it may start further requests or destroy the service.
            if (one.then) one.then();
        };
        one.code = service->ResolveProxy(QURL::FromText(url), 0, &one.result, answer, &one.handle, &delegate,
                                         BoundNetLog::Create(&log, NetLogSourceType::NONE));
        return one;
    }
    std::string Way(const std::string& url) {
        Asked& one = Ask(url);
        // Gives up after 600 steps of 100 ms, a simulated minute; the outcome is then the name of
        // the pending code.
        for (int i = 0; i < 600 && one.code == ERR_IO_PENDING; ++i) run(100ms);
        return one.Outcome();
    }

    struct Delegate : NetworkDelegate {
        void ProxyFallback(const ProxyServer& proxy, int) override { bad.push_back(proxy.AsURI()); }
        Texts bad;
    } delegate;
    MessageLoop loop;
    const std::shared_ptr<dulm::MemoryNetwork> network = dulm::make<dulm::MemoryNetwork>();
    dulm::ScriptedServer& servers = dulm::ScriptedServer::install();
    RecordingNetLog log;
    ScriptedNetworkChangeNotifier notifier;
    ProxyConfig config;
    int polls = 0;
    // A deque, because emplace_back leaves references to its elements valid. A vector would move
    // records that the service still writes to.
    std::deque<Asked> asked;
    // Declared last and so destroyed first, while the log, the delegate and the records it points
    // to still exist.
    std::unique_ptr<ProxyService> service;
};

TEST(ProxyService, FollowsTheSettingsAndLearnsBadProxies) {
    ProxyConfig config{.rules = {.type = ProxyConfig::Rules::SINGLE_PROXY}};
    config.rules.single_proxy.SetFromText("a;b");
    ProxyWorld world(config);
    EXPECT_EQ(world.Way("http://x"), "PROXY a:80;PROXY b:80");
    ProxyResolution result = world.Ask("http://x").result;
    const auto fall_back = [&] { return world.service->FallBackAfterError(QURL::FromText("http://x"), 0, -130, &result, {}, {}, {}, {}); };
    EXPECT_EQ(fall_back(), OK);
    world.service->CommitBadProxies(result, &world.delegate);
    world.service->CommitBadProxies(result, &world.delegate);
    EXPECT_EQ(world.delegate.bad, Texts{"a:80"});
    // The list was a, b: the first fallback dropped a, this one drops b, and nothing is left to
    // try.
    EXPECT_EQ(fall_back(), ERR_FAILED);
    EXPECT_EQ(world.polls, 1);

    // Outlasts the poll interval, so the settings are read again, yet a is still remembered as bad
    // and comes after b.
    world.run(11s);
    EXPECT_EQ(world.Way("http://x"), "PROXY b:80;PROXY a:80");
    world.run(11s);
    EXPECT_EQ(world.Way("http://x"), "PROXY b:80;PROXY a:80") << "the same settings again are no change";
    world.run(11s);
    world.config = {};
    // The second after this request lets the changed settings arrive. The used-up result can then
    // start over, because the settings it came from are no longer in force.
    world.Ask("http://x");
    world.run(1s);
    EXPECT_EQ(fall_back(), OK);
    EXPECT_EQ(result.PacText(), "DIRECT");
}

TEST(ProxyService, TheScriptDecides) {
    // A null way means that the script fails. In the first case the nameless PROXY and the unknown
    // "bad" are skipped, and HTTPS comes out as a plain proxy, "PROXY s:80". The conditions end in
    // && 'DIRECT', so a false one returns no string, which is a failure like "return 7".
    const std::pair<std::string, const char*> cases[] = {
        {"return 'HTTPS s; PROXY; bad x; socks [::1]:9;DIRECT'", "PROXY s:80;SOCKS5 [::1]:9;DIRECT"},
        {"return url == 'https://inside.test:8/' && 'DIRECT'", "DIRECT"},
        {"return isInNet(host, '10.0.0.0', '255.0.0.0') && !isInNet(host, '10.2.0.0', '255.255.0.0') && !isResolvable('no') && 'DIRECT'",
         "DIRECT"},
        {"return shExpMatch(host, '*i?e.*t') && !shExpMatch(host, '*.tes') && dnsDomainIs(host, '.test') && 'DIRECT'", "DIRECT"},
        {"var h = new Date().getUTCHours(); return timeRange(h, 'GMT') && !timeRange((h + 1) % 24, (h + 23) % 24, 'GMT') && 'DIRECT'",
         "DIRECT"},
        {"return weekdayRange('WED', 'TUE') && dateRange(1, 'JAN', 31, 'DEC') && !dateRange(1995, 1997) && myIpAddress() && 'DIRECT'",
         "DIRECT"},
        {"return ''", "DIRECT"},
        {"return 'DIRECT;'.repeat(1e5)", nullptr},
        {"return alert.x.y", nullptr},
        {"return 7", nullptr},
        {"}", nullptr},
    };
    for (const auto& [body, way] : cases) {
        for (const bool mandatory : {true, false}) {
            ProxyWorld world(Scripted(mandatory));
            // The lone \xE9 byte is not valid UTF-8, so each case also shows that such a script is
            // still read.
            world.Serve({.body = "// \xE9\nfunction FindProxyForURL(url, host) {" + body + "}"});
            const char* failure = mandatory ? "ERR_MANDATORY_PROXY_CONFIGURATION_FAILED" : "DIRECT";
            EXPECT_EQ(world.Way("https://me:pw@inside.test:8/secret?q#r"), way ? way : failure) << body;
        }
    }
}

TEST(ProxyService, ASilentScriptServerHoldsUpNobodyForLong) {
    ProxyWorld world({.auto_detect = true});
    world.Serve({.neverAnswers = true});
    EXPECT_EQ(world.Way("http://x"), "DIRECT");
    EXPECT_EQ(world.servers.heard().at(0).url, "http://wpad/wpad.dat");
    world.run(1min);
    Asked& soon = world.Ask("http://x");
    world.run(1s);
    EXPECT_EQ(soon.Outcome(), "DIRECT");
    world.run(5min);
    world.Ask("http://x");
    world.run(1s);
    // Three requests in more than six minutes have led to two downloads, so a failed one is not
    // repeated for each request.
    ASSERT_EQ(world.servers.heard().size(), 2U);
    const TimeTicks before = TimeTicks::Now();
    world.service.reset();
    // An unchanged simulated clock shows that destroying the service does not wait for the silent
    // server.
    EXPECT_EQ(TimeTicks::Now(), before);
}

TEST(ProxyService, AScriptHoldsWhateverIsServedInItsPlace) {
    for (const dulm::ServerAnswer& other :
         {dulm::ServerAnswer{.status = 503}, {.body = "<html>Your room number, please</html>"}, {.body = ""}}) {
        ProxyWorld world(Scripted(false));
        const auto serve_script = [&] { world.Serve({.body = "function FindProxyForURL() { return 'PROXY a'; }"}); };
        world.Serve(other);
        EXPECT_EQ(world.Way("http://x"), "DIRECT");
        serve_script();
        // Leaves the service time to look again after the failure.
        world.run(1min);
        EXPECT_EQ(world.Way("http://x"), "PROXY a:80") << other.body;
        // The script has worked by now, so neither an error status, nor a web page, nor an empty
        // body may replace it.
        world.Serve(other);
        world.run(1h);
        EXPECT_EQ(world.Way("http://x"), "PROXY a:80") << other.body;
        EXPECT_EQ(world.servers.heard().size(), 3U);
    }
}

TEST(ProxyService, AScriptEndsWithItsNetwork) {
    ProxyWorld world(Scripted(false));
    world.Serve({.body = "function FindProxyForURL() { return 'PROXY of-the-cafe'; }"});
    EXPECT_EQ(world.Way("http://x"), "PROXY of-the-cafe:80");
    world.Serve({.status = 404});
    // A change of network does away with the script, so the 404 counts here, where otherwise the
    // old script would stay in force. The five seconds cover the wait after the change and the new
    // download.
    world.notifier.ChangeIPAddress();
    world.run(5s);
    EXPECT_EQ(world.Way("http://x"), "DIRECT");
}

TEST(ProxyService, QueuesForTheThreadsThatHaveAResolver) {
    // Pairs of working threads and the whole seconds that ten requests of one second each take.
    // Four threads need rounds of 4, 4 and 2, so 3 seconds; one thread needs 10. With none the
    // script fails and, not being mandatory, leaves the requests direct at once.
    for (const auto& [threads, seconds] : {std::pair(4, 3), std::pair(1, 10), std::pair(0, 0)}) {
        ProxyWorld world(Scripted(), std::make_unique<SlowFactory>(threads));
        for (int i = 0; i < 9; ++i) world.Ask("http://a");
        const TimeTicks before = TimeTicks::Now();
        EXPECT_EQ(world.Way("http://last"), threads ? "PROXY last:80" : "DIRECT");
        EXPECT_EQ((TimeTicks::Now() - before).InSeconds(), seconds);
    }
}

TEST(ProxyService, WaitsTwoSecondsAfterTheNetworkChanged) {
    ProxyWorld world(Scripted(), std::make_unique<SlowFactory>());
    world.Way("http://a");
    world.notifier.ChangeIPAddress();
    world.run(1ms);
    Asked& one = world.Ask("http://b");
    EXPECT_EQ(world.service->GetLoadState(one.handle), LoadState::DOWNLOADING_PROXY_SCRIPT);
    // Ends 2991 ms after the change, just before the 2 seconds of waiting and 1 second in the
    // resolver are over. The next 20 ms pass that mark.
    world.run(2990ms);
    EXPECT_EQ(one.code, ERR_IO_PENDING);
    world.run(20ms);
    EXPECT_EQ(one.Outcome(), "PROXY b:80");
}

TEST(ProxyService, TriesEachSourceAndLooksAgainAfterAFailure) {
    ProxyConfig config = Scripted(true);
    config.auto_detect = true;
    ProxyWorld world(config, std::make_unique<SlowFactory>(4, true));
    // The service owns the fetcher, so this pointer is valid only while the service keeps it.
    auto* fetcher = new Fetcher;
    world.service->SetPacFileFetchers(std::unique_ptr<Fetcher>(fetcher), nullptr);
    // The lookup of wpad stays unanswered, so the service has to give it up and turn to the URL in
    // the settings. "<html>" is no proxy script, so that source fails too, and the mandatory flag
    // makes this an error.
    fetcher->hosts.silent = {"wpad"};
    EXPECT_EQ(world.Way("http://a"), "ERR_MANDATORY_PROXY_CONFIGURATION_FAILED");
    EXPECT_EQ(fetcher->fetched, Texts{"http://pac.test/s"});
    EXPECT_EQ(fetcher->hosts.waiting(), 0U);
    world.run(1h);
    EXPECT_EQ(fetcher->fetched.size(), 2U) << "once by the timer, then only with traffic";

    fetcher->hosts.silent = {};
    fetcher->hosts.hosts["wpad"] = {"10.0.0.1"};
    // SlowFactory does not read the text, so the function's name is enough to pass for a script.
    fetcher->script = u"function FindProxyForURL";
    world.Ask("http://a");
    world.run(1s);
    EXPECT_EQ(world.Way("http://a"), "PROXY a:80");
    EXPECT_EQ(world.service->config().pac_url.SpecOrEmpty(), "http://wpad/wpad.dat");
    // The mandatory flag goes with the URL in the settings and does not carry over to a script
    // found by auto-detection.
    EXPECT_FALSE(world.service->config().pac_mandatory);
}

TEST(ProxyService, TheLogTellsWhatHappened) {
    ProxyWorld world(Scripted(), std::make_unique<SlowFactory>(1));
    world.Ask("http://a");
    // No time has passed yet, so this catches the request while it waits for the script. Its story
    // below therefore has no PHASE_END for that wait.
    world.service->CancelResolveRequest(world.Ask("http://cancelled").handle);
    EXPECT_EQ(world.Way("http://fatal"), "DIRECT");
    ProxyResolution& first = world.asked[0].result;
    first.FallBack(ERR_FAILED, BoundNetLog::Create(&world.log, NetLogSourceType::NONE));
    world.service->CommitBadProxies(first, nullptr);

    using enum NetLogEventType;
    using enum NetLogEventPhase;
    using Story = std::vector<std::tuple<NetLogEventType, NetLogEventPhase, std::string>>;
    // Sorted by source id, and the table below lists its stories in the same order; reordering the
    // table breaks the comparison.
    std::map<uint32_t, Story> by_source;
    for (const auto& entry : world.log.Entries()) by_source[entry.source.id].emplace_back(entry.type, entry.phase, entry.parameters);
    // Only the third request waits for a thread: the single resolver is busy with the first, and
    // the second was cancelled.
    const Story stories[] = {
        {{PROXY_SERVICE, PHASE_BEGIN, ""},
         {PROXY_SERVICE_WAITING_FOR_INIT_PAC, PHASE_BEGIN, ""},
         {PROXY_SERVICE_WAITING_FOR_INIT_PAC, PHASE_END, ""},
         {SUBMITTED_TO_RESOLVER_THREAD, PHASE_NONE, R"({"thread_number":0})"},
         {PROXY_SERVICE_RESOLVED_PROXY_LIST, PHASE_NONE, R"({"pac_string":"PROXY a:80"})"},
         {PROXY_SERVICE, PHASE_END, ""}},
        {{PROXY_SERVICE, PHASE_BEGIN, ""},
         {PROXY_SERVICE_WAITING_FOR_INIT_PAC, PHASE_BEGIN, ""},
         {CANCELLED, PHASE_NONE, ""},
         {PROXY_SERVICE, PHASE_END, ""}},
        {{PROXY_SERVICE, PHASE_BEGIN, ""},
         {PROXY_SERVICE_WAITING_FOR_INIT_PAC, PHASE_BEGIN, ""},
         {PROXY_SERVICE_WAITING_FOR_INIT_PAC, PHASE_END, ""},
         {WAITING_FOR_PROXY_RESOLVER_THREAD, PHASE_BEGIN, ""},
         {WAITING_FOR_PROXY_RESOLVER_THREAD, PHASE_END, ""},
         {SUBMITTED_TO_RESOLVER_THREAD, PHASE_NONE, R"({"thread_number":0})"},
         {PROXY_SERVICE_RESOLVED_PROXY_LIST, PHASE_NONE, R"({"net_error":-367})"},
         {PROXY_SERVICE, PHASE_END, ""}},
        {{PROXY_CONFIG_CHANGED, PHASE_NONE, R"({"new_config":{"pac_url":"http://pac.test/s","source":"UNKNOWN"}})"}},
        {{PROXY_SCRIPT_DECIDER, PHASE_BEGIN, ""}, {PROXY_SCRIPT_DECIDER, PHASE_END, ""}},
        {{PROXY_LIST_FALLBACK, PHASE_NONE, R"({"bad_proxy":"a:80"})"}},
        {{BAD_PROXY_LIST_REPORTED, PHASE_NONE, R"({"bad_proxy_list":["a:80"]})"}},
    };
    // Has to stop the test on a mismatch, or the loop below could run past the end of the table.
    ASSERT_EQ(by_source.size(), std::size(stories));
    const Story* expected = stories;
    for (const auto& [id, story] : by_source) EXPECT_EQ(story, *expected++) << id;
}

TEST(ProxyService, AsksARealServersScriptAndDoesNotWaitForItsEnd) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    const auto server = dulm::make<dulm::HTTPServer>([](auto&) {
        return dulm::ServerAnswer{.body =
                                      "function FindProxyForURL(url, host) {"
                                      "  if (host == 'endless') for (;;) [].indexOf.call({length: 2e9}, 1);"
                                      "  return myIpAddress() && 'PROXY ' + dnsResolve(host) + ':3128';"
                                      "}"};
    });
    const ProxyConfig config{.pac_url = QURL::FromText(server->url("/s.pac"))};
    auto service = ProxyService::CreateWithSystemResolver(std::make_unique<ProxyConfigPoller>(10s, [=] { return config; }), 0, nullptr);
    // Declared after the service, these would be destroyed before it; the explicit reset at the
    // end makes sure that no request outlives its record.
    Asked endless, plain;
    const auto ask = [&](const char* url, Asked& one) {
        one.code = service->ResolveProxy(QURL::FromText(url), 0, &one.result, [&one](int code) { one.code = code; }, {}, {}, {});
    };
    // Keeps one thread busy until it is aborted, so the plain request needs another one.
    ask("http://endless/", endless);
    ask("http://127.0.0.1/", plain);
    ASSERT_TRUE(world.runUntil([&] { return plain.code != ERR_IO_PENDING; }));
    EXPECT_EQ(plain.Outcome(), "PROXY 127.0.0.1:3128");
    service.reset();  // joins the thread of the endless one
}

TEST(ProxyService, EveryRequestIsAnsweredOnceOrCancelled) {
    for (int seed = 0; seed < dulm::seeds(100); ++seed) {
        ProxyWorld world(Scripted(), std::make_unique<SlowFactory>(), seed);
        std::mt19937 random(seed);
        int budget = 80;
        // Draws one action per call: 65% ask, 20% cancel, 7% change the network, 7% change the
        // settings, 1% destroy the service. A cancel drawn before any request exists becomes a
        // network change. Answers call this again from within the service's callback, and the
        // budget keeps that chain finite.
        Closure act = [&] {
            if (!world.service || --budget < 0) return;
            const int dice = random() % 100;
            if (dice < 65) {
                world.Ask(dice < 8 ? "http://fatal" : "http://a").then = act;
            } else if (dice < 85 && !world.asked.empty()) {
                Asked& one = world.asked[random() % world.asked.size()];
                if (one.code != ERR_IO_PENDING) return;
                world.service->CancelResolveRequest(one.handle);
                // Makes the check in Ask report an answer that comes in spite of the cancellation.
                one.code = ERR_ABORTED;
            } else if (dice < 92) {
                world.notifier.ChangeIPAddress();
            } else if (dice < 99) {
                world.config = random() % 2 ? Scripted() : ProxyConfig();
            } else {
                world.service.reset();
                for (Asked& one : world.asked) one.code = ERR_ABORTED;
            }
        };
        for (int i = 0; i < 50; ++i) {
            act();
            // Steps of 0, 400 or 800 ms are shorter than a resolver's second, so actions can land
            // amid running requests.
            world.run(random() % 3 * 400ms);
        }
        world.run(10min);
        // The host "fatal" ends as OK too, since a script that is not mandatory gives way to a
        // direct connection. ERR_IO_PENDING here would be a forgotten request.
        for (const Asked& one : world.asked) ASSERT_TRUE(one.code == OK || one.code == ERR_ABORTED) << one.code;
    }
}

TEST(ProxyService, AScriptThatGetsNoThreadHasFailed) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    const dulm::NoMoreThreads refusal;
    SlowFactory factory;
    std::unique_ptr<ProxyResolver> made;
    std::unique_ptr<ProxyResolverFactory::Request> request;
    // OK means "no answer yet" here, so the wait below ends only with a failure.
    int result = OK;
    factory.CreateResolver(
        {}, &made, [&](int code) { result = code; }, &request);
    EXPECT_TRUE(world.runUntil([&] { return result != OK; }));
    EXPECT_EQ(result, ERR_PAC_SCRIPT_FAILED);
}

TEST(SystemProxyConfig, ComesFromTheEnvironment) {
    setenv("http_proxy", "proxy.test", 1);
    setenv("auto_proxy", "http://pac.test/s", 1);
    {
        dulm::SimulatedWorld simulated;
        // The simulated world hides the environment. The result equals an empty config although
        // its source is SYSTEM, so Equals leaves the source out.
        EXPECT_TRUE(ReadSystemProxyConfig().Equals({}));
    }
    dulm::RealWorld world;
    ProxyConfig expected = Scripted();
    expected.rules.type = ProxyConfig::Rules::PROXY_PER_SCHEME;
    expected.rules.http.SetFromText("proxy.test:80");
    expected.rules.https = expected.rules.http;
    EXPECT_TRUE(ReadSystemProxyConfig().Equals(expected));
    setenv("http_proxy", "http://[::1]:3128/", 1);
    EXPECT_EQ(ReadSystemProxyConfig().rules.https.PacText(), "PROXY [::1]:3128");
    // The environment belongs to the whole process and would leak into later tests.
    unsetenv("http_proxy");
    unsetenv("auto_proxy");
}

}  // namespace
}  // namespace net
