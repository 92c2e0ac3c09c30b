#pragma once
#include "api_client/common/api_query.h"
#include "api_client/common/api_service.h"

namespace dulm {

/// One call of either client, from its first request to its callbacks: the settings that it goes by, its fetcher and its outcome. May
/// be used on any thread. It keeps itself and its service alive until the call is over.
class APITicket : public NSObject, protected Guarded {
public:
    using Fetcher = std::shared_ptr<BVKSessionFetcher>;

    /// No callback follows.
    virtual void cancelTicket() = 0;
    bool isCancelled() const { return read(cancelled_); }
    bool hasCalledCallback() const { return read(hasCalledCallback_); }
    NSError fetchError() const { return read(fetchError_); }
    int64_t statusCode() const;
    uint64_t pagesFetchedCounter() const { return read(pagesFetchedCounter_); }
    Fetcher objectFetcher() const { return read(objectFetcher_); }
    std::shared_ptr<APIObject> postedObject() const { return read(postedObject_); }

    // These do nothing unless the call is a resumable upload.
    void pauseUpload();
    void resumeUpload();
    bool isUploadPaused() const;

    std::string APIKey() const { return APIKey_; }
    APIService::Authorizer authorizer() const { return read(authorizer_); }  // of all pages; null once cancelled
    Dictionary ticketProperties() const { return read(ticketProperties_); }
    bool shouldFetchNextPages() const { return read(shouldFetchNextPages_); }
    void setShouldFetchNextPages(bool fetch) { write(shouldFetchNextPages_, fetch); }
    bool isRetryEnabled() const { return read(retryEnabled_); }
    void setRetryEnabled(bool enabled) { write(retryEnabled_, enabled); }
    double maxRetryInterval() const { return read(maxRetryInterval_); }
    void setMaxRetryInterval(double seconds) { write(maxRetryInterval_, seconds); }

    std::string description() const override;  // shows that there is a key and an authoriser, never what they hold

protected:
    static constexpr uint64_t lastPageCount = 25;  // with a counter above it no page is asked for: a server can't keep a call going

    explicit APITicket(const std::shared_ptr<APIService>& service);
    /// Gives the fetcher the ticket's settings and begins it, unless the ticket was cancelled.
    bool beginFetch(const Fetcher& fetcher, std::function<void(const FetchedReply&)> didFetch);
    void stopFetch();  // the beginning of every cancelling
    void updateObjectFetcherProgressCallbacks();

    virtual bool hasRetryBlock() const = 0;
    virtual void askWhetherToRetry(bool suggested, const NSError& error, const std::function<void(bool)>& response) = 0;
    virtual bool hasUploadProgressBlock() const = 0;
    virtual void didSendBytes(uint64_t delivered, uint64_t total) = 0;

    std::shared_ptr<APIService> service_;
    const std::string APIKey_;
    const bool allowInsecureQueries_;
    Dictionary ticketProperties_;
    std::shared_ptr<APIObject> postedObject_;
    NSError fetchError_;
    bool hasCalledCallback_ = false;
    uint64_t pagesFetchedCounter_ = 0;

private:
    Fetcher objectFetcher_;
    APIService::Authorizer authorizer_;
    bool cancelled_ = false, shouldFetchNextPages_, retryEnabled_;
    double maxRetryInterval_;
};

/// What a ticket holds in its client's own types.
template <class Ticket, class Object, class Query>
class TicketOf : public APITicket, public CallbacksOf<Ticket, Object> {
public:
    using Callbacks = CallbacksOf<Ticket, Object>;
    std::shared_ptr<Object> fetchedObject() const { return read(fetchedObject_); }  // with the items of all pages so far
    std::shared_ptr<Query> originalQuery() const { return read(originalQuery_); }
    std::shared_ptr<Query> executingQuery() const { return read(executingQuery_); }  // the next page's, while that begins

    typename Callbacks::RetryBlock retryBlock() const { return read(retryBlock_); }
    void setRetryBlock(typename Callbacks::RetryBlock block) { write(retryBlock_, std::move(block)); }
    typename Callbacks::UploadProgressBlock uploadProgressBlock() const { return read(uploadProgressBlock_); }
    void setUploadProgressBlock(typename Callbacks::UploadProgressBlock block) {
        write(uploadProgressBlock_, std::move(block));
        updateObjectFetcherProgressCallbacks();
    }
    void releaseTicketCallbacks() {
        setRetryBlock(nullptr);
        setUploadProgressBlock(nullptr);
    }

protected:
    using APITicket::APITicket;
    void setExecutingQuery(const std::shared_ptr<Query>& query) {
        write(executingQuery_, query);
        if (!originalQuery()) write(originalQuery_, query);
    }
    void setOutcome(std::shared_ptr<Object> object, NSError error) {
        write(fetchedObject_, std::move(object));
        write(fetchError_, std::move(error));
    }
    /// What the hooks hear of a canned reply.
    void simulateFetch(const Data& body, const UploadParameters* upload, const NSError& error) {
        const auto ticket = strong(static_cast<Ticket*>(this));
        const auto retry = retryBlock();
        const auto progress = uploadProgressBlock();
        if (error && retry) retry(ticket, false, error);
        if (!error && progress) simulateUploadProgress(body, upload, [&](uint64_t sent, uint64_t all) { progress(ticket, sent, all); });
    }

private:
    bool hasRetryBlock() const override { return bool(retryBlock()); }
    bool hasUploadProgressBlock() const override { return bool(uploadProgressBlock()); }

    std::shared_ptr<Object> fetchedObject_;
    std::shared_ptr<Query> originalQuery_, executingQuery_;
    typename Callbacks::RetryBlock retryBlock_;
    typename Callbacks::UploadProgressBlock uploadProgressBlock_;
};

}  // namespace dulm
