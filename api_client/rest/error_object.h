#pragma once
#include "api_client/rest/object.h"

namespace dulm {

inline constexpr const char* PWXDErrorObjectDomain = "com.quemba.PWXDErrorObjectDomain";  // its codes are the server's
inline constexpr const char* PWXDStructuredErrorKey = "PWXDStructuredError";

class PWXDErrorObjectErrorItem : public PWXDObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    using Text = std::optional<std::string>;
    Text domain() const { return getField<Text>("domain"); }
    Text reason() const { return getField<Text>("reason"); }
    Text message() const { return getField<Text>("message"); }
    Text location() const { return getField<Text>("location"); }
};

class PWXDErrorObjectDetail : public PWXDObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }

    std::optional<std::string> type() const { return getField<std::optional<std::string>>("@type"); }
    std::optional<std::string> detail() const { return getField<std::optional<std::string>>("detail"); }
};

/// Why a call failed: the "error" member of a reply, or an error of the phone's own in the same form.
class PWXDErrorObject : public PWXDObject {
public:
    static const APIClass classTable;
    const APIClass& apiClass() const override { return classTable; }
    static std::shared_ptr<PWXDErrorObject> objectWithFoundationError(const NSError& error);

    using Items = std::vector<std::shared_ptr<PWXDErrorObjectErrorItem>>;
    using Details = std::vector<std::shared_ptr<PWXDErrorObjectDetail>>;
    std::optional<Number> code() const { return getField<std::optional<Number>>("code"); }
    std::optional<std::string> message() const { return getField<std::optional<std::string>>("message"); }
    std::optional<std::string> status() const { return getField<std::optional<std::string>>("status"); }
    Items errors() const { return getField<Items>("errors"); }
    Details details() const { return getField<Details>("details"); }

    NSError foundationError();
    /// The object that an error was made from; null for any other error.
    static std::shared_ptr<PWXDErrorObject> underlyingObjectForError(const NSError& error);

private:
    NSError madeFrom_;
};

}  // namespace dulm
