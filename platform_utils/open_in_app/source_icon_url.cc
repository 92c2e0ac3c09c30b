/*
 * Writes an icon address whose path holds a placeholder for the size and whose query lists the
 * sizes, and reads such an address back. Encoding changes the placeholder too, so putting in a
 * size means decoding the path, replacing and encoding again.
 */
#include "platform_utils/open_in_app/source_icon_url.h"

#include "platform/base/text.h"
#include "platform_utils/open_in_app/x_callback_url.h"

namespace dulm {

constexpr const char *sizeParameter = "size", *sizePlaceholder = "%size%";

/// All that no address may hold, "%" itself, and "#", which would end the path.
static std::string encodeURLPath(std::string_view text) {
    std::string encoded;
    // Each byte is tried as a URL of its own and escaped when that fails. "%" is escaped in any
    // case, so "%size%" is written as "%25size%25".
    for (const char c : text)
        encoded += c != '%' && c != '#' && NSURL::fromString(std::string(1, c)) ? std::string(1, c) : urlEncode({&c, 1});
    return encoded;
}

NSURL VRNSourceIconURL::sourceIconURL(const std::string& baseURLString, const std::string& appName, const std::string& iconNameTemplate,
                                      const std::vector<std::string>& sizeStrings) {
    const bool hasPlaceholder = iconNameTemplate.find(sizePlaceholder) != std::string::npos;
    // Without the placeholder each size would lead to the same address, so such a template is
    // refused like an empty part.
    if (baseURLString.empty() || appName.empty() || !hasPlaceholder || sizeStrings.empty()) return {};
    const std::string folder = baseURLString + (baseURLString.ends_with('/') ? "" : "/") + appName;
    return NSURL::fromString(encodeURLPath(folder + "/" + iconNameTemplate) + "?" + sizeParameter + "=" +
                             urlEncode(join(sizeStrings, ",")));
}

std::optional<std::vector<std::string>> VRNSourceIconURL::availableSizesForSourceIconURL(const NSURL& url) {
    for (const auto& piece : split(url.query(), "&")) {
        const size_t equals = piece.find('=');
        // A piece without "=" or with nothing behind it is passed over, so "size=" doesn't count
        // as a list.
        if (equals == std::string::npos || equals + 1 == piece.size() || urlDecode(piece.substr(0, equals)) != sizeParameter) continue;
        const auto sizes = urlDecode(piece.substr(equals + 1));
        // The first list found decides: if it can't be decoded, later ones aren't tried.
        return sizes ? std::optional(split(*sizes, ",")) : std::nullopt;
    }
    return std::nullopt;
}

NSURL VRNSourceIconURL::URLForSize(const std::string& size, const NSURL& sourceIconURL) {
    const auto sizes = availableSizesForSourceIconURL(sourceIconURL);
    if (!sizes || std::find(sizes->begin(), sizes->end(), size) == sizes->end()) return {};
    const std::string& whole = sourceIconURL.absoluteString();
    // Drops the query with its list, then turns "%25size%25" back into "%size%" for the
    // replacement: "icon_%25size%25.png" and "58" give "icon_58.png".
    const auto path = urlDecode(std::string_view(whole).substr(0, whole.find('?')));
    return path ? NSURL::fromString(encodeURLPath(replaceAll(*path, sizePlaceholder, size))) : NSURL();
}

}  // namespace dulm
