/*
 * Makes room for the keyboard in one scroll view and undoes it later. A notification from the
 * shared watcher schedules followKeyboard, which calls makeRoom while the keyboard takes up space
 * and restoreFromDeltas when it doesn't. Both work on the deltas, which record what the manager
 * itself has added. The scroll view owns its manager as an attachment and the manager points back
 * weakly, so neither keeps the other alive in a cycle.
 */
#include "ui/kit/core/scroll_view_keyboard_manager.h"

#include "platform/ui/window.h"
#include "ui/kit/core/keyboard_watcher.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

// Its address is the key; the value doesn't matter.
constexpr char keyboardManagerKey = 0;

std::shared_ptr<UIView> FUEScrollViewKeyboardManagerDelegate::keyboardManagerTargetViewForScrollView(UIScrollView& scrollView) {
    return fue_findFirstResponder(scrollView);
}

void FUEScrollViewKeyboardManager::didMake() {
    FUEKeyboardWatcher::sharedKeyboardWatcher().addObserver(this, [this](const NSNotification& notification) {
        // Drops the update still waiting, so a burst ends in one update with the newest user info.
        if (update_) update_->invalidate();
        update_ = mainQueue()->after(0s, weakly(this, [this, info = notification.userInfo] { followKeyboard(info); }));
    });
}

void FUEScrollViewKeyboardManager::followKeyboard(const Dictionary& userInfo) {
    const auto scrollView = scrollView_.lock();
    const double offset = FUEKeyboardWatcher::sharedKeyboardWatcher().keyboardOffset();
    // makeRoom reads the window's bounds, so it can't do without a window; restoring can.
    if (!scrollView || (offset > 0 && !scrollView->window())) return;  // one that left with the keyboard must still get its inset back
    FUEKeyboardWatcher::animateWithKeyboard(userInfo, [&] {
        if (offset > 0) return makeRoom(*scrollView, offset);
        restoreFromDeltas();
    });
}

static void growBottomInsets(UIScrollView& scrollView, double by) {
    UIEdgeInsets inset = scrollView.contentInset();
    inset.bottom += by;
    scrollView.scrollIndicatorInsets.bottom += by;
    scrollView.setContentInset(inset);
}

void FUEScrollViewKeyboardManager::makeRoom(UIScrollView& scrollView, double keyboardOffset) {
    const CGRect window = scrollView.window()->bounds(), place = scrollView.convertRectToView(scrollView.bounds(), nullptr);
    const CGRect keyboard(0, window.height - keyboardOffset, window.width, keyboardOffset);
    if (place.y > keyboard.y) return;
    // Only the change since last time is added: when 216 were covered and now 260 are, the inset
    // grows by 44.
    const double covered = place.intersection(keyboard).height, growth = covered - std::exchange(insetBottomDelta_, covered);
    const double before = scrollView.contentOffset().y;
    growBottomInsets(scrollView, growth);
    scrollView.setContentOffset({scrollView.contentOffset().x, scrollView.contentOffset().y + wayToScroll(scrollView, growth)});
    // Read back after setting, so that restoreFromDeltas compares with the offset the view really
    // took.
    modifiedContentOffsetY_ = scrollView.contentOffset().y;
    contentOffsetYDelta_ += modifiedContentOffsetY_ - before;
}

double FUEScrollViewKeyboardManager::wayToScroll(UIScrollView& scrollView, double insetGrowth) const {
    const auto answers = orStandardAnswers<FUEScrollViewKeyboardManagerDelegate>(delegate.lock());
    const auto target = answers->keyboardManagerTargetViewForScrollView(scrollView);
    if (!target) return insetGrowth;
    // Measured from the top of the visible part, not of the content.
    const CGRect place = target->convertRectToView(target->bounds(), &scrollView).movedBy(0, -scrollView.contentOffset().y);
    const double room = scrollView.bounds().height - insetBottomDelta_ - answers->keyboardManagerTargetViewPaddingForScrollView(scrollView);
    // With 468 points of height, 216 covered and a padding of 10, the room is 242. A target from
    // 252 to 282 needs 40; one too tall for the room gets its top edge at the top.
    if (place.maxY() <= room) return 0;
    return place.height < room ? place.maxY() - room : place.y;
}

void FUEScrollViewKeyboardManager::restoreFromDeltas() {
    // Zeroed at once, so a second call takes nothing back twice.
    const double inset = std::exchange(insetBottomDelta_, 0), way = std::exchange(contentOffsetYDelta_, 0);
    const auto scrollView = scrollView_.lock();
    if (!scrollView) return;
    const CGPoint offset = scrollView->contentOffset();
    if (offset.y == modifiedContentOffsetY_) scrollView->setContentOffset({offset.x, offset.y - way});  // before less inset moves it
    growBottomInsets(*scrollView, -inset);
}

void fue_startHandlingKeyboardEventsWithDelegate(UIScrollView& scrollView, std::weak_ptr<FUEScrollViewKeyboardManagerDelegate> delegate) {
    const auto manager = make<FUEScrollViewKeyboardManager>(weak(&scrollView));
    manager->delegate = std::move(delegate);
    fue_setKeyboardManager(scrollView, manager);
}

void fue_stopHandlingKeyboardEvents(UIScrollView& scrollView) { fue_setKeyboardManager(scrollView, nullptr); }

std::shared_ptr<FUEScrollViewKeyboardManager> fue_keyboardManager(const UIScrollView& scrollView) {
    return std::static_pointer_cast<FUEScrollViewKeyboardManager>(scrollView.attachment(&keyboardManagerKey));
}

void fue_setKeyboardManager(UIScrollView& scrollView, std::shared_ptr<FUEScrollViewKeyboardManager> manager) {
    // Setting the same manager again must not undo its work.
    if (const auto old = fue_keyboardManager(scrollView); old && old != manager) old->restoreFromDeltas();
    scrollView.attach(&keyboardManagerKey, std::move(manager));
}

}  // namespace dulm
