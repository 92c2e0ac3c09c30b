#pragma once
#include "platform/url/request.h"

namespace dulm {

// What a server hears and says, whether it stands behind real sockets or is only played.

struct ServerRequest {
    std::string method, target;  // "GET", "/path?query"
    HTTPHeaderFields fields;
    std::string body;      // as much as the server keeps
    int64_t bodySize = 0;  // of all of it
    std::string host;      // without a port
    bool isSecure = false;
};

struct ServerAnswer {
    int status = 200;
    std::vector<std::pair<std::string, std::string>> fields;
    std::string body;
    int64_t bodySize = -1;  // when set: so many bytes, the body again and again
    Duration delay{};
    int64_t breaksOffAfter = -1;  // when set: the connection is lost behind so many bytes of the body
    bool staysSilent = false;     // there, instead of hanging up
    bool neverAnswers = false;
    bool hangsUp = false;  // without a word
};

using ServerHandler = std::function<ServerAnswer(const ServerRequest&)>;

}  // namespace dulm
