/*
 * Holds what is remembered of one user as an array of values, and moves it to and from a
 * dictionary through a table that gives each field its key and its kind. Setters end in save,
 * which compares and stores under the lock and tells the delegate after letting it go. Beside the
 * saved values the account makes its authorisers and managers on demand, and hands out none it
 * would have to make while it isn't the current account. Signing in queues that work on the main
 * queue; signing out drops it again but keeps nearly all saved values. Opting in or out passes
 * through beginOrEndAssistant, which tells the assistant first and then starts or drops the
 * reminders.
 */
#include "accounts/account.h"

#include "accounts/authorization.h"
#include "accounts/current_account_manager.h"
#include "accounts/web/search_cookie_authorization.h"
#include "analytics/gateway/analytics.h"
#include "foundation/categories/locale_facts.h"
#include "foundation/config/flags.h"
#include "foundation/config/preference_keys.h"
#include "foundation/logging/log.h"
#include "platform/text/region.h"
#include "sso/profile_source.h"

namespace dulm {

constexpr size_t mostRecentPlaceSuggestions = 5;

namespace {
// The key path is the name that persistentKeyPaths gives out; the key is the one in the saved
// dictionary. The kind decides what is accepted from a file.
struct SavedAccountField {
    // A Switch is stored as a boolean even where the file has none. A FormerSwitch stays null
    // then, so that "nothing was saved" can be told from a no.
    enum Kind { Text, Address, Session, Bytes, DataList, Switch, FormerSwitch, Switches };
    const char *keyPath, *key;
    Kind kind;
};
}  // namespace

// A row's index is its Field, so the rows must stand in the order of that enum. The constructor's
// assertion compares the counts alone: two swapped rows would still compile and save each value
// under the other's key. A changed key loses what existing files hold under the old one.
constexpr SavedAccountField savedAccountFields[] = {
    {"legacyUsername", "kAccountUsername", SavedAccountField::Text},
    {"identityUserID", "kAccountSSOIdentityUserID", SavedAccountField::Text},
    {"profilePictureUrl", "kAccountLastKnownProfilePictureUrl", SavedAccountField::Address},
    {"profileName", "kAccountLastKnownProfileName", SavedAccountField::Text},
    {"profileNameGiven", "kAccountLastKnownProfileNameGiven", SavedAccountField::Text},
    {"lastUsedVeySession", "kAccountQuembaVeySession", SavedAccountField::Session},
    {"recentPlaceSuggestionsData", "kAccountRecentPlaceSuggestionsData", SavedAccountField::DataList},
    {"searchDomainCheckURL", "kAccountSearchDomainCheckUrl", SavedAccountField::Address},
    {"optedInToVey", "kAccountOptedInToVey", SavedAccountField::FormerSwitch},
    {"onceOptedInToVey", "kAccountOnceOptedInToVey", SavedAccountField::Switch},
    {"signedInPreSSO", "kAccountSignedIn", SavedAccountField::Switch},
    {"locationReportingEnabled", "kAccountLocationReporting", SavedAccountField::FormerSwitch},
    {"searchHistoryPaused", "kAccountSearchHistoryPaused", SavedAccountField::Switch},
    {"hasSeenVeyConsentScreen", "kAccountHasSeenVeyConsentScreen", SavedAccountField::Switch},
    {"hasAnsweredWorldCupIcebreaker", "kAccountHasAnsweredWorldCupIcebreaker", SavedAccountField::Switch},
    {"unsavedVeySettings", "kAccountUnsavedVeySettings", SavedAccountField::Bytes},
    {"unsavedVeyPlaces", "kAccountUnsavedVeyPlaces", SavedAccountField::DataList},
    {"knownToServices", "kAccountKnownToServices", SavedAccountField::Switches},
    {"refused", "kAccountRefused", SavedAccountField::Switch},
};

static std::shared_ptr<JEUAccountAssistant> assistantOfAccounts() { return serviceForProtocol<JEUAccountAssistant>(); }

// All accounts

JEUAccount::Ref JEUAccount::currentAccount() {
    const auto manager = serviceInstance<JEUCurrentAccountManager>();
    return manager ? manager->currentAccount() : nullptr;
}

// Looks at every account that the controller remembers, so one that has signed out but is still
// remembered counts too.
bool JEUAccount::hasSelectedSSOAccount() {
    const auto accounts = serviceInstance<JEUAccountsController>()->accounts();
    return std::any_of(accounts.begin(), accounts.end(), [](auto& account) { return !account->identityUserID().empty(); });
}

bool JEUAccount::shouldPromptUserToSelectCurrentAccount() {
    return serviceInstance<JEUCurrentAccountManager>()->shouldPromptForCurrentAccount();
}

void JEUAccount::didPromptUserToSelectCurrentAccount() {
    JEUAnalytics::promptedUserToSelectAccount();
    serviceInstance<JEUCurrentAccountManager>()->didPromptForCurrentAccount();
}

std::string JEUAccount::authenticationClientId() { return serviceInstance<JEUAuthService>()->clientId(); }
std::string JEUAccount::authenticationDeviceId() { return serviceInstance<JEUAuthService>()->deviceId(); }

std::optional<std::string> JEUAccount::domainName(const std::string& email) {
    // The last @ separates the domain: "a@b@c" gives "c". With "a@" the sign is at 1 and the size
    // is 2, so nothing follows it and there is no domain.
    const size_t at = email.rfind('@');
    if (at == std::string::npos || at + 1 == email.size()) return std::nullopt;
    return email.substr(at + 1);
}

// Making and saving

/// What counts of a value from the file.
static Value checkedAccountField(SavedAccountField::Kind kind, const Value& value) {
    // A null result means that the field counts as absent. Nothing is reported, and the other
    // fields are still taken.
    switch (kind) {
        case SavedAccountField::Text:
            return value.getIf<std::string>() ? value : Value();
        case SavedAccountField::Address:
            // Parsed as a trial; what is kept is the text itself, and the getter parses it again.
            return value.getIf<std::string>() && NSURL::fromString(value.string()) ? value : Value();
        case SavedAccountField::Session:
            return JEUVeySession::sessionFromDictionary(value) ? value : Value();
        case SavedAccountField::Bytes:
            return value.getIf<Data>() ? value : Value();
        case SavedAccountField::Switch:
            return value.boolean();
        case SavedAccountField::FormerSwitch:
            // Null has to stay null here, or an account without an old decision would seem to have
            // said no.
            return value.isNull() ? Value() : Value(value.boolean());
        case SavedAccountField::Switches:
            return value.getIf<Dictionary>() ? value : Value();
        case SavedAccountField::DataList:
            if (!value.getIf<Array>()) return {};
            Array list = *value.getIf<Array>();
            // A bad element costs itself and not the list: a number between two pieces of data is
            // dropped, and the two stay in their order.
            std::erase_if(list, [](const Value& element) { return !element.getIf<Data>(); });
            return list;
    }
    return {};
}

JEUAccount::JEUAccount(const std::string& identityID)
    : locationReportingEnabledForLocale_(bxr_isLocationReportingEnabled(NSLocale::currentLocale())) {
    static_assert(std::size(savedAccountFields) == FieldCount);
    // Each field starts as if read from an empty file, so switches begin as booleans and the rest
    // as null. A new account's dictionary therefore holds its switches even before anybody sets
    // them.
    for (size_t field = 0; field < FieldCount; ++field) saved_[field] = checkedAccountField(savedAccountFields[field].kind, {});
    if (!identityID.empty()) saved_[IdentityUserID] = identityID;
}

// Goes through the setters, so that each value that differs is saved and announced, and an
// unchanged profile causes nothing.
static void takeProfile(JEUAccount& account, const SSOProfile& profile) {
    account.setProfileName(SSOProfileSource::primaryDisplayNameForProfile(profile));
    account.setProfileNameGiven(SSOProfileSource::primaryGivenNameForProfile(profile));
    account.setProfilePictureUrl(NSURL::fromString(SSOProfileSource::primaryProfileImageURLStringForProfile(profile)));
}

void JEUAccount::didMake() {
    // The constructor took the locale of that moment; this keeps the answer in step when the
    // region changes later.
    currentRegion().watch(this, [this](auto&, const Region& region) {
        setLocationReportingEnabledForLocale(bxr_isLocationReportingEnabled(NSLocale(region.locale)));
    });
    NSNotificationCenter::defaultCenter().addObserver(
        this, kSearchDomainCheckResponseNotification, nullptr, [this](const NSNotification& check) {
            const auto response = Value(check.userInfo)[kSearchDomainCheckResponseUserInfoKey].object<JEUSearchDomainCheckResponse>();
            // Every account listens to this notification, so without the check for the current one
            // they would all save the same address.
            if (response && isCurrentAccount()) saveText(SearchDomainCheckURL, response->searchURL.absoluteString());
        });
    // The fetch at the sign-in may have failed, or its profile have changed since.
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kSSOProfileSourceProfileDidUpdate, nullptr, [this](const NSNotification& update) {
        const Value news(update.userInfo);
        const auto whose = news[kSSOProfileSourceIdentityKey].object<SSOIdentity>();
        // The notification may be about any identity, hence the comparison of IDs before its
        // profile is taken.
        if (whose && whose->userID() == identityUserID()) takeProfile(*this, news[kSSOProfileSourceNewProfile]);
    });
}

// Letting the members go would release the reminder manager without switching it off;
// dropReminders does both.
JEUAccount::~JEUAccount() {
    // When the program ends, the user's reminders are still to ring.
    if (const Process* process = Process::currentOrNull(); process && !process->isEnding()) dropReminders();
}

JEUAccount::Ref JEUAccount::accountFromDictionary(const Dictionary& saved) {
    const auto account = make<JEUAccount>("");
    const Value members(saved);
    for (size_t index = 0; index < FieldCount; ++index) {
        const SavedAccountField& field = savedAccountFields[index];
        // Written past save, so that loading isn't announced to a delegate as a change. The ID has
        // to be in place before the profile is fetched below, because the identity is looked up by
        // it.
        account->write(account->saved_[index], checkedAccountField(field.kind, members[field.key]));
    }
    account->fetchUpdatedProfile();
    // Queued, because the preferences belong to the main thread. The block captures a plain
    // pointer, which doesn't keep the account alive while it waits.
    mainQueue()->async(weakly(account.get(), [account = account.get()] { account->veyPreferences(); }));  // which fetches and saves them
    return account;
}

Dictionary JEUAccount::dictionaryRepresentation() const {
    // Held over the whole loop, so that the result is one moment's state and not a mixture of two.
    // Null fields are left out, and accountFromDictionary reads a missing key as absent again.
    std::lock_guard guard(lock_);
    Dictionary members;
    for (size_t field = 0; field < FieldCount; ++field)
        if (!saved_[field].isNull()) members.emplace(savedAccountFields[field].key, saved_[field]);
    return members;
}

std::vector<std::string> JEUAccount::persistentKeyPaths() {
    std::vector<std::string> keyPaths;
    for (auto& field : savedAccountFields) keyPaths.push_back(field.keyPath);
    return keyPaths;
}

bool JEUAccount::save(Field field, const Value& value) {
    {
        std::lock_guard guard(lock_);
        // The exchange gives back the old value, and an equal one ends the matter: pausing the
        // search history twice tells the delegate once. The lock is let go before the delegate is
        // called, since that may read fields, which takes the lock again.
        if (std::exchange(saved_[field], value) == value) return false;
    }
    tellDelegate();
    return true;
}

void JEUAccount::tellDelegate() {
    // The delegate is held weakly; the local pointer keeps it alive during the call.
    if (const auto listener = delegate()) listener->accountDataDidChange(strong(this));
}

std::string JEUAccount::description() const { return format("<JEUAccount: id=%@,username=%@>", identityUserID(), username()); }

// Who it is

void JEUAccount::setIdentityUserID(const std::string& userID) {
    saveText(IdentityUserID, userID);
    // Taking over former decisions is told separately, because saveText tells of a changed ID and
    // of nothing else. The delegate can hear twice from one call.
    if (takeOverFormerDecisions()) tellDelegate();
}

SSOIdentity::Ref JEUAccount::identity() const { return JEUAuthService::identityWithID(identityUserID()); }

std::string JEUAccount::username() const {
    const auto own = identity();
    return own ? own->userEmail() : "";
}

// The name is shown where it is enough to tell the user apart. If one of name and address is
// missing, the other is shown; if both are, the result is empty.
std::string JEUAccount::displayName() const {
    const std::string name = profileName();
    const std::string address = username();
    if (name.empty() || address.empty()) return name.empty() ? address : name;
    // Compares with the full names of the identities in the sign-in library, so a namesake matters
    // even if no account was ever made for that person.
    for (auto& [userID, other] : serviceInstance<JEUAuthService>()->identities())
        if (userID != identityUserID() && other->userFullName() == name) return address;
    return name;
}

void JEUAccount::fetchUpdatedProfile() {
    const auto own = identity();
    if (!own) return;
    auto fetched = [this](const Result<SSOProfile>& profile) {
        // After a failure the last known name and picture stay.
        if (!profile) return logError("Error retrieving profile data: %@", profile.error());
        takeProfile(*this, *profile);
    };
    serviceInstance<JEUAuthService>()->profileSource().fetchProfileForIdentity(own, true, weakly(this, fetched));
}

void JEUAccount::setProfileName(const std::string& name) {
    // What counts is the name as shown, not as saved. A changed profile name posts nothing while
    // the address is shown before and after.
    const std::string shownBefore = displayName();
    saveText(ProfileName, name);
    if (displayName() != shownBefore) NSNotificationCenter::defaultCenter().post(kJEUAccountDisplayNameChanged, strong(this));
}

void JEUAccount::setProfilePictureUrl(const NSURL& url) {
    if (saveText(ProfilePictureUrl, url.absoluteString()))
        NSNotificationCenter::defaultCenter().post(kJEUAccountProfilePictureURLChanged, strong(this));
}

// What only the current account has

void JEUAccount::signInWithIdentity(const SSOIdentity& identity) {
    setIdentityUserID(identity.userID());
    // Made here directly, since authorizerIn gives null unless this account is already the current
    // one.
    setSearchCookieAuthorization(make<JEUSearchCookieAuthorization>(identity.userID()));
    // The setup functions check for the current account when they run. If another account has
    // taken over by then, they make nothing.
    mainQueue()->async(weakly(this, [this] {
        setupReminderManagerIfNecessary();
        setupActionsManagerIfNecessary();
        fetchUpdatedProfile();
        veyPreferences();  // which fetches and saves them
    }));
}

void JEUAccount::signOut() {
    // The session is the one saved value cleared here. Places, settings and profile stay for the
    // next sign-in.
    setLastUsedVeySession(std::nullopt);
    dropReminders();
    geofenceManager_ = nullptr;
    actionsManager_ = nullptr;
    setAuthorization(nullptr);  // last: those who heard of the above may have asked for it
    setSearchCookieAuthorization(nullptr);
}

void JEUAccount::dropReminders() {
    notificationManager_ = nullptr;
    // The member is emptied before the call, so whoever asks for the manager meanwhile finds none,
    // and a second call does nothing.
    if (const auto reminders = std::exchange(reminderManager_, nullptr)) reminders->setEnabled(false);
}

// Gives the authoriser in the field, making it at the first request. It is made outside the lock,
// so two threads may each make one; the first to store wins, the other's is discarded, and both
// get the same one.
template <class Kind>
JEUAccount::Authorizer JEUAccount::authorizerIn(Authorizer& field) {
    if (!isCurrentAccount()) return nullptr;
    if (const Authorizer existing = read(field)) return existing;
    const Authorizer made = make<Kind>(identityUserID());
    std::lock_guard guard(lock_);
    if (!field) field = made;
    return field;
}

JEUAccount::Authorizer JEUAccount::authorization() { return authorizerIn<JEUAuthorization>(authorization_); }

JEUAccount::Authorizer JEUAccount::searchCookieAuthorization() {
    return authorizerIn<JEUSearchCookieAuthorization>(searchCookieAuthorization_);
}

std::shared_ptr<NSObject> JEUAccount::geofenceManager() {
    if (!isCurrentAccount()) return nullptr;
    if (const auto assistant = assistantOfAccounts(); assistant && !geofenceManager_) geofenceManager_ = assistant->makeGeofenceManager();
    return geofenceManager_;
}

std::shared_ptr<NSObject> JEUAccount::notificationManager() {
    if (!isCurrentAccount() || !isOptedInToVey()) return nullptr;
    // Asking for this manager also makes the geofence manager, which it is given. Where the
    // assistant's service is absent nothing is stored, so a later call tries again.
    if (const auto assistant = assistantOfAccounts(); assistant && !notificationManager_)
        notificationManager_ = assistant->makeNotificationManager(geofenceManager());
    return notificationManager_;
}

void JEUAccount::setupReminderManagerIfNecessary() {
    const auto assistant = assistantOfAccounts();
    // Called at the sign-in and at the opt-in. Whichever comes second finds all conditions met,
    // and a further call finds the manager there already.
    if (!assistant || reminderManager_ || !isCurrentAccount() || !isOptedInToVey()) return;
    reminderManager_ = assistant->makeReminderManager();
    reminderManager_->setAutoRefreshEnabled(true);
}

void JEUAccount::setupActionsManagerIfNecessary() {
    const auto search = serviceForProtocol<JEUAccountSearch>();
    // Unlike the reminders, this needs no opt-in.
    if (search && !actionsManager_ && isCurrentAccount()) actionsManager_ = search->makeActionsManager();
}

std::shared_ptr<NSObject> JEUAccount::actionsManager() {
    setupActionsManagerIfNecessary();
    return actionsManager_;
}

// The assistant

void JEUAccount::beginOrEndAssistant(bool optedIn) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (!optedIn) defaults.setObject(true, kJEUPrefVeyShouldHideOptInToutKey);
    // The order of the two conditions matters: the save must not happen on an opt-out. It returns
    // true for the first opt-in alone, so the date stays that of the first one after opting out
    // and in again.
    if (optedIn && save(OnceOptedInToVey, true)) defaults.setObject(Date::now(), kJEUPrefQuembaVeyOptInDate);
    tellAssistant();
    optedIn ? setupReminderManagerIfNecessary() : dropReminders();
    NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountVeyOptInStateDidChange, strong(this));
}

/// The settings live as long as the account, for two would undo each other's changes. They tell of an opt-in or -out, too.
void JEUAccount::tellAssistant() {
    const auto assistant = assistantOfAccounts();
    if (assistant && !veyPreferences_) veyPreferences_ = assistant->makeVeyPreferences(strong(this));
    if (veyPreferences_) veyPreferences_->fetchSettings();
}

std::shared_ptr<JEUVeyAccountPreferencesProtocol> JEUAccount::veyPreferences() {
    // The settings are also made while a word on the cards is still to be told, even a no, because
    // fetching them passes it on. The caller nevertheless gets null unless the user has opted in.
    if (!veyPreferences_ && (isOptedInToVey() || isUntold(JEUDecision::VeyCards))) tellAssistant();
    return isOptedInToVey() ? veyPreferences_ : nullptr;
}

Data JEUAccount::unsavedVeySettings() const {
    const Value changes = saved(UnsavedVeySettings);
    return changes.getIf<Data>() ? *changes.getIf<Data>() : Data();
}

void JEUAccount::setLastUsedVeySession(const std::optional<JEUVeySession>& session) {
    save(LastUsedVeySession, session ? Value(session->dictionaryRepresentation()) : Value());
}

std::optional<JEUVeySession> JEUAccount::veySessionRefreshedIfNecessary() {
    if (!isOptedInToVey()) return std::nullopt;
    // An absent session and an expired one are replaced alike; a valid one is left, so repeated
    // calls give the same session.
    if (const auto last = lastUsedVeySession(); !last || last->hasExpired()) setLastUsedVeySession(JEUVeySession::session());
    return lastUsedVeySession();
}

std::vector<Data> JEUAccount::savedList(Field field) const {
    // An empty list is saved as null, so here absent and empty come to the same.
    const Value list = saved(field);
    std::vector<Data> data;
    if (const auto* elements = list.getIf<Array>())
        for (auto& element : *elements) data.push_back(fromValue<Data>(element));
    return data;
}

void JEUAccount::addRecentPlaceSuggestion(const Data& serializedSuggestion) {
    std::vector<Data> data = recentPlaceSuggestionsData();
    // Removing an equal entry first lets a repeated place move to the front without costing
    // another one. For a new place the oldest goes: 5 4 3 2 1 with 6 added becomes 6 5 4 3 2.
    std::erase(data, serializedSuggestion);
    data.insert(data.begin(), serializedSuggestion);
    // The minimum keeps a shorter list from being filled up with empty entries.
    data.resize(std::min(data.size(), mostRecentPlaceSuggestions));
    setRecentPlaceSuggestionsData(data);
}

std::vector<std::shared_ptr<NSObject>> JEUAccount::recentPlaceSuggestions() {
    const auto assistant = assistantOfAccounts();
    const std::vector<Data> data = recentPlaceSuggestionsData();
    // Parsing is repeated when the saved data differs from what was parsed last. Without the
    // assistant, the earlier result is returned as it is.
    if (!assistant || data == parsedSuggestionsData_) return parsedSuggestions_;
    parsedSuggestionsData_ = data;
    parsedSuggestions_.clear();
    for (auto& one : data)
        if (auto suggestion = assistant->parsePlaceSuggestion(one)) parsedSuggestions_.push_back(std::move(suggestion));
    return parsedSuggestions_;
}

// Location

bool JEUAccount::isLocationReportingEnabled() const {
    // Each of the three can veto. The user's decision itself isn't touched by the other two, so a
    // yes takes effect again once they allow it.
    return hasAgreedTo(JEUDecision::LocationReporting) && locationReportingEnabledForLocale_ &&
           BXRFlags::flags().isLocationReportingEnabled();
}

void JEUAccount::setLocationReportingEnabledForLocale(bool enabled) {
    // The exchange makes comparing and setting one step, so two threads setting the same value
    // cause one message. The delegate hears of this although it isn't a saved field.
    if (locationReportingEnabledForLocale_.exchange(enabled) != enabled) tellDelegate();
}

}  // namespace dulm
