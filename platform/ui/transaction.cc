/*
 * Keeps a stack of open layer transactions, each level holding the settings for changes made
 * inside it and a count of what it still waits for. `begin` pushes a copy of the top level and
 * `commit` pops it, so the two must come in pairs. The counts are chained, so an outer completion
 * waits for inner transactions too.
 */
#include "platform/ui/transaction.h"

#include "platform/dispatch/process.h"

namespace dulm {

void CAAnimationWait::leave(bool finished) {
    finished_ = finished_ && finished;
    // The count starts at 1 for the transaction itself: with two animations it stands at 3, and
    // `commit` and both ends must come before it reaches 0.
    if (--running_) return;
    if (auto done = std::exchange(completion, nullptr)) done(finished_);
    if (outer_) outer_->leave(finished_);
}

struct OpenTransactions : NSObject {
    struct Level {
        std::shared_ptr<CAAnimationWait> wait;
        bool disableActions = false;
        double duration = CATransaction::standardDuration;
        std::optional<CAMediaTimingFunction> timingFunction;
    };
    std::vector<Level> levels;

    Level& innermost() {
        if (levels.empty()) fail("no layer transaction has begun");
        return levels.back();
    }
};

static OpenTransactions& open() { return shared<OpenTransactions>(); }

void CATransaction::begin() {
    livesOn(mainQueue());
    OpenTransactions::Level level;
    if (!open().levels.empty()) level = open().levels.back();
    // The copied level still holds the outer wait, which becomes the new one's `outer_`; the
    // settings are inherited, the completion isn't.
    level.wait = std::make_shared<CAAnimationWait>(std::move(level.wait));
    open().levels.push_back(std::move(level));
}

void CATransaction::commit() {
    // Kept past the pop, so that a completion called by `leave` already finds the outer level on
    // top.
    const auto wait = open().innermost().wait;
    open().levels.pop_back();
    wait->leave(true);
}

void CATransaction::setDisableActions(bool disable) { open().innermost().disableActions = disable; }
void CATransaction::setAnimationDuration(double duration) { open().innermost().duration = duration; }
void CATransaction::setAnimationTimingFunction(std::optional<CAMediaTimingFunction> function) {
    open().innermost().timingFunction = function;
}
void CATransaction::setCompletion(CAAnimationWait::Completion completion) { open().innermost().wait->completion = std::move(completion); }

void CATransaction::setCompletionBlock(std::function<void()> completion) {
    setCompletion([completion = std::move(completion)](bool) {
        if (completion) completion();
    });
}

bool CATransaction::disableActions() { return !open().levels.empty() && open().levels.back().disableActions; }
double CATransaction::animationDuration() { return open().levels.empty() ? standardDuration : open().levels.back().duration; }

std::optional<CAMediaTimingFunction> CATransaction::animationTimingFunction() {
    return open().levels.empty() ? std::nullopt : open().levels.back().timingFunction;
}

std::shared_ptr<CAAnimationWait> CATransaction::wait() { return open().levels.empty() ? nullptr : open().levels.back().wait; }

}  // namespace dulm
