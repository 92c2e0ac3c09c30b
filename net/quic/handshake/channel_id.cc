/*
 * Signs data for a channel ID, and gets the keys for that from a service that may answer at once
 * or later. An immediate answer goes into `key` and the status; a later one goes to the callback,
 * and until then active_jobs_ keeps the job alive.
 */
#include "net/quic/handshake/channel_id.h"

#include <cryptohi.h>

namespace net {

constexpr unsigned kRawSignatureSize = 64;

std::optional<std::string> EcChannelIDKey::Sign(const std::string& data) const {
    using namespace std::literals;
    // The s suffix keeps both zero bytes; as a plain C string the label would end at the first.
    const auto signature = ECDSASigner(*key_).Sign("QUIC ChannelID\0client -> server\0"s + data);
    if (!signature) return std::nullopt;
    const SECItem der = NSSItemOver(*signature);
    const NSSItem raw(DSAU_DecodeDerSigToLen(&der, kRawSignatureSize));
    return raw ? std::optional(std::string(BytesOfNSSItem(*raw))) : std::nullopt;
}

QuicAsyncStatus ServiceChannelIDSource::GetChannelIDKey(const std::string& host, std::unique_ptr<ChannelIDKey>* key, Callback callback) {
    const auto key_of = [](Job& job, int result) {
        return result == OK && job.key ? std::make_unique<EcChannelIDKey>(std::move(job.key)) : nullptr;
    };
    const auto job = std::make_shared<Job>();
    // The callback holds the job weakly, so that the set alone owns a waiting job and the source's
    // death ends it.
    const std::weak_ptr<Job> weak = job;
    const int result = service_->GetOrCreateKey(
        host, &job->key,
        [=, this](int later) {
            // Keeps the job alive past its removal from the set. The callback runs last, when
            // nothing of this object is needed any more.
            const std::shared_ptr<Job> done = weak.lock();
            if (!done) return;
            active_jobs_.erase(done);
            done->callback(key_of(*done, later));
        },
        job->request);
    if (result == ERR_IO_PENDING) {
        job->callback = std::move(callback);
        active_jobs_.insert(job);
        return QUIC_PENDING;
    }
    *key = key_of(*job, result);
    return *key ? QUIC_SUCCESS : QUIC_FAILURE;
}

}  // namespace net
