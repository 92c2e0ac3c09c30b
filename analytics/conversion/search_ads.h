#pragma once
#include "analytics/conversion/environment.h"
#include "analytics/conversion/reporter.h"

namespace dulm {

inline constexpr const char* NSUserActivityTypeBrowsingWeb = "NSUserActivityTypeBrowsingWeb";
/// What the system hands over when a link has opened the application.
struct NSUserActivity {
    std::string activityType;
    NSURL webpageURL;
};

/// Tells the search-ads service that something of worth has happened. One that isn't repeatable is sent until a success has been heard;
/// conversions with the same label count as one, whatever their ids. An empty id makes no reporter, and sends nothing.
class ULBConversionReporter : public ULBReporter {
public:
    using Reporter = std::shared_ptr<ULBConversionReporter>;
    static Reporter reporterWithConversionID(const std::string& id, const Text& label, const Text& value, bool isRepeatable,
                                             const Text& currencyCode = {});
    static Reporter reporterWithProductID(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode = {});

    static void reportWithConversionID(const std::string& id, const Text& label, const Text& value, bool isRepeatable,
                                       const Text& currencyCode = {});
    static void reportWithProductID(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode = {});
    static void reportUniversalLinkWithUserActivity(const NSUserActivity& activity);
    static bool registerReferrer(const NSURL& url);  // that has opened the application

    Text value, currencyCode;  // sent as they are

protected:
    /// Without a key it is repeatable.
    ULBConversionReporter(Text value, Text currencyCode, std::optional<ULBClickReferrer> referrer, Text deduplicationKey);
    static Text keyUnlessRepeatable(bool isRepeatable, const char* prefix, const Text& name);
    Dictionary queryParameters() const override;

private:
    bool shouldReport() const override;
    void pingDidSucceed(ULBPinger&) override;

    const std::optional<ULBClickReferrer> referrer_;
    const Text deduplicationKey_;
};

/// Tells that the user is one to be shown advertisements again. Always sent.
class ULBRemarketingReporter : public ULBReporter {
public:
    static void reportWithConversionID(const std::string& id, const Dictionary& customParameters);
    ULBRemarketingReporter(std::string conversionID, Dictionary customParameters)
        : conversionID_(std::move(conversionID)), customParameters_(std::move(customParameters)) {}

protected:
    Text automatedUsageConversionID() const override { return conversionID_; }
    bool shouldReport() const override { return !conversionID_.empty(); }
    std::string reportingURLPrefix() const override;
    Dictionary queryParameters() const override;

private:
    const std::string conversionID_;
    const Dictionary customParameters_;
};

/// The hourly ping of ULBAutomatedUsageTracker.
class ULBAutomatedUsageReporter : public ULBRemarketingReporter {
public:
    explicit ULBAutomatedUsageReporter(std::string conversionID) : ULBRemarketingReporter(std::move(conversionID), {}) {}
    std::atomic<double> timestamp = 0;  // the end of the hour, in seconds since 1970

private:
    Dictionary queryParameters() const override;
};

}  // namespace dulm
