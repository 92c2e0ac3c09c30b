#pragma once
#include "platform/base/format.h"

namespace dulm {

// The location library's errors: made, logged and tracked where they arise, then handed to the caller. For any thread.

inline constexpr const char* ULRErrorDomain = "com.quemba.UserLocation";
// Where an error was made: keys of its user information.
inline constexpr const char* ULRErrorFunctionKey = "func";
inline constexpr const char* ULRErrorLineKey = "line";

enum ULRErrorCode {
    ULRErrorMisuse = 1,
    ULRErrorKeychainAccess = 100,
    ULRErrorMissingUserID = 500,
    ULRErrorBlockRaised = 700,
    ULRErrorThreadStopped = 701,
    ULRErrorWouldDeadlock = 702,
    ULRErrorKeychainStatus = 1000,  // the system's own error lies underneath
    ULRErrorKeychainMetadataMissing = 1002,
    ULRErrorKeychainQuery = 1003,  // or a clean-up that couldn't delete an item
    ULRErrorKeychainValue = 1004,
    ULRErrorKeychainSerialization = 1005,
    ULRErrorKeychainAccount = 1007,
    ULRErrorKeychainIdentityScrub = 1008,
    ULRErrorKeychainItemChanged = 1009,
    ULRErrorKeychainItemDeleted = 1010,
    ULRErrorKeychainLoopSafety = 1011,
    ULRErrorKeychainResponsibility = 1012,
    ULRErrorInvalidDevice = 1100,
    // The manager
    ULRErrorNotAllowed = 1200,          // the account is signed out, the user hasn't consented, or the host doesn't let it report
    ULRErrorAccountUnavailable = 1201,  // in the shared keychain
    ULRErrorReportingInterests = 1202,
    ULRErrorKillRequest = 1205,
    ULRErrorEnablingReporting = 1206,  // also when the server's answer couldn't be stored
    ULRErrorStateUnavailable = 1207,   // also when disabling failed
    ULRErrorUploadFailed = 1210,
    ULRErrorEnablingHistory = 1211,
    ULRErrorDisablingHistory = 1212,
    ULRErrorEnablingBoth = 1213,
    ULRErrorScrubFailed = 1214,
    ULRErrorResponsibility = 1215,
    ULRErrorRemoteDevices = 1216,
    ULRErrorRemoteDeviceIsThisOne = 1217,
    ULRErrorDeviceRestriction = 1218,
    ULRErrorRestricted = 1300,
    ULRErrorCacheFileSystem = 1501,
    ULRErrorCacheInputOutput = 1503,
    ULRErrorCacheSerialization = 1504,
    ULRErrorCacheMalformed = 1505,
    ULRErrorCacheIdentifierMismatch = 1506,
    ULRErrorCachedUploadsInvalid = 1600,
    ULRErrorTriggersUnavailable = 1800,
    ULRErrorTriggerLocationFailure = 1801,
    ULRErrorCachedBeaconTriggersInvalid = 1830,
    ULRErrorCollectorLocationFailure = 1850,
    ULRErrorCollectorWithoutTime = 1851,
    ULRErrorDeferralFailure = 1852,
    ULRErrorCachedLocationInvalid = 1900,
    ULRErrorRangingFailure = 2000,
    ULRErrorScanWithoutTime = 2001,
    // Connection to the server
    ULRErrorReachabilityUnknown = 2500,
    ULRErrorServiceNotAuthorized = 2600,
    ULRErrorIdentityInvalid = 2700,
    ULRErrorSignInFailed = 2701,
    ULRErrorNothingToReport = 2800,
    ULRErrorCancelled = 2900,  // by the library itself: the user has said no, or something else since
    ULRErrorSettingsReadFailed = 3000,
    ULRErrorSettingsWriteFailed = 3001,
    ULRErrorReportFailed = 3002,
    ULRErrorRemoteDevicesFailed = 3003,
    ULRErrorConnectionExpired = 3100,
    ULRErrorConnectionWithoutTime = 3101,
    // What its answers mean for an account
    ULRErrorServerExpired = 3400,
    ULRErrorServerWithoutTime = 3401,
    ULRErrorSettingsUnexpected = 4000,
    ULRErrorSettingsRestricted = 4001,
    ULRErrorSettingsOvertaken = 4002,
    ULRErrorReportUnexpected = 4003,
    ULRErrorReportRestricted = 4004,
    ULRErrorReportingDisabled = 4005,
    ULRErrorUploadCacheUnavailable = 4100,
    ULRErrorUploadCacheNotCleared = 4101,
    ULRErrorLastReportedCacheUnavailable = 4200,
    ULRErrorLastReportedCacheNotCleared = 4201,
    ULRErrorInvalidPlaceReport = 5000,
    ULRErrorLocationPromptNotAllowed = 5500,
    ULRErrorBurstsOff = 6000,
    ULRErrorBurstDuration = 6001,
    ULRErrorBurstInterval = 6002,
    ULRErrorBurstAuthorization = 6003,
    ULRErrorBurstPower = 6004,
    ULRErrorCachedBurstsInvalid = 6100,
    ULRErrorMotionHistory = 6200,
};

/// Who sends the library's errors to analytics. Called on any thread, also with locks held.
class ULRErrorTracker {
public:
    virtual ~ULRErrorTracker() = default;
    virtual void trackError(const NSError& error, const std::string& function, int line) = 0;
};

// Nobody writes the function and the line: the compiler fills in the caller's.

/// No error at all for an empty domain.
NSError ULRErrorCreate(const std::string& domain, int64_t code, const std::optional<std::string>& description,
                       const NSError& underlying = {}, std::string_view function = __builtin_FUNCTION(), int line = __builtin_LINE());
/// One of the library's own domain.
inline NSError ULRError(int64_t code, const std::string& description, const NSError& underlying = {},
                        std::string_view function = __builtin_FUNCTION(), int line = __builtin_LINE()) {
    return ULRErrorCreate(ULRErrorDomain, code, description, underlying, function, line);
}

inline bool ULRWasCancelled(const NSError& error) { return error.code() == ULRErrorCancelled && error.domain() == ULRErrorDomain; }
NSError ULRUnderlyingError(const NSError& error);
void ULRLogError(const NSError& error);  // one line, with all its causes
void ULRTrackError(ULRErrorTracker* tracker, const NSError& error, const char* function = __builtin_FUNCTION(),
                   int line = __builtin_LINE());
/// Both; gives the error back.
NSError ULRLogAndTrackError(ULRErrorTracker* tracker, const NSError& error, const char* function = __builtin_FUNCTION(),
                            int line = __builtin_LINE());

/// For work that goes on after a failure, and tells the first.
struct ULRFirstError {
    NSError error;
    void remember(const NSError& another) {
        if (!error) error = another;
    }
};

}  // namespace dulm
