#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/base/format.h"

namespace dulm {

/// The address of something, kept as it was written: two of them are equal when their texts are. False when there is none.
/// (For an address in its one canonical form see net::QURL.)
class NSURL {
public:
    NSURL() = default;
    /// None for an empty text and for one with characters that no address may hold: blanks, letters beyond ASCII, a "%"
    /// without two hexadecimal digits.
    static NSURL fromString(std::string_view text);
    static NSURL fileURL(const std::string& path);
    explicit operator bool() const { return !text_.empty(); }

    const std::string& absoluteString() const { return text_; }
    std::string_view scheme() const;  // as written; parts that are missing are empty
    std::string user() const;         // unescaped, as are the next two
    std::string password() const;
    std::string path() const;  // without a "/" at its end
    std::string_view pathAsWritten() const;
    std::string_view host() const;  // an IPv6 address without its brackets
    std::optional<int> port() const;
    std::string_view query() const;
    std::string_view fragment() const;
    bool isFileURL() const;
    /// For logs: without what often holds a secret, the query and the password.
    std::string description() const;

    /// What a link with that text on this page leads to; characters that no address may hold are escaped.
    NSURL resolve(std::string_view reference) const;
    NSURL withScheme(std::string_view scheme) const;

    friend bool operator==(const NSURL&, const NSURL&) = default;

private:
    struct Parts;
    Parts parts() const;
    std::string text_;
};

/// As net::MayShareCredentials.
bool mayShareCredentials(const NSURL& meantFor, const NSURL& with);

}  // namespace dulm
