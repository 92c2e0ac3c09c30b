/*
 * Builds the runtime that evaluates a container's macros and tags, starting from a default, and
 * gives the application typed access to it. A new version never alters the runtime in use: it is
 * built apart and then put into runtime_ whole. Callers take their own reference first, so an
 * evaluation under way finishes on the runtime it began with. A null runtime is how the getters
 * and refresh() recognise a closed container. The lock covers state, times, tokens and handlers,
 * and is released before handlers or the manager are called.
 */
#include "tag_manager/containers/container.h"

#include "tag_manager/base/log.h"
#include "tag_manager/runtime/resource_util.h"

namespace dulm {

TAGContainer::TAGContainer(std::string containerId, std::shared_ptr<TAGDataLayer> dataLayer, std::weak_ptr<Owner> tagManager)
    : containerId_(std::move(containerId)),
      dataLayer_(std::move(dataLayer)),
      tagManager_(std::move(tagManager)),
      resourceStorage_(make<TAGResourceStorage>(containerId_)) {}

// Both steps hand out weak references to this object, which need an owner to exist, so they can't
// be done in the constructor.
void TAGContainer::didMake() {
    networkLoadScheduler_ = make<TAGResourceLoaderScheduler>(containerId_, networkLoadCallback());
    createInitialContainer();
}

// The version in use

void TAGContainer::createInitialContainer() {
    const auto binary = resourceStorage_->loadResourceFromContainerFile();
    // An invalid binary default is passed over like a missing one, and the property list and then
    // JSON get their turn.
    if (binary && setupEvaluatorsWithResource(*binary)) return;
    auto expanded = resourceStorage_->loadExpandedResourceFromPlistFile();
    if (!expanded) expanded = resourceStorage_->loadExpandedResourceFromJsonFile();
    if (!expanded) {
        TAGLog::error("No default container found; creating an empty container.");
        // Even without a default there must be a runtime, because a null one would mean "closed".
        expanded = make<TAGExpandedResource>();
    }
    setupEvaluatorsWithExpandedResource(std::move(expanded));
}

// Returns false only for an invalid resource. The runtime is assigned last, so after a failure the
// one before is still in use.
bool TAGContainer::setupEvaluatorsWithResource(const TAGPResource& resource) {
    try {
        setupEvaluatorsWithExpandedResource(TAGResourceUtil::expandResource(resource));
        return true;
    } catch (const NSException& exception) {
        if (exception.name() != "InvalidResourceException") throw;
        TAGLog::error(format("Not loading resource: %@ because it is invalid: %@", "version " + resource.version(), exception.what()));
        return false;
    }
}

void TAGContainer::setupEvaluatorsWithExpandedResource(std::shared_ptr<TAGExpandedResource> resource) {
    // The container owns the runtime and the runtime keeps these adapters, so a strong reference
    // would be a cycle. Handlers are looked up at each call, which lets one registered after
    // loading take effect.
    auto macroAdapter = [container = weak(this)](const std::string& name, const Dictionary& parameters) {
        const auto self = container.lock();
        const auto handler = self ? self->functionCallMacroHandlerForMacro(name) : nullptr;
        return handler ? handler(name, parameters) : Value();
    };
    auto tagAdapter = [container = weak(this)](const std::string& name, const Dictionary& parameters) {
        const auto self = container.lock();
        if (const auto handler = self ? self->functionCallTagHandlerForTag(name) : nullptr) handler(name, parameters);
        return Value("");
    };
    runtime_ = TAGRuntime::runtimeWithResource(std::move(resource), dataLayer_, macroAdapter, tagAdapter);
}

double TAGContainer::lastRefreshTime() const {
    std::lock_guard guard(lock_);
    return lastRefreshTime_;
}

std::string TAGContainer::resourceVersion() const {
    const auto runtime = runtime_.get();
    return runtime ? runtime->resource()->version : "";
}

// Values and tags

template <class T>
T TAGContainer::valueForKey(const char* getter, const std::string& key, TAGConverted<T> (*convert)(const TAGValue&)) {
    // This reference keeps the runtime alive if another thread closes the container during the
    // evaluation.
    const auto runtime = runtime_.get();
    if (!runtime) {
        TAGLog::error(format("%@ called for closed container", getter));
        return {};
    }
    try {
        // The conversion function fixes T and so the fallback: false, 0 or an empty string. An
        // exception from an application's macro handler ends here as well.
        return convert(runtime->evaluateMacroReference(key).value).value;
    } catch (const NSException& exception) {
        TAGLog::error(format("Calling %@ threw an exception: %@ Returning default value.", getter, exception.reason()));
        return {};
    }
}

bool TAGContainer::booleanForKey(const std::string& key) { return valueForKey("booleanForKey", key, TAGTypes::valueToBoolean); }
double TAGContainer::doubleForKey(const std::string& key) { return valueForKey("doubleForKey", key, TAGTypes::valueToDouble); }
int64_t TAGContainer::int64ForKey(const std::string& key) { return valueForKey("int64ForKey", key, TAGTypes::valueToInt64); }
std::string TAGContainer::stringForKey(const std::string& key) { return valueForKey("stringForKey", key, TAGTypes::valueToString); }

void TAGContainer::evaluateTags(const std::string& eventName) {
    if (const auto runtime = runtime_.get()) runtime->evaluateTags(eventName);
}

// Handlers

void TAGContainer::registerFunctionCallTagHandler(TagHandler handler, const std::string& tagName) {
    std::lock_guard guard(lock_);
    // A null handler is stored as an empty function, which the adapters treat like a missing one.
    functionCallTagHandlers_[tagName] = std::move(handler);
}

void TAGContainer::registerFunctionCallMacroHandler(MacroHandler handler, const std::string& macroName) {
    std::lock_guard guard(lock_);
    functionCallMacroHandlers_[macroName] = std::move(handler);
}

TAGContainer::TagHandler TAGContainer::functionCallTagHandlerForTag(const std::string& tagName) const {
    std::lock_guard guard(lock_);
    // The handler is copied out under the lock and called after it, so it may itself register
    // handlers.
    return functionCallTagHandlers_.contains(tagName) ? functionCallTagHandlers_.at(tagName) : nullptr;
}

TAGContainer::MacroHandler TAGContainer::functionCallMacroHandlerForMacro(const std::string& macroName) const {
    std::lock_guard guard(lock_);
    return functionCallMacroHandlers_.contains(macroName) ? functionCallMacroHandlers_.at(macroName) : nullptr;
}

// Refreshing by hand, and closing

bool TAGContainer::isDefaultContainerRefreshMode() const {
    const auto tagManager = tagManager_.lock();
    // Once the manager is gone, the container counts as not being in that mode.
    return tagManager && tagManager->isDefaultContainerRefreshMode();
}

void TAGContainer::refresh() {
    if (!runtime_.get()) return TAGLog::warning("refresh called for closed container");
    if (isDefaultContainerRefreshMode()) return TAGLog::warning("Container is in DEFAULT_CONTAINER mode. Refresh request is ignored.");
    std::unique_lock guard(lock_);
    // The checks above come first so that a request which would be ignored anyway uses up no
    // token.
    const bool accepted = refreshTokens_.useAvailableToken(Date::now());
    // loadAfterDelay() takes the same lock.
    guard.unlock();
    if (!accepted) return TAGLog::verbose("Container refresh was called too often. Ignored.");
    TAGLog::verbose("Container refresh requested.");
    loadAfterDelay(0s);
}

void TAGContainer::close() {
    // The manager may hold the last other reference, and removeContainer() would then destroy this
    // object while close() is still running.
    const auto self = strong(this);
    {
        std::lock_guard guard(lock_);
        // State and scheduler change under the lock that loadAfterDelay() holds while it checks
        // the state, so no load can be scheduled once this block is done.
        state_ = Closed;
        networkLoadScheduler_->close();
    }
    callback_ = nullptr;
    runtime_ = nullptr;
    if (const auto tagManager = tagManager_.lock()) tagManager->removeContainer(*this);
}

}  // namespace dulm
