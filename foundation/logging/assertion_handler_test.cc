/*
 * Checks that a failed assertion is logged without ending the program, and that a message has one
 * dialog until somebody chooses "Continue". Log and dialogs are recorded instead of shown.
 */
#include "foundation/logging/assertion_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_dialog.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(AssertionHandler, LogsAndLetsTheProgramGoOn) {
    SimulatedWorld world;
    auto log = RecordedLog::install();
    NSAssertionHandler::setCurrentHandler(strong(&BXRAssertionHandler::currentHandler()));
    assertThat(false, "100%% of %d", 3);
    // Takes the shared handler off again, so that it doesn't stay installed after this test.
    NSAssertionHandler::setCurrentHandler(nullptr);
    EXPECT_THAT(log->lines(), testing::ElementsAre("E 100% of 3", testing::HasSubstr("\n")));
}

TEST(AssertionHandler, ShowsOneDialogForAMessage) {
    SimulatedWorld world;
    auto& handler = BXRAssertionHandler::currentHandler();
    // No dialog can be made yet, so this call must return quietly.
    handler.showAlertWithMessage("nobody can show it yet");
    auto& dialogs = RecordedDialog::record();
    const std::string message(600, 'x');
    handler.showAlertWithMessage(message);
    handler.showAlertWithMessage(message);
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_TRUE(dialogs[0]->isShown);
    EXPECT_EQ(dialogs[0]->title, "Fatal Error");
    EXPECT_EQ(dialogs[0]->subtitle, message.substr(0, 500));
    EXPECT_EQ(dialogs[0]->buttons.size(), 2u);
    // Continuing forgets the message, so the same text opens a second dialog below.
    dialogs[0]->choose("Continue");
    handler.showAlertWithMessage(message);
    EXPECT_EQ(dialogs.size(), 2u);
    // This style runs the test anew in a fresh process instead of only forking one that may have
    // threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(dialogs[0]->choose("Quit"), testing::KilledBySignal(SIGABRT), "");
}

}  // namespace
}  // namespace dulm
