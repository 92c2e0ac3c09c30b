/*
 * Puts log calls on one serial queue, where a request goes to the tracker at once, or into a list
 * while a deadline is set. Making the gateway queues the tracker's set-up first, so that later
 * jobs find a tracker. A container's arrival or the deadline's timer ends the wait and runs the
 * list in order. Tracker fields take the queue but not the list, and so overtake held events.
 * Events whose action is on a configured list go to the tag manager's data layer as well.
 */
#include "analytics/gateway/analytics.h"

#include "analytics/dictionary_builder.h"
#include "analytics/dzw.h"
#include "analytics/gateway/background_dispatch.h"
#include "analytics/gateway/dimensions.h"
#include "analytics/gateway/experiments.h"
#include "foundation/config/flags.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/bundle.h"
#include "tag_manager/container_opener.h"

namespace dulm {

constexpr const char* applicationTrackingId = "QA-47290826-1";
constexpr const char* applicationContainerId = "BVK-RZPTDH";

/// An absence of 25 days is more than 32 bits hold, and with a clock that was set back it is less than none.
static int32_t wholeMilliseconds(double seconds) {
    // NaN is caught first, since clamp would let it through and its conversion to an integer is
    // undefined. The fraction is cut: 1.2345 gives 1234, 30 days (2592000000) give 2147483647 and
    // -86400 gives 0.
    return std::isnan(seconds) ? 0 : int32_t(std::clamp<double>(seconds * 1000, 0, INT32_MAX));
}

void JEUAnalytics::didMake() {
    // Queued before the helpers are made, so that the dimensions they write find tracker_ already
    // set.
    dispatchQueue_->async(weakly(this, [this] { startTracker(); }));
    helpers_ = {make<JEUAnalyticsDimensions>(), make<JEUAnalyticsBackgroundDispatch>(dispatchQueue_)};
}

void JEUAnalytics::startTracker() {
    DZW& library = DZW::sharedInstance();
    library.setTrackUncaughtExceptions(false);
    library.setDispatchInterval(JEUAnalyticsBackgroundDispatch::foregroundIntervalSeconds);
    library.logger()->setLogLevel(DZWLogLevel::Error);
    tracker_ = library.trackerWithTrackingId(applicationTrackingId);
    tracker_->setAllowIDFACollection(true);
    tracker_->set(kDZWSampleRate, "100.0");
    tracker_->set(kDZWAppVersion, NSBundle::mainBundle().bundleVersion);
    mainQueue()->async(weakly(this, [this] { setCustomDimensionsForStoredExperiments(); }));
}

void JEUAnalytics::setCustomDimensionsForStoredExperiments() {
    const auto stored = NSUserDefaults::standardUserDefaults().dictionaryForKey(kExperimentsDictionary);
    // Without a stored dictionary the loop is empty, and an identifier that the list doesn't know
    // is passed over.
    for (const auto& [identifier, value] : stored.value_or(Dictionary()))
        if (const auto experiment = JEUExperimentsList::sharedInstance().experimentWithIdentifier(identifier))
            recordParticipationInExperiment(*experiment, value);
}

// By way of the queue and then the main thread, so that it comes behind all that the start has to say about phone and user.
void JEUAnalytics::openContainer() {
    const Job open = weakly(this, [this] {
        TAGContainerOpener::openContainerWithId(applicationContainerId, TAGManager::instance(), TAGContainerOpener::PreferNonDefault,
                                                std::nullopt, strong(this));
    });
    dispatchQueue_->async([open] { mainQueue()->async(open); });
}

void JEUAnalytics::containerAvailable(const std::shared_ptr<TAGContainer>&) {
    // The container isn't looked at, so nullptr ends the wait too.
    dispatchQueue_->async(weakly(this, [this] { stopQueueing(); }));
}

void JEUAnalytics::setTracker(std::shared_ptr<DZWTracker> tracker) {
    // A held event reads tracker_ only when it runs, and so goes to the new tracker although it
    // was logged before.
    dispatchQueue_->async(weakly(this, [this, tracker] { tracker_ = tracker; }));
}

void JEUAnalytics::queueTrackerRequestsUntil(Date deadline) {
    dispatchQueue_->async(weakly(this, [this, deadline] {
        // While events are held for 6 more seconds, a call for 4 changes nothing; at the start,
        // distantFuture outlasts an ordinary deadline.
        if (!queueDeadline_ || *queueDeadline_ <= deadline) setQueueDeadline(deadline);
    }));
}

void JEUAnalytics::setQueueDeadline(std::optional<Date> deadline) {
    // The old timer has to go first, or it would release the events at the earlier deadline.
    if (const auto timer = std::exchange(queueTimer_, nullptr)) timer->invalidate();
    queueDeadline_ = deadline;
    if (!deadline || *deadline >= Date::distantFuture()) return;
    queueTimer_ = dispatchQueue_->after(durationFromSeconds(std::max(0.0, deadline->sinceNow())), weakly(this, [this] { stopQueueing(); }));
}

void JEUAnalytics::sendOrHold(Job request) {
    dispatchQueue_->async(weakly(this, [this, request = std::move(request)] {
        if (queueDeadline_)
            queue_.push_back(request);
        else
            request();
    }));
}

// In one job: an event that is on its way must not overtake the held ones.
void JEUAnalytics::stopQueueing() {
    // Clearing the deadline also cancels the timer; emptying the list as it is taken keeps a
    // second call from sending anything twice.
    setQueueDeadline(std::nullopt);
    for (const auto& request : std::exchange(queue_, {})) request();
}

void JEUAnalytics::logToAnalytics(const std::string& category, const std::string& action, const Label& label, const DZWNumber& value) {
    // Copies, because a held request outlives the caller's strings.
    sharedAnalytics().sendOrHold([=] { sharedAnalytics().sendEvent(category, action, label, value); });
}

void JEUAnalytics::logTimeToAnalytics(const std::string& category, const std::string& action, const Label& label, double seconds) {
    // One request for both, so that they are held or sent together and no other request comes
    // between.
    sharedAnalytics().sendOrHold([=] {
        sharedAnalytics().sendEvent(category, action, label, wholeMilliseconds(seconds));
        sharedAnalytics().sendTiming(category, seconds, action, label);
    });
}

void JEUAnalytics::logTimingToAnalytics(const std::string& category, double seconds, const std::string& name, const Label& label) {
    sharedAnalytics().sendOrHold([=] { sharedAnalytics().sendTiming(category, seconds, name, label); });
}

void JEUAnalytics::sendEvent(const std::string& category, const std::string& action, const Label& label, const DZWNumber& value) {
    tracker_->send(DZWDictionaryBuilder::createEventWithCategory(category, action, label, value).build());
    const auto forwarded = BXRFlags::flags().analyticsEventsForBVK();
    if (std::find(forwarded.begin(), forwarded.end(), action) == forwarded.end()) return;
    // The data layer keeps earlier values, so a missing label or value is written as "" or 0 in
    // place of the last event's.
    TAGManager::instance()->dataLayer()->pushAndGoOn(
        {{"event", action}, {"category", category}, {"action", action}, {"label", label.value_or("")}, {"value", value.value_or(0)}});
}

void JEUAnalytics::sendTiming(const std::string& category, double seconds, const std::string& name, const Label& label) {
    tracker_->send(DZWDictionaryBuilder::createTimingWithCategory(category, wholeMilliseconds(seconds), name, label.value_or("*")).build());
}

void JEUAnalytics::trackerSet(const std::string& name, const DZWText& value) {
    dispatchQueue_->async(weakly(this, [this, name, value] { tracker_->set(name, value); }));
}

void JEUAnalytics::setDimension(uint64_t index, const std::string& value) { trackerSet(DZWFields::customDimensionForIndex(index), value); }

void JEUAnalytics::recordParticipationInExperiment(const JEUExperiment& experiment, const Value& value) {
    sharedAnalytics().setDimension(experiment.customDimension, format("%@-%@", experiment.identifier, value));
}

}  // namespace dulm
