#pragma once
#include <list>
#include <map>

#include "net/ssl/channel_id_store.h"

namespace net {

/// Gives each registrable domain a key pair, by which its servers know this client again without a certificate. A new pair is made on a
/// worker thread, and all who ask meanwhile wait for the same one. Lives on the network thread.
class ChannelIDService {
public:
    /// The caller's end of a question. Destroying it, or asking with it again, cancels.
    class Request {
    public:
        Request() = default;
        Request(const Request&) = delete;
        ~Request() { Cancel(); }
        void Cancel();
        bool is_active() const { return job_ != nullptr; }

    private:
        friend class ChannelIDService;
        std::shared_ptr<std::list<Request*>> job_;  // while it waits
        TimeTicks start_;
        CompletionCallback callback_;
        std::unique_ptr<ECPrivateKey>* key_ = nullptr;
    };

    /// Keys are made on the runner, which may block.
    ChannelIDService(std::unique_ptr<ChannelIDStore> store, std::shared_ptr<TaskRunner> task_runner);
    ~ChannelIDService();
    ChannelIDService(const ChannelIDService&) = delete;

    static std::string GetDomainForHost(const std::string& host);

    /// OK, ERR_IO_PENDING or an error. `key` gets a copy before the callback runs.
    int GetOrCreateKey(const std::string& host, std::unique_ptr<ECPrivateKey>* key, CompletionCallback callback, Request& request);

    ChannelIDStore& channel_id_store() { return *store_; }
    // For statistics and tests.
    uint64_t requests() const { return requests_; }
    uint64_t key_store_hits() const { return key_store_hits_; }
    uint64_t inflight_joins() const { return inflight_joins_; }
    uint64_t workers_created() const { return workers_created_; }

private:
    using Job = std::list<Request*>;  // all who wait for the same key
    bool StartWorker(const std::string& domain);
    void GotChannelID(int error, const std::string& domain, const std::shared_ptr<const ECPrivateKey>& key);
    void GeneratedChannelID(int error, const ChannelIDRecord& record);
    void HandleResult(int error, const std::string& domain, const ECPrivateKey* key);

    const std::unique_ptr<ChannelIDStore> store_;
    const std::shared_ptr<TaskRunner> task_runner_;
    std::map<std::string, std::shared_ptr<Job>> inflight_;  // by domain
    uint64_t requests_ = 0, key_store_hits_ = 0, inflight_joins_ = 0, workers_created_ = 0;
    WeakPtrMaker<ChannelIDService> weak_{this};
};

}  // namespace net
