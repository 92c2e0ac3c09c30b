/*
 * Builds the errors that sign-in code passes on: with the server's JSON added, reduced to its
 * error word, or with secrets taken out.
 */
#include "sso/oauth2/errors.h"

#include "fetcher/session/secrets.h"
#include "platform/storage/json.h"

namespace dulm {

NSError errorWithJSONBody(const NSError& error, const Data& body) {
    // A body that can't be parsed becomes a null value, which is no Dictionary, so the error comes
    // back unchanged.
    const Value json = valueFromJsonData(body).valueOr({});
    const auto* members = json.getIf<Dictionary>();
    if (!members || members->empty()) return error;
    Dictionary userInfo = error.userInfo();
    // An entry already under this key stays, as emplace doesn't overwrite.
    userInfo.emplace(kBVKOAuth2ErrorJSONKey, json);
    return NSError(error.domain(), error.code(), std::move(userInfo));
}

std::string oauthErrorOf(const NSError& error) {
    if (!error || error.code() != 400) return "";
    return Value(error.userInfo())[kBVKOAuth2ErrorJSONKey][kBVKOAuth2ErrorMessageKey].string();
}

NSError errorWithoutSecrets(const NSError& error) {
    if (!error) return error;
    return NSError(error.domain(), error.code(), fromValue<Dictionary>(jsonWithoutSecrets(error.userInfo())));
}

}  // namespace dulm
