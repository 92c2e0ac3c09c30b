/*
 * Builds, checks, archives and compares reports about a place. Both ways in, create and decode,
 * end in create, which refuses a report without a place ID or with a type or source that the
 * tables below lack. The tables therefore decide what is valid as well as what it is called, and
 * the accessors that dereference a text rely on that check. Once built, a report is constant.
 */
#include "location_reporting/records/place_report.h"

#include "location_reporting/runtime/logger.h"
#include "platform/system/bundle.h"

namespace dulm {

// A new type needs a row here too, or create refuses it.
constexpr std::pair<ULRPlaceReportType, const char*> placeReportTypeTexts[] = {
    {ULRPlaceReportType::Unknown, "unknownType"},   {ULRPlaceReportType::NearbyEntry, "nearbyEntry"},
    {ULRPlaceReportType::NearbyExit, "nearbyExit"}, {ULRPlaceReportType::PlaceEntry, "placeEntry"},
    {ULRPlaceReportType::PlaceExit, "placeExit"},   {ULRPlaceReportType::AtPlace, "atPlace"},
};

// Doubles as the list of valid sources. The numbers aren't contiguous: 2 is followed by 33, so a
// source of 3 is refused.
constexpr std::pair<ULRPlaceReportSource, const char*> placeReportSourceTexts[] = {
    {ULRPlaceReportSource::Unknown, "unknown"},
    {ULRPlaceReportSource::UserReported, "userReported"},
    {ULRPlaceReportSource::Inferred, "inferred"},
    {ULRPlaceReportSource::InferredGeofencing, "inferredGeofencing"},
    {ULRPlaceReportSource::InferredRadioSignals, "inferredRadioSignals"},
    {ULRPlaceReportSource::InferredReverseGeocoding, "inferredReverseGeocoding"},
};

std::optional<std::string> ULRPlaceReport::tolmesEnumStringForPlaceReportType(ULRPlaceReportType type) {
    return ULRTextFor(placeReportTypeTexts, type);
}

std::optional<std::string> ULRPlaceReport::tolmesEnumStringForPlaceReportSource(ULRPlaceReportSource source) {
    return ULRTextFor(placeReportSourceTexts, source);
}

// The identifier is read when the shared holder is constructed, and later calls copy it from
// there.
std::optional<std::string> ULRPlaceReport::callingAppBundleID() {
    struct CallingApp : NSObject {
        const std::string identifier = NSBundle::mainBundle().bundleIdentifier;
    };
    const std::string& identifier = shared<CallingApp>().identifier;
    return identifier.empty() ? std::nullopt : std::optional(identifier);
}

// A failed check doesn't return at once, so the later ones are still made. The timestamp, tag,
// payload and region may all be absent.
std::shared_ptr<ULRPlaceReport> ULRPlaceReport::create(Fields fields) {
    ULRRequirements require(typeid(ULRPlaceReport));
    require(!fields.placeID.empty(), "%@ requires a place ID.");
    require(isValidPlaceReportType(fields.reportType), "%@ requires a valid place report type.");
    require(isValidPlaceReportSource(fields.reportSource), "%@ requires a valid place report source.");
    return require.met() ? make<ULRPlaceReport>(std::move(fields)) : nullptr;
}

// Takes the fields by value, so moving out of them leaves the caller's own copy alone. It checks
// nothing itself; create has done so.
ULRPlaceReport::ULRPlaceReport(Fields fields)
    : placeID(std::move(fields.placeID)),
      reportType(fields.reportType),
      reportSource(fields.reportSource),
      timestamp(fields.timestamp.value_or(Date::now())),
      appSpecificTag(std::move(fields.appSpecificTag)),
      payload(std::move(fields.payload)),
      region(std::move(fields.region)) {}

// A timestamp that is absent or of another type becomes the present time, and such a tag is simply
// left out.
std::shared_ptr<ULRPlaceReport> ULRPlaceReport::decode(NSKeyedUnarchiver& coder) {
    const Value area = coder.decodeObject("region");
    ULRRequirements require(typeid(ULRPlaceReport));
    // Checked here because create only sees a typed pointer and takes null for "no region". A
    // beacon region in the archive has to be refused, not dropped.
    require(area.isNull() || area.object<ULRCircularRegion>(), "%@ requires a circular region.");
    if (!require.met()) return nullptr;
    // Passes through create, so an archived type of 6 fails just as one given by a caller would.
    return create({.placeID = coder.decodeObject("placeID").string(),
                   .reportType = ULRPlaceReportType(coder.decodeObject("reportType").int64()),
                   .reportSource = ULRPlaceReportSource(coder.decodeObject("reportSource").int64()),
                   .timestamp = ULRDecodeOptional<Date>(coder, "timestamp"),
                   .appSpecificTag = ULRDecodeOptional<std::string>(coder, "appSpecificTag"),
                   .payload = coder.decodeObject<ULRPlaceReportPayload>("payload"),
                   .region = area.object<ULRCircularRegion>()});
}

void ULRPlaceReport::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(placeID, "placeID");
    coder.encodeObject(appSpecificTag, "appSpecificTag");
    coder.encodeObject(payload, "payload");
    // Both enumerations are written as integers, the form in which decode casts them back.
    coder.encodeObject(int64_t(reportType), "reportType");
    coder.encodeObject(int64_t(reportSource), "reportSource");
    // By now this is a definite time, even if the report was made without one, so a decoded report
    // keeps the original moment.
    coder.encodeObject(timestamp, "timestamp");
    coder.encodeObject(region, "region");
}

// Payload and region are compared by their contents through equal, so two reports with separate
// but equal regions are equal.
bool ULRPlaceReport::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRPlaceReport*>(&other);
    return that && placeID == that->placeID && appSpecificTag == that->appSpecificTag && equal(payload, that->payload) &&
           reportType == that->reportType && reportSource == that->reportSource && timestamp == that->timestamp &&
           equal(region, that->region);
}

size_t ULRPlaceReport::hash() const {
    // Built from the fields that isEqual compares, so equal reports hash alike. The reverse
    // needn't hold: type 1 with source 2 adds 3, as does type 2 with source 1.
    return ULRHashOf(placeID, appSpecificTag, payload, timestamp, region) + size_t(reportType) + size_t(reportSource);
}

// The two texts are dereferenced without a test in their accessors, which holds because create let
// through only values with a row in the tables.
std::string ULRPlaceReport::description() const {
    return format(
        "<%@:%p\n\tplaceID=%@\n\tappSpecificTag=%@\n\tpayload=%@\n\treportType=%ld (%@)\n\treportSource=%ld (%@)\n\ttimestamp=%@"
        "\n\tregion=%@\n>",
        isa(), this, ulrEntabbedString(placeID), ulrEntabbedDescription(appSpecificTag), ulrEntabbedDescription(payload), reportType,
        tolmesReportTypeEnum(), reportSource, tolmesReportSourceEnum(), ulrDescription(timestamp), ulrEntabbedDescription(region));
}

}  // namespace dulm
