/*
 * Matches a typed text against stored keys by the runs of characters they share. Insertions only
 * fill `objects_`; a query numbers the objects and indexes the run lengths it needs, and the next
 * insertion throws those tables away. The query begins with its whole normalized text as one run
 * and shortens the run step by step, so closer matches come first.
 */
#include "voice/search/ngram_string_index.h"

#include <algorithm>
#include <unordered_map>

#include "platform/base/text.h"
#include "platform/text/unicode.h"

namespace dulm {

constexpr size_t shortestNGram = 2;

// The blank in front lets the beginning of a key match the beginning of a query.
std::u16string JEUNGramStringIndex::normalizeKey(std::string_view key) {
    const std::string small = lowercase(key, NSLocale(""));
    return utf16FromUtf8(small.empty() || small.starts_with(' ') ? small : " " + small);
}

// Keys that normalize alike, such as "Rams" and "rams", are one key, and the later object replaces
// the earlier. The three tables must be cleared together: indexForN numbers the objects anew only
// when `indices_` is empty, and numberObjects appends.
void JEUNGramStringIndex::setObject(Value object, std::string_view key) {
    objects_[normalizeKey(key)] = std::move(object);
    distinctObjects_.clear();
    numberedKeys_.clear();
    indices_.clear();
}

void JEUNGramStringIndex::numberObjects() {
    std::unordered_map<Value, size_t> numbers;
    for (const auto& [key, object] : objects_) {
        const auto [entry, isNew] = numbers.try_emplace(object, distinctObjects_.size());
        if (isNew) distinctObjects_.push_back(object);
        numberedKeys_.emplace_back(key, entry->second);
    }
}

const JEUNGramStringIndex::Index& JEUNGramStringIndex::indexForN(size_t n) {
    if (indices_.empty()) {
        numberObjects();
        // An empty place for length 0, so that `indices_[n]` holds the runs of n.
        indices_.emplace_back();
    }
    for (size_t length = indices_.size(); length <= n; ++length) {
        Index& index = indices_.emplace_back();
        for (const auto& [key, number] : numberedKeys_)
            for (size_t at = 0; at + length <= key.size(); ++at) index[std::u16string(key.substr(at, length))].insert(number);
    }
    return indices_[n];
}

std::vector<size_t> JEUNGramStringIndex::matchesByHits(std::u16string_view key, size_t n) {
    const Index& index = indexForN(n);
    std::map<size_t, size_t> hits;
    // A run that occurs twice in the query counts twice, but one that repeats within a key counts
    // once. Ties keep the order of the objects' numbers.
    for (size_t at = 0; at + n <= key.size(); ++at)
        if (const auto found = index.find(key.substr(at, n)); found != index.end())
            for (const size_t number : found->second) ++hits[number];

    std::vector<size_t> matches;
    for (const auto& hit : hits) matches.push_back(hit.first);
    std::stable_sort(matches.begin(), matches.end(), [&](size_t a, size_t b) { return hits[a] > hits[b]; });
    return matches;
}

std::optional<Array> JEUNGramStringIndex::objectsForKey(std::string_view text, size_t maxHits, const Less& sortedBy) {
    const std::u16string key = normalizeKey(text);
    const size_t wanted = std::max<size_t>(maxHits, 1);
    std::set<size_t> found;
    Array objects;
    for (size_t n = key.size(); n >= shortestNGram && found.size() < wanted; --n) {
        const auto groupBegins = ptrdiff_t(objects.size());
        // The limit cuts by hits before `sortedBy` orders the group, so the sorting can't bring in
        // an object that the limit left out.
        for (const size_t number : matchesByHits(key, n))
            if (found.size() < wanted && found.insert(number).second) objects.push_back(distinctObjects_[number]);
        if (sortedBy) std::stable_sort(objects.begin() + groupBegins, objects.end(), sortedBy);
    }
    return objects.empty() ? std::nullopt : std::optional(objects);
}

}  // namespace dulm
