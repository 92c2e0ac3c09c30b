#include <gmock/gmock.h>

#include "feedback/crash/controller.h"
#include "feedback/crash/multipart_upload.h"
#include "foundation/config/reachability.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/security.h"
#include "simulator/services/crash_service.h"
#include "simulator/services/testing/reach.h"

namespace dulm {
namespace {

using services::Parameters;
using testing::ElementsAre;
using testing::IsEmpty;

const std::string serverURL = "https://crash.quemba.test/crash/report";

struct CrashUpload : testing::Test {
    services::Services services;
    SimulatedWorld world;
    ScriptedServer& network = reach(services);
    NSFileManager& files = NSFileManager::defaultManager();
    const std::string folder = files.cachesFolder() + "/Shunwick";
    QuembaShunwickController& controller = QuembaShunwickController::sharedInstance();
    const Dictionary configuration{{"CFBundleName", "a"}, {"CFBundleVersion", "1"}, {"ShunwickURL", serverURL}};
    const ShunwickRef reporter = ShunwickCreate(configuration);

    void leaveReport(const std::string& id, Parameters config = {}, const std::string& minidump = "MDMP") {
        config.merge(Parameters{{"MinidumpDir", folder},
                                {"MinidumpID", id},
                                {"ShunwickURL", serverURL},
                                {"ShunwickProduct", "P"},
                                {"ShunwickVersion", "2"},
                                {"ShunwickProcStartTime", "98"},
                                {"ShunwickProcessUpTime", "2000"},
                                {"ShunwickProcessCrashTime", "100"},
                                {"ShunwickServerParameterPrefix_[Experiment] \"x\"", "YES"}});
        std::string text;
        for (const auto& [key, value] : config) text += format("%@\n%d\n%@\n", key, value.size(), value);
        ASSERT_TRUE(files.write(Data(text), folder + "/Config-" + id));
        ASSERT_TRUE(files.write(Data(minidump), folder + "/" + id + ".dmp"));
    }
    void uploadNext() {
        Process::current().global->async([this] { ShunwickUploadNextReportWithParameters(reporter, {{"extra", "1"}}); });
        world.run(20s);
    }
    std::vector<std::string> takeFiles() {
        const auto names = *files.list(folder);
        for (const auto& name : names) std::ignore = files.remove(folder + "/" + name);
        return names;
    }
    std::vector<services::CrashService::Crash> crashes() { return services.get<services::CrashService>()->crashes; }
};

TEST_F(CrashUpload, TheFormIsTheseBytes) {
    const std::string path = files.temporaryFolder() + "/request";
    quemba_shunwick::HTTPMultipartUpload upload(NSURL::fileURL(path));
    upload.parameters = {{"a b", "1"}};
    upload.addFileContents(Data("DUMP"), "file");
    ASSERT_TRUE(upload.send());
    EXPECT_THAT(upload.multipartBoundary, testing::MatchesRegex("-{27}[0-9A-F]{16}"));
    EXPECT_EQ(replaceAll(files.read(path)->string(), upload.multipartBoundary, "B"),
              "--B\r\nContent-Disposition: form-data; name=\"a%20b\"\r\n\r\n1\r\n"
              "--B\r\nContent-Disposition: form-data; name=\"file\"; filename=\"minidump.dmp\"\r\n"
              "Content-Type: application/octet-stream\r\n\r\nDUMP\r\n--B--\r\n");
}

TEST_F(CrashUpload, SpeaksEachServersDialect) {
    const auto fieldsFor = [&](const std::string& server) {
        leaveReport("A", {{"ShunwickServerType", server}});
        uploadNext();
        Parameters fields;
        for (const auto& piece : split(network.heard().back().request.body, "form-data; name=\""))
            if (const auto lines = split(piece, "\r\n"); lines.size() == 5 && lines[1].empty()) fields[trim(lines[0], "\"")] = lines[2];
        EXPECT_EQ(fields.erase("extra") + fields.erase("%5BExperiment%5D%20%22x%22"), 2U);
        return fields;
    };
    const Parameters usual = fieldsFor("");
    const auto guid = NSUserDefaults::standardUserDefaults().stringForKey("clientid");
    ASSERT_TRUE(guid);
    EXPECT_EQ(usual, (Parameters{{"prod", "P"}, {"ver", "2"}, {"ptime", "2000"}, {"guid", *guid}}));
    EXPECT_EQ(fieldsFor("quemba"), usual);
    EXPECT_EQ(fieldsFor("alternate"), (Parameters{{"ProductName", "P"}, {"Version", "2"}, {"CrashTime", "100"}, {"StartupTime", "98"}}));
    EXPECT_EQ(fieldsFor("another"), Parameters{});
}

TEST_F(CrashUpload, TheAnswerIsLoggedAndTheDumpGoesOnceTheServerHasIt) {
    const auto digestOf = [](const std::string& text) { return std::pair(ServerAnswer{.body = text}, lowercaseHex(sha1(text))); };
    const std::pair<ServerAnswer, std::string> cases[] = {
        {{.body = " abc\n"}, "abc"},
        {{.body = ""}, ""},
        {{.status = 500, .body = "abc"}, "ERR"},
        {{.hangsUp = true}, "ERR"},
        {{.neverAnswers = true}, "ERR"},
        digestOf("../outside"),
        digestOf("two\nlines"),
        digestOf(std::string(129, 'x')),
    };
    for (const auto& [answer, id] : cases) {
        network.on(serverURL, [answer = answer](auto&) { return answer; });
        leaveReport("A");
        const auto now = std::llround(Date::now().since1970());
        uploadNext();
        EXPECT_EQ(files.read(folder + "/uploads.log").valueOr({}).string(), id == "ERR" ? "" : format("%d,%@\n", now, id));
        std::ignore = files.remove(folder + "/uploads.log");
        EXPECT_THAT(takeFiles(), id == "ERR" ? std::vector<std::string>{"ERR.dmp"} : std::vector<std::string>());
    }
}

TEST_F(CrashUpload, DumpsThatNoReportNamesAnyMoreStayForADay) {
    const auto filesAfterAStart = [&] {
        ShunwickRelease(ShunwickCreate(configuration));
        return *files.list(folder);
    };
    leaveReport("waiting");
    ASSERT_TRUE(files.write(Data("MDMP"), folder + "/half.dmp"));
    world.run(25h);
    EXPECT_THAT(filesAfterAStart(), ElementsAre("Config-waiting", "half.dmp", "waiting.dmp"));
    uploadNext();
    ASSERT_TRUE(files.write(Data("MDMP"), folder + "/new.dmp"));
    EXPECT_THAT(filesAfterAStart(), ElementsAre("new.dmp", "uploads.log"));
}

TEST_F(CrashUpload, DropsADumpThatIsEmptyOrTooLarge) {
    for (const size_t size : {0, 2'097'153}) {
        leaveReport("A", {}, std::string(size, 'M'));
        uploadNext();
        EXPECT_THAT(takeFiles(), IsEmpty());
    }
    EXPECT_THAT(network.heard(), IsEmpty());
    leaveReport("A", {}, "MDMP" + std::string(2'097'148, '\0'));
    uploadNext();
    EXPECT_EQ(crashes().at(0).minidump.size(), 2'097'152U);
}

TEST_F(CrashUpload, ADamagedConfigurationTouchesNothingOutsideTheFolder) {
    const std::string outside = files.cachesFolder() + "/other.dmp";
    ASSERT_TRUE(files.write(Data("MDMP of somebody else"), outside));
    leaveReport("A", {{"MinidumpID", "../other"}});
    leaveReport("B", {{"MinidumpID", "other"}, {"MinidumpDir", files.cachesFolder()}});
    leaveReport("C", {{"ShunwickURL", NSURL::fileURL(outside).absoluteString()}});
    ASSERT_TRUE(files.write(Data("\xff\xfe"), folder + "/Config-D"));
    for (int count = 4; count > 0; --count) {
        EXPECT_EQ(ShunwickGetCrashReportCount(reporter), count);
        uploadNext();
    }
    EXPECT_EQ(files.read(outside)->string(), "MDMP of somebody else");
    for (const auto& crash : crashes()) EXPECT_EQ(crash.minidump, "MDMP");
}

TEST_F(CrashUpload, AReportThatCantBeReadNowHoldsNoOtherBackAndIsSentLater) {
    for (const char* name : {"/Config-B", "/B.dmp"}) {
        const auto before = crashes().size();
        leaveReport("A");
        leaveReport("B");
        const std::string file = folder + name, elsewhere = files.temporaryFolder() + "/B";
        ASSERT_TRUE(files.move(file, elsewhere) && files.makeFolder(file));  // no program can read a folder
        for (int tries = 0; tries < 2; ++tries) {
            uploadNext();
            EXPECT_EQ(crashes().size(), before + 1) << name;
            EXPECT_EQ(ShunwickGetCrashReportCount(reporter), 1) << name;
        }
        ASSERT_TRUE(files.remove(file) && files.move(elsewhere, file));
        uploadNext();
        EXPECT_EQ(crashes().size(), before + 2) << name;
    }
}

TEST_F(CrashUpload, NeedsProductVersionAndURLAsTexts) {
    const Dictionary whole{{"ShunwickProduct", "P"}, {"ShunwickVersion", ""}, {"CFBundleVersion", "1"}, {"ShunwickURL", serverURL}};
    EXPECT_TRUE(ShunwickCreate(whole));
    for (const char* key : {"ShunwickProduct", "CFBundleVersion", "ShunwickURL"}) {
        for (const Value& wrong : {Value(), Value(""), Value(5)}) {
            Dictionary configuration = whole;
            configuration[key] = wrong;
            EXPECT_FALSE(ShunwickCreate(configuration)) << key;
        }
    }
}

TEST_F(CrashUpload, TheControllerSendsOneReportAnIntervalWhileUploadsAreOn) {
    for (const char* id : {"A", "B", "C", "D"}) leaveReport(id);
    controller.updateConfiguration({{"ShunwickReportInterval", "120"}});
    controller.setParametersToAddAtUploadTime({{"when", "late"}});
    controller.start(false);
    world.run(1h);
    EXPECT_THAT(crashes(), IsEmpty());

    controller.setUploadingEnabled(true);
    for (const size_t expected : {1, 1, 2, 2, 3}) {
        world.run(expected == 3 ? 20s : 59s);
        EXPECT_EQ(crashes().size(), expected);
    }
    EXPECT_EQ(crashes()[0].fields["when"], "late");
    controller.setUploadingEnabled(false);
    world.run(1h);
    EXPECT_EQ(ShunwickGetCrashReportCount(reporter), 1);
}

TEST_F(CrashUpload, AReportWaitsForANetwork) {
    const auto monitor = make<VRNReachability>();
    monitor->start();
    PhoneNetwork::current().setFlags(0);
    leaveReport("A");
    controller.start(false);
    controller.setUploadingEnabled(true);
    world.run(5h);
    EXPECT_EQ(ShunwickGetCrashReportCount(reporter), 1);
    PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
    world.run(20s);
    EXPECT_EQ(crashes().size(), 1U);
}

TEST_F(CrashUpload, TheDelayCountsFromTheLastUploadToTheSecond) {
    const auto delayAfter = [&](double seconds) {
        NSUserDefaults::standardUserDefaults().setObject(Date::now().sinceReferenceDate() - seconds, "com.quemba.Shunwick.LastSubmission");
        std::optional<int> told;
        controller.getNextReportConfigurationOrSendDelay([&](auto&, int delay) { told = delay; });
        world.run(1s);
        return told;
    };
    controller.setUploadInterval(30);
    controller.start(true);
    EXPECT_EQ(delayAfter(40), -1);
    controller.setUploadingEnabled(true);
    EXPECT_EQ(delayAfter(10), 20);
    EXPECT_EQ(delayAfter(11), 19);
    EXPECT_EQ(delayAfter(40), 0);
    EXPECT_EQ(delayAfter(-86'400), 0) << "the clock was set back";
    controller.stop();
    controller.setUploadInterval(-5);
    controller.start(true);
    EXPECT_EQ(delayAfter(40), -1);
}

TEST_F(CrashUpload, TheControllerRefusesCallsInTheWrongState) {
    const auto raises = [](const char* text) { return testing::ThrowsMessage<NSException>(testing::HasSubstr(text)); };
    EXPECT_THAT([&] { controller.addUploadParameter("v", "k"); },
                raises("The controller must be started before addUploadParameter is called"));
    controller.start(true);
    EXPECT_THAT([&] { controller.useStagingServer(true); }, raises("The controller must not be started when setUploadingURL is called"));
}

}  // namespace
}  // namespace dulm
