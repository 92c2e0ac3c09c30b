#include <gtest/gtest.h>

#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/property_list.h"
#include "platform/system/network_settings.h"
#include "platform/url/server/http_server.h"
#include "simulator/services/location_service.h"
#include "simulator/services/static_files.h"
#include "simulator/services/testing/other_device.h"
#include "simulator/services/testing/reach.h"

namespace dulm::services {
namespace {

/// "200 bytes", or the code of the error.
template <class AnyWorld>
std::string fetch(AnyWorld& world, const std::string& address) {
    std::optional<std::string> outcome;
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(address));
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    const auto fetcher = BVKSessionFetcher::fetcherWithRequest(request);
    fetcher->beginFetchWithCompletionHandler([&](const std::optional<Data>& data, const NSError& error) {
        outcome = error ? std::to_string(error.code()) : "200 " + data->string();
    });
    world.runUntil([&] { return outcome.has_value(); }, 120s);
    return outcome.value_or("nothing");
}

TEST(Services, MisbehaveAsOftenAsTheyAreTold) {
    SimulatedWorld world;
    Services services;
    reach(services);
    services.get<StaticFiles>()->put("/a", "abcd");
    const std::pair<Fault::Kind, std::string> cases[] = {{Fault::Refuse, "503"},
                                                         {Fault::Ignore, "-1001"},
                                                         {Fault::Delay, "200 abcd"},
                                                         {Fault::Garble, "200 ab\xff<\x01"},
                                                         {Fault::LoseAnswer, "-1005"}};
    for (const auto& [kind, outcome] : cases) {
        services.get<StaticFiles>()->misbehave({.kind = kind});
        EXPECT_EQ(fetch(world, hosts::https(hosts::staticFiles, "/a")), outcome);
        EXPECT_EQ(fetch(world, hosts::https(hosts::staticFiles, "/a")), "200 abcd");
    }
    EXPECT_EQ(fetch(world, "https://reports.test/files"), R"(200 {"/a":8})") << "a refused or ignored request does nothing";
}

TEST(Services, KnowAfterARestartWhoseLocationsTheyKeep) {
    SimulatedWorld world;
    Services before, after;
    OtherDevice device(before, sampleUser());
    device.setReporting(true);
    device.setHistory(true);
    const auto kept = propertyListFromValue(before.get<LocationService>()->switches());
    ASSERT_TRUE(kept);
    after.get<LocationService>()->restore(*valueFromPropertyList(*kept));
    EXPECT_TRUE(after.get<LocationService>()->isReporting(sampleUser()));
    EXPECT_TRUE(after.get<LocationService>()->hasHistory(sampleUser()));
}

TEST(Services, AreReachedOverTLSOnlyByAPhoneThatTrustsTheirAuthority) {
    RealWorld world;
    Services services;
    services.get<StaticFiles>()->put("/a", "abcd");
    const auto authority = CertificateAuthority::fromKept(CertificateAuthority().kept());
    const HTTPServer server([&](const ServerRequest& request) { return services.answer(request); }, {.authority = authority});
    NetworkSettings::current().lead("test", 443, {"127.0.0.1", server.port()});

    EXPECT_EQ(fetch(world, hosts::https(hosts::staticFiles, "/a")), "-999") << "the fetcher calls it off";
    NetworkSettings::current().trustAuthority(authority->certificate());
    EXPECT_EQ(fetch(world, hosts::https(hosts::staticFiles, "/a")), "200 abcd");
    EXPECT_EQ(fetch(world, "https://nobody.test/a"), "404");
}

}  // namespace
}  // namespace dulm::services
