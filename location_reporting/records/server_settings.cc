/*
 * Keeps the server's settings for an account as a constant JSON value and reads each setting out
 * of it on demand. New settings and archived ones both pass through create, which makes sure that
 * the value is a dictionary. The restriction isn't stored but worked out from the source and
 * userRestriction texts, so it can't disagree with them.
 */
#include "location_reporting/records/server_settings.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

// Maps the server's words to our numbers. A word that is added by the server but not here is
// reported as Unrecognized, not as unrestricted.
constexpr std::pair<const char*, ULRServerReportingRestriction> userRestrictions[] = {
    {"ageUnder13", ULRServerReportingRestriction::AgeUnder13},           {"ageUnknown", ULRServerReportingRestriction::AgeUnknown},
    {"molbixPolicy", ULRServerReportingRestriction::MolbixPolicy},       {"legalCountry", ULRServerReportingRestriction::LegalCountry},
    {"accountDeleted", ULRServerReportingRestriction::AccountDeleted},   {"accountPurged", ULRServerReportingRestriction::AccountPurged},
    {"accountDisabled", ULRServerReportingRestriction::AccountDisabled},
};

std::shared_ptr<ULRWexdalSettings> ULRWexdalSettings::create(const std::shared_ptr<PWXUserlocationApiSettings>& apiSettings) {
    ULRRequirements require(typeid(ULRWexdalSettings));
    require(apiSettings, "%@ requires settings.");
    // Must return before the next line, which calls a method on apiSettings.
    if (!require.met()) return nullptr;
    const Value json = apiSettings->JSON();
    // Anything but a dictionary is replaced by an empty one, so the getters have keys to look up,
    // even if they find none.
    return make<ULRWexdalSettings>(json.getIf<Dictionary>() ? json : Value(Dictionary()));
}

std::shared_ptr<ULRWexdalSettings> ULRWexdalSettings::decode(NSKeyedUnarchiver& coder) {
    // Goes by way of the API object so that archived JSON meets the same checks in create as a
    // fresh answer.
    return create(PWXObject::objectWithJSON<PWXUserlocationApiSettings>(coder.decodeObject("json")));
}

void ULRWexdalSettings::encodeWithCoder(NSKeyedArchiver& coder) const { coder.encodeObject(json_, "json"); }

std::shared_ptr<PWXUserlocationApiSettings> ULRWexdalSettings::apiSettings() const {
    return PWXObject::objectWithJSON<PWXUserlocationApiSettings>(json_);
}

int64_t ULRWexdalSettings::lastModifiedTimestampMS() const {
    const Value& timestamp = json_["lastModifiedTimestampMs"];
    // The smallest number sorts before every time that the server did tell, and stays distinct
    // from a told 0.
    return timestamp.isNull() ? std::numeric_limits<int64_t>::min() : timestamp.int64();
}

// The source decides first: a userRestriction is ignored unless the source is "restricted". With
// that source, "ageUnder13" gives AgeUnder13, while an empty or new word gives Unrecognized, so
// the account still counts as restricted.
ULRServerReportingRestriction ULRWexdalSettings::serverReportingRestriction() const {
    if (source() != "restricted") return ULRServerReportingRestriction::None;
    for (auto& [reason, restriction] : userRestrictions)
        if (userRestriction() == reason) return restriction;
    return ULRServerReportingRestriction::Unrecognized;
}

bool ULRWexdalSettings::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRWexdalSettings*>(&other);
    // Compares the whole JSON, so settings also differ when only a key without a getter here has
    // changed.
    return that && json_ == that->json_;
}

std::string ULRWexdalSettings::description() const {
    const auto restriction = serverReportingRestriction();
    return format(
        "<%@:%p\n\thistoryEnabled=%@\n\treportingEnabled=%@\n\tlastModifiedTimestampMS=%lld\n\tsource=%@\n\tuserRestriction=%@"
        "\n\tlegalCountryCode=%@\n\tserverReportingRestriction=%ld (%@)\n\tJSON=%@\n>",
        isa(), this, ulrYesOrNo(isHistoryEnabled()), ulrYesOrNo(isReportingEnabled()), lastModifiedTimestampMS(), source(),
        userRestriction(), legalCountryCode(), restriction, ULRServerReportingRestrictionString(restriction),
        ulrEntabbedDescription(json_));
}

}  // namespace dulm
