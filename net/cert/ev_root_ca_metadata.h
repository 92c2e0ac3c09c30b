#pragma once
#include <secoidt.h>

#include <map>
#include <set>
#include <string>
#include <vector>

namespace net {

/// Which roots may vouch for extended validation, and under which policies. For any thread.
class EVRootCAMetadata {
public:
    struct Root {
        std::string fingerprint;            // SHA-1
        std::vector<std::string> policies;  // "1.3.159.1.17.1"
    };
    explicit EVRootCAMetadata(const std::vector<Root>& roots);

    // Policies go by the numbers that NSS has given them.
    bool IsEVPolicy(SECOidTag policy) const { return policies_.contains(policy); }
    bool RootHasEVPolicy(const std::string& fingerprint, SECOidTag policy) const;

private:
    std::map<std::string, std::set<SECOidTag>> policies_of_roots_;
    std::set<SECOidTag> policies_;
};

/// SEC_OID_UNKNOWN when NSS takes no more.
SECOidTag RegisterOIDWithNSS(const SECItem& der, const char* description);

}  // namespace net
