/*
 * Tries speech and search in four stops. Two work through the watch: voiceAfter starts a deed
 * there and polls until the watch reaches a state, and the services' reports then tell what
 * arrived and by which way. The third plays a recording to the phone's own microphone and
 * recognizer. The last only waits for a search domain and a promotion to be known.
 */
#include "foundation/config/hosts.h"
#include "platform/base/format.h"
#include "platform/system/network_settings.h"
#include "simulator/tour/stops.h"
#include "voice/microphone/testing/spoken_words.h"
#include "voice/relay/session_configs.h"
#include "voice/screens/speech_to_text_streaming_controller.h"
#include "voice/screens/voice_search_setup.h"
#include "voice/search/domain_manager.h"
#include "voice/search/promotion_tracking.h"

namespace dulm::tour {

/// What the watch shows once the deed has come to that state.
static Result<Value> voiceAfter(const std::string& deed, const char* state, const Value& details = {}) {
    Value shown = askWatch("voice", deed, details);
    waitUntil([&] {
        shown = askWatch("voice");
        // "failed" ends the wait as well, so that an error on the watch is told at once and not
        // after the full patience; the check below tells the two apart.
        return shown["state"] == state || shown["state"] == "failed";
    });
    if (shown["state"] != state) return wentWrong(format("after \"%@\" the watch shows %@", deed, shown));
    return shown;
}

Seen spokenQuery() {
    constexpr double hum = 600;  // hertz
    const auto shown = voiceAfter("speak", "answered", Dictionary{{"hertz", hum}});
    if (!shown) return shown.error();
    const Value heard = reportOf("speech");
    // A tenth either way is allowed: with a hum of 600, anything from 540 to 660 Hz passes.
    if (std::abs(heard["hertz"].real() - hum) > hum / 10) return wentWrong(format("the service has heard another sound: %@", heard));
    if ((*shown)["partials"].int64() == 0) return wentWrong("no words came while the wearer spoke");

    // The reminder is looked for only after the wearer has confirmed and the watch is done.
    if (const auto done = voiceAfter("confirm", "done"); !done) return done.error();
    if (reportOf("search")["reminders"] == Array()) return wentWrong("the search has no reminder");
    return format("the watch's hum reaches the speech service by %@, at %.0f Hz; its script says \"%@\", and the wearer confirms that",
                  heard["way"], heard["hertz"].real(), (*shown)["words"]);
}

Seen typedQuery() {
    constexpr uint16_t streamPort = 14259;
    auto& settings = NetworkSettings::current();
    // Kept to be put back later, since the next line leads the stream to a port where it isn't
    // served.
    const auto openWay = settings.destination(hosts::speechStream, streamPort);
    settings.lead(hosts::speechStream, streamPort, {"127.0.0.1", 1});
    const auto shown = voiceAfter("type", "answered");
    // Comes before `shown` is checked, so that a failed query doesn't leave the stream blocked for
    // the stops that follow.
    if (openWay) settings.lead(hosts::speechStream, streamPort, *openWay);

    if (!shown) return shown.error();
    if (reportOf("speech")["way"] != "HTTP") return wentWrong("the query didn't go by HTTP");
    return format("with the direct stream blocked, \"%@\" goes by HTTP: %@", (*shown)["words"], (*shown)["answer"]);
}

namespace {

// Changes only the key, and leaves the rest of the session's configuration to the base.
struct PhonesVoiceConfig : PNTSpeechSessionConfig {
    std::optional<std::string> secretKey() const override { return BXESessionConfig().secretKey(); }  // or the service refuses HTTP
};

}  // namespace

Seen phonesMicrophone() {
    const std::string recording = NSFileManager::defaultManager().temporaryFolder() + "/spoken words.wav";
    const auto file = AudioFile::createWav(recording, PNTAudioCapture::speechSampleRate);
    // The order counts: the samples are written before the microphone is given the file, and a
    // failure in any part skips those after it.
    if (!file || !(*file)->write(dataOfSamples(spokenWords(1.5).samples)) || !Microphone::current().setSoundFile(recording))
        return wentWrong("there is no recording for the phone's microphone to hear");
    const auto voice = make<PNTSpeechToTextStreamingController>(make<PhonesVoiceConfig>(), NSURL(), nullptr);
    // The search starts from the callback, once the audio session is prepared. The callback holds
    // `voice`, too, and so keeps it alive until then.
    PNTVoiceSearchSetup::prepareForVoiceSearchWithAudioSessionConfig({}, [voice] { voice->startVoiceSearch(); }, {}, {});
    // Words may show while recognition still runs, so it has to have ended as well before they
    // count as the result.
    const bool hasWords = waitUntil([&] { return !voice->recognitionResult().empty() && !voice->isPerformingVoiceSearch(); });
    // Waited for before the cleanup, so that it is the end of the search that frees the
    // microphone. Both results are checked only after the cleanup, which thus happens on failure,
    // too.
    const bool isOff = waitUntil([] { return Microphone::current().listeners == 0; });
    PNTVoiceSearchSetup::cleanUpAfterVoiceSearch();
    if (!hasWords) return wentWrong(format("the phone's own microphone gave no words, but \"%@\"", voice->streamingTextView->text()));
    if (!isOff) return wentWrong("the phone's microphone is still on");
    return format("what a recording says to the phone itself comes back as \"%@\", and its microphone is off", voice->recognitionResult());
}

Seen searchContext() {
    // Asks the manager anew at each look, as the domain may change while the phone runs.
    const auto domain = [] { return JEUSearchDomainManager::sharedInstance()->quembaSearchDomain(); };
    if (!waitUntil([&] { return domain().starts_with("https:"); })) return wentWrong("the search has named no domain");
    // No value and an empty one both mean that the answer is still to come.
    if (!waitUntil([] { return !JEUWQT::wqt().value_or("").empty(); })) return wentWrong("the promotion ping has no answer");
    return format("searches go to %@, and name the promotion %@", domain(), JEUWQT::wqt());
}

}  // namespace dulm::tour
