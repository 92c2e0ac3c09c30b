#pragma once
#include "sso/configuration.h"
#include "sso/identity.h"
#include "sso/oauth2/errors.h"
#include "sso/profile_cache.h"

namespace dulm {

class SSOService;

// Notifications, posted on the main thread with the source as sender. Each has the identity, and what is new under its own key.
inline constexpr const char* kSSOProfileSourceIdentityKey = "kSSOProfileSourceIdentityKey";
inline constexpr const char* kSSOProfileSourceProfileDidUpdate = "kSSOProfileSourceProfileDidUpdate";
inline constexpr const char* kSSOProfileSourceNewProfile = "kSSOProfileSourceNewProfile";
inline constexpr const char* kSSOProfileSourceProfileImageDidUpdate = "kSSOProfileSourceProfileImageDidUpdate";
inline constexpr const char* kSSOProfileSourceNewProfileImage = "kSSOProfileSourceNewProfileImage";
inline constexpr const char* kSSOProfileSourceCoverImageDidUpdate = "kSSOProfileSourceCoverImageDidUpdate";
inline constexpr const char* kSSOProfileSourceNewCoverImage = "kSSOProfileSourceNewCoverImage";

/// Gives each identity a name and a face. What it has once fetched is there at once, also after a restart; it is fetched again once a
/// launch, and then when the application comes to the front and it has grown old. Whoever asks while a fetch runs waits for that one.
///
/// May be asked on any thread. Callbacks may be empty; they come later, on the main queue.
class SSOProfileSource : public NSObject, public SSOProfileReader {
public:
    using Image = std::shared_ptr<UIImage>;
    static constexpr uint32_t defaultImageWidth = 40;  // points

    explicit SSOProfileSource(const std::shared_ptr<SSOService>& service);

    std::atomic<double> profileRefreshInterval = 3600;  // seconds; 0: once a launch is enough
    std::atomic<bool> shouldCacheCoverImages = true;
    uint32_t profileImageWidth() const { return profileImageWidth_; }
    void setProfileImageWidth(uint32_t points);  // not below the default

    void fetchProfileForIdentity(const SSOIdentity::Ref& identity, bool useCachedProfile, ResultCallback<SSOProfile> callback);
    void fetchProfileForIdentity(const SSOIdentity::Ref& identity, ResultCallback<SSOProfile> callback) {
        fetchProfileForIdentity(identity, true, std::move(callback));
    }
    void fetchImageForItemType(SSOProfileItemType type, const SSOIdentity::Ref& identity, ResultCallback<Image> callback);
    void fetchProfileImageForIdentity(const SSOIdentity::Ref& identity, ResultCallback<Image> callback) {
        fetchImageForItemType(SSOProfileItemType::ProfileImage, identity, std::move(callback));
    }
    void refreshProfilesFromNetworkIfStale();
    bool isStaleProfile(const SSOProfile& profile) const;
    void setProfileUpdateDate(Date date, const SSOIdentity& identity);  // in memory only

    // Without fetching; null when there is none.
    SSOProfile cachedProfileForIdentity(const SSOIdentity& identity);
    Image cachedProfileImageForIdentity(const SSOIdentity& identity) { return cachedImage(SSOProfileItemType::ProfileImage, identity); }
    Image cachedCoverImageForIdentity(const SSOIdentity& identity) { return cachedImage(SSOProfileItemType::CoverImage, identity); }
    void removeCachedDataForIdentity(const SSOIdentity& identity) { cache_.removeUser(identity.userID()); }
    void removeProfileFileCache() { cache_.removeFiles(); }

    // For the screens. A variant is drawn once, and kept as long as its original lives.
    Image disabledProfileImageForImage(const Image& image);  // in greys
    Image defaultSizeProfileImageForIdentity(const SSOIdentity& identity);
    Image defaultSizePlaceholderProfileImage();
    static Image defaultSizeProfileImageForImage(const Image& image);

    static NSError identityMissingError();
    static const char* peopleAPIURLParameters();

private:
    void didMake() override;
    void checkForFieldsParameterUpdateAndClearCacheIfNeeded();

    void requestProfileForIdentity(const SSOIdentity::Ref& identity);
    void profileArrived(const SSOIdentity::Ref& identity, const Result<SSOProfile>& profile);
    void cacheProfile(const SSOProfile& profile, const SSOIdentity::Ref& identity);
    SSOProfile profileWithCachedImages(const SSOProfile& profile, const SSOIdentity& identity);

    std::vector<SSOProfileItemType> wantedImageTypes() const;
    std::string tagOf(SSOProfileItemType type) const;
    Image cachedImage(SSOProfileItemType type, const SSOIdentity& identity);
    void requestLatestImage(SSOProfileItemType type, const SSOIdentity::Ref& identity, const SSOProfile& profile);
    void requestImage(SSOProfileItemType type, const SSOProfile& profile, ResultCallback<Image> callback);
    void imageArrived(SSOProfileItemType type, const SSOIdentity::Ref& identity, const SSOProfile& profile, const Result<Image>& image);
    void announce(const char* name, const char* key, const Value& what, const SSOIdentity::Ref& identity);

    const std::weak_ptr<SSOService> service_;
    const std::shared_ptr<SSOConfiguration> configuration_;
    SSOProfileCache cache_;
    std::atomic<uint32_t> profileImageWidth_ = defaultImageWidth;

    // Who waits for a running fetch; by identity, for who signs in again gets nothing of what the forgotten one had asked for.
    std::map<SSOIdentity::Ref, std::vector<ResultCallback<SSOProfile>>> profileCallbacks_;  // on the main thread
    Lock lock_;                                                                             // guards the next one
    std::map<std::pair<SSOProfileItemType, SSOIdentity::Ref>, std::vector<ResultCallback<Image>>> imageCallbacks_;
};

}  // namespace dulm
