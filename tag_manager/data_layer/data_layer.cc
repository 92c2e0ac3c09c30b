/*
 * Merges pushed maps into one model, tells the listeners and has entries with a lifetime saved. A
 * push goes through enqueue, which drops maps that are too deep, waits for the replay of saved
 * entries, takes the push lock and queues the update. The outermost push then drains the queue,
 * while pushes made by listeners only add to it. For each update the model changes first, then the
 * store, then the listeners hear of it. didMake starts the loading, and onKeyValuesLoaded replays
 * the entries before it lets other threads push.
 */
#include "tag_manager/data_layer/data_layer.h"

#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/text/regular_expression.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/types.h"

namespace dulm {

// The first push counts too, so listeners can add at most 500 updates to it.
constexpr size_t mostUpdatesInOnePush = 501;
constexpr std::pair<std::string_view, int64_t> millisecondsOfLifetimeUnit[] = {
    {"", 1}, {"s", 1'000}, {"m", 60'000}, {"h", 3'600'000}, {"d", 86'400'000}};

std::string TAGKeyValue::description() const { return format("TAGKeyValue(%@, %@)", key, value); }

// The model

template <class Container>
static Container& replaceUnlessItIs(Value& place) {
    // A value of another kind gives way: with 5 under "a", pushing 1 as "a.x" leaves {a: {x: 1}}.
    if (!place.getIf<Container>()) place = Container();
    return *place.getIf<Container>();
}

// Recurses while the source is a map or a list; all else, a null Value included, overwrites the
// target. A shorter list leaves the tail alone: (9) into (1, 2, 3) gives (9, 2, 3).
static void mergeIntoModel(const Value& source, Value& target) {
    if (const auto* map = source.getIf<Dictionary>()) {
        auto& into = replaceUnlessItIs<Dictionary>(target);
        for (const auto& [key, member] : *map) mergeIntoModel(member, into[key]);
    } else if (const auto* list = source.getIf<Array>()) {
        auto& into = replaceUnlessItIs<Array>(target);
        into.resize(std::max(into.size(), list->size()));
        for (size_t i = 0; i < list->size(); ++i) mergeIntoModel((*list)[i], into[i]);
    } else {
        target = source;
    }
}

// Each map or list uses up one level, even an empty one, and a plain value none. The descent stops
// where the levels run out, so the check itself can't recurse deeper than the limit.
static bool nestsAtMost(const Value& value, size_t levels) {
    if (const auto* map = value.getIf<Dictionary>())
        return levels > 0 && std::all_of(map->begin(), map->end(), [&](auto& entry) { return nestsAtMost(entry.second, levels - 1); });
    if (const auto* list = value.getIf<Array>())
        return levels > 0 && std::all_of(list->begin(), list->end(), [&](auto& member) { return nestsAtMost(member, levels - 1); });
    return true;
}

static bool fitsIntoModel(const Dictionary& update) {
    return std::all_of(update.begin(), update.end(), [](auto& entry) {
        const size_t components = std::count(entry.first.begin(), entry.first.end(), '.') + 1;
        // Dots count as nesting: "a.b" has 2 components, which leaves its value 126 levels. The
        // first test also keeps the unsigned subtraction from wrapping around.
        return components <= TAGDataLayer::deepest && nestsAtMost(entry.second, TAGDataLayer::deepest - components);
    });
}

Dictionary TAGDataLayer::expandKey(std::string_view key, Value value) {
    Dictionary expanded;
    Dictionary* inner = &expanded;
    for (size_t level = 0; level < deepest; ++level) {  // what has more components is refused when it is pushed
        const size_t dot = key.find('.');
        if (dot == key.npos) break;
        inner = &replaceUnlessItIs<Dictionary>((*inner)[std::string(key.substr(0, dot))]);
        key.remove_prefix(dot + 1);
    }
    // With two dots in a row a component is empty: "a..b" gives {a: {"": {b: 1}}}.
    inner->emplace(key, std::move(value));
    return expanded;
}

std::optional<Value> TAGDataLayer::get(std::string_view key) const {
    std::lock_guard guard(mutex_);
    const Dictionary* map = &model_;
    while (map) {
        const size_t dot = key.find('.');
        const auto found = map->find(key.substr(0, dot));
        if (found == map->end()) break;
        // A null ends the search early: after "a" was cleared, "a.b.c" gives null and not none.
        if (dot == key.npos || found->second.isNull()) return std::make_optional(found->second);
        // Any other value that isn't a map gives a null pointer here, which ends the loop with
        // none.
        map = found->second.getIf<Dictionary>();
        key.remove_prefix(dot + 1);
    }
    return std::nullopt;
}

// Listeners

void TAGDataLayer::registerListener(std::shared_ptr<TAGDataLayerListener> listener) {
    std::lock_guard guard(mutex_);
    if (std::find(listeners_.begin(), listeners_.end(), listener) == listeners_.end()) listeners_.push_back(std::move(listener));
}

// An update already being processed works on its own copy of the list, so the listener may still
// be called once after this returns.
void TAGDataLayer::unregisterListener(const std::shared_ptr<TAGDataLayerListener>& listener) {
    std::lock_guard guard(mutex_);
    std::erase(listeners_, listener);
}

// Pushing

void TAGDataLayer::push(Dictionary update) { enqueue({std::move(update), std::nullopt}); }

void TAGDataLayer::pushAndGoOn(Dictionary update) {
    try {
        push(std::move(update));
    } catch (const NSException& exception) { TAGLog::error(format("Caught exception: %@", exception.what())); }
}

// The null Value clears the model and the prefix clears the store. Both travel in one update, so
// they keep their place among the other pushes.
void TAGDataLayer::clearPersistentKeysWithPrefix(const std::string& prefix) { enqueue({Dictionary{{prefix, Value()}}, prefix}); }

TAGDataLayer::Hold::Hold(TAGDataLayer& layer) : layer_(layer), guard_(layer.pushLock_) {
    // Only the outermost hold starts a new budget; the push lock, already taken here, guards the
    // count.
    if (layer_.holds_++ == 0) layer_.budget_ = {};
}

TAGDataLayer::Hold TAGDataLayer::holdPushes() {
    {
        std::lock_guard guard(loadingLock_);
        // The replaying thread must pass, since it pushes the saved entries before the flag is set
        // and would otherwise wait for itself. The push lock isn't held yet, so waiting threads
        // don't block the replay.
        persistentStoreLoadingCondition_.wait(loadingLock_, never,
                                              [this] { return persistentStoreLoaded_ || replayingThread_ == Process::threadIdentity(); });
    }
    return Hold(*this);
}

void TAGDataLayer::enqueue(Update update) {
    if (!fitsIntoModel(update.map)) return TAGLog::error("Ignoring a push that is nested too deeply.");
    const auto held = holdPushes();
    if (!isDraining_ || updateQueue_.size() < mostUpdatesInOnePush) updateQueue_.push_back(std::move(update));  // more can't get a turn
    // A push from a listener returns before its update is applied; the drain further up the stack
    // gets to it.
    if (!isDraining_) processQueuedUpdates();
}

void TAGDataLayer::processQueuedUpdates() {
    // Resets the flag also when an exception leaves the loop; otherwise later pushes would queue
    // up with nobody to drain them.
    struct Draining {
        bool& flag;
        ~Draining() { flag = false; }
    } draining{isDraining_ = true};

    for (size_t count = 1; !updateQueue_.empty(); ++count) {
        const Update update = std::move(updateQueue_.front());
        updateQueue_.pop_front();
        processUpdate(update);
        // The 501st update is still heard in full. Clearing the rest before raising lets the next
        // push start with an empty queue.
        if (count == mostUpdatesInOnePush) {
            updateQueue_.clear();
            throw NSException("TAGListenerPushLoop", "Seems like an infinite loop of pushing to the data layer?");
        }
    }
}

void TAGDataLayer::processUpdate(const Update& update) {
    std::vector<std::shared_ptr<TAGDataLayerListener>> listeners;
    {
        // Released before the listeners are called, so that they can read the model or register
        // others. The copied pointers keep the listeners alive meanwhile.
        std::lock_guard guard(mutex_);
        for (const auto& [key, value] : update.map) {
            for (const auto& [first, rest] : expandKey(key, value)) mergeIntoModel(rest, model_[first]);
        }
        listeners = listeners_;
    }
    // The store changes in the same order as the model, so that the same values win after a restart.
    if (update.prefixToClear) persistentStore_->clearKeysWithPrefix(*update.prefixToClear);
    savePersistentlyIfNeeded(update.map);
    for (const auto& listener : listeners) listener->changed(update.map);
}

// Saving and replaying

static std::optional<int64_t> parseLifetime(const std::string& text) {
    static const NSRegularExpression lifetimePattern(R"(^(\d+)\s*([smhd]?)$)");
    const auto match = lifetimePattern.firstMatchInString(text);
    if (!match) {
        TAGLog::info("unknown lifetime: " + text);
        return std::nullopt;
    }
    const auto number = TAGTypes::numberWithString(std::string(match->ranges[1].in(text)));
    // The pattern lets no sign through, but "0" matches it and is refused here.
    if (!number || number->int64() <= 0) {
        TAGLog::warning((number ? "non-positive lifetime: " : "illegal number in lifetime value: ") + text);
        return std::nullopt;
    }
    for (const auto& [unit, milliseconds] : millisecondsOfLifetimeUnit) {
        if (unit != match->ranges[2].in(text)) continue;
        // Compares before multiplying, so the product can't overflow: "7d" gives 604,800,000,
        // while more than 106,751,991,167 days become INT64_MAX.
        return number->int64() > INT64_MAX / milliseconds ? INT64_MAX : number->int64() * milliseconds;
    }
    return std::nullopt;
}

// Lists stay whole and empty maps leave no entry. The lifetime itself is left out, so a replayed
// entry isn't saved again and its time isn't prolonged.
static void flattenMap(const Dictionary& map, const std::string& keyPrefix, std::vector<TAGKeyValue>& entries) {
    for (const auto& [key, value] : map) {
        const std::string path = keyPrefix.empty() ? key : keyPrefix + "." + key;
        if (const auto* inner = value.getIf<Dictionary>())
            flattenMap(*inner, path, entries);
        else if (path != "bvk.lifetime")
            entries.push_back({path, value});
    }
}

void TAGDataLayer::savePersistentlyIfNeeded(const Dictionary& update) {
    const auto own = update.find("bvk");
    // Only a map under "bvk" is looked at; a key written as "bvk.lifetime" saves nothing.
    if (own == update.end() || own->second["lifetime"].isNull()) return;
    const auto lifetime = parseLifetime(own->second["lifetime"].description());
    if (!lifetime) return;
    std::vector<TAGKeyValue> entries;
    flattenMap(update, "", entries);
    persistentStore_->saveKeyValues(entries, *lifetime);
}

void TAGDataLayer::didMake() {
    persistentStore_->loadSaved([self = strong(this)](const auto& keyValues) { self->onKeyValuesLoaded(keyValues); });
}

void TAGDataLayer::onKeyValuesLoaded(const std::vector<TAGKeyValue>& keyValues) {
    {
        std::lock_guard guard(loadingLock_);
        replayingThread_ = Process::threadIdentity();
    }
    {
        const auto held = holdPushes();  // one budget for all: any of them may be an event
        // One push for each entry, oldest first, so the latest value wins and a failure doesn't
        // stop the rest.
        for (const auto& entry : keyValues) pushAndGoOn(expandKey(entry.key, entry.value));
    }
    std::lock_guard guard(loadingLock_);
    persistentStoreLoaded_ = true;
    persistentStoreLoadingCondition_.wakeAll();
}

}  // namespace dulm
