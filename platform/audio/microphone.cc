/*
 * Plays a prepared sound to the application as if a microphone heard it, and lets chosen steps
 * fail. `start` takes hold of the current sound and sets a timer on the unit's own queue; each
 * tick runs `capture`, which calls the application back, and `render` then copies the samples out.
 * Input, callback, format and `initialize` must come before `start`.
 */
#include "platform/audio/microphone.h"

#include <cstring>

namespace dulm {

constexpr double hardwareSampleRate = 44100, hardwareFramesPerSlice = 1024;
constexpr OSStatus kAudioUnitErr_FormatNotSupported = -10868, kAudioUnitErr_Uninitialized = -10867;

void Microphone::setSound(Sound sound) {
    std::lock_guard guard(lock_);
    // A new object replaces the old one, so a unit that runs keeps the sound it took at its start.
    sound_ = std::make_shared<Sound>(std::move(sound));
}

Result<> Microphone::setSoundFile(const std::string& path) {
    const auto file = AudioFile::open(path);
    if (!file) return file.error();
    const auto frames = (*file)->readPackets(0, size_t((*file)->packetCount()));
    if (!frames) return frames.error();
    const auto& format = (*file)->format();
    Sound sound{format.sampleRate, std::vector<int16_t>(frames->size() / format.bytesPerFrame)};
    // Copies the first two bytes of each frame, which is the first channel: with two channels a
    // frame has 4 bytes, and 400 bytes give 100 samples.
    for (size_t i = 0; i < sound.samples.size(); ++i)
        std::memcpy(&sound.samples[i], frames->bytes() + i * format.bytesPerFrame, sizeof(int16_t));
    setSound(std::move(sound));
    return {};
}

std::shared_ptr<const Microphone::Sound> Microphone::sound() {
    std::lock_guard guard(lock_);
    return sound_;
}

void Microphone::fail(Step step, OSStatus status, int times) {
    // The status goes first, because `tryStep` looks at `times` before it reads the status.
    failures_[step].status = status;
    failures_[step].times = times;
}

OSStatus Microphone::tryStep(Step step) {
    Failure& failure = failures_[step];
    if (failure.times <= 0) return noErr;
    --failure.times;
    return failure.status;
}

// The unit

OSStatus AudioInputUnit::setInputEnabled(bool enabled) {
    inputEnabled_ = enabled;
    return microphone_.tryStep(Microphone::EnableInput);
}

OSStatus AudioInputUnit::setOutputEnabled(bool) { return microphone_.tryStep(Microphone::EnableOutput); }

OSStatus AudioInputUnit::setInputCallback(InputCallback callback) {
    callback_ = std::move(callback);
    return microphone_.tryStep(Microphone::SetInputCallback);
}

OSStatus AudioInputUnit::setStreamFormat(const AudioStreamBasicDescription& format) {
    // The rate is taken from the request itself, so it can't cause a mismatch here; everything
    // else must be as in `linear16`.
    if (format != AudioStreamBasicDescription::linear16(format.sampleRate)) return kAudioUnitErr_FormatNotSupported;
    format_ = format;
    return microphone_.tryStep(Microphone::SetStreamFormat);
}

OSStatus AudioInputUnit::initialize() {
    if (const OSStatus status = microphone_.tryStep(Microphone::Initialize)) return status;
    initialized_ = true;
    return noErr;
}

OSStatus AudioInputUnit::start() {
    if (!initialized_ || !inputEnabled_ || !callback_ || format_.sampleRate <= 0) return kAudioUnitErr_Uninitialized;
    if (const OSStatus status = microphone_.tryStep(Microphone::Start)) return status;
    thread_->sync([this] {
        // Already running: a second start neither counts another listener nor begins the sound
        // anew.
        if (clock_) return;
        ++microphone_.listeners;
        sound_ = microphone_.sound();
        slices_ = frames_ = 0;
        const Duration slice = durationFromSeconds(hardwareFramesPerSlice / hardwareSampleRate);
        clock_ = thread_->after(
            slice, [this] { capture(); }, slice);
    });
    return noErr;
}

OSStatus AudioInputUnit::stop() {
    // `sync` waits its turn behind a running `capture`, and no tick follows the invalidation. The
    // destructor relies on this, since the timer holds a bare `this`.
    thread_->sync([this] {
        if (!clock_) return;
        std::exchange(clock_, nullptr)->invalidate();
        --microphone_.listeners;
    });
    return noErr;
}

void AudioInputUnit::capture() {
    // A slice of the hardware is rarely a whole number of samples at another rate, so slices differ by one.
    const auto framesAfter = [this](uint64_t slices) {
        // Rounds the running total, not each slice, so errors don't add up. At 16000 Hz the totals
        // are 371, 743 and 1114, which makes slices of 371, 372 and 371.
        return uint64_t(double(slices) * hardwareFramesPerSlice * format_.sampleRate / hardwareSampleRate);
    };
    const auto count = uint32_t(framesAfter(slices_ + 1) - framesAfter(slices_));
    ++slices_;
    callback_(count);
    // Moves on only after the callback, so that `render` inside it reads from the start of this
    // slice. It moves on even if nothing was rendered.
    frames_ += count;
}

OSStatus AudioInputUnit::render(void* into, uint32_t& byteSize, uint32_t frames) {
    if (const OSStatus status = microphone_.tryStep(Microphone::Render)) return status;
    if (frames * sizeof(int16_t) > byteSize) return kAudio_ParamError;
    const auto& heard = sound_->samples;
    for (uint32_t i = 0; i < frames; ++i) {
        // Takes the sample at or before that moment, without blending: for a sound at 8000 Hz
        // heard at 16000, frame 5 reads sample 2. Beyond the end comes silence.
        const auto at = uint64_t(double(frames_ + i) * sound_->sampleRate / format_.sampleRate);
        const int16_t sample = at < heard.size() ? heard[at] : 0;
        std::memcpy(static_cast<char*>(into) + i * sizeof sample, &sample, sizeof sample);
    }
    byteSize = uint32_t(frames * sizeof(int16_t));
    return noErr;
}

}  // namespace dulm
