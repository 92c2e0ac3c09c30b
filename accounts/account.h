#pragma once
#include "accounts/neighbours.h"
#include "accounts/vey_session.h"
#include "fetcher/session/fetcher_authorization.h"
#include "fetcher/session/guarded.h"

namespace dulm {

// Notifications, with the account as sender, on the thread that changed it.
inline constexpr const char* kJEUAccountProfilePictureURLChanged = "kJEUAccountProfilePictureURLChanged";
inline constexpr const char* kJEUAccountDisplayNameChanged = "kJEUAccountDisplayNameChanged";
inline constexpr const char* kJEUCurrentAccountVeyOptInStateDidChange = "kJEUCurrentAccountVeyOptInStateDidChange";
inline constexpr const char* kJEUAccountDecisionsDidChange = "kJEUAccountDecisionsDidChange";  // or its service has heard one

/// What an account's user says yes or no to, as opposed to a setting that may be lost. Until the first word, and whenever the phone isn't
/// sure, it is a no. Whoever acts on it asks the account, each time.
enum class JEUDecision { LocationReporting, LocationHistory, VeyCards, MailCards, OtherMailBlocked };
inline constexpr JEUDecision allDecisions[] = {JEUDecision::LocationReporting, JEUDecision::LocationHistory, JEUDecision::VeyCards,
                                               JEUDecision::MailCards, JEUDecision::OtherMailBlocked};

class JEUAccountDelegate {
public:
    virtual ~JEUAccountDelegate() = default;
    virtual void accountDataDidChange(const std::shared_ptr<JEUAccount>& account) = 0;
};

/// What the application remembers of one user, beside the sign-in library's identity of the same ID; and, while the account is the
/// current one, what works for that user:
///
///     if (const auto account = JEUAccount::currentAccount()) fetcher->setAuthorizer(account->authorization());
///
/// Saved fields and authorisers may be used on any thread; its lock is held for no call to anybody. Signing in and out, opting in and the
/// managers belong to the main thread. A text that isn't set is empty.
class JEUAccount : public NSObject, private Guarded {
public:
    using Ref = std::shared_ptr<JEUAccount>;
    using Authorizer = std::shared_ptr<BVKFetcherAuthorizationProtocol>;

    static Ref currentAccount();  // null for the guest
    static bool isSignedIn() { return currentAccount() != nullptr; }
    static bool hasSelectedSSOAccount();  // ever, on this phone
    static bool shouldPromptUserToSelectCurrentAccount();
    static void didPromptUserToSelectCurrentAccount();
    static std::string authenticationClientId();
    static std::string authenticationDeviceId();
    static std::optional<std::string> domainName(const std::string& email);

    static Ref accountForIdentity(const SSOIdentity& identity) { return make<JEUAccount>(identity.userID()); }
    static Ref accountFromDictionary(const Dictionary& saved);  // what has the wrong type counts as absent
    explicit JEUAccount(const std::string& identityID);
    ~JEUAccount() override;
    Dictionary dictionaryRepresentation() const;
    static std::vector<std::string> persistentKeyPaths();
    std::shared_ptr<JEUAccountDelegate> delegate() const { return read(delegate_).lock(); }  // hears of each change of a saved field
    void setDelegate(const std::shared_ptr<JEUAccountDelegate>& delegate) { write(delegate_, delegate); }
    std::string description() const override;

    // Who it is

    std::string identityUserID() const { return saved(IdentityUserID).string(); }
    void setIdentityUserID(const std::string& userID);
    SSOIdentity::Ref identity() const;  // null once the library has forgotten it
    std::string username() const;       // the identity's address
    std::string displayName() const;    // the address where the name is unknown, or somebody else's too
    bool isCurrentAccount() const { return currentAccount().get() == this; }

    // As last known.
    void fetchUpdatedProfile();
    std::string profileName() const { return saved(ProfileName).string(); }
    void setProfileName(const std::string& name);
    std::string profileNameGiven() const { return saved(ProfileNameGiven).string(); }
    void setProfileNameGiven(const std::string& name) { saveText(ProfileNameGiven, name); }
    NSURL profilePictureUrl() const { return NSURL::fromString(saved(ProfilePictureUrl).string()); }
    void setProfilePictureUrl(const NSURL& url);

    /// The service wants a new sign-in, after a new password for instance. Until then the phone remembers the account without an identity.
    bool isRefused() const { return saved(Refused).boolean(); }
    void setRefused(bool refused) { save(Refused, refused); }

    // From before the sign-in library.
    std::string legacyUsername() const { return saved(LegacyUsername).string(); }
    void setLegacyUsername(const std::string& name) { saveText(LegacyUsername, name); }
    bool signedInPreSSO() const { return saved(SignedInPreSSO).boolean(); }
    void setSignedInPreSSO(bool signedIn) { save(SignedInPreSSO, signedIn); }

    // What only the current account has; null for others

    void signInWithIdentity(const SSOIdentity& identity);  // these two are for JEUCurrentAccountManager
    void signOut();
    Authorizer authorization();
    void setAuthorization(Authorizer authorizer) { write(authorization_, std::move(authorizer)); }
    Authorizer searchCookieAuthorization();
    void setSearchCookieAuthorization(Authorizer authorizer) { write(searchCookieAuthorization_, std::move(authorizer)); }
    std::shared_ptr<NSObject> geofenceManager();
    std::shared_ptr<NSObject> actionsManager();
    void setupActionsManagerIfNecessary();
    std::shared_ptr<NSObject> notificationManager();  // the next three also need the opt-in
    std::shared_ptr<JEUReminderManagerProtocol> reminderManager() const { return reminderManager_; }
    void setupReminderManagerIfNecessary();

    // What its user has decided (decisions.cc)

    bool hasAgreedTo(JEUDecision decision) const;
    /// False while the disk can't be read. Then it counts as a no, but nobody may be told so.
    bool isKnown(JEUDecision decision) const;
    /// The user's word, at the tap. It holds from now on, also after a kill on a full disk, and replaces an earlier one, wherever that was
    /// said.
    void decide(JEUDecision decision, bool yes);
    bool isUntold(JEUDecision decision) const;  // the service is still to hear the last word
    void willBeTold(JEUDecision decision);      // these two are for JEUUntoldDecisions
    void wasTold(JEUDecision decision, bool yes);
    /// What the service says of its own accord. A word that it hasn't heard yet is later than anything it can say. Once it has, whatever
    /// differs was decided since, on another device.
    void wasDecidedElsewhere(JEUDecision decision, bool yes);
    bool areDecisionsKnown() const;  // false while the disk can't be read
    void forgetDecisions();          // with the account
    Ref withUntoldNosOnly() const;   // for who may come back and is forgotten but for them; null where there are none
    bool takeOverFormerDecisions();  // from an older version's file; whether there were any

    // The assistant

    bool isOptedInToVey() const { return hasAgreedTo(JEUDecision::VeyCards); }
    void setOptedInToVey(bool optedIn) { decide(JEUDecision::VeyCards, optedIn); }
    bool onceOptedInToVey() const { return saved(OnceOptedInToVey).boolean(); }
    void setOnceOptedInToVey(bool once) { save(OnceOptedInToVey, once || isOptedInToVey()); }
    bool hasSeenVeyConsentScreen() const { return saved(HasSeenVeyConsentScreen).boolean(); }
    void setHasSeenVeyConsentScreen(bool seen) { save(HasSeenVeyConsentScreen, seen); }
    bool hasAnsweredWorldCupIcebreaker() const { return saved(HasAnsweredWorldCupIcebreaker).boolean(); }
    void setHasAnsweredWorldCupIcebreaker(bool answered) { save(HasAnsweredWorldCupIcebreaker, answered); }
    std::shared_ptr<JEUVeyAccountPreferencesProtocol> veyPreferences();  // null unless opted in
    Data unsavedVeySettings() const;                                     // what the server hasn't got yet; empty for nothing
    void setUnsavedVeySettings(const Data& changes) { save(UnsavedVeySettings, changes.empty() ? Value() : Value(changes)); }
    std::vector<Data> unsavedVeyPlaces() const { return savedList(UnsavedVeyPlaces); }  // new addresses of home and work, likewise
    void setUnsavedVeyPlaces(const std::vector<Data>& edits) { saveList(UnsavedVeyPlaces, edits); }
    std::optional<JEUVeySession> lastUsedVeySession() const { return JEUVeySession::sessionFromDictionary(saved(LastUsedVeySession)); }
    void setLastUsedVeySession(const std::optional<JEUVeySession>& session);
    std::optional<JEUVeySession> veySessionRefreshedIfNecessary();  // none unless opted in

    // The newest first. The list of messages leaves out what doesn't parse.
    std::vector<Data> recentPlaceSuggestionsData() const { return savedList(RecentPlaceSuggestionsData); }
    void setRecentPlaceSuggestionsData(const std::vector<Data>& data) { saveList(RecentPlaceSuggestionsData, data); }
    void addRecentPlaceSuggestion(const Data& serializedSuggestion);
    std::vector<std::shared_ptr<NSObject>> recentPlaceSuggestions();

    // Location and search

    bool isLocationReportingEnabled() const;  // by the user, the country and the flags alike
    void setLocationReportingEnabled(bool enabled) { decide(JEUDecision::LocationReporting, enabled); }
    bool locationReportingEnabledForLocale() const { return locationReportingEnabledForLocale_; }
    void setLocationReportingEnabledForLocale(bool enabled);
    bool isSearchHistoryPaused() const { return saved(SearchHistoryPaused).boolean(); }
    void setSearchHistoryPaused(bool paused) { save(SearchHistoryPaused, paused); }
    NSURL searchDomainCheckURL() const { return NSURL::fromString(saved(SearchDomainCheckURL).string()); }

private:
    enum Field {  // in the order of the table in account.cc
        LegacyUsername,
        IdentityUserID,
        ProfilePictureUrl,
        ProfileName,
        ProfileNameGiven,
        LastUsedVeySession,
        RecentPlaceSuggestionsData,
        SearchDomainCheckURL,
        FormerlyOptedInToVey,
        OnceOptedInToVey,
        SignedInPreSSO,
        FormerlyReportingLocation,
        SearchHistoryPaused,
        HasSeenVeyConsentScreen,
        HasAnsweredWorldCupIcebreaker,
        UnsavedVeySettings,
        UnsavedVeyPlaces,
        KnownToServices,
        Refused,
        FieldCount
    };

    void didMake() override;
    Value saved(Field field) const { return read(saved_[field]); }
    bool save(Field field, const Value& value);  // false when it had that value already
    bool saveText(Field field, const std::string& text) { return save(field, text.empty() ? Value() : Value(text)); }
    std::vector<Data> savedList(Field field) const;
    void saveList(Field field, const std::vector<Data>& list) { save(field, list.empty() ? Value() : Array(list.begin(), list.end())); }
    void tellDelegate();
    void setKnownToService(JEUDecision decision, const Value& known);
    template <class Kind>
    Authorizer authorizerIn(Authorizer& field);
    void beginOrEndAssistant(bool optedIn);
    void tellAssistant();
    void dropReminders();

    std::atomic<bool> locationReportingEnabledForLocale_;

    // Guarded by the lock.
    std::array<Value, FieldCount> saved_;  // as the file has them
    std::weak_ptr<JEUAccountDelegate> delegate_;
    Authorizer authorization_, searchCookieAuthorization_;

    // On the main thread.
    std::shared_ptr<JEUVeyAccountPreferencesProtocol> veyPreferences_;
    std::shared_ptr<JEUReminderManagerProtocol> reminderManager_;
    std::shared_ptr<NSObject> notificationManager_, geofenceManager_, actionsManager_;
    std::vector<Data> parsedSuggestionsData_;
    std::vector<std::shared_ptr<NSObject>> parsedSuggestions_;
};

}  // namespace dulm
