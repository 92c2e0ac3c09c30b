#pragma once
#include "ui/kit/dialogs/messages/hud_message.h"

namespace dulm {

/// Holds messages back until it is handed in; dropping it doesn't do that.
struct FUEHUDSuspensionToken {
    std::string identifier, category;
};

/// Shows messages at the bottom of the application's window, one at a time. While a screen reader runs, one with buttons stays until it
/// is answered. May be called on any thread: everything is done later on the main queue, in the order of the calls.
///
///     FUEHUDManager::showMessage(FUEHUDMessage::messageWithText("The watch face is on its way"));
struct FUEHUDManager {
    static void showMessage(const FUEHUDMessage::Ref& message);  // takes a copy
    /// The one that shows and those that wait; without a category, all.
    static void dismissAndCallCompletionBlocksWithCategory(std::optional<std::string> category);

    // A message that shows already stays.
    [[nodiscard]] static FUEHUDSuspensionToken suspendMessagesWithCategory(std::string category);
    [[nodiscard]] static FUEHUDSuspensionToken suspendAllMessages();
    static void resumeMessagesWithToken(const FUEHUDSuspensionToken& token);

    static void setBottomOffset(double offset);  // at once; main thread only
};

}  // namespace dulm
