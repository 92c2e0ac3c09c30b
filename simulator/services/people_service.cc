/*
 * Answers for two hosts: a signed-in user's profile as JSON on one, and pictures drawn on demand
 * on the other. The two are linked by the addresses that profile() writes and picture() takes
 * apart again, so their form must change in both places. The edition is part of that address, and
 * changePictures() raises it to make clients fetch anew.
 */
#include "simulator/services/people_service.h"

#include "foundation/config/hosts.h"
#include "platform/graphics/context.h"
#include "platform/text/unicode.h"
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
    Dictionary profile{
        {"names", Array{name}},
        {"emails", Array{Dictionary{{"value", user.email}, {"metadata", primary}}}},
        {"images", Array{Dictionary{{"url", pictures + "/photo.png"}, {"metadata", primary}}}},
        {"coverPhotos", Array{Dictionary{{"url", pictures + "/w1600-h900/cover.png"}, {"isDefault", true}}}},
        {"organizations", Value()},
    };
    // The fields are taken out altogether, not left as empty lists.
    if (!hasPictures)
        for (const char* pictures : {"images", "coverPhotos"}) profile.erase(pictures);
    // Counted only here, so refused requests do not show in the report.
    ++profilesSent_;
    return jsonAnswer(200, profile);
}

static void drawInitial(CGContext& sheet, const std::string& name, double side) {
    const UIFont font = UIFont::systemFontOfSize(side / 2);
    // Takes a whole composed character, not a byte, so that a first letter with an accent stays in
    // one piece.
    const NSAttributedString initial(
        std::string(composedCharacterAt(name, 0).in(name)),
        {.font = font, .foregroundColor = UIColor::whiteColor(), .paragraphStyle = NSParagraphStyle{.alignment = NSTextAlignmentCenter}});
    sheet.drawText(initial, {0, (side - font.lineHeight()) / 2, side, font.lineHeight()});
}

/// "/people/ID/EDITION/s80-c/photo.png" or "…/w640-h360/cover.png": a colour, which differs with user and edition, and on it the user's
/// initial, if it is a photo.
ServerAnswer PeopleService::picture(const Request& request) {
    // The path begins with "/", so part 0 is empty, 2 is the ID, 3 the edition and 4 the size. An
    // address without a size has the file name as part 4, which makes five parts the least.
    const auto parts = split(request.path, "/");
    const User* user = parts.size() < 5 ? nullptr : findUser(parts[2]);
    if (!user) return textAnswer(404, "There is no such picture.");
    int width = 96;
    int height = width;
    // A pattern that does not match leaves the numbers alone, so "photo.png" as part 4 keeps 96 by
    // 96. At most five digits are read, which cannot overflow an int.
    if (std::sscanf(parts[4].c_str(), "s%5d-c", &width) == 1) height = width;
    std::sscanf(parts[4].c_str(), "w%5d-h%5d", &width, &height);
    // Comes before the sheet is made, so that no request can ask for an empty or a huge one.
    if (std::min(width, height) < 1 || std::max(width, height) > largestPictureSide) return textAnswer(400, "Not in that size.");

    CGContext sheet({double(width), double(height)});
    // Kept to one byte: editions 1, 2 and 3 give 96, 192 and 32, and after eight editions the
    // colours repeat.
    const double blue = uint8_t(integerFromText(parts[3]) * 96) / 255.0;
    const bool isFirst = user == &sampleUser();
    sheet.fill({0, 0, double(width), double(height)}, UIColor::colorWithRed(isFirst ? 0.25 : 0.75, isFirst ? 0.5 : 0.37, blue));
    if (parts.back() == "photo.png") drawInitial(sheet, user->givenName, width);
    ++picturesSent_;
    return textAnswer(200, sheet.image()->pngRepresentation()->string(), "image/png");
}

Value PeopleService::report() const { return Dictionary{{"profiles", profilesSent_}, {"pictures", picturesSent_}}; }

}  // namespace dulm::services
