#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// What the phone's user lets the application see and do. (The location has rules of its own: platform/location.) Remembered from one
/// launch to the next. May be used on any thread.
class Permissions : public NSObject {
public:
    static Permissions& current() { return shared<Permissions>(); }

    enum Kind { Calendar, Contacts, Notifications, Microphone };
    enum Status { NotDetermined = 0, Restricted = 1, Denied = 2, Authorized = 3 };
    Status status(Kind kind) const;
    /// The user is only ever asked once. Answers later, on the main queue.
    void request(Kind kind, std::function<void(bool granted)> answered);

    // The user
    std::atomic<Status> answerToPrompt = Authorized;
    void setStatus(Kind kind, Status status);
};

}  // namespace dulm
