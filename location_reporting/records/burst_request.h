#pragma once
#include "location_reporting/records/record.h"
#include "platform/base/encoding.h"

namespace dulm {

/// A wish to have the location reported at a short, fixed interval until some date. To be had from the burst manager.
class ULRBurstRequest : public ULRRecord {
public:
    static bool isValidReportInterval(double seconds) { return seconds >= 60 && seconds <= 600; }
    static std::shared_ptr<ULRBurstRequest> create(std::optional<Date> expirationDate, double reportInterval,
                                                   std::string uuid = makeUUID());
    static std::shared_ptr<ULRBurstRequest> decode(NSKeyedUnarchiver& coder);

    bool expired() const;  // once it has said so it stays so, also when the clock is set back

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return ULRHashOf(uuid, expirationDate) + ULRWholePart(reportInterval); }
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const Date expirationDate;
    const double reportInterval;  // seconds
    const std::string uuid;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRBurstRequest(Date expirationDate, double reportInterval, std::string uuid)
        : expirationDate(expirationDate), reportInterval(reportInterval), uuid(std::move(uuid)) {}

    mutable std::atomic<bool> expired_ = false;
};
using ULRBurstRequests = ULRSet<ULRBurstRequest>;

}  // namespace dulm
