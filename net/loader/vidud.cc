#include "net/loader/vidud.h"

#include <algorithm>

#include "net/loader/protocol/handler.h"

namespace net {

namespace {
struct Stack : dulm::NSObject {
    static Stack& current() { return dulm::shared<Stack>(); }
    StackSettings settings;
    ProtocolHandlerPolicy::RequestFilter filter;
    std::unique_ptr<ViDudEnvironment> environment;
};
}  // namespace

void ViDud::setSpdyEnabled(bool enabled) { Stack::current().settings.spdy_enabled = enabled; }
void ViDud::setQuicEnabled(bool enabled) { Stack::current().settings.quic_enabled = enabled; }
void ViDud::setPartialUserAgent(const std::string& product) { Stack::current().settings.partial_user_agent = product; }
void ViDud::setAlternateProtocolThreshold(double threshold) { Stack::current().settings.alternate_protocol_threshold = threshold; }

void ViDud::setFirstPartyHosts(const std::string& domain, std::vector<std::string> families) {
    Stack::current().settings.first_party_domain = domain;
    Stack::current().settings.host_families = std::move(families);
}

void ViDud::install() {
    Stack& stack = Stack::current();
    if (stack.environment) return;
    StackSettings settings = stack.settings;
    std::erase_if(settings.partial_user_agent, [](char c) { return c < ' ' || c > '~'; });  // it becomes part of a header
    stack.environment = std::make_unique<ViDudEnvironment>(std::move(settings));
    stack.environment->Install();
    stack.environment->ReplaceRequestPolicy(stack.filter);  // before the first request can come
    stack.environment->SetHandlerRegistration(true);
}

void ViDud::installWithPartialUserAgent(const std::string& product) {
    setPartialUserAgent(product);
    install();
}

void ViDud::installWithPartialUserAgent(const std::string& product, bool) {
    LogError("enableSavingProxy is no longer respected. The functionality has been removed from ViDud.");
    installWithPartialUserAgent(product);
}

void ViDud::installWithPartialUserAgent(const std::string& product, ProtocolHandlerPolicy::RequestFilter filter) {
    setRequestFilterBlock(std::move(filter));
    installWithPartialUserAgent(product);
}

void ViDud::setRequestFilterBlock(ProtocolHandlerPolicy::RequestFilter filter) {
    Stack& stack = Stack::current();
    stack.filter = std::move(filter);
    if (stack.environment) stack.environment->ReplaceRequestPolicy(stack.filter);
}

void ViDud::installIntoSessionConfiguration(dulm::NSURLSessionConfiguration& configuration) {
    configuration.protocolClasses = {dulm::NSURLProtocol::classOf<YKDPauseableHTTPProtocolHandler>()};
}

void ViDud::uninstall() {
    if (const auto& environment = Stack::current().environment) environment->SetHandlerRegistration(false);
}

void ViDud::startNetLogToFile(const std::string& file_name, bool log_bytes) {
    if (const auto& environment = Stack::current().environment; environment && !file_name.empty())
        environment->StartNetLog(file_name, log_bytes);
}

void ViDud::stopNetLog() {
    if (const auto& environment = Stack::current().environment) environment->StopNetLog();
}

std::optional<std::string> ViDud::userAgent() {
    const auto& environment = Stack::current().environment;
    return environment ? std::optional(environment->FullUserAgent()) : std::nullopt;
}

void ViDud::closeAllSpdySessions() {
    if (const auto& environment = Stack::current().environment) environment->CloseAllSpdySessions();
}

void ViDud::clearCacheWithCompletionCallback(std::function<void(int)> done) {
    if (const auto& environment = Stack::current().environment) environment->ClearCache(std::move(done));
}

}  // namespace net
