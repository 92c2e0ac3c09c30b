#include "assistant/client/account_preferences.h"

#include "accounts/current_account_manager.h"
#include "analytics/gateway/analytics.h"
#include "assistant/card_rules/entries.h"
#include "assistant/card_rules/support.h"
#include "assistant/client/configuration_changes.h"
#include "assistant/client/request_payload.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/reachability.h"
#include "foundation/logging/error_dialog.h"
#include "foundation/logging/log.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr double saveDelayInSeconds = 15;

static std::optional<HXBLocation_Alias> placeOfKey(const std::string& key) {
    if (key == kJEUPrefQuembaVeyTrafficLocationsHome) return HXBLocation_Alias::Home;
    if (key == kJEUPrefQuembaVeyTrafficLocationsWork) return HXBLocation_Alias::Work;
    return std::nullopt;
}

static const char* keyOfPlace(HXBLocation_Alias alias) {
    return alias == HXBLocation_Alias::Home ? kJEUPrefQuembaVeyTrafficLocationsHome : kJEUPrefQuembaVeyTrafficLocationsWork;
}

std::shared_ptr<JEUVeyAccountPreferences> JEUVeyAccountPreferences::ofAccount(const JEUAccount::Ref& account) {
    return account ? std::dynamic_pointer_cast<JEUVeyAccountPreferences>(account->veyPreferences()) : nullptr;
}

void JEUVeyAccountPreferences::didMake() {
    restoreChanges();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) {
        saveAccountConfigurationIfNeeded();  // from now on the application may be ended without a word
    });
    for (const char* name : {UIApplicationWillEnterForegroundNotification, kJEUCurrentAccountDidChange})
        center.addObserver(this, name, nullptr, [this](auto&) { fetchSettings(); });  // another device may have changed them, or opted out
    for (const char* name : {kVRNReachabilityChangedNotification, kJEUAccountDecisionsDidChange})
        center.addObserver(this, name, nullptr, [this](auto&) {
            if (!hasServerConfiguration_ || hasPendingChanges()) wantsFetch_ = true;
            sendNextRequest();
        });
    JEUUntoldDecisions::all().add(strong(this));
}

/// The rest waits until its user has the phone again, or opts in again.
bool JEUVeyAccountPreferences::maySendRequests() const {
    const auto account = account_.lock();
    return account && account->isCurrentAccount() && account->isOptedInToVey() && !account->isUntold(JEUDecision::VeyCards);
}

// By key

Value JEUVeyAccountPreferences::objectForKeyedSubscript(const std::string& key) const {
    if (const auto place = placeOfKey(key)) return addressOfPlace(*place);
    return configurationValueForKey(*configuration_, key);
}

void JEUVeyAccountPreferences::setObject(const Value& value, const std::string& key) {
    livesOn(mainQueue());
    if (const auto place = placeOfKey(key)) return editPlace(*place, value.string());
    record(*configurationChangeForKey(key, value));
}

void JEUVeyAccountPreferences::record(const HXBTarnwellConfiguration& change) {
    applyConfigurationChanges(change, *configuration_);
    addConfigurationChanges(change, *pendingChanges_);
    keepChanges();
}

/// With the account, so that they go when it does.
void JEUVeyAccountPreferences::keepChanges() const {
    const auto unsaved = changesOnTheirWay_ ? deepCopyOf(*changesOnTheirWay_) : make<HXBTarnwellConfiguration>();
    addConfigurationChanges(*pendingChanges_, *unsaved);
    const auto account = account_.lock();
    if (!account) return;
    account->setUnsavedVeySettings(unsaved->data());
    std::vector<Data> places;
    for (const auto& edit : placeEdits_) places.push_back(edit->data());
    account->setUnsavedVeyPlaces(places);
}

void JEUVeyAccountPreferences::restoreChanges() {
    const auto account = account_.lock();
    if (!account) return;
    try {
        pendingChanges_ = parseFromData<HXBTarnwellConfiguration>(account->unsavedVeySettings());
        for (const Data& edit : account->unsavedVeyPlaces()) placeEdits_.push_back(parseFromData<HXBLocation>(edit));
    } catch (const NSException& damage) { logError("The assistant's unsaved settings can't be read: %@", damage.reason()); }
    applyConfigurationChanges(*pendingChanges_, *configuration_);
}

void JEUVeyAccountPreferences::postChangeOfKey(const std::string& key) {
    const Value value = objectForKeyedSubscript(key);
    const Dictionary userInfo{{kJEUPref, key}, {kJEUPrefValue, value.isNull() ? Value("") : value}};
    NSNotificationCenter::defaultCenter().post(kJEUPrefDidChangeNotification, strong(this), userInfo);
}

// Teams and stocks

Array JEUVeyAccountPreferences::listForKey(const std::string& key) const {
    const Value value = objectForKeyedSubscript(key);
    return value.getIf<Array>() ? *value.getIf<Array>() : Array();
}

Value JEUVeyAccountPreferences::preferenceForKey(const std::string& key, size_t index) const {
    const Array list = listForKey(key);
    return index < list.size() ? list[index] : Value();
}

/// Into the list, and among the changes to it. False for one that is there already, or for a value of another class.
template <class M>
static bool insertFollowed(const Value& value, size_t index, const PBArrayOf<std::shared_ptr<M>>& list,
                           const PBArrayOf<std::shared_ptr<M>>& changes, bool (*isSame)(const M&, const M&)) {
    const auto given = value.object<M>();
    if (!given || firstMessageWhere(list, [&](auto& one) { return isSame(one, *given); })) return false;
    const auto added = deepCopyOf(*given);
    changes.add(added);
    list.add(added);
    for (size_t at = list.size() - 1; at > index; --at) {
        list.replace(at, list[at - 1]);
        list.replace(at - 1, added);
    }
    return true;
}

void JEUVeyAccountPreferences::insertPreference(const Value& preference, const std::string& key, size_t index) {
    const auto change = make<HXBTarnwellConfiguration>();
    bool inserted = false;
    if (key == kJEUPrefQuembaVeySportsTeams)
        inserted = insertFollowed(preference, index, configuration_->sports()->sportTeamPlayerArray(),
                                  change->sports()->sportTeamPlayerArray(), isSameTeam);
    if (key == kJEUPrefQuembaVeyStocksSymbols)
        inserted = insertFollowed(preference, index, configuration_->stockQuotes()->stockDataArray(),
                                  change->stockQuotes()->stockDataArray(), isSameStock);
    if (!inserted) return;
    addConfigurationChanges(*change, *pendingChanges_);
    keepChanges();
    postChangeOfKey(key);
}

void JEUVeyAccountPreferences::removePreferenceForKey(const std::string& key, size_t index) {
    const auto followed = preferenceForKey(key, index).object<PBGeneratedMessage>();
    if (!followed) return;
    const Value marked = followed->copy();
    const auto change = make<HXBTarnwellConfiguration>();
    if (const auto team = marked.object<HXBTeam>()) {
        team->setHidden(true);
        change->sports()->sportTeamPlayerArray().add(team);
    } else if (const auto stock = marked.object<HXBStock>()) {
        stock->setDeleted(true);
        change->stockQuotes()->stockDataArray().add(stock);
    }
    record(*change);
    postChangeOfKey(key);
}

// Home and work

std::optional<std::string> JEUVeyAccountPreferences::addressOfPlace(HXBLocation_Alias alias) const {
    std::string address = places_.contains(alias) ? places_.at(alias) : "";
    for (const auto& edit : placeEdits_)
        if (edit->alias() == alias) address = edit->address();
    return address.empty() ? std::nullopt : std::optional(address);
}

void JEUVeyAccountPreferences::editPlace(HXBLocation_Alias alias, const std::string& address) {
    if (address == addressOfPlace(alias).value_or("")) return;
    const auto edit = make<HXBLocation>();
    edit->setAlias(alias);
    if (!address.empty()) edit->setAddress(address);
    placeEdits_.push_back(edit);
    keepChanges();
    sendNextRequest();
}

void showPlaceEditError(const NSError& error) {
    JEUAnalytics::quembaVeyLocationEditError(JEUVeyError::logType(error));
    const auto& makeDialog = shared<ErrorDialogs>().errorDialog;
    if (!makeDialog) return;
    const auto dialog = makeDialog(true);
    dialog->setTitle(error.localizedDescription());
    dialog->setSubtitle(Value(error.userInfo())[NSError::localizedRecoverySuggestionKey].string());
    dialog->show();
}

void JEUVeyAccountPreferences::placeEditWasAnswered(const Response& response) {
    if (!response && !maySendRequests()) return takeAnswer(response);  // goes out again once it may
    const HXBLocation_Alias alias = placeEdits_.front()->alias();
    placeEdits_.pop_front();
    takeAnswer(response);
    if (!response) showPlaceEditError(response.error());
    postChangeOfKey(keyOfPlace(alias));
}

// To the server and back

void JEUVeyAccountPreferences::notifyAndSave() {
    if (hasPendingChanges()) NSNotificationCenter::defaultCenter().post(kJEUVeyConfigurationPendingChangesNotification, strong(this));
    delayedSave_.schedule(saveDelayInSeconds, weakly(this, [this] { saveAccountConfigurationIfNeeded(); }));
}

void JEUVeyAccountPreferences::saveAccountConfigurationIfNeeded() {
    delayedSave_.cancel();
    if (hasPendingChanges()) fetchSettings();
}

void JEUVeyAccountPreferences::fetchSettings() {
    livesOn(mainQueue());
    wantsFetch_ = true;
    sendNextRequest();
}

static std::shared_ptr<HXBRequestPayload> payloadForPlaceEdit(const std::shared_ptr<HXBLocation>& place) {
    const auto edit = make<HXBExecutedUserAction>();
    edit->action()->setType(HXBAction_Type::EditPlace);
    edit->setEditedPlace(place);
    return jeu_payloadWithExecutedActions({edit});
}

/// An answer that has neither the settings nor an error can't be taken to have saved anything. It may say that the user has opted out on
/// another device.
JEUTarnwellClient::Response JEUVeyAccountPreferences::withConfiguration(const Response& response) const {
    if (!response) return response;
    const auto answer = (*response)->configurationResponse();
    const auto account = account_.lock();
    if (account && answer->hasOptInToTarnwell() && !answer->optInToTarnwell()) account->wasDecidedElsewhere(JEUDecision::VeyCards, false);
    return answer->hasTarnwellConfiguration() ? response : JEUVeyError::errorWithType(JEUVeyError::BadResponse);
}

void JEUVeyAccountPreferences::sendNextRequest() {
    const bool editsPlace = !placeEdits_.empty();
    if (changesOnTheirWay_ || (!editsPlace && !wantsFetch_) || !maySendRequests()) return;
    const auto payload = editsPlace ? payloadForPlaceEdit(placeEdits_.front()) : make<HXBRequestPayload>();
    addSettingsQuery(*payload);
    make<JEUTarnwellClient>(account_.lock())
        ->sendTarnwellRequestWithPayload(*payload, [this, self = strong(this), editsPlace](const Response& response) {
            if (editsPlace)
                placeEditWasAnswered(withConfiguration(response));
            else
                takeAnswer(withConfiguration(response));
        });
}

JEUTarnwellClient::Completion JEUVeyAccountPreferences::addPendingChangesToPayload(HXBRequestPayload& payload) {
    if (changesOnTheirWay_ || !hasPendingChanges() || payload.hasConfigurationQuery() || !maySendRequests()) return nullptr;
    addSettingsQuery(payload);
    return [this, self = strong(this)](const Response& response) { takeAnswer(withConfiguration(response)); };
}

/// Asks for all settings, home and work among them, and puts the pending changes on their way.
void JEUVeyAccountPreferences::addSettingsQuery(HXBRequestPayload& payload) {
    wantsFetch_ = false;
    jeu_addInterestWithType(payload, HXBEntryType::FrequentPlace, HXBInterest_TargetDisplay::Settings);
    changesOnTheirWay_ = std::exchange(pendingChanges_, make<HXBTarnwellConfiguration>());
    payload.configurationQuery()->setTarnwellConfiguration(changesOnTheirWay_);
}

bool JEUVeyAccountPreferences::canTell(const JEUAccount& account, JEUDecision decision) {
    if (decision != JEUDecision::VeyCards || account_.lock().get() != &account) return false;
    isOptInWaiting_ = changesOnTheirWay_ != nullptr;
    return !isOptInWaiting_;
}

void JEUVeyAccountPreferences::tell(const JEUAccount::Ref& account, const std::vector<JEUDecision>&, ErrorCallback completion) {
    const bool optsIn = account->isOptedInToVey();
    const auto payload = make<HXBRequestPayload>();
    payload->configurationQuery()->setOptInToTarnwell(optsIn);
    if (optsIn && account->hasAgreedTo(JEUDecision::LocationHistory))
        payload->configurationQuery()->hemloctermConfiguration()->setLocationHistoryRecording(true);
    addSettingsQuery(*payload);
    make<JEUTarnwellClient>(account)->sendTarnwellRequestWithPayload(
        *payload, [this, self = strong(this), optsIn, completion](const Response& response) {
            const Response answer = withConfiguration(response);
            takeAnswer(answer);
            // Who has opted out needs no settings. But an answer that doesn't say so may be from whoever stands between.
            const auto said = response ? (*response)->configurationResponse() : nullptr;
            const bool isOut = !optsIn && said && said->hasOptInToTarnwell() && !said->optInToTarnwell();
            completion(isOut ? NSError() : answer.error());
        });
}

void JEUVeyAccountPreferences::takeAnswer(const Response& response) {
    const Configuration sent = std::exchange(changesOnTheirWay_, nullptr);
    if (response) {
        configuration_ = deepCopyOf(*(*response)->configurationResponse()->tarnwellConfiguration());
        applyConfigurationChanges(*pendingChanges_, *configuration_);
        takePlaces(*(*response)->entryResponse());
        hasServerConfiguration_ = true;
        retry_.stop();
        NSNotificationCenter::defaultCenter().post(JEUVeyAccountPreferencesDidChangeNotification, strong(this));
    } else {
        logError("The assistant's settings were neither fetched nor saved: %@", response.error());
        addConfigurationChanges(*pendingChanges_, *sent);
        pendingChanges_ = sent;
        retry_.later(mainQueue(), weakly(this, [this] { fetchSettings(); }));
        const bool isNews = !std::exchange(hasFailed_, true) && !hasServerConfiguration_;
        if (isNews) NSNotificationCenter::defaultCenter().post(kJEUPrefSettingsControllerNeedsRefreshNotification);
    }
    keepChanges();
    if (std::exchange(isOptInWaiting_, false)) JEUUntoldDecisions::all().tellSoon();
    sendNextRequest();
}

void JEUVeyAccountPreferences::takePlaces(const HXBEntryResponse& entries) {
    places_.clear();
    for (auto&& tree : entries.entryTreeArray())
        for (auto&& entry : tree->root()->entryArray())
            if (const auto place = jeu_frequentPlaceLocation(*entry)) places_[place->alias()] = place->address();
}

}  // namespace dulm
