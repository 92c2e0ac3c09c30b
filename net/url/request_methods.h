#pragma once
#include <algorithm>
#include <iterator>
#include <string_view>

namespace net {

/// Whether the server ends up the same when it gets the request twice.
inline bool IsIdempotent(std::string_view method) {
    constexpr std::string_view kMethods[] = {"GET", "HEAD", "OPTIONS", "TRACE", "PUT", "DELETE"};
    return std::find(std::begin(kMethods), std::end(kMethods), method) != std::end(kMethods);
}

}  // namespace net
