#pragma once
#include "platform/base/value.h"
#include "voice/microphone/data_packetizer.h"

namespace dulm {

enum class EpStatus : int32_t { PreSpeech = 10, PossibleOnset = 11, SpeechPresent = 12, PossibleOffset = 13, PostSpeech = 14 };

/// Tells from the loudness alone when somebody begins and ends to speak. Frames of 20 ms count as speech when they are clearly louder than
/// the background, and it takes several of them to change the status:
///
///     PreSpeech ⇄ PossibleOnset → SpeechPresent ⇄ PossibleOffset → PostSpeech, until it is reset
///
/// All arithmetic is in single precision, on which the close calls depend. One thread at a time.
class PNTEndpointer : public NSObject {
public:
    explicit PNTEndpointer(int32_t sampleRate);
    void reset();                            // before each utterance
    EpStatus computeData(const Data& data);  // samples of 16 bits
    EpStatus status() const { return status_; }

    float normalizedVolumeLevel() const { return frameEnergy_ / 1600; }  // loud sound gives more than 1
    double timeStateEntered(EpStatus status) const;                      // in seconds since the reset; -1: never
    float sensitivity = 1;                                               // 2: speech is over after half the silence
    std::string debugString() const;                                     // a line for each frame of the last second

private:
    struct DecisionPoint {
        int64_t microseconds = -1;  // since the reset; below 0: none yet
        bool isSpeech = false;
    };
    static constexpr size_t historyCapacity = 50;

    void processFrame(std::string_view samples);
    EpStatus nextStatus() const;
    void setStatus(EpStatus status);
    void updateLevels(float energy);
    float speechDuration(float window) const;  // in the last so many seconds
    const DecisionPoint& newest() const { return history_[(next_ + historyCapacity - 1) % historyCapacity]; }

    const uint32_t frameSamples_;
    PNTDataPacketizer packetizer_;
    EpStatus status_ = EpStatus::PreSpeech;
    std::map<EpStatus, int64_t> statusTimes_;
    std::array<DecisionPoint, historyCapacity> history_;
    size_t next_ = 0;
    float speechThreshold_ = 0, noiseLevel_ = 0, frameEnergy_ = 0;
    int64_t frameCount_ = 0;
};

}  // namespace dulm
