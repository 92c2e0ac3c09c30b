/*
 * Fetches a gallery picture and its thumbnail, and runs both through the same private functions,
 * each with its own Picture record for request, image and fetcher. A fetch looks in memory and
 * then in the cache before it starts a download. The bytes are decoded and scaled in the
 * download's callback, and the result goes to the main queue, where the record is updated, the
 * cache is filled and a notification is sent. Process-wide defaults sit in one shared object. The
 * cached variant differs in the cache it supplies, which the base class leaves null.
 */
#include "platform_utils/images/network_image.h"

#include "platform/dispatch/with_answer.h"
#include "platform/graphics/context.h"
#include "platform/storage/file_manager.h"
#include "platform/system/device.h"
#include "platform/system/notification_queue.h"
#include "platform_utils/images/image_download.h"

namespace dulm {

constexpr int plainHttpPort = 80;
// The archiving constructor and encodeWithCoder must use the same strings. Changing one makes the
// values in existing archives unreachable.
constexpr const char *archivedContextURL = "kVRNNetworkImageContextURLKey", *archivedFullImageURL = "kVRNNetworkImageFullImageURLKey",
                     *archivedThumbnailURL = "kVRNNetworkImageThumbnailURLKey", *archivedIndex = "kVRNNetworkImageIndexKey",
                     *archivedTitle = "kVRNNetworkImageTitleKey", *archivedSubtitle = "kVRNNetworkImageSubtitleKey",
                     *archivedCookieMethod = "kVRNNetworkImageCookieStorageMethodKey";

// What all have in common

namespace {
struct NetworkImageDefaults : NSObject {
    bool forcesSecureLoads = true;
    // Made once and const, because fetcherWithURLRequest compares against this pointer to decide
    // whether the authorizer applies.
    const std::shared_ptr<BVKSessionFetcherService> fallbackService = make<BVKSessionFetcherService>();
    std::shared_ptr<BVKSessionFetcherService> service;
    // Weak, so whoever sets a provider must keep it alive. Once it is gone, defaultCacheProvider
    // falls back to the built-in one.
    std::weak_ptr<VRNCacheProvider> cacheProvider;
};
}  // namespace

bool VRNNetworkImage::forcesSecureImageLoads() { return shared<NetworkImageDefaults>().forcesSecureLoads; }
void VRNNetworkImage::setForcesSecureImageLoads(bool forces) { shared<NetworkImageDefaults>().forcesSecureLoads = forces; }
std::shared_ptr<BVKSessionFetcherService> VRNNetworkImage::fallbackHTTPFetcherService() {
    return shared<NetworkImageDefaults>().fallbackService;
}

std::shared_ptr<BVKSessionFetcherService> VRNNetworkImage::defaultHTTPFetcherService() {
    // Setting a null service therefore brings the fallback back.
    const auto& chosen = shared<NetworkImageDefaults>().service;
    return chosen ? chosen : fallbackHTTPFetcherService();
}

void VRNNetworkImage::setDefaultHTTPFetcherService(std::shared_ptr<BVKSessionFetcherService> service) {
    shared<NetworkImageDefaults>().service = std::move(service);
}

// The size is part of the key because a scaled picture fits only the maximum it was made for. A
// maximum of 100 by 50 ends the key with ";100.000000;50.000000".
std::string VRNNetworkImage::cacheKeyForImageURL(const NSURL& url, CGSize maxSize) {
    return format("%@;%f;%f", url.absoluteString(), maxSize.width, maxSize.height);
}

NSError VRNNetworkImage::imageCreationErrorWithData(const std::optional<Data>& data) {
    return NSError(kVRNNetworkImageErrorDomain, VRNNetworkImageErrorNotAnImage, data ? Dictionary{{"data", *data}} : Dictionary());
}

// A property that is present but false counts the same as an absent one.
static bool mayStayInsecure(const NSURLRequest& request) {
    const auto found = request.properties.find(kVRNNetworkImageAllowInsecureRequest);
    return found != request.properties.end() && found->second.boolean();
}

// Returns the same object when nothing has to change, and a changed copy otherwise, so the
// caller's request is left as it was. A request without a URL becomes null, which fetch later
// reports as VRNNetworkImageErrorNoURL.
VRNNetworkImage::Request VRNNetworkImage::requestWithSecureURLForRequest(const Request& request) {
    if (!request || !forcesSecureImageLoads() || mayStayInsecure(*request)) return request;
    const NSURL& url = request->URL;
    if (!url) return nullptr;
    const bool isHttp = url.scheme().empty() || equalIgnoringAsciiCase(url.scheme(), "http");
    // A missing port counts as 80. A URL with port 8080 keeps its scheme, since a server there
    // can't be expected to answer https as well.
    if (!isHttp || url.port().value_or(plainHttpPort) != plainHttpPort) return request;

    std::string specifier = url.absoluteString().substr(url.scheme().empty() ? 0 : url.scheme().size() + 1);
    if (url.port()) {
        // The search starts at 2 to pass the leading slashes, and min covers a URL that ends right
        // after its port. In "//host:80/a" the port ends at 9 and the colon is at 6, so three
        // characters go and "//host/a" remains. If ":80" stayed, https would be spoken to the
        // plain http port.
        const size_t endOfPort = std::min(specifier.find_first_of("/?#", 2), specifier.size());
        const size_t colon = specifier.rfind(':', endOfPort);
        specifier.erase(colon, endOfPort - colon);
    }
    auto secure = request->mutableCopy();
    secure->URL = NSURL::fromString("https:" + specifier);
    return secure;
}

// Making one

static VRNNetworkImage::Request plainImageRequest(const NSURL& url) { return url ? make<NSMutableURLRequest>(url) : nullptr; }
static NSURL decodedURL(NSKeyedUnarchiver& coder, const char* key) { return NSURL::fromString(coder.decodeObject(key).string()); }

// A value that isn't a string gives no title, so a missing title stays distinct from an empty one.
static VRNNetworkImage::Text decodedTitle(NSKeyedUnarchiver& coder, const char* key) {
    const Value value = coder.decodeObject(key);
    return value.getIf<std::string>() ? std::optional(value.string()) : std::nullopt;
}

VRNNetworkImage::VRNNetworkImage(const Request& fullImage, const Request& thumbnail, NSURL contextURL, int64_t index, Text title,
                                 Text subtitle)
    : contextURL_(std::move(contextURL)), index_(index), title_(std::move(title)), subtitle_(std::move(subtitle)) {
    // The rewriting happens once, here. Cache keys, equality and archives therefore see the
    // rewritten address, and a later setForcesSecureImageLoads doesn't touch existing objects.
    full_.request = requestWithSecureURLForRequest(fullImage);
    thumbnail_.request = requestWithSecureURLForRequest(thumbnail);
}

VRNNetworkImage::VRNNetworkImage(const NSURL& fullImage, const NSURL& thumbnail, NSURL contextURL, int64_t index, Text title, Text subtitle)
    : VRNNetworkImage(plainImageRequest(fullImage), plainImageRequest(thumbnail), std::move(contextURL), index, std::move(title),
                      std::move(subtitle)) {}

VRNNetworkImage::VRNNetworkImage(const NSURL& fullImage, const NSURL& thumbnail, NSURL contextURL,
                                 std::shared_ptr<BVKSessionFetcherService> service, int64_t index)
    : VRNNetworkImage(fullImage, thumbnail, std::move(contextURL), index) {
    fetcherService = std::move(service);
}

VRNNetworkImage::VRNNetworkImage(NSKeyedUnarchiver& coder)
    : VRNNetworkImage(decodedURL(coder, archivedFullImageURL), decodedURL(coder, archivedThumbnailURL),
                      decodedURL(coder, archivedContextURL), coder.decodeObject(archivedIndex).int64(), decodedTitle(coder, archivedTitle),
                      decodedTitle(coder, archivedSubtitle)) {
    // Set afterwards, as the constructor above doesn't take it. The size limits and the other
    // public settings aren't archived and start from their defaults.
    cookieStorageMethod = coder.decodeObject(archivedCookieMethod).int64();
}

void VRNNetworkImage::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(contextURL_.absoluteString(), archivedContextURL);
    coder.encodeObject(int32_t(cookieStorageMethod), archivedCookieMethod);
    coder.encodeObject(fullImageURL().absoluteString(), archivedFullImageURL);
    coder.encodeObject(int32_t(index_), archivedIndex);
    coder.encodeObject(subtitle_, archivedSubtitle);
    coder.encodeObject(thumbnailURL().absoluteString(), archivedThumbnailURL);
    coder.encodeObject(title_, archivedTitle);
}

VRNNetworkImage::~VRNNetworkImage() {
    // A fetcher is set only while a download runs. A decoding step that still finishes later finds
    // its weak pointer empty and does nothing.
    for (const Picture* picture : {&full_, &thumbnail_})
        if (picture->fetcher && !Process::current().isEnding()) picture->fetcher->stopFetching();
}

bool VRNNetworkImage::isEqual(const NSObject& other) const {
    const auto* that = dynamic_cast<const VRNNetworkImage*>(&other);
    // Either class may derive from the other, which keeps the comparison symmetric: a plain
    // picture can equal a cached one, whichever side asks.
    if (!that || !(isa().isKindOf(that->isa()) || that->isa().isKindOf(isa()))) return false;
    return fullImageURL() == that->fullImageURL() && thumbnailURL() == that->thumbnailURL() && contextURL_ == that->contextURL_;
}

// Uses the same three addresses as isEqual and leaves out the class, so equal objects get equal
// hashes. Anything added here must also count there.
size_t VRNNetworkImage::hash() const {
    const auto of = [](const NSURL& url) { return std::hash<std::string>()(url.absoluteString()); };
    return 961 * of(contextURL_) + 31 * of(thumbnailURL()) + of(fullImageURL());
}

// What is there already

static std::shared_ptr<UIImage> imageForScreen(const Data& data) {
    return UIImage::imageWithData(data, UIDevice::current().screenScale).valueOr(nullptr);
}

// Reading can change state: a cache hit stores the image in the record and, for the full picture,
// may fill rawImageData_ too.
std::shared_ptr<UIImage> VRNNetworkImage::imageOf(Picture& picture) {
    if (!picture.image) takeFromCache(picture);
    return picture.image;
}

std::optional<Data> VRNNetworkImage::rawImageData() {
    if (!rawImageData_) takeFromCache(full_);
    return rawImageData_;
}

// An entry is either a finished image or raw bytes, as keep stores them. Without a cache or an
// entry the picture stays as it was.
void VRNNetworkImage::takeFromCache(Picture& picture) {
    const auto cache = imageCache();
    const Value entry = cache ? cache->objectForKey(cacheKeyForImageURL(picture.url(), picture.maxSize)) : Value();
    if (auto image = entry.object<UIImage>()) picture.image = std::move(image);
    const Data* bytes = entry.getIf<Data>();
    // Bytes serve only a picture without a maximum, since they are decoded here without scaling.
    if (!bytes || picture.maxSize != CGSize()) return;
    picture.image = imageForScreen(*bytes);
    if (&picture == &full_) rawImageData_ = *bytes;
}

// Fetching

/// Never enlarged. On any thread.
static std::shared_ptr<UIImage> resampleImage(std::shared_ptr<UIImage> image, CGSize maxSize, bool keepsTransparency) {
    if (maxSize.isEmpty()) return image;
    image = make<UIImage>(image->bitmap(), image->scale());
    const CGSize own = image->size();
    // The smaller ratio keeps the proportions and fits both sides: 400 by 200 into 100 by 100
    // gives 0.25, hence 100 by 50.
    const double ratio = std::min(maxSize.width / own.width, maxSize.height / own.height);
    if (ratio >= 1) return image;
    // Very flat pictures would otherwise lose a side: 1000 by 2 into 100 by 100 gives 0.2 for the
    // height, which truncates to 0 and is raised to 1.
    const CGRect rect(0, 0, std::max(1.0, std::trunc(ratio * own.width)), std::max(1.0, std::trunc(ratio * own.height)));
    CGContext context(rect.size(), image->scale());
    // Without this option, transparent parts of a scaled picture come out black.
    if (!keepsTransparency) context.fill(rect, UIColor::blackColor());
    context.drawImage(*image, rect);
    const auto scaled = context.image();
    return scaled ? scaled : image;
}

// Returns true only when a new download starts. An image at hand or a refused fetch is answered
// with a notification and false.
bool VRNNetworkImage::fetch(Picture& picture) {
    livesOn(mainQueue());
    if (imageOf(picture)) {
        sendNotification(picture.didSucceed);
        return false;
    }
    // No notification here, because the running fetch will send its own.
    if (picture.fetcher) return false;
    const NSURL url = picture.url();
    // hasFailed is never cleared, so after one failure further fetches are refused unless retries
    // are allowed. An image set by hand still works, as it is checked first.
    if (!url || (picture.hasFailed && !allowFetchRetriesForFailures)) {
        sendNotification(picture.didFail, networkImageErrorWithCode(url ? VRNNetworkImageErrorFailedBefore : VRNNetworkImageErrorNoURL));
        return false;
    }
    picture.fetcher = fetcherWithURLRequest(picture.request);
    picture.fetcher->setCommentWithFormat(picture.comment, lastPathComponent(url.path()));
    if (&picture == &thumbnail_ && equalIgnoringAsciiCase(url.scheme(), "data")) picture.fetcher->setAllowLocalhostRequest(true);
    // Holds the object weakly, so a download doesn't keep it alive. The picture is a member of
    // that object and may be touched only after the lock below succeeds. Scale, maximum and
    // transparency are copied now, so decoding needn't read the object's fields.
    const auto decode = [self = weak(this), &picture, main = mainQueue(), scale = UIDevice::current().screenScale,
                         maxSize = picture.maxSize,
                         transparent = allowTransparentResize](const std::optional<Data>& data, const NSError& error) {
        const auto readImage = [&]() -> std::shared_ptr<UIImage> {
            const auto whole = data && !error ? UIImage::imageWithData(*data, scale).valueOr(nullptr) : nullptr;
            return whole ? resampleImage(whole, maxSize, transparent) : nullptr;
        };
        // A failed decoding becomes a null image, so fetchDidFinish still runs and clears the
        // fetcher.
        const auto image = resultOf(readImage).valueOr(nullptr);
        main->async([self, &picture, image, data, error, maxSize] {
            if (const auto alive = self.lock()) alive->fetchDidFinish(picture, image, data, error, maxSize);
        });
    };
    beginImageDownload(picture.fetcher, decode);
    return true;
}

// The request must not be null. The caller has checked for a URL, which a null request doesn't
// have.
std::shared_ptr<BVKSessionFetcher> VRNNetworkImage::fetcherWithURLRequest(const Request& request) const {
    const auto service = fetcherService ? fetcherService : defaultHTTPFetcherService();
    auto fetcher = service->fetcherWithRequest(request);
    if (fetcherService && mayStayInsecure(*request)) fetcher->setAllowedInsecureSchemes({"http"});
    // With a service of its own, or another default service in place, the picture's authorizer is
    // ignored.
    if (!fetcherService && authorizer && service == fallbackHTTPFetcherService()) fetcher->setAuthorizer(authorizer);
    if (cookieStorageMethod != -1) fetcher->setCookieStorageMethod(cookieStorageMethod);
    return fetcher;
}

void VRNNetworkImage::fetchDidFinish(Picture& picture, std::shared_ptr<UIImage> image, const std::optional<Data>& data,
                                     const NSError& error, CGSize maxSize) {
    // Cleared before any notification, so that an observer who asks for a retry isn't turned away
    // by the finished fetcher.
    picture.fetcher = nullptr;
    if (!image) {
        picture.hasFailed = true;
        // Bytes that came but aren't a picture drop an image set in the meantime, while a network
        // error leaves it.
        if (!error) picture.image = nullptr;
        return sendNotification(picture.didFail, error ? error : imageCreationErrorWithData(data));
    }
    // Stored before keep sends the notification, so observers can already read it. The data is
    // present here, because an image is made only from data.
    if (&picture == &full_) rawImageData_ = data;
    keep(picture, std::move(image), *data, maxSize);
}

/// A picture of its own size is kept as its bytes, which take less room.
void VRNNetworkImage::keep(Picture& picture, std::shared_ptr<UIImage> image, const Data& data, CGSize maxSize) {
    // Uses the maximum from the start of the fetch, to which the image was scaled, even if the
    // property has changed since.
    const std::string key = cacheKeyForImageURL(picture.url(), maxSize);
    if (const auto cache = imageCache()) cache->setObject(maxSize == CGSize() ? Value(data) : Value(image), key);
    picture.image = std::move(image);
    sendNotification(picture.didSucceed);
}

void VRNNetworkImage::sendNotification(const char* name, const NSError& error) {
    const Dictionary userInfo = error ? Dictionary{{"error", error}} : Dictionary();
    // Observers run before this returns, so they may hear the result before fetch has returned to
    // its caller.
    if (loadImageImmediately) return NSNotificationCenter::defaultCenter().post(name, strong(this), userInfo);
    postNotificationWhenIdle({name, strong(this), userInfo});
}

// With a cache

std::shared_ptr<VRNCacheProvider> VRNCachedNetworkImage::defaultCacheProvider() {
    if (auto chosen = shared<NetworkImageDefaults>().cacheProvider.lock()) return chosen;
    return strong(&VRNImageCacheProvider::defaultImageCacheProvider());
}

void VRNCachedNetworkImage::setDefaultCacheProvider(std::weak_ptr<VRNCacheProvider> provider) {
    shared<NetworkImageDefaults>().cacheProvider = std::move(provider);
}

// Looks in the default provider's cache, not in one given through setBackingCache. The address
// must be the rewritten one: a picture made from an http URL may be filed under https.
bool VRNCachedNetworkImage::cacheContainsImageWithURL(const NSURL& url, CGSize maxSize) {
    const auto cache = defaultCacheProvider()->cache();
    return cache && !cache->objectForKey(cacheKeyForImageURL(url, maxSize)).isNull();
}

std::shared_ptr<VRNCache> VRNCachedNetworkImage::imageCache() {
    // The first cache found is kept, so a later change of the default provider affects only
    // objects that haven't looked yet.
    if (!backingCache_) backingCache_ = defaultCacheProvider()->cache();
    return backingCache_;
}

}  // namespace dulm
