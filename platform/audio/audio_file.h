#pragma once
#include "platform/audio/audio_format.h"
#include "platform/base/result.h"

struct sf_private_tag;

namespace dulm {

/// A file of sound: reads WAV, CAF and MP3 among others, always as samples of 16 bits, and writes WAV. One thread at a time.
class AudioFile : public NSObject {
public:
    using Ref = std::shared_ptr<AudioFile>;
    /// For a file that is no file: gives at most so many bytes from a place, and fewer at the end.
    using ReadCallback = std::function<size_t(int64_t position, size_t count, void* into)>;

    static Result<Ref> open(const std::string& path);
    static Result<Ref> openWithCallbacks(ReadCallback read, int64_t size);
    /// In place of one that is there. It can be read whenever the program should end.
    static Result<Ref> createWav(const std::string& path, double sampleRate);
    ~AudioFile() override;

    const AudioStreamBasicDescription& format() const { return format_; }
    int64_t packetCount() const { return packetCount_; }  // one is a sample of each channel
    uint32_t packetSizeUpperBound() const { return format_.bytesPerPacket; }
    Result<Data> readPackets(int64_t from, size_t atMost);  // empty at the end
    Result<> write(const Data& samples);

private:
    struct Source;
    AudioFile(sf_private_tag* file, AudioStreamBasicDescription format, int64_t packetCount, std::unique_ptr<Source> source = nullptr);
    static Result<Ref> opened(sf_private_tag* file, int64_t frames, int rate, int channels, std::unique_ptr<Source> source = nullptr);
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);

    std::unique_ptr<Source> source_;
    sf_private_tag* const file_;
    const AudioStreamBasicDescription format_;
    const int64_t packetCount_;
};

}  // namespace dulm
