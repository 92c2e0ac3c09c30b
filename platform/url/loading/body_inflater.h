#pragma once
#include <zlib.h>

#include <functional>
#include <string>

namespace dulm {

/// Unpacks a body in gzip or deflate as it comes, and knows whether it has come whole.
class BodyInflater {
public:
    BodyInflater() = default;
    BodyInflater(const BodyInflater&) = delete;
    ~BodyInflater() { inflateEnd(&stream_); }

    /// Hands on what the bytes hold, in pieces. False: `take` wants no more, or these bytes are in neither format.
    bool unpack(std::string_view bytes, const std::function<bool(std::string_view)>& take);
    bool isGarbled() const { return isGarbled_; }
    bool isCutShort() const { return hasBegun() && !atEnd_; }

private:
    bool beginsAnotherMember();
    bool hasBegun() const { return stream_.state || !first_.empty(); }

    z_stream stream_{};
    std::string first_;  // until there are enough to tell the format
    bool isGarbled_ = false, atEnd_ = false;
};

}  // namespace dulm
