#pragma once
#include "api_client/common/api_object.h"
#include "api_client/rest/date_time.h"

namespace dulm {

/// Chooses the class for a JSON dictionary: by its "kind", then by the surrogates. Never changes.
class PWXDObjectClassResolver : public NSObject {
public:
    explicit PWXDObjectClassResolver(ClassesByName kindMap, Surrogates surrogates = {})
        : kindMap_(std::move(kindMap)), surrogates_(std::move(surrogates)) {}
    virtual const APIClass* classForJSON(const Value& json, const APIClass* defaultClass) const;

private:
    const ClassesByName kindMap_;
    const Surrogates surrogates_;
};

/// What the REST client sends and receives: a typed view of a JSON dictionary. The classes of an API derive from it, and are generated
/// from its table. For one thread at a time.
class PWXDObject : public APIObject {
public:
    using Resolver = std::shared_ptr<const PWXDObjectClassResolver>;
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    template <class T = PWXDObject>
    static std::shared_ptr<T> objectWithJSON(Value json, Resolver resolver = nullptr) {
        const auto object = make<T>();
        object->setJSON(std::move(json));
        object->setObjectClassResolver(std::move(resolver));
        return object;
    }
    /// Of the class that the resolver chooses. Null for no members and no default class.
    static std::shared_ptr<PWXDObject> objectForJSON(Value json, const APIClass* defaultClass, Resolver resolver);
    /// What `objectForJSON` would make, without its JSON.
    static std::shared_ptr<PWXDObject> emptyObjectForJSON(const Value& json, const APIClass* defaultClass, Resolver resolver);

    const Resolver& objectClassResolver() const { return resolver_; }  // for its children; may be null
    void setObjectClassResolver(Resolver resolver) { resolver_ = std::move(resolver); }
    std::shared_ptr<APIObject> emptyCopy() const override;

protected:
    std::shared_ptr<APIObject> makeChild(const Value& json, const APIClass* declared) const override;

private:
    Resolver resolver_;
};

/// A list: each subclass declares the array that `collectionItemsKey()` names.
class PWXDCollectionObject : public PWXDObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    std::shared_ptr<PWXDObject> objectAtIndexedSubscript(size_t index) const;  // raises beyond the end
};

/// A reply that is a bare JSON array.
class PWXDResultArray : public PWXDCollectionObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    template <class T>
    std::vector<std::shared_ptr<T>> itemsWithItemClass() const {
        return elements<T>();
    }
};

/// A download that is kept as it came.
class PWXDDataObject : public PWXDObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    const Data& data() const { return data_; }
    void setData(Data data) { data_ = std::move(data); }
    const std::string& contentType() const { return contentType_; }
    void setContentType(std::string type) { contentType_ = std::move(type); }

    void didCopy(APIObject& copy) const override;
    std::string description() const override;

private:
    Data data_;
    std::string contentType_;
};

}  // namespace dulm
