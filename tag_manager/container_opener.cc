/*
 * Joins openings of one container id into a single wait. The first opener registers its notifier,
 * has the manager open the container with a ContainerWait as callback, and starts a timer; openers
 * that come while the entry exists only add their notifier to it. A good enough version, a network
 * failure or the timer, whichever is first, takes the entry out and tells everyone in it. A
 * container without an entry has therefore been delivered already and is handed over at once. The
 * future is simply a notifier that remembers what it was given.
 */
#include "tag_manager/container_opener.h"

#include "platform/dispatch/process.h"
#include "platform/dispatch/run_loop.h"

namespace dulm {

constexpr Duration excessiveOpenTimeout = 100s;
constexpr Duration betweenLooksAtAFuture = 100ms;

namespace {

using OpenerNotifiers = std::vector<std::shared_ptr<TAGContainerOpenerNotifier>>;

/// Has an entry for each container that is being opened and hasn't been delivered.
struct WaitingNotifiers : NSObject {
    Lock lock;
    std::map<std::string, OpenerNotifiers> byContainerId;
};

/// The first opener of an id: waits for a load that satisfies it, or for its time to run out. Lives on the main queue.
class ContainerWait : public NSObject, public TAGContainerCallback {
public:
    explicit ContainerWait(TAGContainerOpener::OpenType openType) : takesOldOnes_(openType == TAGContainerOpener::PreferNonDefault) {}

    void containerRefreshSuccess(const Container& container, TAGRefreshType type) override {
        const Date refreshed = Date::since1970(container->lastRefreshTime() / 1000);
        // With PreferFresh, a saved version fetched 2 h ago ends the wait, while one fetched 13 h
        // ago leaves it to the network or the timer.
        const bool isOld = isTimeAgain(refreshed, seconds(TAGContainer::refreshPeriodOnSuccess));
        if (type == TAGRefreshType::Network || takesOldOnes_ || !isOld) callNotifiers(container);
    }

    void containerRefreshFailure(const Container& container, TAGRefreshFailure, TAGRefreshType type) override {
        // A failure to read the saved version is not the end, because the container then goes on
        // to ask the network.
        if (type == TAGRefreshType::Network) callNotifiers(container);
    }

    void callNotifiers(const Container& container) {
        // The timer fires even after a refresh has delivered. Without this flag it could take out
        // an entry that belongs to a later opening of the same id.
        if (std::exchange(haveNotified_, true)) return;
        auto& waiting = shared<WaitingNotifiers>();
        std::unique_lock guard(waiting.lock);
        const auto entry = waiting.byContainerId.extract(container->containerId());
        // Notifiers are called without the lock, since they may open containers themselves and
        // come back to it.
        guard.unlock();
        if (!entry) return;
        for (const auto& notifier : entry.mapped()) notifier->containerAvailable(container);
    }

private:
    const bool takesOldOnes_;
    bool haveNotified_ = false;
};

bool canOpenContainer(const std::string& containerId, const std::shared_ptr<TAGManager>& tagManager) {
    if (containerId.empty())
        TAGLog::error("containerId must be non-nil");
    else if (!tagManager)
        TAGLog::error("tagManager must be non-nil");
    return !containerId.empty() && tagManager;
}

}  // namespace

void TAGContainerOpener::openContainerWithId(const std::string& containerId, const std::shared_ptr<TAGManager>& tagManager,
                                             OpenType openType, std::optional<Duration> timeout,
                                             std::shared_ptr<TAGContainerOpenerNotifier> notifier) {
    if (!canOpenContainer(containerId, tagManager)) return;
    if (!notifier) return TAGLog::error("notifier must be non-nil");
    // A missing timeout compares as less than any duration, so only a given one can warn. It is
    // used all the same.
    if (timeout >= excessiveOpenTimeout)
        TAGLog::warning(format("Excessive timeout detected (%f). Timeout should be in seconds.", seconds(*timeout)));
    const Date deadline = Date::now() + seconds(timeout.value_or(defaultTimeout));

    auto& waiting = shared<WaitingNotifiers>();
    std::unique_lock guard(waiting.lock);
    auto container = tagManager->getContainerById(containerId);
    // Looking for the entry and adding to it happen under one lock. Otherwise a delivery in
    // between could leave the notifier in an entry that nobody takes out.
    if (container && !waiting.byContainerId.contains(containerId)) {
        guard.unlock();
        return notifier->containerAvailable(container);
    }
    waiting.byContainerId[containerId].push_back(std::move(notifier));
    // The first opener's wait tells this one too; the type and timeout given here play no part.
    if (container) return;

    const auto wait = make<ContainerWait>(openType);
    while (!container) {  // somebody may open it on the manager itself just now
        container = tagManager->openContainerById(containerId, wait);
        if (!container) container = tagManager->getContainerById(containerId);
    }
    // Time spent on opening counts: with a timeout of 2 s and 0.5 s spent, 1.5 s remain. A
    // deadline already passed becomes 0, so delivery still goes through the main queue.
    mainQueue()->after(durationFromSeconds(std::max(0.0, deadline.sinceNow())), [wait, container] { wait->callNotifiers(container); });
}

std::shared_ptr<TAGContainerFuture> TAGContainerOpener::openContainerWithId(const std::string& containerId,
                                                                            const std::shared_ptr<TAGManager>& tagManager,
                                                                            OpenType openType, std::optional<Duration> timeout) {
    if (!canOpenContainer(containerId, tagManager)) return nullptr;
    auto future = make<TAGContainerFuture>();
    openContainerWithId(containerId, tagManager, openType, timeout, future);
    return future;
}

std::shared_ptr<TAGContainer> TAGContainerFuture::get() {
    while (!isDone()) RunLoop::current().run(betweenLooksAtAFuture, [this] { return isDone(); });
    return container_;
}

}  // namespace dulm
