/*
 * Makes JSON-RPC objects of the class that suits their JSON, and keeps the data that callers
 * attach to them. objectForJSON has emptyObjectForJSON choose the class, with the help of
 * surrogates, registered kinds and a default, and then gives the object its JSON. The surrogates
 * stay with the object, so that makeChild can choose its children's classes with them too.
 * Collections find their items by index or identifier.
 */
#include "api_client/jsonrpc/object.h"

#include "api_client/apis/calendar.api.h"
#include "api_client/common/json_values.h"

namespace dulm {

constinit const APIClass PWXObject::classTable{.makeEmpty = makeEmptyOf<PWXObject>};
constinit const APIClass PWXCollectionObject::classTable{&PWXObject::classTable, makeEmptyOf<PWXCollectionObject>};
constinit const APIClass PWXResultArray::classTable{&PWXCollectionObject::classTable, makeEmptyOf<PWXResultArray>};

// Kinds

namespace {
struct KindRegistry : NSObject {
    std::mutex mutex;
    // Starts with the calendar's kinds; further ones come in through registerObjectClassForKind.
    ClassesByName classes = calendarClassesByKind();
};
}  // namespace

void PWXObject::registerObjectClassForKind(const APIClass& objectClass, const std::string& kind) {
    auto& registry = shared<KindRegistry>();
    std::lock_guard guard(registry.mutex);
    // A later class for the same kind replaces the earlier one. Only the address is kept, so the
    // class table has to live as long as the registry.
    registry.classes[kind] = &objectClass;
}

const APIClass* PWXObject::registeredObjectClassForKind(const std::string& kind) {
    auto& registry = shared<KindRegistry>();
    std::lock_guard guard(registry.mutex);
    const auto found = registry.classes.find(kind);
    return found == registry.classes.end() ? nullptr : found->second;
}

// Making objects

std::shared_ptr<PWXObject> PWXObject::emptyObjectForJSON(const Value& json, const APIClass* defaultClass,
                                                         std::shared_ptr<const Surrogates> surrogates) {
    const APIClass* chosen =
        chooseClassForJSON(json, defaultClass ? defaultClass : &classTable, registeredObjectClassForKind, surrogates.get());
    // The registry takes any APIClass, so the choice may fall outside PWXObject's descendants, for
    // which the static cast below would be wrong.
    if (!chosen->isKindOf(classTable)) fail("a class of another client in a JSON-RPC call");
    auto object = std::static_pointer_cast<PWXObject>(chosen->makeEmpty());
    object->surrogates_ = std::move(surrogates);
    return object;
}

std::shared_ptr<PWXObject> PWXObject::objectForJSON(Value json, const APIClass* defaultClass,
                                                    std::shared_ptr<const Surrogates> surrogates) {
    if (!makesAnObject(json, defaultClass)) return nullptr;
    const auto object = emptyObjectForJSON(json, defaultClass, std::move(surrogates));
    // Comes last, since the class is chosen from the JSON that is moved away here. JSON without
    // members leaves the object empty.
    if (hasMembers(json)) object->setJSON(std::move(json));
    return object;
}

std::shared_ptr<APIObject> PWXObject::makeChild(const Value& json, const APIClass* declared) const {
    return emptyObjectForJSON(json, declared, surrogates_);
}

std::shared_ptr<APIObject> PWXObject::emptyCopy() const {
    // apiClass() is virtual, so the copy gets this object's real class. The caller's properties
    // aren't taken along.
    const auto copy = std::static_pointer_cast<PWXObject>(apiClass().makeEmpty());
    copy->surrogates_ = surrogates_;
    return copy;
}

// The caller's own

Value propertyIn(const Dictionary& properties, std::string_view key) {
    const auto found = properties.find(key);
    return found == properties.end() ? Value() : found->second;
}

void setPropertyIn(Dictionary& properties, const Value& value, const std::string& key) {
    if (value.isNull())
        properties.erase(key);
    else
        properties[key] = value;
}

Value PWXObject::propertyForKey(std::string_view key) const { return propertyIn(userProperties_, key); }
void PWXObject::setProperty(const Value& value, const std::string& key) { setPropertyIn(userProperties_, value, key); }
// Lives among the other properties, so setProperty with PWXUserDataKey changes it too.
Value PWXObject::userData() const { return propertyForKey(PWXUserDataKey); }
void PWXObject::setUserData(const Value& data) { setProperty(data, PWXUserDataKey); }

// Lists

std::shared_ptr<PWXObject> PWXCollectionObject::itemAtIndex(size_t index) const {
    const Array* items = itemsArray();
    return items && index < items->size() ? (*items)[index].object<PWXObject>() : nullptr;
}

std::shared_ptr<PWXObject> PWXCollectionObject::itemForIdentifier(const std::string& identifier) const {
    // Built at the first lookup and kept for later ones. emplace doesn't overwrite, so of two
    // items with the same identifier the first is found; items without one are left out.
    if (!identifierMap_) {
        identifierMap_.emplace();
        const Array none;
        const Array* items = itemsArray();
        // none stands in for a missing list. As a named Array it lets the conditional refer to
        // either one without a copy.
        for (auto& one : items ? *items : none) {
            const auto item = one.object<PWXObject>();
            const Value own = item ? item->valueForKey("identifier") : Value();
            if (!own.isNull()) identifierMap_->emplace(own.string(), item);
        }
    }
    const auto found = identifierMap_->find(identifier);
    return found == identifierMap_->end() ? nullptr : found->second;
}

}  // namespace dulm
