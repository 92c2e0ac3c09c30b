#pragma once
#include "foundation/config/updatable_resource.h"
#include "platform/base/property.h"

namespace dulm {

/// In the user defaults: the value that this phone was given, by experiment.
inline constexpr const char* kExperimentsDictionary = "kExperimentsDictionary";

/// One definition of "Experiments.plist", with the value drawn for this phone: always the same for the same device id and weights.
/// Never changes.
class JEUExperiment : public NSObject {
public:
    explicit JEUExperiment(const Value& definition);

    const std::string identifier;
    const int64_t customDimension;
    const std::optional<Date> cohortStartDate, cohortEndDate, expiryDate;
    const Value experimentalValue, defaultValue;
    const Array optOutCountries;

    bool wantsNewParticipants() const { return isNowBefore(cohortEndDate); }
    bool isRunning() const { return isNowBefore(expiryDate); }
    bool optedOut() const;  // by the user's country
    Value value() const;    // the experimental one; tells analytics
    std::string description() const override;

    /// The first whose running sum of weights lies above the share `draw` (of INT32_MAX) of their total, else the last.
    static size_t cohortForDraw(uint32_t draw, const Array& weights);

private:
    bool isNowBefore(const std::optional<Date>& end) const;
};

/// The experiments as "Experiments.plist" has them now. May be read on any thread.
class JEUExperimentsList : public NSObject {
public:
    using Experiments = std::vector<std::shared_ptr<const JEUExperiment>>;
    static JEUExperimentsList& sharedInstance() { return shared<JEUExperimentsList>(); }

    Experiments experiments() const { return experiments_; }
    std::shared_ptr<const JEUExperiment> experimentWithIdentifier(const std::string& identifier) const;
    void reloadWithExperiments(const Array& definitions);

private:
    void didMake() override;
    Property<Experiments> experiments_;
    std::shared_ptr<BXRUpdatableResource> experimentsList_;
};

/// Says which value of an experiment this phone uses. Asking while the experiment takes participants joins it, and the value then stays
/// until the experiment expires. Lives on the main thread.
class JEUExperimentManager : public NSObject {
public:
    static JEUExperimentManager& sharedInstance() { return shared<JEUExperimentManager>(); }

    std::shared_ptr<const JEUExperiment> experimentWithIdentifier(const std::string& identifier);
    Value valueForExperiment(const std::string& identifier, const Value& whenThereIsNone);

    Value storedValueForExperiment(const std::string& identifier);
    void recordExperimentValue(const Value& value, const std::string& identifier);
    void removeValueForExperiment(const std::string& identifier);

    bool shouldRequestAlwaysLocationAuthorization() { return valueForExperiment("RequestAlwaysLocationPermission", false).boolean(); }
    bool shouldUseWKWebView() { return valueForExperiment("UseWKWebView", true).boolean(); }
    bool shouldLaunchPeekHome() { return valueForExperiment("LaunchPeekHome", true).boolean(); }
    bool shouldGlobalButtonShowFullHome() { return valueForExperiment("QButtonTapsBringUpFullHomepage", false).boolean(); }
    std::string getValueForShowWebPaneClose();
    bool shouldShowWebPaneClose();
    bool shouldShowWebPaneOverflowButtonOnLeft();
    Dictionary configAsDictionary();  // for crash reports

    // A hook for trying values by hand. No preference is connected to it: the setting is always 0, "not specified".
    int64_t experimentDebugSettingFromPreference(const std::string& /*preference*/) { return 0; }
    bool isSpecifiedByDebugSetting(int64_t setting) { return setting != 0; }
    Value valueForPreference(const std::string& /*preference*/, int64_t setting) {
        return isSpecifiedByDebugSetting(setting) ? setting - 1 : 0;
    }
    Value experimentValueFromPreference(const std::string& preference, const Value& valueFromExperiment);
};

}  // namespace dulm
