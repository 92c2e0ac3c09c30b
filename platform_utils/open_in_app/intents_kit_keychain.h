#pragma once
#include "platform/url/url.h"

namespace dulm {

/// Hands a link to another application of the maker without showing it to whoever else has registered the scheme: the link waits in a
/// keychain item that only these applications can read, and what is opened carries a token. One link at a time.
struct VRNIntentsKitKeychain {
    struct SecureURLEntry {
        std::string sourceApplication;  // its bundle identifier
        std::string url;
        std::string tokenID;
        friend bool operator==(const SecureURLEntry&, const SecureURLEntry&) = default;
    };

    static void joinSharedAccessGroup();  // once, at launch; without it every link goes out as it is

    static NSURL secureURLFromURL(const NSURL& url);  // empty when the keychain refuses
    /// The real link, which is then forgotten; empty when the token or the application that sent it is another.
    static NSURL originalURLFromSecureURL(const NSURL& secureURL, const std::string& sourceApplication,
                                          const std::optional<SecureURLEntry>& entry);
    static std::optional<SecureURLEntry> currentSecureURLEntry();
    static void clearSecureURLEntry();
    static void clearSecureURLEntryForSourceApplication(const std::string& bundleIdentifier);  // only one that it has made

    static std::optional<std::string> tokenIDFromSecureURL(const NSURL& url);
    static std::string randomToken();
    static std::optional<std::string> bundleSeedID();  // what the application's access groups begin with
};

}  // namespace dulm
