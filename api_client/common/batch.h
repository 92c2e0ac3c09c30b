#pragma once
#include <set>

#include "api_client/common/api_query.h"
#include "platform/base/format.h"

namespace dulm {

constexpr int64_t noBatchResultCode = -3000;  // in either client's domain: the reply says nothing of this member

/// The queries of a batch, in the order of sending.
template <class Query>
class BatchMembers {
public:
    using Queries = std::vector<std::shared_ptr<Query>>;
    const Queries& queries() const { return queries_; }
    void setQueries(Queries queries) { queries_ = std::move(queries); }
    void addQuery(std::shared_ptr<Query> query) { queries_.push_back(std::move(query)); }
    std::shared_ptr<Query> queryForRequestID(std::string_view requestID) const {
        for (auto& query : queries_)
            if (query->requestID() == requestID) return query;
        return nullptr;
    }

    /// There are members, and their replies can be told apart.
    bool canBeSent() const {
        std::set<std::string> seen{""};
        for (auto& query : queries_)
            if (!query || !seen.insert(query->requestID()).second) return false;
        return !queries_.empty();
    }
    ClassesByName batchClassMap() const {
        ClassesByName classes;
        for (auto& query : queries_) classes.emplace(query->requestID(), query->expectedObjectClass());
        return classes;
    }

protected:
    Queries copiesOfQueries() const {
        Queries copies;
        for (auto& query : queries_) copies.push_back(query ? query->copy() : nullptr);
        return copies;
    }
    std::string distinctNames(const std::function<std::string(const Query&)>& nameOf) const {
        std::set<std::string> names;
        for (auto& query : queries_) names.insert(nameOf(*query));
        names.erase("");
        return join({names.begin(), names.end()}, ",");
    }

private:
    Queries queries_;
};

/// What came back for the members of a batch, by request ID. A success without an object is a null pointer.
template <class Object, class ErrorObject>
class BatchResultOf : public Object {
public:
    using ObjectRef = std::shared_ptr<Object>;
    const std::map<std::string, ObjectRef>& successes() const { return successes_; }
    const std::map<std::string, std::shared_ptr<ErrorObject>>& failures() const { return failures_; }
    // The last word on a member counts.
    void setSuccess(ObjectRef object, const std::string& requestID) {
        failures_.erase(requestID);
        successes_[requestID] = std::move(object);
    }
    void setFailure(std::shared_ptr<ErrorObject> error, const std::string& requestID) {
        successes_.erase(requestID);
        failures_[requestID] = std::move(error);
    }
    ObjectRef success(const std::string& requestID) const { return successes_.contains(requestID) ? successes_.at(requestID) : nullptr; }

    /// Takes the next page in. `merged(newer, older)` makes one of a member's two pages.
    void addPage(const BatchResultOf& page, ObjectRef (*merged)(const ObjectRef&, const ObjectRef&)) {
        for (auto& [requestID, newer] : page.successes_) setSuccess(merged(newer, success(requestID)), requestID);
        for (auto& [requestID, error] : page.failures_) setFailure(error, requestID);
    }

    void didCopy(APIObject& copy) const override {
        static_cast<BatchResultOf&>(copy).successes_ = successes_;
        static_cast<BatchResultOf&>(copy).failures_ = failures_;
    }
    std::string description() const override {
        return format("%@ %p (successes:%tu failures:%tu)", this->isa(), this, successes_.size(), failures_.size());
    }

private:
    std::map<std::string, ObjectRef> successes_;
    std::map<std::string, std::shared_ptr<ErrorObject>> failures_;
};

/// The queries for those members whose results have another page.
template <class Query, class Result, class NextPage>
std::vector<std::shared_ptr<Query>> nextPagesOfMembers(const BatchMembers<Query>& batch, const Result& result, NextPage nextPage) {
    std::vector<std::shared_ptr<Query>> queries;
    for (auto& member : batch.queries()) {
        const auto page = result.success(member->requestID());
        if (auto next = page ? nextPage(*member, *page) : nullptr) queries.push_back(std::move(next));
    }
    return queries;
}

/// Tells each member what became of it; `error` is the whole batch's.
template <class Ticket, class Query, class Result>
void invokeBatchCompletionsWithTicket(const Ticket& ticket, const BatchMembers<Query>& batch, const Result* result, const NSError& error,
                                      const char* errorDomain) {
    const auto members = batch.queries();  // a completion may change the batch
    for (auto& member : members) {
        const auto completion = member->completionBlock();
        const std::string requestID = member->requestID();
        if (!completion) continue;
        if (error)
            completion(ticket, nullptr, error);
        else if (result && result->failures().contains(requestID))
            completion(ticket, nullptr, result->failures().at(requestID)->foundationError());
        else if (result && result->successes().contains(requestID))
            completion(ticket, result->success(requestID), {});
        else
            completion(ticket, nullptr, NSError(errorDomain, noBatchResultCode));
    }
}

}  // namespace dulm
