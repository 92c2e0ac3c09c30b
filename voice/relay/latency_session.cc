/*
 * Collects timestamped events of a voice query in one session message and wraps it for the watch
 * on request. The constructor notes the state of the network at the start; later events are
 * appended in the order of the calls, and a dump takes nothing away.
 */
#include "voice/relay/latency_session.h"

#include "platform/system/network.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm {

constexpr int32_t typeOfAnyNetwork = 1;
constexpr const char* latencyRecordField = "9";

BXEVoiceLatencySession::BXEVoiceLatencySession(int64_t sessionId) {
    // Flags that can't be had count as no connection.
    const bool isReachable = PhoneNetwork::current().flags("").value_or(0) & kSCNetworkReachabilityFlagsReachable;
    session_->setId_p(sessionId);
    const auto network = session_->startingNetworkInfo();
    network->setState(isReachable ? messages::NetworkInfo_State::Connected : messages::NetworkInfo_State::Disconnected);
    if (isReachable) network->setType(typeOfAnyNetwork);
}

void BXEVoiceLatencySession::addEventOfType(Type type, int32_t requestId, int32_t requestCommand, int32_t error) {
    const auto event = make<messages::Event>();
    event->setSource(messages::Event_Source::Companion);
    event->setType(type);
    event->setTime(int64_t(Date::now().since1970() * 1000));
    event->setRequestId(requestId);
    event->setRequestCommand(requestCommand);
    // Arguments left out arrive as -1 and are written like others, so a reader sees -1 rather than
    // an absent field.
    event->setError(error);
    session_->eventArray().add(event);
}

std::shared_ptr<BFZDataBundle> BXEVoiceLatencySession::rpcBundleForSession(const std::string& invocationId) const {
    using Util = BXRDataBundleUtil;
    // Two layers: the session's bytes are field "9" of an inner bundle, which is the result field
    // of the outer one beside the invocation id.
    const auto result = make<BFZDataBundle>();
    result->setFieldArray({Util::buildByteArrayFieldWithName(latencyRecordField, session_->data())});
    auto dump = make<BFZDataBundle>();
    dump->setFieldArray({Util::buildStringFieldWithName(Util::invocationIdField, invocationId),
                         Util::buildDataBundleFieldWithName(Util::resultField, *result)});
    return dump;
}

}  // namespace dulm
