#pragma once
#include "api_client/common/json_backed.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

/// What the model objects of both clients can do, whatever their fields: compare, copy, describe and archive themselves, and hold
/// members that their class doesn't declare. For one thread at a time.
class APIObject : public JSONBacked, public NSCoding {
public:
    std::vector<std::string> additionalJSONKeys() const;
    Value additionalPropertyForName(std::string_view name) const;
    void setAdditionalProperty(const Value& value, std::string_view name) { setField(name, value); }
    Dictionary additionalProperties() const;

    /// The caller's own: never sent, copied or archived.
    const Dictionary& userProperties() const { return userProperties_; }
    void setUserProperties(Dictionary properties) { userProperties_ = std::move(properties); }

    std::string JSONString() const;  // for people; empty when there is no JSON, or none that can be written
    /// What to ask a server for to get just these members: "a,b/c,e(f)".
    std::string fieldsDescription() const { return fieldsDescriptionForJSON(JSON()); }
    static std::string fieldsDescriptionForJSON(const Value& json);
    static std::vector<std::string> fieldsElementsForJSON(const Value& json);
    /// What has changed; a member that is gone stands there as a JSON null.
    static Dictionary patchDictionaryForJSON(const Value& json, const Value& originalJSON);

    /// Puts the items of the page before in front of this one's.
    void prependItems(const APIObject& earlierPage);
    std::string_view collectionItemsKey() const;

    bool isEqual(const NSObject& other) const override;  // related classes and equal JSON
    size_t hash() const override { return 0; }           // the JSON may change while the object is in a set
    std::string description() const override;

    void encodeWithCoder(NSKeyedArchiver& coder) const override { coder.encodeObject(JSON(), "json"); }
    /// Lets objects of this class come out of archives.
    static void allowInArchives(const APIClass& objectClass);

    /// An object of the same class, with the same rules for its children, and no JSON.
    virtual std::shared_ptr<APIObject> emptyCopy() const = 0;
    /// Gives a copy what it needs beside the JSON.
    virtual void didCopy(APIObject&) const {}

protected:
    /// For an object whose JSON is a bare array.
    template <class T>
    std::vector<std::shared_ptr<T>> elements() const {
        return json_ ? read<std::vector<std::shared_ptr<T>>>(*json_) : std::vector<std::shared_ptr<T>>();
    }
    const Array* itemsArray() const;  // of a list; null when they are absent
    std::string JSONDescription() const;

    Dictionary userProperties_;
};

/// Shares nothing with the object.
template <std::derived_from<APIObject> T>
std::shared_ptr<T> copyOf(const std::shared_ptr<T>& object) {
    const auto copy = std::static_pointer_cast<T>(object->emptyCopy());
    copy->setJSON(object->JSON());
    object->didCopy(*copy);
    return copy;
}

/// What to send in a patch call; null when nothing has changed.
template <std::derived_from<APIObject> T>
std::shared_ptr<T> patchObjectFromOriginal(const std::shared_ptr<T>& object, const APIObject& original) {
    Dictionary changes = APIObject::patchDictionaryForJSON(object->JSON(), original.JSON());
    if (changes.empty()) return nullptr;
    const auto patch = std::static_pointer_cast<T>(object->emptyCopy());
    patch->setJSON(std::move(changes));
    return patch;
}

/// The class of the JSON's "kind" where that may count and `classForKind` knows it, else the default; then that one's surrogate.
const APIClass* chooseClassForJSON(const Value& json, const APIClass* defaultClass,
                                   const std::function<const APIClass*(const std::string&)>& classForKind, const Surrogates* surrogates);

/// Whether a result is worth an object. One without members needs a default class; a bare text or number is logged and skipped.
bool makesAnObject(const Value& json, const APIClass* defaultClass);

template <class T>
std::vector<std::shared_ptr<T>> objectsFromArray(std::vector<std::shared_ptr<T>> objects, const Value& value, std::string_view keyPath) {
    std::erase_if(objects, [&](auto& one) { return one->valueForKeyPath(keyPath) != value; });
    return objects;
}

template <class T>
std::shared_ptr<T> firstObjectFromArray(const std::vector<std::shared_ptr<T>>& objects, const Value& value, std::string_view keyPath) {
    for (auto& one : objects)
        if (one->valueForKeyPath(keyPath) == value) return one;
    return nullptr;
}

}  // namespace dulm
