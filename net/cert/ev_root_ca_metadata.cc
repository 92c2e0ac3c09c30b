/*
 * Registers the policies of the given roots with NSS and remembers which root may use which.
 * Everything is filled in by the constructor; after that the lookups only read.
 */
#include "net/cert/ev_root_ca_metadata.h"

#include <secitem.h>
#include <secoid.h>

#include "net/crypto/nss_pointers.h"
#include "net/crypto/nss_util.h"
#include "net/runtime/logging.h"

namespace net {

SECOidTag RegisterOIDWithNSS(const SECItem& der, const char* description) {
    const SECOidData entry{der, SEC_OID_UNKNOWN, description, CKM_INVALID_MECHANISM, INVALID_CERT_EXTENSION};
    return SECOID_AddEntry(&entry);
}

static SECOidTag RegisterPolicyOID(const std::string& text) {
    InitializeNSSOnce();
    const NSSArena arena = NewNSSArena();
    SECItem der{siDEROID, nullptr, 0};
    // Turns dotted text such as "1.3.159.1.17.1" into DER. The arena ends with this function,
    // which is fine as NSS keeps its own copy of an added entry.
    if (SEC_StringToOID(arena.get(), &der, text.data(), PRUint32(text.size())) != SECSuccess) return SEC_OID_UNKNOWN;
    return RegisterOIDWithNSS(der, text.c_str());
}

EVRootCAMetadata::EVRootCAMetadata(const std::vector<Root>& roots) {
    for (const Root& root : roots) {
        for (const std::string& text : root.policies) {
            const SECOidTag policy = RegisterPolicyOID(text);
            if (policy == SEC_OID_UNKNOWN) {
                LogError("Failed to register OID: " + text);
                // One bad policy is left out; the root keeps its others.
                continue;
            }
            policies_of_roots_[root.fingerprint].insert(policy);
            policies_.insert(policy);
        }
    }
}

// A policy counts only under the roots it was given for. An unknown root has none.
bool EVRootCAMetadata::RootHasEVPolicy(const std::string& fingerprint, SECOidTag policy) const {
    const auto root = policies_of_roots_.find(fingerprint);
    return root != policies_of_roots_.end() && root->second.contains(policy);
}

}  // namespace net
