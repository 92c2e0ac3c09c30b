#include "location_reporting/screens/settings_screen.h"

#include <gtest/gtest.h>

#include "location_reporting/rules/texts.h"
#include "location_reporting/testing/scripted_reporting.h"
#include "platform/system/application.h"
#include "sso/screens/testing/screens_world.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {
namespace {

struct LocationSettings : testing::Test, SSOScreensWorld {
    LocationSettings() {
        identity = signIn(services::sampleUser());
        window->setRootViewController(navigation);
    }

    std::shared_ptr<ULRSettings> settings() { return ULRSettings::create({service, identity, library}); }
    void open() {
        settings()->pushSettingsOnNavigationController(navigation, false);
        run(5s);
    }
    void openWith(int64_t history, int64_t reporting) {
        library->historyState = history;
        library->reportingState = reporting;
        navigation->popToRootViewControllerAnimated(false);
        run(1s);
        open();
    }
    bool tap(const std::string& name) {
        const bool tapped = user.tap(name);
        run(5s);
        return tapped;
    }
    std::shared_ptr<FUESwitchContentView> rowNamed(const std::string& name) {
        for (auto view = user.find(name); view; view = view->superview())
            if (const auto row = std::dynamic_pointer_cast<FUESwitchContentView>(view)) return row;
        return nullptr;
    }
    void flip(const std::string& name) {
        user.tap(*rowNamed(name)->switchControl());
        run(5s);
    }
    /// "-" when there is no such row.
    std::string switchNamed(const std::string& name) {
        const auto row = rowNamed(name);
        if (!row) return "-";
        return std::string(row->switchControl()->isOn() ? "on" : "off") + (row->switchControl()->isEnabled() ? "" : ", disabled");
    }
    std::string history() { return switchNamed(ULRTexts::locationHistorySettingTitle()); }
    std::string reporting() { return switchNamed(ULRTexts::locationReportingTitleForCurrentDevice()); }

    const std::shared_ptr<ScriptedReporting> library = make<ScriptedReporting>();
    const std::shared_ptr<FUENavigationController> navigation = make<FUENavigationController>(root);
    SSOIdentity::Ref identity;
};

TEST_F(LocationSettings, ShowWhatCanBeSwitchedAndWhatStandsInTheWay) {
    const struct {
        int64_t history, reporting;
        const char *historySwitch, *reportingSwitch;
        std::string warning;
        bool canTryAgain;
    } cases[] = {
        {0, 50, "-", "-", ULRTexts::unknownFailureWarningTitle(), true},
        {10, 0, "-", "-", ULRTexts::restrictedUserWarningTitle(), false},
        {20, 0, "-", "-", ULRTexts::networkUnavailableWarningTitle(), true},
        {40, 50, "-", "-", ULRTexts::networkUnavailableWarningTitle(), true},
        {30, 50, "off", "-", "", false},
        {50, 0, "-", "-", ULRTexts::unknownFailureWarningTitle(), true},
        {50, 10, "-", "-", ULRTexts::restrictedUserWarningTitle(), false},
        {50, 20, "on", "off", ULRTexts::networkUnavailableWarningTitle(), true},
        {50, 21, "on", "off, disabled", ULRTexts::locationServicesUnavailableWarningTitle(), false},
        {50, 22, "on", "off", ULRTexts::backgroundAppRefreshDeniedWarningTitle(), false},
        {41, 30, "on", "off", "", false},
        {50, 40, "on", "on", ULRTexts::unknownFailureWarningTitle(), true},
        {50, 42, "on", "on", ULRTexts::locationServicesUnavailableWarningTitle(), false},
        {50, 44, "on", "on", "", false},
        {50, 50, "on", "on", "", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(format("history %lld, reporting %lld", c.history, c.reporting));
        openWith(c.history, c.reporting);
        EXPECT_EQ(history(), c.historySwitch);
        EXPECT_EQ(reporting(), c.reportingSwitch);
        EXPECT_TRUE(c.warning.empty() || user.find(c.warning));
        EXPECT_EQ(bool(user.find(ULRTexts::tryAgainLabel())), c.canTryAgain);
    }
}

TEST_F(LocationSettings, EndTheHistoryOnlyWhenTheUserConfirmsIt) {
    openWith(50, 50);
    const std::string confirms = ULRTexts::disableHistoryDialogOKButtonLabel();
    for (const std::string& answer : {ULRTexts::disableHistoryDialogCancelButtonLabel(), std::string("Escape"), confirms}) {
        flip(ULRTexts::locationHistorySettingTitle());
        EXPECT_EQ(library->changes, 0);
        ASSERT_TRUE(answer == "Escape" ? UIScreenReader::current().performEscape() : tap(answer)) << answer;
        run(5s);
        EXPECT_EQ(history(), answer == confirms ? "off" : "on") << answer;
    }
    EXPECT_EQ(library->changes, 1);
    EXPECT_EQ(reporting(), "-");
    flip(ULRTexts::locationHistorySettingTitle());
    EXPECT_EQ(history(), "on");
    flip(ULRTexts::locationReportingTitleForCurrentDevice());
    EXPECT_EQ(reporting(), "off");
}

TEST_F(LocationSettings, LeadToTheHistoryOnTheWeb) {
    openWith(50, 50);
    ASSERT_TRUE(tap(ULRTexts::manageLocationHistoryButtonLabel()));
    ASSERT_TRUE(tap(ULRTexts::learnMoreLinkLabel()));
    EXPECT_TRUE(user.find(ULRTexts::locationHistoryLongConsentText()));
}

TEST_F(LocationSettings, NeedASignedInIdentity) {
    EXPECT_TRUE(settings());
    service->forgetIdentity(identity);
    run(5s);
    EXPECT_FALSE(settings());
}

}  // namespace
}  // namespace dulm
