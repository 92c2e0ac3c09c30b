/*
 * Describes the JSON-RPC error and its details as field tables, and links the object to NSError
 * through PWXStructuredErrorKey, which foundationError hands on and underlyingObjectForError looks
 * up in the userInfo.
 */
#include "api_client/jsonrpc/error_object.h"

#include "api_client/common/api_service.h"

namespace dulm {

constexpr APIField errorDataFields[] = {{"domain", "domain"}, {"reason", "reason"}, {"message", "message"}, {"location", "location"}};
constinit const APIClass PWXErrorObjectData::classTable{&PWXObject::classTable, makeEmptyOf<PWXErrorObjectData>, errorDataFields};

// The getters ask for these same keys, with types that have to fit: code as a Number, data as
// objects of the class named here.
constexpr APIField rpcErrorFields[] = {
    {"code", "code", FieldType::Number},
    {"message", "message"},
    {"data", "data", FieldType::Object, &PWXErrorObjectData::classTable},
};
constinit const APIClass PWXErrorObject::classTable{&PWXObject::classTable, makeEmptyOf<PWXErrorObject>, rpcErrorFields};

NSError PWXErrorObject::foundationError() { return errorFromErrorObject(strong(this), PWXJSONRPCErrorDomain, PWXStructuredErrorKey); }

std::shared_ptr<PWXErrorObject> PWXErrorObject::underlyingObjectForError(const NSError& error) {
    return propertyIn(error.userInfo(), PWXStructuredErrorKey).object<PWXErrorObject>();
}

}  // namespace dulm
