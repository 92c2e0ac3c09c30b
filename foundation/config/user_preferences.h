#pragma once
#include "foundation/config/preference_keys.h"
#include "foundation/config/updatable_resource.h"
#include "platform/base/property.h"

namespace dulm {

/// Keeps a family of settings elsewhere than in the user defaults.
class BXRUserPreferencesDelegate {
public:
    virtual ~BXRUserPreferencesDelegate() = default;
    virtual bool shouldHandleKey(const std::string& key) = 0;
    virtual Value valueForKey(const std::string& key) = 0;
    virtual void setValue(const Value& value, const std::string& key) = 0;
    /// Whether the user is to be warned before a setting in the user defaults becomes that.
    virtual bool shouldShowIncompatibleMapsWarningForKey(const std::string& key, const Value& value) = 0;
    /// Shows the warning, which later calls exactly one of the two actions; false when it can't be shown.
    virtual bool didDisplayOptOutWarningWithUseQuembaMapsAction(std::function<void()> useQuembaMapsAction,
                                                                std::function<void()> useOtherMapsAction) = 0;
    virtual void notifyPreferenceChange(const std::string& key, const Value& newValue) = 0;
};

/// The user's settings, by key (preference_keys.h): `BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPref…)`.
/// "Preferences.plist" describes them: what the settings screens show, and the value that counts until the user chooses one.
/// A change is told to everybody by `kJEUPrefDidChangeNotification`, on the changing thread, with the key as `kJEUPref` and
/// the value as `kJEUPrefValue`. Values may be read and set on any thread; everything else belongs to the main thread.
class BXRUserPreferences : public NSObject {
public:
    static BXRUserPreferences& defaultUserPreferences() { return shared<BXRUserPreferences>(); }

    Value valueForKey(const std::string& key);
    /// A value that the setting has already changes nothing, and nobody is told. Null brings back the default.
    void setValue(const Value& value, const std::string& key);
    void setDelegate(std::shared_ptr<BXRUserPreferencesDelegate> delegate) { delegate_ = std::move(delegate); }

    /// Whether a setting that depends on two others can be changed now; either may be missing.
    bool isPrefEnabled(const std::string& key, const std::optional<std::string>& dependentOnPrefSet,
                       const std::optional<std::string>& dependentOnPrefNotSet);

    // About this run: fixed when the first caller asks for the preferences.
    bool isFirstLaunch() const { return isFirstLaunch_; }
    bool isFirstLaunchSinceUpgrade() const { return isFirstLaunchSinceUpgrade_; }  // true on a first launch too
    const std::optional<std::string>& previousVersion() const { return previousVersion_; }

    int32_t deviceTag();  // a random number above 0 that stands for this installation
    bool shouldUseSearchPelletization() const { return true; }

    /// The groups of settings that the screens show, with everything in them that this device has.
    Array preferencesConfig();
    Dictionary applicationDefaults() { return defaultsForPreferences(preferencesConfig()); }
    static Dictionary defaultsForPreferences(const Array& groups);
    static Array compilePreferences(const Array& nodes, const Dictionary& includes);

    void notifyPreferenceChange(const std::string& key, const Value& newValue);
    void setUsingQuembaMaps(bool usingQuembaMaps);

private:
    void didMake() override;
    void store(const Value& value, const std::string& key);

    Property<std::shared_ptr<BXRUserPreferencesDelegate>> delegate_;
    bool isFirstLaunch_ = false, isFirstLaunchSinceUpgrade_ = false;
    std::optional<std::string> previousVersion_;
    std::shared_ptr<BXRUpdatableResource> preferencesResource_;
    Array preferencesConfig_;
    Lock deviceTagLock_;
};

}  // namespace dulm
