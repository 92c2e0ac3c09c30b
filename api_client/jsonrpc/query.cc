#include "api_client/jsonrpc/query.h"

#include "api_client/common/json_values.h"
#include "foundation/logging/log.h"

namespace dulm {

constexpr APIField rpcPagingParameters[] = {{"pageToken", "pageToken"}, {"startIndex", "startIndex", FieldType::Number}};
constinit const APIClass PWXQuery::classTable{.makeEmpty = makeEmptyOf<PWXQuery>};
constinit const APIClass PWXQueryCollectionImpl::classTable{&PWXQuery::classTable, makeEmptyOf<PWXQueryCollectionImpl>,
                                                            rpcPagingParameters};
constinit const APIClass PWXBatchResult::classTable{&PWXObject::classTable, makeEmptyOf<PWXBatchResult>};

// Queries

std::string PWXQuery::nextRequestID() {
    struct Counter : NSObject {
        std::atomic<uint64_t> last = 0;
    };
    return format("pwx_%lu", ++shared<Counter>().last);
}

std::shared_ptr<PWXQuery> PWXQuery::copy() const {
    const auto copy = beginCopy<PWXQuery>();
    copyOptionsTo(*copy);
    copy->methodName_ = methodName_;
    copy->uploadParameters_ = uploadParameters_;
    copy->completionBlock_ = completionBlock_;
    return copy;
}

void PWXQuery::executionDidStop() {
    setCompletionBlock(nullptr);
    setTestBlock(nullptr);
}

std::shared_ptr<APIObject> PWXQuery::makeChild(const Value& json, const APIClass* declared) const {
    return PWXObject::emptyObjectForJSON(json, declared, nullptr);
}

std::string PWXQuery::description() const {
    auto namesOf = [](const char* pattern, const Value& all) { return hasMembers(all) ? format(pattern, join(keysOf(all), ",")) : ""; };
    const std::string body = bodyObject() ? format(" bodyObject:%@", bodyObject()->isa()) : "";
    const std::string upload = uploadParameters_ ? format(" <PWXUploadParameters: %@>", uploadParameters_->MIMEType) : "";
    return format("%@ %p: {method:%@%@%@%@%@}", isa(), this, methodName_, namesOf(" params:(%@)", JSON()),
                  namesOf(" urlQParams:(%@)", urlQueryParameters()), body, upload);
}

// Batches

std::shared_ptr<PWXBatchQuery> PWXBatchQuery::batchQueryWithQueries(Queries queries) {
    const auto batch = make<PWXBatchQuery>();
    batch->setQueries(std::move(queries));
    return batch;
}

std::shared_ptr<PWXBatchQuery> PWXBatchQuery::withQueries(Queries queries) const {
    const auto batch = batchQueryWithQueries(std::move(queries));
    copyOptionsTo(*batch);
    return batch;
}

std::shared_ptr<PWXBatchQuery> PWXBatchQuery::copy() const {
    const auto copy = withQueries(copiesOfQueries());
    copy->setUrlQueryParameters({});
    return copy;
}

void PWXBatchQuery::executionDidStop() {
    for (auto& query : queries()) query->executionDidStop();
}

std::string PWXBatchQuery::description() const {
    return format("%@ %p (queries:%lu methods:%@)", isa(), this, queries().size(), distinctNames(&PWXQuery::methodName));
}

void PWXBatchResult::createItemsWithClassMap(const ClassesByName& classMap) {
    const Array* answers = json_ ? json_->getIf<Array>() : nullptr;
    if (!answers) return logError("Skipping a batch reply that holds no answers #api");
    for (auto& answer : *answers) {
        const std::string* requestID = answer["id"].getIf<std::string>();
        if (!requestID) {
            logError("Skipping an answer without an ID in a batch reply #api");
        } else if (!answer["error"].isNull()) {
            setFailure(objectWithJSON<PWXErrorObject>(answer["error"]), *requestID);
        } else {
            const bool hasResult = answer.getIf<Dictionary>()->contains("result");
            const APIClass* expected = hasResult && classMap.contains(*requestID) ? classMap.at(*requestID) : nullptr;
            setSuccess(objectForJSON(answer["result"], expected, surrogates()), *requestID);
        }
    }
}

}  // namespace dulm
