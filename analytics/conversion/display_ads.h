#pragma once
#include "analytics/conversion/search_ads.h"

namespace dulm {

/// A conversion for the display-ads service: without label, click referrer and hourly pings, and not repeated by its id.
class PNWConversionReporter : public ULBConversionReporter {
public:
    static void reportWithConversionID(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode = {});
    PNWConversionReporter(const std::string& id, const Text& value, bool isRepeatable, const Text& currencyCode = {});

private:
    std::string reportingURLPrefix() const override;
    std::string queryParameterSeparator() const override { return ";"; }
    Dictionary queryParameters() const override;

    const std::string conversionID_;
};

struct PNWActivityRequest {
    std::string adUnitID;
    std::optional<std::string> publisherProvidedID;
    Dictionary customParameters;
};

/// An activity for the display-ads service. Always sent, unless it names no ad unit.
class PNWActivityReporter : public ULBReporter {
public:
    static void reportWithAdUnitID(const std::string& id, const Text& publisherProvidedID, const Dictionary& customParameters);
    explicit PNWActivityReporter(PNWActivityRequest request) : request_(std::move(request)) {}

private:
    bool shouldReport() const override { return !request_.adUnitID.empty(); }
    std::string reportingURLPrefix() const override;
    std::string queryParameterSeparator() const override { return ";"; }
    Dictionary commonQueryParameters(const std::string&) const override { return {}; }
    Dictionary queryParameters() const override;

    const PNWActivityRequest request_;
};

/// The older way to the reporters.
namespace QuembaConversionPing {
using Text = ULBReporter::Text;
enum Type : int64_t { SearchAds = 0, DisplayAds = 1 };  // any other sends nothing

void pingWithConversionId(const std::string& id, const Text& label, const Text& value, bool isRepeatable, bool idfaOnly = true);
void pingWithConversionId(const std::string& id, Type type, const Text& label, const Text& value, bool isRepeatable);
void pingRemarketingWithConversionId(const std::string& id, const Text& label, const std::string& screenName, Dictionary customParameters);
inline bool registerReferrer(const NSURL& url) { return ULBConversionReporter::registerReferrer(url); }
inline std::string sdkVersion() { return ULBReporter::SDKVersion(); }
}  // namespace QuembaConversionPing

}  // namespace dulm
