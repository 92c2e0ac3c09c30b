/*
 * Builds the first request of a conversation from small virtual answers. The base class gives the
 * client and user information; the speech class adds languages, audio format and recogniser
 * settings. Since initialRequest and its helpers ask through virtual methods, overriding one
 * answer, such as the additional languages, also changes the service's name and the category
 * derived from it. Values are worked out on each call, and only the installation's identifier is
 * kept, in the user defaults.
 */
#include "voice/speech/session_config.h"

#include "foundation/config/hosts.h"
#include "messages/speech/dragset_stream.proto.h"
#include "messages/speech/synthesizer.proto.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/bundle.h"
#include "platform/system/network.h"
#include "platform/text/locale.h"
#include "platform_utils/device/device.h"
#include "voice/speech/language_choice.h"

namespace dulm {

constexpr const char* kW6InstallIdKey = "kW6InstallIdKey";
constexpr int32_t phoneDensityDpi = 163;
constexpr int32_t tabletDensityDpi = 132;
constexpr float speexSampleRateHz = 16000;

static std::shared_ptr<messages::W6Locale> speechLocale(const std::optional<std::string>& identifier) {
    auto locale = make<messages::W6Locale>();
    locale->setFormat(int32_t(messages::W6Locale_LocaleFormat::Bcp47));
    // Without an identifier the field stays unset, which a receiver can tell from an empty locale.
    if (identifier) locale->setLocale(*identifier);
    return locale;
}

std::string PNTSessionConfig::installId() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // The first call finds nothing, makes a UUID and stores it; later calls return that same one
    // for as long as the defaults keep it.
    if (const auto stored = defaults.stringForKey(kW6InstallIdKey)) return *stored;
    const std::string made = makeUUID();
    defaults.setObject(made, kW6InstallIdKey);
    return made;
}

bool PNTSessionConfig::isCellularNetwork() {
    // While the flags aren't known they count as 0, so the network is taken as not cellular.
    return PhoneNetwork::current().flags(hosts::domain).value_or(0) & kSCNetworkReachabilityFlagsIsWWAN;
}

std::string PNTSessionConfig::applicationCategory() const {
    // Goes by the beginning of the service's name. A configuration that names no service, and the
    // speech class with its "recognizer" or "multi-recognizer", get "service-api".
    return serviceType().value_or("").starts_with("voicesearch") ? "voice-search" : "service-api";
}

std::string PNTSessionConfig::applicationIdentifier() const { return NSBundle::mainBundle().bundleIdentifier; }
// Turns "en_US" into "en-US", the hyphenated form that speechLocale declares as its format.
std::string PNTSessionConfig::userLocale() const { return replaceAll(NSLocale::currentLocale().localeIdentifier(), "_", "-"); }
std::string PNTSessionConfig::hostname() const { return hosts::speechWeb; }

std::shared_ptr<messages::W6ClientInfo> PNTSessionConfig::clientInfo() const {
    const UIDevice& device = UIDevice::current();
    auto info = make<messages::W6ClientInfo>();
    info->setPlatformId(device.systemName);
    info->setPlatformVersion(device.systemVersion);
    info->setDeviceModel(VRNDevice::currentDevice().modelVersion());
    info->setDeviceDisplayWidthPixels(int32_t(device.screenHeight));  // the service has always been told it sideways
    info->setDeviceDisplayHeightPixels(int32_t(device.screenWidth));
    // Whatever isn't a phone gets the tablet's density.
    info->setDeviceDisplayDensityDpi(device.idiom == UIDevice::Phone ? phoneDensityDpi : tabletDensityDpi);
    info->setApplicationId(applicationCategory());
    info->setTriggerApplicationId(applicationIdentifier());
    info->setApplicationVersion(NSBundle::mainBundle().bundleVersion);
    return info;
}

std::shared_ptr<messages::W6UserInfo> PNTSessionConfig::userInfo() const {
    auto info = make<messages::W6UserInfo>();
    info->setInstallId(installId());
    info->setUserLocale(speechLocale(userLocale()));
    return info;
}

std::shared_ptr<messages::W6Request> PNTSessionConfig::initialRequest() const {
    auto request = make<messages::W6Request>();
    if (const auto service = serviceType()) request->setService(*service);
    request->setExtension(messages::W6ClientInfo::clientInfo(), clientInfo());
    // The call is virtual: for a speech session the override answers here, and the spoken
    // languages come along.
    request->setExtension(messages::W6UserInfo::userInfo(), userInfo());
    return request;
}

// Speech

std::optional<std::string> PNTSpeechSessionConfig::serviceType() const {
    // Having a list is what counts, not its contents: an empty one also asks for
    // "multi-recognizer", while nullopt asks for "recognizer".
    return additionalSpokenLanguages() ? "multi-recognizer" : "recognizer";
}

PNTLanguage::Ref PNTSpeechSessionConfig::spokenLanguage() const {
    // Goes by the kit's preferences; a subclass that follows another choice overrides this.
    return PNTVoiceSearchPreferences::sharedPreferences().voiceSearchLanguage();
}

float PNTSpeechSessionConfig::maximumAudioRequestRate() const {
    const auto language = spokenLanguage();
    // Identifiers of languages are in lower case, so the comparison is too. An unknown language,
    // being null, gets the lower rate of 5.
    return language && language->identifier == "en-us" ? 10 : 5;
}

std::shared_ptr<messages::W6UserInfo> PNTSpeechSessionConfig::userInfo() const {
    auto info = PNTSessionConfig::userInfo();
    const auto language = spokenLanguage();
    // With an unknown spoken language this is nullopt, which equals no identifier, so all the
    // additional languages are sent.
    const auto spoken = language ? std::optional(language->identifier) : std::nullopt;
    info->setSpokenLanguage(speechLocale(spoken));
    // value_or returns a vector of its own, which lives as long as the loop. Its entries must not
    // be null, as each is dereferenced.
    for (const auto& other : additionalSpokenLanguages().value_or(std::vector<PNTLanguage::Ref>()))
        if (other->identifier != spoken) info->additionalLanguagesArray().add(speechLocale(other->identifier));
    return info;
}

std::shared_ptr<messages::RecognitionContext> PNTSpeechSessionConfig::recognitionContext() const {
    auto context = make<messages::RecognitionContext>();
    context->setClientId(applicationCategory());
    context->setApplicationName(applicationIdentifier());
    context->setClientApplicationId(applicationIdentifier());
    return context;
}

std::shared_ptr<messages::W6RecognizerInfo> PNTSpeechSessionConfig::recognizerInfo() const {
    auto info = make<messages::W6RecognizerInfo>();
    info->setRecognitionContext(recognitionContext());
    info->setMaxNbest(maxNBestResults());
    info->setConfidenceThreshold(float(partialResultConfidenceThreshold()));
    info->setEnablePartialResults(enablePartialResults());
    info->setProfanityFilter(int32_t(messages::W6RecognizerInfo_ProfanityFilterTypes::Fstars));
    info->setDictationMode(false);
    info->setEnableSemanticResults(false);
    info->setEnableAlternates(false);
    info->setEnableCombinedNbest(false);
    info->setEnableEndpointerEvents(enableEndpointerEvents());
    return info;
}

std::shared_ptr<messages::W6AudioInfo> PNTSpeechSessionConfig::audioInfo() const {
    auto info = make<messages::W6AudioInfo>();
    // Wideband Speex is sampled at 16 kHz, so encoding and rate have to change together, and with
    // them the audio that is sent.
    info->setEncoding(messages::W6AudioInfo_AudioType::SpeexWb);
    info->setSampleRateHz(speexSampleRateHz);
    return info;
}

std::shared_ptr<messages::W6Request> PNTSpeechSessionConfig::initialRequest() const {
    // The base class has already set the service and the client and user information; this only
    // adds to its request.
    auto request = PNTSessionConfig::initialRequest();
    request->setExtension(messages::W6AudioInfo::audioInfo(), audioInfo());
    request->setExtension(messages::W6RecognizerInfo::recognizerInfo(), recognizerInfo());
    return request;
}

PBExtensionRegistry PNTSpeechSessionConfig::protoExtensionRegistry() const {
    // The session parses each response with this registry. An extension that isn't registered is
    // not recognised in parsing and stays among the unknown fields.
    PBExtensionRegistry registry;
    registry.addExtension(messages::RecognizerEvent::recognizerEvent());
    registry.addExtension(messages::DragsetOutput::dragsetOutput());
    registry.addExtension(messages::TtsServiceEvent::ttsEvent());
    return registry;
}

}  // namespace dulm
