#pragma once
#include <cstdint>
#include <string>

#include "platform/system/security.h"

namespace net {

/// Suggests local ports, each time another one, but the same ones for the same seed.
class QuicPortSuggester {
public:
    explicit QuicPortSuggester(uint64_t seed) : seed_(seed) {}

    int Suggest(int minimum, int maximum) {  // both included
        if (call_count_++ > 0)
            dulm::sha1({reinterpret_cast<const char*>(&seed_), sizeof seed_}).copy(reinterpret_cast<char*>(&seed_), sizeof seed_);
        previous_suggestion_ = minimum + int(seed_ % uint64_t(int64_t(maximum) - minimum + 1));
        return previous_suggestion_;
    }
    int previous_suggestion() const { return previous_suggestion_; }  // -1 before the first

private:
    uint32_t call_count_ = 0;
    uint64_t seed_;
    int previous_suggestion_ = -1;
};

}  // namespace net
