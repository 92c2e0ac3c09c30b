#pragma once
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/object.h"

namespace dulm {

class JSONBacked;
struct APIClass;

enum class FieldType { Text, Number, Boolean, DateTime, Object };

/// One line of a class's table. Of an array it describes the elements.
struct APIField {
    std::string_view property, key;
    FieldType type = FieldType::Text;
    const APIClass* objectClass = nullptr;  // of an object; none: any
};

/// A model or query class as a value: what it declares, and how to make one. Every such class has its own as `classTable`, and
/// answers it from `apiClass()`. Never changes.
struct APIClass {
    const APIClass* parent = nullptr;
    std::shared_ptr<JSONBacked> (*makeEmpty)() = nullptr;
    std::span<const APIField> fields;  // without the parent's
    bool isKindValidForClassRegistry = true;
    std::string_view collectionItemsKey;  // the property that holds a list's items, where that isn't "items"
    APIField additionalProperties;        // what stands under the keys that no field declares

    bool isKindOf(const APIClass& other) const;
    /// Its own field of that property, else an ancestor's; null when the class has no such property.
    const APIField* field(std::string_view property) const;
    std::vector<std::string> allDeclaredProperties() const;
    std::vector<std::string> allKnownKeys() const;
};

template <class T>
std::shared_ptr<JSONBacked> makeEmptyOf() {
    return make<T>();
}

using ClassesByName = std::map<std::string, const APIClass*, std::less<>>;  // by kind, or by request ID
using Surrogates = std::map<const APIClass*, const APIClass*>;              // what to make in place of a class

}  // namespace dulm
