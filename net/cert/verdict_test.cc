/*
 * Builds chains with chosen flaws and checks which verdict, status bits and description the
 * verifier gives them. Certificates are made on the spot, and their root is handed over as an
 * additional anchor, except where a test is about trust that comes from elsewhere or is missing.
 * Tables of cases cover single flaws and the search for a path among useless certificates; later
 * tests cover revocation, extended validation, the sources of trust and many requests at once. NSS
 * is shared by the whole program, so what one test makes it trust stays trusted in the tests after
 * it.
 */
#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/x509v3.h>

#include <numeric>

#include "net/cert/cert_verify_proc_nss.h"
#include "net/cert/multi_threaded_cert_verifier.h"
#include "net/cert/testing/test_certificates.h"
#include "net/cert/trust_anchors.h"
#include "net/runtime/message_loop/message_loop.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/network_settings.h"
#include "platform/system/security.h"

namespace net {

using namespace std::chrono_literals;

// A simulated world with one root, an intermediate below it, and that root as its sole anchor. The
// order of the members matters: the intermediate is signed by the root and the anchors wrap it, so
// the root has to be made first.
struct VerdictWorld : dulm::SimulatedWorld {
    const TestCertificate root = MakeTestAuthority("Verdict root"), intermediate = MakeTestAuthority("Verdict intermediate", &root);
    const std::vector<X509CertificateRef> anchors{MakeTestChain({root})};

    CertificateVerifyResult result;
    // The outcome goes to the shared `result`, which the next call overwrites, so a test has to
    // look at it in between.
    int Verify(const X509CertificateRef& chain, const std::string& host, int flags = 0, const CRLSetRef& crl_set = nullptr) {
        return CertVerifyProcNSS().Verify(chain, host, "", flags, crl_set, anchors, &result);
    }
};

TEST(Verdict, FitsTheChain) {
    VerdictWorld world;
    const TestCertificate rsa_root = MakeTestAuthority("Verdict RSA root", nullptr, MakeTestRSAKey(2048));
    const std::vector<X509CertificateRef> rsa_anchors{MakeTestChain({rsa_root})};
    // It may vouch for names below b.test, so a leaf for a.test breaks its constraint although the
    // signatures fit.
    const TestCertificate constrained = MakeTestCertificate(
        {.common_name = "Verdict constrained",
         .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}, {NID_name_constraints, "critical,permitted;DNS:b.test"}}},
        &world.root);
    const TestCertificate stranger = MakeTestAuthority("Verdict stranger");
    // A server's certificate, used below as if it were an authority: its signature on a leaf must
    // count for nothing.
    const TestCertificate no_authority = MakeTestServerCertificate("a.test", world.intermediate);

    // The subject's name, named.test, is left out on purpose: a certificate with alternative names
    // must not be matched by its subject.
    const std::vector<std::pair<int, std::string>> names{{NID_subject_alt_name, "DNS:a.test,DNS:*.w.test,DNS:*.co.uk,IP:10.0.0.1"}};
    // An order that brings extensions of its own replaces the names altogether. So the case with
    // nothing but basic constraints has no alternative names, and its subject has to answer for
    // named.test.
    const auto by = [&](const TestCertificate& issuer, TestCertificateOrder order) {
        order.common_name = "named.test";
        if (order.extensions.empty()) order.extensions = names;
        return MakeTestChain({MakeTestCertificate(order, &issuer), issuer});
    };
    const auto sent = [&](const TestCertificateOrder& order) { return by(world.intermediate, order); };
    const X509CertificateRef good = sent({});

    // Times count from now: -1h ended an hour ago, and 25h begins after more than a day. x.w.test
    // fits *.w.test, but *.co.uk would cover the sites of strangers, so bank.co.uk is refused.
    // SHA-1 shows that a good verdict can still come with a status bit.
    const struct {
        const char* what;
        X509CertificateRef chain;
        const char* host;
        int verdict;
        CertStatus status;
    } cases[] = {
        {"good", good, "a.test", OK, 0},
        {"good address", good, "10.0.0.1", OK, 0},
        {"good wildcard", good, "x.w.test", OK, 0},
        {"only the subject names it", sent({.extensions = {{NID_basic_constraints, "CA:FALSE"}}}), "named.test", OK, 0},
        {"wrong name", good, "b.test", ERR_CERT_COMMON_NAME_INVALID, CERT_STATUS_COMMON_NAME_INVALID},
        {"a subject beside other names", good, "named.test", ERR_CERT_COMMON_NAME_INVALID, CERT_STATUS_COMMON_NAME_INVALID},
        {"wildcard over a public suffix", good, "bank.co.uk", ERR_CERT_COMMON_NAME_INVALID, CERT_STATUS_COMMON_NAME_INVALID},
        {"expired", sent({.valid_to = -1h}), "a.test", ERR_CERT_DATE_INVALID, CERT_STATUS_DATE_INVALID},
        {"not yet valid, beyond a wrong clock", sent({.valid_from = 25h}), "a.test", ERR_CERT_DATE_INVALID, CERT_STATUS_DATE_INVALID},
        {"unknown authority", by(stranger, {}), "a.test", ERR_CERT_AUTHORITY_INVALID, CERT_STATUS_AUTHORITY_INVALID},
        {"vouches for itself", MakeTestChain({MakeTestCertificate({.common_name = "a.test", .extensions = names})}), "a.test",
         ERR_CERT_AUTHORITY_INVALID, CERT_STATUS_AUTHORITY_INVALID},
        {"issued by a server", by(no_authority, {}), "a.test", ERR_CERT_AUTHORITY_INVALID, CERT_STATUS_AUTHORITY_INVALID},
        {"not for servers", sent({.extensions = {names[0], {NID_ext_key_usage, "clientAuth"}}}), "a.test", ERR_CERT_INVALID,
         CERT_STATUS_INVALID},
        {"weak key", sent({.key = MakeTestRSAKey(1000)}), "a.test", ERR_CERT_WEAK_KEY, CERT_STATUS_WEAK_KEY},
        {"outside its authority's names", by(constrained, {}), "a.test", ERR_CERT_NAME_CONSTRAINT_VIOLATION,
         CERT_STATUS_NAME_CONSTRAINT_VIOLATION},
        {"signed with MD5", by(rsa_root, {.digest = EVP_md5()}), "a.test", ERR_CERT_WEAK_SIGNATURE_ALGORITHM,
         CERT_STATUS_WEAK_SIGNATURE_ALGORITHM},
        {"signed with SHA-1", by(rsa_root, {.digest = EVP_sha1()}), "a.test", OK, CERT_STATUS_SHA1_SIGNATURE_PRESENT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        CertificateVerifyResult result;
        // Both roots are offered in every case, so that the chains signed by the RSA root end at
        // an anchor, too. The stranger is in neither list, which makes it unknown.
        const std::vector<X509CertificateRef> anchors{world.anchors[0], rsa_anchors[0]};
        // Comparing short names instead of numbers makes a failure readable.
        EXPECT_EQ(NetErrorShortName(CertVerifyProcNSS().Verify(c.chain, c.host, "", 0, nullptr, anchors, &result)),
                  NetErrorShortName(c.verdict));
        // The whole status is compared, so a bit too many fails the case as well as a missing one.
        EXPECT_EQ(result.cert_status, c.status);
    }
}

/// Servers also send what is of no use, in any order, and what other servers send is nobody else's business.
TEST(Verdict, FindsTheGoodWay) {
    VerdictWorld world;
    const TestCertificate stranger = MakeTestAuthority("Verdict stranger");
    // The extensions for an authority are added behind those of the order, so a case can add a key
    // usage without losing them.
    const auto authority = [](const std::string& name, const TestCertificate& issuer, TestCertificateOrder order = {}) {
        order.common_name = name;
        order.extensions.insert(order.extensions.end(),
                                {{NID_basic_constraints, "critical,CA:TRUE"}, {NID_subject_key_identifier, "hash"}});
        return MakeTestCertificate(order, &issuer);
    };
    // Authorities of the same name, and most of the same key.
    const std::string name = "Verdict twin";
    const TestCertificate good = authority(name, world.root, {.serial = "1"});
    // Same name and same key as `good`, so the leaf's signature fits each of these. They differ in
    // issuer, dates or usage, and those alone decide whether a path through them holds.
    const auto again = [&](const TestCertificate& issuer, TestCertificateOrder order = {}) {
        order.key = good.key;
        return authority(name, issuer, order);
    };
    // It bears the real root's name but is signed by itself and is no anchor. A verifier that went
    // by names alone would take it for the root.
    const TestCertificate forged_root = MakeTestCertificate(
        {.common_name = world.anchors[0]->subject().common_name, .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}}});
    // Name, issuer's name and serial number all equal those of `good`. Just the key and the
    // signature tell the two apart.
    const TestCertificate forged = authority(name, forged_root, {.serial = "1"});
    // A different authority with the issuer and number of `good`. NSS looks certificates up by
    // that pair, so one could be mistaken for the other.
    const TestCertificate of_a_careless_root = authority("Verdict same number", world.root, {.serial = "1"});
    const TestCertificate expired = again(world.root, {.valid_from = -48h, .valid_to = -1h});
    // The way through this one ends at the stranger, which no anchor covers. The verifier has to
    // turn back and try `good`.
    const TestCertificate crossed = again(stranger);
    // A key usage in an authority limits what it can vouch for: this one must not lead to a
    // server's certificate, while the next two may, the last by way of anyExtendedKeyUsage.
    const TestCertificate for_clients = again(world.root, {.extensions = {{NID_ext_key_usage, "clientAuth"}}});
    const TestCertificate for_both = again(world.root, {.extensions = {{NID_ext_key_usage, "clientAuth,serverAuth"}}});
    const TestCertificate for_all = again(world.root, {.extensions = {{NID_ext_key_usage, "clientAuth,anyExtendedKeyUsage"}}});
    // It names the number of its issuer's certificate, which others of the same key don't have.
    const TestCertificate leaf = MakeTestCertificate(
        {.common_name = "A server", .extensions = {{NID_subject_alt_name, "DNS:a.test"}, {NID_authority_key_identifier, "issuer:always"}}},
        &good);

    const struct {
        const char* what;
        std::vector<TestCertificate> authorities;
        int verdict = OK;
    } cases[] = {
        {"nothing but the forged twin", {forged}, ERR_CERT_AUTHORITY_INVALID},
        {"alone", {good}},
        {"the forged twin, too", {good, forged}},
        {"expired, too", {good, expired}},
        {"signed across, too", {good, crossed, stranger}},
        {"for clients only", {for_clients}, ERR_CERT_AUTHORITY_INVALID},
        {"for clients only, too", {for_clients, good}},
        {"for both", {for_both}},
        {"for everything", {for_all}},
        {"all that there is", {good, expired, for_clients, of_a_careless_root, world.root}},
    };
    for (const auto& [what, authorities, verdict] : cases) {
        // The numbers are shuffled in place of the certificates. They have to start in ascending
        // order, because next_permutation returns false after the last order and would otherwise
        // skip the earlier ones. The row with five authorities is verified in 5! = 120 orders.
        std::vector<int> order(authorities.size());
        std::iota(order.begin(), order.end(), 0);
        do {
            // The leaf stays in front, since the first certificate of a chain is the one to be
            // judged.
            std::vector<TestCertificate> sent{leaf};
            for (const int i : order) sent.push_back(authorities[size_t(i)]);
            EXPECT_EQ(NetErrorShortName(world.Verify(MakeTestChain(sent), "a.test")), NetErrorShortName(verdict)) << what;
        } while (std::next_permutation(order.begin(), order.end()));
    }
    // By now `good` has been verified many times. A leaf below the authority with the same issuer
    // and number must still find its own issuer.
    const TestCertificate other = MakeTestServerCertificate("b.test", of_a_careless_root);
    EXPECT_EQ(world.Verify(MakeTestChain({other, of_a_careless_root}), "b.test"), OK);
}

/// Authorities that vouch for each other, as several states' do.
TEST(Verdict, IsNotLostAmongAuthoritiesInACircle) {
    VerdictWorld world;
    const TestCertificate good = MakeTestAuthority("Verdict good", &world.root), other = MakeTestAuthority("Verdict other", &good);
    // Issues the same name and key again under another issuer. With pathlen:1 at most one more
    // authority may stand between it and the leaf, so longer ways round the circle are not valid.
    const auto again = [](const TestCertificate& of, const TestCertificate& issuer) {
        return MakeTestCertificate({.common_name = MakeTestChain({of})->subject().common_name,
                                    .extensions = {{NID_basic_constraints, "critical,CA:TRUE,pathlen:1"}},
                                    .key = of.key},
                                   &issuer);
    };
    std::vector<TestCertificate> sent{MakeTestServerCertificate("a.test", other)};
    // Four rounds add eight certificates: `good` signed by `other`, and `other` signed by `good`.
    // Following issuers blindly would go round among them without an end.
    for (int i = 0; i < 4; ++i) sent.push_back(again(good, other)), sent.push_back(again(other, good));
    // The way out comes last: this one is signed by the root. The valid path is the leaf, a copy
    // of `other`, this certificate and then the anchor.
    sent.push_back(good);
    EXPECT_EQ(world.Verify(MakeTestChain(sent), "a.test"), OK);
}

/// Each name would have to be compared with each constraint, which takes minutes.
TEST(Verdict, ComparesNoNamesForStrangers) {
    VerdictWorld world;
    std::string names = "DNS:a.test", constraints = "excluded;DNS:b.test";
    // With a.test and b.test that makes 20,001 names and as many constraints, about 400 million
    // pairs. No name is excluded, as 5 differs from 5x, so a comparison couldn't stop early at a
    // hit.
    for (int i = 0; i < 20'000; ++i) {
        names += ",DNS:" + std::to_string(i);
        constraints += ",excluded;DNS:" + std::to_string(i) + "x";
    }
    const TestCertificate stranger = MakeTestAuthority("Verdict stranger");
    const TestCertificate constrained = MakeTestCertificate(
        {.common_name = "Verdict many", .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}, {NID_name_constraints, constraints}}},
        &stranger);
    const TestCertificate leaf =
        MakeTestCertificate({.common_name = "A server", .extensions = {{NID_subject_alt_name, names}}}, &constrained);
    // The stranger is neither sent nor an anchor, so the chain can be refused before the
    // constraints matter.
    EXPECT_EQ(world.Verify(MakeTestChain({leaf, constrained}), "a.test"), ERR_CERT_AUTHORITY_INVALID);
}

TEST(Verdict, DescribesTheChain) {
    VerdictWorld world;
    const X509CertificateRef chain =
        MakeTestChain({MakeTestServerCertificate("a.test", world.intermediate), world.intermediate, world.root});
    // The same chain is asked for a right and a wrong host: the description has to be complete
    // even when the verdict is an error.
    for (const char* host : {"a.test", "b.test"}) {
        EXPECT_EQ(world.Verify(chain, host), host == std::string("a.test") ? OK : ERR_CERT_COMMON_NAME_INVALID);
        const CertificateVerifyResult& result = world.result;
        EXPECT_EQ(result.verified_cert->EncodeChainAsPEM(), chain->EncodeChainAsPEM());
        // Six hashes for three certificates, with the root's SHA-256 at the end. ASSERT stops here
        // if there are fewer, since the next line reads index 5.
        ASSERT_EQ(result.public_key_hashes.size(), 6u);
        EXPECT_EQ(result.public_key_hashes[5], (HashValue{HASH_VALUE_SHA256, dulm::sha256(world.root.PublicKeyDER())}));
        // The root came with the call and isn't one of those built into NSS, so the first flag is
        // set and the second isn't.
        EXPECT_TRUE(result.is_issued_by_additional_trust_anchor);
        EXPECT_FALSE(result.is_issued_by_known_root);
    }
}

TEST(Verdict, HeedsAListOfRevokedCertificates) {
    VerdictWorld world;
    const TestCertificate leaf = MakeTestServerCertificate("a.test", world.intermediate);
    const X509CertificateRef chain = MakeTestChain({leaf, world.intermediate});
    // The lists go by the SHA-256 of the issuer's public key, not by its name.
    const std::string issuer = dulm::sha256(world.intermediate.PublicKeyDER());
    // Each call gets a copy of the set, so that changing `set` afterwards can't reach one already
    // handed over.
    const auto verdict = [&](const CRLSet& set) { return world.Verify(chain, "a.test", 0, std::make_shared<CRLSet>(set)); };
    CRLSet set;
    set.revoked_serials[issuer] = {"another"};
    EXPECT_EQ(verdict(set), OK);
    // DER puts a zero byte before a number whose highest bit is set, and the list has the number
    // without it: 00 9A is listed as 9A. The comparison yields 1 or 0, the count of bytes to drop.
    set.revoked_serials[issuer].push_back(chain->serial_number().substr(chain->serial_number()[0] == 0));
    EXPECT_EQ(verdict(set), ERR_CERT_REVOKED);
    CRLSet blocked;
    // Blocking the intermediate's key condemns the leaf below it, without any serial number in the
    // list.
    blocked.blocked_keys = {issuer};
    EXPECT_EQ(verdict(blocked), ERR_CERT_REVOKED);
}

TEST(Verdict, GivesExtendedValidationToItsRootsOnly) {
    VerdictWorld world;
    const std::string policy = "1.3.6.1.4.1.99999.7";
    const TestCertificateOrder order{.common_name = "a.test",
                                     .extensions = {{NID_subject_alt_name, "DNS:a.test"}, {NID_certificate_policies, policy}}};
    const X509CertificateRef chain = MakeTestChain({MakeTestCertificate(order, &world.root)});
    // The same chain and policy are tried with two tables: one lists the policy under the real
    // root's fingerprint, the other under a different root. The policy in the leaf alone must not
    // be enough.
    for (const auto& [root, is_ev] : {std::pair(world.anchors[0]->fingerprint(), true), std::pair(std::string("another"), false)}) {
        const CertVerifyProcNSS proc({}, {{root, {policy}}});
        EXPECT_EQ(proc.Verify(chain, "a.test", "", CERT_VERIFY_EV, nullptr, world.anchors, &world.result), OK);
        // The factor leaves either the flag or zero, so the status has to match exactly. The chain
        // is valid both times.
        EXPECT_EQ(world.result.cert_status, is_ev * CERT_STATUS_IS_EV);
    }
}

TEST(Verdict, TrustsWhatTheSettingsName) {
    dulm::SimulatedWorld world;
    const TestCertificate root = MakeTestAuthority("Settings root"), other = MakeTestAuthority("Other root");
    const X509CertificateRef chain = MakeTestChain({MakeTestServerCertificate("a.test", root)});
    CertificateVerifyResult result;
    // Two certificates in one text: both have to come out as anchors, and the one that matters is
    // the second.
    dulm::NetworkSettings::current().trustAuthority(other.PEM() + root.PEM());
    EXPECT_EQ(GetAnchorsOfSettings().size(), 2u);
    EXPECT_EQ(CertVerifyProcNSS().Verify(chain, "a.test", "", 0, nullptr, GetAnchorsOfSettings(), &result), OK);
    // Without the anchors the same chain fails. The setting works through the list passed in, and
    // NSS hasn't learned to trust the root.
    EXPECT_EQ(CertVerifyProcNSS().Verify(chain, "a.test", "", 0, nullptr, {}, &result), ERR_CERT_AUTHORITY_INVALID);
}

TEST(Verdict, TrustsWhatTheOwnerOfTheMachineHasAdded) {
    dulm::SimulatedWorld world;
    const TestCertificate root = MakeTestAuthority("Machine root");
    const X509CertificateRef chain = MakeTestChain({MakeTestServerCertificate("a.test", root)});
    // Text before a block is passed over, and the last block, cut off before its end, is dropped.
    // The whole one between them remains.
    EXPECT_THAT(AuthoritiesUnknownToNSS("A comment\n" + root.PEM() + "-----BEGIN CERTIFICATE-----\nMIIH"),
                testing::ElementsAre(root.DER()));
    ASSERT_TRUE(TrustInNSS(root.DER()));
    CertificateVerifyResult result;
    // No anchors are given, so the trust can come from NSS alone.
    EXPECT_EQ(CertVerifyProcNSS().Verify(chain, "a.test", "", 0, nullptr, {}, &result), OK);
}

TEST(Verdict, IsFoundOnManyThreadsAtATime) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    const TestCertificate root = MakeTestAuthority("Common root"), intermediate = MakeTestAuthority("Common intermediate", &root);
    const std::vector<X509CertificateRef> anchors{MakeTestChain({root})};
    MultiThreadedCertVerifier verifier(std::make_shared<CertVerifyProcNSS>(), [&] { return anchors; });
    // The verifier writes to these later, so they have to stay in place until the answers are in.
    // Being declared after the verifier, they are also destroyed before it.
    struct Client {
        CertificateVerifyResult result;
        std::unique_ptr<CertVerifier::Request> request;
    } clients[16];
    std::map<int, int> verdicts;
    for (Client& client : clients) {
        // Clients with even numbers get a certificate for their own host, the others one for
        // b.test: eight of each.
        const bool is_good = (&client - clients) % 2 == 0;
        // The hosts differ, as h0.test and h1.test do, so no two requests are the same.
        const std::string host = "h" + std::to_string(&client - clients) + ".test";
        verifier.Verify(MakeTestChain({MakeTestServerCertificate(is_good ? host : "b.test", intermediate), intermediate}), host, "", 0,
                        nullptr, &client.result, [&](int result) { ++verdicts[result]; }, &client.request, {});
    }
    // Reading a verdict that hasn't come yet adds a zero to the map, which does no harm to the
    // count.
    EXPECT_TRUE(world.runUntil([&] { return verdicts[OK] == 8 && verdicts[ERR_CERT_COMMON_NAME_INVALID] == 8; }));
}

}  // namespace net
