#pragma once
#include "accounts/account.h"
#include "accounts/account_source.h"
#include "platform/storage/kept_file.h"

namespace dulm {

/// Posted with the current account as sender, on the thread that changed one of its saved fields.
inline constexpr const char* kJEUCurrentAccountPreferenceDidChange = "kJEUCurrentAccountPreferenceDidChange";

/// All accounts that were ever current on this phone, the last added first: `serviceInstance<JEUAccountsController>()`. Reads its file
/// when it is made, and writes it at every change. May be used on any thread, but for removing the current account. Its lock is taken
/// before an account's, never after.
class JEUAccountsController : public NSObject, public JEUAccountDelegate, private Guarded {
public:
    explicit JEUAccountsController(const std::string& filename = "Accounts.plist");
    const std::string& storagePath() const { return file_.path; }

    std::vector<JEUAccount::Ref> accounts() const { return read(accounts_); }
    size_t count() const { return accounts().size(); }
    JEUAccount::Ref accountForUsername(const std::string& username) const;
    JEUAccount::Ref accountForIdentityID(const std::string& identityID) const;

    void addAccount(const JEUAccount::Ref& account);  // or moves it to the front
    void removeAccount(const JEUAccount::Ref& account);
    void removeDataForAccount(const JEUAccount::Ref& account, JEUAccountSource source);  // signs the current one out first
    void removeAllAccountDataWithSource(JEUAccountSource source);

    void accountDataDidChange(const JEUAccount::Ref& account) override;
    void save() { file_.saveChange(); }
    bool isSaved() { return file_.save(); }  // all of it; else it will be once there is room
    /// Where the file couldn't be read before, its accounts follow those that were added meanwhile.
    void restore() { file_.read(); }

private:
    void didMake() override { wasUnread_ = !file_.read(); }
    JEUAccount::Ref firstAccountWith(std::string (JEUAccount::*field)() const, const std::string& text) const;
    Value savedAccounts() const;
    bool takeIn(const Value& saved);
    void didSave() const;

    std::vector<JEUAccount::Ref> accounts_;
    bool wasUnread_ = false;
    KeptFile file_;
};

}  // namespace dulm
