#pragma once
#include "platform/graphics/image_within.h"
#include "platform/url/session.h"
#include "platform/web/engine/page_trial.h"

namespace dulm {

/// Fetches what a page asks for, within limits for all of it together, and tells once some of it has come. What belongs to another site
/// than the page carries no cookies, and sets none: else any page could act in its reader's accounts. Main queue.
class PageResources : public NSObject, public WebResources, private NSURLSessionDelegate {
public:
    static constexpr size_t most = 300, mostBytes = 64 << 20;

    explicit PageResources(NSURL page) : page_(std::move(page)) {}
    void begin(const std::shared_ptr<NSURLSessionConfiguration>& configuration);
    void end();
    bool areAllThere() const { return !isAnyUnderWay() && !isToldLater_; }

    std::shared_ptr<UIImage> picture(const NSURL& url) override;
    bool isPictureLost(const NSURL& url) override;
    const std::string* styleSheet(const NSURL& url) override;
    std::shared_ptr<KnownResources> known() const;

protected:
    virtual void resourcesCame() = 0;

private:
    struct Resource {
        std::string bytes;
        std::shared_ptr<UIImage> picture;
        bool isThere = false;
    };
    enum Kind { Picture, StyleSheet };
    using Name = std::pair<Kind, std::string>;  // and its address
    Resource* find(Kind kind, const NSURL& url);
    bool isAnyUnderWay() const { return !underWay_.empty() || decoding_ > 0; }
    void decode(const Name& name);
    void tellLater();
    void willPerformHTTPRedirection(const Session&, const Task&, const std::shared_ptr<NSHTTPURLResponse>&,
                                    const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) override;
    void didReceiveData(const Session&, const Task& task, const Data& data) override;
    void didCompleteWithError(const Session&, const Task& task, const NSError& error) override;

    const NSURL page_;
    std::shared_ptr<NSURLSession> session_;
    std::map<Name, Resource> resources_;
    std::map<std::shared_ptr<NSURLSessionTask>, Name> underWay_;
    size_t bytes_ = 0, sheetBytesLeft_ = 4 * WebDocument::mostBytes;
    int decoding_ = 0;
    const QueueRef decoder_ = Queue::serial("pictures of a page");
    std::shared_ptr<size_t> pixelsLeft_ = std::make_shared<size_t>(mostPixelsOfPage);  // on that queue; null after the end
    Duration pause_ = 100ms;                                                           // before it tells again
    bool isToldLater_ = false;
};

}  // namespace dulm
