/*
 * Cuts sound into frames of 20 ms, measures the loudness of each as a root mean square and calls
 * it speech when it exceeds a threshold drawn from the noise so far. The decisions go into a ring
 * of 50 frames, and the status moves by how much speech lies in windows that end at the newest
 * one. Time is counted in frames, so it doesn't matter how fast the data comes.
 */
#include "voice/microphone/endpointer.h"

#include <cstring>

#include "platform/base/format.h"

namespace dulm {

constexpr float frameSeconds = 0.02F, leastSpeechSeconds = 0.06F;
constexpr float onsetWindow = 0.15F, offsetWindow = 0.5F, endWindow = 0.9F;
constexpr float lowestSpeechThreshold = 400;
constexpr int64_t warmUpFrames = 5;

// The packetizer counts bytes, two to a sample: at 16,000 samples a second a frame has 320
// samples, or 640 bytes.
PNTEndpointer::PNTEndpointer(int32_t sampleRate)
    : frameSamples_(uint32_t(float(sampleRate) * frameSeconds)), packetizer_(2 * size_t(frameSamples_)) {
    reset();
}

// noiseLevel_ is left as it is, because the first frame overwrites it; sensitivity stays too,
// being the caller's.
void PNTEndpointer::reset() {
    frameEnergy_ = 0;
    frameCount_ = 0;
    speechThreshold_ = lowestSpeechThreshold;
    packetizer_.reset();
    statusTimes_.clear();
    history_.fill({});
    next_ = 0;
    status_ = EpStatus::PreSpeech;
}

EpStatus PNTEndpointer::computeData(const Data& data) {
    // An odd last byte is cut off, or it would shift the samples of the next call. Once the status
    // is PostSpeech the handler returns false, so a later call measures its first frame and drops
    // the rest.
    packetizer_.processData(data.view().substr(0, data.size() / 2 * 2), [this](std::string_view frame) {
        processFrame(frame);
        return status_ != EpStatus::PostSpeech;
    });
    return status_;
}

void PNTEndpointer::processFrame(std::string_view samples) {
    const float time = float(frameCount_) * frameSeconds;
    int64_t squares = 0;
    for (size_t at = 0; at < samples.size(); at += 2) {
        int16_t sample;
        // A frame may begin at an odd address, so the bytes are copied instead of being read
        // through an int16_t pointer.
        std::memcpy(&sample, samples.data() + at, sizeof sample);
        squares += int64_t(sample) * sample;
    }
    frameEnergy_ = std::sqrt(float(squares) / float(samples.size() / 2));
    history_[next_] = {int64_t(double(time) * 1'000'000), frameEnergy_ > speechThreshold_};
    next_ = (next_ + 1) % historyCapacity;
    // Has to follow the entry in history_, from which the windows and the time of a change are
    // taken. The levels come after it, so that a frame is judged by the noise before it.
    setStatus(nextStatus());
    updateLevels(frameEnergy_);
    ++frameCount_;
}

// PossibleOnset lasts a single frame: the next one confirms it or leads back. In PossibleOffset a
// noise of two frames, 40 ms, isn't enough by itself to bring SpeechPresent back.
EpStatus PNTEndpointer::nextStatus() const {
    switch (status_) {
        case EpStatus::PreSpeech:
            return speechDuration(onsetWindow) > leastSpeechSeconds ? EpStatus::PossibleOnset : status_;
        case EpStatus::PossibleOnset:
            return speechDuration(onsetWindow) > leastSpeechSeconds ? EpStatus::SpeechPresent : EpStatus::PreSpeech;
        case EpStatus::SpeechPresent:
            return speechDuration(offsetWindow / sensitivity) < leastSpeechSeconds ? EpStatus::PossibleOffset : status_;
        case EpStatus::PossibleOffset:
            if (speechDuration(endWindow / sensitivity) <= leastSpeechSeconds) return EpStatus::PostSpeech;
            return speechDuration(offsetWindow / sensitivity) >= leastSpeechSeconds ? EpStatus::SpeechPresent : status_;
        case EpStatus::PostSpeech:
            break;
    }
    return status_;
}

void PNTEndpointer::setStatus(EpStatus status) {
    if (status == status_) return;
    status_ = status;
    // A status that is entered again takes the later time.
    statusTimes_[status] = newest().microseconds;
}

void PNTEndpointer::updateLevels(float energy) {
    if (frameCount_ < warmUpFrames) {
        const float weight = float(frameCount_) / float(warmUpFrames);
        // The weights 0, 0.2, 0.4, 0.6 and 0.8 make the first frame the level and let the
        // following ones move it less and less.
        noiseLevel_ = (1 - weight) * energy + weight * noiseLevel_;
    } else if (energy > noiseLevel_) {
        // The level climbs by 0.5 % of the gap and falls by 10 %, so speech hardly becomes
        // background while a pause is learned soon.
        noiseLevel_ = 0.995F * noiseLevel_ + 0.005F * energy;
    } else {
        noiseLevel_ = 0.9F * noiseLevel_ + 0.1F * energy;
    }
    speechThreshold_ = std::max(2 * noiseLevel_, lowestSpeechThreshold);
}

float PNTEndpointer::speechDuration(float window) const {
    int64_t later = newest().microseconds, speech = 0;
    // Rounded, since 0.9F is a little below 0.9 and would lose a microsecond. The floor of 0 ends
    // the walk at the first frame, before it meets unused entries of -1.
    const int64_t start = std::max<int64_t>(0, later - int64_t(double(window) * 1'000'000 + 0.5));
    if (later <= start) return 0;
    size_t at = (next_ + historyCapacity - 1) % historyCapacity;
    // An interval counts for the frame at its later end. There are at most 49 steps, so a window
    // longer than 0.98 s sees no more than that.
    for (size_t step = 1; step < historyCapacity; ++step) {
        const bool wasSpeech = history_[at].isSpeech;
        at = (at + historyCapacity - 1) % historyCapacity;
        const int64_t earlier = history_[at].microseconds;
        if (wasSpeech) speech += later - earlier;
        if (earlier <= start) break;
        later = earlier;
    }
    return float(speech) * 0.000001F;
}

double PNTEndpointer::timeStateEntered(EpStatus status) const {
    const auto entry = statusTimes_.find(status);
    return entry == statusTimes_.end() || entry->second < 0 ? -1 : double(entry->second) / 1'000'000;
}

static const char* nameOfEpStatus(EpStatus status) {
    switch (status) {
        case EpStatus::PreSpeech:
            return "PreSpeech";
        case EpStatus::PossibleOnset:
            return "PossibleOnset";
        case EpStatus::SpeechPresent:
            return "SpeechPresent";
        case EpStatus::PossibleOffset:
            return "PossibleOffset";
        case EpStatus::PostSpeech:
            return "PostSpeech";
    }
    return "Unknown State";
}

std::string PNTEndpointer::debugString() const {
    std::string text;
    for (size_t i = 0; i < historyCapacity; ++i) {
        // In a full ring next_ is the oldest entry; before that, the entries from there on are
        // still -1 and are skipped.
        const DecisionPoint& point = history_[(next_ + i) % historyCapacity];
        if (point.microseconds < 0) continue;
        text += format("Time %.3f: %-6s", double(point.microseconds) / 1'000'000, point.isSpeech ? "LOUD" : "quiet");
        for (auto& [status, time] : statusTimes_)
            if (time == point.microseconds) text += format("%-15s", nameOfEpStatus(status));
        text += '\n';
    }
    return text;
}

}  // namespace dulm
