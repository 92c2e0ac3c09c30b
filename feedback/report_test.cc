/*
 * Tests what a feedback report puts into its message, and what it holds back. Each test runs in a
 * simulated world whose device, user, system log and clock it can set. Most of them pass the
 * message through its serialized form and check what a receiver would read. Since the report reads
 * the device and the log in its constructor, those are set up before it is made, while switches
 * and policies may change up to the export.
 */
#include "feedback/report.h"

#include <gmock/gmock.h>

#include "messages/feedback/common.proto.h"
#include "messages/feedback/image_data.proto.h"
#include "messages/feedback/math.proto.h"
#include "messages/feedback/mobile_common.proto.h"
#include "messages/feedback/web.proto.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/phone_user.h"
#include "platform/system/system_log.h"

namespace dulm {
namespace {

struct FeedbackReport : testing::Test {
    SimulatedWorld world;

    // A report with a value for each switch to hold back, and the switches set so that all of it
    // may leave. Tests turn off one thing at a time from here.
    static std::shared_ptr<FKFeedbackReport> fullReport() {
        // Has to come before the report is made, which reads the battery just once.
        UIDevice::current().batteryMonitoringEnabled = true;
        UIDevice::current().setBattery(0.5, UIDeviceBatteryStateCharging);
        auto report = make<FKFeedbackReport>();
        report->userEmail = "ada@zirpo.test";
        report->logContents = "a line";
        // 8 by 4 pixels at scale 2, which makes 4 by 2 points.
        report->screenshot = make<UIImage>(std::make_shared<Bitmap>(8, 4), 2);
        report->shouldIncludeAccountInformation = report->shouldIncludeScreenshot = true;
        report->setShouldIncludeSystemData(true);
        return report;
    }
    // Serializes and parses again, so a field that gets lost or spoiled on the way shows up too.
    static std::shared_ptr<UFMMobileBugReport> sent(const FKFeedbackReport& report) {
        return parseFromData<UFMMobileBugReport>(report.exportProto()->data());
    }
};

// Pins the wire format byte by byte, so a changed field number, type or order fails here even when
// writing and reading still agree with each other.
TEST_F(FeedbackReport, IsTheseBytes) {
    UIDevice::current().machine = "A1";
    const auto report = make<FKFeedbackReport>();
    // The fraction is there to show that it is dropped and not rounded up.
    report->timestamp = Date::since1970(1'400'000'000.9);
    report->userDescription = "Hi";
    report->categoryTag = "t";
    // Taken from the message itself, because the language depends on the locale of the run.
    const std::string language = report->exportProto()->commonData()->uiLanguage();
    // Tag, length, bytes: 12 is field 2 as text, 02 its length, and 48 69 is "Hi".
    const std::string common = "12024869" + format("32%02x", language.size()) + lowercaseHex(language);
    const std::string system = "0a09" + std::string("0900b080f645010000");  // 1,400,000,000,000 in eight bytes
    const std::string package = "12210a0f" + lowercaseHex("com.quemba.dulm") + "12001a0464756c6d2a06" + lowercaseHex("1.6.10");
    const std::string build = "1a140a014112001a00220241312a0241313a03382e34";
    const std::string mobile = system + package + build + "4a03320174";
    // The lengths are printed as one byte, which holds up to 127. The mobile part has 73: 11 for
    // the system, 35 for the package, 22 for the build and 5 for the category tag. The final 2001
    // is field 4 with the value 1, the kind of system.
    EXPECT_EQ(lowercaseHex(report->exportProto()->data().view()),
              format("0a%02x%@12%02x%@2001", common.size() / 2, common, mobile.size() / 2, mobile));
}

TEST_F(FeedbackReport, ExportsWhatIsSwitchedOn) {
    const auto report = fullReport();
    const auto message = sent(*report);
    EXPECT_TRUE(message->isInitialized());
    EXPECT_EQ(message->commonData()->userEmail(), "ada@zirpo.test");
    EXPECT_EQ(message->mobileData()->systemData()->systemLog(), "a line");
    EXPECT_EQ(message->mobileData()->batteryData()->batteryLevel(), 0.5);
    EXPECT_EQ(message->mobileData()->batteryData()->batteryState(), UFMBatteryData_BatteryState::Charging);
    const auto image = message->mobileData()->userInitiatedFeedbackData()->screenshot();
    // The content is compared as base64, the form in which the export writes it.
    EXPECT_EQ(image->content().string(), base64FromBytes(report->screenshot->pngRepresentation()->view()));
    EXPECT_EQ(image->imageDimension()->width(), 4);
    EXPECT_EQ(image->imageDimension()->height(), 2);
}

TEST_F(FeedbackReport, EachSwitchKeepsItsOwnThingsOnThePhone) {
    using Present = std::array<bool, 4>;  // e-mail, screenshot, log, battery
    const std::pair<std::function<void(FKFeedbackReport&)>, Present> cases[] = {
        {[](auto& report) { report.shouldIncludeAccountInformation = false; }, {false, true, true, true}},
        {[](auto& report) { report.shouldIncludeScreenshot = false; }, {true, false, true, true}},
        {[](auto& report) { report.setShouldIncludeSystemData(false); }, {true, true, false, false}},
        {[](auto& report) { report.systemDataDisabled = true; }, {true, true, false, false}},
    };
    for (const auto& [change, expected] : cases) {
        // A fresh report for each case, so that the change of one doesn't carry over into the
        // next.
        const auto report = fullReport();
        change(*report);
        const auto message = sent(*report);
        const auto mobile = message->mobileData();
        // The extra parentheses keep the macro from taking the commas inside the braces for
        // separators of its arguments.
        EXPECT_EQ((Present{message->commonData()->hasUserEmail(), mobile->userInitiatedFeedbackData()->hasScreenshot(),
                           mobile->systemData()->hasSystemLog(), mobile->hasBatteryData()}),
                  expected);
    }
}

TEST_F(FeedbackReport, ItsLogNamesTheSendersAccountAtMost) {
    PhoneUser::current().becomes("104729003571200416001");
    const auto report = fullReport();
    // Both accounts have 21 digits, the least that counts as one; the timestamp has 10 and must
    // survive in both exports.
    report->logContents = "[1420070400] 104729003571200416001 after 117650928840315772002";
    // Exports anew on each call, so the second check sees the changed switch on the same report.
    const auto log = [&] { return sent(*report)->mobileData()->systemData()->systemLog(); };
    EXPECT_EQ(log(), "[1420070400] 104729003571200416001 after (an account)");
    report->shouldIncludeAccountInformation = false;
    EXPECT_EQ(log(), "[1420070400] (an account) after (an account)");
}

TEST_F(FeedbackReport, SaysNothingOfABatteryThatIsNotMonitored) {
    const auto report = make<FKFeedbackReport>();
    // With the switch on, the unknown level is the one reason left for the battery to be missing.
    report->setShouldIncludeSystemData(true);
    EXPECT_FALSE(sent(*report)->mobileData()->hasBatteryData());
}

TEST_F(FeedbackReport, PoliciesActOnTheExportAlone) {
    const auto report = make<FKFeedbackReport>();
    for (const char* key : {"allowed", "secret", "unnamed"}) {
        report->setProductSpecificValue("v", key);
        report->setProductSpecificBinaryData(Data("bytes"), key, "text/plain");
    }
    // Replaces the data without naming a type, which must also drop the earlier "text/plain".
    report->setProductSpecificBinaryData(Data("other"), "unnamed");
    // "absent" is a policy for a key that the report doesn't have, and must do no harm.
    report->productSpecificDataExportPolicy = {{"allowed", true}, {"secret", false}, {"absent", false}};
    report->productSpecificBinaryDataExportPolicy = {{"secret", false}};

    const auto message = sent(*report);
    std::vector<std::string> exported;
    for (auto&& value : message->commonData()->productSpecificDataArray()) exported.push_back(value->key());
    for (auto&& file : message->mobileData()->userInitiatedFeedbackData()->productSpecificBinaryDataArray())
        exported.push_back(file->name() + " " + file->data_p().string() + " " + file->mimeType());
    // Values come first, then files, each in the order of their keys, since both are kept in a
    // std::map. The last entry ends in a space because its type is empty.
    EXPECT_THAT(exported, testing::ElementsAre("allowed", "unnamed", "allowed bytes text/plain", "unnamed other "));
    EXPECT_TRUE(report->productSpecificData().contains("secret"));
    EXPECT_TRUE(report->productSpecificBinaryData().contains("secret"));
}

TEST_F(FeedbackReport, NamesTheDevice) {
    // Machine, expected model, expected category. The last case has no machine name, so both come
    // from the device's model.
    const std::array<std::string, 3> cases[] = {{"iPad4,1", "iPad4,1", "iPad"}, {"64bit", "64bit", "Unknown"}, {"", "iPhone", "iPhone"}};
    for (const auto& [machine, model, category] : cases) {
        UIDevice::current().machine = machine;
        const auto build = sent(*make<FKFeedbackReport>())->mobileData()->buildData();
        EXPECT_EQ(build->model(), model);
        EXPECT_EQ(build->device(), category);
    }
}

// At the end the first line is 301 seconds old and falls out of the five minutes, and the others
// are 299 seconds old and stay. The helper's line counts by its sender, the second of the kernel's
// by the bundle identifier in its text.
TEST_F(FeedbackReport, HoldsTheApplicationsLogLinesOfFiveMinutes) {
    const auto write = [](const char* sender, const char* text) { SystemLog::system().write({sender, "", text, SystemLog::Debug, -1}); };
    write("dulm", "too old");
    world.run(2s);
    write("dulm-helper", "ours");
    write("kernel", "not ours");
    write("kernel", "killed com.quemba.dulm");
    // Taken before the clock moves on, so it is the time of the three lines just written.
    const auto then = int64_t(Date::now().since1970());
    world.run(299s);
    EXPECT_EQ(make<FKFeedbackReport>()->logContents, format("[%d] [dulm-helper] ours\n[%d] [kernel] killed com.quemba.dulm", then, then));
}

TEST_F(FeedbackReport, ALogCutInsideACharacterStaysReadable) {
    const auto report = fullReport();
    // A9 can only continue a character in UTF-8, as in the C3 A9 of "é", so this is what a cut
    // between the two bytes leaves behind.
    report->logContents = "\xa9 rest";
    EXPECT_EQ(sent(*report)->mobileData()->systemData()->systemLog(), "\uFFFD rest");
}

}  // namespace
}  // namespace dulm
