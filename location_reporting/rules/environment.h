#pragma once
#include <map>
#include <set>
#include <string>

#include "platform/dispatch/process.h"

namespace dulm {

/// What the library finds out about its phone and its host once per process, and then goes by. For any thread; a test that wants something
/// else says so before anybody asks.
class ULREnvironment : public NSObject {
public:
    static ULREnvironment& environment() { return shared<ULREnvironment>(); }
    ULREnvironment();

    // Values of ours, the same in all applications that carry the library ("ULRHosts.plist")
    std::set<std::string> requiredURLSchemes;          // the others' schemes, for all of which a host must be allowed to ask
    std::set<std::string> optionalURLSchemes;          // those that are known as well
    std::set<std::string> bundlesWithoutLocationMode;  // they may report without the background mode "location"
    std::string trackingId;                            // of the library's own usage hits

    std::set<std::string> queryableURLSchemes;  // "LSApplicationQueriesSchemes": of the applications that the host may ask for
    bool onlyQueryableSchemesCanBeAsked;        // so the system has it since version 9.0
    std::string textFolder;                     // "ULR.bundle" with the library's texts; empty when the host lacks it
    std::set<std::string> textLocalizations;    // their languages

    // What applications with these levels of the library have written is passed over.
    std::set<int64_t> deviceRestrictionBlacklistLevels;
    std::set<int64_t> reportingInterestBlacklistLevels{1};

    /// Other names for the services under which the records are kept, for tests that mustn't touch those of the phone's user.
    std::map<std::string, std::string> keychainServiceNames;
};

/// Written with every shared record, and sent to the server.
inline constexpr int64_t ULRLibraryLevel = 10;

}  // namespace dulm
