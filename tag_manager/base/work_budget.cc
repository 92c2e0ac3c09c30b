/*
 * Prices objects by walking them and takes the price from the budget, throwing once it doesn't
 * fit. The two walking functions call each other for nested maps and carry the length of the key
 * path down.
 */
#include "tag_manager/base/work_budget.h"

#include <algorithm>

#include "tag_manager/base/log.h"

namespace dulm {

static uint64_t workOfObject(const Value& object, size_t pathLength);

// Each dot of a key becomes a map in the model, and each leaf is saved under its whole path.
static uint64_t workOfMap(const Dictionary& map, size_t pathLength) {
    // For {"a.b": "xyz"} the dot costs 64 and the leaf 64, plus 3 for its path and 3 for its text:
    // 134 in all.
    uint64_t work = 0;
    for (const auto& [key, member] : map)
        work += std::count(key.begin(), key.end(), '.') * TAGWorkBudget::workOfAStep + workOfObject(member, pathLength + key.size());
    return work;
}

static uint64_t workOfObject(const Value& object, size_t pathLength) {
    uint64_t work = TAGWorkBudget::workOfAStep + pathLength;
    if (const auto* text = object.getIf<std::string>()) return work + text->size();
    if (const auto* map = object.getIf<Dictionary>()) return work + workOfMap(*map, pathLength);
    if (const auto* list = object.getIf<Array>()) {
        // Members of a list start again with an empty path.
        for (const auto& member : *list) work += workOfObject(member, 0);
    }
    return work;
}

void TAGWorkBudget::spend(uint64_t work) {
    // Checked before subtracting, as left_ is unsigned and would wrap round.
    if (isSpent_ || work > left_) giveUp();
    left_ -= work;
}

void TAGWorkBudget::spendOn(const Value& object) { spend(workOfObject(object, 0)); }
void TAGWorkBudget::spendOn(const Dictionary& map) { spend(workOfMap(map, 0)); }
void TAGWorkBudget::spendOnPush(const Dictionary& update) { spend(workOfAnEffect + workOfMap(update, 0)); }

void TAGWorkBudget::giveUp() {
    if (!std::exchange(isSpent_, true)) TAGLog::error("Giving up an evaluation that is nested too deeply or takes too much work.");
    throw GivenUp();
}

}  // namespace dulm
