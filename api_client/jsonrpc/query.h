#pragma once
#include "api_client/common/batch.h"
#include "api_client/common/upload_parameters.h"
#include "api_client/jsonrpc/error_object.h"

namespace dulm {

class PWXServiceTicket;
using PWXCallbacks = CallbacksOf<PWXServiceTicket, PWXObject>;

struct PWXUploadParameters : UploadParametersOf<PWXUploadParameters> {
    static constexpr bool makersUseBackgroundSession = true;
    std::string slug;  // the header "Slug"
};

/// What a service can execute: a query, or a batch of them.
class PWXQueryProtocol : public RequestOptions {
public:
    const Dictionary& urlQueryParameters() const { return urlQueryParameters_; }
    void setUrlQueryParameters(Dictionary parameters) { urlQueryParameters_ = std::move(parameters); }
    const PWXCallbacks::TestBlock& testBlock() const { return testBlock_; }
    void setTestBlock(PWXCallbacks::TestBlock block) { testBlock_ = std::move(block); }
    virtual const PWXUploadParameters* uploadParameters() const { return nullptr; }
    /// Drops the callbacks, and so whatever they hold.
    virtual void executionDidStop() = 0;

protected:
    void copyOptionsTo(PWXQueryProtocol& other) const { other = *this; }

private:
    Dictionary urlQueryParameters_;
    PWXCallbacks::TestBlock testBlock_;
};

/// One JSON-RPC call that waits to be made: its method, its parameters and the class of its result. A service runs a copy, so the
/// same query can be run again. For one thread at a time.
class PWXQuery : public APIQuery, public PWXQueryProtocol {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    PWXQuery() : APIQuery(nextRequestID()) {}
    /// Null for an empty name.
    template <class T = PWXQuery>
    static std::shared_ptr<T> queryWithMethodName(std::string methodName) {
        const auto query = make<T>();
        if (methodName.empty()) return nullptr;
        static_cast<PWXQuery&>(*query).methodName_ = std::move(methodName);
        return query;
    }
    static std::string nextRequestID();  // "pwx_1", "pwx_2", …
    std::shared_ptr<PWXQuery> copy() const;

    const std::string& methodName() const { return methodName_; }
    void setCustomParameter(const Value& value, std::string_view key) { setField(key, value); }  // null removes
    const PWXUploadParameters* uploadParameters() const override { return uploadParameters_ ? &*uploadParameters_ : nullptr; }
    void setUploadParameters(std::optional<PWXUploadParameters> parameters) { uploadParameters_ = std::move(parameters); }
    /// Called before the completion of the whole call, also when the query is a member of a batch.
    const PWXCallbacks::Completion& completionBlock() const { return completionBlock_; }
    void setCompletionBlock(PWXCallbacks::Completion block) { completionBlock_ = std::move(block); }

    bool isBatchQuery() const override { return false; }
    void executionDidStop() override;
    std::string description() const override;

protected:
    std::shared_ptr<APIObject> makeChild(const Value& json, const APIClass* declared) const override;

private:
    std::string methodName_;
    std::optional<PWXUploadParameters> uploadParameters_;
    PWXCallbacks::Completion completionBlock_;
};

/// A query of no API in particular whose results come in pages.
class PWXQueryCollectionImpl : public PWXQuery {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    std::optional<std::string> pageToken() const { return getField<std::optional<std::string>>("pageToken"); }
    void setPageToken(const std::optional<std::string>& token) { setField("pageToken", token); }
    std::optional<Number> startIndex() const { return getField<std::optional<Number>>("startIndex"); }
    void setStartIndex(const std::optional<Number>& index) { setField("startIndex", index); }
};

/// Queries that travel in one request. A service runs the batch itself, no copy: afterwards its members have no completion blocks.
class PWXBatchQuery : public NSObject, public PWXQueryProtocol, public BatchMembers<PWXQuery> {
public:
    static std::shared_ptr<PWXBatchQuery> batchQueryWithQueries(Queries queries);
    /// With copies of the members, and without the URL's parameters.
    std::shared_ptr<PWXBatchQuery> copy() const;
    /// Other members, sent in the same way.
    std::shared_ptr<PWXBatchQuery> withQueries(Queries queries) const;

    bool isBatchQuery() const override { return true; }
    void executionDidStop() override;
    std::string description() const override;
};

/// The reply to a batch; its JSON is the array of answers.
class PWXBatchResult : public BatchResultOf<PWXObject, PWXErrorObject> {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    /// Sorts the answers into successes and failures. The map tells the class of each request ID's result.
    void createItemsWithClassMap(const ClassesByName& classMap);
};

}  // namespace dulm
