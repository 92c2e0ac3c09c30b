#pragma once
#include "fetcher/session/fetcher_authorization.h"
#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {

Value parsedJSON(std::string_view text);  // ends the program when it is none
ServerAnswer typedAnswer(std::string type, std::string body, int status = 200);
inline ServerAnswer JSONAnswer(std::string body, int status = 200) { return typedAnswer("application/json", std::move(body), status); }

/// Signs every request with "Bearer secret-token".
std::shared_ptr<BVKFetcherAuthorizationProtocol> fixedAuthorizer();

/// A phone, and one server that answers whatever it sends.
struct APIWorld : SimulatedWorld {
    explicit APIWorld(int seed = 0);
    ScriptedServer& network = ScriptedServer::install();
    ServerHandler answer = [](auto&) { return JSONAnswer("{}"); };

    void alwaysAnswer(const ServerAnswer& one);
    ServerRequest lastRequest() { return network.heard().back().request; }
    /// From now on it takes a resumable upload into `uploaded`, and answers the last chunk so.
    void takeUpload(const ServerAnswer& last);
    std::string uploaded;
};

/// What the completions of a call were told.
template <class Object>
struct Outcome {
    int calls = 0;
    std::shared_ptr<Object> object;
    NSError error;

    auto completion() {
        return [this](auto&, const std::shared_ptr<Object>& result, const NSError& failure) {
            ++calls;
            object = result;
            error = failure;
        };
    }
    template <class T>
    std::shared_ptr<T> as() const {
        return std::dynamic_pointer_cast<T>(object);
    }
};

}  // namespace dulm
