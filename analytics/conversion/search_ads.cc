/*
 * Turns conversions, remarketing and usage into an address and query parameters for the search-ads
 * service, leaving the sending to the base reporter. The static functions make a reporter and call
 * report on it, while the overrides supply what differs by kind. Conversions look up their click
 * referrer when they are made, so registerReferrer has to come before that. A deduplication key in
 * the user defaults connects separate reporters: a success marks it, and later ones with the same
 * key hold back.
 */
#include "analytics/conversion/search_ads.h"

#include "foundation/config/hosts.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/bundle.h"

namespace dulm {

// The path brings its own leading slash, and escaping is up to the caller: "/123" gives
// /adping/conversion/123/? on the host.
static std::string searchAdsPrefix(const std::string& path) { return hosts::https(hosts::adServices, "/adping/conversion" + path + "/?"); }

class ULBConversionIDReporter : public ULBConversionReporter {
public:
    // The id selects the click referrer, while the label makes the deduplication key: label signup
    // gives quemba_conversion_ping:signup.
    ULBConversionIDReporter(const std::string& id, const Text& label, const Text& value, bool isRepeatable, const Text& currencyCode)
        : ULBConversionReporter(value, currencyCode, ULBClickReferrer::forKeySuffix(id),
                                keyUnlessRepeatable(isRepeatable, "quemba_conversion_ping", label)),
          conversionID_(id),
          label_(label) {}

private:
    Text automatedUsageConversionID() const override { return conversionID_; }
    std::string reportingURLPrefix() const override { return searchAdsPrefix("/" + ulb_percentEscape(conversionID_)); }
    // Extends the shared conversion parameters. Without a label the entry is null, which keeps the
    // name out of the address.
    Dictionary queryParameters() const override {
        Dictionary parameters = ULBConversionReporter::queryParameters();
        parameters["usage_tracking_enabled"] = usageTrackingValue(conversionID_);
        parameters["label"] = label_;
        return parameters;
    }

    const std::string conversionID_;
    const Text label_;
};

class ULBIAPConversionReporter : public ULBConversionReporter {
public:
    // The product id serves both for the referrer and for the key, and travels as sku rather than
    // in the path. With no automated usage id overridden, making this reporter starts no hourly
    // pings.
    ULBIAPConversionReporter(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode)
        : ULBConversionReporter(value, currencyCode, ULBClickReferrer::forKeySuffix(id),
                                keyUnlessRepeatable(isRepeatable, "quemba_iap_ping", id)),
          productID_(id) {}

private:
    std::string reportingURLPrefix() const override { return searchAdsPrefix(""); }
    Dictionary queryParameters() const override {
        Dictionary parameters = ULBConversionReporter::queryParameters();
        parameters["sku"] = productID_;
        return parameters;
    }

    const std::string productID_;
};

class ULBUniversalLinkConversionReporter : public ULBConversionReporter {
public:
    // No key is passed, so opening the same link twice reports it twice.
    explicit ULBUniversalLinkConversionReporter(std::string clickID)
        : ULBConversionReporter({}, {}, ULBClickReferrer::forKeySuffix("quemba_universal_link"), {}), clickID_(std::move(clickID)) {}

private:
    std::string reportingURLPrefix() const override { return searchAdsPrefix("/app/connect/" + NSBundle::mainBundle().bundleIdentifier); }
    Dictionary queryParameters() const override {
        // These entries come first because merge keeps names that are already there: the click of
        // this link wins over a qclid from a stored referrer. The null bundleid takes that name
        // out of the common parameters, as the bundle identifier is in the path.
        Dictionary parameters{{"qclid", clickID_}, {"app_event_type", "deep_link"}, {"idtype", "idfa"}, {"bundleid", nullptr}};
        parameters.merge(ULBConversionReporter::queryParameters());
        return parameters;
    }

    const std::string clickID_;
};

// Conversions

ULBConversionReporter::ULBConversionReporter(Text value, Text currencyCode, std::optional<ULBClickReferrer> referrer, Text deduplicationKey)
    : value(std::move(value)),
      currencyCode(std::move(currencyCode)),
      referrer_(std::move(referrer)),
      deduplicationKey_(std::move(deduplicationKey)) {}

ULBConversionReporter::Reporter ULBConversionReporter::reporterWithConversionID(const std::string& id, const Text& label, const Text& value,
                                                                                bool isRepeatable, const Text& currencyCode) {
    return id.empty() ? nullptr : make<ULBConversionIDReporter>(id, label, value, isRepeatable, currencyCode);
}

ULBConversionReporter::Reporter ULBConversionReporter::reporterWithProductID(const std::string& id, const Text& value, bool isRepeatable,
                                                                             const Text& currencyCode) {
    return id.empty() ? nullptr : make<ULBIAPConversionReporter>(id, value, isRepeatable, currencyCode);
}

void ULBConversionReporter::reportWithConversionID(const std::string& id, const Text& label, const Text& value, bool isRepeatable,
                                                   const Text& currencyCode) {
    if (const auto reporter = reporterWithConversionID(id, label, value, isRepeatable, currencyCode)) reporter->report();
}

void ULBConversionReporter::reportWithProductID(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode) {
    if (const auto reporter = reporterWithProductID(id, value, isRepeatable, currencyCode)) reporter->report();
}

void ULBConversionReporter::reportUniversalLinkWithUserActivity(const NSUserActivity& activity) {
    // A missing qclid and an empty one are treated alike; both end in the log message below.
    const std::string clickID = ulb_decodedValueForQueryParameterKey(activity.webpageURL, "qclid").value_or("");
    if (activity.activityType != NSUserActivityTypeBrowsingWeb || clickID.empty())
        return ULBLog::logPublicMessage("Invalid user activity. Click will not be reported.");
    make<ULBUniversalLinkConversionReporter>(clickID)->report();
}

bool ULBConversionReporter::registerReferrer(const NSURL& url) {
    return ULBClickReferrer::saveReferrerComponents(ulb_clickURLReferrerComponents(url));
}

// No key for a repeatable conversion turns off both the check before sending and the mark after
// success. Product coins, not repeatable, gives quemba_iap_ping:coins.
ULBReporter::Text ULBConversionReporter::keyUnlessRepeatable(bool isRepeatable, const char* prefix, const Text& name) {
    return isRepeatable ? std::nullopt : Text(format("%@:%@", prefix, name));
}

// A null value or currency drops out of the address. The two click fields are added just when a
// referrer was found.
Dictionary ULBConversionReporter::queryParameters() const {
    Dictionary parameters{{"lat", limitAdTrackingValue()}, {"value", value}, {"currencyCode", currencyCode}};
    if (referrer_) parameters.insert({{"qclid", referrer_->clickID}, {"ai", referrer_->clickString}});
    return parameters;
}

// Reads the mark that pingDidSucceed leaves, so a failed ping doesn't block the next try.
bool ULBConversionReporter::shouldReport() const {
    const bool done = deduplicationKey_ && NSUserDefaults::standardUserDefaults().boolForKey(*deduplicationKey_);
    if (done) ULBLog::logPublicMessage("already sent successful ping.", isa());
    return !done;
}

// The mark is in the user defaults and so also holds back reporters made in later launches.
void ULBConversionReporter::pingDidSucceed(ULBPinger&) {
    if (deduplicationKey_) NSUserDefaults::standardUserDefaults().setObject(true, *deduplicationKey_);
}

// Remarketing and usage

void ULBRemarketingReporter::reportWithConversionID(const std::string& id, const Dictionary& customParameters) {
    if (!id.empty()) make<ULBRemarketingReporter>(id, customParameters)->report();
}

std::string ULBRemarketingReporter::reportingURLPrefix() const { return searchAdsPrefix("/" + ulb_percentEscape(conversionID_)); }

Dictionary ULBRemarketingReporter::queryParameters() const {
    Dictionary parameters = ulb_formattedCustomPixelDataDictionary(customParameters_);
    // insert leaves existing names alone, so the formatted custom parameters take precedence over
    // these.
    parameters.insert(
        {{"lat", limitAdTrackingValue()}, {"remarketing_only", 1}, {"usage_tracking_enabled", usageTrackingValue(conversionID_)}});
    return parameters;
}

// Builds its own set instead of extending the remarketing one, so neither remarketing_only nor
// custom parameters go out with the hourly ping.
Dictionary ULBAutomatedUsageReporter::queryParameters() const {
    Dictionary parameters{{"lat", limitAdTrackingValue()}, {"usage_tracking_enabled", "1"}, {"auto", "1"}};
    // Zero means that no hour has been set, and the name is left out.
    if (timestamp != 0) parameters["timestamp"] = timestamp.load();
    return parameters;
}

}  // namespace dulm
