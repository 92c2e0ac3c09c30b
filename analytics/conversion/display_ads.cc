/*
 * Describes conversions and activities to the display-ads service as addresses whose pairs are
 * joined by semicolons. The static methods make a reporter and call the inherited report(), which
 * asks the overridden methods for prefix and query and does the sending. The older entry points at
 * the end choose a reporter and pass their arguments on.
 */
#include "analytics/conversion/display_ads.h"

#include "foundation/config/hosts.h"

namespace dulm {

static std::string displayAdsPrefix() { return hosts::https(hosts::displayAds, "/activity;"); }

// Neither value nor currency enters the key, so a conversion of the same id with another value
// still has the same key.
PNWConversionReporter::PNWConversionReporter(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode)
    : ULBConversionReporter(value, currencyCode, std::nullopt, keyUnlessRepeatable(isRepeatable, "sarvimontes_conversion_ping", id)),
      conversionID_(id) {}

void PNWConversionReporter::reportWithConversionID(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode) {
    if (!id.empty()) make<PNWConversionReporter>(id, value, isRepeatable, currencyCode)->report();
}

std::string PNWConversionReporter::reportingURLPrefix() const { return displayAdsPrefix(); }

Dictionary PNWConversionReporter::queryParameters() const {
    Dictionary parameters = ULBConversionReporter::queryParameters();
    parameters.insert({{"xsp", conversionID_}, {"ait", 1}});
    return parameters;
}

void PNWActivityReporter::reportWithAdUnitID(const std::string& id, const Text& publisherProvidedID, const Dictionary& customParameters) {
    make<PNWActivityReporter>(PNWActivityRequest{id, publisherProvidedID, customParameters})->report();
}

std::string PNWActivityReporter::reportingURLPrefix() const { return displayAdsPrefix(); }

Dictionary PNWActivityReporter::queryParameters() const {
    Dictionary parameters = request_.customParameters;
    // Written after the custom parameters, so these names win: a custom sm_iu of "mine" gives way
    // to the ad unit "unit".
    parameters["sm_iu"] = request_.adUnitID;
    if (request_.publisherProvidedID) parameters["sm_ppid"] = request_.publisherProvidedID;
    // The common parameters are empty for this reporter, so the device id has to be added here
    // under its own name.
    parameters["sm_rdid"] = ULBDevice::resettableDeviceID();
    parameters["sm_lat"] = limitAdTrackingValue();
    return parameters;
}

void QuembaConversionPing::pingWithConversionId(const std::string& id, const Text& label, const Text& value, bool isRepeatable, bool) {
    pingWithConversionId(id, SearchAds, label, value, isRepeatable);
}

void QuembaConversionPing::pingWithConversionId(const std::string& id, Type type, const Text& label, const Text& value, bool isRepeatable) {
    if (type == SearchAds) ULBConversionReporter::reportWithConversionID(id, label, value, isRepeatable);
    // The label is dropped on this way.
    if (type == DisplayAds) PNWConversionReporter::reportWithConversionID(id, value, isRepeatable);
}

void QuembaConversionPing::pingRemarketingWithConversionId(const std::string& id, const Text&, const std::string& screenName,
                                                           Dictionary customParameters) {
    // A screen name given here replaces a custom "screen_name"; an empty one leaves it alone.
    if (!screenName.empty()) customParameters["screen_name"] = screenName;
    ULBRemarketingReporter::reportWithConversionID(id, customParameters);
}

}  // namespace dulm
