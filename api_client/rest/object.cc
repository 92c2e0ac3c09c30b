/*
 * Creates the typed objects that wrap JSON, choosing the class of each through an optional
 * resolver. The resolver is stored in the object and handed on to its children and copies, so a
 * whole tree is typed by the same rules. Creating an object and filling it are separate steps,
 * which lets children and batch results start from an empty object of the right class.
 */
#include "api_client/rest/object.h"

#include "api_client/common/json_values.h"
#include "platform/base/format.h"

namespace dulm {

constinit const APIClass PWXDObject::classTable{.makeEmpty = makeEmptyOf<PWXDObject>};
constinit const APIClass PWXDCollectionObject::classTable{&PWXDObject::classTable, makeEmptyOf<PWXDCollectionObject>};
constinit const APIClass PWXDResultArray::classTable{&PWXDCollectionObject::classTable, makeEmptyOf<PWXDResultArray>};
constinit const APIClass PWXDDataObject::classTable{&PWXDObject::classTable, makeEmptyOf<PWXDDataObject>};

const APIClass* PWXDObjectClassResolver::classForJSON(const Value& json, const APIClass* defaultClass) const {
    // A kind that isn't in the map gives null rather than an exception from at().
    auto classForKind = [this](const std::string& kind) { return kindMap_.contains(kind) ? kindMap_.at(kind) : nullptr; };
    return chooseClassForJSON(json, defaultClass, classForKind, &surrogates_);
}

std::shared_ptr<PWXDObject> PWXDObject::emptyObjectForJSON(const Value& json, const APIClass* defaultClass, Resolver resolver) {
    if (!defaultClass) defaultClass = &classTable;
    // Without a resolver, or when it makes no choice, the default class is used, and that is
    // PWXDObject itself if the caller named none.
    const APIClass* chosen = resolver ? resolver->classForJSON(json, defaultClass) : nullptr;
    if (!chosen) chosen = defaultClass;
    // The static cast below is only valid for classes derived from PWXDObject, so a class table
    // from elsewhere has to stop here.
    if (!chosen->isKindOf(classTable)) fail("a class of another client in a REST call");
    auto object = std::static_pointer_cast<PWXDObject>(chosen->makeEmpty());
    object->resolver_ = std::move(resolver);
    return object;
}

std::shared_ptr<PWXDObject> PWXDObject::objectForJSON(Value json, const APIClass* defaultClass, Resolver resolver) {
    // Has to be asked first, because emptyObjectForJSON falls back to PWXDObject and would make an
    // object even where null is the answer.
    if (!makesAnObject(json, defaultClass)) return nullptr;
    const auto object = emptyObjectForJSON(json, defaultClass, std::move(resolver));
    // The JSON is moved only now, after its content has served to choose the class.
    if (hasMembers(json)) object->setJSON(std::move(json));
    return object;
}

std::shared_ptr<APIObject> PWXDObject::makeChild(const Value& json, const APIClass* declared) const {
    return emptyObjectForJSON(json, declared, resolver_);
}

std::shared_ptr<APIObject> PWXDObject::emptyCopy() const {
    // apiClass() is virtual, so the copy has the class of the actual object. The new object starts
    // without a resolver, which is why it is set by hand.
    const auto copy = std::static_pointer_cast<PWXDObject>(apiClass().makeEmpty());
    copy->resolver_ = resolver_;
    return copy;
}

std::shared_ptr<PWXDObject> PWXDCollectionObject::objectAtIndexedSubscript(size_t index) const {
    // A missing array and an index past the end both raise a range exception, but with different
    // texts. With 3 items, index 3 is already beyond the end.
    const Array* items = itemsArray();
    if (!items)
        throw NSException(NSException::range,
                          format("index %tu beyond bounds (%@ property \"%@\" is nil)", index, isa(), collectionItemsKey()));
    if (index >= items->size()) throw NSException(NSException::range, format("index %tu beyond bounds (%tu items)", index, items->size()));
    return (*items)[index].object<PWXDObject>();
}

void PWXDDataObject::didCopy(APIObject& copy) const {
    // Data and content type live outside the JSON and must be copied here. The cast relies on the
    // copy having this class, as emptyCopy makes it.
    static_cast<PWXDDataObject&>(copy).data_ = data_;
    static_cast<PWXDDataObject&>(copy).contentType_ = contentType_;
}

std::string PWXDDataObject::description() const {
    const std::string members = JSONDescription();
    return format("%@ %p: %tu bytes, contentType:%@ %@", isa(), this, data_.size(), contentType_,
                  members.empty() ? "" : format("{%@}", members));
}

}  // namespace dulm
