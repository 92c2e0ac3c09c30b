#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// The library's texts by number. Each one's key is "Kibrona" and its name, slips of the pen included.
enum class VOBStringID {
    LinkRequestVerificationCode = 0,
    SubtitleNoAccountAvailable,
    SecuritySectionTitle,
    NotificationPermissionDecline,
    TouchIDReason,
    TitleVerificationCode,
    NotificationPermissionAccept,
    SubtitleVerificationCodePurpose,
    SubtitleVerificationCodeOwner,
    NotificationPermissionTitle,
    VerificationCodeAccessiblityHint = 10,
    SubtitleVerificationCodeUnavailable,
    VerificationCodeButton,
    NotiticationPermissionText,
};

/// The texts of the library, from its bundle among the resources. May be read on any thread.
class VOBResources : public NSObject {
public:
    static VOBResources& resources() { return shared<VOBResources>(); }
    VOBResources() { setBundleName("KibronaBundle"); }

    void setBundleName(const std::string& name);  // empty: the program's own resources
    const std::string& bundleName() const { return bundleName_; }
    const std::string& fullBundleName() const { return fullBundleName_; }  // empty when there is no such bundle

    std::string stringForID(VOBStringID id) const;  // the key itself where there is no text; raises for an unknown number

private:
    std::string bundleName_, fullBundleName_;
};

}  // namespace dulm
