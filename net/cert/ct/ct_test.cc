/*
 * Tests that a timestamp survives being written and read back, and that the policy counts
 * timestamps and consults the whitelist as it should. The policy tests build real certificates and
 * hand the enforcer ready-made results, so no signature of a log is checked here. Apart from the
 * return value, the last test looks at the log entry and the histogram counts that each call
 * leaves behind.
 */
#include <gmock/gmock.h>

#include "net/base/testing/recording_net_log.h"
#include "net/cert/ct/cert_policy_enforcer.h"
#include "net/cert/testing/test_certificates.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"

namespace net {

using namespace std::literals;

TEST(SignedCertificateTimestamp, ComesBackFromItsRecord) {
    // The fields set here differ from their defaults, so one that was lost on the way would show
    // in the comparison. Version and extensions keep their defaults.
    const SignedCertificateTimestamp sct{.log_id = std::string(32, 'l'),
                                         .timestamp = Time::FromMicroseconds(13'000'000'000'000'000),
                                         .hash_algorithm = 4,
                                         .signature_algorithm = 3,
                                         .signature_data = std::string(70, 's'),
                                         .origin = SignedCertificateTimestamp::SCT_FROM_TLS_EXTENSION,
                                         .log_description = "x"};
    Pickle pickle;
    sct.WriteToPickle(pickle);
    PickleReader reader(pickle);
    const SignedCertificateTimestampRef again = SignedCertificateTimestamp::ReadFromPickle(reader);
    ASSERT_TRUE(again);
    EXPECT_EQ(*again, sct);
    // One byte short, the record must give null, not a timestamp with its last field left blank.
    const Pickle cut = Pickle::ReadOnly(pickle.Bytes().substr(0, pickle.Bytes().size() - 1));
    PickleReader cut_reader(cut);
    EXPECT_FALSE(SignedCertificateTimestamp::ReadFromPickle(cut_reader));
}

// Lists a single certificate, by the first eight bytes of its digest. With nothing listed it
// matches no certificate.
struct Whitelist : EVCertificateWhitelist {
    std::string listed;
    bool is_valid = true;
    bool ContainsCertificateHash(std::string_view prefix) const override { return prefix == listed; }
    bool IsValid() const override { return is_valid; }
    std::string Version() const override { return "7"; }
};

// The cases sit on both sides of each limit. In the last one, one embedded timestamp and one from
// elsewhere fail together, though two of either kind would do for a single month.
TEST(CertPolicyEnforcer, AsksForMoreLogsTheLongerACertificateLives) {
    dulm::SimulatedWorld world;
    const struct {
        const char *start, *expiry;
        size_t embedded, others;
        bool complies;
    } cases[] = {
        {"20 Jan 2015", "10 Apr 2016", 2, 0, true},  // 14 months
        {"20 Jan 2015", "20 Apr 2016", 2, 0, false}, {"20 Jan 2015", "20 Apr 2016", 3, 0, true}, {"15 Mar 2013", "15 Jun 2015", 3, 1, true},
        {"15 Mar 2013", "20 Jun 2015", 3, 1, false},                                             // 27 months, and some days
        {"15 Mar 2013", "20 Jun 2015", 4, 0, true},  {"1 Jan 2012", "2 Apr 2015", 4, 0, false},  // 39 months and a day
        {"1 Jan 2012", "2 Apr 2015", 5, 0, true},    {"1 Jan 2000", "1 Jan 2030", 0, 2, true},   {"1 Jan 2015", "1 Feb 2015", 1, 1, false},
    };
    for (const auto& c : cases) {
        Time start, expiry;
        Time::Parse(c.start, false, start);
        Time::Parse(c.expiry, false, expiry);
        // The validity is given as distances from now, so the fixed dates are converted.
        const X509CertificateRef certificate = MakeTestChain(
            {MakeTestCertificate({.common_name = "a.test", .valid_from = start - Time::Now(), .valid_to = expiry - Time::Now()})});
        CTVerifyResult timestamps;
        // A default timestamp has the origin SCT_EMBEDDED. The same object stands in the list
        // several times, and the enforcer counts each occurrence.
        timestamps.valid.assign(c.embedded, std::make_shared<SignedCertificateTimestamp>());
        for (size_t i = 0; i < c.others; ++i)
            timestamps.valid.push_back(std::make_shared<SignedCertificateTimestamp>(
                SignedCertificateTimestamp{.origin = SignedCertificateTimestamp::SCT_FROM_OCSP_RESPONSE}));
        EXPECT_EQ(CertPolicyEnforcer().CheckEVCertificateCTPolicy(*certificate, nullptr, timestamps, {}), c.complies)
            << c.start << " to " << c.expiry << ": " << c.embedded << " and " << c.others;
    }
}

TEST(CertPolicyEnforcer, LetsOldCertificatesPass) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    RecordingNetLog log;
    const X509CertificateRef certificate = MakeTestChain({MakeTestCertificate({.common_name = "a.test"})});
    Whitelist whitelist;
    // The result holds no timestamps, so only the whitelist can make the certificate pass.
    const auto complies = [&](const EVCertificateWhitelist* list) {
        return CertPolicyEnforcer().CheckEVCertificateCTPolicy(*certificate, list, {}, BoundNetLog::Create(&log, NetLogSourceType::SOCKET));
    };
    EXPECT_FALSE(complies(nullptr));
    EXPECT_FALSE(complies(&whitelist));
    whitelist.listed = certificate->CalculateSHA256Fingerprint().substr(0, 8);
    EXPECT_TRUE(complies(&whitelist));
    EXPECT_THAT(log.Entries().back().parameters, testing::HasSubstr(R"("ct_compliance_status":"WHITELISTED","ev_whitelist_version":"7")"));
    // The certificate is still listed, but an invalid whitelist must not be consulted.
    whitelist.is_valid = false;
    EXPECT_FALSE(complies(&whitelist));
    // Three of the four calls fail, each for another reason: no list, a valid list without the
    // certificate, an invalid list.
    EXPECT_EQ(RecordedSamples("Net.SSL_EVWhitelistValidityForNonCompliantCert"), (CountsByBucket{{0, 1}, {1, 1}, {2, 1}}));
    // Only the two calls with a valid list are recorded, first as a miss and then as a hit.
    EXPECT_EQ(RecordedSamples("Net.SSL_EVCertificateInWhitelist"), (CountsByBucket{{0, 1}, {1, 1}}));
}

}  // namespace net
