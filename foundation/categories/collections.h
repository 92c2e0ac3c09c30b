#pragma once
#include <optional>
#include <vector>

#include "foundation/categories/functional.h"
#include "platform/base/index.h"
#include "platform/base/value.h"

namespace dulm {

// Lists and dictionaries with one change, also for the lists of messages: `m->setIdArray(arrayByRemovingObject(m->idArray().vector(),
// id))`. (Mapping, filtering and searching: functional.h.)

template <class T>
std::vector<T> arrayByRemovingObjectsInRange(std::vector<T> list, NSRange range) {  // what of it there is
    const size_t from = std::min(range.location, list.size()), count = std::min(range.length, list.size() - from);
    list.erase(list.begin() + ptrdiff_t(from), list.begin() + ptrdiff_t(from + count));
    return list;
}
template <class T>
std::vector<T> arrayByRemovingObjectAtIndex(std::vector<T> list, size_t index) {
    return arrayByRemovingObjectsInRange(std::move(list), {index, 1});
}
template <class T>
std::vector<T> arrayByRemovingObject(std::vector<T> list, const T& object) {  // and all that are equal to it
    std::erase_if(list, [&](const T& one) {
        if constexpr (IsSharedObject<T>::value)
            return equal(one, object);
        else
            return one == object;
    });
    return list;
}

/// The constraints that the block makes for each view and the one before it: `block(previous, current)`.
template <class T, class F>
auto constraintsJoiningComponentsUsingBlock(const std::vector<T>& components, F block) {
    std::decay_t<std::invoke_result_t<F&, const T&, const T&>> constraints;
    for (size_t i = 1; i < components.size(); ++i)
        for (auto& constraint : block(components[i - 1], components[i])) constraints.push_back(std::move(constraint));
    return constraints;
}

Dictionary dictionaryByAddingEntriesFromDictionary(Dictionary dictionary, const Dictionary& entries);  // which win

// What a dictionary from outside holds, if it is of the kind that the caller expects.

template <class T>
std::optional<T> valueForKey(const Dictionary& dictionary, std::string_view key) {
    auto entry = dictionary.find(key);
    auto* value = entry == dictionary.end() ? nullptr : entry->second.getIf<T>();
    return value ? std::optional<T>(*value) : std::nullopt;
}
inline auto numberForKey(const Dictionary& dictionary, std::string_view key) { return valueForKey<Number>(dictionary, key); }
inline auto stringForKey(const Dictionary& dictionary, std::string_view key) { return valueForKey<std::string>(dictionary, key); }
inline auto dictionaryForKey(const Dictionary& dictionary, std::string_view key) { return valueForKey<Dictionary>(dictionary, key); }
inline auto arrayForKey(const Dictionary& dictionary, std::string_view key) { return valueForKey<Array>(dictionary, key); }

/// In a tree of dictionaries, each with an array of children under a key: the way to the first one that holds the value, a
/// node before its children and these before its next sibling. The search ends at anything that isn't a dictionary.
std::optional<NSIndexPath> findIndexPathWithValue(const Array& nodes, const Value& value, std::string_view key,
                                                  std::string_view childrenKey);

NSIndexPath appendIndexPath(NSIndexPath path, const NSIndexPath& further);

}  // namespace dulm
