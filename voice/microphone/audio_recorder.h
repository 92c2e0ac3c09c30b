#pragma once
#include "voice/microphone/audio_capture.h"
#include "voice/microphone/audio_ring_buffer.h"

namespace dulm {

/// Stands between a capture and its listener, and remembers the last 15 seconds: output can be held back, or played again from an earlier
/// moment. Times are seconds since the capture started; sound that is too old is left out. Main thread.
class PNTAudioRecorder : public NSObject, public PNTAudioCaptureInterface, public PNTAudioCaptureDelegate {
public:
    explicit PNTAudioRecorder(std::shared_ptr<PNTAudioCaptureInterface> audioCapture);
    const std::shared_ptr<PNTAudioCaptureInterface> audioCapture;
    bool holdOutput = false;  // what is heard meanwhile comes with the first chunk after it

    Data dataFromTime(double time) const;
    Data dataFromTime(double time, double duration) const;
    void seekToTime(double time) { cursor_ = sampleNumberAt(time); }
    double currentRecordingTimeOffset() const { return double(numberOfSamplesRecorded_) / double(sampleRate()); }
    void initializeLog(PNTAudioLog& log, double withDataFromTime) const { log.setAudioData(dataFromTime(withDataFromTime)); }

    void startCapture() override;
    void stopCapture() override;
    void abortCapture() override;
    std::shared_ptr<PNTAudioCaptureDelegate> delegate() const override { return delegate_.lock(); }
    void setDelegate(std::weak_ptr<PNTAudioCaptureDelegate> delegate) override { delegate_ = std::move(delegate); }
    size_t sampleRate() const override { return audioCapture->sampleRate(); }
    std::shared_ptr<PNTAudioLog> log() const override { return audioCapture->log(); }
    void setLog(std::shared_ptr<PNTAudioLog> log) override { audioCapture->setLog(std::move(log)); }

    void captureDidStart(PNTAudioCaptureInterface& capture) override;
    void captureDidStop(PNTAudioCaptureInterface& capture) override;
    void captureDidReceiveData(PNTAudioCaptureInterface& capture, const Data& data) override;
    void captureDidFailToStartWithError(PNTAudioCaptureInterface& capture, const NSError& error) override;

protected:
    void didMake() override { audioCapture->setDelegate(weak(this)); }

private:
    int64_t sampleNumberAt(double time) const;
    int64_t offsetForSampleNumber(int64_t number) const;  // in the ring; below 0 for what it has lost
    Data dataFromOffset(int64_t from, int64_t upToOffset) const;
    void dropHeldOutput();

    const std::shared_ptr<PNTAudioRingBuffer> ringBuffer_;
    int64_t cursor_ = 0;  // the first sample that the listener hasn't had
    int64_t numberOfSamplesRecorded_ = 0;
    std::weak_ptr<PNTAudioCaptureDelegate> delegate_;
};

}  // namespace dulm
