/*
 * Checks, stores and compares one application's reason for or against reporting an account's
 * locations. `create` tests all requirements before the constructor runs, and the constructor
 * relies on that when it dereferences the date. The text for the server has two sources, the
 * stored one and one derived from the restriction; `wexdalDeviceRestriction` picks between them,
 * and equality, hash and description go through that method.
 */
#include "location_reporting/records/device_restriction.h"

#include "location_reporting/rules/environment.h"
#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRDeviceRestriction> ULRDeviceRestriction::create(Fields fields) {
    ULRRequirements require(typeid(ULRDeviceRestriction));
    require(fields.identity, "%@ requires an identity.");
    require(ulrIsValidAppIdentifyingURLScheme(fields.identifyingURLScheme), "%@ requires restricted application's identifying URL scheme.");
    require(fields.libraryLevel > 0, "%@ requires valid library level.");
    require(fields.lastUpdateDate, "%@ requires last update date.");
    // Only None may come without a text; Unknown, the default of the field, needs one too. The
    // rule holds at every library level, even where the stored text won't be answered later.
    require(fields.localReportingRestriction == ULRLocalReportingRestriction::None || !fields.wexdalDeviceRestriction.empty(),
            "%@ requires Wexdal device restriction.");
    return require.met() ? make<ULRDeviceRestriction>(std::move(fields)) : nullptr;
}

ULRDeviceRestriction::ULRDeviceRestriction(Fields fields)
    : identity(std::move(fields.identity)),
      identifyingURLScheme(std::move(fields.identifyingURLScheme)),
      libraryLevel(fields.libraryLevel),
      lastUpdateDate(*fields.lastUpdateDate),
      localReportingRestriction(fields.localReportingRestriction),
      writtenDeviceRestriction_(std::move(fields.wexdalDeviceRestriction)) {}

bool ULRDeviceRestriction::isRestricted() const {
    // Unknown counts as not restricted, so a caller who must tell "may report" from "not known
    // yet" has to look at the field itself.
    return localReportingRestriction != ULRLocalReportingRestriction::Unknown &&
           localReportingRestriction != ULRLocalReportingRestriction::None;
}

std::string ULRDeviceRestriction::wexdalDeviceRestriction() const {
    // The comparison is strict: a record of our own level or an older one ignores its stored text.
    // If ours is level 10, a level 10 record with None and "unsupportedMoon" answers
    // "noRestriction", while a level 11 record answers "unsupportedMoon".
    return libraryLevel > ULRLibraryLevel ? writtenDeviceRestriction_
                                          : ULRWexdalDeviceRestrictionForLocalReportingRestriction(localReportingRestriction);
}

bool ULRDeviceRestriction::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRDeviceRestriction*>(&other);
    // Compares the texts as answered, not as stored. `hash` has to use the same method, or two
    // equal records could land in different buckets.
    return that && equal(identity, that->identity) && identifyingURLScheme == that->identifyingURLScheme &&
           libraryLevel == that->libraryLevel && lastUpdateDate == that->lastUpdateDate &&
           localReportingRestriction == that->localReportingRestriction && wexdalDeviceRestriction() == that->wexdalDeviceRestriction();
}

size_t ULRDeviceRestriction::hash() const {
    return ULRHashOf(identity, identifyingURLScheme, lastUpdateDate, wexdalDeviceRestriction()) + size_t(libraryLevel) +
           size_t(localReportingRestriction);
}

std::string ULRDeviceRestriction::description() const {
    return format(
        "<%@:%p\n\tidentity=%@\n\tidentifyingURLScheme=%@\n\tlibraryLevel=%ld\n\tlastUpdateDate=%@\n\tlocalReportingRestriction=%ld (%@)"
        "\n\twexdalDeviceRestriction=%@\n>",
        isa(), this, ulrEntabbedDescription(identity), identifyingURLScheme, libraryLevel, ulrDescription(lastUpdateDate),
        localReportingRestriction, ULRLocalReportingRestrictionString(localReportingRestriction), wexdalDeviceRestriction());
}

}  // namespace dulm
