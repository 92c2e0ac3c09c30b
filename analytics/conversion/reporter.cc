/*
 * Turns a reporter into one ping. report() checks that the device and the reporter allow it, joins
 * the reporter's own parameters and the common ones into an address, and hands the request to a
 * new ULBPinger. Subclasses shape the result through the methods it calls for prefix, separator
 * and query.
 */
#include "analytics/conversion/reporter.h"

#include "analytics/conversion/application.h"
#include "analytics/conversion/environment.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {

constexpr Duration pingTimeout = 60s;

void ULBReporter::didMake() {
    const Text conversionID = automatedUsageConversionID();
    if (!conversionID) return;
    // Queued rather than called, so code that makes a reporter on the main queue can still disable
    // the id before the attempt runs.
    mainQueue()->async([conversionID] {
        ULBApplication::sharedApplication().automatedUsageTracker->attemptToEnableAutomatedUsageReportingWithConversionID(*conversionID);
    });
}

bool ULBReporter::report() {
    if (!ULBDevice::hasIDFA()) {
        ULBLog::logPublicMessage(
            "not sending ping. The advertising identifier is not available for this device. This is expected for devices running < iOS 6.");
        return false;
    }
    // Asked before the identifier is fetched, so a reporter with nothing to send leaves no log
    // line about it.
    if (!shouldReport()) return false;
    const Text advertisingID = ULBDevice::resettableDeviceID();
    if (!advertisingID) return false;
    Dictionary parameters = queryParameters();
    parameters.merge(commonQueryParameters(*advertisingID));
    const NSURL url = NSURL::fromString(reportingURLPrefix() + ulb_queryParametersJoinedByString(parameters, queryParameterSeparator()));
    if (!url) {
        ULBLog::logPublicMessage("not sending ping. Invalid URL.", isa());
        return false;
    }
    ULBLog::logPublicMessage(format("sending ping: %@.", url.absoluteString()), isa());
    const auto request = make<NSMutableURLRequest>(url, pingTimeout);
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    // The reporter is the pinger's delegate and lives on through it. True means that the ping was
    // handed over, not that it arrived.
    make<ULBPinger>(request, strong(this))->ping();
    return true;
}

Dictionary ULBReporter::commonQueryParameters(const std::string& advertisingID) const {
    return {{"rdid", advertisingID},
            {"timestamp", Date::now().since1970()},
            {"bundleid", NSBundle::mainBundle().bundleIdentifier},
            {"appversion", NSBundle::mainBundle().bundleVersion},
            {"osversion", UIDevice::current().systemVersion},
            {"sdkversion", SDKVersion()}};
}

const char* ULBReporter::limitAdTrackingValue() { return ULBDevice::limitsAdTracking() ? "1" : "0"; }

const char* ULBReporter::usageTrackingValue(const std::string& conversionID) {
    return ULBApplication::sharedApplication().automatedUsageTracker->isAutomatedUsageReportingDisabledForConversionID(conversionID) ? "0"
                                                                                                                                     : "1";
}

}  // namespace dulm
