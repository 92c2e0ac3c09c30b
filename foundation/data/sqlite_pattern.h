#pragma once
#include <string_view>

#include "platform/base/result.h"

namespace dulm {

/// How the patterns of an SQL operator are written, and what counts as the same in them.
struct SQLPatternRules {
    char anyRun, oneCharacter;
    bool characterSets = false;
    std::string_view escape = {};
    unsigned comparisonOptions = 0;  // `CompareOptions`; they don't apply to character sets
};

/// Goes through the pattern once and never looks back: what an any-run wildcard skips ends at the first place that fits, so
/// "%a" doesn't match "aXa". Stored queries rely on it. The error is for a pattern that is no pattern.
Result<bool> matchesSQLPattern(std::string_view value, std::string_view pattern, const SQLPatternRules& rules);

}  // namespace dulm
