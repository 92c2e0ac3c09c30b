#include "simulator/services/approval_service.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/system/security.h"
#include "simulator/services/accounts_service.h"

namespace dulm::services {

static std::string approvalText(const Data& bytes) { return base64FromBytes(bytes.view(), Base64::webSafe); }
static Data approvalBytes(const Value& text) { return Data(bytesFromBase64(text.string(), Base64::webSafe).value_or("")); }

bool ApprovalService::serves(const Request& request) const {
    return request.host == hosts::apis && request.path.starts_with("/sendolium/v1/");
}

ServerAnswer ApprovalService::answer(const Request& request) try {
    const Access access = userOf(all(), request, hosts::https(hosts::apis, "/auth/sendolium"));
    if (!access) return access.refusal;
    if (request.method != "POST") return textAnswer(405, "Only by POST.");
    if (request.path == "/sendolium/v1/enrollment/setup") return setup(*access.user, request.json());
    if (request.path == "/sendolium/v1/enrollment/finish") return finish(*access.user, request.json());
    if (request.path == "/sendolium/v1/kibrona/synctx") return sync(*access.user, request.json());
    if (request.path == "/sendolium/v1/kibrona/replytx") return reply(*access.user, request.json());
    return textAnswer(400, "There is no such method.");
} catch (const NSException&) { return textAnswer(400, "That is no message."); }

ServerAnswer ApprovalService::setup(const User& user, const Value& json) {
    if (json["types"] != Value(Array{"hzvV1"}) || json["applicationId"].isNull()) return textAnswer(400, "Which protocol, and for what?");
    const Data id(randomBytes(16));
    const Session& session = sessions_[id] = {user.id, sealing::newKey(), json["invocationReason"].int64()};
    const Dictionary info{
        {"type", "hzvV1"},
        {"enrollmentSessionId", approvalText(id)},
        {"serverEphemeralKey", approvalText(sealing::encoded(session.key))},
    };
    return jsonAnswer(200, Dictionary{{"status", "OK"}, {"infos", Array{info}}});
}

ServerAnswer ApprovalService::finish(const User& user, const Value& json) {
    const Data id = approvalBytes(json["enrollmentSessionId"]);
    const auto session = sessions_.find(id);
    const auto theirs = sealing::decoded(approvalBytes(json["deviceEphemeralKey"]));
    if (session == sessions_.end() || session->second.userID != user.id || !theirs) return textAnswer(400, "No such session, or no key.");
    const std::string masterKey = sealing::masterKeyOf(session->second.key, theirs);
    const auto payload = sealing::open(approvalBytes(json["enrollmentMessage"]), masterKey, nullptr);
    if (!payload || payload->type != THZVType::Enrollment) return textAnswer(400, "Not sealed with the key that was agreed on.");

    const auto inner = parseFromData<SMSGSecureMessage>(payload->body);
    const auto content = parseFromData<SMSGHeaderAndBody>(inner->headerAndBody());
    const auto device = parseFromData<THZVHzvDeviceInfo>(content->body());
    const auto deviceKey = sealing::decoded(device->userPublicKey());
    if (content->header()->verificationKeyId() != device->userPublicKey() || !sealing::isSignedBy(*inner, deviceKey))
        return textAnswer(400, "Not signed with the device's key.");
    if (device->enrollmentSessionId() != id || device->deviceMasterKeyHash() != Data(sha256(masterKey)) || device->keyHandle().empty() ||
        device->oauthToken().empty())
        return textAnswer(400, "The device's description doesn't fit.");

    enrollments.push_back({user.id, masterKey, deviceKey, device, session->second.reason});
    say("a phone is now a second factor of " + user.email);
    return jsonAnswer(200, Dictionary{{"status", "OK"}});
}

std::pair<const ApprovalService::Enrollment*, Data> ApprovalService::opened(const User& user, const Value& text, THZVType type) const {
    for (const Enrollment& one : enrollments) {
        const auto payload = one.userID == user.id ? sealing::open(approvalBytes(text), one.masterKey, one.deviceKey) : std::nullopt;
        if (payload && payload->type == type) return {&one, payload->body};
    }
    return {};
}

ServerAnswer ApprovalService::sync(const User& user, const Value& json) {
    const auto [enrollment, body] = opened(user, json["secureSyncRequest"], THZVType::TxSyncRequest);
    if (!enrollment) return textAnswer(404, "No such enrolment.");
    syncs.push_back(parseFromData<VOBTxSyncRequest>(body));
    const auto response = make<VOBTxSyncResponse>();
    response->setCurrentTimeMillis(int64_t(Date::now().since1970() * 1000));
    if (syncs.back()->listPendingTxRequests()) response->setPendingTxRequestsArray(pending_[user.id]);
    const Data sealed = sealing::seal({THZVType::TxSyncResponse, response->data()}, enrollment->masterKey, enrollment->device->keyHandle());
    return jsonAnswer(200, Dictionary{{"secureSyncResponse", approvalText(sealed)}});
}

ServerAnswer ApprovalService::reply(const User& user, const Value& json) {
    const auto [enrollment, body] = opened(user, json["secureTxLedger"], THZVType::TxReply);
    if (!enrollment) return textAnswer(404, "No such enrolment.");
    replies.push_back(parseFromData<VOBTxLedger>(body));
    withdraw(user, replies.back()->txRequest()->txId());
    return {.status = 204};
}

void ApprovalService::withdraw(const User& user, const Data& beginningOfId) {
    std::erase_if(pending_[user.id], [&](const auto& request) { return request->txId().view().starts_with(beginningOfId.view()); });
}

const ApprovalService::Enrollment& ApprovalService::newestOf(const User& user) const {
    const auto found = std::find_if(enrollments.rbegin(), enrollments.rend(), [&](const auto& one) { return one.userID == user.id; });
    if (found == enrollments.rend()) fail("no phone is enrolled for " + user.email);
    return *found;
}

Dictionary ApprovalService::askForApproval(const User& user, std::shared_ptr<VOBTxRequest> request) {
    pending_[user.id].push_back(std::move(request));
    return {{"keyhandle", approvalText(newestOf(user).device->keyHandle())}};
}

Dictionary ApprovalService::cancel(const User& user, const Data& beginningOfId) {
    withdraw(user, beginningOfId);
    const auto request = make<VOBTxCancelRequest>();
    request->setTxId(beginningOfId);
    const Enrollment& enrollment = newestOf(user);
    const Data sealed = sealing::seal({THZVType::TxCancelRequest, request->data()}, enrollment.masterKey, enrollment.device->keyHandle());
    return {{"secmsg", approvalText(sealed)}};
}

Value ApprovalService::report() const {
    return Dictionary{{"enrollments", enrollments.size()}, {"syncs", syncs.size()}, {"replies", replies.size()}};
}

}  // namespace dulm::services
