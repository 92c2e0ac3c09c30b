#pragma once
#include "voice/speech/session.h"

namespace dulm {

/// A conversation with the speech service that is mostly sound. Sound leaves in batches, no more often than the configuration allows; what
/// waits goes with the next, or with `flushAudioData` at the end.
class PNTAudioSession : public PNTSession {
public:
    PNTAudioSession(const std::shared_ptr<PNTSessionConfig>& config, std::weak_ptr<PNTSessionDelegate> delegate);
    Duration minRequestInterval = 200ms;
    PNTError sendAudioData(const Data& encoded);
    PNTError flushAudioData();

private:
    std::string audioDataBuffer_;
    std::optional<Duration> lastRequestTimestamp_;
};

}  // namespace dulm
