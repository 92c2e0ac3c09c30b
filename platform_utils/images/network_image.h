#pragma once
#include "fetcher/session/fetcher_service.h"
#include "platform/graphics/image.h"
#include "platform/storage/keyed_archive.h"
#include "platform_utils/cache/lru_cache.h"

namespace dulm {

// The sender is the picture; a failure comes with its "error".
inline constexpr const char* kVRNNetworkImageFullImageFetchDidSucceed = "kVRNNetworkImageFullImageFetchDidSucceed";
inline constexpr const char* kVRNNetworkImageFullImageFetchDidFail = "kVRNNetworkImageFullImageFetchDidFail";
inline constexpr const char* kVRNNetworkImageThumbnailFetchDidSucceed = "kVRNNetworkImageThumbnailFetchDidSucceed";
inline constexpr const char* kVRNNetworkImageThumbnailFetchDidFail = "kVRNNetworkImageThumbnailFetchDidFail";

inline constexpr const char* kVRNNetworkImageErrorDomain = "com.quemba.VRNNetworkImage";
enum VRNNetworkImageError : int64_t {
    VRNNetworkImageErrorNotAnImage = -3001,  // with what came, as "data"
    VRNNetworkImageErrorNoURL = -3002,
    VRNNetworkImageErrorFailedBefore = -3003,
};

/// A request with this property keeps plain http.
inline constexpr const char* kVRNNetworkImageAllowInsecureRequest = "kVRNNetworkImageAllowInsecureRequest";

/// A picture that a gallery can show.
class VRNViewableImage {
public:
    virtual ~VRNViewableImage() = default;
    virtual std::shared_ptr<UIImage> thumbnail() = 0;  // null until it has come
    virtual std::shared_ptr<UIImage> fullImage() = 0;
    virtual std::optional<Data> rawImageData() = 0;  // of the full picture
    virtual bool fetchThumbnail() = 0;               // whether a fetch has begun
    virtual bool fetchFullImage() = 0;
    virtual std::optional<std::string> title() const = 0;
    virtual std::optional<std::string> subtitle() const = 0;
    virtual NSURL contextURL() const = 0;  // the page that it belongs to
    virtual int64_t index() const = 0;     // its place in the gallery
};

class VRNCacheProvider {
public:
    virtual ~VRNCacheProvider() = default;
    virtual std::shared_ptr<VRNCache> cache() = 0;
    virtual void setCache(std::shared_ptr<VRNCache> cache) = 0;
};

/// A picture on the network, with its thumbnail. Each is fetched when somebody asks, and a notification tells how it went: also when it
/// was there already or can't be fetched, but not twice for one fetch. Releasing the object stops its fetches. Lives on the main thread.
class VRNNetworkImage : public NSObject, public VRNViewableImage, public NSCoding {
public:
    using Request = std::shared_ptr<NSURLRequest>;
    using Text = std::optional<std::string>;

    static bool forcesSecureImageLoads();  // at first it does: http becomes https, unless it names another port than 80
    static void setForcesSecureImageLoads(bool forces);
    static Request requestWithSecureURLForRequest(const Request& request);
    static std::shared_ptr<BVKSessionFetcherService> fallbackHTTPFetcherService();
    static std::shared_ptr<BVKSessionFetcherService> defaultHTTPFetcherService();  // that one, until another is set
    static void setDefaultHTTPFetcherService(std::shared_ptr<BVKSessionFetcherService> service);
    static std::string cacheKeyForImageURL(const NSURL& url, CGSize maxSize);
    static NSError networkImageErrorWithCode(int64_t code) { return NSError(kVRNNetworkImageErrorDomain, code); }
    static NSError imageCreationErrorWithData(const std::optional<Data>& data);

    VRNNetworkImage(const Request& fullImage, const Request& thumbnail, NSURL contextURL = {}, int64_t index = 0, Text title = {},
                    Text subtitle = {});
    VRNNetworkImage(const NSURL& fullImage, const NSURL& thumbnail, NSURL contextURL = {}, int64_t index = 0, Text title = {},
                    Text subtitle = {});
    VRNNetworkImage(const NSURL& fullImage, const NSURL& thumbnail, NSURL contextURL, std::shared_ptr<BVKSessionFetcherService> service,
                    int64_t index);
    explicit VRNNetworkImage(NSKeyedUnarchiver& coder);  // with plain requests for its addresses
    ~VRNNetworkImage() override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    virtual std::shared_ptr<VRNNetworkImage> copy() const { return copyAs<VRNNetworkImage>(); }  // addresses, index and titles
    bool isEqual(const NSObject& other) const override;                                          // by the three addresses
    size_t hash() const override;

    const Request& fullImageURLRequest() const { return full_.request; }
    const Request& thumbnailURLRequest() const { return thumbnail_.request; }
    NSURL fullImageURL() const { return full_.url(); }
    NSURL thumbnailURL() const { return thumbnail_.url(); }
    NSURL contextURL() const override { return contextURL_; }
    Text title() const override { return title_; }
    Text subtitle() const override { return subtitle_; }
    int64_t index() const override { return index_; }
    void setIndex(int64_t index) { index_ = index; }

    std::shared_ptr<UIImage> fullImage() override { return imageOf(full_); }
    std::shared_ptr<UIImage> thumbnail() override { return imageOf(thumbnail_); }
    std::optional<Data> rawImageData() override;
    void setFullImage(std::shared_ptr<UIImage> image) { full_.image = std::move(image); }
    void setThumbnail(std::shared_ptr<UIImage> image) { thumbnail_.image = std::move(image); }
    void setRawImageData(std::optional<Data> data) { rawImageData_ = std::move(data); }
    bool fetchFullImage() override { return fetch(full_); }
    bool fetchThumbnail() override { return fetch(thumbnail_); }

    std::shared_ptr<BVKSessionFetcherService> fetcherService;     // null: the default one
    std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer;  // counts only with the fallback service
    int64_t cookieStorageMethod = -1;                             // -1: as the service has it
    CGSize maxFullimageSize, maxThumbnailSize;                    // points; a larger picture is scaled down. Zero: as it comes
    bool loadImageImmediately = false;                            // else notifications wait until the loop is idle
    bool allowFetchRetriesForFailures = false;
    bool allowTransparentResize = false;

protected:
    virtual std::shared_ptr<VRNCache> imageCache() { return nullptr; }
    template <class T>
    std::shared_ptr<T> copyAs() const {
        return make<T>(fullImageURL(), thumbnailURL(), contextURL_, index_, title_, subtitle_);
    }

private:
    struct Picture {
        const char *comment, *didSucceed, *didFail;
        const CGSize& maxSize;
        Request request = {};
        std::shared_ptr<UIImage> image = {};
        std::shared_ptr<BVKSessionFetcher> fetcher = {};  // while it runs
        bool hasFailed = false;
        NSURL url() const { return request ? request->URL : NSURL(); }
    };
    std::shared_ptr<UIImage> imageOf(Picture& picture);
    void takeFromCache(Picture& picture);
    bool fetch(Picture& picture);
    std::shared_ptr<BVKSessionFetcher> fetcherWithURLRequest(const Request& request) const;
    void fetchDidFinish(Picture& picture, std::shared_ptr<UIImage> image, const std::optional<Data>& data, const NSError& error,
                        CGSize maxSize);
    void keep(Picture& picture, std::shared_ptr<UIImage> image, const Data& data, CGSize maxSize);
    void sendNotification(const char* name, const NSError& error = {});

    Picture full_{"image: %@", kVRNNetworkImageFullImageFetchDidSucceed, kVRNNetworkImageFullImageFetchDidFail, maxFullimageSize};
    Picture thumbnail_{"thumbnail: %@", kVRNNetworkImageThumbnailFetchDidSucceed, kVRNNetworkImageThumbnailFetchDidFail, maxThumbnailSize};
    std::optional<Data> rawImageData_;
    const NSURL contextURL_;
    int64_t index_;
    const Text title_, subtitle_;
};

/// The process's cache of the last 40 network pictures. It is never replaced.
class VRNImageCacheProvider : public NSObject, public VRNCacheProvider {
public:
    static VRNImageCacheProvider& defaultImageCacheProvider() { return shared<VRNImageCacheProvider>(); }
    std::shared_ptr<VRNCache> cache() override { return cache_; }
    void setCache(std::shared_ptr<VRNCache>) override {}

private:
    const std::shared_ptr<VRNCache> cache_ = make<VRNLRUCache>();
};

/// One that keeps its pictures in memory, where the next object with the same address and size finds them at once.
class VRNCachedNetworkImage : public VRNNetworkImage {
public:
    static std::shared_ptr<VRNCacheProvider> defaultCacheProvider();  // the one above, unless another is set and alive
    static void setDefaultCacheProvider(std::weak_ptr<VRNCacheProvider> provider);
    static bool cacheContainsImageWithURL(const NSURL& url, CGSize maxSize);

    using VRNNetworkImage::VRNNetworkImage;
    std::shared_ptr<VRNNetworkImage> copy() const override { return copyAs<VRNCachedNetworkImage>(); }
    void setBackingCache(std::shared_ptr<VRNCache> cache) { backingCache_ = std::move(cache); }

protected:
    std::shared_ptr<VRNCache> imageCache() override;

private:
    std::shared_ptr<VRNCache> backingCache_;
};

}  // namespace dulm
