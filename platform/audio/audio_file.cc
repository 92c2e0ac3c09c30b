/*
 * Reads and writes sound files through libsndfile, always as 16-bit samples. The three ways to
 * open one end in opened(), which turns a missing handle into an error and otherwise gives it to
 * an AudioFile that closes it. Sound that has no path is read through a Source, which answers the
 * library's callbacks and must live as long as the handle.
 */
#include "platform/audio/audio_file.h"

#include <sndfile.h>

#include "platform/dispatch/process.h"

namespace dulm {

// The library passes its address back as user. It keeps the position, since the read callback is
// told an absolute place each time.
struct AudioFile::Source {
    ReadCallback read;
    int64_t size, position = 0;

    static Source& of(void* user) { return *static_cast<Source*>(user); }
    static sf_count_t sizeOf(void* user) { return of(user).size; }
    static sf_count_t tell(void* user) { return of(user).position; }
    static sf_count_t seek(sf_count_t offset, int whence, void* user) {
        Source& source = of(user);
        // With 1000 bytes, -100 from the end gives 900, and -500 from the beginning is held at 0.
        const int64_t from = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? source.position : source.size;
        return source.position = std::clamp<int64_t>(from + offset, 0, source.size);
    }
    static sf_count_t readInto(void* into, sf_count_t count, void* user) {
        Source& source = of(user);
        const size_t got = source.read(source.position, size_t(count), into);
        source.position += int64_t(got);
        return sf_count_t(got);
    }
    static sf_count_t writeNothing(const void*, sf_count_t, void*) { return 0; }
};

// Without a file the library tells why the last opening failed, so ask right after it.
static NSError soundFileError(SNDFILE* file) {
    return {"AudioFile", sf_error(file), {{NSError::localizedDescriptionKey, sf_strerror(file)}}};
}

AudioFile::AudioFile(sf_private_tag* file, AudioStreamBasicDescription format, int64_t packetCount, std::unique_ptr<Source> source)
    : source_(std::move(source)), file_(file), format_(format), packetCount_(packetCount) {}

// The source is destroyed after this body, so callbacks still work while closing.
AudioFile::~AudioFile() { sf_close(file_); }

Result<AudioFile::Ref> AudioFile::opened(SNDFILE* file, int64_t frames, int rate, int channels, std::unique_ptr<Source> source) {
    if (!file) return soundFileError(nullptr);
    return make<AudioFile>(file, AudioStreamBasicDescription::linear16(rate, uint32_t(channels)), frames, std::move(source));
}

Result<AudioFile::Ref> AudioFile::open(const std::string& path) {
    SF_INFO info{};
    SNDFILE* const file = sf_open(path.c_str(), SFM_READ, &info);
    return opened(file, info.frames, info.samplerate, info.channels);
}

Result<AudioFile::Ref> AudioFile::openWithCallbacks(ReadCallback read, int64_t size) {
    SF_VIRTUAL_IO ways{&Source::sizeOf, &Source::seek, &Source::readInto, &Source::writeNothing, &Source::tell};
    SF_INFO info{};
    // On the heap, so its address stays the same when the pointer moves into the AudioFile.
    auto source = std::make_unique<Source>(Source{std::move(read), size});
    SNDFILE* const file = sf_open_virtual(&ways, SFM_READ, &info, source.get());
    return opened(file, info.frames, info.samplerate, info.channels, std::move(source));
}

Result<AudioFile::Ref> AudioFile::createWav(const std::string& path, double sampleRate) {
    SF_INFO info{.samplerate = int(sampleRate), .channels = 1, .format = SF_FORMAT_WAV | SF_FORMAT_PCM_16};
    SNDFILE* const file = sf_open(path.c_str(), SFM_WRITE, &info);
    // Brings the header up to date after each write, which keeps an unfinished file readable.
    if (file) sf_command(file, SFC_SET_UPDATE_HEADER_AUTO, nullptr, SF_TRUE);
    return opened(file, 0, info.samplerate, 1);
}

Result<Data> AudioFile::readPackets(int64_t from, size_t atMost) {
    if (from >= packetCount_) return Data();
    if (sf_seek(file_, from, SEEK_SET) < 0) return soundFileError(file_);
    // With 1000 frames, asking for 400 from 900 gives 100, which in stereo is 400 bytes.
    std::string samples(std::min<size_t>(atMost, size_t(packetCount_ - from)) * format_.bytesPerFrame, 0);
    const sf_count_t read =
        sf_readf_short(file_, reinterpret_cast<short*>(samples.data()), sf_count_t(samples.size() / format_.bytesPerFrame));
    if (read == 0 && sf_error(file_)) return soundFileError(file_);
    samples.resize(size_t(read) * format_.bytesPerFrame);
    return Data(std::move(samples));
}

Result<> AudioFile::write(const Data& samples) {
    // A killed program leaves the file as it was, without an error.
    if (Process::currentIsKilled()) return {};
    // The copy is aligned for short. Bytes short of a whole frame are dropped: 5 in mono make 2
    // frames.
    const std::string aligned = samples.string();
    const auto frames = sf_count_t(aligned.size() / format_.bytesPerFrame);
    if (sf_writef_short(file_, reinterpret_cast<const short*>(aligned.data()), frames) != frames) return soundFileError(file_);
    return {};
}

}  // namespace dulm
