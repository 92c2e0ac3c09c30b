/*
 * Runs a real updater with fetchConfigFile against an HTTP server on this machine, which serves
 * what ConfigMaker holds. A test may change those files before it starts the updater; it then
 * waits for a flag, a log line or a check date to show that the fetch is over.
 */
#include "fetcher/config_fetch.h"

#include <gmock/gmock.h>

#include "foundation/config/flags.h"
#include "foundation/config/testing/config_maker.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/url/server/http_server.h"

namespace dulm {
namespace {

/// The updater's server, on this machine.
struct Phone : RealWorld {
    Phone() {
        maker->publish("Flags.plist", "2", {{"clientName", "fetched"}});
        // Only the path of the updater's address is kept and put on the local server, so the log
        // still names the original address.
        updater = make<XNConfigBackgroundUpdater>(
            make<XNResourceSignatureStoreDescriptor>("manifest.plist"), make<VRNReachability>(),
            [this](const std::string& url, auto completion) { fetchConfigFile(server.url(NSURL::fromString(url).path()), completion); });
    }
    // The order matters: members are destroyed from last to first, so the server stops before the
    // maker whose files it reads is gone.
    ConfigFolder resources;
    std::shared_ptr<ConfigMaker> maker = make<ConfigMaker>(resources);
    std::shared_ptr<RecordedLog> log = RecordedLog::install();
    HTTPServer server{[this](const ServerRequest& request) {
        const auto file = maker->files.find(ConfigMaker::pathBelowFolder(request.target));
        return file == maker->files.end() ? ServerAnswer{.status = 404} : ServerAnswer{.body = file->second};
    }};
    std::shared_ptr<XNConfigBackgroundUpdater> updater;
};

TEST(ConfigFetch, ChangesAFlagInTheRunningProgram) {
    Phone phone;
    EXPECT_EQ(BXRFlags::flags().clientName(), "radararizureror");
    phone.updater->start();
    EXPECT_TRUE(phone.runUntil([] { return BXRFlags::flags().clientName() == "fetched"; }));
    phone.updater->stop();
}

TEST(ConfigFetch, ChangesNothingWithAWrongSignature) {
    Phone phone;
    // One more space changes the file but not its signature.
    phone.maker->files["ANY/Flags.plist"] += " ";
    phone.updater->start();
    EXPECT_TRUE(phone.runUntil([&] { return !phone.log->lines().empty(); }));
    EXPECT_THAT(phone.log->lines(), testing::ElementsAre(testing::HasSubstr("Flags.plist from https://static.quemba.test/")));
    EXPECT_EQ(BXRFlags::flags().clientName(), "radararizureror");
    phone.updater->stop();
}

TEST(ConfigFetch, SaysNothingOfAMissingManifest) {
    Phone phone;
    phone.maker->files.clear();
    phone.updater->start();
    // No log line is expected, so the date of the check is the sign that the updater is done.
    EXPECT_TRUE(phone.runUntil([&] { return phone.updater->resourceManifest()->descriptor()->lastUpdateCheck().has_value(); }));
    EXPECT_TRUE(phone.log->lines().empty());
    phone.updater->stop();
}

}  // namespace
}  // namespace dulm
