/*
 * Keeps the records in a map and passes each change on to the backend, if there is one. The first
 * operation starts the load; until that ends, operations pile up in waiting_ as closures, and
 * OnLoaded runs them in the order they came. Once loaded, RunOrQueue runs each on the spot, so
 * callbacks may then run before the call returns.
 */
#include "net/ssl/channel_id_store.h"

#include "net/runtime/metrics/histogram_site.h"

namespace net {

const HistogramSite kTaskMaxWaitTime =
    HistogramSite::Times("DomainBoundCerts.TaskMaxWaitTime", std::chrono::milliseconds(1), std::chrono::minutes(1));
const HistogramSite kTaskWaitCount = HistogramSite::Counts("DomainBoundCerts.TaskWaitCount", 1, 100);

void LocalChannelIDStore::InitIfNecessary() {
    if (std::exchange(is_initialized_, true)) return;
    if (backend_)
        backend_->Load(weak_.GetWeakPtr().Bind([this](std::vector<ChannelIDRecord> records) { OnLoaded(std::move(records)); }));
    else
        is_loaded_ = true;
}

void LocalChannelIDStore::OnLoaded(std::vector<ChannelIDRecord> records) {
    for (ChannelIDRecord& record : records) {
        const std::string name = record.server_identifier;
        records_[name] = std::move(record);
    }
    is_loaded_ = true;
    // waiting_since_ is set only when something waits, so an empty queue counts as zero.
    kTaskMaxWaitTime.AddTime(waiting_.empty() ? Duration() : TimeTicks::Now() - waiting_since_);
    kTaskWaitCount.Add(int64_t(waiting_.size()));
    // An operation may destroy the store. The queue has been moved out of it by then, and the
    // check before each operation drops the rest.
    const WeakPtr<LocalChannelIDStore> self = weak_.GetWeakPtr();
    for (const Closure& operation : std::exchange(waiting_, {}))
        if (self) operation();
}

void LocalChannelIDStore::RunOrQueue(Closure operation) {
    InitIfNecessary();
    if (is_loaded_) return operation();
    if (waiting_.empty()) waiting_since_ = TimeTicks::Now();
    waiting_.push_back(std::move(operation));
}

int LocalChannelIDStore::Find(const std::string& server_identifier, std::shared_ptr<const ECPrivateKey>& key) const {
    const auto found = records_.find(server_identifier);
    if (found == records_.end()) return ERR_FILE_NOT_FOUND;
    key = found->second.key;
    return OK;
}

LocalChannelIDStore::Records::iterator LocalChannelIDStore::Erase(Records::iterator record) {
    // Told first, as it gets a reference to the record that erase destroys.
    if (backend_) backend_->DeleteChannelID(record->second);
    return records_.erase(record);
}

int LocalChannelIDStore::GetChannelID(const std::string& server_identifier, std::shared_ptr<const ECPrivateKey>& key,
                                      GetCallback callback) {
    InitIfNecessary();
    if (is_loaded_) return Find(server_identifier, key);
    // Looked up only when its turn comes, so changes queued before it count. `key` stays
    // untouched; the answer goes to the callback.
    RunOrQueue([this, server_identifier, callback = std::move(callback)] {
        std::shared_ptr<const ECPrivateKey> found;
        const int result = Find(server_identifier, found);
        callback(result, server_identifier, std::move(found));
    });
    return ERR_IO_PENDING;
}

void LocalChannelIDStore::SetChannelID(ChannelIDRecord record) {
    RunOrQueue([this, record = std::move(record)] {
        // The old record goes through Erase, so that the backend sees a deletion and then an
        // addition, not two additions for one domain.
        if (const auto old = records_.find(record.server_identifier); old != records_.end()) Erase(old);
        if (backend_) backend_->AddChannelID(record);
        records_[record.server_identifier] = record;
    });
}

void LocalChannelIDStore::DeleteChannelID(const std::string& server_identifier, Closure done) {
    RunOrQueue([this, server_identifier, done = std::move(done)] {
        if (const auto found = records_.find(server_identifier); found != records_.end()) Erase(found);
        if (done) done();
    });
}

void LocalChannelIDStore::DeleteAllCreatedBetween(Time begin, Time end, Closure done) {
    RunOrQueue([this, begin, end, done = std::move(done)] {
        for (auto record = records_.begin(); record != records_.end();) {
            const Time created = record->second.creation_time;
            // With begin at 12:00 and end at 13:00, a record made at 12:00 goes and one made at
            // 13:00 stays.
            const bool is_within = (begin.IsNull() || created >= begin) && (end.IsNull() || created < end);
            record = is_within ? Erase(record) : std::next(record);
        }
        if (done) done();
    });
}

void LocalChannelIDStore::GetAllChannelIDs(std::function<void(const std::vector<ChannelIDRecord>&)> callback) {
    RunOrQueue([this, callback = std::move(callback)] {
        std::vector<ChannelIDRecord> all;
        for (const auto& [name, record] : records_) all.push_back(record);
        // The callback gets a copy, so it may change the store while it reads.
        callback(all);
    });
}

void LocalChannelIDStore::SetForceKeepState() {
    InitIfNecessary();
    if (backend_) backend_->SetForceKeepState();
}

}  // namespace net
