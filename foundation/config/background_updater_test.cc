#include "foundation/config/background_updater.h"

#include <gmock/gmock.h>

#include "foundation/config/flags.h"
#include "foundation/config/resource_version.h"
#include "foundation/config/testing/config_maker.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

struct Phone : SimulatedWorld {
    ConfigFolder resources;
    std::shared_ptr<ConfigMaker> maker = make<ConfigMaker>(resources);
    std::shared_ptr<RecordedLog> log = RecordedLog::install();
    std::shared_ptr<VRNReachability> network = make<VRNReachability>();
    std::shared_ptr<XNConfigBackgroundUpdater> updater;

    void startUpdates() {
        network->start();
        updater = make<XNConfigBackgroundUpdater>(make<XNResourceSignatureStoreDescriptor>("manifest.plist"), network, maker->fetch());
        updater->start();
        run(10s);
    }
    std::vector<std::string> fetched() { return std::exchange(maker->fetched, {}); }
};

TEST(ConfigUpdates, ChangeTheRunningProgramOnceEach) {
    Phone phone;
    phone.resources.add("Flags.plist", {{"locationIsFreshAge", 100}, {"wqtOverrides", Dictionary{{"A", "1"}, {"B", "2"}}}});
    int told = 0;
    const auto owner = BXRUpdatableResource::updatableResourceFromFile("Flags.plist", [&](auto&) { ++told; });
    EXPECT_EQ(BXRFlags::flags().locationIsFreshAge(), 100);

    phone.maker->publish("Flags.plist", "1.02", {{"isWqtEnabled", false}, {"wqtOverrides", Dictionary{{"B", "3"}}}});
    phone.startUpdates();
    EXPECT_THAT(phone.fetched(), ElementsAre("manifest.plist", "ANY/Flags.plist"));
    EXPECT_FALSE(BXRFlags::flags().isWqtEnabled());
    EXPECT_EQ(BXRFlags::flags().wqtOverrides(), (Dictionary{{"A", "1"}, {"B", "3"}}));
    EXPECT_EQ(told, 2);
    EXPECT_THAT(phone.log->lines(), IsEmpty());

    // Whoever loads the file later, as after a restart, finds the new one.
    EXPECT_EQ(make<XNUpdatableResource>("Flags.plist")->resourceData().at("isWqtEnabled"), Value(false));

    phone.run(7200s);  // nothing new: only the manifest is fetched
    EXPECT_THAT(phone.fetched(), ElementsAre("manifest.plist"));
    phone.maker->publish("Flags.plist", "1.10", {{"isWqtEnabled", true}});
    PhoneNetwork::current().setFlags(0);
    phone.run(1s);
    EXPECT_THAT(phone.fetched(), IsEmpty());
    PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
    phone.run(1s);
    EXPECT_THAT(phone.fetched(), ElementsAre("manifest.plist", "ANY/Flags.plist"));
    EXPECT_TRUE(BXRFlags::flags().isWqtEnabled());
    EXPECT_EQ(told, 3);

    phone.updater->stop();
    phone.run(7200s * 2);
    EXPECT_THAT(phone.fetched(), IsEmpty());
}

TEST(ConfigUpdates, FetchADamagedCopyAgain) {
    Phone phone;
    phone.maker->publish("Flags.plist", "1", {{"isWqtEnabled", false}});
    phone.startUpdates();
    const auto copy = phone.updater->resourceManifest()->descriptorForResource("Flags.plist", "en_US")->updateResourcePath();
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data("damaged"), copy));
    EXPECT_TRUE(BXRFlags::flags().isWqtEnabled());  // read only now
    phone.run(7200s);
    EXPECT_FALSE(BXRFlags::flags().isWqtEnabled());
}

TEST(ConfigUpdates, ChangeNothingWithoutTheMakersSignature) {
    const Dictionary forged{{"isWqtEnabled", false}};
    const std::pair<const char*, std::function<void(ConfigMaker&)>> cases[] = {
        {"another file than the signed one",
         [&](auto& maker) { maker.files["ANY/Flags.plist"] = propertyListFromValue(forged)->string() + " "; }},
        {"no signature",
         [&](auto& maker) {
             maker.manifest["Flags.plist"] = Dictionary{{"ANY", Dictionary{{"version", "2"}}}};
             maker.publishManifest();
         }},
        {"a changed manifest", [&](auto& maker) { maker.files["manifest.plist"][9] ^= 1; }},
        {"hardly a manifest", [&](auto& maker) { maker.files["manifest.plist"] = "short"; }},
        {"another maker", [&](auto&) { make<ConfigMaker>(ConfigFolder()); }},  // it replaces the certificate
    };
    for (auto& [what, spoil] : cases) {
        SCOPED_TRACE(what);
        Phone phone;
        phone.maker->publish("Flags.plist", "2", forged);
        spoil(*phone.maker);
        phone.startUpdates();
        EXPECT_THAT(phone.log->lines(), ElementsAre(HasSubstr("but the signature validation failed!!")));
        EXPECT_TRUE(BXRFlags::flags().isWqtEnabled());
        EXPECT_THAT(make<XNUpdatableResource>("Flags.plist")->resourceData(), IsEmpty());
    }
}

TEST(ConfigUpdates, TellOfFailuresButNotOfMissingFiles) {
    Phone phone;
    phone.startUpdates();
    EXPECT_THAT(phone.log->lines(), IsEmpty());  // there is no manifest
    phone.maker->failure = NSError("NSURLErrorDomain", -1005);
    phone.run(7200s);
    EXPECT_THAT(phone.log->lines(), ElementsAre(HasSubstr("There was an error downloading config file manifest.plist from https://")));
}

TEST(ConfigUpdates, TakeTheFileForTheUsersLanguage) {
    Phone phone;
    currentRegion() = Region{.locale = "de_CH", .languages = {"de"}};
    phone.maker->publish("Flags.plist", "1", {{"clientName", "for all"}});
    phone.maker->publish("Flags.plist", "1", {{"clientName", "for German"}}, "de");
    phone.startUpdates();
    EXPECT_EQ(BXRFlags::flags().clientName(), "for German");
    phone.maker->publish("Flags.plist", "2", {{"clientName", "for the Swiss"}}, "de_CH");
    phone.run(7200s);
    EXPECT_EQ(BXRFlags::flags().clientName(), "for the Swiss");

    // Another application version or language: fetched again, though the version is the same.
    const auto file = phone.updater->resourceManifest()->descriptorForResource("Flags.plist", "de_CH");
    EXPECT_FALSE(file->shouldCheckForUpdate());
    file->setLocalResourceApplicationVersion("0.9");
    EXPECT_TRUE(file->shouldCheckForUpdate());
    file->setLocalResourceApplicationVersion(file->applicationVersion);
    file->setLocalResourceLocale("fr_CH");
    EXPECT_TRUE(file->shouldCheckForUpdate());
    EXPECT_EQ(phone.updater->resourceManifest()->descriptorForResource("../Flags.plist", "de"), nullptr);
}

TEST(ConfigUpdates, FindTheCopyOfTheUsersLocaleFirst) {
    Phone phone;
    auto version = [] { return make<XNUpdatableResource>("Some.plist")->resourceData(); };
    EXPECT_THAT(version(), IsEmpty());
    for (const char* folder : {"qv-config", "qv-config/ANY", "qv-config/en_US"}) {
        phone.resources.add("Some.plist", {{"from", folder}}, folder);
        EXPECT_EQ(version(), (Dictionary{{"from", folder}}));
    }
}

TEST(ConfigUpdates, CompareVersions) {
    EXPECT_EQ(stringByNormalizingVersion(" 1.02a.3 "), "1.2.3");
    EXPECT_EQ(stringByNormalizingVersion("1..2"), "1.0.2");
    const std::tuple<const char*, std::optional<std::string>, bool> cases[] = {
        {"2.0", "1.9.9", true}, {"1.0", "1.0", false}, {"1.0.0", "1.0", true}, {"1.0", "1.0.1", false},
        {"1.0", {}, true},      {"10", "9", true},     {"1.2", "1.02", false},
    };
    for (auto& [version, other, newer] : cases) EXPECT_EQ(isNewerVersionThan(version, other), newer) << version;
}

}  // namespace
}  // namespace dulm
