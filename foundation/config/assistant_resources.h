#pragma once
#include "foundation/config/updatable_resource.h"
#include "platform/dispatch/process.h"

namespace dulm {

// Where the assistant is offered, and in which languages its reminders are. Both come from files that a newer copy may add to while the
// program runs. They lie here because the screens' toolkit asks them. On the main thread.

/// "VeyResources.plist".
class JEUVeyResourcesList : public NSObject {
public:
    static JEUVeyResourcesList& sharedList() { return shared<JEUVeyResourcesList>(); }
    std::vector<std::string> supportedLocales() const;  // country codes: "US"

private:
    const std::shared_ptr<XNUpdatableResource> resources_ = make<XNUpdatableResource>("VeyResources.plist");
};

/// "Reminders.plist".
class JEURemindersConfig : public NSObject {
public:
    static JEURemindersConfig& sharedList() { return shared<JEURemindersConfig>(); }

    /// By the language as the phone lists it among the user's preferred ones; each is a dictionary of its phrases.
    const Dictionary& supportedLanguages() const { return supportedLanguages_; }
    // In the user's first language; else in English.
    std::string queryPrefixString() const { return phrase("QueryPrefix", "remind me to"); }
    std::string zeroSuggestString() const { return phrase("ZeroSuggestString", "remind me to…"); }

    const std::shared_ptr<BXRUpdatableResource>& reminders() const { return reminders_; }
    void setReminders(std::shared_ptr<BXRUpdatableResource> reminders) { reminders_ = std::move(reminders); }

private:
    void didMake() override;
    std::string phrase(const char* key, const char* fallback) const;

    Dictionary supportedLanguages_;
    std::shared_ptr<BXRUpdatableResource> reminders_;
};

}  // namespace dulm
