#include "fetcher/session/class_state.h"
#include "platform/base/encoding.h"
#include "platform/storage/json.h"
#include "platform/system/system_log.h"

namespace dulm {

constexpr const char* persistedSessionsKey = "com.quemba.BVKSessionFetcher.downloads";
constexpr const char *destinationKey = "_destURL", *bodyKey = "_bodyURL";  // keys with "_" are ours, others the caller's
constexpr Duration waitForLostTask = 1s;

// The identifier: who it is, and what has to be known of it after a restart

std::string BVKSessionFetcher::createSessionIdentifierWithMetadata(const Dictionary& metadata) {
    Dictionary all = sessionIdentifierDefaultMetadata();  // the first to say something wins
    all.insert(metadata.begin(), metadata.end());
    const Dictionary info = sessionUserInfo();
    all.insert(info.begin(), info.end());
    const std::string uuid = makeUUID();
    std::string identifier = format("%@_%@", BVKSessionFetcherErrorDomain, uuid);
    if (!all.empty())
        if (auto json = jsonFromValue(all); json && !json->empty()) identifier += format("_%@", *json);
    std::lock_guard guard(lock_);
    sessionIdentifierUUID_ = uuid;
    sessionIdentifier_ = identifier;
    didCreateSessionIdentifier_ = true;
    return identifier;
}

Dictionary BVKSessionFetcher::sessionIdentifierDefaultMetadata() const {
    Dictionary metadata;
    if (const NSURL file = destinationFileURL()) metadata.emplace(destinationKey, file.absoluteString());
    if (const NSURL file = bodyFileURL()) metadata.emplace(bodyKey, file.absoluteString());
    return metadata;
}

std::optional<Dictionary> BVKSessionFetcher::sessionIdentifierMetadata() {
    std::lock_guard guard(lock_);
    const size_t uuid = sessionIdentifier_.find('_');
    const size_t json = uuid == std::string::npos ? uuid : sessionIdentifier_.find('_', uuid + 1);
    if (json == std::string::npos) return {};
    sessionIdentifierUUID_ = sessionIdentifier_.substr(uuid + 1, json - uuid - 1);
    const auto parsed = valueFromJson(sessionIdentifier_.substr(json + 1));
    auto* metadata = parsed ? parsed->getIf<Dictionary>() : nullptr;
    return metadata ? std::optional(*metadata) : std::nullopt;
}

void BVKSessionFetcher::setSessionIdentifier(const std::string& identifier) {
    {
        std::lock_guard guard(lock_);
        sessionIdentifier_ = identifier;
        usingBackgroundSession_ = true;
        canShareSession_ = false;
    }
    restoreFromMetadata();
}

void BVKSessionFetcher::restoreFromMetadata() {
    const Value metadata(sessionIdentifierMetadata().value_or(Dictionary()));
    std::lock_guard guard(lock_);
    if (auto* url = metadata[destinationKey].getIf<std::string>()) settings_.destinationFileURL = NSURL::fromString(*url);
    if (auto* url = metadata[bodyKey].getIf<std::string>()) settings_.bodyFileURL = NSURL::fromString(*url);
}

Dictionary BVKSessionFetcher::sessionUserInfo() {
    std::lock_guard guard(lock_);
    if (sessionUserInfo_.empty()) {
        sessionUserInfo_ = sessionIdentifierMetadata().value_or(Dictionary());
        std::erase_if(sessionUserInfo_, [](auto& entry) { return entry.first.starts_with('_'); });
    }
    return sessionUserInfo_;
}

void BVKSessionFetcher::forgetSessionIdentifier() {
    std::lock_guard guard(lock_);
    if (sessionIdentifier_.empty()) return;
    {
        std::lock_guard classGuard(class_->lock);
        class_->fetchersByIdentifier.erase(sessionIdentifier_);
    }
    sessionIdentifier_.clear();
    didCreateSessionIdentifier_ = false;
}

// After a restart

std::shared_ptr<BVKSessionFetcher> BVKSessionFetcher::fetcherWithSessionIdentifier(const std::string& identifier) {
    const auto state = classState();
    {
        std::lock_guard guard(state->lock);
        const auto known = state->fetchersByIdentifier.find(identifier);
        if (known != state->fetchersByIdentifier.end())
            if (auto living = known->second.lock()) return living;
    }
    if (!identifier.starts_with(BVKSessionFetcherErrorDomain)) return nullptr;
    auto fetcher = make<BVKSessionFetcher>();
    fetcher->setSessionIdentifier(identifier);
    fetcher->wasCreatedFromBackgroundSession_ = true;
    const std::string uuid = fetcher->read(fetcher->sessionIdentifierUUID_);
    fetcher->setCommentWithFormat("Resuming %@", uuid.empty() ? "?" : uuid);
    std::lock_guard guard(state->lock);
    state->fetchersByIdentifier[identifier] = fetcher;
    return fetcher;
}

static NSUserDefaults& defaultsOr(NSUserDefaults* own) { return own ? *own : NSUserDefaults::standardUserDefaults(); }

std::vector<std::string> BVKSessionFetcher::persistedSessions() {
    std::vector<std::string> identifiers;
    for (auto& stored : defaultsOr(classState()->userDefaults).arrayForKey(persistedSessionsKey).value_or(Array()))
        identifiers.push_back(stored.string());
    return identifiers;
}

std::vector<std::shared_ptr<BVKSessionFetcher>> BVKSessionFetcher::fetchersForBackgroundSessions() {
    std::vector<std::shared_ptr<BVKSessionFetcher>> fetchers;
    for (auto& identifier : persistedSessions()) {
        const auto fetcher = fetcherWithSessionIdentifier(identifier);
        if (!fetcher) continue;
        if (fetcher->wasCreatedFromBackgroundSession() && !fetcher->session()) fetcher->beginFetchWithCompletionHandler(nullptr);
        fetchers.push_back(fetcher);
    }
    classState()->hasRestoredSessions = true;
    return fetchers;
}

void BVKSessionFetcher::checkRestoredSession(NSURLSession& session) {
    write(shouldInvalidateSession_, true);
    session.getTasksWithCompletionHandler([self = strong(this)](auto& tasks) {
        if (!tasks.empty()) return;  // they report by themselves
        self->process_.main->after(waitForLostTask, [self] {
            if (self->sessionTask()) return;
            self->failToBeginFetchWithError(NSError(BVKSessionFetcherErrorDomain, BVKSessionFetcherErrorBackgroundTaskLost));
        });
    });
}

// The list of what runs

void BVKSessionFetcher::whenBackgroundSessionsAreKnown(Job job) { defaultsOr(classState()->userDefaults).whenRead(std::move(job)); }

std::vector<std::string> BVKSessionFetcher::activePersistedBackgroundSessions() {
    const auto state = classState();
    auto active = persistedSessions();
    std::lock_guard guard(state->lock);
    std::erase_if(active, [&](auto& identifier) {
        const auto known = state->fetchersByIdentifier.find(identifier);
        return known == state->fetchersByIdentifier.end() || known->second.expired();
    });
    return active;
}

static void store(NSUserDefaults& defaults, const std::vector<std::string>& identifiers) {
    if (identifiers.empty())
        defaults.removeObject(persistedSessionsKey);
    else
        defaults.setObject(Array(identifiers.begin(), identifiers.end()), persistedSessionsKey);
    defaults.synchronize();
}

/// What nobody carries on any more goes, but not before everything was taken up that the program before this one has left.
void BVKSessionFetcher::changePersistedBackgroundSessions(const std::function<bool(std::vector<std::string>&)>& change) {
    whenBackgroundSessionsAreKnown([state = class_, change] {
        auto sessions = state->hasRestoredSessions ? activePersistedBackgroundSessions() : persistedSessions();
        if (change(sessions)) store(defaultsOr(state->userDefaults), sessions);
    });
}

void BVKSessionFetcher::addPersistedBackgroundSessionToDefaults() {
    const std::string identifier = sessionIdentifier();
    if (identifier.empty()) return;
    changePersistedBackgroundSessions([identifier](auto& sessions) {
        if (std::find(sessions.begin(), sessions.end(), identifier) != sessions.end()) return false;
        sessions.push_back(identifier);
        return true;
    });
}

void BVKSessionFetcher::removePersistedBackgroundSessionFromDefaults() {
    const std::string identifier = sessionIdentifier();
    if (!identifier.empty())
        changePersistedBackgroundSessions([identifier](auto& sessions) { return std::erase(sessions, identifier) > 0; });
}

void BVKSessionFetcher::setUserDefaults(NSUserDefaults& defaults) { classState()->userDefaults = &defaults; }

// The system's own handler: it takes the program off the processor when the handler is called

void BVKSessionFetcher::handleEventsForBackgroundURLSession(const std::string& identifier, Job completionHandler) {
    if (auto fetcher = fetcherWithSessionIdentifier(identifier)) fetcher->setSystemCompletionHandler(std::move(completionHandler));
}

Job BVKSessionFetcher::systemCompletionHandler() const { return systemCompletionHandlerForSessionIdentifier(sessionIdentifier()); }

void BVKSessionFetcher::setSystemCompletionHandler(Job handler) { setSystemCompletionHandler(std::move(handler), sessionIdentifier()); }

void BVKSessionFetcher::setSystemCompletionHandler(Job handler, const std::string& identifier) {
    if (identifier.empty())
        return NSLog(format("%s with nil identifier", "+[BVKSessionFetcher setSystemCompletionHandler:forSessionIdentifier:]"));
    const auto state = classState();
    std::lock_guard guard(state->lock);
    if (handler)
        state->systemCompletionHandlers[identifier] = std::move(handler);
    else
        state->systemCompletionHandlers.erase(identifier);
}

Job BVKSessionFetcher::systemCompletionHandlerForSessionIdentifier(const std::string& identifier) {
    if (identifier.empty()) return nullptr;
    const auto state = classState();
    std::lock_guard guard(state->lock);
    const auto found = state->systemCompletionHandlers.find(identifier);
    return found == state->systemCompletionHandlers.end() ? nullptr : found->second;
}

void BVKSessionFetcher::URLSessionDidFinishEventsForBackgroundURLSession(const Session&) {
    removePersistedBackgroundSessionFromDefaults();
    const Job handler = systemCompletionHandler();
    if (!handler) return;
    setSystemCompletionHandler(nullptr);
    handler();
    std::shared_ptr<NSURLSession> finished;
    {
        std::lock_guard guard(lock_);
        auto own = std::exchange(session_, nullptr);
        if (shouldInvalidateSession_) finished = own;
        shouldInvalidateSession_ = false;
    }
    if (finished) finished->finishTasksAndInvalidate();
}

// Time to finish what runs in front

UIApplication& BVKSessionFetcher::fetcherUIApplication() {
    const auto state = classState();
    std::lock_guard guard(state->lock);
    return state->substituteApplication ? *state->substituteApplication : UIApplication::sharedApplication();
}

void BVKSessionFetcher::setSubstituteUIApplication(std::shared_ptr<UIApplication> application) {
    const auto state = classState();
    std::lock_guard guard(state->lock);
    state->substituteApplication = std::move(application);
}

void BVKSessionFetcher::beginBackgroundTask() {
    auto task = std::make_shared<std::atomic<UIApplication::BackgroundTask>>(UIApplication::UIBackgroundTaskInvalid);
    *task = fetcherUIApplication().beginBackgroundTask("BVKSessionFetcher", [weak = weak(this), task] {
        const UIApplication::BackgroundTask expired = *task;
        if (expired == UIApplication::UIBackgroundTaskInvalid) return;
        if (auto self = weak.lock()) {
            std::lock_guard guard(self->lock_);
            if (self->backgroundTaskIdentifier_ == expired) self->backgroundTaskIdentifier_ = UIApplication::UIBackgroundTaskInvalid;
        }
        fetcherUIApplication().endBackgroundTask(expired);
    });
    write(backgroundTaskIdentifier_, task->load());
}

void BVKSessionFetcher::endBackgroundTask() {
    UIApplication::BackgroundTask task = UIApplication::UIBackgroundTaskInvalid;
    {
        std::lock_guard guard(lock_);
        std::swap(task, backgroundTaskIdentifier_);
    }
    if (task != UIApplication::UIBackgroundTaskInvalid) fetcherUIApplication().endBackgroundTask(task);
}

}  // namespace dulm
