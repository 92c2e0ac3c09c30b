#include "location_reporting/records/burst_request.h"

#include <cmath>

#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRBurstRequest> ULRBurstRequest::create(std::optional<Date> expirationDate, double reportInterval, std::string uuid) {
    ULRRequirements require(typeid(ULRBurstRequest));
    require(expirationDate && std::isfinite(expirationDate->sinceReferenceDate()), "%@ requires an expiration date.");
    require(isValidReportInterval(reportInterval), "%@ requires a valid report interval.");
    require(!uuid.empty(), "%@ requires a UUID.");
    return require.met() ? make<ULRBurstRequest>(*expirationDate, reportInterval, std::move(uuid)) : nullptr;
}

std::shared_ptr<ULRBurstRequest> ULRBurstRequest::decode(NSKeyedUnarchiver& coder) {
    return create(ULRDecodeOptional<Date>(coder, "expirationDate"), coder.decodeObject("reportInterval").real(),
                  ULRDecodeOptional<std::string>(coder, "uuid").value_or(""));
}

void ULRBurstRequest::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(expirationDate, "expirationDate");
    coder.encodeObject(reportInterval, "reportInterval");
    coder.encodeObject(uuid, "uuid");
}

bool ULRBurstRequest::expired() const {
    if (expirationDate.sinceNow() <= 0) expired_ = true;
    return expired_;
}

bool ULRBurstRequest::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRBurstRequest*>(&other);
    return that && uuid == that->uuid && expirationDate == that->expirationDate && reportInterval == that->reportInterval;
}

std::string ULRBurstRequest::description() const {
    return format("<%@:%p\n\tuuid=%@\n\texpirationDate=%@\n\treportInterval=%0.2f\n>", isa(), this, uuid, ulrDescription(expirationDate),
                  reportInterval);
}

}  // namespace dulm
