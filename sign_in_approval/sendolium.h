#pragma once
#include "api_client/rest/service.h"
#include "sign_in_approval/sendolium.api.h"
#include "sso/authorization.h"

namespace dulm {

/// The client of the device-key enrolment API; its queries stand in sendolium.api.
class PWXDSendoliumService : public PWXDService {
public:
    PWXDSendoliumService();
    static std::string scope();
    /// As `executeQuery`, but it calls back also when the call can't be begun: an account's later actions wait for that.
    void run(const std::shared_ptr<PWXDQuery>& query, const Completion& completion);
};

/// Makes clients that speak for one account, and retry. Any thread may ask, once the address is set.
class VOBServiceSendoliumFactory : public NSObject {
public:
    static VOBServiceSendoliumFactory& serviceFactory() { return shared<VOBServiceSendoliumFactory>(); }
    static void setApiURLString(std::optional<std::string> url) { serviceFactory().apiURLString_ = std::move(url); }
    std::shared_ptr<PWXDSendoliumService> serviceWithAuthorization(std::shared_ptr<SSOAuthorization> authorization) const;

private:
    std::optional<std::string> apiURLString_;
};

// Bytes in this API's JSON, and in its pushes: web-safe base64 with its padding.
std::string sendoliumTextFromBytes(const Data& bytes);
Data bytesFromSendoliumText(const std::optional<std::string>& text);  // empty when it is none

}  // namespace dulm
