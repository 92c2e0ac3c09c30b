#pragma once
#include <functional>
#include <optional>
#include <type_traits>
#include <vector>

namespace dulm {

// Lists: one map, one filter, one search, under the names by which they are known.

template <class T>
struct IsOptional : std::false_type {};
template <class T>
struct IsOptional<std::optional<T>> : std::true_type {};

/// What the block makes of every element, in order. A block that takes a second argument gets the index; where it returns
/// an empty optional, nothing is added.
template <class T, class F>
auto mapUsingBlock(const std::vector<T>& list, F block) {
    auto call = [&](const T& element, size_t index) {
        if constexpr (std::is_invocable_v<F&, const T&, size_t>)
            return block(element, index);
        else
            return block(element);
    };
    using R = std::decay_t<decltype(call(list[0], 0))>;
    if constexpr (IsOptional<R>::value) {
        std::vector<typename R::value_type> result;
        for (size_t i = 0; i < list.size(); ++i)
            if (auto made = call(list[i], i)) result.push_back(std::move(*made));
        return result;
    } else {
        std::vector<R> result;
        result.reserve(list.size());
        for (size_t i = 0; i < list.size(); ++i) result.push_back(call(list[i], i));
        return result;
    }
}
template <class T, class F>
auto map(const std::vector<T>& list, F block) {
    return mapUsingBlock(list, std::move(block));
}
template <class T, class F>
auto bxr_map(const std::vector<T>& list, F block) {
    return mapUsingBlock(list, std::move(block));
}

template <class T, class F>
std::vector<T> filterUsingBlock(const std::vector<T>& list, F admits) {
    std::vector<T> result;
    for (auto& element : list)
        if (admits(element)) result.push_back(element);
    return result;
}
template <class T, class F>
std::vector<T> filter(const std::vector<T>& list, F admits) {
    return filterUsingBlock(list, std::move(admits));
}

template <class T, class F>
std::optional<T> firstObjectMatchingPredicateBlock(const std::vector<T>& list, F matches) {
    for (auto& element : list)
        if (matches(element)) return element;
    return std::nullopt;
}
template <class T, class F>
std::optional<T> find(const std::vector<T>& list, F matches) {
    return firstObjectMatchingPredicateBlock(list, std::move(matches));
}
template <class T, class F>
bool containsObjectMatchingPredicateBlock(const std::vector<T>& list, F matches) {
    return firstObjectMatchingPredicateBlock(list, std::move(matches)).has_value();
}

/// One property of every element: `pluck(people, &Person::name)`.
template <class T, class M>
auto pluck(const std::vector<T>& list, M member) {
    return mapUsingBlock(list, [member](const T& element) { return std::invoke(member, element); });
}

template <class T, class A, class F>
A foldLeft(const std::vector<T>& list, F block, A initialValue) {
    for (auto& element : list) initialValue = block(std::move(initialValue), element);
    return initialValue;
}

}  // namespace dulm
