// What has to hold when the troubles are over.

#include <malloc.h>

#include <filesystem>

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "phone_sources/calendar_controller.h"
#include "platform/calendar/event_store.h"
#include "platform/system/address_book.h"
#include "platform/text/calendar.h"
#include "platform/text/date_formatter.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/analytics_service.h"
#include "simulator/services/approval_service.h"
#include "simulator/services/calendar_service.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/people_service.h"
#include "simulator/services/speech_service.h"
#include "simulator/watch/bundle.h"
#include "simulator/week/testing/life.h"
#include "sso/profile_source.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/testing/stores_compared.h"

namespace dulm {

using Names = std::multiset<std::string>;

// A multiset, so that a name that appears twice on one side and once on the other counts as a
// difference. Whatever is no array gives no names.
static Names namesIn(const Value& array) {
    Names names;
    if (const auto* all = array.getIf<Array>())
        for (const Value& name : *all) names.insert(name.string());
    return names;
}

/// A watch that is worn again still has the orders for packages from the last time, which the phone has forgotten, with what they name.
static bool isOldOrder(const std::string& difference) {
    const bool isOfWatch = difference.starts_with("only the watch has ") || difference.starts_with("the watch lacks an asset of ");
    return isOfWatch && difference.find("/package_manager/") != std::string::npos;
}

static void expectWatchAndPhoneToAgree(Life& life) {
    // Each line of the comparison is a difference of its own and is reported alone. Splitting may
    // leave an empty line, which is none.
    for (const auto& difference : split(differencesBetween(*BXRWearableService::sharedInstance().dataService(), *life.wrist().store), "\n"))
        EXPECT_TRUE(difference.empty() || isOldOrder(difference)) << difference;

    Names titles;
    // The titles of all active faces are strung together, so two active ones at once fail the
    // comparison as surely as none does.
    std::string active;
    for (const auto& face : BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces()) {
        titles.insert(face->title());
        if (face->active()) active += face->title();
    }
    const Value faces = life.onWatch("faces");
    EXPECT_EQ(titles, namesIn(faces["faces"]));
    EXPECT_EQ(active, faces["active"].string());

    const Value clock = life.onWatch("clock");
    EXPECT_LT(std::abs(clock["late"].real()), 10) << "though a lost packet comes seconds later";
    EXPECT_EQ(clock["zone"].string(), NSTimeZone::defaultTimeZone().name());
}

/// "Choir practice, 09-12 20:00 to 21:30"
using Agenda = std::set<std::string>;

// Both agendas are made of these lines and compared as text, so phone and watch have to agree to
// the minute and no closer. The fixed locale keeps the pattern from bending to the phone's
// settings.
static std::string lineOfAgenda(const std::string& title, Date start, Date end) {
    const auto formatter = make<NSDateFormatter>();
    formatter->setLocale(NSLocale("en_US_POSIX"));
    formatter->setDateFormat("MM-dd HH:mm");
    return format("%@, %@ to %@", title, formatter->stringFromDate(start), formatter->stringFromDate(end));
}

static Agenda agendaOnWatch(Life& life) {
    Agenda agenda;
    for (const auto& [address, item] : life.wrist().store->phonesItems()) {
        // Deleted items stay in the store with a mark, and would otherwise count as shown.
        if (item.deleted || address.find("/calendar/") == std::string::npos) continue;
        const watch::Bundle event(item.payload);
        // The watch's times are in milliseconds: 90,000 stands for 90 seconds after 1970.
        const auto dateOf = [&](const char* name) { return Date::since1970(double(event[name]->valueLong()) / 1000); };
        agenda.insert(lineOfAgenda(event["title"]->valueString(), dateOf("start"), dateOf("end")));
    }
    return agenda;
}

/// Of the calendar that the user has chosen.
static Agenda agendaBetween(Life& life, Date from, Date to) {
    Agenda agenda;
    // With neither calendar chosen, or the account's chosen by a guest, both branches are passed
    // over and the agenda is empty; the watch may then show no event at all.
    const Value choice = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineCalendarNotifications);
    if (choice == int64_t(CalendarChoice::Phone))
        for (const EKEvent& event : make<EKEventStore>()->eventsMatching(from, to).valueOr({}))
            agenda.insert(lineOfAgenda(event.title, event.startDate, event.endDate));
    const auto account = JEUAccount::currentAccount();
    if (choice == int64_t(CalendarChoice::Account) && account)
        for (const auto& plan :
             life.services.get<services::CalendarService>()->plansOf(services::findUser(account->identityUserID())->email, from, to))
            agenda.insert(lineOfAgenda(plan.summary, plan.start, plan.end));
    return agenda;
}

/// All that is still to come today; what is over may have gone already.
static void expectTodaysEvents(Life& life) {
    const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, Date::now());
    // Two ranges on purpose. At 14:00 an event from 15:00 to 16:00 must be on the watch, while one
    // from 9:00 to 10:00 may be there or not; anything outside the whole day must not.
    const Agenda onWatch = agendaOnWatch(life), all = agendaBetween(life, today.start, today.start + today.length);
    for (const std::string& event : agendaBetween(life, Date::now(), today.start + today.length))
        EXPECT_TRUE(onWatch.contains(event)) << "The watch doesn't show " << event;
    for (const std::string& event : onWatch) EXPECT_TRUE(all.contains(event)) << "The watch shows " << event << ", which isn't today's";
}

static void expectThePhonesPeople(Life& life) {
    Names people;
    // The full name is put together here as the watch is expected to show it, with no space when
    // there is no last name.
    for (const ABPerson& person : make<ABAddressBook>()->allPeople().valueOr({}))
        people.insert(person.firstName + (person.lastName.empty() ? "" : " ") + person.lastName);
    EXPECT_EQ(namesIn(life.onWatch("organiser")["people"]), people);
}

/// What the services have handed out, and what the user has typed to get it.
static std::vector<std::string> allSecrets(Life& life) {
    std::vector<std::string> secrets{services::everybodysPassword};
    for (const auto& user : services::allUsers()) secrets.push_back(services::AccountsService::markOfTokens(user));
    for (const auto& enrollment : life.services.get<services::ApprovalService>()->enrollments) secrets.push_back(enrollment.masterKey);
    return secrets;
}

static void expectNoSecretInTheClear(Life& life) {
    // Everything that has left the memory in some form, by the place where it lies: files by their
    // path below the home folder, each feedback report under its number, and the analytics as one
    // text.
    std::map<std::string, std::string> texts;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(life.home.path))
        if (entry.is_regular_file())
            texts[entry.path().string().substr(life.home.path.size())] = NSFileManager::defaultManager().read(entry.path())->string();
    int number = 0;
    for (const auto& report : life.services.get<services::FeedbackService>()->reports)
        texts[format("feedback %d", ++number)] = report->data().string();
    for (const auto& hit : life.services.get<services::AnalyticsService>()->hits)
        for (const auto& [name, value] : hit) texts["analytics"] += name + "=" + value + "\n";

    Marks secrets;
    for (const std::string& secret : allSecrets(life)) secrets.add("the user", "secret", secret);
    // The message shows the surroundings of the find: a secret at 250 is shown with the 300
    // characters from 150 on, one at 40 with those from the beginning.
    for (const auto& [where, text] : texts)
        for (const auto& [secret, place] : secrets.in(text))
            ADD_FAILURE() << "A secret stands in the clear in " << where << ": " << text.substr(place < 100 ? 0 : place - 100, 300);
}

/// What has no answer is sent again, but where nothing is wrong all has one.
void Life::expectEachHitOnce() {
    std::set<std::string> numbers;
    // After any trouble the first half is true and nothing is compared. Otherwise insert() fails
    // for a "z" that was there before, which makes the repetition the failure.
    for (auto& hit : services.get<services::AnalyticsService>()->hits)
        EXPECT_TRUE(lastTrouble_ > 0s || numbers.insert(hit.at("z")).second) << "came twice: " << hit.at("t") << " " << hit.at("z");
}

void Life::expectPromisesKept() {
    // A promise may still be on its way, so each gets time to come true before it counts as
    // broken.
    for (const auto& [about, promise] : promises_)
        EXPECT_TRUE(eventually(promise.isKept)) << "lost, or done twice: " << about << "\n" << whoThinksWhat();
}

size_t Life::bytesInUse() {
    // The checks come first because they read the very records that are cleared below. Those
    // records grow with every deed, and would look like a leak of the application.
    expectEachHitOnce();
    expectPromisesKept();
    promises_.clear();  // and with them goes what shows whether they are kept
    UIApplication::sharedApplication().receiveMemoryWarning();
    // What the memory warning sets going needs time to finish before anything is counted.
    run(1min);
    network->forget();
    services.get<services::FeedbackService>()->reports.clear();
    services.get<services::AnalyticsService>()->hits.clear();
    services.get<services::SpeechService>()->queries.clear();
    return mallinfo2().uordblks;
}

/// But for what the keychain gives up on a full disk, and takes again with its next change.
static size_t bytesOnDisk(const std::string& folder) {
    size_t bytes = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file() && entry.path().filename() != "reserve") bytes += entry.file_size();
    return bytes;
}

// Decides how many turns and requests the quiet hours may cost; a guest keeps no history.
static bool keepsLocationHistory() {
    const auto account = JEUAccount::currentAccount();
    return account && account->isLocationReportingEnabled() && account->hasAgreedTo(JEUDecision::LocationHistory);
}

/// What still moves while nobody does anything has a reason: the new day's events, a look at the account's every half hour, which
/// notices a changed password, too, and where the phone is, for who wants to know that later.
void Life::expectQuietUntilTomorrow() {
    constexpr uint64_t mostTurnsAnHour = 250, mostTurnsForLocation = 300, mostPackets = 100, mostNewBytes = 100'000;
    constexpr int mostRequests = 3, mostRequestsForEachLook = 2;
    const bool keepsHistory = keepsLocationHistory();                        // perhaps until it hears, meanwhile, of a no from elsewhere
    if (keepsHistory) UIApplication::sharedApplication().enterBackground();  // else it looks for its place every two minutes
    // Requests and packets are counted from here on; hand-overs and bytes on disk are compared
    // with what they were before.
    network->forget();
    packets_ = 0;
    const uint64_t before = engine.handOvers, bytesBefore = bytesOnDisk(home.path);
    const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, Date::now());
    // To the end of the day and ten minutes beyond, so that the change of day falls within the
    // watch. Begun at 21:10, that makes 2:50 and 0:10, three hours.
    const Duration howLong = 1s * int64_t(today.start + today.length - Date::now()) + 10min;
    run(howLong);
    std::map<std::string, int> requests;
    // Without the query, so that requests that differ in their parameters alone add up under one
    // address.
    for (const auto& one : network->heard()) ++requests[one.url.substr(0, one.url.find('?'))];
    // Three hours allow 6 looks, and with a history 18 + 1 = 19 locations. An address that serves
    // the looks may then be asked 3 + 6 * 2 + 19 = 34 times, another one 3 + 19 = 22 times.
    const int looks = JEUAccount::isSignedIn() ? int(howLong / 30min) : 0;
    const int locations = keepsHistory ? int(howLong / 10min) + 1 : 0;
    for (const auto& [url, count] : requests) {
        const bool isForLooks = url.starts_with(hosts::https(hosts::apis, "/")) || url.starts_with(hosts::https(hosts::accounts, "/"));
        EXPECT_LE(count, mostRequests + (isForLooks ? looks * mostRequestsForEachLook : 0) + locations) << url;
    }
    // One for an hour that has begun, one for the work of the new day. Three hours with a history
    // allow 250 * (3 + 2) + 300 * 19 = 6950 turns.
    constexpr int hoursBegunAndNewDay = 2;
    EXPECT_LE(engine.handOvers - before, mostTurnsAnHour * (howLong / 1h + hoursBegunAndNewDay) + mostTurnsForLocation * locations);
    EXPECT_LE(packets_, mostPackets);
    EXPECT_LE(bytesOnDisk(home.path), bytesBefore + mostNewBytes);
    EXPECT_TRUE(eventually([] { return UIApplication::sharedApplication().backgroundTasks() == 0; }, 1min)) << "something never ends";
}

static void expectWatchToShowWhatIsSo(Life& life) {
    expectWatchAndPhoneToAgree(life);
    expectTodaysEvents(life);
    expectThePhonesPeople(life);
}

/// The phone asks when somebody looks at it again.
void Life::expectToHearOfWhatHasGone() {
    const bool hasPictures = services.get<services::PeopleService>()->hasPictures;
    // Nothing has gone that the phone would have to hear of, so it isn't disturbed.
    if (hasPictures && hasHeardOfOptOut()) return;
    UIApplication::sharedApplication().enterBackground();
    UIApplication::sharedApplication().enterForeground();
    EXPECT_TRUE(eventually([this] { return hasHeardOfOptOut(); })) << whoThinksWhat();
    if (hasPictures) return;
    const auto signIns = serviceInstance<JEUAuthService>();
    for (const auto& one : signIns->identities()) {
        // The pictures are gone at the service, so the phone must drop its copies too, for each
        // identity it knows and not just the current one.
        const auto hasGone = [&] { return !signIns->profileSource().cachedProfileImageForIdentity(*one.second); };
        EXPECT_TRUE(eventually(hasGone)) << one.first;
    }
}

/// Later deeds would hide what had gone wrong until now.
void Life::lookAround() {
    constexpr Duration timeToSettle = 5min;
    // Asked twice, before and after the wait, for new trouble may come in between. Then the look
    // is left out, since a difference would prove nothing.
    const auto isSettled = [this] {
        const bool hasHeard = engine.now() > changedElsewhere_ + timeToMakeGood;
        return hasHeard && toPair_.empty() && !Process::currentIsKilled() && isCalm(timeToMakeGood);
    };
    if (!isSettled()) return;
    run(timeToSettle);
    if (!isSettled()) return;
    note("looks whether all is well");
    // Taken only after both early returns, and put back at the end; a return in between would
    // leave the phone without its planned death.
    const int writesToLive = writesToLive_.exchange(0);  // a phone that died of the look would show nothing
    expectWatchToShowWhatIsSo(*this);
    expectPromisesKept();
    eyes.lookAtFiles();
    expectToHearOfWhatHasGone();
    writesToLive_ = writesToLive;
}

void Life::expectAllInOrder() {
    // A change made elsewhere gets its full time to be heard of. If that time has passed already
    // the difference is negative, and zero is used.
    run(std::max(changedElsewhere_ + timeToMakeGood - engine.now(), Duration(0)));
    // While nobody touches the phone, which would have it look after everything again.
    expectWatchToShowWhatIsSo(*this);
    expectQuietUntilTomorrow();
    // Once more, because midnight has passed meanwhile: the watch must now show the events of the
    // new day.
    expectWatchToShowWhatIsSo(*this);
    expectNoSecretInTheClear(*this);
    eyes.lookAtFiles();

    // From here on the phone is touched, which the quiet hours above could not have borne.
    goHome();
    EXPECT_TRUE(sees("Connected"));
    expectEachHitOnce();
    expectPromisesKept();
    expectToHearOfWhatHasGone();
}

}  // namespace dulm
