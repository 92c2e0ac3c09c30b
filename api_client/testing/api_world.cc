/*
 * Gives API tests a server and an authorizer with predictable behaviour. One handler takes all
 * https requests and passes them to `answer`, which is looked up anew for each request, so a test
 * can replace it at any time. takeUpload() does so with a small upload server that gathers bodies
 * in `uploaded`.
 */
#include "api_client/testing/api_world.h"

#include "platform/storage/json.h"

namespace dulm {

Value parsedJSON(std::string_view text) {
    const auto json = valueFromJson(text);
    if (!json) fail("no JSON: " + std::string(text));
    return *json;
}

ServerAnswer typedAnswer(std::string type, std::string body, int status) {
    return {.status = status, .fields = {{"Content-Type", std::move(type)}}, .body = std::move(body)};
}

std::shared_ptr<BVKFetcherAuthorizationProtocol> fixedAuthorizer() {
    struct Fixed : BVKFetcherAuthorizationProtocol {
        void authorizeRequest(const Request& request, std::function<void(const NSError&)> didFinish) override {
            request->setValue("Bearer secret-token", "Authorization");
            // Reports success before authorizeRequest() returns, with an empty error.
            didFinish({});
        }
        void stopAuthorization() override {}
        void stopAuthorizationForRequest(const Request&) override {}
        bool isAuthorizingRequest(const Request&) override { return false; }
        bool isAuthorizedRequest(const Request&) override { return false; }
        std::string userEmail() override { return "somebody@example.test"; }
    };
    return std::make_shared<Fixed>();
}

APIWorld::APIWorld(int seed) : SimulatedWorld(seed) {
    network.on("https://", [this](const ServerRequest& request) { return answer(request); });
}

void APIWorld::alwaysAnswer(const ServerAnswer& one) {
    // Captures a copy, so the caller may pass a temporary.
    answer = [one](auto&) { return one; };
}

void APIWorld::takeUpload(const ServerAnswer& last) {
    answer = [this, last](const ServerRequest& request) {
        // A command can match both tests: "upload, finalize" first has its body added and then
        // gets the last answer. One that matches neither adds nothing and is told the session's
        // address.
        const std::string command = request.fields.value("X-Quvo-Upload-Command").value_or("");
        const bool isLast = command.ends_with("finalize");
        if (command.starts_with("upload")) uploaded += request.body;
        ServerAnswer reply = isLast ? last : ServerAnswer{.delay = 1s};
        reply.fields.emplace_back("X-Quvo-Upload-Status", isLast ? "final" : "active");
        reply.fields.emplace_back("X-Quvo-Upload-URL", "https://" + request.host + "/session");
        // Read after the append above, so the size includes the chunk just taken.
        reply.fields.emplace_back("X-Quvo-Upload-Size-Received", std::to_string(uploaded.size()));
        return reply;
    };
}

}  // namespace dulm
