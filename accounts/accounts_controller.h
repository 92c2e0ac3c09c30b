#pragma once
#include "accounts/account.h"
#include "accounts/account_source.h"

namespace dulm {

/// Posted with the current account as sender, on the thread that changed one of its saved fields.
inline constexpr const char* kJEUCurrentAccountPreferenceDidChange = "kJEUCurrentAccountPreferenceDidChange";

/// All accounts that were ever current on this phone, the last added first: `serviceInstance<JEUAccountsController>()`. Reads its file
/// when it is made, and writes it at every change. May be used on any thread, but for removing the current account. Its lock is taken
/// before an account's, never after.
class JEUAccountsController : public NSObject, public JEUAccountDelegate, private Guarded {
public:
    explicit JEUAccountsController(const std::string& filename = "Accounts.plist");
    const std::string storagePath;

    std::vector<JEUAccount::Ref> accounts() const { return read(accounts_); }
    size_t count() const { return accounts().size(); }
    JEUAccount::Ref accountForUsername(const std::string& username) const;
    JEUAccount::Ref accountForIdentityID(const std::string& identityID) const;

    void addAccount(const JEUAccount::Ref& account);  // or moves it to the front
    void removeAccount(const JEUAccount::Ref& account);
    void removeDataForAccount(const JEUAccount::Ref& account, JEUAccountSource source);  // signs the current one out first
    void removeAllAccountDataWithSource(JEUAccountSource source);

    void accountDataDidChange(const JEUAccount::Ref& account) override;
    void save();
    void restore();  // a damaged file is set aside, and the list stays as it is
    /// A file that couldn't be read is not written over until this has read it; its accounts then follow those that were added meanwhile.
    void restoreIfUnread();

private:
    void didMake() override { restore(); }
    JEUAccount::Ref firstAccountWith(std::string (JEUAccount::*field)() const, const std::string& text) const;
    std::optional<std::vector<JEUAccount::Ref>> readAccounts() const;

    std::vector<JEUAccount::Ref> accounts_;
    bool isFileUnread_ = false;
};

}  // namespace dulm
