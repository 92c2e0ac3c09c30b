/*
 * Reads a version as a list of integers, from which both the normalized text and the comparison
 * are made.
 */
#include "foundation/config/resource_version.h"

#include "foundation/categories/functional.h"
#include "platform/base/text.h"

namespace dulm {

std::string sanitizeComponentString(const std::string& component) {
    const std::string trimmed = trim(component);
    // With digits alone the search gives npos and substr keeps the whole text; "02a" gives "02",
    // and "a2" gives nothing.
    return trimmed.substr(0, trimmed.find_first_not_of("0123456789"));
}

static std::vector<int64_t> numbers(const std::string& version) {
    return map(split(version, "."), [](auto& component) { return integerFromText(sanitizeComponentString(component)); });
}

std::string stringByNormalizingVersion(const std::string& version) {
    return join(map(numbers(version), [](int64_t number) { return std::to_string(number); }), ".");
}

bool isNewerVersionThan(const std::string& version, const std::optional<std::string>& other) {
    // Vectors compare element by element as numbers: "1.10" is newer than "1.9", "1.2.0" newer
    // than "1.2", and equal versions are not newer.
    return !other || numbers(version) > numbers(*other);
}

}  // namespace dulm
