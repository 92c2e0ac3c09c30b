/*
 * Tests the policy's rules one by one, then CertVerifyProc, which applies them on top of a chain's
 * verification, and last the CRL set and the translation between status bits and net errors.
 * Certificates are made on the spot with the dates, serials or keys a case needs. The key hashes
 * of a chain are digests of plain words such as "state", which is enough because the policy only
 * compares them. ScriptedProc takes the place of the real verification, so a case can choose both
 * the findings and the earlier error.
 */
#include "net/cert/cert_policy.h"

#include <gmock/gmock.h>
#include <openssl/x509v3.h>

#include "net/cert/cert_verify_proc.h"
#include "net/cert/crl_set.h"
#include "net/cert/testing/test_certificates.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/security.h"

namespace net {

using namespace std::literals;

static HashValue SHA1Of(const std::string& key) { return {HASH_VALUE_SHA1, dulm::sha1(key)}; }
static HashValue SHA256Of(const std::string& key) { return {HASH_VALUE_SHA256, dulm::sha256(key)}; }

// Turns calendar dates into offsets from now, which is how the order takes its validity. The tests
// that call it create a SimulatedWorld first. The order comes by value, so the dates can be
// written into it.
static X509CertificateRef ValidBetween(const char* start, const char* expiry, TestCertificateOrder order = {.common_name = "a.test"}) {
    const auto from_now = [](const char* text) {
        Time time;
        EXPECT_TRUE(Time::Parse(text, false, time));
        return time - Time::Now();
    };
    order.valid_from = from_now(start);
    order.valid_to = from_now(expiry);
    return MakeTestChain({MakeTestCertificate(order)});
}

// Most rows come in pairs, a day apart on either side of a limit. The certificates from 1 Jan 2012
// last 90 or 91 months, well below 120, so there it is the fixed last day, 1 July 2019, that
// decides. The last two rows fail for spanning eleven calendar years and for ending before they
// start.
TEST(CertPolicy, LimitsTheLifeOfPublicCertificates) {
    dulm::SimulatedWorld world;
    const struct {
        const char *start, *expiry;
        bool is_excessive;
    } cases[] = {
        {"1 May 2015", "1 Aug 2018", false}, {"1 May 2015", "2 Aug 2018", true},  // 39 months
        {"1 Mar 2015", "1 Mar 2020", false}, {"1 Mar 2015", "2 Mar 2020", true},  // 60 months
        {"1 Jun 2009", "1 Jun 2019", false}, {"1 Jun 2009", "2 Jun 2019", true},  // 120 months
        {"1 Jan 2012", "2 Jul 2019", true},  {"1 Jan 2012", "1 Jul 2019", false},
        {"1 Jan 2000", "31 Dec 2011", true}, {"2 Jan 2014", "1 Jan 2014", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(HasExcessiveValidity(*ValidBetween(c.start, c.expiry)), c.is_excessive) << c.start << " to " << c.expiry;
}

TEST(CertPolicy, BlocksBySerialAndReplacedDomain) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    const std::string serial(16, '\x11'), high_serial(16, '\x99');
    // The filler takes row 0, so the serials are rows 1 and 2. The histogram below must then show
    // the rows, not just two hits.
    const CertPolicy policy{.blocked_serials = {std::string(16, 'x'), serial, high_serial}, .replaced_domain = ".cdn.test"};
    const auto is_blocked = [&](const std::string& number) {
        return policy.IsBlacklisted(*MakeTestChain({MakeTestCertificate({.common_name = "a.test", .serial = number})}));
    };
    EXPECT_TRUE(is_blocked(serial));
    EXPECT_TRUE(is_blocked(high_serial)) << "it begins with a zero in the certificate, so that it isn't negative";
    // Fifteen bytes instead of sixteen: a part of a blocked serial is no match, and adds no
    // sample.
    EXPECT_FALSE(is_blocked(serial.substr(1)));
    EXPECT_EQ(RecordedSamples("Net.SSLCertBlacklisted"), (CountsByBucket{{1, 1}, {2, 1}}));

    // Only the start of validity matters here, and 2 April 2014 is the first day that passes. The
    // third name is the bare domain with nothing in front, so it isn't below it.
    EXPECT_TRUE(policy.IsBlacklisted(*ValidBetween("1 Apr 2014", "1 Apr 2016", {.common_name = "a.cdn.test"})));
    EXPECT_FALSE(policy.IsBlacklisted(*ValidBetween("2 Apr 2014", "1 Apr 2016", {.common_name = "a.cdn.test"})));
    EXPECT_FALSE(policy.IsBlacklisted(*ValidBetween("1 Apr 2014", "1 Apr 2016", {.common_name = ".cdn.test"})));
}

// The constrained key is in the chain for each row, so the names alone decide. One bad name among
// good ones is enough for a violation. "a.com" as the common name is refused when it stands alone,
// but ignored once the certificate has an address among its alternative names.
TEST(CertPolicy, KeepsAuthoritiesToTheirNames) {
    const CertPolicy policy{.constrained_authorities = {{dulm::sha1("state"), {"fr", "gov.example"}}}};
    const struct {
        const char* common_name;
        SubjectAltNames names;
        bool is_violation;
    } cases[] = {
        {"", {{"a.fr", "A.B.FR"}, {}}, false},
        {"", {{"a.fr", "a.com"}, {}}, true},
        {"", {{"fr"}, {}}, false},  // no name of anybody's
        {"", {{"notfr.com"}, {}}, true},
        {"", {{"10.0.0.1", "printer", "printer.internal"}, {}}, false},
        {"a.com", {{}, {}}, true},
        {"a.fr", {{}, {}}, false},
        {"a.com", {{}, {"\x0a\0\0\x01"s}}, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(policy.HasNameConstraintsViolation({SHA1Of("leaf"), SHA1Of("state")}, c.common_name, c.names), c.is_violation)
            << c.common_name << testing::PrintToString(c.names.dns_names);
        // The same word under SHA-256 isn't recognised as the constrained authority, so even the
        // bad names pass.
        EXPECT_FALSE(policy.HasNameConstraintsViolation({SHA1Of("leaf"), SHA256Of("state")}, c.common_name, c.names));
    }
}

TEST(CertPolicy, KeepsRestrictedAuthoritiesToTheirCertificates) {
    dulm::SimulatedWorld world;
    const X509CertificateRef listed = MakeTestChain({MakeTestAuthority("Listed")}), other = MakeTestChain({MakeTestAuthority("Other")});
    // The second authority has an empty list, which allows no certificate at all.
    const CertPolicy policy{
        .restricted_authorities = {{dulm::sha256("first"), {listed->CalculateSHA256Fingerprint()}}, {dulm::sha256("second"), {}}}};
    // The chain has "second" in front, but the policy's rows are gone through in their own order.
    // The row for "first" lists this certificate, and the one that would refuse it isn't reached.
    EXPECT_FALSE(policy.IsLeafOutsideAuthorityAllowList(*listed, {SHA256Of("second"), SHA256Of("first")})) << "the first row decides";
    EXPECT_TRUE(policy.IsLeafOutsideAuthorityAllowList(*other, {SHA256Of("first")}));
    EXPECT_TRUE(policy.IsLeafOutsideAuthorityAllowList(*listed, {SHA256Of("second")}));
    // Neither hash matches: "first" has the wrong tag and "third" has no row. A chain without a
    // restricted authority isn't limited.
    EXPECT_FALSE(policy.IsLeafOutsideAuthorityAllowList(*other, {SHA1Of("first"), SHA256Of("third")}));
}

/// Finds in every chain what the test says.
struct ScriptedProc : CertVerifyProc {
    using CertVerifyProc::CertVerifyProc;
    // What VerifyInternal returns, while `found` is what it reports; a test may change both
    // between calls.
    int error = OK;
    CertificateVerifyResult found;
    // Stays -1 until VerifyInternal runs, which tells a test whether it was called. Mutable
    // because that method is const.
    mutable int seen_flags = -1;

    bool AcceptsExtraTrustAnchors() const override { return true; }
    bool SupportsOCSPStapling() const override { return false; }
    int VerifyInternal(const X509Certificate&, const std::string&, const std::string&, int flags, const CRLSet*,
                       const std::vector<X509CertificateRef>&, CertificateVerifyResult* result) const override {
        seen_flags = flags;
        // Verify has already stored the certificate here, and copying `found` overwrites the whole
        // result. It is put back unless the test supplies one, since Verify goes on to read the
        // certificate's keys.
        const X509CertificateRef sent = result->verified_cert;
        *result = found;
        if (!result->verified_cert) result->verified_cert = sent;
        return error;
    }
};

// Tries each finding after three outcomes: success, a certificate error, and an error that has
// nothing to do with certificates. The table thus shows which findings replace an earlier error,
// and which only add their status bit.
TEST(CertVerifyProc, RefusesByItsOwnRules) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    // The first two differ by one day, 39 months against a begun 40th. The weak key is just short
    // of the 1024 bits asked for.
    const X509CertificateRef good = ValidBetween("1 May 2015", "1 Aug 2018"), long_lived = ValidBetween("1 May 2015", "2 Aug 2018"),
                             weak = MakeTestChain({MakeTestCertificate({.common_name = "a.test", .key = MakeTestRSAKey(1016)})});
    const CertificateVerifyResult md2{.has_md2 = true}, md5{.has_md5 = true}, sha1{.has_sha1 = true},
        known{.is_issued_by_known_root = true}, blocked{.public_key_hashes = {SHA1Of("blocked")}},
        restricted{.public_key_hashes = {SHA256Of("restricted")}}, constrained{.public_key_hashes = {SHA1Of("constrained")}};
    constexpr int kOther = ERR_OUT_OF_MEMORY, kDate = ERR_CERT_DATE_INVALID;
    const struct {
        const char* what;
        X509CertificateRef certificate;
        CertificateVerifyResult found;
        const char* host;
        CertStatus status;
        // What becomes of a good chain, of one that is refused already for its dates, and of one that couldn't be judged.
        int after_ok, after_date, after_other;
    } cases[] = {
        {"nothing", good, {}, "a.com", 0, OK, kDate, kOther},
        {"MD2", good, md2, "a.com", CERT_STATUS_INVALID, ERR_CERT_INVALID, ERR_CERT_INVALID, ERR_CERT_INVALID},
        {"blocked key", good, blocked, "a.com", CERT_STATUS_REVOKED, ERR_CERT_REVOKED, ERR_CERT_REVOKED, ERR_CERT_REVOKED},
        {"restricted authority", good, restricted, "a.com", CERT_STATUS_AUTHORITY_INVALID, ERR_CERT_AUTHORITY_INVALID,
         ERR_CERT_AUTHORITY_INVALID, ERR_CERT_AUTHORITY_INVALID},
        {"constrained authority", ValidBetween("1 May 2015", "1 Aug 2018", {.common_name = "a.com"}), constrained, "a.com",
         CERT_STATUS_NAME_CONSTRAINT_VIOLATION, ERR_CERT_NAME_CONSTRAINT_VIOLATION, ERR_CERT_NAME_CONSTRAINT_VIOLATION,
         ERR_CERT_NAME_CONSTRAINT_VIOLATION},
        {"weak key", weak, {}, "a.com", CERT_STATUS_WEAK_KEY, ERR_CERT_WEAK_KEY, ERR_CERT_WEAK_KEY, kOther},
        {"MD5", good, md5, "a.com", CERT_STATUS_WEAK_SIGNATURE_ALGORITHM, ERR_CERT_WEAK_SIGNATURE_ALGORITHM,
         ERR_CERT_WEAK_SIGNATURE_ALGORITHM, kOther},
        {"SHA-1", good, sha1, "a.com", CERT_STATUS_SHA1_SIGNATURE_PRESENT, OK, kDate, kOther},
        {"a public one for a private name", good, known, "printer", CERT_STATUS_NON_UNIQUE_NAME, OK, kDate, kOther},
        {"too long a life", long_lived, known, "a.com", CERT_STATUS_VALIDITY_TOO_LONG, ERR_CERT_VALIDITY_TOO_LONG, kDate, kOther},
        {"too long a life, privately", long_lived, {}, "a.com", 0, OK, kDate, kOther},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ScriptedProc proc({.blocked_keys = {dulm::sha1("blocked")},
                           .constrained_authorities = {{dulm::sha1("constrained"), {"fr"}}},
                           .restricted_authorities = {{dulm::sha256("restricted"), {}}}});
        CertificateVerifyResult result;
        // One result serves all rounds, because Verify empties it at the start.
        for (const auto& [before, after] :
             {std::pair(int(OK), c.after_ok), std::pair(kDate, c.after_date), std::pair(kOther, c.after_other)}) {
            proc.error = before;
            proc.found = c.found;
            // The status has to agree with the error, since Verify works out a new error from all
            // the bits together. For kOther this gives 0.
            proc.found.cert_status = CertStatusFromNetError(before);
            EXPECT_EQ(NetErrorShortName(proc.Verify(c.certificate, c.host, "", CERT_VERIFY_EV, nullptr, {}, &result)),
                      NetErrorShortName(after));
            // The bit of the finding is there even where the earlier error was kept, as with a
            // weak key after kOther.
            EXPECT_EQ(result.cert_status, c.status | CertStatusFromNetError(before));
        }
        EXPECT_EQ(proc.seen_flags, CERT_VERIFY_EV | CERT_VERIFY_EV_REVOCATION);
    }
    // Keys are recorded for chains from a known root only. Two rows have one, and each runs three
    // times, which makes 6. Their validity starts in 2015, hence "BR".
    EXPECT_EQ(RecordedSamples("CertificateType2.BR.Leaf.ECDSA"), (CountsByBucket{{256, 6}}));
}

TEST(CertVerifyProc, LooksNoFurtherAtABlockedCertificate) {
    dulm::SimulatedWorld world;
    const std::string serial(16, '\x11');
    const ScriptedProc proc({.blocked_serials = {serial}});
    CertificateVerifyResult result;
    const X509CertificateRef certificate = MakeTestChain({MakeTestCertificate({.common_name = "a.test", .serial = serial})});
    EXPECT_EQ(proc.Verify(certificate, "a.test", "", 0, nullptr, {}, &result), ERR_CERT_REVOKED);
    EXPECT_EQ(result.cert_status, CERT_STATUS_REVOKED);
    EXPECT_EQ(result.verified_cert, certificate);
    // Still -1: a blocked serial is refused before the chain is verified.
    EXPECT_EQ(proc.seen_flags, -1);
}

TEST(CRLSet, KnowsWhatIsRevoked) {
    dulm::SimulatedWorld world;
    CRLSet set;
    // Without the suffix, the second serial would be an empty string instead of one zero byte.
    set.revoked_serials["issuer"] = {"\x05", "\0"s};
    set.blocked_keys = {"key"};
    EXPECT_EQ(set.CheckSPKI("key"), CRLSet::REVOKED);
    EXPECT_EQ(set.CheckSPKI("other"), CRLSet::NOT_REVOKED);
    // Leading zeros don't count, so 00 00 05 must be found as 05. Of a serial that is all zeros,
    // one byte has to remain to match the entry.
    EXPECT_EQ(set.CheckSerial("\0\0\x05"s, "issuer"), CRLSet::REVOKED);
    EXPECT_EQ(set.CheckSerial("\0\0"s, "issuer"), CRLSet::REVOKED);
    EXPECT_EQ(set.CheckSerial("\x06", "issuer"), CRLSet::NOT_REVOKED);
    // UNKNOWN rather than NOT_REVOKED for a serial with its top bit set, and likewise for an
    // issuer the set has nothing about.
    EXPECT_EQ(set.CheckSerial("\x80\x01", "issuer"), CRLSet::UNKNOWN);
    EXPECT_EQ(set.CheckSerial("\x05", "other"), CRLSet::UNKNOWN);
    EXPECT_FALSE(set.IsExpired());
    set.not_after = 1;
    EXPECT_TRUE(set.IsExpired());
}

TEST(CertStatus, TellsTheWorst) {
    // With both bits set, the wrong name outranks the wrong date.
    EXPECT_EQ(NetErrorFromCertStatus(CERT_STATUS_DATE_INVALID | CERT_STATUS_COMMON_NAME_INVALID), ERR_CERT_COMMON_NAME_INVALID);
    EXPECT_EQ(NetErrorFromCertStatus(CERT_STATUS_ALL_ERRORS), ERR_CERT_REVOKED);
    // Both bits are mere information, so there is no error to name.
    EXPECT_EQ(NetErrorFromCertStatus(CERT_STATUS_NON_UNIQUE_NAME | CERT_STATUS_IS_EV), ERR_UNEXPECTED);
    EXPECT_EQ(CertStatusFromNetError(ERR_CERT_CONTAINS_ERRORS), CERT_STATUS_INVALID);
    EXPECT_EQ(CertStatusFromNetError(ERR_FAILED), 0u);
}

}  // namespace net
