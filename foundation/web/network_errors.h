#pragma once
#include "platform/url/url_error.h"

namespace dulm {

inline bool jeu_isNetworkUnavailableError(const NSError& error) { return urlErrorCode(error) == NSURLErrorNotConnectedToInternet; }
inline bool jeu_isNetworkTimedOutError(const NSError& error) { return urlErrorCode(error) == NSURLErrorTimedOut; }

}  // namespace dulm
