/*
 * Keeps a bounded number of values in memory and drops the least recently used first. A list holds
 * the entries from oldest to newest, and a map finds an entry's place in it by key, so adding and
 * removing must change both. Eviction, emptying and memory warnings all go through keepNewest.
 * Methods call one another with the lock held, so it must be recursive.
 */
#include "platform_utils/cache/lru_cache.h"

#include "platform/base/format.h"
#include "platform/base/result.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr uint64_t mostEntriesOfSmallCache = 100, entriesKeptOfLargeCache = 40;

void VRNLRUCache::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationDidReceiveMemoryWarningNotification, nullptr,
                                                      [this](auto&) { lowMemoryWarningReceived(); });
}

Value VRNLRUCache::objectForKey(const std::string& key) {
    std::lock_guard guard(lock_);
    const auto place = places_.find(key);
    if (place == places_.end()) return {};
    // Splicing moves the node itself, so the iterator in places_ stays valid.
    entries_.splice(entries_.end(), entries_, place->second);
    return place->second->second;
}

void VRNLRUCache::setObject(const Value& object, const std::string& key) {
    if (object.isNull()) throw NSException(NSException::invalidArgument, "A cache can't keep nothing under the key " + key);
    std::lock_guard guard(lock_);
    // Without this, a second entry for the key would join the list, and evicting the old one would
    // erase the new one's place.
    VRNLRUCache::removeObjectForKey(key);
    places_[key] = entries_.emplace(entries_.end(), key, object);
    keepNewest(cacheSize_);
}

void VRNLRUCache::removeObjectForKey(const std::string& key) {
    Entries dropped;  // they die when the cache is whole again, outside the lock
    std::lock_guard guard(lock_);
    if (const auto place = places_.extract(key)) dropped.splice(dropped.end(), entries_, place.mapped());
}

void VRNLRUCache::keepNewest(uint64_t count) {
    Entries dropped;
    std::lock_guard guard(lock_);
    while (entries_.size() > count) {
        // The map comes first: after the splice, front() would be the next entry.
        places_.erase(entries_.front().first);
        dropped.splice(dropped.end(), entries_, entries_.begin());
    }
}

void VRNLRUCache::lowMemoryWarningReceived() {
    std::lock_guard guard(lock_);
    // 100 entries all go; 101 are cut to 40.
    keepNewest(entries_.size() <= mostEntriesOfSmallCache ? 0 : entriesKeptOfLargeCache);
}

std::vector<std::string> VRNLRUCache::allKeys() const {
    std::lock_guard guard(lock_);
    std::vector<std::string> keys;
    for (auto& [key, place] : places_) keys.push_back(key);
    return keys;
}

uint64_t VRNLRUCache::count() const {
    std::lock_guard guard(lock_);
    return entries_.size();
}

std::string VRNLRUCache::description() const { return format("%@ %tu/%tu", NSObject::description(), count(), cacheSize_); }

}  // namespace dulm
