/*
 * Tests the way from raw text and resolver state to reported configurations. The parsing and
 * conversion tests feed in literal input and compare a flat text or JSON form. The tests with a
 * `LoopWorld` run on simulated time, so delays such as the 150 ms before a withdrawal can be hit
 * to the millisecond. The service is tested twice: through a stub whose results are handed in by
 * hand, and as the phone's version with a real hosts file and made-up settings.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "net/base/address_list.h"
#include "net/dns/dns_config_service_posix.h"
#include "net/dns/serial_worker.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/testing/sample_files.h"
#include "platform/dispatch/testing/world.h"

// Last, for its macros.
#include <resolv.h>

namespace net {
namespace {

using namespace std::chrono_literals;

// The loop is a member, so it is built after the simulated world it runs in and destroyed before
// it.
struct LoopWorld : dulm::SimulatedWorld {
    LoopWorld() {
        StatisticsRecorder::Initialize();
        loop.Attach();
    }
    MessageLoop loop{MessageLoop::kLoopIO};
};

// Entries come in the order of the map, by name and then family, whatever their order in the file.
// Expected texts have to be sorted likewise.
std::string HostsText(const DnsHosts& hosts) {
    std::string text;
    for (const auto& [key, address] : hosts) text += key.first + "=" + FormatIPAddress(address) + " ";
    return text;
}

TEST(HostsFile, TheFirstLineForANameAndFamilyHolds) {
    const std::pair<const char*, const char*> cases[] = {
        {"127.0.0.1 A b # c d\n::1 a\n1.2.3.4,e", "a=127.0.0.1 a=::1 b=127.0.0.1 e=1.2.3.4 "},
        {" \t1.1.1.1 a#b\r\n999.1.1.1 x\n1.1.1.1 c\n2.2.2.2 a", "a=1.1.1.1 c=1.1.1.1 "},
        {"1.1.1.1 a\r2.2.2.2 b\rbad c\r3.3.3.3 d\n#\r4.4.4.4 e", "a=1.1.1.1 b=2.2.2.2 "},
        {"name\n\n1.1.1.1\n,", ""},
    };
    for (const auto& [text, expected] : cases) {
        DnsHosts hosts;
        ParseHostsText(text, hosts);
        EXPECT_EQ(HostsText(hosts), expected);
    }
}

TEST(HostsFile, MayBeMissingButNotHuge) {
    LoopWorld world;
    SampleFiles files;
    DnsHosts hosts;
    const FilePath path = files.Write("hosts", "1.1.1.1 a\n");
    EXPECT_TRUE(ParseHostsFile(path, hosts));
    EXPECT_EQ(HostsText(hosts), "a=1.1.1.1 ");
    // The table still holds `a` from the read before, so this also shows that it is cleared.
    EXPECT_TRUE(ParseHostsFile(files.Path("none"), hosts));
    EXPECT_EQ(HostsText(hosts), "");
    // One byte over the limit of 33554432.
    std::filesystem::resize_file(path.value(), (32 << 20) + 1);
    EXPECT_FALSE(ParseHostsFile(path, hosts));
}

TEST(SerialWorker, RequestsDuringARunMakeOneMore) {
    struct Worker : SerialWorker {
        void DoWork() override {
            // Nobody signals this semaphore, so the wait lasts its full second of simulated time.
            dulm::Semaphore().wait(1s);
            story += "work ";
        }
        void OnWorkFinished() override { story += "done "; }
        std::string story;
    };
    LoopWorld world;
    const auto worker = std::make_shared<Worker>();
    // The first request starts a run and the other three melt into a single second one. `done`
    // comes once, after the last run.
    for (int i = 0; i < 4; ++i) worker->WorkNow();
    world.run(10s);
    EXPECT_EQ(worker->story, "work work done ");
    worker->WorkNow();
    // The run that was already requested still does its work, but its `done` is held back, and the
    // request after `Cancel` does nothing.
    worker->Cancel();
    worker->WorkNow();
    world.run(10s);
    EXPECT_EQ(worker->story, "work work done work ");
}

TEST(ResolverState, IsConvertedOrRefused) {
    using State = struct __res_state;
    // The IPv6 server is reached through the extension's pointer at index 1, with port 54 to show
    // that ports are carried over.
    sockaddr_in6 second{.sin6_family = AF_INET6, .sin6_port = htons(54), .sin6_addr = in6addr_loopback};
    char domain[] = "a.test";
    State usual{};
    usual.options = RES_INIT | RES_RECURSE | RES_DEFNAMES | RES_DNSRCH | RES_ROTATE;
    usual.nscount = 2;
    usual.nsaddr_list[0] = {AF_INET, htons(53), {htonl(0x0A000001)}};
    usual._u._ext.nsaddrs[1] = &second;
    usual.dnsrch[0] = domain;
    usual.ndots = 3;
    usual.retrans = 5;
    usual.retry = 4;
    DnsConfig config;
    ASSERT_EQ(ConvertResolverState(usual, config), kResolverStateOk);
    std::string json;
    WriteValueAsJSON(config.ToLogValue(), json);
    EXPECT_EQ(json, R"({"append_to_multi_label_name":true,"attempts":4,"edns0":false,"nameservers":["10.0.0.1:53","[::1]:54"],"ndots":3,)"
                    R"("num_hosts":0,"rotate":true,"search":["a.test"],"timeout":5.0,"unhandled_options":false,"use_local_ipv6":false})");

    // Each case spoils one thing in a copy of the usual state. A count of 3 fails because just two
    // servers were filled in.
    const std::pair<void (*)(State&), ResolverStateResult> cases[] = {
        {[](State& state) { state.options &= ~RES_INIT; }, kResolverStateNotInitialized},
        {[](State& state) { state.nscount = 3; }, kBadNameServerAddress},
        {[](State& state) { state.nscount = 0; }, kNoNameServers},
        {[](State& state) { state.nsaddr_list[0].sin_addr = {}; }, kNullNameServerAddress},
        {[](State& state) { state.options &= ~RES_DNSRCH; }, kMissingResolverOptions},
        {[](State& state) { state.options |= RES_USEVC; }, kUnhandledResolverOptions},
    };
    for (const auto& [spoil, result] : cases) {
        State state = usual;
        spoil(state);
        EXPECT_EQ(ConvertResolverState(state, config), result);
        // Leans on the order of the enumerators: the two results about options are the ones from
        // `kMissingResolverOptions` upwards.
        EXPECT_EQ(config.unhandled_options, result >= kMissingResolverOptions);
    }
}

TEST(NameServers, AreClassified) {
    const std::pair<std::vector<std::string>, NameServerType> cases[] = {
        {{}, kNameServersNone},
        {{"192.0.2.53", "2001:db8::53"}, kNameServersOfMaker},
        {{"10.0.0.1", "172.31.0.1", "192.168.1.1", "169.254.1.1", "127.0.0.53", "fe80::1", "::1"}, kNameServersPrivate},
        {{"172.32.0.1", "2001:db8::1"}, kNameServersPublic},
        {{"10.0.0.1", "203.0.113.1", "10.0.0.2"}, kNameServersMixed},
    };
    for (const auto& [servers, type] : cases) EXPECT_EQ(ClassifyServers(AddressList::FromTexts(servers)), type);
}

TEST(DnsConfigService, ReportsWhatIsWholeAndWithdrawsWhatStaysStale) {
    // Says that watching works, so that real configurations are reported, and leaves reading to
    // the test.
    struct Service : DnsConfigService {
        bool StartWatch() override { return true; }
        void ReadAll() override {}
        using DnsConfigService::MarkConfigStale, DnsConfigService::MarkHostsStale, DnsConfigService::TakeConfig,
            DnsConfigService::TakeHosts;
    };
    LoopWorld world;
    Service service;
    std::vector<DnsConfig> reports;
    service.Start([&](const DnsConfig& config) { reports.push_back(config); });
    DnsConfig config{{.nameservers = AddressList::FromTexts({"10.0.0.1"})}};
    ParseHostsText("1.1.1.1 a", config.hosts);

    service.TakeConfig(config);
    EXPECT_TRUE(reports.empty());
    service.TakeHosts(config.hosts);
    // The hosts come back unchanged one millisecond before the timer would run out, so the first
    // report stands and no other follows.
    service.MarkHostsStale();
    world.run(149ms);
    service.TakeHosts(config.hosts);
    world.run(1s);
    EXPECT_EQ(reports, std::vector{config});

    service.MarkConfigStale();
    // One millisecond past the limit, so an empty report goes out. The hosts then go stale too,
    // and taking the settings alone isn't enough for a new report.
    world.run(151ms);
    service.MarkHostsStale();
    world.run(1s);
    service.TakeConfig(config);
    EXPECT_EQ(reports, (std::vector<DnsConfig>{config, {}}));
    // Nothing differs from the first report, yet it is sent again because the receiver was left
    // with an empty one.
    service.TakeHosts(config.hosts);
    EXPECT_EQ(reports, (std::vector<DnsConfig>{config, {}, config}));
}

TEST(DnsConfigService, OnAPhoneEachChangeIsReportedAsEmpty) {
    for (const ResolverStateResult result : {kResolverStateOk, kMissingResolverOptions, kNullNameServerAddress}) {
        LoopWorld world;
        SampleFiles files;
        DnsConfigServicePosix service(files.Write("hosts", "1.1.1.1 a"), [=](DnsSettings& settings) {
            settings.nameservers = AddressList::FromTexts({"10.0.0.1"});
            return result;
        });
        int reports = 0;
        service.Start([&](const DnsConfig& config) {
            EXPECT_EQ(config, DnsConfig());
            ++reports;
        });
        world.run(1s);
        // Settings and hosts each make a report when they first arrive. Where the settings are
        // refused, only the one for the hosts is left.
        EXPECT_EQ(std::exchange(reports, 0), result == kNullNameServerAddress ? 1 : 2);
        EXPECT_FALSE(service.has_noticed_change());
        // The file changes but parses to the same table, so it is read again without a report.
        files.Write("hosts", "1.1.1.1 a # the same");
        world.run(1s);
        EXPECT_EQ(reports, 0);
        files.Write("hosts", "1.1.1.1 b");
        world.run(1s);
        EXPECT_EQ(reports, 1);
        EXPECT_TRUE(service.has_noticed_change());
        // One start and one missing settings watch; the hosts watch adds no failure.
        EXPECT_EQ(RecordedSamples("AsyncDNS.WatchStatus"), (CountsByBucket{{0, 1}, {1, 1}}));
    }
}

}  // namespace
}  // namespace net
