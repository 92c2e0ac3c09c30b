#include "api_client/jsonrpc/service.h"

#include "api_client/jsonrpc/utilities.h"
#include "fetcher/session/waiting.h"
#include "platform/storage/json.h"

namespace dulm {

constexpr int rpcClientVersion = 2;

PWXService::PWXService() : APIService(rpcClientVersion, Process::current().global) {}

void PWXService::setServiceUploadChunkSize(uint64_t size) {
    write(uploadChunkSize_, size == defaultServiceUploadChunkSize ? standardUploadChunkSize : size);
}

void PWXService::setServiceProperty(const Value& value, const std::string& key) {
    std::lock_guard guard(lock_);
    setPropertyIn(serviceProperties_, value, key);
}

PWXService::TicketRef PWXService::begin(std::optional<Fetch> fetch, Completion completion) {
    if (!fetch) return nullptr;
    fetch->completion = std::move(completion);
    const TicketRef ticket = makeTicket();
    ticket->start(*this, *fetch);
    return ticket;
}

PWXService::Request PWXService::objectRequestForURL(const NSURL& url, const APIObject* object, const std::string& ETag,
                                                    const std::string& httpMethod, bool isREST,
                                                    const HTTPHeaderFields& additionalHeaders) const {
    const Request request = requestForURL(url, ETag.empty() && object ? object->valueForKey("ETag").string() : ETag, httpMethod);
    if (isREST)
        setContentHeaders(*request, "application/json", "application/json; charset=utf-8");
    else
        setContentHeaders(*request, "application/json-rpc", "application/json-rpc; charset=utf-8");
    addHeaders(*request, additionalHeaders);
    return request;
}

// JSON-RPC calls

PWXService::TicketRef PWXService::executeQuery(const std::shared_ptr<PWXQueryProtocol>& query, Completion completion) {
    if (!query) return nullptr;
    if (query->isBatchQuery()) return begin(fetchForBatch(std::static_pointer_cast<PWXBatchQuery>(query)), std::move(completion));
    return begin(fetchForQuery(static_cast<PWXQuery&>(*query).copy()), std::move(completion));
}

PWXService::TicketRef PWXService::fetchObjectWithMethodNamed(const std::string& methodName, const Dictionary& parameters,
                                                             const ObjectRef& insertingObject, const APIClass* objectClass,
                                                             Completion completion) {
    const auto query = PWXQuery::queryWithMethodName(methodName);
    if (!query) return nullptr;
    query->setJSON(parameters);
    query->setBodyObject(insertingObject);
    query->setExpectedObjectClass(objectClass);
    return begin(fetchForQuery(query), std::move(completion));
}

Dictionary PWXService::rpcPayloadForMethodNamed(const std::string& methodName, const Value& parameters, const APIObject* bodyObject,
                                                const std::string& requestID) const {
    Dictionary params = parameters.getIf<Dictionary>() ? *parameters.getIf<Dictionary>() : Dictionary();
    if (const std::string key = APIKey(); !key.empty()) params.emplace("key", key);
    if (Value resource = bodyObject ? bodyObject->JSON() : Value(); !resource.isNull()) params["resource"] = std::move(resource);

    Dictionary call{{"jsonrpc", "2.0"}, {"method", methodName}, {"id", requestID}};
    if (const std::string version = apiVersion(); !version.empty()) call.emplace("apiVersion", version);
    if (!params.empty()) call.emplace("params", std::move(params));
    return call;
}

std::optional<PWXService::Fetch> PWXService::fetchForQuery(const std::shared_ptr<PWXQuery>& query) const {
    if (query->methodName().empty()) return std::nullopt;
    const PWXUploadParameters* upload = query->uploadParameters();
    const std::string requestID = query->requestID().empty() ? PWXQuery::nextRequestID() : query->requestID();
    Value payload;
    if (!upload || !upload->shouldSendUploadOnly)
        payload = rpcPayloadForMethodNamed(query->methodName(), query->JSON(), query->bodyObject().get(), requestID);
    auto fetch = fetchForCall(upload ? rpcUploadURL() : rpcURL(), query, payload);
    if (!fetch) return std::nullopt;
    fetch->bodyObject = query->bodyObject();
    fetch->objectClass = query->expectedObjectClass();
    fetch->comment = query->methodName();
    return fetch;
}

std::optional<PWXService::Fetch> PWXService::fetchForBatch(const std::shared_ptr<PWXBatchQuery>& batch) const {
    const auto copy = batch->copy();
    if (!copy->canBeSent()) return std::nullopt;
    Array calls;
    for (auto& member : copy->queries()) {
        if (member->methodName().empty()) return std::nullopt;
        calls.push_back(rpcPayloadForMethodNamed(member->methodName(), member->JSON(), member->bodyObject().get(), member->requestID()));
    }
    auto fetch = fetchForCall(rpcURL(), batch, calls);
    if (!fetch) return std::nullopt;
    fetch->objectClass = &PWXBatchResult::classTable;
    fetch->batchClassMap = copy->batchClassMap();
    return fetch;
}

std::optional<PWXService::Fetch> PWXService::fetchForCall(const NSURL& url, const std::shared_ptr<PWXQueryProtocol>& query,
                                                          const Value& payload) const {
    const NSURL withOwnParameters = PWXUtilities::URLWithString(url.absoluteString(), query->urlQueryParameters());
    Fetch fetch{.url = PWXUtilities::URLWithString(withOwnParameters.absoluteString(), urlQueryParameters()),
                .httpMethod = "POST",
                .mayAuthorize = !query->shouldSkipAuthorization(),
                .query = query};
    if (!fetch.url) return std::nullopt;
    if (payload.isNull()) return fetch;
    const auto text = jsonFromValue(payload);
    if (!text) return std::nullopt;
    fetch.body = Data(*text);
    return fetch;
}

// Plain JSON at a URL

PWXService::TicketRef PWXService::fetchObjectWithURL(const NSURL& url, const APIClass* objectClass, const ObjectRef& bodyObject,
                                                     const std::string& ETag, const std::string& httpMethod, bool mayAuthorize,
                                                     Completion completion) {
    Fetch fetch{.url = PWXUtilities::URLWithString(url.absoluteString(), urlQueryParameters()),
                .httpMethod = httpMethod,
                .ETag = ETag,
                .bodyObject = bodyObject,
                .mayAuthorize = mayAuthorize,
                .isREST = true,
                .objectClass = objectClass};
    if (!APIKey().empty()) fetch.url = PWXUtilities::URLWithString(fetch.url.absoluteString(), {{"key", APIKey()}});
    if (!fetch.url) return nullptr;
    if (bodyObject) {
        const auto body = bodyOfObject(*bodyObject, isRESTDataWrapperRequired());
        if (!body) return nullptr;
        fetch.body = *body;
    }
    return begin(std::move(fetch), std::move(completion));
}

PWXService::TicketRef PWXService::fetchObjectWithURL(const NSURL& url, const APIClass* objectClass, Completion completion) {
    return fetchObjectWithURL(url, objectClass, nullptr, "", "", true, std::move(completion));
}

PWXService::TicketRef PWXService::fetchPublicObjectWithURL(const NSURL& url, const APIClass* objectClass, Completion completion) {
    return fetchObjectWithURL(url, objectClass, nullptr, "", "", false, std::move(completion));
}

PWXService::TicketRef PWXService::fetchObjectByInsertingObject(const ObjectRef& object, const NSURL& url, Completion completion) {
    return fetchObjectWithURL(url, &object->apiClass(), object, ETagOf(*object), "POST", true, std::move(completion));
}

PWXService::TicketRef PWXService::fetchObjectByUpdatingObject(const ObjectRef& object, const NSURL& url, Completion completion) {
    return fetchObjectWithURL(url, &object->apiClass(), object, ETagOf(*object), "PUT", true, std::move(completion));
}

PWXService::TicketRef PWXService::deleteResourceURL(const NSURL& url, const std::string& ETag, Completion completion) {
    return fetchObjectWithURL(url, nullptr, nullptr, ETag, "DELETE", true, std::move(completion));
}

// For tests

std::shared_ptr<PWXService> PWXService::mockServiceWithFakedObject(ObjectRef object, NSError error) {
    const auto service = make<PWXService>();
    service->setRpcURL(NSURL::fromString(mockServiceURL));
    service->setTestBlock([object, error](auto&, const TestResponse& response) { response(object, error); });
    return service;
}

Result<PWXService::ObjectRef> PWXService::waitForTicket(const TicketRef& ticket, double seconds) {
    const NSError timedOut(PWXServiceErrorDomain, PWXServiceErrorWaitTimedOut);
    if (!ticket) return timedOut;  // a call that never began never calls back
    const bool hasCalledBack = waitUntil([&] { return ticket->hasCalledCallback(); }, seconds, true);
    if (const NSError error = ticket->fetchError()) return error;
    if (!hasCalledBack) return timedOut;
    return ticket->fetchedObject();
}

}  // namespace dulm
