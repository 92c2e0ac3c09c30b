#include "platform/web/ui_web_view.h"

#include "platform/web/engine/engine.h"

namespace dulm {

class UIWebView::Client : public WebEngine::Client {
public:
    explicit Client(UIWebView& view) : view_(view) {}
    bool outlivesPhoneUser() const override { return view_.outlivesPhoneUser; }

    std::shared_ptr<NSURLSessionConfiguration> configuration() override {
        auto configuration = NSURLSessionConfiguration::defaultSessionConfiguration();
        configuration->HTTPCookieStorage = NSHTTPCookieStorage::sharedHTTPCookieStorage();
        configuration->protocolClasses = NSURLProtocol::registeredClasses();
        return configuration;
    }
    void decideOnLoad(const std::shared_ptr<NSURLRequest>& request, WebEngine::Way way, const Decision& decide) override {
        const auto view = strong(&view_);
        const auto delegate = view->delegate_.lock();
        decide(!delegate || delegate->shouldStartLoadWithRequest(*view, request, UIWebViewNavigationType(way)));
    }
    void didStart(const WebEngine::Navigation&) override { tell(&UIWebViewDelegate::webViewDidStartLoad); }
    void didFinish(const WebEngine::Navigation&) override { tell(&UIWebViewDelegate::webViewDidFinishLoad); }
    void didFail(const WebEngine::Navigation&, const NSError& error, bool) override {
        tell(&UIWebViewDelegate::didFailLoadWithError, error);
    }
    void didMakeProgress(double progress) override { strong(&view_)->estimatedProgress = progress; }
    void didChangeAddressOrTitle() override { tell(&UIWebViewDelegate::webViewDidChangeAddress); }

private:
    template <class... A>
    void tell(void (UIWebViewDelegate::*what)(UIWebView&, const A&...), const A&... arguments) {
        const auto view = strong(&view_);
        if (const auto delegate = view->delegate_.lock()) ((*delegate).*what)(*view, arguments...);
    }
    UIWebView& view_;
};

UIWebView::UIWebView(const CGRect& frame) : UIView(frame), client_(std::make_unique<Client>(*this)), engine_(make<WebEngine>(*client_)) {
    addSubview(engine_->scrollView);
}

UIWebView::~UIWebView() { engine_->close(); }

const std::shared_ptr<UIWebScrollView>& UIWebView::webScrollView() const { return engine_->scrollView; }
void UIWebView::layoutSubviews() { engine_->viewDidLayOut(bounds()); }

void UIWebView::loadRequest(const std::shared_ptr<NSURLRequest>& request) { engine_->load(request); }
void UIWebView::loadHTMLString(const std::string& html, const NSURL& baseURL) { engine_->loadText(html, baseURL); }
void UIWebView::reload() { engine_->reload(); }
void UIWebView::stopLoading() { engine_->stop(); }
bool UIWebView::canGoBack() const { return engine_->canGo(-1); }
bool UIWebView::canGoForward() const { return engine_->canGo(1); }
void UIWebView::goBack() { engine_->go(-1); }
void UIWebView::goForward() { engine_->go(1); }
bool UIWebView::isLoading() const { return engine_->isLoading(); }
std::shared_ptr<NSURLRequest> UIWebView::request() const { return engine_->request(); }

std::optional<std::string> UIWebView::stringByEvaluatingJavaScriptFromString(const std::string& script) {
    const auto result = engine_->evaluateAsText(script);
    return result ? std::optional(result->string()) : std::nullopt;
}

}  // namespace dulm
