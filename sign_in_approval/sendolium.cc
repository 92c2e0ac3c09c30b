/*
 * Sets up the REST client for the enrolment API, gives each account a fresh one with its
 * authorizer, and turns bytes into the API's text and back.
 */
#include "sign_in_approval/sendolium.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "sign_in_approval/errors.h"

namespace dulm {

PWXDSendoliumService::PWXDSendoliumService() {
    setRootURLString(hosts::https(hosts::apis, "/"));
    setServicePath("sendolium/v1/");
    setBatchPath("batch");
    setPrettyPrintQueryParameterNames({"prettyPrint"});
}

std::string PWXDSendoliumService::scope() { return hosts::https(hosts::apis, "/auth/sendolium"); }

void PWXDSendoliumService::run(const std::shared_ptr<PWXDQuery>& query, const Completion& completion) {
    if (!executeQuery(query, completion)) completion(nullptr, nullptr, errorOf(VOBError::UnexpectedResponse));
}

std::shared_ptr<PWXDSendoliumService> VOBServiceSendoliumFactory::serviceWithAuthorization(
    std::shared_ptr<SSOAuthorization> authorization) const {
    const auto service = make<PWXDSendoliumService>();
    // Replaces the root address that the constructor has set; the service path stays.
    if (apiURLString_) service->setRootURLString(*apiURLString_);
    service->setAuthorizer(std::move(authorization));
    service->setRetryEnabled(true);
    return service;
}

std::string sendoliumTextFromBytes(const Data& bytes) { return base64FromBytes(bytes.view(), Base64::webSafe); }

Data bytesFromSendoliumText(const std::optional<std::string>& text) {
    // Text without its padding is refused: "TQ==" is read, "TQ" gives empty data. Callers can't
    // tell missing, malformed and empty text apart.
    if (!text || text->size() % 4 != 0) return {};
    return Data(bytesFromBase64(*text, Base64::webSafe).value_or(""));
}

}  // namespace dulm
