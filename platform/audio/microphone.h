#pragma once
#include "platform/audio/audio_file.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// The phone's microphone from the world's side: what it hears, and which of its steps fail. The application listens through an
/// `AudioInputUnit`. May be used on any thread.
class Microphone : public NSObject {
public:
    static Microphone& current() { return shared<Microphone>(); }

    struct Sound {
        double sampleRate = 16000;
        std::vector<int16_t> samples;
    };
    /// Heard from its beginning each time that somebody starts to listen, and silence after it.
    void setSound(Sound sound);
    Result<> setSoundFile(const std::string& path);  // of a file with several channels, the first

    std::atomic<int> listeners = 0;  // units that run

    enum Step { EnableInput, EnableOutput, SetInputCallback, SetStreamFormat, Initialize, Start, Render };
    void fail(Step step, OSStatus status, int times = 1);  // the next times

private:
    friend class AudioInputUnit;
    struct Failure {
        std::atomic<OSStatus> status = noErr;
        std::atomic<int> times = 0;
    };
    OSStatus tryStep(Step step);  // takes no lock
    std::shared_ptr<const Sound> sound();

    Lock lock_;
    std::shared_ptr<const Sound> sound_ = std::make_shared<Sound>();
    std::array<Failure, Render + 1> failures_;
};

/// What an application hears the microphone with. While it runs it calls back every 23 ms, on a thread that must never wait: the callback
/// takes the sound with `render`, and neither locks nor allocates. Everything else may be called on any other thread.
class AudioInputUnit : public NSObject {
public:
    using InputCallback = std::function<OSStatus(uint32_t frames)>;
    ~AudioInputUnit() override { stop(); }

    OSStatus setInputEnabled(bool enabled);
    OSStatus setOutputEnabled(bool enabled);
    OSStatus setInputCallback(InputCallback callback);
    OSStatus setStreamFormat(const AudioStreamBasicDescription& format);  // samples of 16 bits, one channel
    OSStatus initialize();

    OSStatus start();
    OSStatus stop();  // no callback runs any more when it returns
    OSStatus render(void* into, uint32_t& byteSize, uint32_t frames);

private:
    void capture();

    Microphone& microphone_ = Microphone::current();
    const QueueRef thread_ = Queue::serial("com.quemba.audio-input");
    bool inputEnabled_ = false, initialized_ = false;
    InputCallback callback_;
    AudioStreamBasicDescription format_;
    std::shared_ptr<const Microphone::Sound> sound_;  // this and the rest belong to the thread
    std::shared_ptr<Timer> clock_;
    uint64_t slices_ = 0, frames_ = 0;
};

}  // namespace dulm
