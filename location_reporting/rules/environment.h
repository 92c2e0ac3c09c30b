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

    std::set<std::string> queryableURLSchemes;  // "LSApplicationQueriesSchemes": of the applications that the host may ask for
    bool onlyQueryableSchemesCanBeAsked;        // so the system has it since version 9.0
    std::set<std::string> textLocalizations;    // the languages in which the library has its texts

    // What applications with these levels of the library have written is passed over.
    std::set<int64_t> deviceRestrictionBlacklistLevels;
    std::set<int64_t> reportingInterestBlacklistLevels{1};

    /// Other names for the services under which the records are kept, for tests that mustn't touch those of the phone's user.
    std::map<std::string, std::string> keychainServiceNames;
};

/// Written with every shared record, and sent to the server.
inline constexpr int64_t ULRLibraryLevel = 10;

}  // namespace dulm
