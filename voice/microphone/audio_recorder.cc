/*
 * Counts the samples that pass from a capture to its listener and keeps the latest in a ring, so
 * that a time can be turned into a place there. captureDidStart sets count and cursor to 0;
 * captureDidReceiveData raises the count, stores the chunk and hands on what lies between cursor
 * and count. Seeking moves the cursor, and holding leaves it where it is while the count goes on.
 */
#include "voice/microphone/audio_recorder.h"

namespace dulm {

constexpr size_t rememberedSeconds = 15;

PNTAudioRecorder::PNTAudioRecorder(std::shared_ptr<PNTAudioCaptureInterface> capture)
    : audioCapture(std::move(capture)),
      ringBuffer_(make<PNTAudioRingBuffer>(audioCapture->sampleRate() * rememberedSeconds, bytesPerSample)) {}

// Places

int64_t PNTAudioRecorder::sampleNumberAt(double time) const {
    const double number = std::clamp(time * double(sampleRate()), 0.0, double(numberOfSamplesRecorded_));
    return int64_t(number);
}

// After 20 s at 16,000 samples a second the count is 320,000 and the ring holds 240,000. Sample
// 152,000 (9.5 s) then lies at offset 72,000, and sample 32,000 at -48,000, which means it is
// lost.
int64_t PNTAudioRecorder::offsetForSampleNumber(int64_t number) const {
    return number - numberOfSamplesRecorded_ + int64_t(ringBuffer_->numberOfSamples());
}

Data PNTAudioRecorder::dataFromOffset(int64_t from, int64_t upToOffset) const {
    const int64_t first = std::max<int64_t>(from, 0);
    // An end before the start gives length 0 rather than a huge unsigned number.
    return ringBuffer_->mutableSubdataWithRange(size_t(first), size_t(std::max(upToOffset, first) - first));
}

Data PNTAudioRecorder::dataFromTime(double time) const {
    return dataFromOffset(offsetForSampleNumber(sampleNumberAt(time)), offsetForSampleNumber(numberOfSamplesRecorded_));
}

Data PNTAudioRecorder::dataFromTime(double time, double duration) const {
    return dataFromOffset(offsetForSampleNumber(sampleNumberAt(time)), offsetForSampleNumber(sampleNumberAt(time + duration)));
}

// As a capture

void PNTAudioRecorder::startCapture() {
    holdOutput = false;
    audioCapture->startCapture();
}

void PNTAudioRecorder::dropHeldOutput() {
    holdOutput = false;
    cursor_ = numberOfSamplesRecorded_;
}

void PNTAudioRecorder::stopCapture() {
    // Comes first, so that sound delivered during the stop goes out without the held part before
    // it.
    dropHeldOutput();
    audioCapture->stopCapture();
}

void PNTAudioRecorder::abortCapture() {
    dropHeldOutput();
    audioCapture->abortCapture();
}

// As its listener

void PNTAudioRecorder::captureDidStart(PNTAudioCaptureInterface&) {
    ringBuffer_->reset();
    cursor_ = numberOfSamplesRecorded_ = 0;
    if (const auto listener = delegate()) listener->captureDidStart(*this);
}

void PNTAudioRecorder::captureDidStop(PNTAudioCaptureInterface&) {
    if (const auto listener = delegate()) listener->captureDidStop(*this);
}

void PNTAudioRecorder::captureDidFailToStartWithError(PNTAudioCaptureInterface& capture, const NSError& error) {
    if (const auto listener = delegate()) listener->captureDidFailToStartWithError(capture, error);
}

void PNTAudioRecorder::captureDidReceiveData(PNTAudioCaptureInterface&, const Data& data) {
    // Count and ring both have to grow before the offsets below are worked out, as these depend on
    // the two together.
    numberOfSamplesRecorded_ += int64_t(data.size() / bytesPerSample);
    ringBuffer_->appendData(data);
    const auto listener = delegate();
    if (holdOutput || !listener) return;
    const Data heard = dataFromOffset(offsetForSampleNumber(cursor_), offsetForSampleNumber(numberOfSamplesRecorded_));
    cursor_ = numberOfSamplesRecorded_;
    listener->captureDidReceiveData(*this, heard);
}

}  // namespace dulm
