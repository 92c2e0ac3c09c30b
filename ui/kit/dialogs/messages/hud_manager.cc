/*
 * Queues messages and shows them one at a time in a shared overlay. The public functions mostly
 * just pass their work to the main queue, where a single internal object holds the waiting
 * messages, the suspension tokens and the timer without a lock. Showing a message first dismisses
 * those it replaces; the end of each dismissal looks for the next message that no token holds
 * back. Handing in a token looks for one too.
 */
#include "ui/kit/dialogs/messages/hud_manager.h"

#include "platform/base/encoding.h"
#include "ui/kit/core/overlay_window.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/dialogs/messages/hud_overlay_view.h"
#include "ui/kit/dialogs/windows.h"

namespace dulm {

// Stands in for a category in a token. It is compared by its text, so a token made with this very
// string holds everything back.
constexpr const char* allMessagesCategory = "$$___ALL_MESSAGES___$$";

namespace {

/// The manager's state, on the main queue. A message is
///
///     pending → sliding in → waiting for its timer or the user → fading out → gone, and the next one comes
class FUEHUDManagerInternal : public NSObject {
public:
    static FUEHUDManagerInternal& sharedInstance() { return shared<FUEHUDManagerInternal>(); }
    FUEHUDManagerInternal() { overlayView->accessibilityViewIsModal = true; }
    const std::shared_ptr<FUEHUDOverlayView> overlayView = make<FUEHUDOverlayView>(UIScreen::mainScreen().bounds());

    void showMessage(const FUEHUDMessage::Ref& message) {
        // Must come before the message is queued, or it would match its own category and be
        // dropped at once. Without a category it clears everything.
        dismissWithCategory(message->category);
        pendingMessages_.push_back(message);
        showNextMessageIfNecessary();
    }

    void dismissWithCategory(const std::optional<std::string>& category) {
        // A message without a category matches just the call without one: dismissing "B" leaves it
        // alone.
        const auto isMeant = [&](const FUEHUDMessage::Ref& message) { return !category || message->category == category; };
        if (const auto view = overlayView->HUDView(); view && isMeant(view->message())) view->dismissWithAction(nullptr, false);
        // The handlers are put on the main queue, not called in this loop, so they can't change
        // the list while it is walked.
        for (auto& message : pendingMessages_)
            if (isMeant(message)) message->executeCompletionHandlerWithUserInteraction(false);
        std::erase_if(pendingMessages_, isMeant);
    }

    void suspend(const FUEHUDSuspensionToken& token) { suspensionTokens_.push_back(token); }

    void resume(const FUEHUDSuspensionToken& token) {
        // Matched by identifier, not by category: of two tokens for the same category each must be
        // handed in, and handing in one of them twice has no further effect.
        std::erase_if(suspensionTokens_, [&](auto& held) { return held.identifier == token.identifier; });
        showNextMessageIfNecessary();
    }

private:
    // A message without a category is held back just by a token for all messages, since an empty
    // optional equals no string.
    bool mayShow(const FUEHUDMessage& message) const {
        return std::none_of(suspensionTokens_.begin(), suspensionTokens_.end(),
                            [&](auto& token) { return token.category == allMessagesCategory || token.category == message.category; });
    }

    void showNextMessageIfNecessary() {
        // Takes the oldest message that may show. Those held back keep their place, so a later one
        // can overtake them.
        const auto next = std::find_if(pendingMessages_.begin(), pendingMessages_.end(), [&](auto& message) { return mayShow(*message); });
        // Nothing is lost by returning while a message shows: hideHUDView calls this again when it
        // has gone.
        if (next == pendingMessages_.end() || overlayView->HUDView()) return;
        const auto message = *next;
        pendingMessages_.erase(next);
        activateOverlay();
        // The view reports the user first and the action second; hideHUDView takes them the other
        // way round.
        const auto view =
            message->makeView(weakly(this, [this](bool byUser, const FUEHUDMessageAction* action) { hideHUDView(action, byUser); }));
        overlayView->showHUDView(view, true, weakly(view.get(), [this, shown = view.get()] { didSlideIn(*shown); }));
    }

    // False just when VoiceOver runs and the view asks to wait for an answer. Such a message gets
    // no timer.
    static bool isTransient(const FUEHUDMessageView& view) {
        return !(UIAccessibilityIsVoiceOverRunning() && view.shouldWaitForDismissalDuringVoiceover());
    }

    void didSlideIn(FUEHUDMessageView& view) {
        // Dismissed while still sliding in: a timer started now would outlast the view's turn.
        if (view.isDismissing()) return;
        if (!isTransient(view)) return UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification, strong(&view));
        view.accessibilityElementsHidden = UIAccessibilityIsVoiceOverRunning();  // it is announced instead
        UIAccessibilityPostNotification(UIAccessibilityAnnouncementNotification, view.message()->voiceNotificationText());
        // Starts after the slide, so the message is fully visible for its whole duration.
        timer_ = mainQueue()->after(durationFromSeconds(view.message()->duration()),
                                    weakly(&view, [&view] { view.dismissWithAction(nullptr, false); }));
    }

    void hideHUDView(const FUEHUDMessageAction* action, bool userPrompted) {
        // Clears the timer as well as stopping it, as the user may have answered before the time
        // was up.
        if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
        const auto view = overlayView->HUDView();
        const auto message = view->message();
        // Runs the action's handler first, then queues the message's completion handler. Without
        // an action the completion is queued right away.
        message->executeActionHandler(action,
                                      [message, userPrompted] { message->executeCompletionHandlerWithUserInteraction(userPrompted); });
        // Whether the message had the focus is worked out now, while its view is still at hand.
        // The next message waits until the overlay has been removed, because showing it puts the
        // overlay in place again.
        overlayView->dismissHUDViewAnimated(true, weakly(this, [this, hadFocus = !isTransient(*view)] {
                                                overlayView->removeFromSuperview();
                                                if (hadFocus) UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification);
                                                showNextMessageIfNecessary();
                                            }));
    }

    void activateOverlay() {
        // The first overlay window on the main screen is preferred; the application's window is
        // the fallback.
        for (auto& window : UIScreen::mainScreen().windows())
            if (auto* host = dynamic_cast<FUEOverlayWindow*>(window.get())) return host->activateOverlay(overlayView, UIWindowLevelNormal);
        // Not in the foremost screen: that may close before the message has had its time.
        if (const auto window = fue_applicationWindow()) fue_fillWithSubview(*window, overlayView);
    }

    std::vector<FUEHUDMessage::Ref> pendingMessages_;  // the oldest first
    std::vector<FUEHUDSuspensionToken> suspensionTokens_;
    std::shared_ptr<Timer> timer_;
};

}  // namespace

void FUEHUDManager::showMessage(const FUEHUDMessage::Ref& message) {
    // Null is ignored. The copy is made on the calling thread before the job is queued, so the
    // caller may change the message afterwards.
    if (message) mainQueue()->async([copy = message->copy()] { FUEHUDManagerInternal::sharedInstance().showMessage(copy); });
}

void FUEHUDManager::dismissAndCallCompletionBlocksWithCategory(std::optional<std::string> category) {
    mainQueue()->async([category = std::move(category)] { FUEHUDManagerInternal::sharedInstance().dismissWithCategory(category); });
}

FUEHUDSuspensionToken FUEHUDManager::suspendMessagesWithCategory(std::string category) {
    const FUEHUDSuspensionToken token{makeUUID(), std::move(category)};
    // The token is returned before it takes effect, but a message shown after this call is queued
    // behind it and is held back.
    mainQueue()->async([token] { FUEHUDManagerInternal::sharedInstance().suspend(token); });
    return token;
}

FUEHUDSuspensionToken FUEHUDManager::suspendAllMessages() { return suspendMessagesWithCategory(allMessagesCategory); }

void FUEHUDManager::resumeMessagesWithToken(const FUEHUDSuspensionToken& token) {
    mainQueue()->async([token] { FUEHUDManagerInternal::sharedInstance().resume(token); });
}

void FUEHUDManager::setBottomOffset(double offset) { FUEHUDManagerInternal::sharedInstance().overlayView->setBottomOffset(offset); }

}  // namespace dulm
