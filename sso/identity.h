#pragma once
#include "platform/base/object.h"

namespace dulm {

/// An account that the user has signed in with on this phone. SSOService owns them all and gets their tokens. An identity stays the same
/// object when its credentials are renewed, and keeps its user ID when they are gone. May be asked on any thread.
class SSOIdentity : public NSObject {
public:
    using Ref = std::shared_ptr<SSOIdentity>;

    virtual std::string userEmail() const = 0;
    virtual std::string userID() const = 0;
    virtual std::string hashedUserID() const = 0;
    virtual bool isSignedIn() const = 0;
    virtual bool hasValidAuth() const = 0;
    virtual std::string userFullName() const = 0;
    virtual bool canSelect() const = 0;
    /// Whether the account has that service; none while the server hasn't told.
    virtual std::optional<bool> identityPropertyForKey(const std::string& key) const = 0;
};

}  // namespace dulm
