#pragma once
#include <string>

#include "net/base/load_flags.h"
#include "net/http/http_request_headers.h"
#include "net/url/qurl.h"

namespace net {

class UploadDataStream;

enum class PrivacyMode { kDisabled, kEnabled };  // enabled: nothing that identifies the user, so no connection shared with others

/// What is asked of a transaction.
struct HttpRequestInfo {
    enum class Motivation { kPreconnect, kOmnibox, kNormal };  // the first two only expect that a request will come

    QURL url;
    std::string method;
    HttpRequestHeaders extra_headers;
    UploadDataStream* upload_data_stream = nullptr;  // the body, or null; it must outlive the transaction
    int load_flags = LOAD_NORMAL;
    Motivation motivation = Motivation::kNormal;
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;
};

}  // namespace net
