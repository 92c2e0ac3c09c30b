#pragma once
#include "platform/dispatch/process.h"
#include "platform/storage/kept_file.h"
#include "platform/url/cookie.h"

namespace dulm {

class BVKSessionFetcher;

/// Whose web pages these are: the cookies of both kinds of web view, what pages have stored, and what the network stack has kept of them.
/// With an account it goes at once, whatever any service says; the accounts service hears afterwards which of its sessions are over, as
/// often as that takes. With a guest it goes, too: who signs in may be somebody else.
///
/// The disk knows whose they are and what the service has yet to hear, so a program that ends on the way goes on at its next launch. Main
/// thread.
class JEUWebPagesOwner : public NSObject {
public:
    JEUWebPagesOwner();
    static JEUWebPagesOwner& owner() { return shared<JEUWebPagesOwner>(); }
    /// Empty for the guest. Also to be called at every launch.
    void becomes(const std::string& identityID);

private:
    void didMake() override;
    void empty(NSHTTPCookieStorage& jar);
    void emptyCacheOfPages();
    void nowTheyAreTheirs();
    void endFormerSessions();

    std::string identityID_;
    uint64_t changes_ = 0;
    bool pagesAreCached_ = false, cookiesAreLent_ = false;  // the former owner's, still
    std::shared_ptr<BVKSessionFetcher> ending_;             // one of the sessions
    Retry retry_{Retry::service}, cacheRetry_{Retry::disk};
    Array formerSessions_;  // that the service has yet to end: the cookies by which it knows them, as good as a login
    KeptFile formerSessionsFile_;
};

}  // namespace dulm
