#pragma once
#include <cstddef>
#include <cstdint>

// The tables that the build makes of the public list: names in the order of their bytes, one text behind the other.

namespace net {

enum PublicSuffixRule : uint8_t {
    kPlainSuffix = 0,
    kExceptionSuffix = 1,  // not a registry, though a wildcard says so: its parent is
    kWildcardSuffix = 2,   // each name one label longer is a registry
    kPrivateSuffix = 4,    // run by a company for its customers
};

struct PublicSuffix {
    uint32_t begin;
    uint8_t size, rule;
};

extern const size_t kPublicSuffixCount;
extern const char kPublicSuffixNames[];
extern const PublicSuffix kPublicSuffixes[];

}  // namespace net
