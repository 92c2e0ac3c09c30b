#include "simulator/services/people_service.h"

#include "foundation/config/hosts.h"
#include "platform/graphics/image.h"
#include "simulator/services/accounts_service.h"

namespace dulm::services {

constexpr int largestPictureSide = 2048;

bool PeopleService::serves(const Request& request) const {
    if (request.host == hosts::content) return request.path.starts_with("/people/");
    return request.host == hosts::apis && request.path == "/vorn/v2whitelisted/people/me";
}

ServerAnswer PeopleService::answer(const Request& request) { return request.host == hosts::content ? picture(request) : profile(request); }

ServerAnswer PeopleService::profile(const Request& request) {
    const Access access = userOf(all(), request, hosts::https(hosts::apis, "/auth/vorn.me"));
    if (!access) return access.refusal;
    if (!request.query.contains("fields")) return textAnswer(400, "Which fields?");
    const User& user = *access.user;
    const std::string pictures = hosts::https(hosts::content, format("/people/%@/%d", user.id, edition_));
    const Dictionary primary{{"primary", true}};
    const Dictionary name{
        {"displayName", user.fullName()},
        {"givenName", user.givenName},
        {"familyName", user.familyName},
        {"metadata", Dictionary{{"container", "profile"}}},
    };
    const Dictionary profile{
        {"names", Array{name}},
        {"emails", Array{Dictionary{{"value", user.email}, {"metadata", primary}}}},
        {"images", Array{Dictionary{{"url", pictures + "/photo.png"}, {"metadata", primary}}}},
        {"coverPhotos", Array{Dictionary{{"url", pictures + "/w1600-h900/cover.png"}, {"isDefault", true}}}},
        {"organizations", Value()},
    };
    ++profilesSent_;
    return jsonAnswer(200, profile);
}

/// "/people/ID/EDITION/s80-c/photo.png" or "…/w640-h360/cover.png": a plain colour, which differs with user and edition.
ServerAnswer PeopleService::picture(const Request& request) {
    const auto parts = split(request.path, "/");
    if (parts.size() < 5 || !findUser(parts[2])) return textAnswer(404, "There is no such picture.");
    int width = 96;
    int height = width;
    if (std::sscanf(parts[4].c_str(), "s%5d-c", &width) == 1) height = width;
    std::sscanf(parts[4].c_str(), "w%5d-h%5d", &width, &height);
    if (std::min(width, height) < 1 || std::max(width, height) > largestPictureSide) return textAnswer(400, "Not in that size.");

    const auto bitmap = std::make_shared<Bitmap>(width, height);
    const uint32_t colour = (parts[2] == sampleUser().id ? 0xff3f7f00 : 0xffbf5f00) | uint8_t(integerFromText(parts[3]) * 96);
    std::fill(bitmap->pixels.begin(), bitmap->pixels.end(), colour);
    ++picturesSent_;
    return textAnswer(200, make<UIImage>(bitmap)->pngRepresentation()->string(), "image/png");
}

Value PeopleService::report() const { return Dictionary{{"profiles", profilesSent_}, {"pictures", picturesSent_}}; }

}  // namespace dulm::services
