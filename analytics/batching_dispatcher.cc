/*
 * Keeps analytics hits in a store and sends them in batches, on the analytics thread that
 * onThread() leads to. A queued hit passes store() and persist(); the timer or a caller then
 * starts dispatchOnce(), which picks hits, builds one request and keeps its connection. The answer
 * goes through didSendHits(), which deletes what was delivered, and finishRequest(), which sets or
 * ends the waiting after a failure. Without a handler, a good result starts the next dispatch
 * until the store is empty. The conditions for sending are set through change(), so that the timer
 * follows them.
 */
#include "analytics/batching_dispatcher.h"

#include <charconv>

#include "analytics/fields.h"
#include "analytics/hit_util.h"
#include "analytics/properties_store.h"
#include "analytics/thread.h"
#include "platform/base/text.h"
#include "platform/base/unset_clock.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr Duration firstDispatchDelay = 1s;
constexpr Duration timeOfOneMoment = 1s;
constexpr size_t shortestPostedHit = 2000;  // bytes
constexpr int64_t statusesAgainstBatches[] = {302, 404, 502};

static Value parameterOf(const Dictionary& hit, const char* key) {
    const auto found = hit.find(key);
    return found == hit.end() ? Value() : found->second;
}

// A hit without this parameter goes by HTTPS.
static bool goesOverPlainHTTP(const DZWHit& hit) { return parameterOf(hit.parameters, kDZWUseSecure) == "0"; }

// Decides by the client's hash, so that one client is in or out as a whole at a given rate. The
// remainder counts in hundredths of a percent: a rate of 25 makes the border 2500, so 2499 is kept
// and 2500 dropped. A rate that is missing or isn't wholly a number keeps the hit.
static bool isSampledOut(const Dictionary& hit) {
    const std::string text = trim(parameterOf(hit, kDZWSampleRate).string());
    double percent = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), percent);
    if (read.ec != std::errc() || read.ptr != text.data() + text.size()) return false;
    return DZWHitUtil::dzHash(parameterOf(hit, kDZWClientId).string()) % 10000 >= percent * 100;
}

/// The store refuses a zero byte and what isn't UTF-8; one such dimension would cost every later hit of its tracker.
static void mendUnstorableTexts(Dictionary& hit) {
    for (auto& [key, value] : hit)
        if (const auto* text = value.getIf<std::string>())
            value = replaceAll(utf8FromUtf16(utf16FromUtf8(*text)), std::string(1, '\0'), "\uFFFD");
}

void DZWBatchingDispatcher::didMake() {
    const std::string host(NSURL::fromString(settings_.httpsURL).host());
    const Job firstAttempt = weakly(this, [this] {
        rescheduleDispatch();  // should it fail, nothing else would start the timer
        timerFired();
    });
    onThread([this, firstAttempt] { timer_ = RunLoop::current().after(firstDispatchDelay, firstAttempt); });
    const auto hostChanged = [this](HostStatus status) {
        onThread([this, status] {
            // timerFired() skips its turns while the retry is waiting, so without this a host that
            // is back would still have to wait.
            retry_.stop();  // what has changed may have helped
            change(hostReachable_, status != HostStatus::NotReachable);
        });
    };
    reachability_ = DZWReachabilityChecker::checkerWithHost(host, weakly(this, hostChanged));
    reachability_->start();
}

void DZWBatchingDispatcher::onThread(Job job) {
    // The strong reference keeps the dispatcher alive until the job has run, which is why jobs may
    // capture a bare this.
    DZWThread::get().perform([self = strong(this), job = std::move(job)] { job(); });
}

void DZWBatchingDispatcher::setSettings(Settings settings) {
    onThread([this, settings = std::move(settings)] { settings_ = settings; });
}

void DZWBatchingDispatcher::setUrlConnectionClass(DZWConnectionClass connectionClass) {
    onThread([this, connectionClass = std::move(connectionClass)] { urlConnectionClass_ = connectionClass; });
}

void DZWBatchingDispatcher::close() {
    reachability_->stop();
    onThread([this] {
        change(closed_, true);
        if (!connection_) return;
        connection_->cancel();
        // This also gives a waiting handler its answer, an error. Should the connection answer
        // after all, closed_ keeps the request from being finished twice.
        finishRequest(DZWDispatchResult::Error);  // now: we may be gone before the connection answers
    });
    dataStore_->close();
}

// Storing

void DZWBatchingDispatcher::queueModel(DZWTrackerModel model) {
    if (optOut_) return;
    onThread([this, model = std::move(model)] {
        // Asked again here, because opting out or closing may have come while the job was waiting;
        // a hit stored then would outlive the deletion.
        if (!optOut_ && !closed_) store(model.buildDictionary());
    });
}

void DZWBatchingDispatcher::queueDispatch(Dictionary hit) {
    if (optOut_) return;
    onThread([this, hit = std::move(hit)] {
        if (!optOut_ && !closed_) store(hit);
    });
}

void DZWBatchingDispatcher::store(Dictionary hit) {
    mendUnstorableTexts(hit);
    // Comes before the numbering, so that a hit left out by sampling uses up no number and leaves
    // no gap.
    if (isSampledOut(hit)) return;
    if (const std::string trackingId = parameterOf(hit, kDZWTrackingId).string(); !trackingId.empty()) {
        const std::string clientId = parameterOf(hit, kDZWClientId).string();
        if (auto number = DZWAnalyticsPropertiesStore::sharedInstance().nextHitNumberForTrackingId(trackingId, clientId))
            hit[kDZWHitNumber] = *number;
    }
    // The time moves from the parameters to the hit's own field. Anything but a date there is
    // dropped for the present time.
    const Value givenTime = parameterOf(hit, kDZWTimestamp);
    hit.erase(kDZWTimestamp);
    persist({givenTime.getIf<Date>() ? *givenTime.getIf<Date>() : Date::now(), hit});
    attribution_->checkIAdCampaignAttributionWithHitParameters(hit);
}

void DZWBatchingDispatcher::persist(const DZWHit& hit) {
    if (const auto added = dataStore_->addHit(hit))
        dzw::verbose("Saved hit: %@", Value(Dictionary{{"timestamp", hit.timestamp}, {"parameters", hit.parameters}}));
    else
        dzw::error("Failed to save hit: %@", added.error());
    // The first hit sets the delay and those of the next second share its write. The strong
    // reference lets that write happen even if nobody else holds the dispatcher any more.
    if (!std::exchange(saveIsDue_, true)) DZWThread::get().loop().after(timeOfOneMoment, [self = strong(this)] { self->saveHits(); });
    change(hasHits_, true);
}

/// Once for all that came together: each write costs the disk fifty times what a hit takes.
void DZWBatchingDispatcher::saveHits() {
    saveIsDue_ = false;
    if (closed_) return;
    if (const auto saved = dataStore_->save(); !saved) dzw::error("Failed to save hits: %@", saved.error());
}

// Sending

void DZWBatchingDispatcher::dispatch() {
    onThread([this] { dispatchOnce(nullptr); });
}

void DZWBatchingDispatcher::dispatchWithCompletionHandler(DZWDispatchHandler handler) {
    // An interval below zero leaves no timer in rescheduleDispatch(): from here on the caller sets
    // the pace.
    if (handler) setDispatchInterval(-1);
    onThread([this, handler = std::move(handler)] { dispatchOnce(handler); });
}

void DZWBatchingDispatcher::dispatchOnce(const DZWDispatchHandler& handler) {
    // One request at a time: a second one would fetch the same hits, which stay in the store until
    // the first is answered. A handler that comes meanwhile hears NoData, though there may be
    // hits.
    if (!canDispatch() || connection_) return finishDispatch(handler, DZWDispatchResult::NoData);
    // Once the retry interval is over, batches get another chance; until then hitsForDispatch()
    // sends single hits.
    if (isTimeAgain(batchFailedTime_, settings_.batchRetryInterval)) batchFailedTime_.reset();
    const Batch hits = hitsForDispatch();
    if (hits.empty()) {
        change(hasHits_, false);
        return finishDispatch(handler, DZWDispatchResult::NoData);
    }
    saveHits();  // before anybody hears their numbers: a killed program would give them again
    NSNotificationCenter::defaultCenter().post(DZWWillDispatchNotification, strong(this));
    const auto request = requestForHits(hits);
    if (!request) {
        dzw::error("Failed to generate request for hit(s).");
        // Hits that make no request would come first again at the next dispatch and block those
        // behind them, so they are deleted. That counts as good, and without a handler the next
        // hits follow.
        return finishDispatch(handler, deleteHits(hits) ? DZWDispatchResult::Good : DZWDispatchResult::Error);
    }
    dzw::verbose("Sending hit(s) %@: %@", request->HTTPMethod, request->URL.absoluteString());
    const DZWConnection::Handler answered = weakly(this, [this, hits](auto& response, auto&, auto& error) {
        // The answer comes on the main queue, but the store and the state belong to the analytics
        // thread. The hits travel along by value, since their ids are needed for the deletion.
        onThread([this, hits, response, error] {
            if (!closed_) finishRequest(didSendHits(hits, response, error));
        });
    });
    handlerOfConnection_ = handler;
    connection_ = urlConnectionClass_.connect(request, mainQueue(), answered);
}

std::vector<DZWHit> DZWBatchingDispatcher::nextPendingHits() {
    const Date cutOff = Date::now() - settings_.maxHitAge;
    // Stale hits take up places under the fetch limit, so after their deletion the store is asked
    // again, until a fetch brings none or nothing.
    while (true) {
        auto hits = dataStore_->fetchHitsWithLimit(settings_.maxHitsPerDispatch);
        if (!hits) {
            dzw::error("Failed to load pending hits: %@", hits.error());
            return {};
        }
        for (DZWHit& hit : *hits)  // what was stored before the clock was set counts as new; what can't be read is older still
            if (hit.timestamp >= Date::since1970(0) && hit.timestamp < firstLikelyDate) hit.timestamp = Date::now();
        std::vector<DZWHit> stale;
        std::copy_if(hits->begin(), hits->end(), std::back_inserter(stale), [&](auto& hit) { return hit.timestamp <= cutOff; });
        if (stale.empty()) return std::move(*hits);
        if (!deleteHits(stale)) return {};  // or the same ones would come again for ever
    }
}

DZWBatchingDispatcher::Batch DZWBatchingDispatcher::hitsForDispatch() {
    const auto pending = nextPendingHits();
    if (pending.empty()) {
        dzw::info("No pending hits.");
        return {};
    }
    Batch hits;
    // One request has one scheme, and the first hit chooses it. Of pending hits by HTTPS, HTTP and
    // HTTPS, the first and third go together and the second waits for a later dispatch.
    for (const auto& hit : pending)
        if (goesOverPlainHTTP(hit) == goesOverPlainHTTP(pending.front())) hits.push_back({hit, DZWRequestBuilder::parametersForHit(hit)});
    // This can only shorten the batch: it holds at least the first pending hit, and the count is
    // between 1 and its size.
    hits.resize(hitsInBatch(hits, batchFailedTime_ ? DZWBatchingStrategy::None : settings_.batchingStrategy, settings_.maxBodySize));
    return hits;
}

std::shared_ptr<NSURLRequest> DZWBatchingDispatcher::requestForHits(const Batch& hits) const {
    auto exceeds = [](size_t size, size_t limit) { return limit != 0 && size > limit; };
    std::vector<std::string> lines;
    // An overlong hit is left out of the text but stays in the batch, so it is deleted with the
    // others once the request is answered.
    for (const auto& hit : hits)
        if (!exceeds(hit.text.size(), settings_.maxHitSize)) lines.push_back(hit.text);
    if (lines.empty()) return nullptr;
    const std::string payload = join(lines, "\n");
    // Possible for a single hit, as a batch has at least one, however long it is.
    if (exceeds(payload.size(), settings_.maxBodySize)) return nullptr;

    const bool plain = goesOverPlainHTTP(hits.front());
    // Counts the hits of the batch, not the lines: of two hits with one left out, the other still
    // goes to the batch address.
    if (hits.size() == 1) {
        const std::string& endpoint = plain ? settings_.httpURL : settings_.httpsURL;
        if (payload.size() < shortestPostedHit) return requestBuilder_.requestGetUrl(endpoint, payload);
        return requestBuilder_.requestPostUrl(endpoint, payload, DZWCompression::None);
    }
    auto request =
        requestBuilder_.requestPostUrl(plain ? settings_.httpBatchURL : settings_.httpsBatchURL, payload, settings_.compressionStrategy);
    // Measured once more, because the body as built, compressed or not, is what gets sent.
    return exceeds(request->HTTPBody->size(), settings_.maxBodySize) ? nullptr : request;
}

DZWDispatchResult DZWBatchingDispatcher::didSendHits(const Batch& hits, const std::shared_ptr<NSURLResponse>& response,
                                                     const NSError& error) {
    const bool answered = statusCodeOf(response) != 0;
    // The listed statuses speak against batches alone. A 404 for twenty hits keeps them and turns
    // to single sending; a 404 for one hit becomes -1 here, passes the check, and the hit is
    // deleted as delivered. The log shows -1 then, too.
    const int64_t status = answered && hits.size() > 1 ? statusCodeOf(response) : -1;
    if (std::count(std::begin(statusesAgainstBatches), std::end(statusesAgainstBatches), status)) {
        batchFailedTime_ = Date::now();
        dzw::info("Hit(s) not dispatched, falling back to non-batching mode: HTTP status %ld", status);
        return DZWDispatchResult::Error;
    }
    // Without a status the hits stay for another try. With one outside the list they go, even a
    // 500.
    const bool deleted = answered && deleteHits(hits);
    if (answered) dzw::info("%lu hit(s) sent", hits.size());
    if (error)
        dzw::info("Dispatch error: %@", error);
    else
        dzw::info("Hit(s) dispatched: HTTP status %ld", status);
    // If the deletion failed, the same hits would be sent again at once after a good result; an
    // error makes the timer wait first.
    return deleted && !error ? DZWDispatchResult::Good : DZWDispatchResult::Error;
}

void DZWBatchingDispatcher::finishRequest(DZWDispatchResult result) {
    // Must be empty before the next dispatch, which dispatchOnce() refuses while a connection is
    // there.
    connection_ = nullptr;
    if (result == DZWDispatchResult::Good)
        retry_.stop();
    else
        retry_.later(mainQueue(), [] {});  // the timer goes on when it is over
    finishDispatch(std::exchange(handlerOfConnection_, nullptr), result);
}

void DZWBatchingDispatcher::finishDispatch(const DZWDispatchHandler& handler, DZWDispatchResult result) {
    // With a handler it ends after one batch, and whoever gave it decides about the next. Without
    // one, only a good result goes on, by way of the run loop and not by a nested call, so a long
    // queue doesn't deepen the stack.
    if (handler)
        mainQueue()->async([handler, result] { handler(result); });
    else if (result == DZWDispatchResult::Good)
        RunLoop::current().perform(weakly(this, [this] { dispatch(); }));
}

// True only if the hits are deleted and that is saved, too. Afterwards the store is counted anew,
// as hits may have been added since the fetch; a count that can't be had is taken as 0, which
// stops the timer until the next hit is stored.
template <class Hits>
bool DZWBatchingDispatcher::deleteHits(const Hits& hits) {
    std::vector<DZWHit::Id> ids;
    for (const DZWHit& hit : hits) ids.push_back(hit.objectID);
    const auto deleted = dataStore_->deleteHitsWithIds(ids);
    if (deleted) dzw::info("hit(s) Successfully deleted");
    const auto saved = deleted ? dataStore_->save() : deleted;
    if (!saved) dzw::error("Unable to save after deleting hit(s): %@", saved.error());
    change(hasHits_, dataStore_->hitCount().valueOr(0) > 0);
    return bool(saved);
}

void DZWBatchingDispatcher::setOptOut(bool optOut) {
    // Only the step from in to out deletes; setting the same value again does nothing, and opting
    // in brings nothing back.
    if (!optOut_.exchange(optOut) && optOut) onThread([this] { deleteAllHits(); });
}

void DZWBatchingDispatcher::deleteAllHits() {
    if (const auto deleted = dataStore_->deleteAllHits(); !deleted)
        dzw::error("Failed to delete all hits for opt-out: %@", deleted.error());
    if (const auto saved = dataStore_->save(); !saved)
        dzw::error("Failed to save after updating opt-out property %@: %@", "and deleting pending hits", saved.error());
    change(hasHits_, false);
}

// The timer runs only while there is something to send and a way to send it.

void DZWBatchingDispatcher::setDispatchInterval(double seconds) {
    if (dispatchInterval_.exchange(seconds) != seconds) onThread([this] { rescheduleDispatch(); });
}

void DZWBatchingDispatcher::change(bool& condition, bool value) {
    // An unchanged value must leave the timer alone: persist() comes here for each hit, and hits
    // more frequent than the interval would otherwise put the timer off again and again.
    if (std::exchange(condition, value) != value) rescheduleDispatch();
}

void DZWBatchingDispatcher::rescheduleDispatch() {
    // The old timer goes in any case, so two never run side by side, and an interval of zero or
    // less leaves none.
    if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
    const Duration interval = durationFromSeconds(dispatchInterval_);
    if (interval > 0s && canDispatch()) timer_ = RunLoop::current().after(interval, weakly(this, [this] { timerFired(); }), interval);
}

void DZWBatchingDispatcher::timerFired() {
    if (canScheduleDispatch() && !retry_.isWaiting()) dispatch();
}

}  // namespace dulm
