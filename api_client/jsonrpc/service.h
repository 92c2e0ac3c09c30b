#pragma once
#include "api_client/jsonrpc/ticket.h"

namespace dulm {

inline constexpr const char* PWXServiceErrorDomain = "com.quemba.PWXServiceDomain";
enum PWXServiceError : int64_t {
    PWXServiceErrorNoBatchResult = noBatchResultCode,
    PWXServiceErrorWaitTimedOut = -3001,
};

/// The client of one JSON-RPC API: sends queries, and turns the replies into model objects on its parse queue.
///
///     auto service = make<PWXServiceCalendar>();
///     service->setAuthorizer(account->authorization());
///     service->executeQuery(PWXQueryCalendar::queryForEventsListWithCalendarId("primary"), [](auto& ticket, auto& object, auto& error) {
///         auto events = std::dynamic_pointer_cast<PWXCalendarEvents>(object);
///     });
///
/// A call that can't be begun answers no ticket and never calls back. Every other calls back once, always later: on the fetcher
/// service's callback queue, which is the main queue unless set otherwise, or on the delegate queue.
class PWXService : public APIService, public PWXCallbacks {
public:
    static constexpr uint64_t defaultServiceUploadChunkSize = UINT64_MAX;  // stands for the standard size
    PWXService();

    TicketRef executeQuery(const std::shared_ptr<PWXQueryProtocol>& query, Completion completion = nullptr);
    /// Without a query object. The inserted object is sent as "resource".
    TicketRef fetchObjectWithMethodNamed(const std::string& methodName, const Dictionary& parameters, const ObjectRef& insertingObject,
                                         const APIClass* objectClass, Completion completion);

    // Plain JSON at a URL, without a JSON-RPC call around it.
    TicketRef fetchObjectWithURL(const NSURL& url, const APIClass* objectClass, Completion completion);
    TicketRef fetchPublicObjectWithURL(const NSURL& url, const APIClass* objectClass, Completion completion);  // unsigned
    TicketRef fetchObjectByInsertingObject(const ObjectRef& object, const NSURL& url, Completion completion);
    TicketRef fetchObjectByUpdatingObject(const ObjectRef& object, const NSURL& url, Completion completion);
    TicketRef deleteResourceURL(const NSURL& url, const std::string& ETag, Completion completion);
    TicketRef fetchObjectWithURL(const NSURL& url, const APIClass* objectClass, const ObjectRef& bodyObject, const std::string& ETag,
                                 const std::string& httpMethod, bool mayAuthorize, Completion completion);

    Dictionary rpcPayloadForMethodNamed(const std::string& methodName, const Value& parameters, const APIObject* bodyObject,
                                        const std::string& requestID) const;
    /// Without an ETag it takes the object's.
    Request objectRequestForURL(const NSURL& url, const APIObject* object, const std::string& ETag, const std::string& httpMethod,
                                bool isREST, const HTTPHeaderFields& additionalHeaders) const;

    // Settings, beside those of every APIService

    NSURL rpcURL() const { return read(rpcURL_); }
    void setRpcURL(NSURL url) { write(rpcURL_, std::move(url)); }
    NSURL rpcUploadURL() const { return read(rpcUploadURL_); }  // for queries with upload parameters
    void setRpcUploadURL(NSURL url) { write(rpcUploadURL_, std::move(url)); }
    std::string apiVersion() const { return read(apiVersion_); }
    void setApiVersion(std::string version) { write(apiVersion_, std::move(version)); }
    Dictionary urlQueryParameters() const { return read(urlQueryParameters_); }
    void setUrlQueryParameters(Dictionary parameters) { write(urlQueryParameters_, std::move(parameters)); }
    bool isRESTDataWrapperRequired() const { return read(isRESTDataWrapperRequired_); }  // plain JSON stands in {"data": …}
    void setIsRESTDataWrapperRequired(bool required) { write(isRESTDataWrapperRequired_, required); }
    uint64_t serviceUploadChunkSize() const { return read(uploadChunkSize_); }
    void setServiceUploadChunkSize(uint64_t size);
    std::shared_ptr<const Surrogates> surrogates() const { return read(surrogates_); }
    void setSurrogates(Surrogates surrogates) { write(surrogates_, std::make_shared<const Surrogates>(std::move(surrogates))); }
    QueueRef delegateQueue() const { return read(delegateQueue_); }
    void setDelegateQueue(QueueRef queue) { write(delegateQueue_, std::move(queue)); }
    LoopMode runLoopModes() const { return read(runLoopModes_); }  // in which a parsed reply comes back to the main thread
    void setRunLoopModes(LoopMode modes) { write(runLoopModes_, modes); }
    RetryBlock retryBlock() const { return read(retryBlock_); }
    void setRetryBlock(RetryBlock block) { write(retryBlock_, std::move(block)); }
    UploadProgressBlock uploadProgressBlock() const { return read(uploadProgressBlock_); }
    void setUploadProgressBlock(UploadProgressBlock block) { write(uploadProgressBlock_, std::move(block)); }
    Value servicePropertyForKey(std::string_view key) const { return propertyIn(serviceProperties(), key); }
    void setServiceProperty(const Value& value, const std::string& key);  // null removes
    Value serviceUserData() const { return servicePropertyForKey(PWXUserDataKey); }
    void setServiceUserData(const Value& data) { setServiceProperty(data, PWXUserDataKey); }

    // For tests

    TestBlock testBlock() const { return read(testBlock_); }
    void setTestBlock(TestBlock block) { write(testBlock_, std::move(block)); }
    static std::shared_ptr<PWXService> mockServiceWithFakedObject(ObjectRef object, NSError error);
    /// Turns the caller's loop until the ticket has called back: its fetched object, its error, or that the time ran out.
    static Result<ObjectRef> waitForTicket(const TicketRef& ticket, double seconds);

protected:
    virtual TicketRef makeTicket() { return make<PWXServiceTicket>(strong(this)); }

private:
    friend class PWXServiceTicket;
    using Fetch = PWXServiceTicket::Fetch;
    // None when there is nothing that can be sent.
    std::optional<Fetch> fetchForQuery(const std::shared_ptr<PWXQuery>& query) const;
    std::optional<Fetch> fetchForBatch(const std::shared_ptr<PWXBatchQuery>& batch) const;
    std::optional<Fetch> fetchForCall(const NSURL& url, const std::shared_ptr<PWXQueryProtocol>& query, const Value& payload) const;
    TicketRef begin(std::optional<Fetch> fetch, Completion completion);

    NSURL rpcURL_, rpcUploadURL_;
    std::string apiVersion_;
    Dictionary urlQueryParameters_;
    bool isRESTDataWrapperRequired_ = false;
    uint64_t uploadChunkSize_ = standardUploadChunkSize;
    std::shared_ptr<const Surrogates> surrogates_;
    QueueRef delegateQueue_;
    LoopMode runLoopModes_ = LoopMode::Default;
    RetryBlock retryBlock_;
    UploadProgressBlock uploadProgressBlock_;
    TestBlock testBlock_;
};

}  // namespace dulm
