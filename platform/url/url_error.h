#pragma once
#include "net/base/net_errors.h"
#include "platform/url/url.h"

namespace dulm {

inline constexpr const char* NSURLErrorDomain = "NSURLErrorDomain";
inline constexpr const char* NSURLErrorFailingURLErrorKey = "NSErrorFailingURLKey";
inline constexpr const char* NSURLErrorFailingURLStringErrorKey = "NSErrorFailingURLStringKey";
/// What a download can go on from, in the error of one that broke off.
inline constexpr const char* NSURLSessionDownloadTaskResumeData = "NSURLSessionDownloadTaskResumeData";

enum NSURLError : int64_t {
    NSURLErrorUnknown = -1,
    NSURLErrorCancelled = -999,
    NSURLErrorBadURL = -1000,
    NSURLErrorTimedOut = -1001,
    NSURLErrorUnsupportedURL = -1002,
    NSURLErrorCannotFindHost = -1003,
    NSURLErrorCannotConnectToHost = -1004,
    NSURLErrorNetworkConnectionLost = -1005,
    NSURLErrorHTTPTooManyRedirects = -1007,
    NSURLErrorResourceUnavailable = -1008,
    NSURLErrorNotConnectedToInternet = -1009,
    NSURLErrorBadServerResponse = -1011,
    NSURLErrorUserCancelledAuthentication = -1012,
    NSURLErrorCannotDecodeContentData = -1016,
    NSURLErrorRequestBodyStreamExhausted = -1021,
    NSURLErrorFileDoesNotExist = -1100,
    NSURLErrorDataLengthExceedsMaximum = -1103,
    NSURLErrorSecureConnectionFailed = -1200,
    NSURLErrorServerCertificateUntrusted = -1202,
    NSURLErrorClientCertificateRequired = -1206,
    NSURLErrorCannotWriteToFile = -3003,
};

/// The code of such an error, 0 for any other. The network stack calls most failures "cannot connect": whether the phone is offline, or
/// time has run out, stands in the error below its own, and counts here.
inline int64_t urlErrorCode(const NSError& error) {
    if (error.domain() != NSURLErrorDomain) return 0;
    const auto found = error.userInfo().find(NSError::underlyingErrorKey);
    const auto* below = found == error.userInfo().end() ? nullptr : found->second.getIf<NSError>();
    if (!below || below->domain() != "net") return error.code();
    switch (below->code()) {
        case net::ERR_INTERNET_DISCONNECTED:
            return NSURLErrorNotConnectedToInternet;
        case net::ERR_TIMED_OUT:
        case net::ERR_CONNECTION_TIMED_OUT:
            return NSURLErrorTimedOut;
        default:
            return error.code();
    }
}

NSError urlError(NSURLError code, const NSURL& failing = {}, const std::string& reason = "", Dictionary more = {});

}  // namespace dulm
