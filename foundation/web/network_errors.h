#pragma once
#include "platform/url/url_error.h"

namespace dulm {

inline bool jeu_isNetworkUnavailableError(const NSError& error) { return urlErrorCode(error) == NSURLErrorNotConnectedToInternet; }
inline bool jeu_isNetworkTimedOutError(const NSError& error) { return urlErrorCode(error) == NSURLErrorTimedOut; }

/// Whether the way to the server has failed, and another try may work.
inline bool isConnectionError(const NSError& error) {
    switch (urlErrorCode(error)) {
        case NSURLErrorTimedOut:
        case NSURLErrorCannotFindHost:
        case NSURLErrorCannotConnectToHost:
        case NSURLErrorNetworkConnectionLost:
        case NSURLErrorNotConnectedToInternet:
            return true;
        default:
            return false;
    }
}

}  // namespace dulm
