#pragma once
#include <curl/curl.h>

#include <memory>
#include <string>

#include "platform/system/security.h"

namespace dulm {

/// Has the library talk only to a server whose certificate is good, or is the one that somebody has accepted. `shown` gets the
/// certificate that was checked, and has to stay where it is while the handle is in use.
void checkServer(CURL* handle, const SecTrust* accepted, std::shared_ptr<std::string>& shown);

}  // namespace dulm
