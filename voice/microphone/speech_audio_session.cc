/*
 * Gathers encoded sound and sends it as requests: sendAudioData adds to the buffer before it looks
 * at the clock, so sound that comes too soon waits instead of being lost, and flushAudioData sends
 * without regard to the interval.
 */
#include "voice/microphone/speech_audio_session.h"

namespace dulm {

PNTAudioSession::PNTAudioSession(const std::shared_ptr<PNTSessionConfig>& config, std::weak_ptr<PNTSessionDelegate> delegate)
    : PNTSession(config, std::move(delegate)) {
    const auto speech = std::dynamic_pointer_cast<PNTSpeechSessionConfig>(config);
    const float rate = speech ? speech->maximumAudioRequestRate() : 0;
    // A rate of 4 a second gives 250 ms. Zero, or a configuration that isn't for speech, keeps the
    // default.
    if (rate > 0) minRequestInterval = durationFromSeconds(1 / double(rate));
}

PNTError PNTAudioSession::sendAudioData(const Data& encoded) {
    audioDataBuffer_ += encoded.view();
    const Duration now = Process::current().engine.now();
    // No error here may also mean that nothing was sent yet. At 200 ms, calls at 0, 100 and 200
    // send, wait, and send both waiting pieces.
    if (lastRequestTimestamp_ && now - *lastRequestTimestamp_ < minRequestInterval) return {};
    return flushAudioData();
}

PNTError PNTAudioSession::flushAudioData() {
    if (audioDataBuffer_.empty()) return {};
    const auto audio = make<messages::W6AudioData>();
    audio->setAudio(Data(std::exchange(audioDataBuffer_, {})));
    const auto request = make<messages::W6Request>();
    request->setExtension(messages::W6AudioData::audioData(), audio);
    lastRequestTimestamp_ = Process::current().engine.now();
    return sendRequest(request);
}

}  // namespace dulm
