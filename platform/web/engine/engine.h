#pragma once
#include "platform/system/phone_user.h"
#include "platform/url/session.h"
#include "platform/web/engine/form.h"
#include "platform/web/engine/page_trial.h"
#include "platform/web/engine/page_view.h"
#include "platform/web/engine/scripts.h"
#include "platform/web/engine/web_scroll_view.h"

namespace dulm {

/// The page inside both kinds of web view: it loads, lays out and draws HTML with its style sheets and pictures, follows links, and sends
/// forms. A page's own scripts don't run (what it has for browsers without scripts shows), it has no frames, plays nothing, and reaches no
/// file. Pages are strangers': their size, nesting, pictures, redirects, and the time that each takes are limited. A `PageTrial` lays each
/// out first, and then another thread, while the phone goes on; only what a script has changed is laid out at once, where that is quick.
///
/// When the phone becomes another's, the page, what has been typed there and the history go at once, and the page is asked for anew. What
/// the application itself has said stays.
///
/// The application's scripts (ECMAScript 5) see a small model of the page:
///
/// - `window`: innerWidth, innerHeight, pageXOffset, pageYOffset, scrollTo, webkit.messageHandlers
/// - `document`: title, URL, location.href, readyState, documentElement, head, body, getElementById, querySelector, querySelectorAll,
///   getElementsByTagName, getElementsByClassName, createElement, createTextNode, createDocumentFragment, elementFromPoint
/// - nodes: nodeType, nodeName, nodeValue, textContent, parentNode, childNodes, firstChild, lastChild, nextSibling, previousSibling,
///   appendChild, insertBefore, removeChild, replaceChild, cloneNode, normalize, contains; texts also data, length and splitText
/// - elements: tagName, id, className, innerHTML, getAttribute, setAttribute, removeAttribute, hasAttribute, style, children,
///   querySelector…, getBoundingClientRect, offsetWidth, offsetHeight, scrollIntoView; src, href, content, name, type, value, checked;
///   click, and submit
///
/// Rectangles count from the top left of what shows, in points. What changes the page shows once the script has ended.
class WebEngine : public NSObject, private WebScripts::Page, private WebPageView::Owner {
public:
    enum class Way { LinkClicked, FormSubmitted, BackForward, Reload, FormResubmitted, Other };  // numbered as web views do
    using Navigation = std::shared_ptr<NSObject>;                                                // stands for one load

    /// Whose page it is. All calls come on a later turn than what they tell of.
    class Client {
    public:
        using Decision = std::function<void(bool allowed)>;  // to be called once, now or later; dropped, it says no
        virtual ~Client() = default;
        virtual bool outlivesPhoneUser() const { return false; }
        virtual Navigation makeNavigation() { return nullptr; }
        virtual std::shared_ptr<NSURLSessionConfiguration> configuration() = 0;  // for the loads of one page
        virtual void decideOnLoad(const std::shared_ptr<NSURLRequest>&, Way, const Decision& decide) = 0;
        virtual bool wantsNewWindow(const std::shared_ptr<NSURLRequest>&, Way) { return true; }  // true: it opens in this one
        virtual void decideOnResponse(const std::shared_ptr<NSURLResponse>&, const Decision& decide) { decide(true); }
        virtual void didStart(const Navigation&) = 0;
        virtual void didRedirect(const Navigation&) {}
        virtual void didCommit(const Navigation&) {}  // the new page takes the place of the old one, without its pictures
        virtual void didFinish(const Navigation&) = 0;
        virtual void didFail(const Navigation&, const NSError&, bool hadCommitted) = 0;
        virtual void didMakeProgress(double /*of 1*/) {}
        virtual void didChangeAddressOrTitle() {}
        virtual void scriptSent(const std::string& /*handlerName*/, const Value& /*body*/) {}
        virtual std::vector<std::string> messageHandlerNames() const { return {}; }
    };

    explicit WebEngine(Client& client) : client_(&client) {}
    ~WebEngine() override;
    void close();  // the client goes
    const std::shared_ptr<UIWebScrollView> scrollView = make<UIWebScrollView>();
    void viewDidLayOut(const CGRect& bounds);

    Navigation load(const std::shared_ptr<NSURLRequest>& request, Way way = Way::Other);
    Navigation loadText(const std::string& html, const NSURL& baseURL);
    Navigation reload();
    Navigation go(int steps);  // through the pages that have been shown; null when there is none
    bool canGo(int steps) const;
    void stop();
    bool isLoading() const { return asking_ || load_; }

    using TextRef = std::shared_ptr<const std::string>;
    /// What brings a page, and brings it back.
    struct Source {
        std::shared_ptr<NSURLRequest> request;
        NSURL initialURL;
        TextRef html;  // of a page that mustn't, or can't, be fetched again
        std::string letterSet;
        bool isOurs = false;  // a text of the application
    };
    struct Entry : Source {
        std::string title;
        uint64_t page = 0;         // places on the same one have the same number
        bool answersForm = false;  // or was reached from an answer
        WebLayout::Mark place;     // where it was left
        Personal<EnteredFields> entered;
        const NSURL& url() const { return request->URL; }
    };
    const std::vector<Entry>& history() const { return history_; }
    size_t current() const { return current_; }  // in the history
    std::shared_ptr<NSURLRequest> request() const { return history_.empty() ? nullptr : history_[current_].request; }
    NSURL addressInSight() const;  // of what is under way, else of what shows
    std::string title() const { return shown_.document ? shown_.document->title() : ""; }

    Result<Value> evaluate(const std::string& script);  // lists and dictionaries as such
    Result<Value> evaluateAsText(const std::string& script);

protected:
    void didMake() override;

private:
    struct Load : Source {
        Way way = Way::Other;
        Navigation navigation;
        std::optional<Data> sent;
        std::optional<size_t> entry;  // where it goes back to
        std::shared_ptr<NSURLSessionTask> task;
        std::shared_ptr<NSURLResponse> response;
        std::string bytes;
        bool isRefresh = false;  // it takes the place of the page that has asked for it
        bool endsEarly = false;  // more would come
        bool hasCommitted = false;
    };
    using LoadRef = std::shared_ptr<Load>;
    class Fetching;
    class Resources;

    /// What shows, and goes with its page.
    struct Shown {
        std::shared_ptr<WebDocument> document;
        TextRef html;                       // of the document; null once a script may have changed that
        std::shared_ptr<WebLayout> layout;  // null when it has to be made anew, at once
        std::shared_ptr<Resources> resources;
        std::shared_ptr<WebPageView> view;
        std::unique_ptr<WebScripts> scripts;
        std::shared_ptr<PageTrial> nextTrial;  // of the next layout
        uint64_t awaited = 0;                  // which layout is under way, and counts
        std::optional<CGPoint> jumpedTo;       // unless the reader has moved on since
        bool isLayoutShown = false, isLayoutOutdated = false;
    };

    void changeHands(bool wasGuests);
    LoadRef loadAgain(size_t entry, Way way) const;
    Navigation ask(const LoadRef& load);
    void start(const LoadRef& load);
    void fetch(const LoadRef& load);
    void receive(const Data& data);
    void fetched(const NSError& error);
    void prepare(const TextRef& html);
    void commit(const TextRef& html, const std::shared_ptr<WebDocument>& document, const std::shared_ptr<WebLayout>& layout);
    void closePage();
    void enterHistory();
    void addToHistory(Entry entry);
    bool staysOnPage(const Load& load) const;
    void jump(const Load& load);
    void finishWhenAllIsThere();
    void refreshLater();
    LoadRef breakOff();
    void fail(const NSError& error);
    void tellOfFailure(const Load& load, const NSError& error);
    void failWithPolicy(const NSURL& url);
    std::optional<CGPoint> placeNamed(const std::string& name);
    void scrollToFragment(const NSURL& url);
    WebLayout::Mark placeInSight() const;
    using DocumentRef = std::shared_ptr<WebDocument>;
    using TakeLayout = std::function<void(const DocumentRef&, const std::shared_ptr<WebLayout>&)>;
    std::shared_ptr<PageTrial> layOutElsewhere(const TextRef& html, const DocumentRef& document, const NSURL& url,
                                               const std::shared_ptr<KnownResources>& resources, TakeLayout take);
    void layOutAgain();
    void forgetNextLayout();
    CGSize sizeToFill() const;
    bool isOfOtherWidth() const;
    void showNewResources();
    void showLayout();
    void showVisiblePart();
    void keyboardMoves(double top);
    template <class F>
    Result<Value> run(F evaluate);

    // For scripts
    WebDocument& document() override { return *shown_.document; }
    const WebLayout* layout() override;
    void documentDidChange() override;
    CGRect visiblePart() const override { return scrollView->bounds(); }
    void scrollTo(CGPoint point) override;
    NSURL url() const override { return request() ? request()->URL : NSURL(); }
    void press(WebNode& node) override;
    std::vector<std::string> messageHandlerNames() const override;
    void scriptSent(const std::string& handlerName, const Value& body) override;

    // For the page's view
    void follow(WebNode& link) override;
    void pressButton(WebNode& button) override;
    void pressReturn(WebNode& field) override;
    void submit(const WebNode& form, const WebNode* submitter);

    Client* client_;
    std::vector<Entry> history_;
    size_t current_ = 0;
    uint64_t pages_ = 0;     // that have been in the history
    LoadRef asking_, load_;  // whether it may begin; that goes on
    std::shared_ptr<Fetching> fetching_;
    size_t refreshesInARow_ = 0;

    std::shared_ptr<PageTrial> idleTrial_, trial_;  // for the next page; of the one under way
    Shown shown_;
    uint64_t layouts_ = 0;  // that were made again
    double keyboardInset_ = 0;
};

}  // namespace dulm
