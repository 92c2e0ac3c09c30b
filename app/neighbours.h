#pragma once
#include "foundation/config/service_locator.h"
#include "platform/url/request.h"

namespace dulm {

// What has its place in the application's life, but isn't built yet. The application does without those that nobody has bound in the
// service locator. Whoever builds one calls it directly, and takes its interface out of here.

class JEUNetworkStack {
public:
    virtual ~JEUNetworkStack() = default;
    virtual void setPartialUserAgent(const std::string& product) = 0;
    virtual void install() = 0;
    virtual void setRequestFilterBlock(std::function<bool(const NSURLRequest&)> takes) = 0;
    virtual std::optional<std::string> userAgent() = 0;  // none until it is installed
    virtual void closeAllSpdySessions() = 0;
};

}  // namespace dulm
