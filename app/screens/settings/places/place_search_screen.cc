/*
 * Connects a suggestion list, a source of places and an overlay. Typing goes straight to the
 * source, while a picked suggestion starts a look-up of its details, during which the overlay
 * covers the list. The answer ends the overlay's wait, is checked, and goes to the delegate; the
 * delegate hears a second time once the overlay has faded out. lookups_ counts the open waits,
 * overlay_ says which stage the overlay is in, and hasSelected_ carries a success over to the end
 * of the fade.
 */
#include "app/screens/settings/places/place_search_screen.h"

#include "assistant/client/account_preferences.h"
#include "assistant/client/request_payload.h"
#include "assistant/client/tarnwell_client.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"
#include "ui/framework/additions/animations.h"
#include "ui/framework/additions/controllers.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

constexpr double overlayFade = 0.3;

JEULocationSuggestionViewController::JEULocationSuggestionViewController() {
    setTitle(localizedStringForKey("LOCATION_SUGGESTION_CONTROLLER_TITLE", "Set location"));
}

void JEULocationSuggestionViewController::didMake() {
    JEUViewController::didMake();
    setEdgesForExtendedLayout(UIRectEdgeNone);
    search_->suggestionDelegate = weak(this);
}

void JEULocationSuggestionViewController::viewDidLoad() {
    JEUViewController::viewDidLoad();
    addFillingChild(*this, search_);
    // Added after the search, so that it lies above it.
    addFillingSubview(*view(), activityOverlay_);
    activityOverlay_->setHidden(true);
}

void JEULocationSuggestionViewController::viewWillDisappear(bool animated) {
    JEUViewController::viewWillDisappear(animated);
    slowServer_.end();
}

std::shared_ptr<UIScrollView> JEULocationSuggestionViewController::navigationPrimaryScrollView() {
    (void)search_->view();
    return search_->tableView();
}

// Looking up

void JEULocationSuggestionViewController::userDidSelectSuggestion(const Value& value) {
    const auto place = value.object<HXBPlaceSuggestion>();
    if (!place) return;
    // The place is handed on before the look-up, so it may be among the recent ones even if the
    // look-up fails.
    places_->userDidSelectSuggestion(value);
    // This has to come before beginShowingActivityIndicator, which does nothing as long as no
    // suggestion was picked.
    currentSuggestionLookup_ = place;
    const auto payload = make<HXBRequestPayload>();
    payload->placeDetailsQuery()->setReference(place->reference());
    jeu_addCurrentLocation(*payload);
    beginShowingActivityIndicator();
    const auto take = [this, place](const JEUTarnwellClient::Response& response) { lookUpWasAnswered(place, response); };
    make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(*payload, forSamePerson(this, take));
}

void JEULocationSuggestionViewController::lookUpWasAnswered(const std::shared_ptr<HXBPlaceSuggestion>& place,
                                                            const Result<std::shared_ptr<HXBResponsePayload>>& response) {
    // Comes before the checks, since each answer, failed or outdated, has to balance the begin of
    // its request.
    endShowingActivityIndicator();
    if (!response) return showPlaceEditError(response.error());
    // Compares the objects, not their contents: an answer for an earlier pick is dropped.
    if (place != currentSuggestionLookup_) return;
    const auto location = (*response)->placeDetailsResponse()->location();
    if (location->address().empty()) return showPlaceEditError(JEUVeyError::errorWithType(JEUVeyError::BadResponse));
    // The hiding was only queued above, so this is set before the overlay has gone, and the
    // delegate is later told of the finish.
    hasSelected_ = true;
    if (const auto host = delegate.lock()) host->suggestionControllerDidSelectLocation(*this, location);
}

// The overlay

void JEULocationSuggestionViewController::beginShowingActivityIndicator() {
    if (!currentSuggestionLookup_) return;
    ++lookups_;
    if (overlay_ == Hidden) showActivityOverlay();
}

void JEULocationSuggestionViewController::endShowingActivityIndicator() {
    // The guard is the same as in the begin, so that both count or neither does. With two begins
    // the first end leaves 1 and returns; the second reaches 0 and starts the leaving.
    if (!currentSuggestionLookup_ || --lookups_ > 0 || overlay_ != Showing) return;
    overlay_ = Leaving;
    slowServer_.end();
    // Put off to a later turn, so a delegate called right after this end can still do its work
    // before the fade starts.
    mainQueue()->async(weakly(this, [this] { hideActivityOverlay(); }));
}

void JEULocationSuggestionViewController::showActivityOverlay() {
    overlay_ = Showing;
    slowServer_.begin();
    const auto host = delegate.lock();
    const auto text = host ? host->loadingTextForSuggestionController(*this) : std::nullopt;
    activityOverlay_->setText(text ? *text : localizedStringForKey("LOCATION_SUGGESTION_CONTROLLER_LOADING", "Loading location…"));
    view()->setUserInteractionEnabled(false);
    // Alpha 0 is set without animation, so that the fade below starts from an invisible overlay.
    jeu_performWithoutAnimation([this] {
        activityOverlay_->setAlpha(0);
        activityOverlay_->setHidden(false);
        activityOverlay_->startAnimating();
    });
    UIView::animateWithDuration(overlayFade, [this] { activityOverlay_->setAlpha(1); });
}

void JEULocationSuggestionViewController::hideActivityOverlay() {
    // Runs last, after the activity has stopped and the fade of 0.3 seconds is over. Until then
    // the view takes no touches, so no second place can be picked.
    const auto gone = weakly(this, [this](bool) {
        activityOverlay_->setHidden(true);
        view()->setUserInteractionEnabled(true);
        overlay_ = Hidden;
        const auto host = delegate.lock();
        // The flag is cleared even when there is no host, so it can't count for a later look-up.
        // The call stands at the end because the host may close the screen.
        if (std::exchange(hasSelected_, false) && host) host->suggestionControllerDidFinish(*this);
    });
    activityOverlay_->stopAnimatingImmediately(false, weakly(this, [this, gone] {
                                                   UIView::animateWithDuration(
                                                       overlayFade, [this] { activityOverlay_->setAlpha(0); }, gone);
                                               }));
}

}  // namespace dulm
