#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "net/base/net_errors.h"
#include "net/crypto/ec_private_key.h"
#include "net/runtime/task_runner.h"
#include "net/runtime/time.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// The key by which one domain's servers know this client again.
struct ChannelIDRecord {
    std::string server_identifier;  // the domain
    Time creation_time;
    std::shared_ptr<const ECPrivateKey> key;
};

/// Keeps the records, one a domain. Lives on the network thread. What has to wait until they are loaded is done in its order.
class ChannelIDStore {
public:
    /// The key is null after a failure.
    using GetCallback = std::function<void(int error, const std::string& server_identifier, std::shared_ptr<const ECPrivateKey> key)>;

    virtual ~ChannelIDStore() = default;
    /// OK, ERR_FILE_NOT_FOUND, or ERR_IO_PENDING: then the callback tells.
    virtual int GetChannelID(const std::string& server_identifier, std::shared_ptr<const ECPrivateKey>& key, GetCallback callback) = 0;
    virtual void SetChannelID(ChannelIDRecord record) = 0;  // in place of the domain's old one
    // The closures, which may be null, run when it is done.
    virtual void DeleteChannelID(const std::string& server_identifier, Closure done) = 0;
    virtual void DeleteAllCreatedBetween(Time begin, Time end, Closure done) = 0;  // without the end; null times are open
    virtual void DeleteAll(Closure done) = 0;
    virtual void GetAllChannelIDs(std::function<void(const std::vector<ChannelIDRecord>&)> callback) = 0;
    virtual int GetChannelIDCount() const = 0;
    virtual void SetForceKeepState() = 0;  // at the session's end, what would be forgotten stays
};

/// In memory; a backend may write it down.
class LocalChannelIDStore : public ChannelIDStore {
public:
    class ChannelIDPersistentBackend {
    public:
        virtual ~ChannelIDPersistentBackend() = default;
        virtual void Load(std::function<void(std::vector<ChannelIDRecord>)> loaded) = 0;  // told later, on the calling thread
        virtual void AddChannelID(const ChannelIDRecord& record) = 0;
        virtual void DeleteChannelID(const ChannelIDRecord& record) = 0;
        virtual void SetForceKeepState() = 0;
    };

    explicit LocalChannelIDStore(std::shared_ptr<ChannelIDPersistentBackend> backend = nullptr) : backend_(std::move(backend)) {}

    int GetChannelID(const std::string& server_identifier, std::shared_ptr<const ECPrivateKey>& key, GetCallback callback) override;
    void SetChannelID(ChannelIDRecord record) override;
    void DeleteChannelID(const std::string& server_identifier, Closure done) override;
    void DeleteAllCreatedBetween(Time begin, Time end, Closure done) override;
    void DeleteAll(Closure done) override { DeleteAllCreatedBetween({}, {}, std::move(done)); }
    void GetAllChannelIDs(std::function<void(const std::vector<ChannelIDRecord>&)> callback) override;
    int GetChannelIDCount() const override { return int(records_.size()); }
    void SetForceKeepState() override;

private:
    using Records = std::map<std::string, ChannelIDRecord>;
    void InitIfNecessary();
    void OnLoaded(std::vector<ChannelIDRecord> records);
    void RunOrQueue(Closure operation);
    int Find(const std::string& server_identifier, std::shared_ptr<const ECPrivateKey>& key) const;
    Records::iterator Erase(Records::iterator record);

    const std::shared_ptr<ChannelIDPersistentBackend> backend_;
    bool is_initialized_ = false, is_loaded_ = false;
    std::vector<Closure> waiting_;  // until it is loaded
    TimeTicks waiting_since_;
    Records records_;
    WeakPtrMaker<LocalChannelIDStore> weak_{this};
};

}  // namespace net
