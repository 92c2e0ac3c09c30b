#pragma once
#include <optional>
#include <string>
#include <vector>

namespace dulm {

/// For each of the words, the first of the others that is the same and that no earlier word has taken.
template <class IsSame>
std::vector<std::optional<size_t>> matchWords(const std::vector<std::string>& words, const std::vector<std::string>& others,
                                              IsSame isSame) {
    std::vector<std::optional<size_t>> matches(words.size());
    std::vector<bool> taken(others.size());
    for (size_t word = 0; word < words.size(); ++word) {
        for (size_t other = 0; other < others.size() && !matches[word]; ++other) {
            if (taken[other] || !isSame(words[word], others[other])) continue;
            matches[word] = other;
            taken[other] = true;
        }
    }
    return matches;
}

}  // namespace dulm
