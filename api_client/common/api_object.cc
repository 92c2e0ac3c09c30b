/*
 * Implements what JSON-backed objects have in common, with the table from apiClass() saying which
 * members are declared and how to read them. The declared keys serve to tell unknown members apart
 * and to find a list's items, which become objects when first read. Field lists and patches are
 * worked out on bare JSON, by functions that call themselves for nested members. Two free
 * functions choose the class for a piece of JSON and decide whether it deserves an object.
 */
#include "api_client/common/api_object.h"

#include "api_client/common/json_values.h"
#include "foundation/logging/log.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/json.h"

namespace dulm {

const APIClass* chooseClassForJSON(const Value& json, const APIClass* defaultClass,
                                   const std::function<const APIClass*(const std::string&)>& classForKind, const Surrogates* surrogates) {
    const APIClass* chosen = defaultClass;
    const auto* kind = json["kind"].getIf<std::string>();
    // The default class can forbid that "kind" counts; without a default it may decide alone. A
    // kind that nobody registered leaves the default in place.
    if (kind && !kind->empty() && (!defaultClass || defaultClass->isKindValidForClassRegistry))
        if (const APIClass* registered = classForKind(*kind)) chosen = registered;
    // Looked up once and for exactly this class: a surrogate of an ancestor doesn't apply, nor
    // does a surrogate's own surrogate.
    return surrogates && surrogates->contains(chosen) ? surrogates->at(chosen) : chosen;
}

bool makesAnObject(const Value& json, const APIClass* defaultClass) {
    if (!isBareValue(json)) return defaultClass || hasMembers(json);
    logError("Skipping a result that is neither an object nor an array #api");
    return false;
}

// Members that no field declares

std::vector<std::string> APIObject::additionalJSONKeys() const {
    auto keys = json_ ? keysOf(*json_) : std::vector<std::string>();
    for (auto& known : apiClass().allKnownKeys()) std::erase(keys, known);
    return keys;
}

Value APIObject::additionalPropertyForName(std::string_view name) const {
    Value* member = find(name);
    if (!member) return {};
    // The nearest class that says how to read undeclared members decides; if none does, the value
    // is returned without a declared type.
    const APIClass* declaring = &apiClass();
    while (declaring && declaring->additionalProperties.property.empty()) declaring = declaring->parent;
    return declaring ? readAs(*member, declaring->additionalProperties) : read<Value>(*member);
}

Dictionary APIObject::additionalProperties() const {
    Dictionary properties;
    for (auto& key : additionalJSONKeys()) properties.emplace(key, additionalPropertyForName(key));
    return properties;
}

// Lists

std::string_view APIObject::collectionItemsKey() const {
    // The nearest class that names a key wins over its ancestors.
    for (const APIClass* one = &apiClass(); one; one = one->parent)
        if (!one->collectionItemsKey.empty()) return one->collectionItemsKey;
    return "items";
}

const Array* APIObject::itemsArray() const {
    // The key names a property, so the table must translate it to the JSON key; a class without
    // that property has no items.
    const APIField* field = apiClass().field(collectionItemsKey());
    Value* member = field ? find(field->key) : nullptr;
    auto* items = member ? member->getIf<Array>() : nullptr;
    // They become objects all at once, so that reading them one by one doesn't walk the list each time.
    if (items && !items->empty() && !items->front().getIf<Value::Object>()) readAs(*member, *field);
    return items;
}

void APIObject::prependItems(const APIObject& earlierPage) {
    const APIField* field = apiClass().field(collectionItemsKey());
    const Array* earlier = earlierPage.itemsArray();
    // With nothing to put in front, this page stays as it is.
    if (!field || !earlier) return;
    Array all = *earlier;
    // Pages [a, b] and [c] become [a, b, c]. If this page has no items of its own, the earlier
    // ones become its list.
    if (const Array* own = itemsArray()) all.insert(all.end(), own->begin(), own->end());
    setJSONValue(Value(std::move(all)), field->key);
}

// Texts

std::string APIObject::JSONString() const { return jsonFromValue(JSON(), JsonStyle::Pretty).valueOr(""); }

// {"a": 1, "b": {"c": 2}, "e": [{"f": 3}]} gives "a", "b/c" and "e(f)". Nulls, empty arrays and
// empty dictionaries add nothing.
std::vector<std::string> APIObject::fieldsElementsForJSON(const Value& json) {
    std::vector<std::string> elements;
    for (auto& key : keysIgnoringCase(json)) {
        const Value& member = json[key];
        auto* array = member.getIf<Array>();
        if (member.getIf<Dictionary>()) {
            // Each inner element gets the whole path, so two members of "b" give "b/c" and "b/d".
            for (auto& inner : fieldsElementsForJSON(member)) elements.push_back(format("%@/%@", key, inner));
        } else if (array && !array->empty() && array->front().getIf<Dictionary>()) {
            // The first element speaks for the whole array: a field that only later ones have is
            // missed.
            elements.push_back(format("%@(%@)", key, fieldsDescriptionForJSON(array->front())));
        } else if (array ? !array->empty() : !member.isNull()) {
            elements.push_back(key);
        }
    }
    return elements;
}

std::string APIObject::fieldsDescriptionForJSON(const Value& json) { return join(fieldsElementsForJSON(json), ","); }

// Keeps the description short by naming a dictionary's keys and an array's size without going into
// them.
static std::string summaryOfMember(const Value& member) {
    if (member.getIf<Dictionary>()) return format("{%@}", join(keysOf(member), ","));
    if (auto* array = member.getIf<Array>()) return format("[%tu]", array->size());
    if (auto* text = member.getIf<std::string>()) return format("\"%@\"", *text);
    return member.description();
}

std::string APIObject::JSONDescription() const {
    const Value json = JSON();
    const auto unknown = additionalJSONKeys();
    std::vector<std::string> members;
    for (auto& key : keysOf(json)) {
        const bool isUnknown = std::find(unknown.begin(), unknown.end(), key) != unknown.end();
        // A question mark after the key marks a member that the class doesn't declare.
        members.push_back(format("%@%@:%@", key, isUnknown ? "?" : "", summaryOfMember(json[key])));
    }
    return join(members, " ");
}

std::string APIObject::description() const { return format("%@ %p: {%@}", isa(), this, JSONDescription()); }

// Comparing and keeping

Dictionary APIObject::patchDictionaryForJSON(const Value& json, const Value& originalJSON) {
    auto* original = originalJSON.getIf<Dictionary>();
    // The patch begins as the whole new JSON, so added members are in it from the start; the loop
    // then deals with those that the original had.
    Dictionary patch = json.getIf<Dictionary>() ? *json.getIf<Dictionary>() : Dictionary();
    if (!original) return patch;
    for (auto& [key, before] : *original) {
        // From {a: 1, b: 2, c: {d: 1}} to {a: 1, c: {d: 1, e: 5}}, the unchanged a is dropped, the
        // missing b becomes null and c shrinks to {e: 5}. A changed array stays whole, as only
        // dictionaries are compared inside.
        const auto now = patch.find(key);
        if (now == patch.end())
            patch.emplace(key, nullValue());
        else if (now->second == before)
            patch.erase(now);
        else if (now->second.getIf<Dictionary>() && before.getIf<Dictionary>())
            now->second = patchDictionaryForJSON(now->second, before);
    }
    return patch;
}

bool APIObject::isEqual(const NSObject& other) const {
    auto* object = dynamic_cast<const APIObject*>(&other);
    if (!object) return false;
    // Asked both ways, so that the answer doesn't depend on which of the two objects is asked.
    const bool areRelated = apiClass().isKindOf(object->apiClass()) || object->apiClass().isKindOf(apiClass());
    return object == this || (areRelated && JSON() == object->JSON());
}

void APIObject::allowInArchives(const APIClass& objectClass) {
    // An object is made here just to learn the class name that archives use. The reader keeps a
    // reference to objectClass, which must therefore outlive all later unarchiving. What comes
    // back has its JSON but no user properties.
    NSKeyedUnarchiver::setClass(objectClass.makeEmpty()->isa().name(), [&objectClass](NSKeyedUnarchiver& coder) {
        const auto object = objectClass.makeEmpty();
        object->setJSON(coder.decodeObject("json"));
        return object;
    });
}

}  // namespace dulm
