#include <gtest/gtest.h>

#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "messages/assistant/entry.proto.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/network_settings.h"
#include "platform/url/server/http_server.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/assistant_service.h"
#include "simulator/services/location_service.h"
#include "simulator/services/static_files.h"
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

/// A process of the services, killed as soon as they have answered.
void serveAndBeKilled(SimulatedWorld& world, const std::function<void(Services&)>& hear) {
    const std::string home = NSFileManager::defaultManager().homeFolder();
    const auto process = Process::launch(world.engine, "services", [&] {
        NSFileManager::defaultManager().setHomeFolder(home);
        Services services(&NSUserDefaults::standardUserDefaults());
        hear(services);
        Process::current().kill();
    });
    world.run(1s);
}

void ask(Services& services, const char* scope, const char* path, std::string body) {
    const std::string token = services.get<AccountsService>()->accessTokenFor(sampleUser(), hosts::https(hosts::apis, scope));
    const ServerAnswer answer = services.answer({.method = "POST",
                                                 .target = path,
                                                 .fields = {{"Content-Type", "application/json"}, {"Authorization", "Bearer " + token}},
                                                 .body = std::move(body),
                                                 .host = hosts::apis,
                                                 .isSecure = true});
    EXPECT_EQ(answer.status, 200) << answer.body;
}

std::shared_ptr<HXBRequestPayload> questionForAssistant() {
    const auto payload = make<HXBRequestPayload>();
    payload->clientDescription()->setSessionId("today");
    payload->sensorSignals()->setLocale("en_US");
    payload->configurationQuery()->setTarnwellConfiguration(make<HXBTarnwellConfiguration>());
    return payload;
}

std::string homeTeamAndNoWeather() {
    const auto payload = questionForAssistant();
    const auto move = make<HXBExecutedUserAction>();
    move->action()->setType(HXBAction_Type::EditPlace);
    move->editedPlace()->setAlias(HXBLocation_Alias::Home);
    move->editedPlace()->setAddress("8 Clockmaker Lane");
    payload->actionsQuery()->executedUserActionArray().add(move);
    const auto settings = payload->configurationQuery()->tarnwellConfiguration();
    const auto team = make<HXBTarnwellConfiguration_Sports_SportTeamPlayer>();
    team->setTeam("Oakhollow Owls");
    settings->sports()->sportTeamPlayerArray().add(team);
    const auto weather = make<HXBTarnwellConfiguration_Setting>();
    weather->setKey(kJEUPrefQuembaVeyWeather);
    weather->setBoolValue(false);
    settings->settingArray().add(weather);
    payload->configurationQuery()->setOptInToTarnwell(true);
    return payload->data().string();
}

constexpr const char *assistantScope = "/auth/quembavey", *assistantPath = "/tarnwell/v1/request";

TEST(Services, KnowWhatAccountsHaveToldThoseThatWereKilledRightAfterTheirAnswer) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        SimulatedWorld world(seed);
        Value told;
        serveAndBeKilled(world, [&](Services& services) {
            ask(services, assistantScope, assistantPath, homeTeamAndNoWeather());
            told = services.get<AssistantService>()->report()[sampleUser().id];
            ask(services, "/auth/userlocation.reporting", "/rpc",
                R"({"jsonrpc": "2.0", "id": "1", "apiVersion": "v1", "method": "userlocation.settings.setapisettings", "params": {
                "deviceTag": 7, "devicePrettyName": "phone", "nlpVersion": 1, "platform": "Phone/1/2/3/4", "countryCode": "us",
                "reportingSource": "phone", "historySource": "phone",
                "settings": {"reportingEnabled": true, "historyEnabled": true, "lastModifiedTimestampMs": 9223372036854775807}}})");
        });
        serveAndBeKilled(world, [&](Services& services) {
            EXPECT_EQ(told["home"], "8 Clockmaker Lane");
            EXPECT_EQ(services.get<AssistantService>()->report()[sampleUser().id], told);
            EXPECT_TRUE(services.get<LocationService>()->isReporting(sampleUser()));
            EXPECT_TRUE(services.get<LocationService>()->hasHistory(sampleUser()));
        });
    }
}

TEST(Services, TakeAMemoryFromBeforeTheyKeptAllAndADamagedOne) {
    SimulatedWorld world;
    const Dictionary damaged{{"isOptedIn", false}, {"settings", Data("\xff")}, {"places", Data("\xff")}};
    const Value oddities[] = {{}, "odd", Dictionary{{sampleUser().id, 1}}, Dictionary{{sampleUser().id, damaged}}};
    world.expectComplaint("An exception");
    for (const Value& assistants : oddities) {
        serveAndBeKilled(world, [&](Services&) {
            auto& memory = NSUserDefaults::standardUserDefaults();
            memory.setObject(assistants, "assistant");
            memory.setObject(Dictionary{{sampleUser().email, Dictionary{{"history", true}, {"reporting", Array{7}}, {"changed", 5}}}},
                             "LocationSwitches");
            memory.synchronize();
        });
        serveAndBeKilled(world, [&](Services& services) {
            EXPECT_TRUE(services.get<LocationService>()->isReporting(sampleUser()));
            ask(services, assistantScope, assistantPath, questionForAssistant()->data().string());
            EXPECT_TRUE(services.get<AssistantService>()->isOptedIn(sampleUser())) << "whoever asks has said yes before";
        });
    }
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
