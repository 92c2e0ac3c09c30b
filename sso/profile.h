#pragma once
#include "platform/graphics/image.h"

namespace dulm {

/// What the people service knows of a user: its JSON object, with "_date" for when it came and, in memory, the pictures. What isn't there
/// is empty or null.
using SSOProfile = Value;

inline constexpr const char* kSSOProfileDateKey = "_date";
inline constexpr const char* kSSOProfileImageKey = "_image";
inline constexpr const char* kSSOProfileCoverImageKey = "_coverImage";

/// Reads profiles. Callers know these functions as SSOProfileSource's.
struct SSOProfileReader {
    static Value profileSSODictionaryForProfile(const SSOProfile& profile);  // the name that the user gave themselves
    static Value primarySSODictionaryForKey(const std::string& key, const SSOProfile& profile);

    static std::string primaryDisplayNameForProfile(const SSOProfile& profile);
    static std::string primaryGivenNameForProfile(const SSOProfile& profile);
    static std::string primaryFamilyNameForProfile(const SSOProfile& profile);
    static std::string primaryEmailForProfile(const SSOProfile& profile);
    static std::string primaryProfileImageURLStringForProfile(const SSOProfile& profile);
    static std::string coverImageURLStringForProfile(const SSOProfile& profile);
    static std::string hostedDomainForProfile(const SSOProfile& profile);
    static Value ownerUserTypesForProfile(const SSOProfile& profile) { return profile["metadata"]["ownerUserTypes"]; }
    static std::shared_ptr<UIImage> imageForProfile(const SSOProfile& profile) { return profile[kSSOProfileImageKey].object<UIImage>(); }
    static std::shared_ptr<UIImage> coverImageForProfile(const SSOProfile& profile) {
        return profile[kSSOProfileCoverImageKey].object<UIImage>();
    }

    // The picture server takes the wanted size from the path.
    static std::string resizedCoverPhotoURLStringForDefaultURLString(const std::string& url);  // as wide as the screen
    static std::string terribleHackyResizedPhotoURL(const std::string& url, uint32_t pixels);
};

}  // namespace dulm
