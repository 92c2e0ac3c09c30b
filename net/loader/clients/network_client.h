#pragma once
#include <memory>
#include <string>
#include <typeindex>
#include <vector>

#include "net/url_request/url_request.h"
#include "platform/url/request.h"

namespace net {

/// Hears how one request goes on its way to the phone's loader: at most one response after the redirect or the data's beginning, then data,
/// then one of the two ends. Lives on the network thread.
class YKDNetworkClientProtocol {
public:
    using AuthCallback = std::function<void(bool go_ahead, const std::u16string& user, const std::u16string& password)>;

    virtual ~YKDNetworkClientProtocol() = default;
    virtual void didFailWithNSErrorCode(int64_t system_code, int net_error) = 0;
    virtual void didLoadData(const dulm::Data& data) = 0;
    virtual void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) = 0;
    virtual void wasRedirectedToRequest(const std::shared_ptr<dulm::NSURLRequest>& request, URLRequest* native_request,
                                        const std::shared_ptr<dulm::NSHTTPURLResponse>& redirect_response) = 0;
    virtual void didFinishLoading() = 0;
    virtual void didCreateNativeRequest(URLRequest* request) = 0;  // it may still be changed
    virtual void didRecieveAuthChallenge(const AuthChallengeInfo& challenge, URLRequest* request, const AuthCallback& callback) = 0;
    virtual void cancelAuthRequest() = 0;
    virtual void setUnderlyingClient(std::shared_ptr<YKDNetworkClientProtocol> client) = 0;
};

/// Passes everything on to the next client. Derive from it to change, hold back or add something, and call the base for the rest.
class YKDForwardingNetworkClient : public YKDNetworkClientProtocol {
public:
    void didFailWithNSErrorCode(int64_t system_code, int net_error) override {
        if (underlying_client_) underlying_client_->didFailWithNSErrorCode(system_code, net_error);
    }
    void didLoadData(const dulm::Data& data) override {
        if (underlying_client_) underlying_client_->didLoadData(data);
    }
    void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) override {
        if (underlying_client_) underlying_client_->didReceiveResponse(response);
    }
    void wasRedirectedToRequest(const std::shared_ptr<dulm::NSURLRequest>& request, URLRequest* native_request,
                                const std::shared_ptr<dulm::NSHTTPURLResponse>& redirect_response) override {
        if (underlying_client_) underlying_client_->wasRedirectedToRequest(request, native_request, redirect_response);
    }
    void didFinishLoading() override {
        if (underlying_client_) underlying_client_->didFinishLoading();
    }
    void didCreateNativeRequest(URLRequest* request) override {
        if (underlying_client_) underlying_client_->didCreateNativeRequest(request);
    }
    void didRecieveAuthChallenge(const AuthChallengeInfo& challenge, URLRequest* request, const AuthCallback& callback) override {
        if (underlying_client_) underlying_client_->didRecieveAuthChallenge(challenge, request, callback);
    }
    void cancelAuthRequest() override {
        if (underlying_client_) underlying_client_->cancelAuthRequest();
    }
    void setUnderlyingClient(std::shared_ptr<YKDNetworkClientProtocol> client) override { underlying_client_ = std::move(client); }
    const std::shared_ptr<YKDNetworkClientProtocol>& underlyingClient() const { return underlying_client_; }

private:
    std::shared_ptr<YKDNetworkClientProtocol> underlying_client_;
};

/// A kind of factory, and between which others its clients have to stand. One static object each.
struct ClientFactoryClass {
    const ClientFactoryClass* must_apply_before = nullptr;  // its clients come before those of this one
    const ClientFactoryClass* must_apply_after = nullptr;

    bool OrderedOK() const;  // no order leads round in a circle
};

/// Makes the clients that stand in the way of requests.
class YKDForwardingNetworkClientFactory {
public:
    using Client = std::shared_ptr<YKDNetworkClientProtocol>;

    virtual ~YKDForwardingNetworkClientFactory() = default;
    // Each may be null. The stack asks for the first; the others are for whoever keeps factories of his own.
    virtual Client clientHandlingAnyRequest() { return nullptr; }
    virtual Client clientHandlingRequest(const URLRequest&) { return nullptr; }
    virtual Client clientHandlingResponse(const std::shared_ptr<dulm::NSURLResponse>&, const URLRequest&) { return nullptr; }
    virtual Client clientHandlingRedirect(const URLRequest&, const QURL& /* new_url */, const std::shared_ptr<dulm::NSURLResponse>&) {
        return nullptr;
    }
    virtual std::type_index clientClass() const { return typeid(void); }

    virtual const ClientFactoryClass& factoryClass() const;
    bool requiresOrdering() const { return factoryClass().must_apply_before || factoryClass().must_apply_after; }
    /// Negative when this one's clients come first, positive when the other's do.
    int orderRelativeTo(const YKDForwardingNetworkClientFactory& other) const;
};

/// A new client of one class for every request.
template <class T>
class YKDSimpleNetworkClientFactory : public YKDForwardingNetworkClientFactory {
public:
    Client clientHandlingAnyRequest() override { return std::make_shared<T>(); }
    std::type_index clientClass() const override { return typeid(T); }
};

/// The factories of this process, for the network thread.
void RegisterClientFactory(std::shared_ptr<YKDForwardingNetworkClientFactory> factory);
/// In the order in which their factories were registered; the last one is to hear of a request first.
std::vector<std::shared_ptr<YKDNetworkClientProtocol>> ClientsForAnyRequest();

}  // namespace net
