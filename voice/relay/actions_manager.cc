/*
 * Fits actions from the search's answer to this phone and later carries them out, over HTTP or by
 * mail. processActionFromServer edits an action in place: it lists the ways this phone knows, or
 * fills an agenda from the chosen calendar. executeAction picks a route by the extension the
 * action carries. Reminders and modular actions with an HTTP path each trim a copy and meet in
 * makeActionConfirmationRequestWithBasePath, which puts the copy into a URL, fetches it with
 * retries under one deadline and parses the JSON. A mail goes straight to the mail service. The
 * outcome comes back through the completion, as an empty error on success.
 */
#include "voice/relay/actions_manager.h"

#include "accounts/account.h"
#include "foundation/categories/text_additions.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "foundation/web/url_manipulation.h"
#include "messages/actions/action_brisken_common.proto.h"
#include "messages/actions/contact.proto.h"
#include "messages/actions/formatted_value.proto.h"
#include "messages/actions/provider.proto.h"
#include "messages/assistant/minimum_data_version.proto.h"
#include "phone_sources/calendar_controller.h"
#include "phone_sources/mail.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/folder_watch.h"
#include "platform/storage/json.h"
#include "platform/system/notification_center.h"
#include "platform/text/time_zone.h"
#include "platform/url/url_error.h"
#include "voice/relay/agenda.h"
#include "voice/search/domain_manager.h"

namespace dulm {
namespace {

constexpr const char* autoSendIntentAction = "com.quemba.brisken.qv.action.AUTO_SEND";
constexpr const char* recipientExtra = "brisken.intent.extra.EMAIL";
constexpr const char* textExtra = "brisken.intent.extra.TEXT";
constexpr const char* subjectExtra = "brisken.intent.extra.SUBJECT";

// Limits a single request; timeForConfirmedAction limits the whole confirmation with its retries
// and pauses.
constexpr Duration confirmationTimeout = 15s;
constexpr double firstConfirmationPauseSeconds = 2;
constexpr double longestConfirmationPauseSeconds = 120;
// Counts the tries after the first, so a confirmation that keeps failing makes four requests.
constexpr int mostConfirmationRetries = 3;
constexpr int64_t badRequestStatus = 400, forbiddenStatus = 403;

using ExecutionInfos = std::vector<std::shared_ptr<OBRExecutionInfo>>;

NSError actionError(BXESearchActionsError::Code code, const char* text) {
    return NSError(BXESearchActionsError::domain, code, {{NSError::localizedDescriptionKey, text}});
}

/// The details of a failed confirmation hold its address and the service's answer, and with them what the user has said.
NSError withoutDetails(const NSError& error) { return NSError(error.domain(), error.code()); }

// What the phone can do of a modular action

std::shared_ptr<OBRBriskenIntentExecutionInfo> intentOf(const OBRExecutionInfo& info) {
    return info.getExistingExtension(OBRBriskenIntentExecutionInfo::briskenIntentInfo());
}

// Where a key occurs twice the later extra wins, and null means that there is none.
std::shared_ptr<OBRBriskenBundleKeyValue> lastExtraWithKey(const OBRBriskenIntentExecutionInfo& intent, const char* key) {
    std::shared_ptr<OBRBriskenBundleKeyValue> last;
    for (auto&& extra : intent.extraArray())
        if (extra->key() == key) last = extra;
    return last;
}

// Text and subject are left unchecked here: an intent with a recipient but no subject still counts
// as handleable and fails later with MissingExtra, while one without a recipient ends as
// CannotExecute.
bool isAutoSendEmailExecutionInfo(const OBRExecutionInfo& info) {
    const auto intent = intentOf(info);
    return intent && intent->action() == autoSendIntentAction && lastExtraWithKey(*intent, recipientExtra);
}

// Keeps the order of the intents and of the infos within them. That order matters, since
// executeModularAction carries out the first entry and ignores the others.
ExecutionInfos getHandleableExecutionInfos(const OBRModularAction& action) {
    ExecutionInfos handleable;
    for (auto&& userIntent : action.userIntentArray())
        for (auto&& info : userIntent->executeInfoArray())
            if (jeu_httpExecutionInfo(*info) || isAutoSendEmailExecutionInfo(*info)) handleable.push_back(info);
    return handleable;
}

// Gives each way that the phone can handle one internal provider, tied to it by the info's id. The
// new list replaces the providers already in the argument; an action with no handleable info or no
// provider argument stays as it came.
void addProviderArgumentToHandleableExecutionInfos(OBRModularAction& action) {
    std::vector<std::shared_ptr<OBRProvider>> providers;
    for (const auto& info : getHandleableExecutionInfos(action)) {
        const auto& provider = providers.emplace_back(make<OBRProvider>());
        provider->setExecutionInfoId(info->id_p());
        provider->setExtension(OBRInternalProvider::internalProvider(), make<OBRInternalProvider>());
    }
    if (providers.empty() || !action.hasProviderArgument()) return;
    action.providerArgument()->getExtension(OBRProviderArgument::providerArgument())->setProviderArray(providers);
}

// Phone swaps the server's items for the phone's own events, None leaves the agenda empty, and any
// other choice keeps what the server sent. Each path calls done once, at once unless the phone's
// calendar has to be read.
void showChosenCalendar(const std::shared_ptr<OBRAgendaAction>& agenda, const Job& done) {
    const auto choice =
        CalendarChoice(BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineCalendarNotifications).int64());
    // Clearing comes before the check of the permission, so a user who chose the phone's calendar
    // but hasn't allowed access sees an empty agenda, not the server's items.
    if (choice == CalendarChoice::Phone || choice == CalendarChoice::None) agenda->agendaArray().removeAll();
    if (choice != CalendarChoice::Phone || EKEventStore::authorizationStatus() != Permissions::Authorized) return done();
    // Runs on the queue for the user's files, so it holds the query itself and makes its own event
    // store there.
    const auto find = [query = agenda->query()] { return agendaItemsMatchingCalendarQuery(*make<EKEventStore>(), *query); };
    queueForUsersFiles()->async(withAnswer(find, [agenda, done](const auto& items) {
        if (!items) logError("The calendar can't be read for the watch's agenda: %@", items.error());
        // A calendar that can't be read gives an empty list, and done still follows, so whoever
        // waits for the agenda isn't left hanging.
        agenda->setAgendaArray(items.valueOr({}));
        done();
    }));
}

// Mail

/// An empty one where the action has none.
std::shared_ptr<OBRArgument> argumentForExtra(const OBRModularAction& action, const OBRBriskenBundleKeyValue& extra) {
    // An extra names its argument by id in its first parameter: an extra whose first parameter
    // says 3 gets the argument with id 3, wherever that stands in the list. Should two share the
    // id, the later one is used. Callers needn't test for null.
    auto last = make<OBRArgument>();
    const auto parameters = extra.value()->parameterArray();
    for (auto&& argument : action.argumentArray())
        if (!parameters.empty() && argument->id_p() == parameters[0]->argumentId()) last = argument;
    return last;
}

// An argument without text yields an empty string, so a mail whose subject or text has no matching
// argument is still sent, with that part empty.
std::string textOfArgument(const OBRArgument& argument) { return argument.getExtension(OBRStringArgument::stringArgument())->value(); }

// Takes the first address of each contact and skips contacts that have none. A contact with two
// addresses therefore gets one mail, and an empty argument gives an empty list, which the caller
// treats as a failure.
std::vector<Dictionary> buildRecipientsFromEmailArgument(const OBRArgument& argument) {
    const auto& mail = BXEZirpoService::sharedInstance();
    std::vector<Dictionary> recipients;
    for (auto&& contact : argument.getExtension(OBRContactArgument::contactArgument())->value()->contactInformationArray())
        if (!contact->emailAddressArray().empty())
            recipients.push_back(mail.dictionaryFromRecipientEmail(contact->emailAddressArray()[0]->value(), contact->displayName()));
    return recipients;
}

// Looks up the three extras, then the arguments they point to. Each failed check answers and
// returns, and once all have passed the completion is handed to the mail service, so it must not
// be called here as well.
void sendEmailForModularAction(const OBRModularAction& action, const OBRExecutionInfo& info, const ErrorCallback& completion) {
    const auto intent = intentOf(info);
    if (!intent) return completion(actionError(BXESearchActionsError::NoAutoSendInfo, "Auto-send execution info was missing"));
    const auto to = lastExtraWithKey(*intent, recipientExtra);
    const auto text = lastExtraWithKey(*intent, textExtra);
    const auto subject = lastExtraWithKey(*intent, subjectExtra);
    if (!to || !text || !subject)
        return completion(actionError(BXESearchActionsError::MissingExtra, "The receipient, text, or subject was missing from extras"));

    const auto recipients = buildRecipientsFromEmailArgument(*argumentForExtra(action, *to));
    if (recipients.empty()) {
        logError("No email recipients found.  Cannot execute action");
        return completion(actionError(BXESearchActionsError::NoRecipients, "There were no recipients for this email"));
    }
    BXEZirpoService::sharedInstance().sendEmailToRecipients(recipients, textOfArgument(*argumentForExtra(action, *subject)),
                                                            textOfArgument(*argumentForExtra(action, *text)), completion);
}

// Confirming

NSURL actionConfirmationURLWithBasePath(const std::string& path, const OBRActionV2& action) {
    // An empty URL is the sign of failure here. The caller fetches it all the same, and the error
    // reaches the user's completion by the usual way.
    if (path.empty()) {
        logError("Expected non-nil URL");
        return {};
    }
    // Slashes are stripped on both sides of the joint, so "/actions/confirm" and "actions/confirm"
    // lead to the same address.
    const std::string base = bxr_stringByStrippingTrailingSlash(JEUSearchDomainManager::sharedInstance()->quembaSearchBaseURLString());
    const NSURL url = NSURL::fromString(format("%@/%@", base, bxr_stringByStrippingLeadingSlash(path)));
    if (!url) return {};
    // The whole serialized action travels in the query, hence the web-safe alphabet: plain Base64
    // has characters with a meaning of their own in a URL.
    Dictionary parameters{{"pinfo", base64FromBytes(action.data().view(), Base64::webSafe)}};
    // Takes the place of a ctzn that the path already carries: "?ctzn=stale" leaves with the
    // phone's own zone. Without a known zone the path's value stays.
    if (const std::string zone = NSTimeZone::defaultTimeZone().name(); !zone.empty()) parameters["ctzn"] = zone;
    // Forces https whatever scheme the base has, because the query holds what the user has said.
    return bxr_URLByReplaceQueryParameterDictionary(bxr_URLBySettingScheme(url, "https"), parameters);
}

// Valid JSON isn't enough: an answer of "[]" parses but is no dictionary, and fails with
// UnreadableAnswer just as broken JSON does.
Result<Dictionary> dictionaryFromJSONResponse(const Data& answer) {
    const auto json = valueFromJsonData(answer);
    if (!json) logError("Error parsing JSON response: %@", withoutDetails(json.error()));
    if (const auto* dictionary = json ? json->getIf<Dictionary>() : nullptr) return *dictionary;
    return actionError(BXESearchActionsError::UnreadableAnswer, "Failed to parse json response from action confirmation");
}

}  // namespace

// The cast also gives null if the account keeps a manager of another type, so callers must test
// the result even when someone is signed in.
std::shared_ptr<BXESearchActionsManager> BXESearchActionsManager::ofCurrentAccount() {
    const auto account = JEUAccount::currentAccount();
    return account ? std::dynamic_pointer_cast<BXESearchActionsManager>(account->actionsManager()) : nullptr;
}

BXESearchActionsManager::BXESearchActionsManager() {
    // Set once, from the account that is current at construction. Every fetcher of this manager
    // signs with it, also after another user has signed in.
    if (const auto account = JEUAccount::currentAccount()) fetcherService_->setAuthorizer(account->searchCookieAuthorization());
    // The trimmed copies are parsed with this registry. A type left out here would stay an unknown
    // field in the copy, and the edits made there couldn't reach it.
    extensionRegistry_.addExtension(OBRAddReminderAction::addReminderAction());
    extensionRegistry_.addExtension(OBRModularAction::modularAction());
    extensionRegistry_.addExtension(OBRHttpExecutionInfo::httpInfo());
}

void BXESearchActionsManager::processActionFromServer(OBRActionV2& action, Job done) {
    const auto modular = jeu_modularAction(action);
    if (modular) addProviderArgumentToHandleableExecutionInfos(*modular);
    const auto agenda = modular ? nullptr : jeu_agendaAction(action);
    agenda ? showChosenCalendar(agenda, done) : done();
}

// The whole action goes along with its modular or reminder part, because the confirmation sends
// the whole.
void BXESearchActionsManager::executeAction(const OBRActionV2& action, ErrorCallback completion) {
    if (const auto modular = jeu_modularAction(action)) return executeModularAction(*modular, action, std::move(completion));
    if (const auto reminder = jeu_addReminderAction(action)) return executeLegacyReminder(*reminder, action, std::move(completion));
    completion(actionError(BXESearchActionsError::CannotExecute, "Cannot execute this type of action"));
}

void BXESearchActionsManager::executeModularAction(const OBRModularAction& modular, const OBRActionV2& action, ErrorCallback completion) {
    const ExecutionInfos infos = getHandleableExecutionInfos(modular);
    if (infos.empty()) {
        logError("Unsupported execution info");
        return completion(actionError(BXESearchActionsError::CannotExecute, "Cannot execute this type of modular action"));
    }
    if (const auto http = jeu_httpExecutionInfo(*infos[0])) return handleHttpExecutionInfo(*http, action, std::move(completion));
    // The list holds only HTTP and auto-send infos, so what isn't HTTP must be a mail. An info
    // that carries both is confirmed over HTTP.
    sendEmailForModularAction(modular, *infos[0], completion);
}

void BXESearchActionsManager::handleHttpExecutionInfo(const OBRHttpExecutionInfo& info, const OBRActionV2& action,
                                                      ErrorCallback completion) {
    const bool isReminder = action.metadata()->actionType() == OBRActionType::AddReminder;
    // Serializing and parsing again makes a deep copy, so the cuts below leave the caller's action
    // whole for another try.
    const auto shortened = parseFromData<OBRActionV2>(action.data(), &extensionRegistry_);
    jeu_modularAction(*shortened)->setHasPrompts(false);
    jeu_modularAction(*shortened)->userIntentArray().removeAll();

    // Holds the manager until the answer is in, even if the account lets go of it meanwhile. The
    // reminder's notification goes out before the completion runs.
    const auto answered = [self = strong(this), isReminder, completion](const Result<Dictionary>& answer) {
        if (!answer) logError("Error confirming modular action: %@", withoutDetails(answer.error()));
        if (answer && isReminder) self->notifyRemindersUpdatedWithCompletionResponse(*answer);
        completion(answer.error());
    };
    makeActionConfirmationRequestWithBasePath(info.confirmationUrlPath(), *shortened, answered);
}

void BXESearchActionsManager::executeLegacyReminder(const OBRAddReminderAction& reminder, const OBRActionV2& action,
                                                    ErrorCallback completion) {
    // Only logged: the request is still made, with an empty URL, and its failure is what answers
    // the completion.
    if (reminder.confirmationUrlPath().empty()) logError("Reminder has no confirmation url");
    const auto shortened = parseFromData<OBRActionV2>(action.data(), &extensionRegistry_);
    const auto sent = jeu_addReminderAction(*shortened);
    sent->setHasConfirmationUrlPath(false);
    // Takes out the default locations alone; the trigger itself is still sent.
    if (sent->locationTrigger()->hasDefaultLocations()) sent->locationTrigger()->setHasDefaultLocations(false);

    const auto answered = [self = strong(this), completion](const Result<Dictionary>& answer) {
        if (answer)
            self->notifyRemindersUpdatedWithCompletionResponse(*answer);
        else
            logError("Reminder confirmation error: %@", withoutDetails(answer.error()));
        completion(answer.error());
    };
    makeActionConfirmationRequestWithBasePath(reminder.confirmationUrlPath(), *shortened, answered);
}

// Either the fetch or the deadline answers, whichever comes first. Both run on the path of the
// same fetcher, and its isFetching decides whether the deadline still has anything to do.
void BXESearchActionsManager::makeActionConfirmationRequestWithBasePath(const std::string& path, const OBRActionV2& action,
                                                                        Answered answered) {
    const auto fetcher = fetcherWithURL(actionConfirmationURLWithBasePath(path, action));
    fetcher->beginFetchWithCompletionHandler([answered](const std::optional<Data>& data, const NSError& error) {
        // A success without a body becomes empty data, which then fails as unreadable JSON.
        const Data answer = data.value_or(Data());
        if (!error) return answered(dictionaryFromJSONResponse(answer));
        // Gives the size of the response and not its text, which may repeat the user's words.
        logError("Unable to update reminder: %@ Response: %@", withoutDetails(error), format("%tu bytes", answer.size()));
        answered(error);
    });
    // Needed because the request timeout starts afresh with each try: four tries of 15 seconds
    // with pauses of 2, 4 and 8 could take 74 seconds. The job holds the fetcher weakly and lapses
    // if it is gone.
    mainQueue()->after(timeForConfirmedAction, weakly(fetcher.get(), [answered, fetcher = fetcher.get()] {
                           if (!fetcher->isFetching()) return;
                           fetcher->stopFetching();
                           // Stopping doesn't run the fetch's own handler, so the timeout has to
                           // be reported here.
                           answered(urlError(NSURLErrorTimedOut));
                       }));
}

std::shared_ptr<BVKHTTPFetcher> BXESearchActionsManager::fetcherWithURL(const NSURL& url) {
    auto fetcher = fetcherService_->fetcherWithRequest(make<NSMutableURLRequest>(url, confirmationTimeout));
    fetcher->setRetryEnabled(true);
    fetcher->setMinRetryInterval(firstConfirmationPauseSeconds);
    // Doubles the pause from 2 seconds to 4 and then 8; with three retries the upper limit isn't
    // reached.
    fetcher->setRetryFactor(2);
    fetcher->setMaxRetryInterval(longestConfirmationPauseSeconds);

    const std::string shown = bxr_baseURL(url).absoluteString() + url.path();  // the query is the whole action
    // Decides after each failure whether to try again. The count sits behind a shared pointer so
    // that copies of the block share it. Failures one to three may be retried, and the fourth ends
    // the fetch.
    fetcher->setRetryBlock(
        [shown, attempts = std::make_shared<int>(), signer = fetcher->authorizer()](bool suggested, const NSError& error) {
            if (++*attempts > mostConfirmationRetries) {
                logError("Too many attempts to load URL, bailing: %@", shown);
                return false;
            }
            // A refused request is worth repeating only if the session can be renewed, so the
            // signer's answer replaces the fetcher's suggestion.
            if (error.code() == forbiddenStatus && signer) suggested = signer->primeForRefresh();  // the web session may have ended
            // A 400 is retried even where the fetcher advises against it; other errors follow the
            // suggestion.
            if (!suggested && error.code() != badRequestStatus) return false;
            logError("Error loading URL (%@), retrying. Attempts remaining: %ld. Error: %@", shown, mostConfirmationRetries - *attempts,
                     withoutDetails(error));
            return true;
        });
    return fetcher;
}

void BXESearchActionsManager::notifyRemindersUpdatedWithCompletionResponse(const Value& answer) {
    // Stays empty when the answer has no vInfo. The notification is posted even so, since the list
    // of reminders has changed either way.
    Array versions;
    if (const std::string known = answer["vInfo"].string(); !known.empty()) {
        const auto version = make<HXBMinimumDataVersion>();
        version->setStorageBackend(HXBMinimumDataVersion_StorageBackend::Reminders);
        version->setVersion(known);
        versions.push_back(version);
    }
    NSNotificationCenter::defaultCenter().post(kJEUReminderListUpdatedNotification, strong(this),
                                               {{kJEUReminderUpdatedMinDataVersionsKey, versions}});
}

}  // namespace dulm
