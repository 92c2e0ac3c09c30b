#include "accounts/accounts_controller.h"

#include "accounts/current_account_manager.h"
#include "accounts/web/private_data_manager.h"
#include "foundation/categories/errors.h"
#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/property_list.h"

namespace dulm {

JEUAccountsController::JEUAccountsController(const std::string& filename)
    : storagePath(BXRFilePaths::filePaths().libraryPathWithName(filename)) {}

JEUAccount::Ref JEUAccountsController::firstAccountWith(std::string (JEUAccount::*field)() const, const std::string& text) const {
    if (text.empty()) return nullptr;
    for (auto& account : accounts())
        if (((*account).*field)() == text) return account;
    return nullptr;
}

JEUAccount::Ref JEUAccountsController::accountForUsername(const std::string& username) const {
    return firstAccountWith(&JEUAccount::username, username);
}

JEUAccount::Ref JEUAccountsController::accountForIdentityID(const std::string& identityID) const {
    return firstAccountWith(&JEUAccount::identityUserID, identityID);
}

void JEUAccountsController::addAccount(const JEUAccount::Ref& account) {
    std::lock_guard guard(lock_);
    account->setDelegate(strong(this));
    std::erase(accounts_, account);
    accounts_.insert(accounts_.begin(), account);
    save();
}

void JEUAccountsController::removeAccount(const JEUAccount::Ref& account) {
    JEUPrivateDataManager::sharedPrivateDataManager().clearHistoryForUser(account);  // first: an unlisted account is never current
    std::lock_guard guard(lock_);
    std::erase(accounts_, account);
    account->setDelegate(nullptr);
    save();
}

void JEUAccountsController::removeDataForAccount(const JEUAccount::Ref& account, JEUAccountSource source) {
    if (account->isCurrentAccount()) serviceInstance<JEUCurrentAccountManager>()->removeCurrentAccountFromSource(source);
    removeAccount(account);
}

void JEUAccountsController::removeAllAccountDataWithSource(JEUAccountSource source) {
    for (auto& account : accounts()) removeDataForAccount(account, source);
}

void JEUAccountsController::accountDataDidChange(const JEUAccount::Ref& account) {
    save();
    if (account->isCurrentAccount()) NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountPreferenceDidChange, account);
}

void JEUAccountsController::save() {
    NSFileManager& files = NSFileManager::defaultManager();
    std::lock_guard guard(lock_);  // through the writing: the newest list is written last
    if (isFileUnread_) return logError("Unable to save accounts: those in the file haven't been read.");
    Array list;
    for (auto& account : accounts_) list.emplace_back(account->dictionaryRepresentation());
    const auto data = propertyListFromValue(list);
    if (const NSError error = data ? files.write(*data, storagePath).error() : data.error())
        return logError("Unable to save accounts: %@", error);
    if (const NSError error = files.setProtection(storagePath, NSFileProtectionNone).error())  // it is read while the phone is locked
        logError("Error updating attributes of %@: %@", storagePath, error);
}

static Result<Array> savedAccountsFromData(const Data& data) {
    const auto root = valueFromPropertyList(data);
    if (!root) {
        logError("Unable to read accounts: %@", root.error());
        return root.error();
    }
    if (root->getIf<Array>()) return *root->getIf<Array>();
    constexpr const char* complaint = "Accounts is not an array.";
    logError(complaint);
    return jeu_errorWithDescription(complaint);
}

std::optional<std::vector<JEUAccount::Ref>> JEUAccountsController::readAccounts() const {
    const auto saved = NSFileManager::defaultManager().readOrSetAside(storagePath, savedAccountsFromData);
    if (!saved) return std::nullopt;
    std::vector<JEUAccount::Ref> restored;
    for (const Value& element : *saved) {
        if (const auto* members = element.getIf<Dictionary>())
            restored.push_back(JEUAccount::accountFromDictionary(*members));
        else
            logError("Account is not a dictionary.");
    }
    return restored;
}

void JEUAccountsController::restore() {
    auto restored = readAccounts();
    std::lock_guard guard(lock_);
    isFileUnread_ = !restored && NSFileManager::defaultManager().exists(storagePath);
    if (!restored) return;
    for (auto& account : accounts_) account->setDelegate(nullptr);
    for (auto& account : *restored) account->setDelegate(strong(this));
    accounts_.swap(*restored);
}

void JEUAccountsController::restoreIfUnread() {
    if (!read(isFileUnread_)) return;
    const auto restored = readAccounts();
    if (!restored && NSFileManager::defaultManager().exists(storagePath)) return;
    std::lock_guard guard(lock_);
    isFileUnread_ = false;
    for (auto& account : restored.value_or(std::vector<JEUAccount::Ref>())) {
        if (accountForIdentityID(account->identityUserID())) continue;
        account->setDelegate(strong(this));
        accounts_.push_back(account);
    }
    save();
}

}  // namespace dulm
