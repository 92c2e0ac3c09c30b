#include "voice/relay/session_configs.h"

#include "accounts/account.h"
#include "accounts/auth_service.h"
#include "assistant/location/current_location_service.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/service_locator.h"
#include "messages/actions/dialog_turn_intent.proto.h"
#include "messages/actions/modular_action.proto.h"
#include "messages/dialog/client_discourse_context.proto.h"
#include "messages/dialog/dialog_interactions.proto.h"
#include "messages/dialog/dialog_state.proto.h"
#include "messages/speech/tessaline.proto.h"
#include "platform/base/encoding.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr float watchSampleRateHz = 8000;
constexpr Duration longestWaitForToken = 5s;
constexpr double secondsForAPlace = 1;
// The key that the speech service asks of HTTP clients: a user default, for whoever has a service with another.
constexpr const char* speechServiceKeySetting = "kW6SecretKey";
constexpr const char* usualSpeechServiceKey = "kel_e307-6d5f-b19a-92e7";

BXESessionConfig::BXESessionConfig(const std::optional<std::string>& homeVersion) : userAgent_(JEUVoiceSearchSessionConfig::userAgent()) {
    if (userAgent_) *userAgent_ += (homeVersion ? format(" JXT/%@", *homeVersion) : " JXT") + ".df ";
}

std::optional<std::string> BXESessionConfig::secretKey() const {
    return NSUserDefaults::standardUserDefaults().stringForKey(speechServiceKeySetting).value_or(usualSpeechServiceKey);
}

std::shared_ptr<messages::W6AudioInfo> BXESessionConfig::audioInfo() const {
    auto info = make<messages::W6AudioInfo>();
    info->setSampleRateHz(watchSampleRateHz);
    info->setEncoding(messages::W6AudioInfo_AudioType::Linear16);
    return info;
}

PBExtensionRegistry BXESessionConfig::protoExtensionRegistry() const {
    PBExtensionRegistry registry = JEUVoiceSearchSessionConfig::protoExtensionRegistry();
    registry.addExtension(messages::TessalineEvent::tessalineEvent());
    registry.addExtension(OBRProviderArgument::providerArgument());
    registry.addExtension(OBRAddReminderAction::addReminderAction());
    registry.addExtension(OBRModularAction::modularAction());
    registry.addExtension(OBRHttpExecutionInfo::httpInfo());
    return registry;
}

std::shared_ptr<messages::W6UserInfo> BXESearchSessionConfig::userInfo() const {
    auto info = BXESessionConfig::userInfo();
    if (veyAuthToken_.empty()) return info;
    const auto token = make<messages::W6AuthToken>();
    token->setName(JEUAuthService::veyScope());
    token->setToken(veyAuthToken_);
    info->authTokenArray().add(token);
    return info;
}

void BXESearchSessionConfig::prepareInitialRequest(std::function<void(const PNTError&)> ready) {
    const auto& places = JEULocationManager::sharedLocationManager();
    if (places.hasFreshLocation() || !places.mayReportLocation()) return ready({});
    const auto retriever = make<BXRCurrentLocationService>();
    retriever->timeoutInterval = secondsForAPlace;
    retriever->shortCircuitAccuracy = kCLLocationAccuracyThreeKilometers;
    retriever->retrieveLocationWithCompletion([this, self = strong(this), retriever, ready](const auto& fix, const NSError&) {
        place_ = fix;
        ready(errorUnlessSameUser());
    });
}

PNTError BXESearchSessionConfig::errorUnlessSameUser() const {
    return asker_.isOver() ? PNTError::errorWithType(PNTErrorTypeNetwork, "The user has changed.") : PNTError();
}

std::optional<std::string> BXEVoiceSearchSessionConfig::discourseContext() const {
    if (!voiceAction_) return std::nullopt;
    const auto context = make<messages::ClientDiscourseContext>();
    context->actionsArray().add(voiceAction_);

    const auto bids = voiceAction_->interactionInfo()->getExistingExtension(messages::DialogResponseBids::dialogResponseBids());
    if (bids && !bids->dialogResponseBidArray().empty()) {
        const auto presented = make<messages::PresentedDialogTurnIntent>();
        presented->setDialogTurnIntent(copyOf(*bids->dialogResponseBidArray()[0]->dialogTurnIntent()));
        context->dialogState()->presentedDialogTurnIntentsArray().add(presented);
    }
    return base64FromBytes(context->data().view(), Base64::webSafe);
}

void BXEVoiceSearchSessionConfig::prepareInitialRequest(std::function<void(const PNTError&)> ready) {
    BXESearchSessionConfig::prepareInitialRequest([this, self = strong(this), ready](const PNTError& error) {  // one after the other
        error ? ready(error) : waitForToken(ready);
    });
}

void BXEVoiceSearchSessionConfig::waitForToken(std::function<void(const PNTError&)> ready) {
    const auto tokens = serviceInstance<JEUAuthService>();
    if (!veyAuthToken_.empty() || !tokens || !JEUAccount::isSignedIn()) return ready({});

    const auto beginWith = [this, self = strong(this), once = std::make_shared<decltype(ready)>(std::move(ready))](std::string token) {
        const auto ready = std::exchange(*once, nullptr);
        if (!ready) return;
        veyAuthToken_ = std::move(token);
        ready(errorUnlessSameUser());
    };
    mainQueue()->after(longestWaitForToken, [beginWith] { beginWith(""); });
    tokens->getAuthTokenForScope(JEUAuthService::veyScope(),
                                 [beginWith](const Result<std::string>& token) { beginWith(token ? *token : ""); });
}

void BXEVoiceSearchSessionConfig::fillCustomHttpHeaders(HTTPHeaderFields& headers) const {
    BXESearchSessionConfig::fillCustomHttpHeaders(headers);
    headers.set("X-Additional-Discourse-Context", discourseContext());
}

PBExtensionRegistry BXEVoiceSearchSessionConfig::protoExtensionRegistry() const {
    PBExtensionRegistry registry = BXESearchSessionConfig::protoExtensionRegistry();
    registry.addExtension(OBRAgendaAction::agendaAction());
    registry.addExtension(OBRBriskenIntentExecutionInfo::briskenIntentInfo());
    registry.addExtension(OBRStringArgument::stringArgument());
    registry.addExtension(OBRContactArgument::contactArgument());
    return registry;
}

}  // namespace dulm
