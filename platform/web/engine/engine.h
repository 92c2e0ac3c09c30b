#pragma once
#include "platform/url/cookie.h"
#include "platform/web/web_scroll_view.h"

namespace dulm {

/// The page inside both kinds of web view: it loads, lays out and draws HTML with its style sheets and pictures, follows links, and sends
/// forms. A page's own scripts don't run (what it has for browsers without scripts shows), it has no frames, plays nothing, and reaches no
/// file. Pages are strangers': their size, nesting, pictures, redirects, and the time that each takes are limited.
///
/// The application's scripts (ECMAScript 5) see a small model of the page:
///
/// - `window`: innerWidth, innerHeight, pageXOffset, pageYOffset, scrollTo, webkit.messageHandlers
/// - `document`: title, URL, location.href, readyState, documentElement, head, body, getElementById, querySelector, querySelectorAll,
///   getElementsByTagName, getElementsByClassName, createElement, createTextNode, createDocumentFragment, elementFromPoint
/// - nodes: nodeType, nodeName, nodeValue, textContent, parentNode, childNodes, firstChild, lastChild, nextSibling, previousSibling,
///   appendChild, insertBefore, removeChild, replaceChild, cloneNode, normalize, contains; texts also data, length and splitText
/// - elements: tagName, id, className, innerHTML, getAttribute, setAttribute, removeAttribute, hasAttribute, style, children,
/// querySelector…,
///   getBoundingClientRect, offsetWidth, offsetHeight, scrollIntoView; src, href, content, name, type, value, checked; click, and submit
///
/// Rectangles count from the top left of what shows, in points. What changes the page shows once the script has ended.
class WebEngine : public NSObject {
public:
    enum class Way { LinkClicked, FormSubmitted, BackForward, Reload, FormResubmitted, Other };  // numbered as web views do
    using Navigation = std::shared_ptr<NSObject>;                                                // stands for one load

    /// Whose page it is.
    class Client {
    public:
        using Decision = std::function<void(bool allowed)>;  // to be called once, now or later
        virtual ~Client() = default;
        virtual void decideOnLoad(const std::shared_ptr<NSURLRequest>&, Way, const Decision& decide) = 0;
        virtual void wantsNewWindow(const std::shared_ptr<NSURLRequest>&, Way) = 0;
        virtual void decideOnResponse(const std::shared_ptr<NSURLResponse>&, const Decision& decide) { decide(true); }
        virtual void didStart(const Navigation&) = 0;
        virtual void didRedirect(const Navigation&) {}
        virtual void didCommit(const Navigation&) {}  // the new page takes the place of the old one
        virtual void didFinish(const Navigation&) = 0;
        virtual void didFail(const Navigation&, const NSError&, bool /*hadCommitted*/) = 0;
        virtual void didMakeProgress(double /*of 1*/) {}
        virtual void didChangeAddressOrTitle() {}
        virtual void pageIsThere() {}  // its text, without its pictures: the time for scripts
        virtual void scriptSent(const std::string& /*handlerName*/, const Value& /*body*/) {}
        virtual std::vector<std::string> messageHandlerNames() const { return {}; }
    };
};

}  // namespace dulm
