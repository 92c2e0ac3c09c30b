#include "ui/kit/dialogs/messages/slow_server_notice.h"

#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

constexpr double secondsUntilSlownessIsTold = 10, secondsUntilItIsToldAgain = 15;
constexpr const char* slowServerCategory = "slow server";

void FUESlowServerNotice::begin() {
    next_.schedule(secondsUntilSlownessIsTold, [this] { tell(); });
}

void FUESlowServerNotice::tell() {
    const auto message = FUEHUDMessage::messageWithText("Still waiting for the server.");
    message->category = slowServerCategory;
    message->setDuration(secondsUntilSlownessIsTold);
    FUEHUDManager::showMessage(message);
    hasTold_ = true;
    next_.schedule(secondsUntilItIsToldAgain, [this] { tell(); });
}

void FUESlowServerNotice::end() {
    next_.cancel();
    if (std::exchange(hasTold_, false)) FUEHUDManager::dismissAndCallCompletionBlocksWithCategory(slowServerCategory);
}

}  // namespace dulm
