/*
 * Holds a tracker's parameters and turns them into the dictionary of a finished hit. Stored
 * parameters win over the computed ones, which come from a table of functions that read the device
 * and the data store. valueForKey computes a single one on the library's thread and waits;
 * buildDictionary computes all that are missing in place, in table order. Screen view count, cache
 * buster and defaults are shared by the whole process, while copies of a model share their data
 * store.
 */
#include "analytics/tracker_model.h"

#include "analytics/fields.h"
#include "analytics/hit_util.h"
#include "analytics/log.h"
#include "analytics/thread.h"
#include "analytics/util.h"
#include "platform/system/advertising.h"
#include "platform/system/bundle.h"

namespace dulm {

constexpr int64_t idfaChangeWindowSeconds = 86400;

/// What all models of a process share.
struct DZWModelCommons : NSObject {
    DZWModelCommons() {
        const NSBundle& bundle = NSBundle::mainBundle();
        const std::string name = bundle.bundleName.empty() ? bundle.bundleIdentifier : bundle.bundleName;
        defaultParameters = {{kDZWAppName, name},
                             {kDZWAppVersion, bundle.shortVersion},
                             {kDZWAppId, bundle.bundleIdentifier},
                             {kDZWStoredVersion, kDZWVersion}};
        // An empty default is removed, so the hit leaves the parameter out instead of sending it
        // blank.
        std::erase_if(defaultParameters, [](auto& parameter) { return parameter.second.string().empty(); });
        if (name.empty()) dzw::warning("could not load application name or identifier.");
        if (!ASIdentifierManager::sharedManager().isAvailable) dzw::verbose("idfa class missing, won't collect idfa");
    }
    Dictionary defaultParameters;
    // Begins at 1 or more, the range that willSendScreenView keeps to.
    std::atomic<uint32_t> screenViews = 1 + randomBelow(INT32_MAX - 1);
    std::atomic<uint64_t> cacheBuster = randomBits();
};

DZWTrackerModel::DZWTrackerModel(std::shared_ptr<DZWDataStore> dataStore)
    : dataStore_(std::move(dataStore)), parameters_(shared<DZWModelCommons>().defaultParameters) {}

// In this order: the advertising identifier may change the count of changes and the client id.
std::span<const DZWTrackerModel::Computed> DZWTrackerModel::computedParameters() {
    using Model = const DZWTrackerModel&;
    static constexpr Computed table[] = {
        {kDZWLanguage, [](Model) -> Value { return DZWHitUtil::systemLanguage(); }},
        {kDZWIdfa, [](Model model) { return model.idfa(); }},
        {kDZWAdTargetingEnabled, [](Model model) { return model.adTargetingEnabled(); }},
        {kDZWDeviceModelVersion, [](Model) -> Value { return DZWHitUtil::deviceModelVersion(); }},
        {kDZWScreenResolution, [](Model) -> Value { return DZWHitUtil::systemScreenResolution(); }},
        {kDZWRixpoId, [](Model) -> Value { return std::to_string(shared<DZWModelCommons>().screenViews); }},
        {kDZWIdfaChangeCount, [](Model model) { return model.crc(); }},
        {kDZWClientId, [](Model model) -> Value { return model.dataStore_->clientId(); }},
        {kDZWDataSource, [](Model) -> Value { return "app"; }},
    };
    return table;
}

Value DZWTrackerModel::valueForKey(const std::string& key) const {
    // A stored value hides the computed one even when it is empty.
    if (const auto stored = parameters_.find(key); stored != parameters_.end()) return stored->second;
    for (const auto& computed : computedParameters())
        if (key == computed.key) return DZWThread::get().performAndWait([model = *this, computed] { return computed.compute(model); });
    return {};
}

DZWTrackerModel DZWTrackerModel::copyWithOverride(const Dictionary& parameters) const {
    DZWTrackerModel copy = *this;
    DZWUtil::layOver(copy.parameters_, parameters);
    return copy;
}

Dictionary DZWTrackerModel::buildDictionary() const {
    Dictionary hit = parameters_;
    // Computes without changing threads, and some functions write to the data store, so this
    // belongs on the library's thread.
    for (const auto& computed : computedParameters())
        if (!hit.contains(computed.key)) hit[computed.key] = computed.compute(*this);
    // Set after the parameters, so no caller can override the version fields.
    hit[kDZWLibraryVersion] = "m3.1";
    hit[kDZWProtocolVersion] = "1";
    // Catches a client id that was stored as empty text, which the loop above took as present.
    if (hit[kDZWClientId].string().empty()) hit[kDZWClientId] = dataStore_->clientId();
    // The atomic increment gives each hit its own number, even with several trackers.
    hit[kDZWCacheBuster] = std::to_string(shared<DZWModelCommons>().cacheBuster++);
    return hit;
}

void DZWTrackerModel::willSendScreenView() {
    auto& counter = shared<DZWModelCommons>().screenViews;
    uint32_t seen = counter;
    // Stays within 1 to INT32_MAX: 5 becomes 6, and INT32_MAX leaves the remainder 0 and becomes
    // 1. When another thread was faster, the exchange reloads the value seen and the loop tries
    // again.
    while (!counter.compare_exchange_weak(seen, seen % INT32_MAX + 1)) {}
}

// Compares the identifier with the hash in the data store, which is made together with the client
// id. A first sight stores just the hash; a different identifier also raises the count and brings
// a new client id.
Value DZWTrackerModel::idfa() const {
    const auto& source = ASIdentifierManager::sharedManager();
    if (!allowIDFACollection || !source.isAvailable) return {};
    const std::string identifier = source.advertisingIdentifier;
    if (identifier.empty()) return {};
    const std::string known = dataStore_->hashedIdfa();
    if (known == DZWHitUtil::hashIdfa(identifier, dataStore_->clientId())) return identifier;
    if (!known.empty()) {
        dataStore_->setIdfaChangeCount(dataStore_->idfaChangeCount() + 1);
        dataStore_->setClientId(DZWHitUtil::generateClientId());
    }
    // Has to come after setClientId. A hash made with the former client id would not match next
    // time, and the same identifier would count as changed again.
    dataStore_->setHashedIdfa(DZWHitUtil::hashIdfa(identifier, dataStore_->clientId()));
    return identifier;
}

Value DZWTrackerModel::adTargetingEnabled() const {
    const auto& source = ASIdentifierManager::sharedManager();
    // Null instead of "0", which would claim that the user had switched tracking off.
    if (!allowIDFACollection || !source.isAvailable) return {};
    return source.advertisingTrackingEnabled ? "1" : "0";
}

Value DZWTrackerModel::crc() const {
    const double now = Date::now().since1970();
    // The count covers a window of a day from the stored stamp. With a stamp of 1000000 it still
    // stands at 1086400 and restarts at 1086401; the absolute value also restarts it when the
    // clock was set back by more than a day.
    if (std::abs(now - double(dataStore_->lastChangeTimeStamp())) > idfaChangeWindowSeconds) {
        dataStore_->setLastChangeTimeStamp(int64_t(now));
        dataStore_->setIdfaChangeCount(0);
    }
    return std::to_string(dataStore_->idfaChangeCount());
}

}  // namespace dulm
