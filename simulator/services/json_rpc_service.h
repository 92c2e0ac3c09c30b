#pragma once
#include "platform/base/result.h"
#include "simulator/services/service.h"

namespace dulm::services {

/// A service whose calls come as JSON-RPC 2.0, one by one or in batches. Several of them share "/rpc" on one host: each serves the
/// methods that begin with its prefix. The envelope and the bearer token are checked here.
class JSONRPCService : public Service {
public:
    struct API {
        std::string host, methodPrefix, scope;
    };
    JSONRPCService(Services& all, std::string name, API api) : Service(all, std::move(name)), api_(std::move(api)) {}

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;

protected:
    virtual bool knowsVersion(const std::string& apiVersion) const = 0;
    /// For the user with that address. The method comes without the prefix.
    virtual Result<Value> call(const std::string& email, const std::string& method, const Value& params) = 0;
    const std::string& callID() const { return callID_; }  // of the call that is being answered

    static NSError refusal(int code, std::string reason, std::string message);
    static NSError unknownMethod() { return refusal(-32601, "methodNotFound", "Method not found"); }
    static NSError notFound() { return refusal(404, "notFound", "Not Found"); }
    static NSError invalid(const std::string& parameter) { return refusal(400, "invalid", "Invalid value for " + parameter); }
    /// The page that "maxResults" and "pageToken" ask for, under that key, with the "nextPageToken" where there is more.
    static Result<Dictionary> pageOf(const Array& all, const std::string& key, const Value& params);

private:
    Value answerTo(const std::string& email, const Value& one);
    const API api_;
    std::string callID_;
};

}  // namespace dulm::services
