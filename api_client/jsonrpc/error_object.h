#pragma once
#include "api_client/jsonrpc/object.h"

namespace dulm {

inline constexpr const char* PWXJSONRPCErrorDomain = "com.quemba.PWXJSONRPCErrorDomain";  // its codes are the server's
inline constexpr const char* PWXStructuredErrorKey = "PWXStructuredError";

/// One detail of an error.
class PWXErrorObjectData : public PWXObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    using Text = std::optional<std::string>;
    Text domain() const { return getField<Text>("domain"); }
    Text reason() const { return getField<Text>("reason"); }
    Text message() const { return getField<Text>("message"); }
    Text location() const { return getField<Text>("location"); }
};

/// The "error" member of a reply.
class PWXErrorObject : public PWXObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    using Details = std::vector<std::shared_ptr<PWXErrorObjectData>>;
    std::optional<Number> code() const { return getField<std::optional<Number>>("code"); }
    std::optional<std::string> message() const { return getField<std::optional<std::string>>("message"); }
    Details data() const { return getField<Details>("data"); }

    NSError foundationError();
    /// The object that an error was made from; null for any other error.
    static std::shared_ptr<PWXErrorObject> underlyingObjectForError(const NSError& error);
};

}  // namespace dulm
