#include "voice/relay/text_search_listener.h"

#include "messages/speech/tessaline.proto.h"
#include "messages/speech/tessaline_query.proto.h"
#include "messages/watch_search/tessaline_search.proto.h"
#include "voice/relay/session_configs.h"

namespace dulm {

constexpr int32_t unknownSearchType = -1;

void BXETextSearchListener::handleMessageWithRequestId(int32_t, const AppKey& appKey, const std::string&, const Data& data) {
    const auto request = requestFromData(data);
    query_ = make<TypedQuery>(request, appKey);
    rememberWhoAsks(*query_);

    const bool useMetric = valueInBundle(*request, "use-metric")->valueBoolean();
    const auto type = valueInBundle(*request, "jxbd");
    startRecognitionSessionWithConfig(
        make<BXETextSearchSessionConfig>("", useMetric, type->hasValueInt() ? type->valueInt() : unknownSearchType));
    sendTessalineQueryW6Request(*request);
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
        query_->searchResponse = event->tessaline()->data();
}

void BXETextSearchListener::currentSessionFinished() {
    sendRpcResponse(query_->searchResponse && query_->isOfThisAccount() ? ErrorCode::None : ErrorCode::RecognitionFailed);
}

void BXETextSearchListener::sendRpcResponse(ErrorCode code) {
    if (!query_->isAwaited()) return;
    const auto answer = make<BFZDataBundle>();
    if (code == ErrorCode::None)
        answer->fieldArray().add(BXRDataBundleUtil::buildByteArrayFieldWithName("result-bytes", *query_->searchResponse));
    answer->fieldArray().add(BXRDataBundleUtil::buildIntFieldWithName("error-code", int32_t(code)));
    if (const auto link = rpcService())
        link->sendRpcResultForRequest(*query_->request, *query_->appKey, textSearchAction, answer, code == ErrorCode::None, queueIdOfSearch,
                                      BXRMessageTypeVoiceSearch);
}

}  // namespace dulm
