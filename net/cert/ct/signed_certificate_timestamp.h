#pragma once
#include <memory>
#include <string>
#include <vector>

#include "net/base/log/net_log.h"
#include "net/cert/x509_certificate.h"
#include "net/runtime/pickle.h"
#include "net/runtime/time.h"

namespace net {

/// A public log's promise that it has listed a certificate.
struct SignedCertificateTimestamp {
    enum Origin : int32_t { SCT_EMBEDDED = 0, SCT_FROM_TLS_EXTENSION = 1, SCT_FROM_OCSP_RESPONSE = 2 };

    int32_t version = 0;
    std::string log_id;
    Time timestamp;
    std::string extensions;
    int32_t hash_algorithm = 0, signature_algorithm = 0;
    std::string signature_data;
    Origin origin = SCT_EMBEDDED;
    std::string log_description;

    void WriteToPickle(Pickle& pickle) const;
    static std::shared_ptr<const SignedCertificateTimestamp> ReadFromPickle(PickleReader& reader);  // null when fields are missing
    friend bool operator==(const SignedCertificateTimestamp&, const SignedCertificateTimestamp&) = default;
};
using SignedCertificateTimestampRef = std::shared_ptr<const SignedCertificateTimestamp>;

enum SCTVerifyStatus : uint16_t { SCT_STATUS_LOG_UNKNOWN = 1, SCT_STATUS_INVALID = 2, SCT_STATUS_OK = 3 };

struct SignedCertificateTimestampAndStatus {
    SignedCertificateTimestampRef sct;
    SCTVerifyStatus status = SCT_STATUS_LOG_UNKNOWN;
};

struct CTVerifyResult {
    std::vector<SignedCertificateTimestampRef> valid, invalid, from_unknown_logs;
};

/// Checks the timestamps that came with a certificate, in it or beside it. The stack can do without.
class CTVerifier {
public:
    virtual ~CTVerifier() = default;
    virtual int Verify(const X509Certificate& certificate, const std::string& stapled_ocsp_response,
                       const std::string& sct_list_from_tls_extension, CTVerifyResult* result, const BoundNetLog& net_log) = 0;
};

}  // namespace net
