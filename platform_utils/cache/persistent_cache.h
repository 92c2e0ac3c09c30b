#pragma once
#include <set>

#include "platform/base/retry.h"
#include "platform_utils/cache/cache.h"

namespace dulm {

/// What a persistent cache knows of one entry.
struct VRNPersistentCacheMetaData {
    std::string key;
    std::string fileName = {};  // empty: the data isn't on the disk
    uint64_t size = 0;
    uint64_t lastAccessSequence = 0;
    std::optional<Date> lastAccessTime = {};
    Dictionary callersFields = {};

    static VRNPersistentCacheMetaData fromDictionary(const std::string& key, const Dictionary& fields);
    Dictionary dictionary() const;
};

/// Keeps bytes under keys, in memory and in a folder of its own, as far as each has room; what hasn't been used for the longest time goes
/// first. May be used on any thread.
///
/// The folder holds a file for each entry, the list of them ("metadata") and the settings ("capacity"). The list is saved 15 seconds after
/// a change, and when the application leaves. A file is written before a list names it, and deleted only after a list without it has been
/// written: whenever the program is killed, the list names no file that isn't there. One that no list names is deleted by the next program
/// that shares the cache.
class VRNPersistentCache : public NSObject, public VRNCache {
public:
    enum RetentionPolicy : uint64_t { LeastRecentlyAccessed = 0, LeastRecentlyStored = 1 };

    /// The process's one cache of that name; null for no name.
    static std::shared_ptr<VRNPersistentCache> sharedCacheWithName(const std::string& name);
    static std::string persistentCachePathWithName(const std::string& name);

    explicit VRNPersistentCache(std::string diskPath);  // where that is no folder, it has no room on the disk
    explicit VRNPersistentCache(uint64_t cacheSize);    // 100 MB in "DefaultPersistentCache", whatever the size says

    std::optional<Data> cachedDataForKey(const std::string& key);
    std::optional<Date> timestampForKey(const std::string& key);  // of the last access
    /// No data removes. The metadata must fit a property list.
    void storeCachedData(const std::optional<Data>& data, const std::string& key, const Dictionary& metadata = {});
    void removeCachedDataForKey(const std::string& key);
    void removeAllCachedDataFromMemory();
    void removeAllCachedDataFromDisk();
    void removeAllCachedData();
    void mergeCache(VRNPersistentCache& other);  // takes all that the other has
    std::optional<std::string> pathForMetaData(const VRNPersistentCacheMetaData& record) const;
    void saveMetaDataToDiskIfNeeded();

    // The settings are saved at once, and count for whoever opens the folder next.
    uint64_t retentionPolicy() const { return retentionPolicy_; }
    void setRetentionPolicy(uint64_t policy);
    uint64_t memoryCapacity() const { return memoryCapacity_; }  // bytes
    void setMemoryCapacity(uint64_t bytes);
    uint64_t diskCapacity() const { return diskCapacity_; }
    void setDiskCapacity(uint64_t bytes);
    double timeToLive() const { return timeToLive_; }  // seconds after the last access; 0: for ever
    void setTimeToLive(double seconds);
    uint64_t currentMemoryUsage() const { return memoryUsage_; }
    uint64_t currentDiskUsage() const { return diskUsage_; }

    Value objectForKey(const std::string& key) override { return cachedDataForKey(key); }
    void setObject(const Value& object, const std::string& key) override;  // raises for anything but bytes or null
    void removeObjectForKey(const std::string& key) override { removeCachedDataForKey(key); }
    void removeAllObjects() override { removeAllCachedData(); }
    std::vector<std::string> allKeys() const override;
    uint64_t cacheSize() const override { return memoryCapacity_ + diskCapacity_; }
    uint64_t count() const override;

protected:
    void didMake() override;

private:
    using Record = VRNPersistentCacheMetaData;
    enum class Incoming { IsNew, IsOnDiskAlready };

    std::optional<Data> readDataFile(Record record);
    void writeDataFile(const Data& data, Record& record);
    void keepInMemory(const Data& data, const std::string& key);
    void updateLastAccess(Record& record);
    bool hasExpired(const Record& record) const;
    std::vector<Record*> recordsByAccess();                             // the oldest first
    bool pruneCachesForIncomingData(uint64_t size, Incoming incoming);  // whether something left the disk
    void removeEntryFromMemoryCache(const std::string& key);
    bool removeEntryFromDiskCache(const std::string& key);
    void dropRecordWithoutData(const std::string& key);
    void takeOver(Record record, const VRNPersistentCache& other);
    bool applyNewLimit();

    void markMetaDataAsDirty();
    void saveMetaDataToDisk();
    void readMetaDataFromDisk();
    void removeStrayFiles() const;
    void saveCapacitiesToDisk();
    void readCapacitiesFromDisk();

    const std::string path_;
    mutable Lock lock_;  // guards what follows; the numbers may be read without it
    std::atomic<uint64_t> retentionPolicy_ = LeastRecentlyAccessed, memoryCapacity_ = 0, diskCapacity_ = 1'048'576;
    std::atomic<double> timeToLive_ = 0;
    std::atomic<uint64_t> memoryUsage_ = 0, diskUsage_ = 0;
    uint64_t sequenceNumber_ = 0;
    bool isMetaDataDirty_ = false, isMetaDataRead_ = false;
    std::map<std::string, Data> memory_;
    std::map<std::string, Record> records_;
    std::set<std::string> filesToDelete_;
    Retry savingAgain_{Retry::disk};
};

}  // namespace dulm
