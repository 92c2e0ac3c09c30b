#pragma once
#include <atomic>
#include <deque>

#include "platform/base/value.h"
#include "platform/dispatch/lock.h"
#include "tag_manager/base/work_budget.h"

namespace dulm {

/// One leaf or list of a pushed map, under its whole path.
struct TAGKeyValue {
    std::string key;
    Value value;

    std::string description() const;
    uint64_t hash() const { return 31 * std::hash<std::string>()(key) + 7 * value.hash(); }
    friend bool operator==(const TAGKeyValue&, const TAGKeyValue&) = default;
};

class TAGDataLayerListener {
public:
    virtual ~TAGDataLayerListener() = default;
    /// The map as it was pushed, on the pushing thread. What a listener pushes is applied after all have heard of this one.
    virtual void changed(const Dictionary& update) = 0;
};

/// Keeps what was pushed with a lifetime. Carries out what it is asked in the order of asking.
class TAGDataLayerPersistentStore {
public:
    using Callback = std::function<void(const std::vector<TAGKeyValue>&)>;

    virtual ~TAGDataLayerPersistentStore() = default;
    virtual void saveKeyValues(const std::vector<TAGKeyValue>& keyValues, uint64_t lifetimeInMillis) = 0;
    virtual void loadSaved(Callback onKeyValuesLoaded) = 0;  // oldest first
    virtual void clearKeysWithPrefix(const std::string& prefix) = 0;
};

class TAGNoopDataLayerPersistentStore : public NSObject, public TAGDataLayerPersistentStore {
public:
    void saveKeyValues(const std::vector<TAGKeyValue>&, uint64_t) override {}
    void loadSaved(Callback onKeyValuesLoaded) override { onKeyValuesLoaded({}); }
    void clearKeysWithPrefix(const std::string&) override {}
};

/// What the application tells its containers: maps, merged into one model that macros read by paths such as "user.plan".
///
///     dataLayer->push({{"event", "Reminder Created"}, {"user.plan", "gold"}});
///     dataLayer->push({{"bvk", Dictionary{{"lifetime", "7d"}}}, {"cohort", 3}});  // and again at each launch within a week
///
/// Maps merge key by key and lists element by element. A null Value is a value of its own: it marks an entry as cleared. For any thread.
class TAGDataLayer : public NSObject {
public:
    /// Containers push too, so the model's depth is in foreign hands. A map that reaches deeper than this is logged and dropped.
    static constexpr size_t deepest = 128;

    explicit TAGDataLayer(std::shared_ptr<TAGDataLayerPersistentStore> store = make<TAGNoopDataLayerPersistentStore>())
        : persistentStore_(std::move(store)) {}

    /// Waits until the saved entries have been replayed. Raises "TAGListenerPushLoop" when listeners keep pushing.
    void push(Dictionary update);
    /// Logs that failure instead: for callers in the middle of other work, which no container should be able to cut short.
    void pushAndGoOn(Dictionary update);
    void pushValue(Value value, std::string_view key) { push(expandKey(key, std::move(value))); }
    void clearPersistentKeysWithPrefix(const std::string& prefix);

    /// A copy. None when there is no such entry; a null Value when it, or a map above it, was cleared.
    std::optional<Value> get(std::string_view key) const;

    void registerListener(std::shared_ptr<TAGDataLayerListener> listener);
    void unregisterListener(const std::shared_ptr<TAGDataLayerListener>& listener);

    /// Keeps other threads from pushing for as long as it lives. For code that runs both inside listeners and outside, and may push:
    /// with a lock of its own it would take the two in both orders.
    class Hold {
    public:
        explicit Hold(TAGDataLayer& layer);
        ~Hold() { --layer_.holds_; }
        /// One for all holds inside each other, and every push is one: so it bounds how long other threads are kept waiting.
        TAGWorkBudget& budget() const { return layer_.budget_; }

    private:
        TAGDataLayer& layer_;
        const std::lock_guard<Lock> guard_;
    };
    Hold holdPushes();  // waits for the replay, as a push does

    /// "a.b" and 1 give {a: {b: 1}}.
    static Dictionary expandKey(std::string_view key, Value value);

private:
    struct Update {
        Dictionary map;
        std::optional<std::string> prefixToClear;
    };

    void didMake() override;
    void onKeyValuesLoaded(const std::vector<TAGKeyValue>& keyValues);
    void enqueue(Update update);
    void processQueuedUpdates();
    void processUpdate(const Update& update);
    void savePersistentlyIfNeeded(const Dictionary& update);

    const std::shared_ptr<TAGDataLayerPersistentStore> persistentStore_;

    Lock loadingLock_;
    Condition persistentStoreLoadingCondition_;
    bool persistentStoreLoaded_ = false;
    const void* replayingThread_ = nullptr;

    Lock pushLock_;  // held while listeners run; guards the next four
    int holds_ = 0;
    TAGWorkBudget budget_;
    std::deque<Update> updateQueue_;
    bool isDraining_ = false;

    mutable std::mutex mutex_;  // a leaf
    Dictionary model_;
    std::vector<std::shared_ptr<TAGDataLayerListener>> listeners_;
};

}  // namespace dulm
