/*
 * Keeps the list of accounts in memory in step with a property list file. The constructor wires
 * the file's callbacks to this class: takeIn merges what was read, savedAccounts supplies what is
 * written, and didSave adjusts the written file. Changes to the list happen under the lock and are
 * saved after it is released. Removing an account's data signs it out first if it is current, then
 * clears its history, and only then takes it off the list.
 */
#include "accounts/accounts_controller.h"

#include "accounts/current_account_manager.h"
#include "accounts/web/private_data_manager.h"
#include "fetcher/session/session_fetcher_log.h"
#include "foundation/categories/errors.h"
#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/property_list.h"
#include "platform_utils/cache/persistent_cache.h"

namespace dulm {

// The error is logged here and still returned, so the caller can tell an unreadable file from an
// empty list.
static Result<Value> decodedAccounts(const Data& bytes) {
    auto accounts = valueFromPropertyList(bytes);
    if (!accounts) logError("Unable to read accounts: %@", accounts.error());
    return accounts;
}

// The callbacks hold a plain this. That works because file_ is the last member declared: the list
// and the flag are built before it and destroyed after it. Nothing is read here; didMake does
// that.
JEUAccountsController::JEUAccountsController(const std::string& filename)
    : file_(*this, BXRFilePaths::filePaths().libraryPathWithName(filename),
            {.takeIn = [this](const Value& saved) { return takeIn(saved); },
             .content = [this] { return savedAccounts(); },
             .didSave = [this] { didSave(); },
             .format = {FileFormat::propertyList.encode, decodedAccounts},
             .queue = mainQueue()}) {}

JEUAccount::Ref JEUAccountsController::firstAccountWith(std::string (JEUAccount::*field)() const, const std::string& text) const {
    // Without this, an empty search would match the first account whose field is empty.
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
    {
        std::lock_guard guard(lock_);
        account->setDelegate(strong(this));
        // Erasing before inserting keeps an account from being listed twice: with [A, B], adding B
        // gives [B, A].
        std::erase(accounts_, account);
        accounts_.insert(accounts_.begin(), account);
    }
    save();
}

void JEUAccountsController::removeAccount(const JEUAccount::Ref& account) {
    JEUPrivateDataManager::sharedPrivateDataManager().clearHistoryForUser(account);  // first: an unlisted account is never current
    {
        std::lock_guard guard(lock_);
        std::erase(accounts_, account);
        account->setDelegate(nullptr);
    }
    account->forgetDecisions();
    // This empties the whole cache, so the pictures of the remaining accounts go as well.
    VRNPersistentCache::sharedCacheWithName(JEUPrivateDataManager::cacheOfFaces)->removeAllCachedData();
    shared<BVKSessionFetcherLog>().deleteRecords();
    save();
}

void JEUAccountsController::removeDataForAccount(const JEUAccount::Ref& account, JEUAccountSource source) {
    if (account->isCurrentAccount()) serviceInstance<JEUCurrentAccountManager>()->removeCurrentAccountFromSource(source);
    removeAccount(account);
}

void JEUAccountsController::removeAllAccountDataWithSource(JEUAccountSource source) {
    // When the file can't be read, it is given up and replaced by what is in memory, so the
    // unreadable content doesn't outlast the removal.
    if (!file_.read()) {
        file_.forget();
        save();
    }
    // The loop runs over a copy of the list, since each removal erases from accounts_ itself.
    for (auto& account : accounts()) removeDataForAccount(account, source);
}

void JEUAccountsController::accountDataDidChange(const JEUAccount::Ref& account) {
    save();
    if (account->isCurrentAccount()) NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountPreferenceDidChange, account);
}

Value JEUAccountsController::savedAccounts() const {
    Array list;
    for (auto& account : accounts()) list.emplace_back(account->dictionaryRepresentation());
    return list;
}

void JEUAccountsController::didSave() const {
    // It is read while the phone is locked.
    const auto changed = NSFileManager::defaultManager().setProtection(file_.path, NSFileProtectionNone);
    if (!changed) logError("Error updating attributes of %@: %@", file_.path, changed.error());
}

// Only a value that isn't an array makes this fail; a bad element is skipped and the rest are
// kept. With X in memory and Y, X in the file, the list becomes [X, Y].
bool JEUAccountsController::takeIn(const Value& saved) {
    if (!saved.getIf<Array>()) {
        logError("Accounts is not an array.");
        return false;
    }
    for (const Value& element : *saved.getIf<Array>()) {
        const auto* members = element.getIf<Dictionary>();
        if (!members) {
            logError("Account is not a dictionary.");
            continue;
        }
        const auto account = JEUAccount::accountFromDictionary(*members);
        // The account already in memory wins over the saved one. An account with an empty identity
        // ID finds no match here, so it is added.
        if (accountForIdentityID(account->identityUserID())) continue;
        if (account->takeOverFormerDecisions()) file_.changed();
        account->setDelegate(strong(this));
        std::lock_guard guard(lock_);
        accounts_.push_back(account);
    }
    // The flag is still false during the first reading, because didMake sets it from that
    // reading's result. So this runs only when a later reading succeeds after the first one
    // failed.
    if (wasUnread_)
        mainQueue()->async([] {  // a guest has stood in; who is current can't be asked here, in the middle of reading
            const auto account = JEUAccount::currentAccount();
            if (!account) return;
            account->setupReminderManagerIfNecessary();  // as at the launch
            NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountDidChange);
        });
    return true;
}

}  // namespace dulm
