#pragma once
#include "api_client/common/api_object.h"
#include "api_client/jsonrpc/date_time.h"

namespace dulm {

/// What the JSON-RPC client sends and receives: a typed view of a JSON dictionary. The classes of an API derive from it, and are
/// generated from its table. For one thread at a time.
class PWXObject : public APIObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    template <class T = PWXObject>
    static std::shared_ptr<T> objectWithJSON(Value json) {
        const auto object = make<T>();
        object->setJSON(std::move(json));
        return object;
    }
    /// Another view of the very same JSON: what is written through one shows in the other.
    template <class T = PWXObject>
    static std::shared_ptr<T> objectWithJSONOf(PWXObject& other) {
        const auto object = make<T>();
        static_cast<PWXObject&>(*object).json_ = other.storage();
        return object;
    }
    /// Of the class that its "kind" is registered for, else of the default class. Null for no members and no default class, and for
    /// a bare text or number.
    static std::shared_ptr<PWXObject> objectForJSON(Value json, const APIClass* defaultClass, std::shared_ptr<const Surrogates> surrogates);

    /// For the whole process. The kinds of the calendar are known from the start.
    static void registerObjectClassForKind(const APIClass& objectClass, const std::string& kind);
    static const APIClass* registeredObjectClassForKind(const std::string& kind);

    const std::shared_ptr<const Surrogates>& surrogates() const { return surrogates_; }  // for its children; may be null
    void setSurrogates(std::shared_ptr<const Surrogates> surrogates) { surrogates_ = std::move(surrogates); }
    Value propertyForKey(std::string_view key) const;
    void setProperty(const Value& value, const std::string& key);  // null removes
    Value userData() const;
    void setUserData(const Value& data);

    std::shared_ptr<APIObject> emptyCopy() const override;
    /// What `objectForJSON` would make, without its JSON.
    static std::shared_ptr<PWXObject> emptyObjectForJSON(const Value& json, const APIClass* defaultClass,
                                                         std::shared_ptr<const Surrogates> surrogates);

protected:
    std::shared_ptr<APIObject> makeChild(const Value& json, const APIClass* declared) const override;

private:
    std::shared_ptr<const Surrogates> surrogates_;
};

/// A list: each subclass declares its `items`.
class PWXCollectionObject : public PWXObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    std::shared_ptr<PWXObject> itemAtIndex(size_t index) const;  // null beyond the end
    /// The first item that has it, among the items as they were at the first question.
    std::shared_ptr<PWXObject> itemForIdentifier(const std::string& identifier) const;
    void resetIdentifierMap() { identifierMap_.reset(); }

private:
    mutable std::optional<std::map<std::string, std::shared_ptr<PWXObject>>> identifierMap_;
};

/// A result that is a bare JSON array.
class PWXResultArray : public PWXCollectionObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    template <class T>
    std::vector<std::shared_ptr<T>> itemsWithItemClass() const {
        return elements<T>();
    }
};

// The properties that objects, services and tickets keep for their callers.
inline constexpr const char* PWXUserDataKey = "_userData";
Value propertyIn(const Dictionary& properties, std::string_view key);
void setPropertyIn(Dictionary& properties, const Value& value, const std::string& key);  // null removes

}  // namespace dulm
