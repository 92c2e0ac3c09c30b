#pragma once
#include "api_client/common/batch.h"
#include "api_client/common/upload_parameters.h"
#include "api_client/rest/error_object.h"

namespace dulm {

class PWXDServiceTicket;
using PWXDCallbacks = CallbacksOf<PWXDServiceTicket, PWXDObject>;

struct PWXDUploadParameters : UploadParametersOf<PWXDUploadParameters> {
    static constexpr bool makersUseBackgroundSession = false;
    bool shouldUploadWithSingleRequest = false;  // else it is resumable, and goes in chunks
};

/// What one call does differently from its service. What isn't set is as the service says.
struct PWXDServiceExecutionParameters {
    std::optional<bool> retryEnabled, shouldFetchNextPages;
    std::optional<double> maxRetryInterval;
    PWXDCallbacks::RetryBlock retryBlock;
    PWXDCallbacks::UploadProgressBlock uploadProgressBlock;
    PWXDCallbacks::TestBlock testBlock;
    PWXDObject::Resolver objectClassResolver;
    Dictionary ticketProperties;  // over the service's
    QueueRef callbackQueue;

    bool hasParameters() const;
};

/// What a service can execute: a query, or a batch of them. The service runs a copy and invalidates the caller's.
class PWXDQueryProtocol : public RequestOptions {
public:
    const Dictionary& additionalURLQueryParameters() const { return additionalURLQueryParameters_; }
    void setAdditionalURLQueryParameters(Dictionary parameters) { additionalURLQueryParameters_ = std::move(parameters); }
    const std::string& loggingName() const { return loggingName_; }
    void setLoggingName(std::string name) { loggingName_ = std::move(name); }
    PWXDServiceExecutionParameters& executionParameters() { return executionParameters_; }
    void setExecutionParameters(PWXDServiceExecutionParameters parameters) { executionParameters_ = std::move(parameters); }
    bool hasExecutionParameters() const { return executionParameters_.hasParameters(); }
    virtual const PWXDUploadParameters* uploadParameters() const { return nullptr; }
    /// Drops the callbacks and the execution parameters, and so whatever they hold. It can be run again all the same.
    virtual void invalidateQuery() = 0;

protected:
    void copyOptionsTo(PWXDQueryProtocol& other) const { other = *this; }

private:
    Dictionary additionalURLQueryParameters_;
    std::string loggingName_;
    PWXDServiceExecutionParameters executionParameters_;
};

/// One REST call that waits to be made: its path, its method, its parameters and the class of its result. For one thread at a time.
class PWXDQuery : public APIQuery, public PWXDQueryProtocol {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    PWXDQuery() : APIQuery(nextRequestID()) {}
    /// Null for an empty template. The parameters that are named fill in the path, and stay out of the URL's query.
    template <class T = PWXDQuery>
    static std::shared_ptr<T> queryWithPathURITemplate(std::string pathURITemplate, std::string httpMethod,
                                                       std::vector<std::string> pathParameterNames) {
        const auto query = make<T>();
        if (pathURITemplate.empty()) return nullptr;
        static_cast<PWXDQuery&>(*query).call_ = {std::move(pathURITemplate), std::move(httpMethod), std::move(pathParameterNames)};
        return query;
    }
    static std::string nextRequestID();  // "pwxd_1", "pwxd_2", …
    std::shared_ptr<PWXDQuery> copy() const;

    const std::string& pathURITemplate() const { return call_.pathURITemplate; }
    const std::string& httpMethod() const { return call_.httpMethod; }  // empty: "GET"
    const std::vector<std::string>& pathParameterNames() const { return call_.pathParameterNames; }

    const PWXDUploadParameters* uploadParameters() const override { return call_.upload ? &*call_.upload : nullptr; }
    void setUploadParameters(std::optional<PWXDUploadParameters> parameters) { call_.upload = std::move(parameters); }
    // These stand for all of the path behind the root.
    const std::string& resumableUploadPathURITemplateOverride() const { return call_.resumableUploadPath; }
    void setResumableUploadPathURITemplateOverride(std::string path) { call_.resumableUploadPath = std::move(path); }
    const std::string& simpleUploadPathURITemplateOverride() const { return call_.simpleUploadPath; }
    void setSimpleUploadPathURITemplateOverride(std::string path) { call_.simpleUploadPath = std::move(path); }

    /// Such as "media": the result is a PWXDDataObject then.
    const std::string& downloadAsDataObjectType() const { return call_.downloadType; }
    void setDownloadAsDataObjectType(std::string type) { call_.downloadType = std::move(type); }
    bool useMediaDownloadService() const { return call_.useMediaDownloadService; }
    void setUseMediaDownloadService(bool use) { call_.useMediaDownloadService = use; }

    /// Called before the completion of the whole call, also when the query is a member of a batch.
    const PWXDCallbacks::Completion& completionBlock() const { return call_.completionBlock; }
    void setCompletionBlock(PWXDCallbacks::Completion block) { call_.completionBlock = std::move(block); }

    bool isBatchQuery() const override { return false; }
    void invalidateQuery() override;
    bool isQueryInvalid() const { return isQueryInvalid_; }

protected:
    std::shared_ptr<APIObject> makeChild(const Value& json, const APIClass* declared) const override;

private:
    struct Call {
        std::string pathURITemplate, httpMethod;
        std::vector<std::string> pathParameterNames;
        std::optional<PWXDUploadParameters> upload;
        std::string resumableUploadPath, simpleUploadPath, downloadType;
        bool useMediaDownloadService = false;
        PWXDCallbacks::Completion completionBlock;
    };
    Call call_;
    bool isQueryInvalid_ = false;
};

/// A query of no API in particular whose results come in pages.
class PWXDQueryCollectionImpl : public PWXDQuery {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    std::optional<std::string> pageToken() const { return getField<std::optional<std::string>>("pageToken"); }
    void setPageToken(const std::optional<std::string>& token) { setField("pageToken", token); }
};

/// Queries that travel in one multipart request.
class PWXDBatchQuery : public NSObject, public PWXDQueryProtocol, public BatchMembers<PWXDQuery> {
public:
    static std::shared_ptr<PWXDBatchQuery> batchQueryWithQueries(Queries queries);
    std::shared_ptr<PWXDBatchQuery> copy() const { return withQueries(copiesOfQueries()); }
    /// Other members, sent in the same way.
    std::shared_ptr<PWXDBatchQuery> withQueries(Queries queries) const;

    const std::string& boundary() const { return boundary_; }  // of the request, once it is made
    void setBoundary(std::string boundary) { boundary_ = std::move(boundary); }

    bool isBatchQuery() const override { return true; }
    void invalidateQuery() override;
    std::string description() const override;

private:
    std::string boundary_;
};

class PWXDBatchResult : public BatchResultOf<PWXDObject, PWXDErrorObject> {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }
};

}  // namespace dulm
