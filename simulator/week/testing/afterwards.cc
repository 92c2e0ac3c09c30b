// What has to hold when the troubles are over.

#include <malloc.h>

#include <filesystem>

#include "platform/base/encoding.h"
#include "platform/text/calendar.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/analytics_service.h"
#include "simulator/services/approval_service.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/speech_service.h"
#include "simulator/week/testing/life.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/testing/stores_compared.h"

namespace dulm {

static void expectWatchAndPhoneToAgree(Life& life) {
    EXPECT_EQ(differencesBetween(*BXRWearableService::sharedInstance().dataService(), *life.wrist().store), "");

    Array titles;
    std::string active;
    for (const auto& face : BXRInstalledWatchFaces::sharedInstance().allInstalledWatchFaces()) {
        titles.push_back(face->title());
        if (face->active()) active += face->title();
    }
    const Value faces = life.onWatch("faces");
    Array onWatch = faces["faces"].getIf<Array>() ? *faces["faces"].getIf<Array>() : Array();
    std::ranges::sort(onWatch, {}, [](const Value& title) { return title.string(); });
    std::ranges::sort(titles, {}, [](const Value& title) { return title.string(); });
    EXPECT_EQ(Value(titles), Value(onWatch));
    EXPECT_EQ(active, faces["active"].string());

    const Value clock = life.onWatch("clock");
    EXPECT_LT(std::abs(clock["late"].real()), 2);
    EXPECT_EQ(clock["zone"].string(), NSTimeZone::defaultTimeZone().name());
}

static void expectTodaysEvents() {
    const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, Date::now());
    for (const auto& record : BXRWearableService::sharedInstance().dataService()->fetchCalendarDataItemsIncludingDeleted(false)) {
        const auto event = record->dataItem()->dataBundle();
        const auto dateOf = [&](const char* name) { return Date::since1970(double(valueInBundle(*event, name)->valueLong()) / 1000); };
        EXPECT_TRUE(dateOf("end") > today.start && dateOf("start") < today.start + today.length)
            << valueInBundle(*event, "title")->valueString() << " isn't today's";
    }
}

/// As it is, and, where it is long enough, as the inside of a text in base64, whose letters depend on where it begins.
static std::vector<std::string> waysToWrite(const std::string& secret) {
    std::vector<std::string> ways{secret};
    for (size_t before = 0; before < 3 && secret.size() >= 16; ++before) {
        const std::string encoded = base64FromBytes(std::string(before, ' ') + secret);
        ways.push_back(encoded.substr(4, encoded.size() - 8));
    }
    return ways;
}

/// What the services have handed out, and what the user has typed to get it.
static std::vector<std::string> allSecrets(Life& life) {
    std::vector<std::string> secrets{services::everybodysPassword};
    for (const auto& user : services::allUsers()) secrets.push_back(services::AccountsService::markOfTokens(user));
    for (const auto& enrollment : life.services.get<services::ApprovalService>()->enrollments) secrets.push_back(enrollment.masterKey);
    return secrets;
}

static void expectNoSecretInTheClear(Life& life) {
    std::map<std::string, std::string> texts;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(life.home.path))
        if (entry.is_regular_file())
            texts[entry.path().string().substr(life.home.path.size())] = NSFileManager::defaultManager().read(entry.path())->string();
    int number = 0;
    for (const auto& report : life.services.get<services::FeedbackService>()->reports)
        texts[format("feedback %d", ++number)] = report->data().string();
    for (const auto& hit : life.services.get<services::AnalyticsService>()->hits)
        for (const auto& [name, value] : hit) texts["analytics"] += name + "=" + value + "\n";

    for (const std::string& secret : allSecrets(life))
        for (const std::string& way : waysToWrite(secret))
            for (const auto& [where, text] : texts)
                if (const size_t place = text.find(way); place != std::string::npos)
                    ADD_FAILURE() << "A secret stands in the clear in " << where << ": " << text.substr(place < 100 ? 0 : place - 100, 300);
}

void Life::expectPromisesKept() {
    for (const auto& [about, promise] : promises_) EXPECT_TRUE(eventually(promise.isKept)) << "lost: " << about;
    promises_.clear();
}

size_t Life::bytesInUse() {
    expectPromisesKept();  // as long as there is something that shows it
    UIApplication::sharedApplication().receiveMemoryWarning();
    run(1min);
    network->forget();
    services.get<services::FeedbackService>()->reports.clear();
    services.get<services::AnalyticsService>()->hits.clear();
    services.get<services::SpeechService>()->queries.clear();
    return mallinfo2().uordblks;
}

void Life::expectAllInOrder() {
    goHome();
    EXPECT_TRUE(sees("Connected"));
    expectWatchAndPhoneToAgree(*this);
    expectTodaysEvents();
    expectNoSecretInTheClear(*this);
    EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0U);
    expectPromisesKept();
}

}  // namespace dulm
