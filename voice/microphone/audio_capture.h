#pragma once
#include "platform/audio/microphone.h"
#include "voice/microphone/audio_log.h"

namespace dulm {

class PNTAudioCaptureInterface;

class PNTAudioCaptureDelegate {
public:
    virtual ~PNTAudioCaptureDelegate() = default;
    virtual void captureDidStart(PNTAudioCaptureInterface& capture) = 0;  // it is about to
    virtual void captureDidStop(PNTAudioCaptureInterface& capture) = 0;   // also when it could not start
    virtual void captureDidReceiveData(PNTAudioCaptureInterface& capture, const Data& data) = 0;
    virtual void captureDidFailToStartWithError(PNTAudioCaptureInterface& capture, const NSError& error) = 0;
};

/// A source of sound: samples of 16 bits, one channel.
class PNTAudioCaptureInterface {
public:
    virtual ~PNTAudioCaptureInterface() = default;
    virtual void startCapture() = 0;
    virtual void stopCapture() = 0;
    virtual void abortCapture() = 0;  // without a word to the delegate
    virtual std::shared_ptr<PNTAudioCaptureDelegate> delegate() const = 0;
    virtual void setDelegate(std::weak_ptr<PNTAudioCaptureDelegate> delegate) = 0;
    virtual size_t sampleRate() const = 0;
    static constexpr size_t bytesPerSample = 2;
    virtual std::shared_ptr<PNTAudioLog> log() const = 0;  // of this utterance; may be null
    virtual void setLog(std::shared_ptr<PNTAudioLog> log) = 0;
};

/// Listens to the phone's microphone, and hands its delegate what it has heard on the main thread, several times a second. It stops by
/// itself when a call comes in or the user leaves the application. Main thread.
///
///     audio thread ── a slice ─→ ring of 32 ←─ looks ── feeder thread ── wakes ─→ main thread ── all slices as one chunk ─→ delegate
class PNTAudioCapture : public NSObject, public PNTAudioCaptureInterface {
public:
    static constexpr size_t speechSampleRate = 16'000;
    explicit PNTAudioCapture(size_t sampleRate = speechSampleRate);
    bool hasMicrophone() const { return remoteIOUnit_ != nullptr; }  // false: the phone gave none, and this one is of no use
    ~PNTAudioCapture() override;

    void startCapture() override;
    void stopCapture() override;
    void abortCapture() override;
    std::shared_ptr<PNTAudioCaptureDelegate> delegate() const override { return delegate_.lock(); }
    void setDelegate(std::weak_ptr<PNTAudioCaptureDelegate> delegate) override { delegate_ = std::move(delegate); }
    size_t sampleRate() const override { return outputSampleRate_; }
    std::shared_ptr<PNTAudioLog> log() const override { return log_; }
    void setLog(std::shared_ptr<PNTAudioLog> log) override { log_ = std::move(log); }

protected:
    void didMake() override;
    virtual void handleRecordedData(const Data& data);
    virtual void captureDidStop();

private:
    class SliceRing;
    static void feedRunLoop(SliceRing& ring, const std::weak_ptr<PNTAudioCapture>& capture);
    bool createAudioUnit();
    void shutDownAudioUnit();
    void startAudioUnit(uint32_t number);
    void runLoopCallback();
    void didFailToStart(uint32_t number);
    void endLog();

    const size_t outputSampleRate_;
    const std::shared_ptr<SliceRing> ring_;
    std::shared_ptr<PNTAudioLog> log_;
    std::weak_ptr<PNTAudioCaptureDelegate> delegate_;
    std::atomic<bool> capturing_ = false;
    std::atomic<uint32_t> captureNumber_ = 0;  // a start takes a while, and then may be an old capture's
    Lock lock_;                                // held while the unit starts, is rebuilt or stops
    std::shared_ptr<AudioInputUnit> remoteIOUnit_;
};

/// Keeps a copy of what it hears, as a WAV file.
class PNTRecorderAudioCapture : public PNTAudioCapture {
public:
    explicit PNTRecorderAudioCapture(size_t sampleRate = speechSampleRate, std::optional<std::string> recordedFilePath = {})
        : PNTAudioCapture(sampleRate), recordedFilePath_(std::move(recordedFilePath)) {}
    void startCapture() override;

protected:
    void handleRecordedData(const Data& data) override;
    void captureDidStop() override;

private:
    const std::optional<std::string> recordedFilePath_;
    AudioFile::Ref recordedAudioFile_;
};

/// Hears nothing.
class PNTMockAudioCapture : public NSObject, public PNTAudioCaptureInterface {
public:
    void startCapture() override {
        if (const auto listener = delegate()) listener->captureDidStart(*this);
    }
    void stopCapture() override {
        if (const auto listener = delegate()) listener->captureDidStop(*this);
    }
    void abortCapture() override {}
    std::shared_ptr<PNTAudioCaptureDelegate> delegate() const override { return delegate_.lock(); }
    void setDelegate(std::weak_ptr<PNTAudioCaptureDelegate> delegate) override { delegate_ = std::move(delegate); }
    size_t sampleRate() const override { return PNTAudioCapture::speechSampleRate; }
    std::shared_ptr<PNTAudioLog> log() const override { return log_; }
    void setLog(std::shared_ptr<PNTAudioLog> log) override { log_ = std::move(log); }

private:
    std::weak_ptr<PNTAudioCaptureDelegate> delegate_;
    std::shared_ptr<PNTAudioLog> log_;
};

}  // namespace dulm
