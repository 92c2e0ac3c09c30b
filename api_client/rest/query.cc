/*
 * Implements single queries, batches of them and the settings of one execution. Copying and
 * invalidating work as a pair: a copy takes over the options and callbacks, after which the source
 * can drop its own without affecting the copy. A batch passes invalidation on to its members.
 */
#include "api_client/rest/query.h"

namespace dulm {

constexpr APIField restPagingParameters[] = {{"pageToken", "pageToken"}};
constinit const APIClass PWXDQuery::classTable{.makeEmpty = makeEmptyOf<PWXDQuery>};
constinit const APIClass PWXDQueryCollectionImpl::classTable{&PWXDQuery::classTable, makeEmptyOf<PWXDQueryCollectionImpl>,
                                                             restPagingParameters};
constinit const APIClass PWXDBatchResult::classTable{&PWXDObject::classTable, makeEmptyOf<PWXDBatchResult>};

bool PWXDServiceExecutionParameters::hasParameters() const {
    // What counts is whether a value is set, not what it is: retryEnabled = false is a setting
    // too.
    const bool hasSetting = retryEnabled.has_value() || shouldFetchNextPages.has_value() || maxRetryInterval.has_value();
    const bool hasCallback = retryBlock || uploadProgressBlock || testBlock;
    return hasSetting || hasCallback || objectClassResolver || !ticketProperties.empty() || callbackQueue;
}

// Queries

std::string PWXDQuery::nextRequestID() {
    struct Counter : NSObject {
        std::atomic<uint64_t> last = 0;
    };
    // The increment is atomic, so queries made on several threads get different IDs. A batch
    // relies on this to match answers to its members.
    return format("pwxd_%tu", ++shared<Counter>().last);
}

std::shared_ptr<PWXDQuery> PWXDQuery::copy() const {
    const auto copy = beginCopy<PWXDQuery>();
    // The options live in the PWXDQueryProtocol base and call_ in this class, so each needs its
    // own step. A new member outside both isn't copied by either.
    copyOptionsTo(*copy);
    copy->call_ = call_;
    return copy;
}

void PWXDQuery::invalidateQuery() {
    // Path, method and parameters stay, so only the callbacks and the settings with what they hold
    // are let go.
    isQueryInvalid_ = true;
    setCompletionBlock(nullptr);
    setExecutionParameters({});
}

std::shared_ptr<APIObject> PWXDQuery::makeChild(const Value& json, const APIClass* declared) const {
    // Children of a query are made without a resolver, even if its execution parameters hold one,
    // so they get their declared class.
    return PWXDObject::emptyObjectForJSON(json, declared, nullptr);
}

// Batches

std::shared_ptr<PWXDBatchQuery> PWXDBatchQuery::batchQueryWithQueries(Queries queries) {
    const auto batch = make<PWXDBatchQuery>();
    batch->setQueries(std::move(queries));
    return batch;
}

std::shared_ptr<PWXDBatchQuery> PWXDBatchQuery::withQueries(Queries queries) const {
    const auto batch = batchQueryWithQueries(std::move(queries));
    copyOptionsTo(*batch);
    // The boundary isn't one of the shared options, so it is carried over separately.
    batch->boundary_ = boundary_;
    return batch;
}

void PWXDBatchQuery::invalidateQuery() {
    for (auto& query : queries())
        if (query) query->invalidateQuery();
    setExecutionParameters({});
}

std::string PWXDBatchQuery::description() const {
    return format("%@ %p (queries:%tu - %@)", isa(), this, queries().size(), distinctNames(&PWXDQuery::loggingName));
}

}  // namespace dulm
