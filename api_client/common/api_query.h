#pragma once
#include "api_client/common/api_object.h"
#include "platform/url/request.h"

namespace dulm {

/// The callbacks of a client, which all begin with the ticket of their call.
template <class Ticket, class Object>
struct CallbacksOf {
    using TicketRef = std::shared_ptr<Ticket>;
    using ObjectRef = std::shared_ptr<Object>;
    /// Neither an object nor an error is no empty list: the reply had no body, or one that isn't JSON.
    using Completion = std::function<void(const TicketRef&, const ObjectRef&, const NSError&)>;
    using RetryBlock = std::function<bool(const TicketRef&, bool suggestedWillRetry, const NSError&)>;
    using UploadProgressBlock = std::function<void(const TicketRef&, uint64_t delivered, uint64_t total)>;
    using TestResponse = std::function<void(const ObjectRef&, const NSError&)>;
    /// Answers in place of the network, by calling the response once.
    using TestBlock = std::function<void(const TicketRef&, const TestResponse&)>;
};

/// What single queries and batches of both clients say about their request.
class RequestOptions {
public:
    virtual ~RequestOptions() = default;
    virtual bool isBatchQuery() const = 0;
    bool shouldSkipAuthorization() const { return shouldSkipAuthorization_; }
    void setShouldSkipAuthorization(bool skip) { shouldSkipAuthorization_ = skip; }
    const HTTPHeaderFields& additionalHTTPHeaders() const { return additionalHTTPHeaders_; }
    void setAdditionalHTTPHeaders(HTTPHeaderFields headers) { additionalHTTPHeaders_ = std::move(headers); }

private:
    bool shouldSkipAuthorization_ = false;
    HTTPHeaderFields additionalHTTPHeaders_;
};

/// One call of either client; its JSON is its parameters. For one thread at a time.
class APIQuery : public JSONBacked {
public:
    const std::string& requestID() const { return requestID_; }
    void setRequestID(std::string requestID) { requestID_ = std::move(requestID); }
    const std::shared_ptr<APIObject>& bodyObject() const { return bodyObject_; }
    void setBodyObject(std::shared_ptr<APIObject> object) { bodyObject_ = std::move(object); }
    const APIClass* expectedObjectClass() const { return expectedObjectClass_; }
    void setExpectedObjectClass(const APIClass* objectClass) { expectedObjectClass_ = objectClass; }

protected:
    explicit APIQuery(std::string requestID) : requestID_(std::move(requestID)) {}
    /// Of the same class, with parameters of its own and the same request ID, body and expected class.
    template <class Query>
    std::shared_ptr<Query> beginCopy() const {
        const auto copy = std::static_pointer_cast<Query>(apiClass().makeEmpty());
        copy->setJSON(JSON());
        copy->setRequestID(requestID_);
        copy->setBodyObject(bodyObject_);
        copy->setExpectedObjectClass(expectedObjectClass_);
        return copy;
    }

private:
    std::string requestID_;
    std::shared_ptr<APIObject> bodyObject_;
    const APIClass* expectedObjectClass_ = nullptr;
};

/// A copy of the query that has this value for a property; null when its class has no such parameter.
template <class Query>
std::shared_ptr<Query> copyWithParameter(const Query& query, std::string_view property, const Value& value) {
    const APIField* parameter = query.apiClass().field(property);
    if (!parameter) return nullptr;
    const auto copy = query.copy();
    copy->setJSONValue(value, parameter->key);
    return copy;
}

/// The query for the page whose token this one holds; null when it is the last.
template <class Query>
std::shared_ptr<Query> queryForNextPageToken(const Query& query, const APIObject& page) {
    const std::string token = page.valueForKey("nextPageToken").string();
    return token.empty() ? nullptr : copyWithParameter(query, "pageToken", token);
}

}  // namespace dulm
