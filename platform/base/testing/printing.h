#pragma once
#include <gtest/gtest.h>

#include <concepts>
#include <ostream>

#include "platform/base/result.h"

// What failed expectations show: what a value says of itself, in place of its bytes.
namespace dulm {

template <class T>
concept Described = requires(const T& one) {
    { one.description() } -> std::convertible_to<std::string>;
};

template <Described T>
void PrintTo(const T& one, std::ostream* out) {
    *out << one.description();
}

inline void PrintTo(const Data& bytes, std::ostream* out) { *out << testing::PrintToString(bytes.view()); }

inline void PrintTo(Date date, std::ostream* out) {  // dates may differ by less than a second
    *out << Value(date).description() << " (" << Number(date.sinceReferenceDate()).description() << ")";
}

}  // namespace dulm

/// EXPECT_TRUE(save()) tells the error.
template <>
inline testing::AssertionResult::AssertionResult(const dulm::Result<>& result, void*) : AssertionResult(bool(result)) {
    if (!result) *this << result.error().description();
}
