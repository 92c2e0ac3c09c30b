/*
 * Keeps an object's JSON in shared storage and reads it either as plain JSON or as typed fields.
 * Typed reads turn nested dictionaries into child objects in place, so later reads meet the same
 * children and edits to them show in the parent. plain reverses this for output by copying the
 * whole tree and unfolding children into dictionaries.
 */
#include "api_client/common/json_backed.h"

#include "api_client/common/api_object.h"
#include "api_client/common/json_values.h"
#include "platform/base/text.h"

namespace dulm {

// As JSON

Value JSONBacked::plain(const Value& member) {
    if (auto* dictionary = member.getIf<Dictionary>()) {
        Dictionary copy;
        for (auto& [key, one] : *dictionary) copy.emplace_hint(copy.end(), key, plain(one));
        return copy;
    }
    if (auto* array = member.getIf<Array>()) {
        Array copy;
        for (auto& one : *array) copy.push_back(plain(one));
        return copy;
    }
    if (const auto child = member.object<JSONBacked>()) return child->json_ ? plain(*child->json_) : Dictionary();
    if (const auto dateTime = member.object<StoredText>()) return dateTime->text;
    return member;
}

Value JSONBacked::JSON() const { return json_ ? plain(*json_) : Value(); }

// Replaces the storage instead of writing into it, so an object that shares the old storage no
// longer follows this one.
void JSONBacked::setJSON(Value json) { json_ = json.isNull() ? nullptr : std::make_shared<Value>(std::move(json)); }

const std::shared_ptr<Value>& JSONBacked::storage() {
    if (!json_) setJSON(Dictionary());
    return json_;
}

// The pointer leads into the live storage, which is how const readers can convert a member in
// place. It must not be kept past an erase of that member or a change of storage.
Value* JSONBacked::find(std::string_view key) const {
    auto* members = json_ ? json_->getIf<Dictionary>() : nullptr;
    if (!members) return nullptr;
    const auto found = members->find(key);
    return found == members->end() ? nullptr : &found->second;
}

// An absent key gives nullopt, while a stored JSON null gives a null Value.
std::optional<Value> JSONBacked::JSONValueForKey(std::string_view key) const {
    const Value* member = find(key);
    if (!member) return std::nullopt;
    return plain(*member);
}

void JSONBacked::setJSONValue(std::optional<Value> value, std::string_view key) {
    // No value means removal, which never creates storage; a null Value is stored as a member.
    if (!value) {
        if (find(key)) json_->getIf<Dictionary>()->erase(std::string(key));
        return;
    }
    // JSON that isn't a dictionary, such as an array, is overwritten here. storage() has also made
    // sure that json_ isn't null for the next line.
    if (!storage()->getIf<Dictionary>()) *json_ = Dictionary();
    json_->getIf<Dictionary>()->insert_or_assign(std::string(key), std::move(*value));
}

// As fields

std::optional<Number> JSONBacked::numberIn(const Value& member) {
    if (auto* number = member.getIf<Number>()) return *number;
    if (!member.getIf<std::string>()) return std::nullopt;
    const Value converted = NumberFromJSONString(member);
    auto* number = converted.getIf<Number>();
    return number ? std::optional(*number) : std::nullopt;
}

void JSONBacked::turnIntoObjects(Value& member, const APIClass* declared) const {
    if (auto* array = member.getIf<Array>())
        for (auto& one : *array) turnIntoObjects(one, declared);
    // Members that are already objects stop here, so converting twice is harmless and keeps their
    // identity.
    if (!member.getIf<Dictionary>()) return;
    auto child = makeChild(member, declared);
    child->setJSON(std::move(member));
    member = std::move(child);
}

std::shared_ptr<JSONBacked> JSONBacked::objectIn(Value& member, const APIClass& declared) const {
    if (member.getIf<Dictionary>()) turnIntoObjects(member, &declared);
    auto child = member.object<JSONBacked>();
    if (!child || child->apiClass().isKindOf(declared)) return child;
    // The child has another class, so a second object of the declared class is put over the same
    // storage: a member set through one shows in the other. The parent keeps the first child.
    // storage() creates a dictionary if the child had none, so there is something to share.
    std::shared_ptr<JSONBacked> view = makeChild(Value(), &declared);
    view->json_ = child->storage();
    return view->apiClass().isKindOf(declared) ? view : nullptr;
}

Value JSONBacked::readAs(Value& member, const APIField& field) const {
    if (field.type == FieldType::Number) return NumberFromJSONString(member);
    if (field.type != FieldType::Object) return plain(member);
    turnIntoObjects(member, field.objectClass);
    return member;
}

Value JSONBacked::valueForKey(std::string_view property) const {
    const APIField* field = apiClass().field(property);
    Value* member = field ? find(field->key) : nullptr;
    return member ? readAs(*member, *field) : Value();
}

// Takes one step per call: "a.b.c" reads "a" here and passes "b.c" to that child. A step that
// yields no object, an array included, ends in a null Value.
Value JSONBacked::valueForKeyPath(std::string_view path) const {
    const size_t dot = path.find('.');
    const Value first = valueForKey(path.substr(0, dot));
    if (dot == std::string_view::npos) return first;
    const auto child = first.object<JSONBacked>();
    return child ? child->valueForKeyPath(path.substr(dot + 1)) : Value();
}

}  // namespace dulm
