/*
 * Drives the feedback forms, their previews and the rating prompt the way a user does, in a
 * simulated window with a keyboard and a simulated service. A test builds a screen around the
 * fixture's report, shows it, taps elements by name and types; then it compares the rows on the
 * screen, the calls that the host has recorded and the reports that have reached the service. Time
 * is simulated and moves only when a step runs the world, so each transition or request needs its
 * share of it before the next check.
 */
#include <gmock/gmock.h>

#include "feedback/screens/older/form_controller.h"
#include "feedback/screens/rate_app_view.h"
#include "feedback/screens/service.h"
#include "feedback/screens/text_page.h"
#include "messages/feedback/common.proto.h"
#include "platform/system/application.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/testing/reach.h"
#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/header/header_view_controller.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

constexpr const char* placeholder = "Write your feedback";
// The name to tap this row by; rowsOf gives the same row as "Screenshot" alone.
constexpr const char* screenshotOption = "Screenshot, Include a picture of the screen you came from";

// Plays all three delegate roles and writes each call down in order, so that one list shows who
// was asked what, and when.
struct Host : NSObject, FBKFeedbackViewControllerDelegate, FKFeedbackServiceDelegate, FKFeedbackPromptDelegate {
    // The host's answers. It only says that it takes the form away and never does so; a form left
    // standing shows that the answer was respected.
    bool takesFormAway = false, letsFormGo = true;
    Texts heard;
    // The answer matters only to the callbacks that return bool; the others drop it.
    bool hear(const std::string& what, bool answer = false) {
        heard.push_back(what);
        return answer;
    }
    void userSelectedOptionsFromViewController(FBKFeedbackViewController&, FKFeedbackReport&) override { hear("options"); }
    void viewControllerWillPreviewFeedbackReport(FBKFeedbackViewController&, FKFeedbackReport&) override { hear("preview"); }
    bool viewControllerDidSendFeedbackReport(UIViewController& from, FKFeedbackReport&) override {
        return hear("sent from " + from.title(), takesFormAway);
    }
    bool viewControllerDidCancelFeedbackReport(FBKFeedbackViewController&) override { return hear("cancelled", takesFormAway); }
    bool viewControllerShouldDismissFeedbackFlow(UIViewController&) override { return hear("may it go?", letsFormGo); }
    void userTappedRateApp(FKRateAppView&) override { hear("rate"); }
    void userTappedSendFeedback(FKRateAppView&) override { hear("feedback"); }
    void userTappedDismiss(FKRateAppView&) override { hear("dismiss"); }
};

// Gives an empty title for a row that isn't a text row, such as the one to write in; this is why
// the lists of a form's rows begin with "".
std::string titleOfRow(const std::shared_ptr<NSObject>& row) {
    const auto text = std::dynamic_pointer_cast<FUETextContentViewObject>(row);
    return text ? text->title : "";
}

/// With "|" between the sections.
Texts rowsOf(BWLCollectionViewController& screen) {
    Texts titles;
    for (size_t section = 0; section < screen.model()->numberOfSections(); ++section) {
        if (section > 0) titles.push_back("|");
        for (size_t item = 0; item < screen.model()->numberOfItemsInSection(section); ++item)
            titles.push_back(titleOfRow(screen.model()->itemAtIndexPath(NSIndexPath::forRow(item, section))));
    }
    return titles;
}

// A base class and not a member of the fixture: bases are built in the order they are listed and
// before any member, so the services exist before ScreenWorld and outlive it.
struct WithServices {
    services::Services services;
};

// Starts each test with a report that has a screenshot, an address and a log; a test that wants
// less takes it away before it makes the form.
struct FeedbackScreens : testing::Test, WithServices, ScreenWorld {
    const std::shared_ptr<FKFeedbackReport> report = make<FKFeedbackReport>();
    const std::shared_ptr<Host> host = make<Host>();
    // Set by present, or by a test that builds its own stack. It must be set before top is called.
    std::shared_ptr<UINavigationController> navigation;

    FeedbackScreens() {
        reach(services);
        report->screenshot = make<UIImage>(std::make_shared<Bitmap>(576, 200));
        report->userEmail = "ada@zirpo.test";
        report->logContents = "the log";
    }
    // Presents the form from root, so an empty root->presentedViewController() later means that
    // the form has closed itself.
    void present(const std::shared_ptr<UIViewController>& form) {
        navigation = make<FUENavigationController>(form, FUENavigationStyle::defaultStyle());
        root->presentViewController(navigation, true);
        world.run(1s);
    }
    // Each tap gets a second for what it sets off. A name that can't be tapped ends this helper
    // but not the test, hence the name in the message.
    void tap(const Texts& names) {
        for (const std::string& name : names) {
            ASSERT_TRUE(user.tap(name)) << name;
            world.run(1s);
        }
    }
    template <class Screen>
    Screen& top() {
        // The cast to a reference throws when another kind of screen is on top, so a wrong path
        // through the screens can't go unnoticed.
        return dynamic_cast<Screen&>(*navigation->topViewController());
    }
    // A copy of all that has arrived since the test began; a test with several rounds has to
    // compare counts.
    std::vector<std::shared_ptr<UFMMobileBugReport>> sent() { return services.get<services::FeedbackService>()->reports; }
};

TEST_F(FeedbackScreens, TheFormSendsWhatWasWrittenAndChosenAndCloses) {
    const auto form = make<FBKFeedbackViewController>(report);
    form->setProductSpecificOptions({{5, "Twice"}, {6, "Once"}});
    present(form);
    EXPECT_THAT(rowsOf(*form), ElementsAre("", "|", "System data", "Screenshot", "Quemba account", "Twice", "Once"));
    // The screenshot begins switched on, so one tap leaves it out. "Twice" goes on and off again
    // and "Once" stays on, which gives {5: false, 6: true} below.
    tap({screenshotOption, "Twice", "Twice", "Once", placeholder});
    // White space at both ends is cut off before sending, but the line break inside stays.
    user.type(" It is\nlate. \n");
    // The form keeps the text to itself until it is sent or previewed; typing alone doesn't change
    // the report.
    EXPECT_FALSE(report->userDescription);
    tap({"Send"});

    ASSERT_EQ(sent().size(), 1U);
    EXPECT_EQ(sent()[0]->commonData()->description_p(), "It is\nlate.");
    EXPECT_EQ(sent()[0]->commonData()->userEmail(), "ada@zirpo.test");
    EXPECT_EQ(sent()[0]->mobileData()->systemData()->systemLog(), "the log");
    EXPECT_FALSE(sent()[0]->mobileData()->userInitiatedFeedbackData()->hasScreenshot());
    EXPECT_EQ(report->productSpecificOptionStates, (std::map<int64_t, bool>{{5, false}, {6, true}}));
    EXPECT_FALSE(root->presentedViewController());
    EXPECT_FALSE(UIKeyboard::current().isVisible());
}

TEST_F(FeedbackScreens, TheFormOffersOnlyWhatTheReportHasAndActionsOnlyReachWhoIsThere) {
    // Without these three, the rows for the screenshot, the account and the system data disappear,
    // and only the host's own row is left in the second section.
    report->screenshot = nullptr;
    report->userEmail.reset();
    report->systemDataDisabled = true;
    auto target = make<Host>();
    Texts contexts;
    const auto help = make<FBKCustomActionContentViewObject>("Help");
    help->target = target;
    help->action = [&](const Value& context) { contexts.push_back(context.string()); };
    help->actionContext = "page 3";
    const auto form = make<FBKFeedbackViewController>(report);
    form->customActions = {help};
    form->shouldShowSendButton = false;
    present(form);

    EXPECT_THAT(rowsOf(*form), ElementsAre("", "|", "Help"));
    EXPECT_FALSE(user.find("Send"));
    // Without "Send" its neighbour moves to the right end, 8 points from the edge of a screen 320
    // wide.
    EXPECT_EQ(placeOf("Preview").maxX(), 320 - 8);
    // The footer is 52.5 high at the bottom of a screen 568 high, and the button's middle lies
    // 26.5 below the footer's top: 568 - 52.5 + 26.5 = 542.
    EXPECT_NEAR(User::middleOf(*user.find("Preview")).y, 568 - 52.5 + 26.5, 0.25);
    tap({"Help"});
    // Drops the only strong reference. The row must not keep its target alive, and the second tap
    // must not run the action, so "page 3" is recorded once.
    target = nullptr;
    tap({"Help"});
    EXPECT_THAT(contexts, ElementsAre("page 3"));
}

TEST_F(FeedbackScreens, BothFootersWaitForTextWhenItIsRequired) {
    const auto form = make<FBKFeedbackViewController>(report);
    form->requireFeedbackText = true;
    present(form);
    // Checks the footer of the form first and then, once the keyboard is up, the one above the
    // keyboard; both have to be disabled.
    EXPECT_FALSE(user.tap("Send"));
    tap({placeholder});
    EXPECT_FALSE(user.tap("Send"));
    // A single space is enough to enable "Send", although trimming leaves an empty description in
    // the end.
    user.type(" ");
    form->view()->endEditing(true);
    world.run(1s);
    tap({placeholder, "Send"});  // the footer of this second keyboard begins enabled
    EXPECT_EQ(sent().at(0)->commonData()->description_p(), "");
}

TEST_F(FeedbackScreens, ALongTextStaysAboveTheKeyboardAndTheRowsAboveTheFooter) {
    const auto form = make<FBKFeedbackViewController>(report);
    present(form);
    tap({placeholder});
    // Asks for another layout while the keyboard is up, which must not take back the room made for
    // it.
    form->view()->setNeedsLayout();
    // Thirty lines are more than fit above the keyboard, so the form has to scroll to follow the
    // caret.
    for (int line = 0; line < 30; ++line) {
        user.type("a line\n");
        world.run(100ms);
    }
    world.run(1s);
    auto& text = dynamic_cast<UITextView&>(*UIResponder::firstResponder());
    // The null view asks for window coordinates, the ones compared with the keyboard's frame. The
    // caret has to end above the footer, which takes 52.5 on top of the keyboard.
    EXPECT_LE(text.convertRectToView(text.caretRect(), nullptr).maxY(), UIKeyboard::current().frame().y - 52.5);
    window->endEditing(true);
    world.run(1s);
    // With the keyboard gone, the inset shrinks to the height of the footer alone, so the last row
    // can still be scrolled clear of it.
    EXPECT_EQ(form->collectionView()->contentInset().bottom, 52.5);
}

// A host that takes the form away isn't asked whether it may go; any other is, and can refuse.
// "options" is heard on the way out through "Send" or "Preview", but not on closing.
TEST_F(FeedbackScreens, TheHostIsAskedBeforeTheService) {
    struct Case {
        Texts taps;
        bool takesFormAway, letsFormGo;
        Texts heard;
    } const cases[] = {
        {{"Send"}, true, true, {"options", "sent from Send feedback"}},
        {{"Send"}, false, false, {"options", "sent from Send feedback", "may it go?"}},
        {{"Preview", "Send"}, false, true, {"options", "preview", "sent from Preview", "may it go?"}},
        {{"ic_close"}, true, true, {"cancelled"}},
        {{"ic_close"}, false, false, {"cancelled", "may it go?"}},
        {{"Preview", "Cancel"}, false, true, {"options", "preview", "cancelled", "may it go?"}},
    };
    for (const Case& one : cases) {
        host->heard.clear();
        host->takesFormAway = one.takesFormAway;
        host->letsFormGo = one.letsFormGo;
        // Reports pile up over the cases, so each case counts from here.
        const size_t before = sent().size();
        const auto form = make<FBKFeedbackViewController>(report);
        form->delegate = host;
        form->serviceDelegate = host;
        present(form);
        tap(one.taps);
        EXPECT_EQ(host->heard, one.heard);
        // The comparison counts as 1 or 0: the report leaves exactly once even if the host keeps
        // the form open.
        EXPECT_EQ(sent().size() - before, one.taps.back() == "Send");
        // The form closes by itself only if the host neither takes it away nor forbids it.
        EXPECT_EQ(!root->presentedViewController(), !one.takesFormAway && one.letsFormGo);
        // Clears away a form that was meant to stay, so that the next case can present its own.
        root->dismissViewControllerAnimated(false);
        world.run(1s);
    }
}

TEST_F(FeedbackScreens, WhatHasBeenWrittenIsDiscardedOnlyOnPurpose) {
    const auto form = make<FBKFeedbackViewController>(report);
    form->delegate = host;
    present(form);
    tap({placeholder});
    user.type("It is late.");
    tap({"ic_close"});
    // Closing a form with text in it asks the user first, and the host hears nothing until the
    // answer.
    EXPECT_EQ(host->heard, Texts());
    tap({"Discard"});
    // Only delegate is set here and not serviceDelegate, so "may it go?" isn't heard.
    EXPECT_EQ(host->heard, Texts{"cancelled"});
}

TEST_F(FeedbackScreens, ThePreviewShowsWhatWillLeaveThePhone) {
    // The value comes first and the key second: "z" appears as a row, "1" doesn't.
    report->setProductSpecificValue("1", "z");
    report->setProductSpecificValue("2", "secret");
    // A key whose policy is false stays out of the preview, so "secret" has no row.
    report->productSpecificDataExportPolicy = {{"secret", false}};
    // This byte is no valid UTF-8, so the page for "b" is expected to be empty. "b" is set before
    // "a", yet the rows come sorted, after the plain value "z".
    report->setProductSpecificBinaryData(Data("\xff"), "b");
    report->setProductSpecificBinaryData(Data("a text"), "a");
    present(make<FBKFeedbackViewController>(report));
    tap({"Preview"});
    auto& preview = top<FBKFeedbackPreviewViewController>();
    EXPECT_THAT(rowsOf(preview), ElementsAre("App version", "Device model", "System version", "Quemba account", "Time", "Screenshot", "|",
                                             "App data", "z", "a", "b", "|", "System log"));
    const auto picture = preview.model()->itemAtIndexPath(NSIndexPath::forRow(5, 0));
    // At 288 by 100, half its size, the picture of 576 by 200 fits into a width of 320; a width of
    // 1000 has room for all of it, hence the 100 points between them.
    EXPECT_EQ(*heightOfContentViewObject(*picture, 320) + 100, *heightOfContentViewObject(*picture, 1000));

    for (const auto& [row, text] : {std::pair("a", "a text"), {"b", ""}, {"System log", "the log"}}) {
        tap({row});
        EXPECT_EQ(navigation->topViewController()->title(), row);
        auto& page = dynamic_cast<UITextView&>(*navigation->topViewController()->view());
        EXPECT_EQ(page.text(), text);
        // Scrolled fully to the left, the text rests at minus the page's left inset of 16.
        EXPECT_EQ(page.contentOffset().x, -16);
        navigation->popViewControllerAnimated(false);
        world.run(1s);
    }

    navigation->popViewControllerAnimated(false);
    world.run(1s);
    tap({screenshotOption, "System data, Include the logs and the state of the battery", "Preview"});
    EXPECT_THAT(rowsOf(top<FBKFeedbackPreviewViewController>()),
                testing::Not(testing::Contains(testing::AnyOf("Screenshot", "System log"))));
}

TEST_F(FeedbackScreens, AFormUnderAHeaderPassesItOnAndGoesBackToTheScreenBeforeIt) {
    // The null makes the service create a fetcher service of its own. The service object is only a
    // temporary here, so the form has to work without it.
    const auto form = make<FKBosquoneFeedbackService>(nullptr, *report)->createViewController();
    const auto before = make<UIViewController>();
    navigation = make<UINavigationController>(before);
    navigation->setNavigationBarHidden(true);
    window->setRootViewController(navigation);
    navigation->pushViewController(FUEHeaderViewControllerForContent(form), false);
    world.run(1s);
    // A pushed form has a screen to go back to, so it offers no button to close it.
    EXPECT_FALSE(user.find("ic_close"));
    tap({"Preview"});
    const auto preview = top<FUEHeaderViewController>().contentViewController();
    // The preview takes over the form's header colour, which is blue because the service was given
    // none.
    EXPECT_EQ(fue_headerConfig(*preview).backgroundColor.get(), BWLColorGroup::quembaBlueColors()->regularColor());
    tap({"Send"});
    // Sending leaves the preview and the form behind together.
    EXPECT_EQ(navigation->topViewController(), before);
    EXPECT_EQ(sent().size(), 1U);
}

TEST_F(FeedbackScreens, TheOlderFormSendsThroughItsPreviewAndLeavesWithIt) {
    report->setProductSpecificValue("1", "b");
    report->setProductSpecificBinaryData(Data("a text"), "a");
    const auto before = make<UIViewController>();
    navigation = make<UINavigationController>(before);
    window->setRootViewController(navigation);
    navigation->pushViewController(make<FKFeedbackViewController>(report), false);
    world.run(1s);

    tap({placeholder});
    // Types a letter and deletes it, so that the placeholder comes back and can be tapped by name
    // again below.
    user.type("x\b");
    window->endEditing(true);
    world.run(1s);
    tap({screenshotOption, placeholder});
    user.type("Late");
    tap({"Preview"});
    const auto rows = top<FKFeedbackPreviewViewController>().model();
    // Here attachments and plain values are sorted together by key, so the attachment "a" stands
    // before the value "b".
    EXPECT_EQ(titleOfRow(rows->objectAtIndexPath(NSIndexPath::forRow(1, 1))), "a");
    EXPECT_EQ(titleOfRow(rows->objectAtIndexPath(NSIndexPath::forRow(2, 1))), "b");
    tap({"a"});
    EXPECT_EQ(top<FKBinaryDataViewController>().binaryData, "a text");
    navigation->popViewControllerAnimated(false);
    world.run(1s);

    tap({"Send"});
    EXPECT_EQ(sent().at(0)->commonData()->description_p(), "Late");
    EXPECT_FALSE(sent().at(0)->mobileData()->userInitiatedFeedbackData()->hasScreenshot());
    EXPECT_EQ(navigation->topViewController(), before);
}

TEST_F(FeedbackScreens, BehindTheKeyboardOfATurnedPhoneTheOlderFormCanBeScrolled) {
    present(make<FKFeedbackViewController>(report));
    ASSERT_TRUE(user.rotate(UIInterfaceOrientationLandscapeLeft));
    tap({placeholder});
    user.type("Late");
    // The row is reached while the keyboard still covers part of the turned screen, and tapping it
    // must not close the keyboard.
    tap({screenshotOption});
    EXPECT_TRUE(UIKeyboard::current().isVisible());
    EXPECT_FALSE(
        dynamic_cast<FUECheckboxContentViewObject&>(*top<FKFeedbackViewController>().model()->objectAtIndexPath(NSIndexPath::forRow(1, 1)))
            .checked());
}

TEST_F(FeedbackScreens, TheOlderFormLeavesTheKitsStackInOneTransition) {
    report->setProductSpecificBinaryData(Data("a text"), "a");
    const auto before = make<UIViewController>();
    const auto form = make<FKFeedbackViewController>(report);
    const auto stack = make<FUEUINavigationController>(before);
    window->setRootViewController(stack);
    stack->pushViewController(form, false);
    world.run(1s);

    tap({"Preview", "a"});
    EXPECT_EQ(stack->topController()->view()->frame().y, stack->headerView()->frame().maxY()) << "the text begins below the header";
    tap({"Back"});
    // Taps without the second that the helper would add, so the next line sees the stack right
    // after the tap.
    ASSERT_TRUE(user.tap("Send"));
    // The screen before is already in the window and the form isn't: the stack goes there straight
    // from the preview, without showing the form in between.
    EXPECT_TRUE(before->view()->window() && !form->view()->window());
    world.run(1s);
    EXPECT_EQ(sent().size(), 1U);
    EXPECT_EQ(stack->childViewControllers(), std::vector{before});
}

TEST_F(FeedbackScreens, TheOlderFormMirrorsItsOwnSwitchesAndLetsAScreenReaderWrite) {
    const auto form = make<FKFeedbackViewController>(report);
    form->setProductSpecificOptions({{5, "The host's"}});
    present(form);
    const auto isMirrored = [&](size_t row) {
        return dynamic_cast<FUECheckboxContentViewObject&>(*form->model()->objectAtIndexPath(NSIndexPath::forRow(row, 1)))
            .shouldLayoutForRTL;
    };
    // Row 2 is a switch of the form's own and is mirrored; row 3 is the host's option, which is
    // left as the host made it.
    EXPECT_TRUE(isMirrored(2));
    EXPECT_FALSE(isMirrored(3));

    auto& input = dynamic_cast<FKTextInputContentView&>(*user.find(placeholder));
    // The placeholder is spoken at a lower pitch than what the user has written, which gets the
    // normal pitch of 1.
    EXPECT_EQ(input.accessibilitySpeechPitch(), 0.75);
    // Activating the field has to open it for writing, or the text typed next would have nowhere
    // to go.
    EXPECT_TRUE(input.accessibilityActivate());
    user.type("Late");
    EXPECT_EQ(input.accessibilityLabel(), "Late");
    EXPECT_EQ(input.accessibilitySpeechPitch(), 1);
}

TEST_F(FeedbackScreens, ThePromptTellsTheChoiceAndOpensTheStoreOfThisSystem) {
    auto& application = UIApplication::sharedApplication();
    // Shows the prompt as on the given system, presses one button and returns the addresses opened
    // by that; the exchange empties the list for the next call.
    const auto choose = [&](const char* system, const char* storeId, const char* button) {
        UIDevice::current().systemVersion = system;
        fk_presentFeedbackPromptWithAppStoreID(storeId, host);
        world.run(1s);
        EXPECT_TRUE(user.find("Enjoying Dulm?"));
        tap({button});
        return std::exchange(application.openedURLs, {});
    };
    const std::string reviews = "itms-apps://apps.quemba.test/WebObjects/MZStore.woa/wa/viewContentsUserReviews?type=Purple+Software&id=7";
    // Of the versions tried, only 7.0.4 opens the app's page; 7.1 and 6.1 both go to the reviews.
    EXPECT_THAT(choose("7.0.4", "7", "Prompt_RateAppButtonLabel"), ElementsAre("itms-apps://apps.quemba.test/app/id7"));
    EXPECT_THAT(choose("7.1", "7", "Prompt_RateAppButtonLabel"), ElementsAre(reviews));
    EXPECT_THAT(choose("6.1", "7", "Prompt_RateAppButtonLabel"), ElementsAre(reviews));
    // Without a store ID nothing is opened, but the host is still told: this is the fourth "rate"
    // below.
    EXPECT_THAT(choose("8.4", "", "Prompt_RateAppButtonLabel"), IsEmpty());
    EXPECT_THAT(choose("8.4", "7", "Prompt_SendFeedbackButtonLabel"), IsEmpty());
    EXPECT_THAT(choose("8.4", "7", "Prompt_DismissButtonLabel"), IsEmpty());
    EXPECT_THAT(host->heard, ElementsAre("rate", "rate", "rate", "rate", "feedback", "dismiss"));
}

}  // namespace
}  // namespace dulm
