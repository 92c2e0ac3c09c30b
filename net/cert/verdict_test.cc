#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/x509v3.h>

#include "net/cert/cert_verify_proc_nss.h"
#include "net/cert/testing/test_certificates.h"
#include "platform/dispatch/testing/world.h"

namespace net {

struct VerdictWorld : dulm::SimulatedWorld {
    const TestCertificate root = MakeTestAuthority("Verdict root"), intermediate = MakeTestAuthority("Verdict intermediate", &root);
    const std::vector<X509CertificateRef> anchors{MakeTestChain({root})};

    CertificateVerifyResult result;
    int Verify(const X509CertificateRef& chain, const std::string& host, int flags = 0, const CRLSetRef& crl_set = nullptr) {
        return CertVerifyProcNSS().Verify(chain, host, "", flags, crl_set, anchors, &result);
    }
};

TEST(Verdict, FitsTheChain) {
    VerdictWorld world;
    const auto sent = [&](TestCertificateOrder order) {
        if (order.common_name.empty()) order.common_name = "a.test";
        return MakeTestChain({MakeTestCertificate(order, &world.intermediate), world.intermediate});
    };
    const struct {
        const char* what;
        X509CertificateRef chain;
        const char* host;
        int verdict;
        CertStatus status;
    } cases[] = {
        {"good", sent({.extensions = {{NID_subject_alt_name, "DNS:a.test"}}}), "a.test", OK, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(NetErrorShortName(world.Verify(c.chain, c.host)), NetErrorShortName(c.verdict));
        EXPECT_EQ(world.result.cert_status, c.status);
    }
}

}  // namespace net
