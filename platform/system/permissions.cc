/*
 * Keeps one status per kind in a defaults suite of its own, and lets a request settle only what is
 * still undetermined.
 */
#include "platform/system/permissions.h"

#include "platform/storage/user_defaults.h"

namespace dulm {

// Indexed by Kind, so the order must be that of the enum.
constexpr const char* namesOfPermissions[] = {"calendar", "contacts", "notifications", "microphone"};

static NSUserDefaults& givenPermissions() { return NSUserDefaults::suiteNamed("Permissions"); }

Permissions::Status Permissions::status(Kind kind) const {
    const int64_t kept = givenPermissions().integerForKey(namesOfPermissions[kind]);
    // A number outside the enum, such as 7, counts as Denied.
    return kept >= NotDetermined && kept <= Authorized ? Status(kept) : Denied;
}

void Permissions::setStatus(Kind kind, Status status) {
    givenPermissions().setObject(int(status), namesOfPermissions[kind]);
    givenPermissions().synchronize();
}

void Permissions::request(Kind kind, std::function<void(bool)> answered) {
    mainQueue()->async(weakly(this, [this, kind, answered] {
        // Any status but NotDetermined stays, so a second request only repeats the first answer.
        if (status(kind) == NotDetermined) setStatus(kind, answerToPrompt);
        answered(status(kind) == Authorized);
    }));
}

}  // namespace dulm
