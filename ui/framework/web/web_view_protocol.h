#pragma once
#include "platform/web/ui_web_view.h"
#include "platform/web/wk_web_view.h"
#include "platform_utils/images/resource_loader.h"

namespace dulm {

class JEUWebViewDelegate;

/// A web view of either kind: `JEUWebView` or `JEURestorableWKWebView`. Main thread.
class JEUWebViewProtocol {
public:
    using ScriptHandler = std::function<void(const Value& result, const NSError& error)>;
    virtual ~JEUWebViewProtocol() = default;

    virtual void jeu_reload() = 0;
    virtual void jeu_stopLoading() = 0;
    virtual void jeu_goForward() = 0;
    virtual void jeu_goBack() = 0;
    virtual void jeu_loadRequest(const std::shared_ptr<NSURLRequest>& request) = 0;

    /// Answers once the script has ended. With the newer kind other events of the main thread may come in between.
    virtual std::optional<std::string> bxr_stringByEvaluatingJavaScriptFromString(const std::string& script) = 0;
    /// The older kind answers at once, the newer one on a later turn.
    virtual void jeu_evaluateJavaScript(const std::string& script, ScriptHandler completionHandler = {}) = 0;
    // The same for a script in the program's resources, a file "NAME.js".
    std::optional<std::string> bxr_stringByEvaluatingJavaScriptFromPath(const std::string& name, const std::string& directory,
                                                                        const NSBundle& bundle, VRNResourceLoader& usingLoader);
    void jeu_evaluateJavaScriptFromPath(const std::string& name, const std::string& directory, const NSBundle& bundle,
                                        VRNResourceLoader& usingLoader, ScriptHandler completion = {});

    virtual std::shared_ptr<UIScrollView> jeu_scrollView() const = 0;
    virtual bool jeu_canGoBack() const = 0;
    virtual bool jeu_canGoForward() const = 0;
    virtual std::string jeu_title() = 0;
    virtual NSURL jeu_URL() const = 0;
    virtual NSURL jeu_mainDocumentURL() const = 0;  // empty with the newer kind
    virtual bool jeu_isZoomingEnabled() const = 0;
    virtual void jeu_setZoomingEnabled(bool enabled) = 0;  // the newer kind always zooms
    virtual bool jeu_mediaPlaybackRequiresUserAction() const = 0;
    virtual void jeu_setMediaPlaybackRequiresUserAction(bool requiresAction) = 0;

    virtual std::shared_ptr<JEUWebViewDelegate> jeu_delegate() const = 0;
    virtual void jeu_setDelegate(const std::shared_ptr<JEUWebViewDelegate>& delegate) = 0;  // held weakly
    virtual std::shared_ptr<UIScrollViewDelegate> jeu_scrollViewDelegate() const = 0;
    virtual void jeu_setScrollViewDelegate(const std::shared_ptr<UIScrollViewDelegate>& delegate) = 0;  // held weakly
};

/// Decides on loads and hears how they go, whichever kind of web view it is.
class JEUWebViewDelegate {
public:
    virtual ~JEUWebViewDelegate() = default;
    virtual bool shouldStartLoadWithRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType) {
        return true;
    }
    virtual void jeuWebViewDidStartLoad(JEUWebViewProtocol&) {}
    virtual void jeuWebViewDidFinishLoad(JEUWebViewProtocol&) {}
    virtual void didFailLoadWithError(JEUWebViewProtocol&, const NSError&) {}

    // Only with the newer kind
    virtual bool shouldLoadPageWithResponse(JEUWebViewProtocol&, const std::shared_ptr<NSHTTPURLResponse>& /*null: not by HTTP*/,
                                            bool /*isMainFrame*/) {
        return true;
    }
    virtual bool shouldLoadNewWindowRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>&) { return true; }  // in the same view
};

}  // namespace dulm
