#pragma once
#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/crypto/nss_pointers.h"

// NSS keeps the certificates that it meets in one place for the whole process. There it finds the issuers of any other, and it has no room
// for two of the same issuer and number: a server that shows a forged twin of somebody else's intermediate would cut the process off from
// all servers below the real one. So the certificates that TLS connections show stand apart, each for itself, and only those that are known
// to be good go into the common place.

namespace net {

/// When NSS is initialised.
void KeepNSSCertificatesApart();

/// In the common place until it is released. Null for what is no certificate, and when another one has its issuer and number.
NSSCertificate MakeCommonNSSCertificate(std::string_view der);

/// A good chain in the common place, for what this thread has NSS find out about it; one at a time.
class CommonNSSCertificates {
public:
    explicit CommonNSSCertificates(const std::vector<std::shared_ptr<const std::string>>& chain);
    ~CommonNSSCertificates();
    CommonNSSCertificates(const CommonNSSCertificates&) = delete;
    bool IsComplete() const { return std::count(chain_.begin(), chain_.end(), nullptr) == 0; }  // else there are others of the same numbers
    CERTCertificate* leaf() const { return chain_.front().get(); }
    CERTCertificate* root() const { return chain_.back().get(); }

private:
    std::vector<NSSCertificate> chain_;
};

}  // namespace net
