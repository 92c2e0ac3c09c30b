#pragma once
#include "api_client/common/api_ticket.h"
#include "api_client/jsonrpc/query.h"

namespace dulm {

class PWXService;

// Posted around each parse, on the fetcher's callback queue and then on the callbacks' queue, with the ticket as sender.
inline constexpr const char* kPWXServiceTicketParsingStartedNotification = "kPWXServiceTicketParsingStartedNotification";
inline constexpr const char* kPWXServiceTicketParsingStoppedNotification = "kPWXServiceTicketParsingStoppedNotification";

/// One call of a PWXService, over all its pages. Cancel it on the queue of its callbacks, and none of them runs.
///
///     fetching ──▶ parsing (parse queue) ──▶ handling (callback queue) ──▶ called back
///        ▲                                       │
///        └────────────── next page ──────────────┘
class PWXServiceTicket : public TicketOf<PWXServiceTicket, PWXObject, PWXQueryProtocol> {
public:
    explicit PWXServiceTicket(const std::shared_ptr<PWXService>& service);
    void cancelTicket() override;

    std::shared_ptr<PWXService> service() const;  // null once cancelled
    bool isREST() const { return read(isREST_); }
    std::shared_ptr<PWXQuery> queryForRequestID(std::string_view requestID) const;  // a member of the executing batch
    std::shared_ptr<const Surrogates> surrogates() const { return read(surrogates_); }
    void setSurrogates(std::shared_ptr<const Surrogates> surrogates) { write(surrogates_, std::move(surrogates)); }

    Value propertyForKey(std::string_view key) const { return propertyIn(ticketProperties(), key); }
    void setProperty(const Value& value, const std::string& key);  // null removes
    Value userData() const { return propertyForKey(PWXUserDataKey); }
    void setUserData(const Value& data) { setProperty(data, PWXUserDataKey); }

private:
    friend class PWXService;
    /// One request of the call.
    struct Fetch {
        NSURL url;
        std::string httpMethod, ETag;
        std::optional<Data> body;
        std::shared_ptr<APIObject> bodyObject;
        bool mayAuthorize = true, isREST = false;
        std::shared_ptr<PWXQueryProtocol> query;
        std::string comment;
        const APIClass* objectClass = nullptr;
        std::optional<ClassesByName> batchClassMap;
        Completion completion;
    };
    struct Parsed {
        std::shared_ptr<PWXObject> object;
        NSError error;
    };

    void start(PWXService& service, const Fetch& fetch);
    void simulate(PWXService& service, const Fetch& fetch, const TestBlock& testBlock);
    void didFetch(const Fetch& fetch, const FetchedReply& reply);
    Parsed parse(const Fetch& fetch, const FetchedReply& reply, bool isWrapped) const;
    void handleParsedObject(const Completion& completion, Parsed parsed);
    bool fetchNextPage(const Completion& completion, const PWXObject& result);
    void invokeQueryCompletions(const ObjectRef& object, const NSError& error);
    void askWhetherToRetry(bool suggested, const NSError& error, const std::function<void(bool)>& response) override;
    void didSendBytes(uint64_t delivered, uint64_t total) override;

    std::shared_ptr<const Surrogates> surrogates_;
    bool isREST_ = false;
};

}  // namespace dulm
