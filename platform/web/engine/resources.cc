/*
 * Loads the pictures and style sheets of one page while it is being laid out. A layout asks by
 * address and gets null until the answer is in; the first question starts the download. What
 * arrives is collected per task, then made into text at once or into a picture on a second queue,
 * and resourcesCame() is called after a pause so that the page can be laid out again. begin() has
 * to come before the first question, and end() drops whatever is still on its way.
 */
#include "platform/web/engine/resources.h"

#include <cmath>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "platform/base/text.h"
#include "platform/dispatch/with_answer.h"
#include "platform/text/foreign_text.h"

namespace dulm {

constexpr Duration timeForResources = 30s, layoutPause = 100ms, longestLayoutPause = 1600ms;

void PageResources::begin(const std::shared_ptr<NSURLSessionConfiguration>& configuration) {
    configuration->timeoutIntervalForResource = timeForResources;
    // shared_from_this() needs an object that a shared_ptr already owns, so this can't be called
    // from a constructor. The delegate pointer shares that ownership while it points to the
    // private base.
    auto self = std::static_pointer_cast<PageResources>(shared_from_this());
    session_ = make<NSURLSession>(configuration, std::shared_ptr<NSURLSessionDelegate>(self, static_cast<NSURLSessionDelegate*>(this)),
                                  mainQueue());
}

void PageResources::end() {
    // With this empty, a callback that still arrives finds no task and returns. Without
    // pixelsLeft_, pictures waiting on the decoder's queue are skipped.
    underWay_.clear();
    pixelsLeft_ = nullptr;
    if (auto session = std::exchange(session_, nullptr)) session->invalidateAndCancel();
}

/// Whether somebody owns both hosts, and has made both answers: over plain http it may have been anybody.
static bool areOfOneSite(const NSURL& one, const NSURL& other) {
    const auto site = [](const NSURL& url) {
        const std::string host = lowercaseAscii(url.host());
        // Hosts such as "localhost" or a bare IP address have no registrable domain and are
        // compared whole. Over https, a.example.com and b.example.com are of one site; the same
        // host over http is of another.
        const std::string domain = net::GetRegistrableDomainOfHost(host, net::PrivateRegistryFilter::kInclude);
        return std::pair(lowercaseAscii(url.scheme()), domain.empty() ? host : domain);
    };
    return site(one) == site(other);
}

PageResources::Resource* PageResources::find(Kind kind, const NSURL& url) {
    const Name name{kind, url.absoluteString()};
    // Null while it is under way. The pointer stays good later, since a map doesn't move its
    // entries and none is removed.
    if (const auto known = resources_.find(name); known != resources_.end()) return known->second.isThere ? &known->second : nullptr;
    const bool isFetched = equalIgnoringAsciiCase(url.scheme(), "http") || equalIgnoringAsciiCase(url.scheme(), "https") ||
                           equalIgnoringAsciiCase(url.scheme(), "data");
    if (!session_ || resources_.size() >= most) return nullptr;
    // The entry is made before the download starts, so that asking again doesn't fetch twice. An
    // address of another scheme counts as there at once, with nothing in it.
    resources_[name].isThere = !isFetched;
    if (!isFetched) return nullptr;
    const auto request = make<NSMutableURLRequest>(url, timeForResources);
    request->mainDocumentURL = page_;
    request->HTTPShouldHandleCookies = areOfOneSite(page_, url);
    const auto task = session_->dataTaskWithRequest(request);
    underWay_[task] = name;
    task->resume();
    return nullptr;
}

std::shared_ptr<UIImage> PageResources::picture(const NSURL& url) {
    const Resource* resource = find(Picture, url);
    return resource ? resource->picture : nullptr;
}

bool PageResources::isPictureLost(const NSURL& url) {
    // True only once the picture has been dealt with and there is none; while it is awaited, this
    // is false and picture() is null as well.
    const Resource* resource = find(Picture, url);
    return resource && !resource->picture;
}

const std::string* PageResources::styleSheet(const NSURL& url) {
    const Resource* resource = find(StyleSheet, url);
    // A sheet that failed is an empty text, not null, so a layout can tell it from one still
    // awaited.
    return resource ? &resource->bytes : nullptr;
}

std::shared_ptr<KnownResources> PageResources::known() const {
    const auto known = std::make_shared<KnownResources>();
    for (const auto& [name, resource] : resources_) {
        if (name.first == StyleSheet && resource.isThere) known->sheets[name.second] = resource.bytes;
        if (name.first == Picture && resource.isThere) known->pictures[name.second] = resource.picture;
    }
    return known;
}

/// Who leads back to the page's site from elsewhere comes without cookies, too.
void PageResources::willPerformHTTPRedirection(const Session&, const Task&, const std::shared_ptr<NSHTTPURLResponse>&,
                                               const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) {
    const auto next = newRequest->mutableCopy();
    if (!areOfOneSite(page_, next->URL)) next->HTTPShouldHandleCookies = false;
    completion(next);
}

void PageResources::didReceiveData(const Session&, const Task& task, const Data& data) {
    const auto found = underWay_.find(task);
    if (found == underWay_.end()) return;
    bytes_ += data.size();
    // bytes_ counts for the whole page and never falls: past the limit, each further task is
    // cancelled at its next data. Its completion then brings an error, which clears what had come.
    if (bytes_ > mostBytes) return task->cancel();
    resources_[found->second].bytes += data.view();
}

void PageResources::didCompleteWithError(const Session&, const Task& task, const NSError& error) {
    const auto found = underWay_.find(task);
    if (found == underWay_.end()) return;
    // A copy, as erasing the task destroys the name that found points to.
    const Name name = found->second;
    underWay_.erase(found);
    Resource& resource = resources_[name];
    const auto response = task->response();
    // The body of an error page is neither a sheet nor a picture.
    if (error || statusCodeOf(response) >= 400) resource.bytes.clear();
    if (name.first == Picture) return decode(name);
    resource.bytes = textFromWeb(std::string_view(resource.bytes).substr(0, std::min(WebDocument::mostBytes, sheetBytesLeft_)),
                                 response ? response->textEncodingName : "");
    // Converting may make the text longer than the bytes it was cut to, so the subtraction is
    // capped lest the unsigned count wrap around.
    sheetBytesLeft_ -= std::min(sheetBytesLeft_, resource.bytes.size());
    resource.isThere = true;
    tellLater();
}

/// In the same size, a photo with more pixels than the screen only takes longer to draw.
static std::shared_ptr<UIImage> withoutSparePixels(const std::shared_ptr<UIImage>& picture) {
    constexpr double most = 2'000'000;
    const double pixels = picture ? double(picture->bitmap()->pixels.size()) : 0;
    // Pixels grow with the square of the scale: 8 million give the square root of 2/8, which is
    // 0.5.
    return pixels > most ? picture->imageScaledToSize(picture->size(), std::sqrt(most / pixels)) : picture;
}

/// On another thread: a photo takes a while.
void PageResources::decode(const Name& name) {
    ++decoding_;
    const auto decode = [data = Data(std::exchange(resources_[name].bytes, "")), pixelsLeft = std::weak_ptr(pixelsLeft_)] {
        // Null after end(), and then nothing is decoded. The queue is serial, so one picture at a
        // time reads and lowers the count, without a lock.
        const auto left = pixelsLeft.lock();
        const auto picture = left ? withoutSparePixels(imageWithin(*left, data).valueOr(nullptr)) : nullptr;
        if (picture) *left -= std::min(*left, picture->bitmap()->pixels.size());
        return picture;
    };
    decoder_->async(withAnswer(decode, weakly(this, [this, name](const Result<std::shared_ptr<UIImage>>& picture) {
                                   --decoding_;
                                   resources_[name].picture = picture.valueOr(nullptr);
                                   resources_[name].isThere = true;
                                   tellLater();
                               })));
}

/// Many come one after the other, and laying out takes a while: the more often, the rarer, but what comes last isn't waited for.
void PageResources::tellLater() {
    const bool isTold = std::exchange(isToldLater_, true);
    // A pending call is enough while more is to come. Once nothing is, a second, short one is set
    // beside it: with a pause of 1600 ms and the last resource 200 ms into it, the page hears
    // after 300 ms.
    if (isTold && isAnyUnderWay()) return;
    mainQueue()->after(isAnyUnderWay() ? pause_ : layoutPause, weakly(this, [this] {
                           // Whichever call comes first clears the flag, and the other finds it
                           // cleared. It is cleared before resourcesCame(), so that areAllThere()
                           // can already be true in there.
                           if (!std::exchange(isToldLater_, false) || !session_) return;
                           pause_ = std::min(2 * pause_, longestLayoutPause);
                           resourcesCame();
                       }));
}

}  // namespace dulm
