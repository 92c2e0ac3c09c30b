/*
 * Decides whether a certificate has enough valid timestamps, or a place on the whitelist, to count
 * as compliant. The whitelist is asked first, and a hit there makes the timestamps irrelevant.
 * Otherwise they are counted by origin and held against a number that depends on the certificate's
 * lifetime. The outcome goes to the net log and the histograms before it becomes a plain yes or
 * no.
 */
#include "net/cert/ct/cert_policy_enforcer.h"

#include <algorithm>

#include "net/runtime/metrics/histogram_site.h"

namespace net {

enum CTComplianceStatus { kNotCompliant, kWhitelisted, kEnoughSCTs };
// Indexed by CTComplianceStatus, so both must keep the same order. The enum's numbers are also the
// buckets of kCompliance.
constexpr const char* kComplianceNames[] = {"NOT_COMPLIANT", "WHITELISTED", "ENOUGH_SCTS"};

static const HistogramSite kIsWhitelisted = HistogramSite::Boolean("Net.SSL_EVCertificateInWhitelist");
static const HistogramSite kCompliance = HistogramSite::Enumeration("Net.SSL_EVCertificateCTCompliance", 3);
static const HistogramSite kWhitelistValidity = HistogramSite::Enumeration("Net.SSL_EVWhitelistValidityForNonCompliantCert", 3);

/// The longer a certificate lives, the more logs must have promised to list it. Too many to reach when its life isn't known.
static size_t NeededEmbeddedSCTs(const X509Certificate& certificate) {
    const Time start = certificate.valid_start(), expiry = certificate.valid_expiry();
    if (start.IsNull() || expiry.IsNull() || start.IsMax() || expiry.IsMax()) return size_t(-1);
    const Time::CalendarFields from = start.ToCalendarFields(false), to = expiry.ToCalendarFields(false);
    // Whole months only: 20 Jan 2015 to 10 Apr 2016 is 12 + 3 - 1 = 14, since the 20th wasn't
    // reached again.
    const int months = (to.year - from.year) * 12 + (to.month - from.month) - (to.day_of_month < from.day_of_month);
    const bool has_partial_month = to.day_of_month != from.day_of_month;
    // Days beyond a limit count as exceeding it: 27 months to the day need three timestamps, 27
    // months and five days need four. The limit of 14 below ignores such days.
    const auto lives_longer_than = [&](int limit) { return months > limit || (months == limit && has_partial_month); };
    if (lives_longer_than(39)) return 5;
    if (lives_longer_than(27)) return 4;
    return months > 14 ? 3 : 2;
}

static CTComplianceStatus CheckTimestamps(const X509Certificate& certificate, const CTVerifyResult& ct_result) {
    constexpr size_t kNeededFromElsewhere = 2;
    const auto embedded =
        size_t(std::count_if(ct_result.valid.begin(), ct_result.valid.end(), [](const SignedCertificateTimestampRef& sct) {
            return sct->origin == SignedCertificateTimestamp::SCT_EMBEDDED;
        }));
    // The two kinds are never added up: one embedded and one from elsewhere are not enough,
    // however short the certificate's life.
    if (ct_result.valid.size() - embedded >= kNeededFromElsewhere) return kEnoughSCTs;
    return embedded >= NeededEmbeddedSCTs(certificate) ? kEnoughSCTs : kNotCompliant;
}

bool CertPolicyEnforcer::CheckEVCertificateCTPolicy(const X509Certificate& certificate, const EVCertificateWhitelist* whitelist,
                                                    const CTVerifyResult& ct_result, const BoundNetLog& net_log) {
    const bool has_valid_whitelist = whitelist && whitelist->IsValid();
    bool is_whitelisted = false;
    if (has_valid_whitelist) {
        is_whitelisted = whitelist->ContainsCertificateHash(certificate.CalculateSHA256Fingerprint().substr(0, 8));
        kIsWhitelisted.Add(is_whitelisted);
    }
    const CTComplianceStatus status = is_whitelisted ? kWhitelisted : CheckTimestamps(certificate, ct_result);

    net_log.LogEventWithParameters(NetLogEventType::EV_CERT_CT_COMPLIANCE_CHECKED, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("certificate", MakeCertificateChainLogParameters(certificate));
        parameters.Set("policy_enforcement_required", true);
        parameters.Set("build_timely", true);
        parameters.Set("ct_compliance_status", kComplianceNames[status]);
        if (has_valid_whitelist && !whitelist->Version().empty()) parameters.Set("ev_whitelist_version", whitelist->Version());
        return parameters;
    });
    kCompliance.Add(status);
    // Bucket 0 means no whitelist, 1 an invalid one, 2 a valid one that doesn't list the
    // certificate.
    if (status == kNotCompliant) kWhitelistValidity.Add(!whitelist ? 0 : has_valid_whitelist ? 2 : 1);
    return status != kNotCompliant;
}

}  // namespace net
