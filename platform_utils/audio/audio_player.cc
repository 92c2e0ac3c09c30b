/*
 * Streams one sound file through an audio queue, a few packets at a time. Before the first start,
 * the file is opened, the queue made, the buffer size chosen and the first buffers filled; after
 * that the queue hands buffers back to be refilled until a read finds no more packets. The state
 * decides what a call may do, and a pause or stop during an asynchronous start is noted there for
 * didStart to carry out. When the queue reports that it no longer runs, the waiting completion and
 * the delegate are told.
 */
#include "platform_utils/audio/audio_player.h"

#include "foundation/logging/log.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"

namespace dulm {

// Aims at 3 * 0.5 = 1.5 seconds of sound queued ahead, or 2 * 0.1 = 0.2 with tiny buffers.
constexpr double secondsPerBuffer = 0.5, secondsPerTinyBuffer = 0.1;
constexpr size_t playerBuffers = 3, tinyPlayerBuffers = 2;
constexpr uint32_t largestPlayerBuffer = 65'536, smallestPlayerBuffer = 16'384;

std::shared_ptr<VRNAudioPlayer> VRNAudioPlayer::playerWithFileName(const std::string& fileName, bool tinyBuffers) {
    if (NSFileManager::defaultManager().exists(fileName)) return make<VRNAudioPlayer>(fileName, tinyBuffers);
    logError("Unable to find %@", fileName);
    return nullptr;
}

VRNAudioPlayer::~VRNAudioPlayer() {
    // Stops at once, unlike stop(), which lets the queued sound finish.
    if (queue_) queue_->stop(true);
}

// Getting ready

VRNAudioPlayer::BufferSizes VRNAudioPlayer::calculateSizes(const AudioStreamBasicDescription& format, uint32_t largestPacket,
                                                           bool tinyBuffers) {
    if (largestPacket == 0) return {0, 0};
    const double length = tinyBuffers ? secondsPerTinyBuffer : secondsPerBuffer;
    // 44,100 frames a second in packets of 1,024 frames and up to 1,536 bytes need 33,075 bytes
    // for half a second. Without a fixed number of frames the length can't be worked out, so the
    // largest size is taken.
    const double wanted =
        format.framesPerPacket ? format.sampleRate / format.framesPerPacket * length * largestPacket : largestPlayerBuffer;
    auto bytes = uint32_t(std::min<double>(wanted, largestPlayerBuffer));
    if (!tinyBuffers) bytes = std::max(bytes, smallestPlayerBuffer);
    // Comes after the upper limit, so that a packet of 100,000 bytes still gets a buffer it fits
    // into.
    bytes = std::max(bytes, largestPacket);
    return {bytes, bytes / largestPacket};
}

bool VRNAudioPlayer::prepareToPlay() {
    if (!audioFile_) {
        const auto file = AudioFile::open(fileName);
        if (!file) {
            logError("Unable to open audio file: %d", file.error().code());
            return false;
        }
        audioFile_ = *file;
    }
    if (!queue_) {
        // The player owns the queue, so callbacks that owned the player would keep both alive for
        // good.
        queue_ = make<AudioQueue>(audioFile_->format(), weakly(this, [this](const AudioQueue::BufferRef& buffer) { fill(buffer); }));
        queue_->isRunningDidChange = weakly(this, [this] { isRunningDidChange(); });
    }
    sizes_ = calculateSizes(audioFile_->format(), audioFile_->packetSizeUpperBound(), tinyBuffers_);
    state_ = State::Prepared;
    return true;
}

void VRNAudioPlayer::fill(const AudioQueue::BufferRef& buffer) {
    // Buffers that come back after a stop are not refilled, which lets the queue run dry.
    if (state_ == State::Stopped) return;
    const auto packets = audioFile_->readPackets(currentPacketNumber_, sizes_.packets);
    if (!packets) logError("Unable to read audio packets: (packets: %u) %d", sizes_.packets, packets.error().code());
    if (!packets || packets->empty()) {
        // Has no effect while the first buffers are being filled in Prepared, so a sound shorter
        // than those still starts. During a start it is noted for didStart.
        stop();
        return;
    }
    buffer->samples = *packets;
    if (const OSStatus status = queue_->enqueue(buffer)) {
        logError("Unable to enqueue buffer: %d", status);
        stop();
        return;
    }
    currentPacketNumber_ += int64_t(packets->size() / audioFile_->packetSizeUpperBound());
}

// Playing

void VRNAudioPlayer::playAsynchronously(bool asynchronously, Completion completion) {
    // A completion may let go of the last reference to this player.
    const auto alive = strong(this);
    if (state_ == State::Made && !prepareToPlay()) return completion(false);
    if (state_ == State::Prepared)
        for (size_t i = 0; i < (tinyBuffers_ ? tinyPlayerBuffers : playerBuffers); ++i)
            fill(std::make_shared<AudioQueue::Buffer>(AudioQueue::Buffer{sizes_.bytes, {}}));
    if (state_ != State::Prepared && state_ != State::Paused) return completion(false);
    if (!asynchronously) {
        startQueue();
        state_ = State::Playing;
        return completion(true);
    }
    // Set before the background job is queued, so that a pause or stop from now on finds a start
    // to wait for.
    state_ = State::Starting;
    completion_ = nullptr;
    Process::current().background->async(withAnswer(
        [this, alive] { return startQueue(); },
        [this, alive, completion = std::move(completion)](const Result<bool>& plays) { didStart(plays.valueOr(false), completion); }));
}

bool VRNAudioPlayer::startQueue() {
    const OSStatus status = queue_->start();
    if (status) logError("Playback AudioQueueStart: %d", status);
    return !status;
}

void VRNAudioPlayer::didStart(bool plays, Completion completion) {
    if (!plays) {
        state_ = State::Stopped;
        queue_->stop(true);
        return completion(false);
    }
    switch (state_) {
        case State::PausesOnceStarted:
            // Told now rather than at the end, because a paused sound may have none.
            completion(true);
            queue_->pause();
            state_ = State::Paused;
            return;
        case State::StopsOnceStarted:
            state_ = State::Stopped;
            completion(true);
            queue_->stop(false);
            return;
        default:
            state_ = State::Playing;
            completion_ = std::move(completion);
    }
}

bool VRNAudioPlayer::play() {
    bool played = false;
    // Capturing a local by reference works because the synchronous path calls its completion
    // before it returns.
    playAsynchronously(false, [&](bool did) { played = did; });
    return played;
}

bool VRNAudioPlayer::pause() {
    // The later request replaces the earlier one: stop and then pause during a start ends in a
    // pause.
    if (state_ == State::Starting || state_ == State::StopsOnceStarted) state_ = State::PausesOnceStarted;
    if (state_ != State::Playing) return false;
    queue_->pause();
    state_ = State::Paused;
    return true;
}

bool VRNAudioPlayer::stop() {
    if (state_ == State::Starting || state_ == State::PausesOnceStarted) state_ = State::StopsOnceStarted;
    if (state_ != State::Playing && state_ != State::Paused) return false;
    // Set before the queue stops, so that fill adds nothing more.
    state_ = State::Stopped;
    queue_->stop(false);
    return true;
}

void VRNAudioPlayer::isRunningDidChange() {
    if (isRunning()) return;
    const auto alive = strong(this);
    finishedTime_ = AudioQueue::currentHostTime();
    // Emptied before the call, so that the completion can't run a second time.
    if (const Completion completion = std::exchange(completion_, nullptr)) completion(true);
    if (const auto listener = delegate.lock()) listener->playbackDidComplete(alive);
}

}  // namespace dulm
