/*
 * Answers questions about a class table by walking up its parents.
 */
#include "api_client/common/api_class.h"

namespace dulm {

bool APIClass::isKindOf(const APIClass& other) const { return this == &other || (parent && parent->isKindOf(other)); }

const APIField* APIClass::field(std::string_view property) const {
    // Own fields come first, so a class can redeclare an ancestor's property.
    for (auto& one : fields)
        if (one.property == property) return &one;
    return parent ? parent->field(property) : nullptr;
}

// Ancestors' properties come first; a redeclared one is listed twice.
std::vector<std::string> APIClass::allDeclaredProperties() const {
    auto properties = parent ? parent->allDeclaredProperties() : std::vector<std::string>();
    for (auto& one : fields) properties.emplace_back(one.property);
    return properties;
}

std::vector<std::string> APIClass::allKnownKeys() const {
    auto keys = allDeclaredProperties();
    // Never null, since each name comes from this same chain. A redeclared property yields the
    // nearest class's key.
    for (auto& name : keys) name = field(name)->key;
    return keys;
}

}  // namespace dulm
