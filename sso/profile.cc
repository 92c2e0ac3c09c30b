#include "sso/profile.h"

#include "platform/base/text.h"
#include "platform/system/device.h"

namespace dulm {

constexpr double coverWidthPoints = 320;

static Value preferredOrFirst(const Value& list, bool (*isPreferred)(const Value&) = nullptr) {
    const auto* elements = list.getIf<Array>();
    if (!elements || elements->empty()) return {};
    const auto preferred = isPreferred ? std::find_if(elements->begin(), elements->end(), isPreferred) : elements->end();
    return preferred != elements->end() ? *preferred : elements->front();
}

Value SSOProfileReader::profileSSODictionaryForProfile(const SSOProfile& profile) {
    return preferredOrFirst(profile["names"], [](const Value& name) { return name["metadata"]["container"].string() == "profile"; });
}

Value SSOProfileReader::primarySSODictionaryForKey(const std::string& key, const SSOProfile& profile) {
    return preferredOrFirst(profile[key], [](const Value& element) { return element["metadata"]["primary"].boolean(); });
}

std::string SSOProfileReader::primaryDisplayNameForProfile(const SSOProfile& profile) {
    return profileSSODictionaryForProfile(profile)["displayName"].string();
}

std::string SSOProfileReader::primaryGivenNameForProfile(const SSOProfile& profile) {
    return profileSSODictionaryForProfile(profile)["givenName"].string();
}

std::string SSOProfileReader::primaryFamilyNameForProfile(const SSOProfile& profile) {
    return profileSSODictionaryForProfile(profile)["familyName"].string();
}

std::string SSOProfileReader::primaryEmailForProfile(const SSOProfile& profile) {
    return primarySSODictionaryForKey("emails", profile)["value"].string();
}

std::string SSOProfileReader::primaryProfileImageURLStringForProfile(const SSOProfile& profile) {
    return primarySSODictionaryForKey("images", profile)["url"].string();
}

std::string SSOProfileReader::coverImageURLStringForProfile(const SSOProfile& profile) {
    const Value cover = preferredOrFirst(profile["coverPhotos"]);
    const std::string url = cover["url"].string();
    return cover["isDefault"].boolean() ? resizedCoverPhotoURLStringForDefaultURLString(url) : url;
}

std::string SSOProfileReader::hostedDomainForProfile(const SSOProfile& profile) {
    return preferredOrFirst(profile["extendedData"]["hd"]).string();
}

std::string SSOProfileReader::resizedCoverPhotoURLStringForDefaultURLString(const std::string& url) {
    const auto width = uint32_t(UIDevice::current().screenScale * coverWidthPoints);
    return replaceAll(url, "/w1600-h900/", format("/w%u-h%u/", width, width * 9 / 16));
}

std::string SSOProfileReader::terribleHackyResizedPhotoURL(const std::string& url, uint32_t pixels) {
    const size_t name = url.rfind('/', url.find_first_of("?#")) + 1;
    return url.substr(0, name) + format("s%u-c/%@", pixels, url.substr(name));
}

}  // namespace dulm
