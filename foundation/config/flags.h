#pragma once
#include "foundation/config/updatable_resource.h"
#include "platform/base/property.h"

namespace dulm {

/// The application's switches, tuning values and addresses: `BXRFlags::flags().isWqtEnabled()`. Each has a value here, which
/// "Flags.plist" may replace under the flag's name, also while the program runs. May be read on any thread.
class BXRFlags : public NSObject {
    using Setters = std::map<std::string, std::function<void(const Value&)>, std::less<>>;
    Setters setters_;

public:
    template <class T>
    class Flag {
    public:
        Flag(Setters& setters, const char* name, T value) : value_(std::move(value)) {
            setters[name] = [this](const Value& v) { setValue(v); };
        }
        T operator()() const { return value_.get(); }
        void set(T value) { value_.set(std::move(value)); }

    private:
        void setValue(const Value& value);  // of a type that doesn't fit changes nothing
        Property<T> value_;
    };
    using Texts = std::vector<std::string>;

    static BXRFlags& flags() { return shared<BXRFlags>(); }
    BXRFlags();

    /// Changes the flag of that name; an unknown one is nobody's.
    void setValueForKey(const Value& value, const std::string& name);

    Flag<Texts> analyticsEventsForBVK;  // the events that the tag manager gets too
    Flag<std::string> appStoreURLString;
    Flag<Texts> appsNotInIntentsKit;
    Flag<std::string> calendarAPIKey;  // names this application to the calendar service
    Flag<std::string> clientName;
    Flag<std::string> quembaSearchDefaultDomain;
    Flag<Dictionary> quembaSearchReferrerTransform;  // what to replace in an address before another application gets it
    Flag<Dictionary> quembaTextSearchParameters;
    Flag<Dictionary> quembaVoiceSearchParameters;
    Flag<std::string> helpURL;
    Flag<bool> isVebuxoReportingEnabled;
    Flag<bool> isLocationReportingEnabled;
    Flag<bool> isWqtEnabled;
    Flag<bool> isWqtOriginEnabled;
    Flag<std::string> locationHistoryDashboardURL;
    Flag<double> locationIsFreshAge;  // seconds
    Flag<std::string> locationReportingLearnMoreURL;
    Flag<double> locationStopUpdateDelay;  // seconds
    Flag<Dictionary> wqtOverrides;         // brand codes to use in place of fetched ones
    Flag<bool> w6IsHTTPSEnabled;
    Flag<bool> w6IsTCPEnabled;
    Flag<bool> w6DragsetAllowed;
    Flag<std::string> locationTermsOfServiceURL;
    Flag<bool> ignoreUnknownTessalineDevices;  // writes from any watch but the connected one don't count

private:
    void didMake() override;
    std::shared_ptr<BXRUpdatableResource> overridesResource_;
};

}  // namespace dulm
