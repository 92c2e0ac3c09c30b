#pragma once
#include "foundation/logging/log.h"
#include "platform/audio/audio_file.h"

namespace dulm {

/// A sound file that never was on the disk, such as speech that the service has sent as MP3.
class PNTMemoryBackedAudioFile : public NSObject {
public:
    explicit PNTMemoryBackedAudioFile(const Data& mp3Data) {
        const auto read = [mp3Data](int64_t position, size_t count, void* into) {
            return mp3Data.view().substr(std::min(size_t(position), mp3Data.size())).copy(static_cast<char*>(into), count);
        };
        const auto file = AudioFile::openWithCallbacks(read, int64_t(mp3Data.size()));
        if (file)
            audioFile_ = *file;
        else
            logError("Error opening audio file with callbacks %zd", file.error().code());
    }
    const AudioFile::Ref& audioFile() const { return audioFile_; }  // null when the bytes are no sound

private:
    AudioFile::Ref audioFile_;
};

}  // namespace dulm
