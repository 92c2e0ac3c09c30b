/*
 * Finds the text for a number, in the strings of a named bundle if one is set. The number picks a
 * key from the table, and the key is looked up.
 */
#include "sign_in_approval/resources.h"

#include "platform/base/format.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/text/strings_table.h"

namespace dulm {

/// In the order of VOBStringID.
constexpr const char* kibronaStringKeys[] = {
    "KibronaLinkRequestVerificationCode",
    "KibronaSubtitleNoAccountAvailable",
    "KibronaSecuritySectionTitle",
    "KibronaNotificationPermissionDecline",
    "KibronaTouchIDReason",
    "KibronaTitleVerificationCode",
    "KibronaNotificationPermissionAccept",
    "KibronaSubtitleVerificationCodePurpose",
    "KibronaSubtitleVerificationCodeOwner",
    "KibronaNotificationPermissionTitle",
    "KibronaVerificationCodeAccessiblityHint",
    "KibronaSubtitleVerificationCodeUnavailable",
    "KibronaVerificationCodeButton",
    "KibronaNotiticationPermissionText",
};
// Checks the length, not the order: two swapped keys compile and show each other's text.
static_assert(std::size(kibronaStringKeys) == size_t(VOBStringID::NotiticationPermissionText) + 1);

void VOBResources::setBundleName(const std::string& name) {
    bundleName_ = name;
    const auto path = name.empty() ? std::nullopt : NSBundle::mainBundle().pathForResource(name, "bundle");
    // Stays empty if the bundle isn't found, which stringForID() takes as missing when a name was
    // given.
    fullBundleName_ = path ? lastPathComponent(*path) : "";
}

std::string VOBResources::stringForID(VOBStringID id) const {
    // The cast turns a negative number into a huge one, so this catches it too.
    if (size_t(id) >= std::size(kibronaStringKeys)) throw NSException(NSException::range, format("No text has the number %d", id));
    const char* key = kibronaStringKeys[size_t(id)];
    const bool isBundleMissing = !bundleName_.empty() && fullBundleName_.empty();
    return isBundleMissing ? key : localizedStringForKey(key, key, "Kibrona", fullBundleName_);
}

}  // namespace dulm
