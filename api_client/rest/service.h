#pragma once
#include "api_client/rest/batch_parts.h"
#include "api_client/rest/ticket.h"

namespace dulm {

/// The client of one REST API: turns queries into requests, and the replies into model objects on its serial parse queue. An API's
/// subclass sets the root URL and the paths, and hands its kinds to this constructor.
///
/// May be used on any thread. A call that can't be begun answers no ticket and never calls back. Every other calls back once, always
/// later, on the callback queue.
class PWXDService : public APIService, public PWXDCallbacks {
public:
    explicit PWXDService(ClassesByName kindStringToClassMap = {});

    /// Runs a copy, and invalidates the query that it is given.
    TicketRef executeQuery(const std::shared_ptr<PWXDQueryProtocol>& query, Completion completion = nullptr);

    /// Root, "download/", upload path, service path, the query's own path; then the parameters. A partial URL has "/" for its root.
    NSURL URLFromQueryObject(const PWXDQuery& query, bool usePartialPaths, bool includeServiceURLQueryParams) const;
    /// Behind the query that the URL may have already, sorted by name; an array gives one pair for each element.
    static NSURL URLWithString(const std::string& url, const Dictionary& queryParameters);
    Request requestForQuery(const PWXDQuery& query) const;  // without a body, for callers who fetch by themselves

    // Settings, beside those of every APIService

    std::string rootURLString() const { return read(rootURLString_); }  // ends in "/"
    void setRootURLString(std::string url) { write(rootURLString_, std::move(url)); }
    std::string servicePath() const { return read(servicePath_); }
    void setServicePath(std::string path) { write(servicePath_, std::move(path)); }
    std::string batchPath() const { return read(batchPath_); }
    void setBatchPath(std::string path) { write(batchPath_, std::move(path)); }
    std::string resumableUploadPath() const { return read(resumableUploadPath_); }
    void setResumableUploadPath(std::string path) { write(resumableUploadPath_, std::move(path)); }
    std::string simpleUploadPath() const { return read(simpleUploadPath_); }
    void setSimpleUploadPath(std::string path) { write(simpleUploadPath_, std::move(path)); }
    Dictionary additionalURLQueryParameters() const { return read(additionalURLQueryParameters_); }
    void setAdditionalURLQueryParameters(Dictionary parameters) { write(additionalURLQueryParameters_, std::move(parameters)); }
    /// The first is sent as "false", unless a query sets one of them itself.
    std::vector<std::string> prettyPrintQueryParameterNames() const { return read(prettyPrintNames_); }
    void setPrettyPrintQueryParameterNames(std::vector<std::string> names) { write(prettyPrintNames_, std::move(names)); }
    bool dataWrapperRequired() const { return read(dataWrapperRequired_); }  // bodies stand in {"data": …}
    void setDataWrapperRequired(bool required) { write(dataWrapperRequired_, required); }
    uint64_t serviceUploadChunkSize() const;
    void setServiceUploadChunkSize(uint64_t size) { write(uploadChunkSize_, size); }  // 0: the default
    virtual uint64_t defaultServiceUploadChunkSize() const { return standardUploadChunkSize; }
    QueueRef callbackQueue() const { return read(callbackQueue_); }
    void setCallbackQueue(QueueRef queue) { write(callbackQueue_, queue ? queue : mainQueue()); }
    PWXDObject::Resolver objectClassResolver() const { return read(resolver_); }
    void setObjectClassResolver(PWXDObject::Resolver resolver) { write(resolver_, std::move(resolver)); }
    RetryBlock retryBlock() const { return read(retryBlock_); }  // with one, retries are enabled
    void setRetryBlock(RetryBlock block) { write(retryBlock_, std::move(block)); }
    UploadProgressBlock uploadProgressBlock() const { return read(uploadProgressBlock_); }
    void setUploadProgressBlock(UploadProgressBlock block) { write(uploadProgressBlock_, std::move(block)); }

    // For tests

    TestBlock testBlock() const { return read(testBlock_); }
    void setTestBlock(TestBlock block) { write(testBlock_, std::move(block)); }
    static std::shared_ptr<PWXDService> mockServiceWithFakedObject(ObjectRef object, NSError error);
    /// Turns the caller's loop until the ticket has called back; false when the time ran out, or there is no ticket.
    static bool waitForTicket(const TicketRef& ticket, double seconds);

protected:
    virtual TicketRef makeTicket(const PWXDServiceExecutionParameters& parameters);

private:
    friend class PWXDServiceTicket;
    using Fetch = PWXDServiceTicket::Fetch;
    struct Body {
        std::string contentType;
        std::optional<Data> bytes;
        bool statesLength = false;
    };
    // None when there is nothing that can be sent.
    std::optional<Fetch> fetchFor(const std::shared_ptr<PWXDQueryProtocol>& query, const std::string& key) const;
    std::optional<Fetch> fetchForQuery(const PWXDQuery& query, const std::string& key) const;
    std::optional<Fetch> fetchForBatch(PWXDBatchQuery& batch, const std::string& key) const;
    std::string pathOfQuery(const PWXDQuery& query) const;
    Result<Body> bodyOfQuery(const PWXDQuery& query) const;
    Request objectRequestForURL(const NSURL& url, const Body& body, const std::string& ETag, const std::string& httpMethod,
                                const HTTPHeaderFields& additionalHeaders) const;
    void askForCompactJSON(PWXDQuery& query) const;

    std::string rootURLString_, servicePath_, batchPath_, resumableUploadPath_, simpleUploadPath_;
    Dictionary additionalURLQueryParameters_;
    std::vector<std::string> prettyPrintNames_;
    bool dataWrapperRequired_ = false;
    uint64_t uploadChunkSize_ = 0;
    QueueRef callbackQueue_ = mainQueue();
    PWXDObject::Resolver resolver_;
    RetryBlock retryBlock_;
    UploadProgressBlock uploadProgressBlock_;
    TestBlock testBlock_;
};

}  // namespace dulm
