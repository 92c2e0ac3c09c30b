#pragma once
#include "messages/sign_in_approval/securemessage.proto.h"
#include "messages/sign_in_approval/tindelwox.proto.h"

struct evp_pkey_st;

/// The enrolment service's end of secure messages, with OpenSSL's own calls. Bytes that are no message raise an NSException.
namespace dulm::services::sealing {

using CurveKey = std::shared_ptr<evp_pkey_st>;

CurveKey newKey();
Data encoded(const CurveKey& key);
CurveKey decoded(const Data& encoding);  // null when it is no point on P-256
std::string masterKeyOf(const CurveKey& mine, const CurveKey& theirs);

struct Payload {
    THZVType type;
    Data body;
};

Data seal(const Payload& payload, const std::string& masterKey, const Data& keyHandle, int version = 1);
/// Signed with the device's key; without one, with the master key.
std::optional<Payload> open(const Data& message, const std::string& masterKey, const CurveKey& deviceKey);
bool isSignedBy(const SMSGSecureMessage& message, const CurveKey& key);

std::string offlineCode(const std::string& masterKey, int64_t counter, const std::string& challenge);

}  // namespace dulm::services::sealing
