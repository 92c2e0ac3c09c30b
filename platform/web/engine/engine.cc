/*
 * Takes one web view from the wish for a page to the page in sight, with its history, scrolling,
 * scripts, links and forms. A wish waits in asking_ until the client allows it, then becomes
 * load_, is fetched if its text isn't at hand, is tried out and laid out away from the main
 * thread, and is committed into shown_, where it replaces the old page. Answers that come later
 * compare the load they were made for with asking_ or load_ and do nothing when another has taken
 * its place. The client may close the engine from within a call, so client_ and load_ are looked
 * at again between calls. This state belongs to the main queue; background work gets copies or
 * shared pointers and hands its result back there.
 */
#include "platform/web/engine/engine.h"

#include <set>

#include "net/url/percent_escape.h"
#include "net/url/qurl.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/text/foreign_text.h"
#include "platform/ui/keyboard.h"
#include "platform/web/engine/resources.h"

namespace dulm {

constexpr double narrowestPage = 240;  // a view that nobody sees has no width
// The tenth refresh in a row still goes ahead and the eleventh doesn't. The 51st history entry
// pushes out the oldest.
constexpr size_t mostRefreshesInARow = 10, mostPagesInHistory = 50;
// Receiving is counted from the server's response, not from the request. The layout limit covers
// the trial and the real layout together. The last one decides whether a page that a script has
// changed is laid out at once or elsewhere.
constexpr Duration longestRefreshDelay = 60s, longestReceiving = 60s, longestLayout = 30s, longestOnMainThread = 100ms;

// What the system says of a load that was not allowed, or of what is no page.
constexpr const char* webErrorDomain = "WebKitErrorDomain";
// Also stands for an answer that has no content, so that the page in sight simply stays.
constexpr int64_t webErrorFrameLoadInterrupted = 102;

namespace {

/// A decision that is taken once. Who lets it go has said no.
class OnceDecided {
public:
    explicit OnceDecided(WebEngine::Client::Decision decide) : decide_(std::move(decide)) {}
    // A client that drops the handler without calling it would otherwise leave the load waiting
    // for an answer.
    ~OnceDecided() {
        if (decide_) decide_(false);
    }
    void take(bool allowed) {
        if (!decide_) return complain("a web view's decision handler was called twice");
        // The handler is taken out before it is called, so a second call from inside it is noticed
        // and the destructor doesn't add a no to a yes.
        std::exchange(decide_, nullptr)(allowed);
    }

private:
    // Null once the decision has been taken.
    WebEngine::Client::Decision decide_;
};

// Copies of the returned function share one decision, so the silent no comes when the last copy
// has gone, not the first.
WebEngine::Client::Decision once(WebEngine::Client::Decision decide) {
    return [decision = std::make_shared<OnceDecided>(std::move(decide))](bool allowed) { decision->take(allowed); };
}

// Without a "#", find() gives npos and the whole address comes back: "/a#b" becomes "/a", and "/a"
// stays as it is.
std::string withoutFragment(const NSURL& url) {
    const std::string& text = url.absoluteString();
    return text.substr(0, text.find('#'));
}

bool hasScheme(const NSURL& url, std::initializer_list<const char*> schemes) {
    return std::any_of(schemes.begin(), schemes.end(), [&](const char* scheme) { return equalIgnoringAsciiCase(url.scheme(), scheme); });
}

}  // namespace

/// The loads of one page, on the main queue.
class WebEngine::Fetching : public NSObject, public NSURLSessionDelegate {
public:
    // Held weakly, so a running session doesn't keep an engine alive that its owner has let go.
    explicit Fetching(WebEngine& engine) : engine_(strong(&engine)) {}

    // Serves a single load with a session of its own. The session reports on the main queue, so
    // the methods below may touch the engine's state without a lock.
    void begin(const LoadRef& load, const std::shared_ptr<NSURLSessionConfiguration>& configuration) {
        load_ = load;
        session_ = make<NSURLSession>(configuration, std::static_pointer_cast<Fetching>(shared_from_this()), mainQueue());
        load->task = session_->dataTaskWithRequest(load->request);
        load->task->resume();
    }
    const std::shared_ptr<NSURLSession>& session() const { return session_; }
    // The load is forgotten before the session is cancelled. A callback that still arrives, such
    // as the error of the cancelling itself, then finds no engine in engineFor() and changes
    // nothing.
    void end() {
        load_ = nullptr;
        if (session_) session_->invalidateAndCancel();
    }

private:
    /// Null when the task no longer matters.
    std::shared_ptr<WebEngine> engineFor(const Task& task) const {
        // Two things must hold: the task is the one of this fetch, and the engine is still busy
        // with the same load. The second fails as soon as breakOff() has taken load_ away or
        // start() has put another there.
        auto engine = load_ && task == load_->task ? engine_.lock() : nullptr;
        return engine && engine->load_ == load_ ? engine : nullptr;
    }

    void willPerformHTTPRedirection(const Session&, const Task& task, const std::shared_ptr<NSHTTPURLResponse>&,
                                    const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) override {
        const auto engine = engineFor(task);
        // Without a client the engine has been closed, and the redirect isn't followed.
        if (!engine || !engine->client_) return completion(nullptr);
        const auto next = newRequest->mutableCopy();
        const auto load = load_;
        const std::string &from = load->request->URL.absoluteString(), &to = next->URL.absoluteString();
        const size_t place = from.find('#');  // on the page, wherever that has moved
        // A wish for "/a#part" that is sent on to "/b" becomes "/b#part", while "/b#other" keeps
        // its own fragment.
        const bool isKept = place != from.npos && to.find('#') == to.npos && hasScheme(next->URL, {"http", "https"});
        if (isKept) next->URL = NSURL::fromString(to + from.substr(place));
        next->mainDocumentURL = next->URL;
        // The client decides anew on each redirect, since an allowed address may lead to one that
        // isn't. The answer may come much later, so the engine is held weakly and the load
        // compared once more.
        engine->client_->decideOnLoad(next, load->way, once([weak = engine_, load, next, completion](bool allowed) {
                                          const auto alive = weak.lock();
                                          if (!alive || alive->load_ != load) return completion(nullptr);
                                          if (!allowed) {
                                              // The session gets its answer first, because
                                              // failWithPolicy() ends it.
                                              completion(nullptr);
                                              return alive->failWithPolicy(next->URL);
                                          }
                                          // From here on the load has the new address. Its
                                          // initialURL keeps the one that was first asked for,
                                          // which submit() and changeHands() rely on.
                                          load->request = next;
                                          if (alive->client_) alive->client_->didRedirect(load->navigation);
                                          if (alive->client_) alive->client_->didChangeAddressOrTitle();
                                          completion(next);
                                      }));
    }

    void didReceiveResponse(const Session&, const Task& task, const std::shared_ptr<NSURLResponse>& response,
                            const ResponseCompletion& completion) override {
        const auto engine = engineFor(task);
        if (!engine || !engine->client_) return completion(NSURLSessionResponseCancel);
        const auto load = load_;
        // Kept before the client decides, because receive() reads the expected length from it and
        // fetched() the status, the type and the letter set.
        load->response = response;
        // A server that keeps a connection open may never say that it is done. A minute after its
        // response, what has come until then is shown as the beginning of a page.
        mainQueue()->after(longestReceiving, weakly(engine.get(), [engine = engine.get(), waiting = std::weak_ptr(load)] {
                               const auto load = waiting.lock();
                               // Empty bytes mean that nothing has come yet, or that prepare() has
                               // already taken them for a layout. In both cases there is nothing
                               // to hand on, and the second check keeps the same page from being
                               // prepared twice.
                               const bool trickles = load && engine->load_ == load && !load->hasCommitted && !load->bytes.empty();
                               if (trickles) load->endsEarly = true, engine->fetched({});  // the reader gets what has come
                           }));
        engine->client_->decideOnResponse(response, once([weak = engine_, load, completion](bool allowed) {
                                              const auto alive = weak.lock();
                                              const bool goesOn = allowed && alive && alive->load_ == load;
                                              // The session is answered even when the engine has
                                              // gone or has turned to another load; otherwise it
                                              // would go on waiting. Only a no for the current
                                              // load is then reported as a failure.
                                              completion(goesOn ? NSURLSessionResponseAllow : NSURLSessionResponseCancel);
                                              if (!allowed && alive && alive->load_ == load) alive->failWithPolicy(load->request->URL);
                                              if (goesOn && alive->client_) alive->client_->didMakeProgress(0.3);
                                          }));
    }

    void didReceiveData(const Session&, const Task& task, const Data& data) override {
        if (const auto engine = engineFor(task)) engine->receive(data);
    }
    void didCompleteWithError(const Session&, const Task& task, const NSError& error) override {
        if (const auto engine = engineFor(task)) engine->fetched(error);
    }

    const std::weak_ptr<WebEngine> engine_;
    // Null before begin() and after end().
    LoadRef load_;
    std::shared_ptr<NSURLSession> session_;
};

/// The pictures and style sheets of the page.
class WebEngine::Resources : public PageResources {
public:
    Resources(WebEngine& engine, const NSURL& page) : PageResources(page), engine_(strong(&engine)) {}

private:
    void resourcesCame() override {
        const auto engine = engine_.lock();
        // Resources of a page that has been replaced may still report; they must not touch the
        // layout of the next one.
        if (!engine || engine->shown_.resources.get() != this) return;
        // This comes first because it may order a new layout, and finishing has to wait for that.
        engine->showNewResources();
        engine->finishWhenAllIsThere();
    }
    const std::weak_ptr<WebEngine> engine_;
};

// The owner

void WebEngine::didMake() {
    // A trial is kept ready ahead of its use. layOutElsewhere() takes it and makes another when
    // this one is in use.
    idleTrial_ = make<PageTrial>();
    scrollView->setBackgroundColor(UIColor::whiteColor());
    scrollView->alwaysBounceVertical = true;
    scrollView->watchContentOffset(this, [this](CGPoint, CGPoint) { showVisiblePart(); });
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIKeyboardDidShowNotification, nullptr, [this](auto&) { keyboardMoves(UIKeyboard::current().frame().y); });
    // A keyboard whose upper edge is that far down covers nothing, so the inset that was added for
    // it is taken back.
    center.addObserver(this, UIKeyboardWillHideNotification, nullptr, [this](auto&) { keyboardMoves(1e9); });
    // When nobody was signed in before, the former name is empty, and changeHands() hears that the
    // page was a guest's.
    PhoneUser::current().former.watch(this, [this](auto&, const std::string& former) { changeHands(former.empty()); });
}

WebEngine::~WebEngine() {
    // close() first silences everything that could call back; closePage() then hands the layout
    // and the document over to be destroyed elsewhere.
    close();
    closePage();
}

// The client goes first, so nothing that is ended below tells it anything, not even that a load
// was cancelled. The document and the layout stay until closePage().
void WebEngine::close() {
    client_ = nullptr;
    asking_ = load_ = nullptr;
    if (fetching_) fetching_->end();
    for (auto* trial : {&idleTrial_, &trial_, &shown_.nextTrial}) PageTrial::end(*trial);
    if (shown_.resources) shown_.resources->end();
    if (shown_.view) shown_.view->close();
    shown_.view = nullptr;
}

void WebEngine::viewDidLayOut(const CGRect& bounds) {
    // The frame has to be set first, because isOfOtherWidth() measures the scroll view. A new
    // height alone needs no new layout, just another visible part.
    scrollView->setFrame(bounds);
    if (isOfOtherWidth()) layOutAgain();
    showVisiblePart();
}

/// What is being typed stays above the keyboard.
void WebEngine::keyboardMoves(double top) {
    const auto field = std::dynamic_pointer_cast<UIView>(UIResponder::firstResponder());
    const bool isOurs = field && shown_.view && field->isDescendantOfView(shown_.view.get());
    const CGRect place = scrollView->convertRectToView(scrollView->bounds(), nullptr);
    // A view that reaches down to 800 under a keyboard that begins at 500 is covered by 300. A
    // keyboard for a field outside this page counts as 0.
    const double covered = isOurs ? std::max(place.maxY() - top, 0.0) : 0;
    UIEdgeInsets inset = scrollView->contentInset();
    // Just the difference to last time is added, so that what others have put into the inset, such
    // as for a bar, survives: 0 to 300 adds 300, and back to 0 takes 300 away.
    inset.bottom += covered - std::exchange(keyboardInset_, covered);
    scrollView->setContentInset(inset);
    constexpr double besideField = 8;
    // Negative insets enlarge the field's rectangle, here by 8 above and below, so that it doesn't
    // touch the keyboard.
    const UIEdgeInsets around{-besideField, 0, -besideField, 0};
    // There is a field whenever something is covered, since covered stays 0 without one.
    if (covered > 0) scrollView->scrollRectToVisible(field->convertRectToView(field->bounds().insetBy(around), scrollView.get()), true);
}

// From the wish for a page to its end

WebEngine::Navigation WebEngine::load(const std::shared_ptr<NSURLRequest>& request, Way way) {
    // The caller's request is copied and not changed.
    const auto load = std::make_shared<Load>();
    const auto main = request->mutableCopy();
    main->URL = main->URL.withScheme(lowercaseAscii(main->URL.scheme()));  // others judge by it where a link leads
    main->mainDocumentURL = main->URL;
    load->request = main;
    // Kept apart from the request, which a redirect replaces. submit() compares it to notice a
    // form that is sent twice.
    load->sent = main->HTTPBody;
    load->way = way;
    return ask(load);
}

WebEngine::Navigation WebEngine::loadText(const std::string& html, const NSURL& baseURL) {
    const auto load = std::make_shared<Load>();
    load->request = make<NSMutableURLRequest>(baseURL ? baseURL : NSURL::fromString("about:blank"));
    load->html = std::make_shared<const std::string>(html);
    // Marks a text of the application itself, which changeHands() may keep when the user changes.
    // As the load has its html already, start() goes straight to prepare().
    load->isOurs = true;
    return ask(load);
}

// A load made from a history entry, which must exist. It brings along the entry's request and,
// where one was kept, its text, so such a page is shown again without asking the server. The
// entry's number lets enterHistory() return to it and not add another.
WebEngine::LoadRef WebEngine::loadAgain(size_t entry, Way way) const {
    const auto load = std::make_shared<Load>(Load{history_[entry]});
    load->way = way;
    load->entry = entry;
    return load;
}

WebEngine::Navigation WebEngine::reload() {
    if (history_.empty()) return nullptr;
    const auto load = loadAgain(current_, Way::Reload);
    // The request is shared with the history entry, so the cache policy is set on a copy.
    const auto request = load->request->mutableCopy();
    request->cachePolicy = NSURLRequest::ReloadIgnoringLocalCacheData;
    load->request = request;
    return ask(load);
}

bool WebEngine::canGo(int steps) const {
    // Counted with a sign, so that one step back from entry 0 gives -1 and is refused, and doesn't
    // wrap to a huge number.
    const int64_t target = int64_t(current_) + steps;
    return target >= 0 && target < int64_t(history_.size());
}

// current_ doesn't move yet. jump() or enterHistory() does that once the load has been allowed, so
// a refused step leaves the history as it is.
WebEngine::Navigation WebEngine::go(int steps) {
    return canGo(steps) ? ask(loadAgain(size_t(int64_t(current_) + steps), Way::BackForward)) : nullptr;
}

WebEngine::Navigation WebEngine::ask(const LoadRef& load) {
    if (!client_) return nullptr;
    load->navigation = client_->makeNavigation();
    // A load made from a history entry has brought the address that was first asked for, and keeps
    // it.
    if (!load->initialURL) load->initialURL = load->request->URL;
    // A newer wish replaces one that is still undecided, whose answer then no longer matters. The
    // load under way goes on until the new one is allowed.
    asking_ = load;
    // The client is asked on a later turn, so the caller has the returned navigation in hand
    // before the client hears about it.
    mainQueue()->async(weakly(this, [this, load] {
        if (asking_ != load || !client_) return;
        client_->decideOnLoad(load->request, load->way, once([weak = weak(this), load](bool allowed) {
                                  const auto self = weak.lock();
                                  if (!self || self->asking_ != load) return;
                                  // Cleared before the load starts or is dropped. After a no,
                                  // addressInSight() no longer gives the wish's address, which is
                                  // why the client is told to look again.
                                  self->asking_ = nullptr;
                                  if (allowed)
                                      self->start(load);
                                  else if (self->client_)
                                      self->client_->didChangeAddressOrTitle();
                              }));
    }));
    return load->navigation;
}

void WebEngine::start(const LoadRef& load) {
    const bool isJump = staysOnPage(*load);
    const bool isStillToFinish = isJump && load_ && load_->hasCommitted;  // the page's pictures are still to come
    // Only one load can be under way, so the former one is told that it was cancelled. A jump
    // within a committed page is the exception: its pictures go on loading.
    if (load_ && !isStillToFinish) fail(urlError(NSURLErrorCancelled, load_->request->URL, "cancelled"));
    if (!client_) return;
    if (isJump) return jump(*load);
    load_ = load;
    client_->didChangeAddressOrTitle();
    client_->didStart(load->navigation);
    // The client may have closed the engine or asked for another page from within the calls above;
    // this load has then ended already.
    if (load_ != load) return;
    client_->didMakeProgress(0.1);
    if (load_ != load) return;
    if (load->html) return prepare(load->html);
    // An empty text stands for the blank page, with nothing to fetch.
    if (load->request->URL.absoluteString() == "about:blank") return prepare(std::make_shared<const std::string>());
    fetch(load);
}

bool WebEngine::staysOnPage(const Load& load) const {
    if (!shown_.document) return false;
    const Entry& shown = history_[current_];
    // Entries with the same page number were made by jumps within one loaded page, so the step
    // between them needs no load.
    if (load.way == Way::BackForward) return *load.entry != current_ && history_[*load.entry].page == shown.page;
    const std::string& address = load.request->URL.absoluteString();
    // On "/a#x" a link to "/a#y" is a jump, while one to "/a" loads the page again. So does a
    // reload or a form that leads to the same address.
    return load.way == Way::LinkClicked && address.find('#') != address.npos &&
           withoutFragment(load.request->URL) == withoutFragment(shown.url());
}

/// To another place of the page in sight, which keeps what has been typed there.
void WebEngine::jump(const Load& load) {
    // The reader's place is noted before current_ moves away from this entry.
    history_[current_].place = placeInSight();
    if (load.entry) {
        current_ = *load.entry;
        // The reader returns to a place and not to a fragment. Otherwise showLayout() might jump
        // to the fragment again when a new layout comes.
        shown_.jumpedTo.reset();
        scrollTo(shown_.view->layout()->placeOf(history_[current_].place));
        shown_.view->hasJumped();
    } else {
        // A copy of the current entry keeps its page number, by which staysOnPage() later knows
        // that both belong to one loaded page.
        Entry place = history_[current_];
        place.request = load.request;
        place.initialURL = load.initialURL;
        addToHistory(std::move(place));
        scrollToFragment(load.request->URL);
    }
    client_->didChangeAddressOrTitle();
}

void WebEngine::fetch(const LoadRef& load) {
    const NSURL& url = load->request->URL;
    // A data address is taken with Way::Other alone, so neither a link nor a form can lead to one.
    // refreshLater() refuses it for itself.
    const bool isOwn = load->way == Way::Other && hasScheme(url, {"data"});
    if (!isOwn && !hasScheme(url, {"http", "https"})) return fail(urlError(NSURLErrorUnsupportedURL, url, "unsupported URL"));
    if (fetching_) fetching_->end();
    fetching_ = make<Fetching>(*this);
    fetching_->begin(load, client_->configuration());
}

void WebEngine::receive(const Data& data) {
    load_->bytes += data.view();
    const double all = load_->response ? double(load_->response->expectedContentLength) : 0;
    // Receiving takes the progress from 0.3 to 0.7: half of the expected bytes give 0.3 + 0.4 *
    // 0.5 = 0.5. An unknown length stays at 0.5, and more bytes than announced count as complete.
    if (client_) client_->didMakeProgress(all > 0 ? 0.3 + 0.4 * std::min(double(load_->bytes.size()) / all, 1.0) : 0.5);
    // More than 3 MB isn't waited for, and what has come is shown as a beginning. load_ is looked
    // at again because the client may have closed the engine when it heard of the progress.
    if (load_ && load_->bytes.size() > WebDocument::mostBytes) load_->endsEarly = true, fetched({});
}

// Ends the receiving, with an empty error when the bytes are complete, too many or too slow in
// coming. It then turns them into HTML for prepare(), whatever their type was.
void WebEngine::fetched(const NSError& error) {
    const LoadRef load = load_;
    // Nobody here has cancelled it: so the network stack calls a certificate that it doesn't trust.
    const bool isUntrusted = error.domain() == NSURLErrorDomain && error.code() == NSURLErrorCancelled;
    // Fetching::end() forgets its load before it cancels, so this engine's own cancelling doesn't
    // arrive here as an error.
    if (error) return fail(isUntrusted ? urlError(NSURLErrorServerCertificateUntrusted, load->request->URL) : error);
    // Needed also without an error: a page that ends early is still being sent.
    fetching_->end();
    // These two statuses say that there is no content, so the old page stays in sight.
    if (const int64_t status = statusCodeOf(load->response); status == 204 || status == 205) return failWithPolicy(load->request->URL);
    const std::string type = load->response ? lowercaseAscii(load->response->MIMEType) : "";
    const std::string announced = load->response ? load->response->textEncodingName : "";
    load->letterSet = letterSetOfWebText(load->bytes, announced);
    std::string text = textFromWeb(load->bytes, announced);
    const auto show = [this](std::string html) { prepare(std::make_shared<const std::string>(std::move(html))); };
    // A picture becomes a page with a single image, which loads as one of the page's resources.
    // The address is escaped because a quote in it would end the attribute.
    if (type.starts_with("image/")) return show("<img src=\"" + htmlEscaped(load->request->URL.absoluteString()) + "\">");
    const bool isPage = type.empty() || type == "text/html" || type == "application/xhtml+xml" || type == "application/octet-stream";
    if (!isPage && !type.starts_with("text/") && type != "application/json")
        return fail(urlError(NSURLErrorCannotDecodeContentData, load->request->URL, "This kind of file can't be shown here."));
    // Bytes of an unspecified kind count as a page if there is a "<" in them, and otherwise as
    // plain text. JSON and other text types are plain as well.
    const bool isPlain = !isPage || (type == "application/octet-stream" && text.find('<') == text.npos);
    // Escaped, so that a "<" in a plain text is shown and not read as the beginning of an element.
    if (isPlain) text = "<pre style=\"white-space: pre-wrap\">" + htmlEscaped(text) + "</pre>";
    show(load->endsEarly ? std::string(WebDocument::beginningOnly) + text : std::move(text));
}

/// A server's error without a word, or a picture, or a way on would be a white screen.
static bool isEmptyError(int64_t status, WebDocument& document) {
    static const std::set<std::string, std::less<>> saysNothing{"title", "style", "script"};
    const auto saysAnything = [](const WebNode& node) {
        // Text in a title, style or script isn't seen on the page, and neither is mere space. A
        // text that is visited lies below the root, so it has a parent.
        if (node.isText()) return !saysNothing.contains(node.parent->tag) && !withoutExtraSpace(node.text).empty();
        const bool leadsOn = node.tag == "meta" && equalIgnoringAsciiCase(node.attributeOr("http-equiv"), "refresh");
        return leadsOn || node.tag == "img" || node.tag == "svg" || isWebControl(node);
    };
    // A status below 400 is no error, however empty its page may be.
    return status >= 400 && !document.first(saysAnything);
}

static NSError errorOfServer(const NSURL& url, int64_t status) {
    const std::string reason =
        status == 404 || status == 410 ? "The server has no such page." : format("The server has failed (%d).", status);
    return urlError(NSURLErrorBadServerResponse, url, reason);
}

/// The old page stays in use meanwhile.
void WebEngine::prepare(const TextRef& html) {
    const LoadRef load = load_;
    // Frees the memory before the layout, and tells the timer of didReceiveResponse() that nothing
    // is left to take.
    load->bytes.clear();
    // No document is given, so the text is read afresh, and nothing is known yet of the page's
    // resources. They are asked for once it has been committed.
    trial_ = layOutElsewhere(html, nullptr, load->request->URL, std::make_shared<KnownResources>(),
                             [this, load, html](const DocumentRef& document, const std::shared_ptr<WebLayout>& layout) {
                                 if (load_ != load || !client_) return;
                                 const int64_t status = statusCodeOf(load->response);
                                 // Looked at before the layout, because an empty page can be laid
                                 // out well and would then be committed as a blank screen.
                                 if (document && isEmptyError(status, *document)) return fail(errorOfServer(load->request->URL, status));
                                 if (layout) return commit(html, document, layout);
                                 // Reached when not even a layout of the plain text came about, or
                                 // when time ran out.
                                 fail(urlError(NSURLErrorCannotDecodeContentData, load->request->URL, "This page asks for too much."));
                             });
}

/// The new page takes the place of the old one.
void WebEngine::commit(const TextRef& html, const std::shared_ptr<WebDocument>& document, const std::shared_ptr<WebLayout>& layout) {
    const LoadRef load = load_;
    // Place and typed fields belong to the entry that is being left, so both are saved before
    // enterHistory() moves current_.
    if (!history_.empty()) history_[current_].place = placeInSight();
    if (shown_.document) *history_[current_].entered = enteredFields(*shown_.document);
    enterHistory();
    // The answer to a sent form is kept as text. Going back to it or reloading it then sends
    // nothing a second time.
    if (load->request->HTTPMethod != "GET") history_[current_].html = html;
    closePage();
    // Ending the editing in closePage() may have led somebody to close the engine.
    if (!client_) return;
    document->letterSet = load->letterSet;
    // What was typed returns on the way back or forward, but not on a reload. It is put in before
    // the view is made from the document.
    if (load->way == Way::BackForward) enterAgain(*document, *history_[current_].entered);
    chooseOneOfEachGroup(*document);
    shown_ = {.document = document,
              .html = html,
              .layout = layout,
              .resources = make<Resources>(*this, load->request->URL),
              .view = make<WebPageView>(*document, static_cast<WebPageView::Owner&>(*this))};
    history_[current_].title = document->title();
    history_[current_].letterSet = load->letterSet;
    shown_.resources->begin(client_->configuration());
    scrollView->insertSubview(shown_.view, 0);
    showNewResources();
    // The new page begins at the top, also when the address has no fragment and scrollToFragment()
    // does nothing. Otherwise it would inherit the old page's offset.
    scrollTo({0, 0});
    if (load->entry)
        scrollTo(shown_.layout->placeOf(history_[current_].place));
    else
        scrollToFragment(load->request->URL);
    // From now on a failure leaves this page in sight: breakOff() ends its resources and no longer
    // a fetch.
    load->hasCommitted = true;
    scrollView->pageInSight = load->request->URL;
    client_->didMakeProgress(0.8);
    if (client_) client_->didChangeAddressOrTitle();
    // Each of the client's calls may close the engine or begin another load, so both are checked
    // before the next step.
    if (client_ && load_ == load) client_->didCommit(load->navigation);
    if (load_ == load) finishWhenAllIsThere();
}

void WebEngine::closePage() {
    // Taken out of shown_ first, so that whoever calls back while the editing ends finds no view
    // to close a second time.
    if (const auto view = std::exchange(shown_.view, nullptr)) {
        view->endEditing(true);  // somebody may close the engine when the keyboard goes
        view->close();
        view->removeFromSuperview();
    }
    if (shown_.resources) shown_.resources->end();
    PageTrial::end(shown_.nextTrial);
    // shown_ is empty before its parts are destroyed, so what runs from here on sees that there is
    // no page.
    Shown former = std::exchange(shown_, {});
    WebLayout::letGo(std::move(former.layout));  // a large page takes a while to go, too, so it goes elsewhere
    Process::current().background->async([document = std::move(former.document)] {});
}

void WebEngine::enterHistory() {
    if (!shown_.document) history_.clear();  // it may tell what to ask for, but nothing to go back to
    const auto request = load_->request->mutableCopy();
    request->properties.clear();  // a protocol's marks are for one load, and not for the next of that page
    // A load from the history goes back to its entry and adds none. The range is checked because
    // the history may have been cleared since; the load is then added like a new one.
    if (load_->entry && *load_->entry < history_.size()) {
        current_ = *load_->entry;
        if (history_[current_].url() != request->URL) history_[current_].entered = {};  // it was meant for another page
        history_[current_].request = request;
        return;
    }
    const auto* shown = history_.empty() ? nullptr : &history_[current_];
    // A further text of the application for the same address replaces the one in sight, so going
    // back doesn't step through its versions.
    const bool isNextText = shown && load_->html && shown->html && shown->url() == load_->request->URL;
    const bool isLedOn = load_->way == Way::LinkClicked || load_->isRefresh;  // its address may well repeat what was typed
    Entry next{*load_};
    next.request = request;
    next.page = ++pages_;
    // Handed on along links and refreshes that start from an answer to a form. For such pages
    // changeHands() cuts off the query.
    next.answersForm = load_->way == Way::FormSubmitted || (shown && shown->answersForm && isLedOn);
    if (isNextText || load_->isRefresh) history_.resize(current_);  // going back to it would lead here again
    addToHistory(std::move(next));
}

void WebEngine::addToHistory(Entry entry) {
    // Entries ahead of the current one go. The minimum matters when enterHistory() has just
    // dropped the current one: with current_ at 2 two entries are left, min(3, 2) keeps them, and
    // the new one becomes number 2 again.
    history_.resize(std::min(current_ + 1, history_.size()));
    history_.push_back(std::move(entry));
    // With 50 entries the new one makes 51. The oldest goes, and current_ ends at 49.
    if (history_.size() > mostPagesInHistory) history_.erase(history_.begin());
    current_ = history_.size() - 1;
}

void WebEngine::finishWhenAllIsThere() {
    // Three things have to be done: the commit, the resources, and a layout that was ordered for
    // them. Whatever completes one of them calls this method, which then looks at the others.
    if (!load_ || !load_->hasCommitted || !shown_.resources->areAllThere() || shown_.awaited) return;
    mainQueue()->async(weakly(this, [this, load = load_] {
        // Several calls may have queued this before the first one ran. That one clears load_, so
        // the end is told once.
        if (load_ != load || !client_) return;
        load_ = nullptr;
        client_->didMakeProgress(1);
        client_->didFinish(load->navigation);
        refreshLater();
    }));
}

/// A page may ask for another one after a while. Sign-ins that know no scripts lead on like that.
void WebEngine::refreshLater() {
    if (!shown_.document) return;  // it went with its reader
    const WebNode* wish = shown_.document->first(
        [](const WebNode& node) { return node.tag == "meta" && equalIgnoringAsciiCase(node.attributeOr("http-equiv"), "refresh"); });
    const std::string content = wish ? wish->attributeOr("content") : "";
    // Searched in lower case but cut from the original, whose positions are the same. "5;
    // url='/Next'" gives "/Next" below, without the quotes.
    const size_t address = lowercaseAscii(content).find("url=");
    if (address == content.npos) {
        // A page that leads nowhere ends the row, so the count begins anew with the next refresh.
        refreshesInARow_ = 0;
        return;
    }
    const NSURL url = this->url().resolve(trim(content.substr(address + 4), " \t\r\n'\""));
    const Duration delay = std::chrono::seconds(std::max<int64_t>(integerFromText(content), 0));
    // The counting comes last, so a wish that is refused for its address or its delay doesn't
    // count.
    if (!url || hasScheme(url, {"data", "javascript"}) || delay > longestRefreshDelay || ++refreshesInARow_ > mostRefreshesInARow) return;
    mainQueue()->after(delay, weakly(this, [this, url, document = std::weak_ptr(shown_.document)] {
                           // The wish lapses when its page has gone or something else is already
                           // loading.
                           if (document.expired() || isLoading() || !client_) return;
                           load(make<NSMutableURLRequest>(url));
                           // load() has just put this load into asking_, and it isn't looked at
                           // before a later turn, so the mark comes in time for enterHistory().
                           asking_->isRefresh = true;
                       }));
}

// An undecided wish goes without a word. A load under way fails on a later turn, so the client
// isn't called from within stop(), but its fetch ends at once and brings no more bytes.
void WebEngine::stop() {
    asking_ = nullptr;
    if (!load_) return;
    mainQueue()->async(weakly(this, [this, load = load_] {
        if (load_ == load) fail(urlError(NSURLErrorCancelled, load->request->URL, "cancelled"));
    }));
    if (fetching_ && !load_->hasCommitted) fetching_->end();
}

// Needs a load under way. load_ is emptied first, so that whatever is ended here no longer counts
// as current. After the commit the resources are ended instead of the fetch, and the page stays
// without the rest of them.
WebEngine::LoadRef WebEngine::breakOff() {
    const LoadRef load = std::exchange(load_, nullptr);
    if (fetching_ && !load->hasCommitted) fetching_->end();
    PageTrial::end(trial_);
    if (load->hasCommitted) shown_.resources->end();
    return load;
}

void WebEngine::fail(const NSError& error) {
    const LoadRef load = breakOff();
    // changeHands() may have left an entry with no page behind it. When its load fails, nothing
    // remains to go back to or reload.
    if (!shown_.document) history_.clear();
    tellOfFailure(*load, error);
}

void WebEngine::tellOfFailure(const Load& load, const NSError& error) {
    // The client may close the engine in each of these calls, hence the three checks. The last
    // argument of didFail() says whether the page was already in sight.
    if (client_) client_->didMakeProgress(1);
    if (client_) client_->didChangeAddressOrTitle();
    if (client_) client_->didFail(load.navigation, error, load.hasCommitted);
}

void WebEngine::failWithPolicy(const NSURL& url) {
    fail(NSError(webErrorDomain, webErrorFrameLoadInterrupted,
                 {{NSError::localizedDescriptionKey, "Frame load interrupted"},
                  {NSURLErrorFailingURLErrorKey, url.absoluteString()},
                  {NSURLErrorFailingURLStringErrorKey, url.absoluteString()}}));
}

NSURL WebEngine::addressInSight() const {
    // An address that was asked for with Way::Other counts at once, while that of a link or a form
    // counts after the client has allowed it.
    const LoadRef& load = asking_ && asking_->way == Way::Other ? asking_ : load_;
    return load ? load->request->URL : url();
}

/// What somebody has seen, typed and asked for goes with them; what the application itself says stays. The page in sight is asked for anew
/// on a later turn: by then the cookies are the next one's, and a screen that knows better how to ask has the last word.
void WebEngine::changeHands(bool wasGuests) {
    if (!client_ || client_->outlivesPhoneUser()) return;
    // A page that hasn't been committed yet, whether still undecided or already loading.
    const LoadRef coming = asking_ ? asking_ : load_ && !load_->hasCommitted ? load_ : nullptr;
    if (!shown_.document && !coming) return;                                             // or it is about to be asked for anew already
    const bool isAwaited = coming && (!shown_.document || wasGuests || coming->isOurs);  // a guest may have signed in for it
    const bool stays = shown_.document && !isAwaited && history_[current_].isOurs;
    // A load whose pictures are still coming may go on if its page stays. Otherwise it is broken
    // off now, and the client hears of it on the later turn below.
    const LoadRef ended = load_ && !(stays && load_->hasCommitted) ? breakOff() : nullptr;
    asking_ = nullptr;

    Entry next = isAwaited ? Entry{*coming} : history_[current_];
    if (!stays) {
        const bool answersForm = isAwaited ? coming->way == Way::FormSubmitted : next.answersForm;
        // For a page still to come, the address first asked for counts and not where redirects
        // have led, such as to a sign-in.
        const std::string& address = (isAwaited ? next.initialURL : next.url()).absoluteString();
        // An answer to a form loses its query and fragment: "/find?q=words#top" becomes "/find".
        const NSURL url = NSURL::fromString(answersForm ? address.substr(0, address.find_first_of("?#")) : address);  // what was typed
        // A new request with the address alone, so that method, body and headers of the former one
        // don't go along.
        const auto request = make<NSMutableURLRequest>(url);
        request->cachePolicy = NSURLRequest::ReloadIgnoringLocalCacheData;
        // The new entry begins without title, place and typed fields. Its text is kept if it is
        // the application's own.
        next = Entry{{.request = request, .initialURL = url, .html = next.isOurs ? next.html : nullptr, .isOurs = next.isOurs}};
    }
    history_ = {next};
    current_ = 0;
    if (!stays) {
        closePage();
        scrollView->pageInSight = NSURL();
        scrollView->setContentSize({});
        scrollTo({});
    }
    mainQueue()->async(weakly(this, [this, ended] {
        if (ended) tellOfFailure(*ended, urlError(NSURLErrorCancelled, ended->request->URL, "cancelled"));
        if (client_) client_->didChangeAddressOrTitle();
        // When somebody has begun another load by now, or the page has stayed, nothing is asked
        // for anew.
        if (!shown_.document && !isLoading()) reload();
    }));
}

// What shows

/// Large pages take a while, and the phone goes on. What never comes to an end, or breaks the engine, does so in a trial. When not even the
/// text can be read, there is neither document nor layout.
std::shared_ptr<PageTrial> WebEngine::layOutElsewhere(const TextRef& html, const DocumentRef& document, const NSURL& url,
                                                      const std::shared_ptr<KnownResources>& resources, TakeLayout take) {
    const auto trial = idleTrial_ ? std::exchange(idleTrial_, nullptr) : make<PageTrial>();
    // The time limit and the trial's outcome race for one shared answer. Whoever comes first
    // empties it, so take runs at most once, and not at all when the engine has gone.
    const auto done = [weak = weak(this), take = std::make_shared<TakeLayout>(std::move(take))](const DocumentRef& document,
                                                                                                const std::shared_ptr<WebLayout>& layout) {
        const auto self = weak.lock();
        if (const auto once = std::exchange(*take, nullptr); self && once) once(document, layout);
    };
    mainQueue()->after(longestLayout, [done] { done(nullptr, nullptr); });
    // The size is read here, on the main thread, since the block runs on the trial's queue and
    // must not touch views.
    trial->queue->async([=, main = mainQueue(), self = weak(this), view = sizeToFill()] {
        // A document that scripts have changed has no text of its own any more, so it is written
        // out as HTML for the trial.
        const PageTrial::Page page{document ? WebDocument::contentOf(document->root()) : *html, url, view, resources};
        trial->run(page, [=, trial = weak(trial.get())](PageTrial::Outcome outcome) {
            main->async([self, trial = trial.lock()] {
                const auto alive = self.lock();
                if (!alive || !trial) return;
                // The trial has reported and can be used again. If it is still in one of the two
                // slots it becomes the idle one, and the former idle one is ended.
                for (auto* used : {&alive->trial_, &alive->shown_.nextTrial}) {
                    if (*used != trial) continue;
                    PageTrial::end(alive->idleTrial_);
                    alive->idleTrial_ = std::exchange(*used, nullptr);
                }
            });
            if (outcome == PageTrial::NotReadable) return main->async([done] { done(nullptr, nullptr); });
            // The trial has shown that the page can be managed, so the layout that will be shown
            // is now made here, in the background.
            Process::current().background->async([=] {
                const auto read = document ? document : std::make_shared<WebDocument>(*html);
                // A page that could be read but not laid out gets no second attempt. It is shown
                // as plain text, as is one whose layout fails here.
                auto layout = outcome == PageTrial::Readable ? nullptr : WebLayout::make(read, url, view, *resources);
                if (!layout) layout = WebLayout::makePlain(*read, url, view, *resources);
                main->async([done, read, layout] { done(read, layout); });
            });
        });
    });
    return trial;
}

/// What shows stays in use meanwhile, and also when the page now asks for too much. What changes while it is under way is seen afterwards.
void WebEngine::layOutAgain() {
    if (shown_.awaited) return;
    // Not 0 while a layout is under way, so further calls return at once. The number tells its
    // result apart from one that forgetNextLayout() has given up.
    const uint64_t number = shown_.awaited = ++layouts_;
    // The layout reads the document in the background while scripts may change the one in sight,
    // so it gets a copy. The copy's nodes have the same numbers.
    const auto changed = shown_.html ? nullptr : std::make_shared<WebDocument>(*shown_.document);
    shown_.nextTrial =
        layOutElsewhere(shown_.html, changed, url(), shown_.resources->known(),
                        [this, number, width = sizeToFill().width](const DocumentRef& document, const std::shared_ptr<WebLayout>& layout) {
                            const bool counts = shown_.awaited == number;
                            if (counts) shown_.awaited = 0;
                            // A plain layout has another page than the document it was made from,
                            // so it fails this test and doesn't displace the better one in sight.
                            if (counts && layout && layout->page == document) {
                                // The layout was made from a twin of the document in sight, and
                                // from now on belongs to that one.
                                layout->page = shown_.document;
                                shown_.layout = layout;
                                shown_.isLayoutShown = false;
                                showNewResources();
                            } else if (counts && shown_.layout) {
                                // The old layout is marked as made for this width. Otherwise
                                // isOfOtherWidth() would remain true, and the same layout would be
                                // ordered again and again.
                                shown_.layout->viewWidth = width;  // there is no better one for it
                            }
                            finishWhenAllIsThere();
                        });
}

void WebEngine::forgetNextLayout() {
    // A layout that still arrives finds another number than its own and is dropped.
    shown_.awaited = 0;
    PageTrial::end(shown_.nextTrial);
}

/// Without what lies under a bar: a page that fits doesn't scroll.
CGSize WebEngine::sizeToFill() const {
    const UIEdgeInsets& inset = scrollView->contentInset();
    // The bottom inset contains the keyboard's part, which is added back, so that typing doesn't
    // change the page's height: 800 - 50 - 330 + 300 gives 720, as without a keyboard.
    const double height = scrollView->bounds().height - inset.top - inset.bottom + keyboardInset_;
    return {std::max(scrollView->bounds().width, narrowestPage), std::max(height, 1.0)};
}

bool WebEngine::isOfOtherWidth() const { return shown_.view && shown_.layout && shown_.layout->viewWidth != sizeToFill().width; }

void WebEngine::showNewResources() {
    const bool isAnyNew = shown_.layout && shown_.layout->askForMissing(*shown_.resources);
    if (isAnyNew || isOfOtherWidth()) layOutAgain();
    // The layout at hand is shown even when another has just been ordered, so the page isn't blank
    // until that comes.
    showLayout();
}

/// For scripts, and after them: they change a page and look at it at once. Where that would take long, they see it as it was, and where
/// only its text can be shown, that.
const WebLayout* WebEngine::layout() {
    // Null without a document. Otherwise a missing layout is made here, on the main thread, while
    // the caller waits.
    if (shown_.layout || !shown_.document) return shown_.layout.get();
    shown_.layout = WebLayout::make(shown_.document, url(), sizeToFill(), *shown_.resources);
    if (!shown_.layout) shown_.layout = WebLayout::makePlain(*shown_.document, url(), sizeToFill(), *shown_.resources);
    shown_.isLayoutShown = false;
    return shown_.layout.get();
}

void WebEngine::showLayout() {
    if (!shown_.view || !layout()) return;
    if (!shown_.isLayoutShown) {
        // Set before the work below, because scrollTo() calls this method again and would
        // otherwise start it anew.
        shown_.isLayoutShown = true;
        const CGSize size = shown_.layout->size();
        const bool hasTurned = size.width != scrollView->contentSize().width;
        // The offset is still where the last jump ended, so the reader hasn't scrolled since and
        // wants to be at that element.
        const bool mustJumpAgain = shown_.jumpedTo == scrollView->contentOffset();  // what has come above it has moved the place
        // Read before the view gets the new layout, since the mark comes from the layout that the
        // view still shows.
        const WebLayout::Mark place = placeInSight();
        const double top = scrollView->contentOffset().y + scrollView->contentInset().top;
        shown_.view->setFrame({0, 0, std::max(size.width, scrollView->bounds().width), std::max(size.height, scrollView->bounds().height)});
        scrollView->setContentSize(size);
        shown_.view->show(shown_.layout);
        if (mustJumpAgain)
            scrollToFragment(url());
        else if (const CGPoint next = shown_.layout->placeOf(place); std::abs(next.y - top) >= 1)
            scrollTo(next);
        // After a change of width the typed-in field lies elsewhere and may be under the keyboard.
        if (hasTurned) keyboardMoves(UIKeyboard::current().frame().y);
    }
    showVisiblePart();
}

void WebEngine::showVisiblePart() {
    if (shown_.view && shown_.isLayoutShown) shown_.view->showPart(scrollView->bounds());
}

/// What the reader sees first.
WebLayout::Mark WebEngine::placeInSight() const {
    const CGPoint offset = scrollView->contentOffset();
    const WebLayout* layout = shown_.view ? shown_.view->layout() : nullptr;
    // A mark and not a mere offset, so that the same place can be found in another layout. The top
    // inset is added because the reader sees nothing of what lies under the bar.
    return layout ? layout->markAt({offset.x, offset.y + scrollView->contentInset().top}) : WebLayout::Mark();
}

void WebEngine::scrollTo(CGPoint point) {
    // Brings the content size up to date, by which the point is limited below.
    showLayout();
    const CGSize content = scrollView->contentSize(), view = scrollView->bounds().size();
    const UIEdgeInsets& inset = scrollView->contentInset();  // such as bars that lie over the page
    const double right = std::max(content.width - view.width, 0.0), bottom = content.height + inset.bottom - view.height;
    // With content of 2000, a view of 800 and insets of 50 above and 30 below, the offset may lie
    // between -50 and 1230, and point 0 gives -50. A page shorter than the view stays at -50.
    scrollView->setContentOffset(
        {std::clamp(point.x, 0.0, right), std::clamp(point.y - inset.top, -inset.top, std::max(bottom, -inset.top))});
}

/// Where an element of that name begins. An empty one is where what follows it is.
std::optional<CGPoint> WebEngine::placeNamed(const std::string& name) {
    std::vector<CGRect> places;
    bool isFound = false;
    const auto visit = [&](WebNode& node) {
        const bool isNamed = node.attributeOr("id") == name || (node.tag == "a" && node.attributeOr("name") == name);
        isFound = isFound || isNamed;
        // Once the name has been found, the nodes after it are tried until one has a place. A text
        // with words stands for the element around it.
        if (isFound) places = shown_.layout->placesOf(node.isText() && !withoutExtraSpace(node.text).empty() ? *node.parent : node);
        return places.empty();
    };
    // An empty name would match the first element without an id, because a missing attribute reads
    // as empty.
    if (!name.empty() && layout()) WebDocument::visit(shown_.document->root(), visit);
    return places.empty() ? std::nullopt : std::optional(CGPoint{0, places[0].y});
}

void WebEngine::scrollToFragment(const NSURL& url) {
    if (url.absoluteString().find('#') == std::string::npos) return;
    constexpr uint32_t everything = net::kUnescapeSpaces | net::kUnescapeUrlSpecialChars | net::kUnescapeControlChars;
    const std::string written(url.fragment()), name = net::UnescapeURLComponentWithRules(written, everything);
    // The name is tried as written and then unescaped, so "a%20b" finds an id of "a%20b" before
    // one of "a b".
    auto place = placeNamed(written);
    if (!place) place = placeNamed(name);
    // An element named "top" has been looked for before this; without one, the word means the
    // beginning of the page, as does a bare "#".
    if (!place && (name.empty() || equalIgnoringAsciiCase(name, "top"))) place = CGPoint();
    if (!place) return;
    scrollTo(*place);
    // Read back after scrolling, because scrollTo() may have limited the point. showLayout()
    // compares it with the later offset.
    shown_.jumpedTo = scrollView->contentOffset();
    shown_.view->hasJumped();
}

// Scripts

template <class F>
Result<Value> WebEngine::run(F evaluate) {
    // Keeps the engine alive until the end, also when the script leads its owner to let it go.
    const auto self = strong(this);
    if (!shown_.document)
        return NSError(ScriptContext::errorDomain, ScriptContext::Threw, {{NSError::localizedDescriptionKey, "There is no page yet."}});
    // Made when a page's first script runs, and gone with shown_ when the page is closed.
    if (!shown_.scripts) shown_.scripts = std::make_unique<WebScripts>(static_cast<WebScripts::Page&>(*this));
    const auto result = evaluate(*shown_.scripts);
    // However often the script has changed the document, the new layout is ordered once, after it
    // has ended.
    if (std::exchange(shown_.isLayoutOutdated, false)) layOutAgain();
    showLayout();
    if (shown_.view) shown_.view->fieldsDidChange();
    finishWhenAllIsThere();  // it may have waited for a layout that no longer counts
    return result;
}

Result<Value> WebEngine::evaluate(const std::string& script) {
    return run([&](WebScripts& scripts) { return scripts.evaluate(script); });
}
Result<Value> WebEngine::evaluateAsText(const std::string& script) {
    return run([&](WebScripts& scripts) { return scripts.evaluateAsText(script); });
}

void WebEngine::documentDidChange() {
    // The text no longer says what the page is, so layOutAgain() has to start from the document.
    shown_.html = nullptr;
    forgetNextLayout();
    // A layout that took 40 ms is dropped, and layout() makes it anew at the next look. One that
    // took two seconds, or shows just the plain text, stays in use until a new one has been made
    // elsewhere.
    shown_.isLayoutOutdated = shown_.layout && (shown_.layout->page != shown_.document || shown_.layout->took > longestOnMainThread);
    if (!shown_.isLayoutOutdated) shown_.layout = nullptr;
}

std::vector<std::string> WebEngine::messageHandlerNames() const {
    return client_ ? client_->messageHandlerNames() : std::vector<std::string>();
}

void WebEngine::scriptSent(const std::string& handlerName, const Value& body) {
    // On a later turn, so the client doesn't act on the page while the script is still running.
    mainQueue()->async(weakly(this, [this, handlerName, body] {
        if (client_) client_->scriptSent(handlerName, body);
    }));
}

// Links and forms

void WebEngine::press(WebNode& node) {
    if (node.tag == "form")
        submit(node, nullptr);
    else if (shown_.view)
        shown_.view->press(node);
}

/// Its own site may know the page that somebody comes from. Who is sent something learns from which site, for he may take it from his own
/// only.
static void tellWhereFrom(const NSURL& page, NSMutableURLRequest& request) {
    const net::QURL from = net::QURL::FromText(page.absoluteString());
    if (mayShareCredentials(page, request.URL)) request.setValue(from.AsReferrer().SpecOrEmpty(), "Referer");
    // Requests other than GET send something, and they also tell the site in a header of its own.
    if (request.HTTPMethod == "GET") return;
    const std::string site = from.OriginOnly().SpecOrEmpty();
    // A page without a site says "null".
    request.setValue(site.empty() ? "null" : site.substr(0, site.size() - 1), "Origin");  // without the "/" of its first page
}

void WebEngine::follow(WebNode& link) {
    const std::string* reference = link.attribute("href");
    // References count from the layout's base address, which may differ from the page's own.
    // Without an href the target is empty and nothing happens.
    const NSURL target = reference && layout() ? shown_.layout->baseURL().resolve(trim(*reference)) : NSURL();
    if (!target || hasScheme(target, {"javascript"}) || !client_) return;
    const std::string frame = lowercaseAscii(link.attributeOr("target"));
    // A target such as "_blank" or any other frame name asks for a new window; the three names
    // here and an empty one stay in this view.
    const bool wantsNewWindow = !frame.empty() && frame != "_self" && frame != "_top" && frame != "_parent";
    const auto request = make<NSMutableURLRequest>(target);
    tellWhereFrom(url(), *request);
    // For a new window the client is asked first, and the link is followed here if it answers
    // true.
    if (!wantsNewWindow || client_->wantsNewWindow(request, Way::LinkClicked)) load(request, Way::LinkClicked);
}

void WebEngine::pressButton(WebNode& button) {
    // A button element without a type submits its form. Other elements without one get an empty
    // type, which also ends in submit().
    const std::string type = lowercaseAscii(button.attributeOr("type", button.tag == "button" ? "submit" : ""));
    WebNode* form = formOf(*shown_.document, button);
    if (!form || type == "button") return;
    if (type != "reset") return submit(*form, &button);
    resetForm(*shown_.document, *form);
    // The view has to read the fields again, since the reset changed them in the document.
    shown_.view->fieldsDidChange();
}

void WebEngine::pressReturn(WebNode& field) {
    // Return sends the form as if the button that submitterOf() picks had been pressed; a field
    // outside a form does nothing.
    if (const WebNode* form = formOf(*shown_.document, field)) submit(*form, submitterOf(*shown_.document, *form));
}

void WebEngine::submit(const WebNode& form, const WebNode* submitter) {
    const auto request = layout() ? requestOfForm(*shown_.document, form, submitter, url(), shown_.layout->baseURL()) : nullptr;
    if (!request || hasScheme(request->URL, {"javascript"})) return;
    shown_.view->endEditing(true);
    const LoadRef& underWay = asking_ ? asking_ : load_;
    // A second tap while the same form is under way is ignored. The first address is compared
    // because a redirect may have changed the current one, and the body because two forms may go
    // to one address. Once the answer is in sight, the form may be sent again.
    const bool isSentAgain = underWay && underWay->way == Way::FormSubmitted && !underWay->hasCommitted &&
                             underWay->initialURL == request->URL && underWay->sent == request->HTTPBody;
    if (isSentAgain) return;
    tellWhereFrom(url(), *request);
    load(request, Way::FormSubmitted);
}

}  // namespace dulm
