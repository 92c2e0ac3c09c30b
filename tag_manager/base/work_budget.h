#pragma once
#include <utility>

#include "platform/base/value.h"

namespace dulm {

/// How much containers may do for one push or one question of the application, with all the pushes that they make in turn. Counted
/// like bytes: those of all values that pass, and a price for each step. All of it is about a second's work. For one thread at a time.
class TAGWorkBudget {
public:
    static constexpr uint64_t whole = 8 << 20;
    static constexpr uint64_t workOfAStep = 64;
    static constexpr uint64_t workOfAnEffect = 2 << 10;  // a tag, a hit or a push: each may go to the disk

    /// Thrown, and logged the first time, for work that doesn't fit, and for all work after it. No NSException, so that nobody on the
    /// way takes it for a failure of its own and caches half a result.
    struct GivenUp {};

    void spend(uint64_t work);
    void spendOn(const Value& object);  // for copying or walking it
    void spendOn(const Dictionary& map);
    void spendOnPush(const Dictionary& update);
    [[noreturn]] void giveUp();

    bool isSpent() const { return isSpent_; }
    uint64_t left() const { return left_; }

private:
    uint64_t left_ = whole;
    bool isSpent_ = false;
};

}  // namespace dulm
