#include "foundation/categories/errors.h"

#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_dialog.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(Errors, TellWhatTheServerSaidAndShowThemselves) {
    EXPECT_EQ(jeu_convertData(NSError("D", 1, {{"data", Data("hi", 2)}, {"x", 1}})), NSError("D", 1, {{"data", "hi"}, {"x", 1}}));
    const NSError other("D", 1, {{"data", Data("\xff", 1)}});
    EXPECT_EQ(jeu_convertData(other), other);
    EXPECT_EQ(jeu_underlyingError(NSError("D", 1, {{NSError::underlyingErrorKey, other}})), other);
    EXPECT_FALSE(jeu_underlyingError(other));

    SimulatedWorld world;
    const auto log = RecordedLog::install();
    auto& dialogs = RecordedDialog::record();
    jeu_showAlert(NSError("D", 1, {{NSError::localizedDescriptionKey, "No"}, {NSError::localizedRecoverySuggestionKey, "Try again"}}));
    ASSERT_EQ(dialogs.size(), 1);
    EXPECT_EQ(dialogs[0]->title + ": " + dialogs[0]->subtitle, "No: Try again");
    EXPECT_TRUE(dialogs[0]->isShown);
    EXPECT_EQ(log->lines().size(), 1);
}

}  // namespace
}  // namespace dulm
