// A certificate from a stranger: any bytes, and a good one of which the input changes some. It never breaks the reader, and is never taken
// for good once what its authority signed has changed.
#include <openssl/x509v3.h>

#include <cstdlib>

#include "net/cert/cert_verify_proc_nss.h"
#include "net/cert/decoded_certificate.h"
#include "net/cert/testing/test_certificates.h"
#include "net/runtime/logging.h"
#include "platform/dispatch/process.h"

using namespace net;

// The order of the members matters: the anchors and the leaf are made from the root and must come
// after it.
struct GoodChain {
    dulm::RealEngine engine;
    dulm::Process process{engine, "fuzz"};
    const TestCertificate root = MakeTestAuthority("Root");
    const std::vector<X509CertificateRef> anchors{MakeTestChain({root})};
    const std::string leaf = MakeTestCertificate({.common_name = "a.test",
                                                  .more_names = {{"O", "A company"}, {"OU", "Shops"}},
                                                  .extensions = {{NID_subject_alt_name, "DNS:a.test,IP:10.0.0.1,URI:http://a.test/"},
                                                                 {NID_key_usage, "digitalSignature"},
                                                                 {NID_certificate_policies, "1.2.3.4"},
                                                                 {NID_authority_key_identifier, "keyid"},
                                                                 {NID_info_access, "OCSP;URI:http://ocsp.test/"}}},
                                                 &root)
                                 .DER();
};

// The bytes that the signature covers, without the signature itself. They are copied before the
// decoded certificate is gone.
static std::string SignedPart(const std::string& der) { return std::string(BytesOfNSSItem(DecodedCertificate(der)->signatureWrap.data)); }

static void Look(const std::string& der, const GoodChain& good) {
    const X509CertificateRef certificate = X509Certificate::CreateFromDERCertChain({der});
    if (!certificate) return;
    // The results are dropped; these two calls only put more of the readers to work on the bytes.
    GetCertificatePublicKeyInfo(certificate->cert_handle());
    certificate->CollectDNSNames();
    CertificateVerifyResult result;
    const int verdict = CertVerifyProcNSS().Verify(certificate, "a.test", "", 0, nullptr, good.anchors, &result);
    // OK is allowed while the signed bytes equal the good leaf's, as when nothing has changed or
    // only bytes outside them.
    if (verdict == OK && SignedPart(der) != SignedPart(good.leaf)) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static const GoodChain good;
    SetLogListener([](const std::string&) {});
    Look({reinterpret_cast<const char*>(bytes), size}, good);

    std::string changed = good.leaf;
    // Three bytes make one change, two for the place and one for the new value, and there are at
    // most four changes. With a leaf of 600 bytes, 01 02 FF puts FF at 258. Fewer than three bytes
    // leave the leaf as it is.
    for (size_t i = 0; i + 2 < size && i < 12; i += 3) changed[(bytes[i] << 8 | bytes[i + 1]) % changed.size()] = char(bytes[i + 2]);
    Look(changed, good);
    return 0;
}
