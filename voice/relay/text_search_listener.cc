#include "voice/relay/text_search_listener.h"

#include "messages/speech/tessaline.proto.h"
#include "messages/speech/tessaline_query.proto.h"
#include "messages/watch_search/tessaline_search.proto.h"
#include "voice/relay/session_configs.h"

namespace dulm {

constexpr int32_t unknownSearchType = -1;

void BXETextSearchListener::handleMessageWithRequestId(int32_t, const AppKey& appKey, const std::string&, const Data& data) {
    const Request request{requestFromData(data), appKey};
    if (session()) return sendRpcResponse(request, ErrorCode::Busy);
    request_ = request;
    searchResponse_.reset();
    rememberWhoAsks();

    const bool useMetric = valueInBundle(*request.bundle, "use-metric")->valueBoolean();
    const auto type = valueInBundle(*request.bundle, "jxbd");
    startRecognitionSessionWithConfig(
        make<BXETextSearchSessionConfig>("", useMetric, type->hasValueInt() ? type->valueInt() : unknownSearchType));
    sendTessalineQueryW6Request(*request.bundle);
    sendEndOfData();
}

// A session that can't send it fails, and so the watch gets its one answer.
void BXETextSearchListener::sendTessalineQueryW6Request(const BFZDataBundle& request) {
    const auto query = make<messages::TessalineQuery>();
    if (const auto text = valueInBundle(request, "text-query"); text->hasValueString()) query->setQueryText(text->valueString());
    const auto envelope = make<messages::W6Request>();
    envelope->setExtension(messages::TessalineQuery::tessalineQuery(), query);
    session()->sendRequest(envelope);
}

void BXETextSearchListener::currentSessionReceivedResponse(const messages::W6Response& response) {
    if (const auto event = response.getExistingExtension(messages::TessalineEvent::tessalineEvent()))
        searchResponse_ = event->tessaline()->data();
}

void BXETextSearchListener::currentSessionFinished() {
    sendRpcResponse(request_, searchResponse_ ? ErrorCode::None : ErrorCode::RecognitionFailed, searchResponse_);
}

void BXETextSearchListener::sendRpcResponse(const Request& request, ErrorCode code, const std::optional<Data>& result) {
    const auto answer = make<BFZDataBundle>();
    if (result) answer->fieldArray().add(BXRDataBundleUtil::buildByteArrayFieldWithName("result-bytes", *result));
    answer->fieldArray().add(BXRDataBundleUtil::buildIntFieldWithName("error-code", int32_t(code)));
    if (const auto link = rpcService())
        link->sendRpcResultForRequest(*request.bundle, *request.appKey, textSearchAction, answer, code == ErrorCode::None, queueIdOfSearch,
                                      BXRMessageTypeVoiceSearch);
}

}  // namespace dulm
