#pragma once
#include <map>

#include "net/base/host_port_pair.h"
#include "net/cert/certificate_database.h"
#include "net/cert/x509_certificate.h"

namespace net {

/// Which client certificate was chosen for each server, so that nobody is asked twice. None is a choice, too. Lives on the network thread.
class ClientCertCache : CertificateDatabase::Observer {
public:
    /// False when nothing was chosen for it.
    bool Lookup(const HostPortPair& server, X509CertificateRef& certificate) const {
        const auto found = certificates_.find(server);
        if (found == certificates_.end()) return false;
        certificate = found->second;
        return true;
    }
    void Add(const HostPortPair& server, X509CertificateRef certificate) { certificates_[server] = std::move(certificate); }
    bool Remove(const HostPortPair& server) { return certificates_.erase(server) > 0; }

private:
    void OnCertAdded() override { certificates_.clear(); }  // there may be a better one now

    std::map<HostPortPair, X509CertificateRef> certificates_;
};

}  // namespace net
