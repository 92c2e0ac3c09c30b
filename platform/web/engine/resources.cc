#include "platform/web/engine/resources.h"

#include "platform/base/text.h"
#include "platform/text/foreign_text.h"

namespace dulm {

constexpr Duration timeForResources = 30s, layoutPause = 100ms, longestLayoutPause = 1600ms;

void PageResources::begin(const std::shared_ptr<NSURLSessionConfiguration>& configuration) {
    configuration->timeoutIntervalForResource = timeForResources;
    auto self = std::static_pointer_cast<PageResources>(shared_from_this());
    session_ = make<NSURLSession>(configuration, std::shared_ptr<NSURLSessionDelegate>(self, static_cast<NSURLSessionDelegate*>(this)),
                                  mainQueue());
}

void PageResources::end() {
    underWay_.clear();
    if (auto session = std::exchange(session_, nullptr)) session->invalidateAndCancel();
}

PageResources::Resource* PageResources::find(const NSURL& url) {
    const std::string& address = url.absoluteString();
    if (const auto known = resources_.find(address); known != resources_.end()) return known->second.isThere ? &known->second : nullptr;
    const bool isFetched = equalIgnoringAsciiCase(url.scheme(), "http") || equalIgnoringAsciiCase(url.scheme(), "https") ||
                           equalIgnoringAsciiCase(url.scheme(), "data");
    if (!isFetched || !session_ || resources_.size() >= most) return nullptr;
    Resource& resource = resources_[address];
    const auto request = make<NSMutableURLRequest>(url, timeForResources);
    request->mainDocumentURL = page_;
    const auto task = session_->dataTaskWithRequest(request);
    underWay_[task] = &resource;
    task->resume();
    return nullptr;
}

std::shared_ptr<UIImage> PageResources::picture(const NSURL& url) {
    Resource* resource = find(url);
    if (!resource) return nullptr;
    if (!std::exchange(resource->isDecoded, true) && pixels_ < mostPixels) {
        resource->picture = UIImage::imageWithData(Data(resource->bytes)).valueOr(nullptr);
        if (resource->picture) pixels_ += resource->picture->size().width * resource->picture->size().height;
    }
    return resource->picture;
}

const std::string* PageResources::styleSheet(const NSURL& url) {
    Resource* resource = find(url);
    if (!resource) return nullptr;
    if (!std::exchange(resource->isDecoded, true))
        resource->bytes = textFromWeb(std::string_view(resource->bytes).substr(0, WebDocument::mostBytes), resource->letterSet);
    resource->isSheet = true;
    return &resource->bytes;
}

std::shared_ptr<WebResources> PageResources::known() const {
    struct Known : WebResources {
        std::map<std::string, std::shared_ptr<UIImage>> pictures;
        std::map<std::string, std::string> sheets;
        std::shared_ptr<UIImage> picture(const NSURL& url) override {
            const auto found = pictures.find(url.absoluteString());
            return found == pictures.end() ? nullptr : found->second;
        }
        const std::string* styleSheet(const NSURL& url) override {
            const auto found = sheets.find(url.absoluteString());
            return found == sheets.end() ? nullptr : &found->second;
        }
    };
    const auto known = std::make_shared<Known>();
    for (const auto& [address, resource] : resources_) {
        if (resource.isSheet) known->sheets[address] = resource.bytes;
        if (resource.picture) known->pictures[address] = resource.picture;
    }
    return known;
}

void PageResources::didReceiveData(const Session&, const Task& task, const Data& data) {
    const auto found = underWay_.find(task);
    if (found == underWay_.end()) return;
    bytes_ += data.size();
    if (bytes_ > mostBytes) return task->cancel();
    found->second->bytes += data.view();
}

void PageResources::didCompleteWithError(const Session&, const Task& task, const NSError& error) {
    const auto found = underWay_.find(task);
    if (found == underWay_.end()) return;
    Resource& resource = *found->second;
    underWay_.erase(found);
    resource.isThere = true;
    if (const auto response = task->response()) resource.letterSet = response->textEncodingName;
    if (error || statusCodeOf(task->response()) >= 400) resource.bytes.clear();
    tellLater();
}

/// Many come one after the other, and laying out takes a while: the more often, the rarer, but what comes last isn't waited for.
void PageResources::tellLater() {
    const bool isTold = std::exchange(isToldLater_, true);
    if (isTold && !underWay_.empty()) return;
    mainQueue()->after(underWay_.empty() ? layoutPause : pause_, weakly(this, [this] {
                           if (!std::exchange(isToldLater_, false) || !session_) return;
                           pause_ = std::min(2 * pause_, longestLayoutPause);
                           resourcesCame();
                       }));
}

}  // namespace dulm
