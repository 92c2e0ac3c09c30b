/*
 * Builds certificates in memory and checks what X509Certificate reads from them, which hosts it
 * accepts for a set of names, how chains survive pickling, how equal certificates share their
 * bytes and which issuers a chain knows. The tests that make certificates set up a SimulatedWorld
 * first and keep it to the end. The host and PEM tests call static or free functions on plain
 * strings, so they need neither a world nor a certificate.
 */
#include "net/cert/x509_certificate.h"

#include <gmock/gmock.h>
#include <openssl/x509v3.h>

#include "net/cert/decoded_certificate.h"
#include "net/cert/testing/test_certificates.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/security.h"

namespace net {

using namespace std::literals;
using testing::ElementsAre;

// The two OU entries stand apart in the input, with O between them. The test expects them gathered
// into one list in their original order.
TEST(X509Certificate, TellsItsFields) {
    dulm::SimulatedWorld world;
    const TestCertificate made =
        MakeTestCertificate({.common_name = "a.test",
                             .more_names = {{"OU", "Sales"}, {"O", "A company"}, {"OU", "Shops"}, {"L", "Basel"}, {"C", "CH"}},
                             .extensions = {{NID_subject_alt_name, "DNS:b.test,email:x@a.test,IP:10.0.0.1,DNS:c.test"}},
                             .serial = "\x80\x01"});
    // The chain has a single certificate that was made without naming an issuer, so its issuer
    // below is its own subject.
    const X509CertificateRef certificate = MakeTestChain({made});
    const CertificatePrincipal& subject = certificate->subject();
    EXPECT_EQ(subject.common_name, "a.test");
    EXPECT_THAT(subject.organization_unit_names, ElementsAre("Sales", "Shops"));
    EXPECT_THAT(subject.organization_names, ElementsAre("A company"));
    EXPECT_EQ(subject.locality_name + subject.country_name, "BaselCH");
    EXPECT_EQ(certificate->issuer().common_name, "a.test");
    // A DER integer is signed, so a serial whose first byte is 0x80 or more gets a zero byte in
    // front to stay positive: 80 01 becomes 00 80 01. The literal needs its s suffix, as a plain C
    // string would end at that first zero.
    EXPECT_EQ(certificate->serial_number(), "\0\x80\x01"s);
    // Certificates hold their dates in whole seconds, so both sides are cut down to seconds before
    // they are compared.
    EXPECT_EQ(certificate->valid_start().ToUnixSeconds(), (Time::Now() - 24h).ToUnixSeconds());
    // The email entry belongs to neither list. DNS names come as text, addresses as raw bytes in
    // network order.
    EXPECT_THAT(certificate->GetSubjectAltNames().dns_names, ElementsAre("b.test", "c.test"));
    EXPECT_THAT(certificate->GetSubjectAltNames().ip_addresses, ElementsAre("\x0a\0\0\x01"s));
    EXPECT_EQ(certificate->fingerprint(), dulm::sha1(made.DER()));
    EXPECT_EQ(certificate->ca_fingerprint(), dulm::sha1(""));
    EXPECT_EQ(GetCertificatePublicKeyInfo(certificate->cert_handle()).size_in_bits, 256u);
}

TEST(X509Certificate, IsForTheHostsThatItNames) {
    const std::string ipv4("\xC0\xA8\x01\x01"), ipv6 = std::string(15, '\0') + "\x01";
    // A wildcard must be the whole first label and stands for exactly one label: "*.example.com"
    // takes mail.example.com but not a.b.example.com. It may not sit directly on a public suffix,
    // listed or not, while a suffix run by a company is allowed. Case and one final dot make no
    // difference. The common name counts only when both lists are empty.
    const struct {
        const char* host;
        const char* common_name;
        std::vector<std::string> dns_names, ip_addresses;
        bool matches;
    } cases[] = {
        {"mail.example.com", "", {"*.example.com"}, {}, true},
        {"mail.example.com", "", {"MAIL.Example.COM."}, {}, true},
        {"mail.example.com.", "", {"mail.example.com"}, {}, true},
        {"mail.example.com", "", {"m*.example.com", "*"}, {}, false},
        {"a.b.example.com", "", {"*.example.com"}, {}, false},
        {"example.com", "", {"*.com"}, {}, false},
        {"example.co.uk", "", {"*.co.uk"}, {}, false},
        {"mail.example.co.uk", "", {"*.example.co.uk"}, {}, true},
        {"example.unlisted", "", {"*.unlisted"}, {}, false},
        {"shop.blogspot.com", "", {"*.blogspot.com"}, {}, true},  // a company's registry
        {"bank.test", "", {"bank.test\0.evil.test"s}, {}, false},
        {"bank.test", "bank.test", {"evil.test"}, {}, false},  // other names count, or none
        {"bank.test", "bank.test", {}, {ipv4}, false},
        {"bank.test", "bank.test", {}, {}, true},
        {"192.168.1.1", "192.168.1.1", {}, {}, true},
        {"192.168.1.1", "192.168.1.1", {"192.168.1.1"}, {}, false},
        {"192.168.1.1", "", {}, {ipv4}, true},
        {"192.168.1.2", "", {}, {ipv4}, false},
        {"::1", "", {}, {ipv6}, true},
        {"::1", "::1", {}, {}, false},
        {"", "", {""}, {}, false},
    };
    for (const auto& c : cases) {
        // Starts as false, so that a true below can only come from the call.
        bool is_fallback = false;
        EXPECT_EQ(X509Certificate::HostMatchesNames(c.host, c.common_name, {c.dns_names, c.ip_addresses}, is_fallback), c.matches)
            << c.host << " / " << c.common_name << testing::PrintToString(c.dns_names);
        // The flag tells that there were no other names to go by, not that the common name
        // matched: the last row for ::1 expects no match and still a fallback.
        EXPECT_EQ(is_fallback, c.dns_names.empty() && c.ip_addresses.empty());
    }
}

TEST(X509Certificate, ComesBackFromRecordsOfEveryAge) {
    dulm::SimulatedWorld world;
    const TestCertificate root = MakeTestAuthority("Root"), middle = MakeTestAuthority("Middle", &root);
    const std::string leaf = MakeTestServerCertificate("a.test", middle).DER();
    // Gives the number of intermediates, or -1 when no certificate comes back. A leaf that stands
    // alone gives 0 and so differs from a failure.
    const auto read = [](const Pickle& pickle, X509Certificate::PickleLayout layout) {
        PickleReader reader(pickle);
        const X509CertificateRef certificate = X509Certificate::CreateFromPickle(reader, layout);
        return certificate ? int(certificate->intermediate_ca_certs().size()) : -1;
    };
    Pickle written;
    const X509CertificateRef chain = X509Certificate::CreateFromDERCertChain({leaf, middle.DER(), root.DER()});
    chain->WriteToPickle(written);
    PickleReader reader(written);
    // WriteToPickle writes this layout. The other two are built by hand below.
    const X509CertificateRef again = X509Certificate::CreateFromPickle(reader, X509Certificate::kCountFirst);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->fingerprint(), chain->fingerprint());
    // The leaf's hash would stay the same if the intermediates were lost, so theirs is compared as
    // well.
    EXPECT_EQ(again->ca_fingerprint(), chain->ca_fingerprint());

    // Writes the leaf, a count if there is one, then the middle certificate. The count covers only
    // what follows the leaf.
    const auto old = [&](std::optional<uint32_t> count) {
        Pickle pickle;
        pickle.WriteString(leaf);
        if (count) pickle.WriteUInt32(*count);
        pickle.WriteString(middle.DER());
        return pickle;
    };
    // This layout ends after the leaf, so the middle certificate behind it is not read.
    EXPECT_EQ(read(old({}), X509Certificate::kSingleCertificate), 0);
    EXPECT_EQ(read(old(1), X509Certificate::kCountAfterLeaf), 1);
    // Two are promised and one follows. The whole record fails instead of giving a shorter chain.
    EXPECT_EQ(read(old(2), X509Certificate::kCountAfterLeaf), -1);
    // Here the count includes the leaf, so zero is as wrong as a negative number, and the largest
    // one promises far more than the single string that follows.
    for (const int32_t count : {0, -1, INT32_MAX}) {
        Pickle pickle;
        pickle.WriteInt(count);
        pickle.WriteString(leaf);
        EXPECT_EQ(read(pickle, X509Certificate::kCountFirst), -1) << count;
    }
}

TEST(X509Certificate, IsMadeOfWholeChainsOnlyAndSharesItsBytes) {
    dulm::SimulatedWorld world;
    const std::string der = MakeTestAuthority("Shared").DER();
    EXPECT_FALSE(X509Certificate::CreateFromDERCertChain({}));
    // One unreadable certificate refuses the whole chain, whether it is the leaf, as here, or a
    // truncated intermediate, as in the next line.
    EXPECT_FALSE(X509Certificate::CreateFromDERCertChain({"junk", der}));
    EXPECT_FALSE(X509Certificate::CreateFromDERCertChain({der, der.substr(0, 100)}));

    X509CertificateRef first = X509Certificate::CreateFromDERCertChain({der}), second = X509Certificate::CreateFromDERCertChain({der, der});
    // The handles are shared pointers, so this compares addresses: equal bytes in two chains, once
    // as leaf and once as intermediate, are one buffer.
    EXPECT_EQ(first->cert_handle(), second->intermediate_ca_certs()[0]);
    // A weak pointer, so that the test itself doesn't keep the bytes alive.
    const std::weak_ptr<const std::string> bytes = first->cert_handle();
    first = nullptr;
    EXPECT_FALSE(bytes.expired());
    second = nullptr;
    // Whatever finds equal bytes again must not own them, or they would outlive the last
    // certificate. The next line checks that the same bytes can be had anew after that.
    EXPECT_TRUE(bytes.expired());
    EXPECT_TRUE(CreateCertificateHandle(der));
}

TEST(X509Certificate, KnowsItsIssuers) {
    dulm::SimulatedWorld world;
    const TestCertificate root = MakeTestAuthority("Root"), middle = MakeTestAuthority("Middle", &root);
    // The root is left out of the chain. Its name is known only as the issuer of the middle
    // certificate, and that is enough for the second check below.
    const X509CertificateRef chain = MakeTestChain({MakeTestServerCertificate("a.test", middle), middle});
    EXPECT_TRUE(chain->IsIssuedByEncoded({middle.SubjectDER()}));
    EXPECT_TRUE(chain->IsIssuedByEncoded({MakeTestAuthority("Other").SubjectDER(), root.SubjectDER()}));
    EXPECT_FALSE(chain->IsIssuedByEncoded({MakeTestAuthority("Other").SubjectDER()}));
    EXPECT_FALSE(chain->IsIssuedByEncoded({root.SubjectDER(), "junk"})) << "one that isn't readable spoils all";
}

TEST(X509Certificate, IsWrittenAsPEM) {
    const std::string text = EncodeDERAsPEM(std::string(100, 'x'));
    EXPECT_EQ(text.find("-----END"), text.size() - 26);
    // 100 bytes make 34 groups of four base64 characters, 136 in all, in lines of 64, 64 and 8.
    // Each line ends in a newline, hence 65, 65 and 9, between a header of 28 and a footer of 26.
    EXPECT_EQ(text.size(), 28 + 65 + 65 + 9 + 26u);
}

}  // namespace net
