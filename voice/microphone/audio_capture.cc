/*
 * Records from the microphone across three threads that meet in a ring of slices. The audio thread
 * fills the ring, a feeder thread notices and orders a delivery, and the main thread empties the
 * ring into one chunk for the log and the delegate. Starting the unit happens on a background
 * queue, so a start can be overtaken by a stop or a newer capture; capturing_, captureNumber_ and
 * lock_ sort that out. A failed start is tried once more with a new unit before the delegate hears
 * of a stop.
 */
#include "voice/microphone/audio_capture.h"

#include "foundation/logging/log.h"
#include "platform/audio/audio_session.h"
#include "platform/dispatch/with_answer.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

// Must be a power of two: the counters run on past it and wrap at 2^32, and the slot numbers stay
// in sequence only if the ring's size divides that. At about 23 ms a slice, the main thread may be
// some 0.74 seconds late before sound is lost.
constexpr size_t slicesInRing = 32;
constexpr double slicesOfSamples = 1024.0 / 44100;  // seconds

/// What the audio thread has heard and the main thread hasn't read. Outlives the capture, for its feeder's sake.
class PNTAudioCapture::SliceRing {
public:
    // Two bytes a sample: at 16000 Hz a slice is 371.5 samples, rounded up to 372, so 744 bytes.
    // The room is made here because hear() must not allocate.
    explicit SliceRing(size_t sampleRate) : capacity_(2 * size_t(std::ceil(double(sampleRate) * slicesOfSamples))) {
        for (auto& slice : slices_) slice.resize(capacity_);
    }

    /// On the audio thread, which must never wait: no lock, no memory, no log. When the ring is full, the newest sound is lost.
    OSStatus hear(AudioInputUnit& unit, uint32_t frames) {
        const uint32_t at = written_.load(std::memory_order_relaxed);
        // The difference of the counters is the number of unread slices, even after one has
        // wrapped. The acquire pairs with the release in readUpTo: a slot is reused only once its
        // bytes have been copied out.
        if (at - read_.load(std::memory_order_acquire) == slicesInRing) return noErr;
        auto length = uint32_t(capacity_);
        // The error waits in renderError for runLoopCallback to log it. The counter stays where it
        // is, so the reader doesn't see the spoilt slot.
        if (const OSStatus status = unit.render(slices_[at % slicesInRing].data(), length, frames)) {
            renderError = status;
            return noErr;
        }
        lengths_[at % slicesInRing] = length;
        // Comes last: the release makes the bytes and their length visible to the reader together
        // with the new count.
        written_.store(at + 1, std::memory_order_release);
        return noErr;
    }

    bool hasUnread() const { return read_ != written_; }
    uint32_t written() const { return written_.load(std::memory_order_acquire); }
    bool readUpTo(uint32_t end, std::string& chunk) {
        const uint32_t at = read_.load(std::memory_order_relaxed);
        if (at == end) return false;
        chunk.append(slices_[at % slicesInRing].data(), lengths_[at % slicesInRing]);
        read_.store(at + 1, std::memory_order_release);
        return true;
    }
    void clear() { read_ = written_ = 0; }  // while nobody listens

    std::atomic<OSStatus> renderError = noErr;
    std::atomic<bool> isDeliveryDue = false;

    Lock feederLock;
    Condition feederCondition;
    bool isFeeding = false, isOver = false;  // guarded by the lock
    // Changes either flag under the lock, so the feeder can't miss it between looking at the flags
    // and falling asleep.
    void tellFeeder(bool SliceRing::*what, bool is) {
        std::lock_guard guard(feederLock);
        this->*what = is;
        feederCondition.wakeAll();
    }

private:
    const size_t capacity_;
    std::array<std::string, slicesInRing> slices_;
    std::array<uint32_t, slicesInRing> lengths_{};
    std::atomic<uint32_t> written_ = 0, read_ = 0;
};

PNTAudioCapture::PNTAudioCapture(size_t sampleRate) : outputSampleRate_(sampleRate), ring_(std::make_shared<SliceRing>(sampleRate)) {
    logAudioDebug("Initialize with sample rate of %u", uint32_t(sampleRate));
}

// Not part of the constructor, since weak(this) needs an object that is already shared. The thread
// owns the ring but holds the capture weakly, and so doesn't keep it alive. Without a unit there
// is neither thread nor observer.
void PNTAudioCapture::didMake() {
    if (!createAudioUnit()) return logAudioDebug("-[PNTAudioCapture init] failed to create audio unit");
    Thread::launch("PNTFeederThread", [ring = ring_, capture = weak(this)] { feedRunLoop(*ring, capture); });

    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, AVAudioSessionInterruptionNotification, nullptr, [this](const NSNotification& notification) {
        if (Value(notification.userInfo)[AVAudioSessionInterruptionTypeKey].int64() != AVAudioSessionInterruptionTypeBegan) return;
        logAudioDebug("AVAudioSessionInterruptionTypeBegan");
        mainQueue()->perform(weakly(this, [this] { stopCapture(); }));
    });
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) {
        logAudioDebug("applicationDidEnterBackground");
        stopCapture();
    });
    logAudioDebug("PNTAudioCapture initialized");
}

PNTAudioCapture::~PNTAudioCapture() {
    if (log_) log_->appendMetadata("Stopped by: dealloc");
    endLog();
    shutDownAudioUnit();
    // Ends the feeder's loop. The thread may still be in it when the capture is gone, which is why
    // it has its own share of the ring.
    ring_->tellFeeder(&SliceRing::isOver, true);
}

// The audio unit

bool PNTAudioCapture::createAudioUnit() {
    logAudioDebug("createAudioUnit");
    const auto unit = make<AudioInputUnit>();
    remoteIOUnit_ = unit;
    // The unit is captured as a plain pointer, because a shared one in its own callback would keep
    // it alive for good.
    const auto hear = [ring = ring_, unit = unit.get()](uint32_t frames) { return ring->hear(*unit, frames); };
    const std::pair<const char*, std::function<OSStatus()>> steps[] = {
        {"Failed to enable input: %ld", [&] { return unit->setInputEnabled(true); }},
        {"Failed to enable output: %ld", [&] { return unit->setOutputEnabled(false); }},
        {"Failed to set input callback: %ld", [&] { return unit->setInputCallback(hear); }},
        {"Failed to set the format: %ld",
         [&] { return unit->setStreamFormat(AudioStreamBasicDescription::linear16(double(outputSampleRate_))); }},
        {"AudioUnitInitialize failed: %ld", [&] { return unit->initialize(); }}};
    // The steps run in order up to the first failure, and the format has to be set before the unit
    // is initialized. A failure drops the unit, and hasMicrophone() then says false.
    for (const auto& [failure, step] : steps) {
        const OSStatus status = step();
        if (!status) continue;
        logAudioDebug(failure, int64_t(status));
        logError("Error creating audio unit: %d\n", status);
        logAudioDebug("Error creating audio unit: %d\n", status);
        shutDownAudioUnit();
        return false;
    }
    logAudioDebug("Audio unit created successfully");
    return true;
}

void PNTAudioCapture::shutDownAudioUnit() {
    if (!remoteIOUnit_) return;
    logAudioDebug("shutDownAudioUnit");
    std::exchange(remoteIOUnit_, nullptr)->stop();
}

// From the audio thread to the main thread

void PNTAudioCapture::feedRunLoop(SliceRing& ring, const std::weak_ptr<PNTAudioCapture>& capture) {
    const Duration slice = durationFromSeconds(slicesOfSamples);
    for (std::unique_lock guard(ring.feederLock); !ring.isOver;) {
        const bool wasFeeding = ring.isFeeding;
        // To wake somebody takes a lock, which the audio thread must not: while it hears something, the feeder looks for itself.
        ring.feederCondition.wait(ring.feederLock, wasFeeding ? slice : never, [&] { return ring.isOver || ring.isFeeding != wasFeeding; });
        // The flag allows one delivery at a time in the main loop, however long that is busy. It
        // is touched only when there is something to deliver; otherwise it would stay set and
        // block the next one.
        if ((!ring.hasUnread() && !ring.renderError) || ring.isDeliveryDue.exchange(true)) continue;
        Thread::main().loop().perform([capture] {
            if (const auto alive = capture.lock()) alive->runLoopCallback();
        });
    }
}

void PNTAudioCapture::runLoopCallback() {
    // Cleared before the ring is read, so that slices arriving from here on can order a delivery
    // of their own.
    ring_->isDeliveryDue = false;
    if (const OSStatus status = ring_->renderError.exchange(noErr)) {
        logError("Error in AudioUnitRender: %d\n", status);
        logAudioDebug("Error in AudioUnitRender: %d\n", status);
    }
    // The end is fixed beforehand, so the loop finishes even while more sound comes in. Once the
    // capture has stopped, what is left stays unread until the next start clears it.
    const uint32_t end = ring_->written();
    std::string chunk;
    while (capturing_ && ring_->readUpTo(end, chunk)) {}
    if (!chunk.empty()) handleRecordedData(Data(std::move(chunk)));
}

void PNTAudioCapture::handleRecordedData(const Data& data) {
    if (log_) log_->appendAudioData(data);
    if (const auto listener = delegate()) listener->captureDidReceiveData(*this, data);
}

// Starting and stopping

void PNTAudioCapture::startCapture() {
    if (capturing_) return logAudioDebug("startCapture: already capturing");
    logAudioDebug("Starting audio capture.");
    ring_->clear();
    // Tells this capture from later ones when its start or failure comes in late.
    const uint32_t number = ++captureNumber_;
    capturing_ = true;
    ring_->tellFeeder(&SliceRing::isFeeding, true);
    logAudioDebug("startCapture: invoke captureDidStart: on delegate %@", delegate());
    // The delegate may stop the capture right here; startAudioUnit then finds capturing_ false and
    // leaves the unit alone.
    if (const auto listener = delegate()) listener->captureDidStart(*this);
    const auto isOver = [self = strong(this), number](const Result<>& outcome) {
        if (!outcome) self->didFailToStart(number);
    };
    Process::current().global->async(withAnswer([this, number] { startAudioUnit(number); }, isOver, mainQueue()));
}

void PNTAudioCapture::startAudioUnit(uint32_t number) {
    std::lock_guard guard(lock_);
    logAudioDebug("startCapture: trying to start audio unit in background thread");
    // Checked under the lock: a stop that came earlier is seen here, and one that comes later
    // waits for the lock and then stops the started unit.
    if (!capturing_ || number != captureNumber_) return;
    // A missing unit, left by a rebuild that failed, counts as a failed start and so gets another
    // rebuild below.
    const OSStatus status = remoteIOUnit_ ? remoteIOUnit_->start() : kAudio_ParamError;
    if (!status) return logAudioDebug("Capture has started");

    logAudioDebug("AudioOutputUnitStart failed with code %ld. Retrying.", int64_t(status));
    shutDownAudioUnit();
    if (createAudioUnit()) {
        const OSStatus again = remoteIOUnit_->start();
        if (!again) return logAudioDebug("Capture has started");
        logAudioDebug("Retry of AudioOutputUnitStart failed with code %ld", int64_t(again));
    } else {
        logError("Failed to create audio unit.");
        logAudioDebug("Failed to create audio unit.");
    }
    logAudioDebug("Queue a delayed perform on didFailToStart");
    // Queued rather than called, as didFailToStart takes the lock held here and speaks to the
    // delegate on the main thread.
    mainQueue()->async([self = strong(this), number] { self->didFailToStart(number); });
}

void PNTAudioCapture::didFailToStart(uint32_t number) {
    logAudioDebug("didFailToStart");
    {
        std::lock_guard guard(lock_);
        // An old number must leave the newer capture's flag untouched, so it is compared first.
        // The exchange keeps a capture that was already stopped from being reported again. The
        // lock is released before the delegate is called, since it may start or stop the capture
        // in turn.
        if (number != captureNumber_ || !capturing_.exchange(false)) return;
        captureDidStop();
    }
    logAudioDebug("Call captureDidStop: on delegate %@", delegate());
    if (const auto listener = delegate()) listener->captureDidStop(*this);
}

void PNTAudioCapture::stopCapture() {
    // The delegate may let go of its last reference while it is being told. It is told even if
    // nothing was being captured.
    const auto alive = strong(this);
    logAudioDebug("Stopping IPhoneAudioCaptureAU");
    abortCapture();
    logAudioDebug("Call captureDidStop: on delegate %@", delegate());
    if (const auto listener = delegate()) listener->captureDidStop(*this);
}

void PNTAudioCapture::abortCapture() {
    logAudioDebug("abortCapture");
    endLog();
    std::lock_guard guard(lock_);
    if (capturing_.exchange(false)) captureDidStop();
}

// Both callers hold lock_ and have just cleared capturing_, so overrides must not take the lock
// again.
void PNTAudioCapture::captureDidStop() {
    logAudioDebug("captureDidStop: calling AudioOutputUnitStop");
    if (remoteIOUnit_) remoteIOUnit_->stop();
    ring_->tellFeeder(&SliceRing::isFeeding, false);
}

void PNTAudioCapture::endLog() {
    if (const auto log = std::exchange(log_, nullptr)) log->commit();
}

// With a copy

void PNTRecorderAudioCapture::startCapture() {
    if (recordedFilePath_) {
        recordedAudioFile_ = nullptr;  // an open one writes its end when it closes
        // If the file can't be created, the capture goes on without a copy.
        if (const auto file = AudioFile::createWav(*recordedFilePath_, double(sampleRate()))) recordedAudioFile_ = *file;
    }
    PNTAudioCapture::startCapture();
}

void PNTRecorderAudioCapture::handleRecordedData(const Data& data) {
    if (recordedAudioFile_) (void)recordedAudioFile_->write(data);
    PNTAudioCapture::handleRecordedData(data);
}

void PNTRecorderAudioCapture::captureDidStop() {
    // The unit stops first, and then the file is closed.
    PNTAudioCapture::captureDidStop();
    recordedAudioFile_ = nullptr;
}

}  // namespace dulm
