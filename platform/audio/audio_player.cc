/*
 * Plays a file by reading all of it into one buffer for an AudioQueue, which each play() makes
 * anew after stopping the last.
 */
#include "platform/audio/audio_player.h"

namespace dulm {

Result<std::shared_ptr<AVAudioPlayer>> AVAudioPlayer::playerWithContentsOfFile(const std::string& path) {
    const auto file = AudioFile::open(path);
    if (!file) return file.error();
    return make<AVAudioPlayer>(*file);
}

bool AVAudioPlayer::play() {
    stop();
    const auto samples = file_->readPackets(0, size_t(file_->packetCount()));
    if (!samples) return false;
    queue_ = make<AudioQueue>(file_->format(), [](auto&) {});
    // Also called at the start, which is ignored. A queue that stop() has let go no longer
    // matches, so its end isn't reported.
    queue_->isRunningDidChange = weakly(this, [this, queue = queue_.get()] {
        if (queue != queue_.get() || queue->isRunning()) return;
        if (const auto listener = delegate.lock()) listener->audioPlayerDidFinishPlaying(*this, true);
    });
    const auto buffer = std::make_shared<AudioQueue::Buffer>(AudioQueue::Buffer{samples->size(), *samples});
    if (queue_->enqueue(buffer) || queue_->start()) return false;
    // Lets the buffer finish first.
    queue_->stop(false);
    return true;
}

void AVAudioPlayer::stop() {
    if (queue_) std::exchange(queue_, nullptr)->stop(true);
}

}  // namespace dulm
