#pragma once
#include "analytics/conversion/pinger.h"

namespace dulm {

/// One kind of conversion ping: a GET request whose address says everything, along with the advertising identifier. A reporter is made
/// for one report; its pinger keeps it alive. Lives on the main thread. The kinds are in search_ads.h and display_ads.h.
class ULBReporter : public NSObject, public ULBPingerDelegate {
public:
    using Text = std::optional<std::string>;
    static std::string SDKVersion() { return "cvt-i-3.3.1"; }

    bool report();  // whether a ping has started

protected:
    /// Making a reporter is enough to start the hourly pings of its `automatedUsageConversionID`.
    void didMake() override;
    virtual Text automatedUsageConversionID() const { return std::nullopt; }

    virtual bool shouldReport() const { return true; }
    virtual std::string reportingURLPrefix() const = 0;
    virtual std::string queryParameterSeparator() const { return "&"; }
    virtual Dictionary commonQueryParameters(const std::string& advertisingID) const;
    virtual Dictionary queryParameters() const = 0;  // over the common ones; a null value leaves its name out

    static const char* limitAdTrackingValue();
    static const char* usageTrackingValue(const std::string& conversionID);
};

}  // namespace dulm
