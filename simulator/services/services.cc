#include "simulator/services/services.h"

#include "platform/dispatch/with_answer.h"
#include "platform/storage/user_defaults.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/analytics_service.h"
#include "simulator/services/approval_service.h"
#include "simulator/services/assistant_service.h"
#include "simulator/services/calendar_service.h"
#include "simulator/services/conversion_service.h"
#include "simulator/services/crash_service.h"
#include "simulator/services/feedback_service.h"
#include "simulator/services/help_pages.h"
#include "simulator/services/location_service.h"
#include "simulator/services/mail_service.h"
#include "simulator/services/nonsense.h"
#include "simulator/services/people_service.h"
#include "simulator/services/promotion_service.h"
#include "simulator/services/search_service.h"
#include "simulator/services/speech_service.h"
#include "simulator/services/static_files.h"
#include "simulator/services/stock_service.h"
#include "simulator/services/tag_containers.h"
#include "simulator/services/tag_pixels.h"
#include "simulator/services/watch_packages.h"

namespace dulm::services {

constexpr uint32_t longestDelayByChance = 20'000;  // milliseconds

static std::vector<std::shared_ptr<Service>> tableOfServices(Services& all) {
    // clang-format off
    return {
        make<AccountsService>(all),
        make<PeopleService>(all),
        make<ApprovalService>(all),
        make<AssistantService>(all),
        make<CalendarService>(all),
        make<MailService>(all),
        make<LocationService>(all),
        make<SearchService>(all),
        make<SpeechService>(all),
        make<StockService>(all),
        make<PromotionService>(all),
        make<AnalyticsService>(all),
        make<ConversionService>(all),
        make<FeedbackService>(all),
        make<CrashService>(all),
        make<HelpPages>(all),
        make<WatchPackages>(all),  // before the other files of its host
        make<StaticFiles>(all),
        make<TagContainers>(all),
        make<TagPixels>(all),
    };
    // clang-format on
}

/// Homes have had the locations' for longer than the others'.
static std::string keyOfWhatIsKept(const Service& service) { return service.name == "locations" ? "LocationSwitches" : service.name; }

Services::Services(NSUserDefaults* memory) : memory_(memory), services_(tableOfServices(*this)) {
    if (!memory_) return;
    for (const auto& service : services_)
        std::ignore = resultOf([&] { service->restore(memory_->objectForKey(keyOfWhatIsKept(*service))); });
}

void Services::keep(const Service& service) const {
    if (!memory_) return;
    const std::string key = keyOfWhatIsKept(service);
    const Value kept = service.kept();
    if (memory_->objectForKey(key) == kept) return;
    memory_->setObject(kept, key);
    memory_->synchronize();
}

static ServerAnswer answerWithFault(Service& service, const Request& request, const Fault& fault) {
    if (fault.kind == Fault::Refuse) return textAnswer(fault.status, "Not now.");
    if (fault.kind == Fault::Ignore) return {.neverAnswers = true};
    ServerAnswer answer = service.answer(request);
    if (fault.kind == Fault::Delay) answer.delay += fault.delay;
    if (fault.kind == Fault::Garble) answer.body = answer.body.substr(0, answer.body.size() / 2) + "\xff<\x01";
    if (fault.kind == Fault::LoseAnswer) answer.hangsUp = true;
    if (fault.kind == Fault::Mislead) answer.body = wellFormedNonsense(answer);
    return answer;
}

ServerAnswer Services::answer(const ServerRequest& heard) {
    const Request request(heard);
    std::lock_guard guard(lock_);
    if (request.host == reportsHost) return report(request);
    for (const auto& service : services_) {
        if (!service->serves(request)) continue;
        auto fault = service->takeFault(request);
        if (!fault) fault = faultByChance();
        ServerAnswer answer = fault ? answerWithFault(*service, request, *fault) : service->answer(request);
        get<AccountsService>()->openSession(request, answer);
        keep(*service);
        return answer;
    }
    return textAnswer(404, "No service lives here.");
}

ServerAnswer Services::report(const Request& request) const {
    for (const auto& service : services_)
        if (request.path == "/" + service->name) return jsonAnswer(200, service->report());
    return textAnswer(404, "No service has that name.");
}

std::optional<Fault> Services::faultByChance() const {
    const auto happens = [](uint32_t inHundred) { return inHundred && randomBelow(100) < inHundred; };
    for (size_t kind = 0; kind < faultsOfKindInHundred_.size(); ++kind)
        if (happens(faultsOfKindInHundred_[kind])) return Fault{.kind = Fault::Kind(kind)};
    if (!happens(faultsInHundred_)) return std::nullopt;
    return Fault{.kind = Fault::Kind(randomBelow(Fault::LoseAnswer + 1)), .delay = 1ms * randomBelow(longestDelayByChance)};
}

}  // namespace dulm::services
