#pragma once
#include <map>
#include <optional>
#include <set>

#include "platform/base/value.h"

namespace dulm {

/// Finds things by a loosely typed text, such as sports teams by their names: first those whose keys share the longest runs of characters
/// with it, down to runs of two. Case doesn't count. For one thread at a time.
class JEUNGramStringIndex {
public:
    using Less = std::function<bool(const Value&, const Value&)>;

    void setObject(Value object, std::string_view key);
    /// None when nothing matches; else at least one. `sortedBy` orders those that were found by runs of the same length.
    std::optional<Array> objectsForKey(std::string_view key, size_t maxHits, const Less& sortedBy = nullptr);

private:
    using Index = std::map<std::u16string, std::set<size_t>, std::less<>>;  // by run: places in `distinctObjects_`

    static std::u16string normalizeKey(std::string_view key);
    const Index& indexForN(size_t n);
    void numberObjects();
    std::vector<size_t> matchesByHits(std::u16string_view key, size_t n);

    std::map<std::u16string, Value> objects_;
    // Made when they are needed, and forgotten at every insertion.
    Array distinctObjects_;  // one object may stand under several keys
    std::vector<std::pair<std::u16string_view, size_t>> numberedKeys_;
    std::vector<Index> indices_;  // by the runs' length
};

}  // namespace dulm
