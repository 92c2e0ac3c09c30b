/*
 * Keeps the message handlers of page scripts by name, hands each message to the handler its name
 * finds, and makes the default cookie store.
 */
#include "platform/web/wk_configuration.h"

namespace dulm {

void WKUserContentController::addScriptMessageHandler(std::weak_ptr<WKScriptMessageHandler> handler, const std::string& name) {
    // A name stays taken even after its weakly held handler has died, until it is removed.
    if (!handlers_.emplace(name, std::move(handler)).second)
        throw NSException(NSException::invalidArgument, "There is a script message handler \"" + name + "\" already.");
}

std::vector<std::string> WKUserContentController::messageHandlerNames() const {
    std::vector<std::string> names;
    for (const auto& [name, handler] : handlers_) names.push_back(name);
    return names;
}

void WKUserContentController::deliver(const WKScriptMessage& message) {
    const auto found = handlers_.find(message.name);
    // The lock keeps the handler alive through the call; an unknown name or a dead handler drops
    // the message.
    if (const auto handler = found == handlers_.end() ? nullptr : found->second.lock()) handler->didReceiveScriptMessage(*this, message);
}

std::shared_ptr<WKWebsiteDataStore> WKWebsiteDataStore::defaultDataStore() {
    return make<WKWebsiteDataStore>(NSHTTPCookieStorage::webViewCookieStorage());
}

}  // namespace dulm
