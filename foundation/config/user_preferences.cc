#include "foundation/config/user_preferences.h"

#include "foundation/categories/collections.h"
#include "foundation/categories/device_metrics.h"
#include "foundation/logging/app_version.h"
#include "foundation/logging/log.h"
#include "platform/base/result.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* deviceTagKey = "kJEUDeviceTag";
constexpr uint32_t mostDeviceTags = 2147483646;

static NSUserDefaults& defaults() { return NSUserDefaults::standardUserDefaults(); }
static bool isInUserDefaults(const std::string& key) { return key.starts_with(kJEUPref); }

void BXRUserPreferences::didMake() {
    const std::string version = BXRAppVersion::appVersionString();
    previousVersion_ = defaults().stringForKey(kJEUPrefLastSeenVersion);
    isFirstLaunch_ = !previousVersion_;
    isFirstLaunchSinceUpgrade_ = previousVersion_ != version;
    if (isFirstLaunchSinceUpgrade_) {
        defaults().setObject(version, kJEUPrefLastSeenVersion);
        defaults().synchronize();
    }
    defaults().registerDefaults(applicationDefaults());
}

// Values

Value BXRUserPreferences::valueForKey(const std::string& key) {
    if (auto delegate = delegate_.get(); delegate && delegate->shouldHandleKey(key)) return delegate->valueForKey(key);
    if (isInUserDefaults(key)) return defaults().objectForKey(key);
    if (key == "isFirstLaunch") return isFirstLaunch_;
    if (key == "isFirstLaunchSinceUpgrade") return isFirstLaunchSinceUpgrade_;
    if (key == "previousVersion") return previousVersion_;
    if (key == "preferencesConfig") return preferencesConfig();
    if (key == "deviceTag") return deviceTag();
    if (key == "shouldUseSearchPelletization") return shouldUseSearchPelletization();
    return {};  // nobody's
}

void BXRUserPreferences::setValue(const Value& value, const std::string& key) {
    const auto delegate = delegate_.get();
    if (delegate && delegate->shouldHandleKey(key)) {
        delegate->setValue(value, key);
        return notifyPreferenceChange(key, value);
    }
    if (!isInUserDefaults(key)) throw NSException("NSUnknownKeyException", "there is no setting to change called " + key);
    if (delegate && delegate->shouldShowIncompatibleMapsWarningForKey(key, value) &&
        delegate->didDisplayOptOutWarningWithUseQuembaMapsAction([this] { setUsingQuembaMaps(true); },
                                                                 [this] { setUsingQuembaMaps(false); }))
        return;
    if (const Value present = defaults().objectForKey(key); present.isNull() || present != value) store(value, key);
}

void BXRUserPreferences::setUsingQuembaMaps(bool usingQuembaMaps) { store(usingQuembaMaps, kJEUPrefQuembaMapsEnabled); }

void BXRUserPreferences::store(const Value& value, const std::string& key) {
    defaults().setObject(value, key);
    defaults().synchronize();
    notifyPreferenceChange(key, value);
}

void BXRUserPreferences::notifyPreferenceChange(const std::string& key, const Value& newValue) {
    if (auto delegate = delegate_.get()) delegate->notifyPreferenceChange(key, newValue);
    Dictionary userInfo{{kJEUPref, key}};
    if (!newValue.isNull()) userInfo[kJEUPrefValue] = newValue;
    NSNotificationCenter::defaultCenter().post(kJEUPrefDidChangeNotification, strong(this), std::move(userInfo));
}

bool BXRUserPreferences::isPrefEnabled(const std::string&, const std::optional<std::string>& dependentOnPrefSet,
                                       const std::optional<std::string>& dependentOnPrefNotSet) {
    return (!dependentOnPrefSet || valueForKey(*dependentOnPrefSet).boolean()) &&
           (!dependentOnPrefNotSet || !valueForKey(*dependentOnPrefNotSet).boolean());
}

int32_t BXRUserPreferences::deviceTag() {
    std::lock_guard guard(deviceTagLock_);
    if (const auto tag = defaults().integerForKey(deviceTagKey)) return int32_t(tag);
    const auto tag = int32_t(randomBelow(mostDeviceTags) + 1);
    defaults().setObject(tag, deviceTagKey);
    return tag;
}

// Definitions

Array BXRUserPreferences::preferencesConfig() {
    if (preferencesConfig_.empty())
        preferencesResource_ = BXRUpdatableResource::updatableResourceFromFile("Preferences.plist", [this](const Dictionary& definitions) {
            preferencesConfig_ = compilePreferences(arrayForKey(definitions, "Preferences").value_or(Array()),
                                                    dictionaryForKey(definitions, "Includes").value_or(Dictionary()));
        });
    return preferencesConfig_;
}

Array BXRUserPreferences::compilePreferences(const Array& nodes, const Dictionary& includes) {
    Array compiled;
    for (auto& one : nodes) {
        if (!one.getIf<Dictionary>()) continue;
        Dictionary node = *one.getIf<Dictionary>();
        const Dictionary* known = &includes;
        Dictionary others;
        if (const auto name = stringForKey(node, "Include")) {
            const auto entries = dictionaryForKey(includes, *name);
            if (!entries) {
                logError("Settings refer to a template that doesn't exist, or to one from inside itself: %@", *name);
                continue;
            }
            node = dictionaryByAddingEntriesFromDictionary(*entries, node);
            node.erase("Include");
            others = includes;
            others.erase(*name);  // it can't hold itself
            known = &others;
        }
        auto says = [&](const char* key) {
            const auto entry = node.find(key);
            return entry != node.end() && entry->second.boolean();
        };
        if (says("DebugOnly") || says(DeviceIsTablet() ? "iPhoneOnly" : "iPadOnly")) continue;
        if (const auto children = arrayForKey(node, "Children")) {
            Array inside = compilePreferences(*children, *known);
            if (inside.empty()) continue;
            node["Children"] = std::move(inside);
        }
        compiled.emplace_back(std::move(node));
    }
    return compiled;
}

Dictionary BXRUserPreferences::defaultsForPreferences(const Array& groups) {
    Dictionary result;
    for (auto& group : groups) {
        auto* definitions = group["Children"].getIf<Array>();
        if (!definitions) continue;
        for (auto& definition : *definitions) {
            const Value &id = definition["Id"], &value = definition["Default"];
            if (!id.isNull() && !value.isNull()) result[id.string()] = value;
            if (auto* screen = definition["Children"].getIf<Array>())
                result = dictionaryByAddingEntriesFromDictionary(std::move(result), defaultsForPreferences(*screen));
        }
    }
    return result;
}

}  // namespace dulm
