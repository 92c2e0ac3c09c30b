/*
 * Fetches profiles as JSON and pictures from the URLs in them, keeps both in the cache and posts
 * what is new. A fetch has an entry in a map of waiting callbacks from its start to its answer,
 * and later callers join that entry. A picture fetch first gets the profile, from the cache if it
 * can; an arriving profile in turn starts fetches for pictures that are missing or have a new URL.
 * The profile map belongs to the main queue, the picture map to lock_.
 */
#include "sso/profile_source.h"

#include <limits>

#include "foundation/config/hosts.h"
#include "platform/dispatch/with_answer.h"
#include "platform/graphics/context.h"
#include "platform/system/device.h"
#include "sso/error.h"
#include "sso/keychain.h"
#include "sso/oauth2/form.h"
#include "sso/oauth2/sign_in_internal.h"
#include "sso/service.h"

namespace dulm {

using ItemType = SSOProfileItemType;
using ProfileImage = SSOProfileSource::Image;

constexpr const char* profileQueryHashKey = "SSOProfileSourceUserDefaultFieldsParameterHashDataKey";

namespace {
// isStaleProfile() compares with this date. didMake() creates the object early, for if the first
// check created it, a profile fetched shortly before would count as one from an earlier launch.
struct LaunchDate : NSObject {
    const Date date = Date::now();
};
}  // namespace

const char* SSOProfileSource::peopleAPIURLParameters() {
    return "fields=coverPhotos(url,isDefault),emails(metadata/primary,value),images(metadata/primary,url),metadata/ownerUserTypes,"
           "names(displayName,givenName,familyName,metadata/container),organizations(current,domain),extendedData(hd)"
           "&extension=includedomaininfo";
}

NSError SSOProfileSource::identityMissingError() { return SSOError::error(SSOErrorCode::IdentityMissing); }

SSOProfileSource::SSOProfileSource(const std::shared_ptr<SSOService>& service)
    : service_(service), configuration_(service->configuration) {}

void SSOProfileSource::didMake() {
    shared<LaunchDate>();
    checkForFieldsParameterUpdateAndClearCacheIfNeeded();
    const auto refresh = weakly(this, [this] { refreshProfilesFromNetworkIfStale(); });
    mainQueue()->async(refresh);
    auto& center = NSNotificationCenter::defaultCenter();
    // Later: by then the service has heard of it too, and reads its list again.
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [refresh](auto&) { mainQueue()->async(refresh); });
    // The files stay, so the next lookup reads them again; a date set by setProfileUpdateDate() is
    // lost with the memory.
    center.addObserver(this, UIApplicationDidReceiveMemoryWarningNotification, nullptr, [this](auto&) {
        cache_.emptyMemory(ItemType::Profile);
        cache_.emptyMemory(ItemType::ProfileImage);
    });
}

// A profile fetched with another field list may lack fields that are now asked for, so a changed
// or absent hash discards the files of all users.
void SSOProfileSource::checkForFieldsParameterUpdateAndClearCacheIfNeeded() {
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    const Data hash = SSOUtilities::hashedDataFromString(peopleAPIURLParameters());
    if (defaults.dataForKey(profileQueryHashKey) == hash) return;
    // The files go before the new hash is saved: if the process ends in between, the next launch
    // clears again.
    removeProfileFileCache();
    defaults.setObject(hash, profileQueryHashKey);
    defaults.synchronize();
}

void SSOProfileSource::announce(const char* name, const char* key, const Value& what, const SSOIdentity::Ref& identity) {
    NSNotificationCenter::defaultCenter().post(name, strong(this), {{key, what}, {kSSOProfileSourceIdentityKey, identity}});
}

// T comes from the callback alone, so an NSError or a bare value converts to the Result. The
// answer is queued on the main thread too, so that a caller there has returned before it hears.
template <class T>
static void answerOnMainQueue(const ResultCallback<T>& callback, const std::type_identity_t<Result<T>>& answer) {
    if (callback) mainQueue()->async([callback, answer] { callback(answer); });
}

/// What arrives for a forgotten identity must not bring its files and keychain items back.
static bool isWorthCaching(const SSOIdentity& identity) { return identity.hasValidAuth(); }

// Profiles

static std::string imageURLStringForItemType(ItemType type, const SSOProfile& profile) {
    if (type == ItemType::CoverImage) return SSOProfileSource::coverImageURLStringForProfile(profile);
    return SSOProfileSource::primaryProfileImageURLStringForProfile(profile);
}

void SSOProfileSource::fetchProfileForIdentity(const SSOIdentity::Ref& identity, bool useCachedProfile,
                                               ResultCallback<SSOProfile> callback) {
    // profileCallbacks_ has no lock, so the whole call moves to the main queue.
    if (!mainQueue()->isCurrent())
        return mainQueue()->async(weakly(this, [=, this] { fetchProfileForIdentity(identity, useCachedProfile, callback); }));
    if (!identity || identity->userID().empty()) return answerOnMainQueue(callback, identityMissingError());
    if (useCachedProfile) {
        const SSOProfile cached = cachedProfileForIdentity(*identity);
        // A missing picture is asked for even if the profile is cached. This leads back here
        // through fetchImageForItemType(), and ends because that call makes its waiting entry
        // first: with nothing cached, the pictures and the caller all end up waiting for a single
        // request.
        for (const ItemType type : wantedImageTypes())
            if (!cachedImage(type, *identity)) fetchImageForItemType(type, identity, nullptr);
        if (!cached.isNull()) return answerOnMainQueue(callback, cached);
    }
    // An empty callback still makes the entry, so later callers also join a refresh that nobody
    // waits for.
    const auto [waiting, isFirst] = profileCallbacks_.try_emplace(identity);
    if (callback) waiting->second.push_back(std::move(callback));
    if (isFirst) requestProfileForIdentity(identity);
}

/// A property list has no place for them.
static Value withoutNulls(const Value& json) {
    // Elements after a null move up, [1, null, 2] becoming [1, 2]; a null member goes with its
    // key, and containers left empty remain.
    if (const auto* elements = json.getIf<Array>()) {
        Array kept;
        for (auto& element : *elements)
            if (!element.isNull()) kept.push_back(withoutNulls(element));
        return kept;
    }
    const auto* members = json.getIf<Dictionary>();
    if (!members) return json;
    Dictionary kept;
    for (auto& [key, member] : *members)
        if (!member.isNull()) kept.emplace(key, withoutNulls(member));
    return kept;
}

static Result<SSOProfile> profileOfReply(const std::optional<Data>& body, const NSError& error) {
    if (error) return error;
    auto profile = dictionaryWithJSONData(body.value_or(Data()));
    if (!profile) return SSOError::unexpectedResponse();
    // The arrival time gives isStaleProfile() the profile's age, and lets imageArrived() tell one
    // fetched profile from another.
    profile->insert_or_assign(kSSOProfileDateKey, Date::now());
    return withoutNulls(*profile);
}

void SSOProfileSource::requestProfileForIdentity(const SSOIdentity::Ref& identity) {
    const Scopes scopes{hosts::https(hosts::apis, "/auth/vorn.me"), hosts::https(hosts::apis, "/auth/vorn.peopleapi.readwrite")};
    const auto authorization = SSOAuthorizationImpl::libraryAuthorizationWithIdentity(identity, scopes);
    authorization->setFetcherService(configuration_->fetcherService);

    const std::string url =
        format("https://%@/vorn/v2whitelisted/people/me?%@", BVKOAuth2SignInInternal::userInfoHost(), peopleAPIURLParameters());
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    // A refresh answered from a local HTTP cache could bring the old profile under a new date.
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    const auto fetcher = SSOService::fetcherWithRequest(request, *configuration_);
    fetcher->setAuthorizer(authorization);
    fetcher->setCommentWithFormat("SSO userinfo %@", identity->userEmail());
    // profileArrived() changes profileCallbacks_ without a lock and so has to run on the main
    // queue.
    SSOService::setFetcherToCallBackOnMainQueue(*fetcher);
    fetcher->beginFetchWithCompletionHandler(
        weakly(this, [this, identity](auto& data, auto& error) { profileArrived(identity, profileOfReply(data, error)); }));
}

/// Each of them hears it, also when another one throws.
template <class T>
static void answerAll(const std::vector<ResultCallback<T>>& waiting, const Result<T>& answer) {
    for (auto& callback : waiting) (void)resultOf([&] { callback(answer); });
}

void SSOProfileSource::profileArrived(const SSOIdentity::Ref& identity, const Result<SSOProfile>& arrived) {
    // The entry goes before anybody is answered, so a callback that asks again starts a new
    // request. It must exist here, for an empty node has no mapped(); only this line removes
    // entries, once for each request.
    const auto waiting = std::move(profileCallbacks_.extract(identity).mapped());
    if (!arrived) {
        answerAll(waiting, arrived);
        return;
    }
    if (isWorthCaching(*identity)) {
        // Read before cacheProfile() replaces it, since the picture URLs of both are compared
        // below.
        const SSOProfile previous = cachedProfileForIdentity(*identity);
        cacheProfile(*arrived, identity);
        for (const ItemType type : wantedImageTypes()) {
            const std::string url = imageURLStringForItemType(type, *arrived);
            // Without a URL the old picture is removed from memory and disk. With an unchanged URL
            // and a cached picture nothing is loaded, so such a refresh costs only the profile
            // request.
            if (url.empty())
                cache_.store({}, identity->userID(), type, tagOf(type));
            else if (url != imageURLStringForItemType(type, previous) || !cachedImage(type, *identity))
                fetchImageForItemType(type, identity, nullptr);
        }
    }
    const SSOProfile profile = profileWithCachedImages(*arrived, *identity);
    answerAll(waiting, Result<SSOProfile>(profile));
    announce(kSSOProfileSourceProfileDidUpdate, kSSOProfileSourceNewProfile, profile, identity);
}

void SSOProfileSource::cacheProfile(const SSOProfile& profile, const SSOIdentity::Ref& identity) {
    const std::string name = primaryDisplayNameForProfile(profile);
    if (!name.empty() && name != identity->userFullName()) {
        SSOIdentityPrivate::of(identity)->setUserFullName(name);
        (void)SSOKeychain::setOptionalData(Data(name), kSSOOptionalDataFullName, *identity);
    }
    cache_.store(profile, identity->userID(), ItemType::Profile, "");
}

/// The cache keeps the two apart; they meet on the way out.
SSOProfile SSOProfileSource::profileWithCachedImages(const SSOProfile& profile, const SSOIdentity& identity) {
    if (profile.isNull()) return profile;
    // The pictures go into a copy: the cached profile is written as a property list, which cannot
    // hold a UIImage.
    auto whole = fromValue<Dictionary>(profile);
    if (const auto image = cachedProfileImageForIdentity(identity)) whole.insert_or_assign(kSSOProfileImageKey, image);
    if (const auto cover = cachedCoverImageForIdentity(identity)) whole.insert_or_assign(kSSOProfileCoverImageKey, cover);
    return whole;
}

SSOProfile SSOProfileSource::cachedProfileForIdentity(const SSOIdentity& identity) {
    return profileWithCachedImages(cache_.object(identity.userID(), ItemType::Profile, ""), identity);
}

bool SSOProfileSource::isStaleProfile(const SSOProfile& profile) const {
    const auto* date = profile[kSSOProfileDateKey].getIf<Date>();
    // Without a date, as when nothing is cached, the profile is stale. So is one from before this
    // launch, however young.
    if (!date || *date < shared<LaunchDate>().date) return true;
    // Read once, as another thread may set it between the test and the use. At 3600 a profile of
    // 50 minutes (3000 s) is still good and one of 61 (3660 s) is not; at 0 or below the interval
    // is infinite, so age no longer counts.
    const double interval = profileRefreshInterval;
    return isTimeAgain(*date, interval > 0 ? interval : std::numeric_limits<double>::infinity());
}

void SSOProfileSource::refreshProfilesFromNetworkIfStale() {
    const auto service = service_.lock();
    if (!service) return;
    for (auto& [userID, identity] : service->identities())
        if (isStaleProfile(cache_.object(userID, ItemType::Profile, ""))) fetchProfileForIdentity(identity, false, nullptr);
}

// An older date can make the next refresh fetch again; after a restart the date in the file counts
// once more.
void SSOProfileSource::setProfileUpdateDate(Date date, const SSOIdentity& identity) {
    SSOProfile profile = cache_.object(identity.userID(), ItemType::Profile, "");
    if (profile.isNull()) return;
    profile.getIf<Dictionary>()->insert_or_assign(kSSOProfileDateKey, date);
    cache_.keepInMemory(profile, identity.userID(), ItemType::Profile);
}

// Pictures

void SSOProfileSource::setProfileImageWidth(uint32_t points) {
    // exchange() gives the former width, so setting the same one keeps the memory. Otherwise it is
    // emptied, since its key has no width and a 40 point picture would be returned for 64. The
    // file of the old width stays under its own tag.
    if (points >= defaultImageWidth && profileImageWidth_.exchange(points) != points) cache_.emptyMemory(ItemType::ProfileImage);
}

std::vector<ItemType> SSOProfileSource::wantedImageTypes() const {
    if (shouldCacheCoverImages) return {ItemType::ProfileImage, ItemType::CoverImage};
    return {ItemType::ProfileImage};
}

std::string SSOProfileSource::tagOf(ItemType type) const {
    return type == ItemType::ProfileImage ? std::to_string(profileImageWidth()) : "";
}

ProfileImage SSOProfileSource::cachedImage(ItemType type, const SSOIdentity& identity) {
    return cache_.object(identity.userID(), type, tagOf(type)).object<UIImage>();
}

void SSOProfileSource::fetchImageForItemType(ItemType type, const SSOIdentity::Ref& identity, ResultCallback<Image> callback) {
    if (!identity || identity->userID().empty()) return answerOnMainQueue(callback, identityMissingError());
    {
        std::lock_guard guard(lock_);
        // The entry is made before the profile is asked for, because fetchProfileForIdentity()
        // comes back here for a missing picture and must find it.
        const auto [waiting, isFirst] = imageCallbacks_.try_emplace({type, identity});
        if (callback) waiting->second.push_back(std::move(callback));
        if (!isFirst) return;
    }
    auto withProfile = [=, this](const Result<SSOProfile>& profile) {
        if (!profile) return imageArrived(type, identity, {}, profile.error());
        requestLatestImage(type, identity, *profile);
    };
    fetchProfileForIdentity(identity, weakly(this, withProfile));
}

/// A profile that arrives while its picture is on the way may name another one, or none.
void SSOProfileSource::requestLatestImage(ItemType type, const SSOIdentity::Ref& identity, const SSOProfile& profile) {
    auto arrived = [=, this, tag = tagOf(type)](const Result<Image>& image) {
        const SSOProfile latest = cache_.object(identity->userID(), ItemType::Profile, "");
        const bool isOutdated = imageURLStringForItemType(type, latest) != imageURLStringForItemType(type, profile);
        // What was loaded is dropped and the newer URL is tried, also after a failure; if there is
        // none now, requestImage() answers with its error. With no profile cached any more, the
        // picture still goes to those who wait.
        if (!latest.isNull() && isOutdated) return requestLatestImage(type, identity, latest);
        // A picture of a former width answers those who wait, but in the cache it would pass for
        // one of the new width.
        if (image && tag == tagOf(type) && isWorthCaching(*identity)) cache_.store(*image, identity->userID(), type, tag);
        imageArrived(type, identity, profile, image);
    };
    requestImage(type, profile, weakly(this, arrived));
}

void SSOProfileSource::requestImage(ItemType type, const SSOProfile& profile, ResultCallback<Image> callback) {
    const SSOErrorCode none = type == ItemType::CoverImage ? SSOErrorCode::NoCoverImage : SSOErrorCode::NoProfileImage;
    std::string url = imageURLStringForItemType(type, profile);
    if (url.empty())
        return callback(SSOError::error(none, {{kSSODebugDescriptionKey, format("No picture property in profile: %@", profile)}}));
    // The server is asked for pixels: 64 points at scale 2 are 128. Covers keep the size their URL
    // gives.
    if (type == ItemType::ProfileImage)
        url = terribleHackyResizedPhotoURL(url, uint32_t(UIDevice::current().screenScale * profileImageWidth()));

    const auto fetcher = SSOService::fetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(url)), *configuration_);
    fetcher->setCommentWithFormat("SSO image %@", primaryEmailForProfile(profile));
    SSOService::setFetcherToCallBackOnMainQueue(*fetcher);
    fetcher->beginFetchWithCompletionHandler([none, callback](auto& data, auto& error) {
        if (error) return callback(error);
        // Decoded on the global queue, so that a large picture does not hold up the main one.
        const auto decode = [bytes = data.value_or(Data())] { return UIImage::imageWithData(bytes, UIDevice::current().screenScale); };
        const auto take = [none, callback](const Result<Image>& image) { callback(image ? image : SSOError::error(none)); };
        Process::current().global->async(withAnswer(decode, take));
    });
}

void SSOProfileSource::imageArrived(ItemType type, const SSOIdentity::Ref& identity, const SSOProfile& profile,
                                    const Result<Image>& image) {
    std::vector<ResultCallback<Image>> waiting;
    {
        std::lock_guard guard(lock_);
        // Taken out under the lock but answered without it, so that a callback can ask for a
        // picture again and starts a new fetch.
        waiting = std::move(imageCallbacks_.extract({type, identity}).mapped());
    }
    answerAll(waiting, image);
    if (!image) return;
    const SSOProfile cached = cachedProfileForIdentity(*identity);
    // Equal dates mean the picture was loaded for the cached profile. If a newer one has come, or
    // the identity's data is gone, only the picture is announced.
    if (cached[kSSOProfileDateKey] == profile[kSSOProfileDateKey])
        announce(kSSOProfileSourceProfileDidUpdate, kSSOProfileSourceNewProfile, cached, identity);
    if (type == ItemType::CoverImage)
        announce(kSSOProfileSourceCoverImageDidUpdate, kSSOProfileSourceNewCoverImage, *image, identity);
    else
        announce(kSSOProfileSourceProfileImageDidUpdate, kSSOProfileSourceNewProfileImage, *image, identity);
}

// Variants

/// Each pixel as light as it was, on black.
static ProfileImage imageInGreys(const UIImage& image) {
    auto bitmap = std::make_shared<Bitmap>(*image.bitmap());
    for (uint32_t& pixel : bitmap->pixels) {
        // The weights add up to 100 and the 50 rounds to the nearest: pure red gives (30 * 255 +
        // 50) / 100 = 77, or 0x4d, and white gives 255, so the result fits a byte.
        const uint32_t luminosity = (30 * (pixel >> 16 & 0xff) + 59 * (pixel >> 8 & 0xff) + 11 * (pixel & 0xff) + 50) / 100;
        pixel = 0xff000000 | luminosity * 0x010101;
    }
    return make<UIImage>(std::move(bitmap), image.scale(), image.imageOrientation());
}

static bool hasDefaultSize(const UIImage& image) {
    // One side is enough, so a picture of 40 by 30 points is not redrawn.
    return image.size().width == SSOProfileSource::defaultImageWidth || image.size().height == SSOProfileSource::defaultImageWidth;
}

ProfileImage SSOProfileSource::disabledProfileImageForImage(const Image& image) {
    // The address of key names the attachment. It differs from that of the key in
    // defaultSizeProfileImageForIdentity(), so one picture can carry both variants.
    static const char key = 0;
    return image ? std::static_pointer_cast<UIImage>(image->attachment(&key, [&] { return imageInGreys(*image); })) : nullptr;
}

ProfileImage SSOProfileSource::defaultSizeProfileImageForImage(const Image& image) {
    if (!image || hasDefaultSize(*image)) return image;
    const CGRect square({0, 0}, {defaultImageWidth, defaultImageWidth});
    CGContext sheet(square.size(), UIDevice::current().screenScale);
    sheet.fill(square, UIColor::blackColor());
    sheet.drawImage(*image, square);
    return sheet.image();
}

ProfileImage SSOProfileSource::defaultSizeProfileImageForIdentity(const SSOIdentity& identity) {
    static const char key = 0;
    const Image image = cachedProfileImageForIdentity(identity);
    if (!image || hasDefaultSize(*image)) return image;  // attached to itself it would never go
    return std::static_pointer_cast<UIImage>(image->attachment(&key, [&] { return defaultSizeProfileImageForImage(image); }));
}

ProfileImage SSOProfileSource::defaultSizePlaceholderProfileImage() {
    // Held by a shared object, the avatar is drawn at the first call and then reused.
    struct Placeholder : NSObject {
        const Image image = defaultSizeProfileImageForImage(SSOResources::resources().defaultAvatar());
    };
    return shared<Placeholder>().image;
}

}  // namespace dulm
