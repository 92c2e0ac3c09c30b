/*
 * Merges dictionaries, searches a tree of them and joins index paths. The search walks depth first
 * with one shared vector that grows on the way down and shrinks on the way back, so it holds the
 * path exactly when a match stops the walk.
 */
#include "foundation/categories/collections.h"

namespace dulm {

Dictionary dictionaryByAddingEntriesFromDictionary(Dictionary dictionary, const Dictionary& entries) {
    for (auto& [key, value] : entries) dictionary[key] = value;
    return dictionary;
}

/// On success, the way from the top lies in `indexes`.
static bool findIndexes(const Array& nodes, std::vector<size_t>& indexes, const Value& value, std::string_view key,
                        std::string_view childrenKey) {
    for (size_t i = 0; i < nodes.size(); ++i) {
        auto* node = nodes[i].getIf<Dictionary>();
        // Gives up on this list alone: the call one level up takes it as no match and goes on with
        // the next sibling.
        if (!node) return false;
        indexes.push_back(i);
        auto held = node->find(key);
        // Returns before the pop, so that the indexes of all levels stay in place.
        if (held != node->end() && held->second == value) return true;
        auto children = node->find(childrenKey);
        auto* list = children == node->end() ? nullptr : children->second.getIf<Array>();
        if (list && findIndexes(*list, indexes, value, key, childrenKey)) return true;
        indexes.pop_back();
    }
    return false;
}

std::optional<NSIndexPath> findIndexPathWithValue(const Array& nodes, const Value& value, std::string_view key,
                                                  std::string_view childrenKey) {
    NSIndexPath path;
    if (!findIndexes(nodes, path.indexes, value, key, childrenKey)) return std::nullopt;
    return path;
}

NSIndexPath appendIndexPath(NSIndexPath path, const NSIndexPath& further) {
    path.indexes.insert(path.indexes.end(), further.indexes.begin(), further.indexes.end());
    return path;
}

}  // namespace dulm
