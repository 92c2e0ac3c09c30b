/*
 * Describes the JSON of a failed call through field tables, and converts between such error
 * objects and NSError. An object made from an NSError remembers it, so converting back restores
 * that error's domain and code. The error that comes out carries the object under
 * PWXDStructuredErrorKey, where underlyingObjectForError finds it again.
 */
#include "api_client/rest/error_object.h"

#include "api_client/common/api_service.h"
#include "api_client/common/json_values.h"

namespace dulm {

constexpr APIField errorItemFields[] = {{"domain", "domain"}, {"reason", "reason"}, {"message", "message"}, {"location", "location"}};
constinit const APIClass PWXDErrorObjectErrorItem::classTable{&PWXDObject::classTable, makeEmptyOf<PWXDErrorObjectErrorItem>,
                                                              errorItemFields};

// The JSON key is "@type", unlike the field's name, and it is the key that the getter asks for.
constexpr APIField errorDetailFields[] = {{"type", "@type"}, {"detail", "detail"}};
constinit const APIClass PWXDErrorObjectDetail::classTable{&PWXDObject::classTable, makeEmptyOf<PWXDErrorObjectDetail>, errorDetailFields};

constexpr APIField restErrorFields[] = {
    {"code", "code", FieldType::Number},
    {"message", "message"},
    {"status", "status"},
    {"errors", "errors", FieldType::Object, &PWXDErrorObjectErrorItem::classTable},
    {"details", "details", FieldType::Object, &PWXDErrorObjectDetail::classTable},
};
constinit const APIClass PWXDErrorObject::classTable{&PWXDObject::classTable, makeEmptyOf<PWXDErrorObject>, restErrorFields};

std::shared_ptr<PWXDErrorObject> PWXDErrorObject::objectWithFoundationError(const NSError& error) {
    // The JSON holds just the code and the description; domain and user info survive only in
    // madeFrom_.
    const auto object = objectWithJSON<PWXDErrorObject>(Dictionary{{"code", error.code()}, {"message", error.description()}});
    object->madeFrom_ = error;
    return object;
}

NSError PWXDErrorObject::foundationError() {
    // No remembered error means that the object came from JSON, so its code is reported in the
    // domain for the server's codes.
    if (!madeFrom_) return errorFromErrorObject(strong(this), PWXDErrorObjectDomain, PWXDStructuredErrorKey);
    // The object is put into a new error and not into madeFrom_, since an object that owned an
    // error owning the object would never be freed.
    return NSError(madeFrom_.domain(), madeFrom_.code(), mergedOver(madeFrom_.userInfo(), {{PWXDStructuredErrorKey, strong(this)}}));
}

std::shared_ptr<PWXDErrorObject> PWXDErrorObject::underlyingObjectForError(const NSError& error) {
    return Value(error.userInfo())[PWXDStructuredErrorKey].object<PWXDErrorObject>();
}

}  // namespace dulm
