#pragma once
#include "location_reporting/records/region.h"

namespace dulm {

enum class ULRPlaceReportType : int64_t { Unknown = 0, NearbyEntry = 1, NearbyExit = 2, PlaceEntry = 3, PlaceExit = 4, AtPlace = 5 };

enum class ULRPlaceReportSource : int64_t {
    Unknown = 0,
    UserReported = 1,
    Inferred = 2,
    InferredGeofencing = 33,
    InferredRadioSignals = 34,
    InferredReverseGeocoding = 35,
};

/// The base of whatever else a report may carry. There is no kind of it yet, so all are equal.
class ULRPlaceReportPayload : public ULRRecord {
public:
    bool isEqual(const NSObject& other) const override { return isa().isKindOf(other.isa()) || other.isa().isKindOf(isa()); }
    size_t hash() const override { return 1; }
    std::string description() const override { return format("<%@:%p>", isa(), this); }
    void encodeWithCoder(NSKeyedArchiver&) const override {}
};

/// Says that the user is at, near, entering or leaving a known place, as the host application judges it. Travels with a location.
class ULRPlaceReport : public ULRRecord {
public:
    struct Fields {
        std::string placeID;
        ULRPlaceReportType reportType;
        ULRPlaceReportSource reportSource;
        std::optional<Date> timestamp = {};  // none: now
        std::optional<std::string> appSpecificTag = {};
        std::shared_ptr<ULRPlaceReportPayload> payload = {};
        std::shared_ptr<ULRCircularRegion> region = {};
    };

    static std::optional<std::string> tolmesEnumStringForPlaceReportType(ULRPlaceReportType type);
    static std::optional<std::string> tolmesEnumStringForPlaceReportSource(ULRPlaceReportSource source);
    static bool isValidPlaceReportType(ULRPlaceReportType type) { return tolmesEnumStringForPlaceReportType(type).has_value(); }
    static bool isValidPlaceReportSource(ULRPlaceReportSource source) { return tolmesEnumStringForPlaceReportSource(source).has_value(); }
    static std::optional<std::string> callingAppBundleID();  // as it was at the first call; none when it was empty

    static std::shared_ptr<ULRPlaceReport> create(Fields fields);
    static std::shared_ptr<ULRPlaceReport> decode(NSKeyedUnarchiver& coder);

    std::string tolmesReportTypeEnum() const { return *tolmesEnumStringForPlaceReportType(reportType); }
    std::string tolmesReportSourceEnum() const { return *tolmesEnumStringForPlaceReportSource(reportSource); }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const std::string placeID;
    const ULRPlaceReportType reportType;
    const ULRPlaceReportSource reportSource;
    const Date timestamp;
    const std::optional<std::string> appSpecificTag;
    const std::shared_ptr<ULRPlaceReportPayload> payload;
    const std::shared_ptr<ULRCircularRegion> region;  // may be null; isn't uploaded, only decides which locations may carry the report

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRPlaceReport(Fields fields);
};

}  // namespace dulm
