#pragma once
#include "api_client/common/api_ticket.h"
#include "api_client/rest/query.h"

namespace dulm {

class PWXDService;

// With the ticket as sender. Posted on the main queue, later; a call that is cancelled while it fetches never says that it stopped.
inline constexpr const char* kPWXDServiceTicketStartedNotification = "kPWXDServiceTicketStartedNotification";
inline constexpr const char* kPWXDServiceTicketStoppedNotification = "kPWXDServiceTicketStoppedNotification";
inline constexpr const char* kPWXDServiceTicketParsingStartedNotification = "kPWXDServiceTicketParsingStartedNotification";
inline constexpr const char* kPWXDServiceTicketParsingStoppedNotification = "kPWXDServiceTicketParsingStoppedNotification";
/// This one on the parse queue, at once.
inline constexpr const char* kPWXDServiceTicketParsingStartedForTestNotification = "kPWXDServiceTicketParsingStartedForTestNotification";

/// One call of a PWXDService, over all its pages. Cancel it on its callback queue, and no callback runs; only a canned reply still comes.
///
///     fetching ──▶ parsing and paging (parse queue) ──▶ callbacks (callback queue)
///        ▲                     │                    a background task lasts from the end of a fetch
///        └───── next page ─────┘                    to the next one, or to the end of the callbacks
class PWXDServiceTicket : public TicketOf<PWXDServiceTicket, PWXDObject, PWXDQueryProtocol> {
public:
    PWXDServiceTicket(const std::shared_ptr<PWXDService>& service, const PWXDServiceExecutionParameters& parameters);
    void cancelTicket() override;

    // Null once cancelled.
    std::shared_ptr<PWXDService> service() const;
    std::shared_ptr<BVKSessionFetcherService> fetcherService() const { return read(fetcherService_); }
    APIService::Request fetchRequest() const { return read(fetchRequest_); }
    TestBlock testBlock() const { return read(testBlock_); }

    const QueueRef& callbackQueue() const { return callbackQueue_; }
    const PWXDObject::Resolver& objectClassResolver() const { return resolver_; }
    Date creationDate() const { return creationDate_; }
    std::shared_ptr<PWXDQuery> queryForRequestID(std::string_view requestID) const;  // a member of the executing batch
    UIApplication::BackgroundTask backgroundTaskIdentifier() const { return read(backgroundTask_); }

private:
    friend class PWXDService;
    /// One request of the call.
    struct Fetch {
        std::shared_ptr<PWXDQueryProtocol> query;
        APIService::Request request;
        std::optional<Data> body;
        NSError bodyError;  // why there is nothing to send
        std::shared_ptr<APIObject> bodyObject;
        const APIClass* objectClass = nullptr;
        ClassesByName batchClassMap;
        bool isDownload = false;
        Completion completion;
    };

    void start(const std::shared_ptr<PWXDService>& service, const Fetch& fetch);
    void simulate(const Fetch& fetch, const TestBlock& testBlock);
    void didFetch(const Fetch& fetch, const FetchedReply& reply);
    Result<ObjectRef> parse(const Fetch& fetch, const FetchedReply& reply, bool isWrapped) const;
    void handleParsedObject(const Fetch& fetch, const Result<ObjectRef>& parsed);
    bool fetchNextPage(const Completion& completion, const PWXDObject& result);
    void invokeQueryCompletions(const ObjectRef& object, const NSError& error);
    void invokeCompletion(const Completion& completion, const ObjectRef& object, const NSError& error);
    void finish();
    void invalidate(const std::shared_ptr<PWXDQueryProtocol>& query);

    void askWhetherToRetry(bool suggested, const NSError& error, const std::function<void(bool)>& response) override;
    void didSendBytes(uint64_t delivered, uint64_t total) override;
    void notifyStarting(bool isStarting);
    void postOnMainThread(const char* name);
    void startBackgroundTask();
    void endBackgroundTask();

    const QueueRef callbackQueue_;
    const PWXDObject::Resolver resolver_;
    const Date creationDate_ = Date::now();
    std::shared_ptr<BVKSessionFetcherService> fetcherService_;
    TestBlock testBlock_;
    APIService::Request fetchRequest_;
    bool needsStopNotification_ = false;
    UIApplication::BackgroundTask backgroundTask_ = UIApplication::UIBackgroundTaskInvalid;
};

}  // namespace dulm
