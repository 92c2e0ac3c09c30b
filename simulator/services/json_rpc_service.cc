/*
 * Handles the JSON-RPC envelope for services that differ only in their methods. A request is
 * claimed by host, path and method prefix, its token is checked once, and then each call in it is
 * answered separately through the subclass's call(). Failures of single calls travel inside a 200
 * answer, whereas a wrong verb, content type or token refuses the whole request. Subclasses also
 * get help here with cutting lists into pages.
 */
#include "simulator/services/json_rpc_service.h"

#include "simulator/services/accounts_service.h"

namespace dulm::services {

constexpr int64_t usualPageSize = 100;

bool JSONRPCService::serves(const Request& request) const {
    if (request.host != api_.host || request.path != "/rpc") return false;
    const Value body = request.json();
    const auto* batch = body.getIf<Array>();
    // The first call speaks for the whole batch. An empty batch has no first member, so front()
    // must not be reached for it.
    return (batch && !batch->empty() ? batch->front() : body)["method"].string().starts_with(api_.methodPrefix);
}

ServerAnswer JSONRPCService::answer(const Request& request) {
    if (request.method != "POST") return textAnswer(405, "Calls are posted.");
    if (!request.fields.value("Content-Type").value_or("").starts_with("application/json")) return textAnswer(415, "Calls are JSON.");
    const Access access = userOf(all(), request, api_.scope);
    if (!access) return access.refusal;
    const std::string email = access.user->email;

    const Value body = request.json();
    if (!body.getIf<Array>()) return jsonAnswer(200, answerTo(email, body));
    Array answers;
    for (const Value& one : *body.getIf<Array>()) answers.push_back(answerTo(email, one));
    // Clients therefore have to match answers to calls by "id", never by position.
    std::reverse(answers.begin(), answers.end());  // their order is the server's choice
    return jsonAnswer(200, answers);
}

Value JSONRPCService::answerTo(const std::string& email, const Value& one) {
    const std::string method = one["method"].string();
    // Set before call() runs, because subclasses read it through callID() to recognise a call that
    // is repeated.
    callID_ = one["id"].string();
    const Result<Value> result = [&]() -> Result<Value> {
        if (one["jsonrpc"] != "2.0" || one["id"].isNull()) return refusal(-32600, "invalidRequest", "Invalid Request");
        // A foreign prefix can still turn up here, since serves() looked only at the first call of
        // a batch.
        if (!method.starts_with(api_.methodPrefix) || !knowsVersion(one["apiVersion"].string())) return unknownMethod();
        return call(email, method.substr(api_.methodPrefix.size()), one["params"]);
    }();
    if (result) return Dictionary{{"id", one["id"]}, {"result", *result}};

    const NSError error = result.error();
    const Dictionary detail{{"domain", "global"}, {"reason", error.domain()}, {"message", error.localizedDescription()}};
    return Dictionary{{"id", one["id"]},
                      {"error", Dictionary{{"code", error.code()}, {"message", error.localizedDescription()}, {"data", Array{detail}}}}};
}

NSError JSONRPCService::refusal(int code, std::string reason, std::string message) {
    return NSError(std::move(reason), code, {{NSError::localizedDescriptionKey, std::move(message)}});
}

Result<Dictionary> JSONRPCService::pageOf(const Array& all, const std::string& key, const Value& params) {
    // The token is the index of the page's first entry. With 5 entries and "maxResults" 2, token
    // "2" gives entries 2 and 3 and the next token "4"; that one gives entry 4 and no further
    // token.
    const int64_t size = params["maxResults"].isNull() ? usualPageSize : params["maxResults"].int64();
    const int64_t first = params["pageToken"].int64();
    if (size < 1) return invalid("maxResults");
    // Index 0 is the start, which is asked for by leaving the token out. A token equal to the
    // length passes and gives an empty page.
    if (!params["pageToken"].isNull() && (first < 1 || first > std::ssize(all))) return invalid("pageToken");
    // Taking the smaller of the two before adding keeps a huge "maxResults" from overflowing.
    const int64_t end = first + std::min(size, std::ssize(all) - first);
    Dictionary page;
    // An empty page leaves the key out instead of holding an empty array.
    if (first < end) page[key] = Array(all.begin() + first, all.begin() + end);
    if (end < std::ssize(all)) page["nextPageToken"] = std::to_string(end);
    return page;
}

}  // namespace dulm::services
