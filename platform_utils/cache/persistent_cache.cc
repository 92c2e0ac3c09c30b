/*
 * Stores bytes in two tiers, a map in memory and one file per entry in a folder, with a record per
 * key that tells where the data lies and when it was last used. A store removes the old entry,
 * prunes, then writes what fits; a read tries memory first, then the file. Changes on the disk
 * mark the list of records dirty, and a delayed save writes it and only then deletes the files of
 * removed entries. Methods that take the lock call one another while holding it, so it must be
 * recursive; the pruning helpers count on their caller to hold it.
 */
#include "platform_utils/cache/persistent_cache.h"

#include "foundation/logging/log.h"
#include "platform/base/encoding.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr Duration metaDataSaveDelay = 15s;
constexpr uint64_t defaultCacheBytes = 104'857'600;
constexpr const char *metaDataFile = "metadata", *capacitiesFile = "capacity";

// Anything but a number, a missing field included, counts as 0.
static uint64_t countIn(const Value& value) {
    const auto* number = value.getIf<Number>();
    return number ? number->uint64() : 0;
}

static Result<> writeCacheList(const Dictionary& list, const std::string& path) {
    const auto bytes = propertyListFromValue(list, PropertyListFormat::Xml);
    return bytes ? NSFileManager::defaultManager().write(*bytes, path) : bytes.error();
}

// Records

VRNPersistentCacheMetaData VRNPersistentCacheMetaData::fromDictionary(const std::string& key, const Dictionary& fields) {
    const Value all(fields);
    VRNPersistentCacheMetaData record{key, all["fileName"].string(), countIn(all["size"]), countIn(all["lastAccess"]), {}, fields};
    if (auto* time = all["lastAccessTime"].getIf<Date>()) record.lastAccessTime = *time;
    // callersFields began as a copy of everything, so taking out these five names leaves the
    // caller's own. Metadata that a caller passes under "size" is therefore dropped.
    for (const char* ours : {"key", "fileName", "size", "lastAccess", "lastAccessTime"}) record.callersFields.erase(ours);
    return record;
}

Dictionary VRNPersistentCacheMetaData::dictionary() const {
    Dictionary fields = callersFields;
    fields.insert({{"key", key}, {"size", size}, {"lastAccess", lastAccessSequence}});
    // An entry that lives only in memory is listed without a file name, and readMetaDataFromDisk
    // skips it when the list is read back.
    if (!fileName.empty()) fields.emplace("fileName", fileName);
    if (lastAccessTime) fields.emplace("lastAccessTime", *lastAccessTime);
    return fields;
}

// Making one

namespace {
struct SharedPersistentCaches : NSObject {
    Lock lock;
    std::map<std::string, std::shared_ptr<VRNPersistentCache>> byName;
    Lock merging;  // only a merge holds the locks of two caches: one merge at a time can't deadlock
};
}  // namespace

std::string VRNPersistentCache::persistentCachePathWithName(const std::string& name) {
    return pathAppending(pathAppending(NSFileManager::defaultManager().cachesFolder(), "VRNPersistentCache"), name);
}

static std::string makeCacheFolder(const std::string& name) {
    const std::string path = VRNPersistentCache::persistentCachePathWithName(name);
    std::ignore = NSFileManager::defaultManager().makeFolder(path);  // the cache complains when it isn't there
    return path;
}

std::shared_ptr<VRNPersistentCache> VRNPersistentCache::sharedCacheWithName(const std::string& name) {
    if (name.empty()) return nullptr;
    auto& caches = shared<SharedPersistentCaches>();
    // Held until the cache has been built and tidied, so two threads that ask for one name get the
    // same cache.
    std::lock_guard guard(caches.lock);
    auto& cache = caches.byName[name];
    if (cache) return cache;
    cache = make<VRNPersistentCache>(makeCacheFolder(name));
    cache->removeStrayFiles();
    return cache;
}

VRNPersistentCache::VRNPersistentCache(std::string diskPath) : path_(std::move(diskPath)) {
    if (!NSFileManager::defaultManager().isFolder(path_)) {
        logError("Path %@ is not a directory!  Trying to run cache in diskless mode, but the caller needs to fix this!", path_);
        diskCapacity_ = 0;
        return;
    }
    readCapacitiesFromDisk();
    readMetaDataFromDisk();
}

VRNPersistentCache::VRNPersistentCache(uint64_t) : VRNPersistentCache(makeCacheFolder("DefaultPersistentCache")) {
    // Runs after the other constructor has read the saved settings, so it replaces the disk
    // capacity found there, but doesn't save it.
    diskCapacity_ = defaultCacheBytes;
}

void VRNPersistentCache::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    for (const char* leaving : {UIApplicationWillTerminateNotification, UIApplicationDidEnterBackgroundNotification})
        center.addObserver(this, leaving, nullptr, [this](auto&) { saveMetaDataToDiskIfNeeded(); });
    center.addObserver(this, UIApplicationDidReceiveMemoryWarningNotification, nullptr, [this](auto&) { removeAllCachedDataFromMemory(); });
}

// Storing

void VRNPersistentCache::setObject(const Value& object, const std::string& key) {
    if (object.isNull()) return removeCachedDataForKey(key);
    if (!object.getIf<Data>()) throw NSException(NSException::invalidArgument, "A persistent cache keeps only bytes.");
    storeCachedData(*object.getIf<Data>(), key);
}

void VRNPersistentCache::storeCachedData(const std::optional<Data>& data, const std::string& key, const Dictionary& metadata) {
    std::lock_guard guard(lock_);
    // The old entry goes first, because keepInMemory and writeDataFile only add to the usage. It's
    // gone even if the new data turns out not to fit.
    removeCachedDataForKey(key);
    if (!data) return;
    Record record{.key = key, .size = data->size(), .callersFields = Record::fromDictionary(key, metadata).callersFields};
    // One such record would keep the whole list from being saved.
    if (const auto form = propertyListFromValue(record.dictionary()); !form)
        return logError("Unable to cache key %@: %@", key, form.error());

    if (pruneCachesForIncomingData(record.size, Incoming::IsNew)) markMetaDataAsDirty();
    updateLastAccess(record);
    // Each tier is judged by itself. With 100 bytes of memory and 1000 of disk, 300 bytes go to
    // the disk only, and 2000 are not kept at all.
    const bool fitsMemory = record.size <= memoryCapacity_, fitsDisk = record.size <= diskCapacity_;
    if (fitsMemory) keepInMemory(*data, key);
    if (fitsDisk) writeDataFile(*data, record);
    if (fitsMemory || fitsDisk) records_[key] = std::move(record);
}

void VRNPersistentCache::keepInMemory(const Data& data, const std::string& key) {
    // The key mustn't be in memory yet, or the old bytes would stay counted.
    memory_[key] = data;
    memoryUsage_ += data.size();
}

void VRNPersistentCache::writeDataFile(const Data& data, Record& record) {
    const std::string name = makeUUID(), path = pathAppending(path_, name);
    if (!NSFileManager::defaultManager().write(data, path)) return logError("Unable to write to file %@ for key %@", path, record.key);
    // Set only once the file is there, since a record with a name counts as being on the disk. The
    // caller puts the record into records_.
    record.fileName = name;
    diskUsage_ += record.size;
    markMetaDataAsDirty();
}

void VRNPersistentCache::updateLastAccess(Record& record) {
    // Before the counter can overflow, the records are numbered anew in their old order: three of
    // them get 0, 1 and 2, and the record in hand then gets 3.
    if (sequenceNumber_ >= UINT64_MAX - 1) {
        sequenceNumber_ = 0;
        for (Record* one : recordsByAccess()) one->lastAccessSequence = sequenceNumber_++;
    } else {
        ++sequenceNumber_;
    }
    record.lastAccessSequence = sequenceNumber_;
    record.lastAccessTime = Date::now();
}

// Reading

std::optional<Date> VRNPersistentCache::timestampForKey(const std::string& key) {
    std::lock_guard guard(lock_);
    readMetaDataFromDisk();
    const auto found = records_.find(key);
    if (found == records_.end()) return std::nullopt;
    if (!hasExpired(found->second)) return found->second.lastAccessTime;
    removeCachedDataForKey(key);
    return std::nullopt;
}

bool VRNPersistentCache::hasExpired(const Record& record) const {
    return timeToLive_ != 0 && record.lastAccessTime && isTimeAgain(record.lastAccessTime, timeToLive_);
}

std::optional<Data> VRNPersistentCache::cachedDataForKey(const std::string& key) {
    std::lock_guard guard(lock_);
    if (!timestampForKey(key)) return std::nullopt;
    // The record is passed as a copy, because pruning in readDataFile may erase the original.
    const std::optional<Data> data = memory_.contains(key) ? memory_[key] : readDataFile(records_.at(key));
    // The data is checked first, since a failed read may have removed the record. Under any other
    // policy neither number nor time moves, so eviction and expiry count from the storing.
    if (data && retentionPolicy_ == LeastRecentlyAccessed) updateLastAccess(records_.at(key));
    return data;
}

/// What fits is kept in memory from now on.
std::optional<Data> VRNPersistentCache::readDataFile(Record record) {
    const auto path = pathForMetaData(record);
    if (!path) {
        logError("Metadata for key %@ is in memory, but data is not in memory nor on disk!", record.key);
        removeCachedDataForKey(record.key);
        return std::nullopt;
    }
    const auto data = NSFileManager::defaultManager().read(*path);
    if (!data || data->size() != record.size) {
        logError("Failed to read data file for key %@!", record.key);
        // A file that has the wrong size or is gone is given up. One that exists but can't be read
        // keeps its record, so a later call can try again.
        if (data || !NSFileManager::defaultManager().exists(*path)) removeCachedDataForKey(record.key);
        return std::nullopt;
    }
    if (record.size > memoryCapacity_) return *data;
    if (pruneCachesForIncomingData(record.size, Incoming::IsOnDiskAlready)) {
        logError("Pruning only the memory cache shouldn't affect disk.");
        markMetaDataAsDirty();
        record.fileName.clear();
        records_.try_emplace(record.key, record);  // in case it went with the others
    }
    keepInMemory(*data, record.key);
    return *data;
}

std::optional<std::string> VRNPersistentCache::pathForMetaData(const Record& record) const {
    if (record.fileName.empty()) return std::nullopt;
    return pathAppending(path_, record.fileName);
}

std::vector<std::string> VRNPersistentCache::allKeys() const {
    std::lock_guard guard(lock_);
    std::vector<std::string> keys;
    for (auto& [key, record] : records_) keys.push_back(key);
    return keys;
}

uint64_t VRNPersistentCache::count() const {
    std::lock_guard guard(lock_);
    return records_.size();
}

// Making room

std::vector<VRNPersistentCacheMetaData*> VRNPersistentCache::recordsByAccess() {
    std::vector<Record*> all;
    for (auto& [key, record] : records_) all.push_back(&record);
    std::stable_sort(all.begin(), all.end(), [](auto* a, auto* b) { return a->lastAccessSequence < b->lastAccessSequence; });
    return all;
}

/// From the newest entry to the oldest, adding up the sizes of all of them, wherever they lie. The one that crosses a tier's budget leaves
/// that tier, and so do all older ones, even if they would fit. What is too large for a tier makes no room in it.
bool VRNPersistentCache::pruneCachesForIncomingData(uint64_t size, Incoming incoming) {
    // The minimum keeps the subtraction from wrapping below 0: capacity 100 and size 130 give a
    // budget of 0.
    const uint64_t memoryBudget = memoryCapacity_ - std::min<uint64_t>(size, memoryCapacity_);
    const uint64_t diskBudget = diskCapacity_ - (incoming == Incoming::IsNew ? std::min<uint64_t>(size, diskCapacity_) : 0);
    const bool memoryIsOver = size <= memoryCapacity_ && memoryUsage_ > memoryBudget;
    const bool diskIsOver = size <= diskCapacity_ && diskUsage_ > diskBudget;
    if (!memoryIsOver && !diskIsOver && timeToLive_ == 0) return false;

    uint64_t total = 0;
    bool expired = false, diskChanged = false;
    for (auto records = recordsByAccess(); !records.empty(); records.pop_back()) {
        // A copy, because the first removal may erase the record while the second still needs the
        // key.
        const std::string key = records.back()->key;
        total += records.back()->size;
        expired = expired || hasExpired(*records.back());
        // Memory of 100 bytes and 30 coming in leave a budget of 70. With 40, 20, 25 and 5 held,
        // newest first, the totals are 40, 60, 85 and 90, so the last two go.
        if (expired || (memoryIsOver && total > memoryBudget)) removeEntryFromMemoryCache(key);
        if (expired || (diskIsOver && total > diskBudget)) diskChanged |= removeEntryFromDiskCache(key);
    }
    return diskChanged;
}

void VRNPersistentCache::removeEntryFromMemoryCache(const std::string& key) {
    if (const auto removed = memory_.extract(key)) memoryUsage_ -= removed.mapped().size();
    dropRecordWithoutData(key);
}

// True means that the saved list is out of date, and the caller must mark it dirty or save it.
bool VRNPersistentCache::removeEntryFromDiskCache(const std::string& key) {
    const auto found = records_.find(key);
    const auto path = found == records_.end() ? std::nullopt : pathForMetaData(found->second);
    if (path) {
        // Only noted for saveMetaDataToDisk, as the list on the disk may still name the file.
        filesToDelete_.insert(*path);
        found->second.fileName.clear();
        diskUsage_ -= found->second.size;
    }
    dropRecordWithoutData(key);
    return path.has_value();
}

// A record lives as long as one tier holds its data, so each removal from a tier ends here.
void VRNPersistentCache::dropRecordWithoutData(const std::string& key) {
    const auto found = records_.find(key);
    if (found != records_.end() && found->second.fileName.empty() && !memory_.contains(key)) records_.erase(found);
}

void VRNPersistentCache::removeCachedDataForKey(const std::string& key) {
    std::lock_guard guard(lock_);
    removeEntryFromMemoryCache(key);
    if (removeEntryFromDiskCache(key)) markMetaDataAsDirty();
}

void VRNPersistentCache::removeAllCachedDataFromMemory() {
    std::lock_guard guard(lock_);
    for (auto& key : allKeys()) removeEntryFromMemoryCache(key);
}

void VRNPersistentCache::removeAllCachedDataFromDisk() {
    std::lock_guard guard(lock_);
    for (auto& key : allKeys()) removeEntryFromDiskCache(key);
    // If the list hasn't been read yet, the save below would read it first and take its entries
    // back in.
    isMetaDataRead_ = true;  // whatever the list holds, it counts no more
    saveMetaDataToDisk();
}

void VRNPersistentCache::removeAllCachedData() {
    std::lock_guard guard(lock_);
    removeAllCachedDataFromMemory();
    removeAllCachedDataFromDisk();
}

void VRNPersistentCache::mergeCache(VRNPersistentCache& other) {
    if (&other == this) return;
    std::lock_guard oneAtATime(shared<SharedPersistentCaches>().merging), ours(lock_), theirs(other.lock_);
    for (auto& [key, record] : other.records_) takeOver(record, other);
    // Nothing new is coming in, so the budgets are the whole capacities; the entries of both
    // caches are weighed together.
    pruneCachesForIncomingData(0, Incoming::IsNew);
    // This list must name the copies before the other cache deletes its files.
    saveMetaDataToDisk();
    other.removeAllCachedData();
}

/// The file is copied, not moved: the other cache's list names it until that has been saved.
void VRNPersistentCache::takeOver(Record record, const VRNPersistentCache& other) {
    // The other cache's entry wins, even over one used more recently here.
    removeCachedDataForKey(record.key);
    if (const auto path = other.pathForMetaData(record)) {
        // The name belongs to the other folder. If reading or writing fails, it stays empty and
        // the entry can live on only in memory.
        record.fileName.clear();
        if (const auto data = NSFileManager::defaultManager().read(*path)) writeDataFile(*data, record);
    }
    if (other.memory_.contains(record.key)) keepInMemory(other.memory_.at(record.key), record.key);
    // Keeps the counter from falling behind the numbers taken over, or the next access here could
    // rank as older than them.
    sequenceNumber_ = std::max(sequenceNumber_, record.lastAccessSequence);
    records_[record.key] = record;
    dropRecordWithoutData(record.key);
}

// Settings

void VRNPersistentCache::setRetentionPolicy(uint64_t policy) {
    std::lock_guard guard(lock_);
    if (retentionPolicy_.exchange(policy) != policy) saveCapacitiesToDisk();
}

void VRNPersistentCache::setMemoryCapacity(uint64_t bytes) {
    std::lock_guard guard(lock_);
    if (memoryCapacity_.exchange(bytes) != bytes && applyNewLimit()) logError("Reducing memory capacity shouldn't affect disk.");
}

void VRNPersistentCache::setDiskCapacity(uint64_t bytes) {
    std::lock_guard guard(lock_);
    if (diskCapacity_.exchange(bytes) != bytes) applyNewLimit();
}

void VRNPersistentCache::setTimeToLive(double seconds) {
    std::lock_guard guard(lock_);
    if (timeToLive_.exchange(seconds) != seconds) applyNewLimit();
}

/// Whether something left the disk.
bool VRNPersistentCache::applyNewLimit() {
    saveCapacitiesToDisk();
    if (!pruneCachesForIncomingData(0, Incoming::IsNew)) return false;
    markMetaDataAsDirty();
    return true;
}

void VRNPersistentCache::saveCapacitiesToDisk() {
    const Dictionary settings{
        {"retentionPolicy", retentionPolicy()}, {"memory", memoryCapacity()}, {"disk", diskCapacity()}, {"ttl", timeToLive()}};
    std::ignore = writeCacheList(settings, pathAppending(path_, capacitiesFile));
}

void VRNPersistentCache::readCapacitiesFromDisk() {
    auto settings = dictionaryFromFile(pathAppending(path_, capacitiesFile));
    // Without readable settings the header's defaults stand: no memory and 1,048,576 bytes of
    // disk. A file that lacks one of the capacities gives 0 for it instead.
    if (!settings) return;
    retentionPolicy_ = countIn((*settings)["retentionPolicy"]);
    memoryCapacity_ = countIn((*settings)["memory"]);
    diskCapacity_ = countIn((*settings)["disk"]);
    timeToLive_ = (*settings)["ttl"].real();
}

// The list of entries

void VRNPersistentCache::markMetaDataAsDirty() {
    isMetaDataDirty_ = true;
    // Each change sets its own timer. After changes at 0 and 10 seconds, the save at 15 covers
    // both, and the one at 25 finds nothing dirty. The strong reference keeps the cache alive
    // until then.
    Process::current().background->after(metaDataSaveDelay, [self = strong(this)] { self->saveMetaDataToDiskIfNeeded(); });
}

void VRNPersistentCache::saveMetaDataToDiskIfNeeded() {
    std::lock_guard guard(lock_);
    if (isMetaDataDirty_) saveMetaDataToDisk();
}

void VRNPersistentCache::saveMetaDataToDisk() {
    // Entries of a list that couldn't be read before must join records_ now, or the new list would
    // leave them out.
    readMetaDataFromDisk();
    Dictionary list;
    for (auto& [key, record] : records_) list.emplace(key, record.dictionary());
    isMetaDataDirty_ = !isMetaDataRead_ || !writeCacheList(list, pathAppending(path_, metaDataFile));
    if (isMetaDataDirty_)  // the list on the disk still names the files
        return savingAgain_.later(Process::current().background, weakly(this, [this] { saveMetaDataToDiskIfNeeded(); }));
    savingAgain_.stop();
    for (auto& path : std::exchange(filesToDelete_, {})) std::ignore = NSFileManager::defaultManager().remove(path);
}

/// The files that a list names are read and deleted: a damaged one must not lead to any but the cache's own.
static bool isDataFileName(const std::string& name) {
    // No slash or dot gets through, so a name can't lead out of the folder. Lower case is refused
    // too, which keeps "metadata" and "capacity" from being taken for strays.
    return !name.empty() && name.find_first_not_of("0123456789ABCDEF-") == std::string::npos;
}

/// Of a program that was killed before it had saved its list. For who has the folder to himself.
void VRNPersistentCache::removeStrayFiles() const {
    // With the list unread, every data file would look like a stray.
    if (!isMetaDataRead_) return;
    std::set<std::string> listed;
    for (auto& [key, record] : records_) listed.insert(record.fileName);
    for (auto& name : NSFileManager::defaultManager().list(path_).valueOr({}))
        if (isDataFileName(name) && !listed.contains(name))
            std::ignore = NSFileManager::defaultManager().remove(pathAppending(path_, name));
}

/// Once. One that can't be read now is tried again whenever it's needed, and until then nothing is written over it.
void VRNPersistentCache::readMetaDataFromDisk() {
    if (isMetaDataRead_) return;
    const std::string path = pathAppending(path_, metaDataFile);
    const auto bytes = NSFileManager::defaultManager().read(path);
    // No file at all counts as read: there is nothing to lose. Bytes that can't be parsed count as
    // read too and give no entries.
    isMetaDataRead_ = bytes || !NSFileManager::defaultManager().exists(path);
    for (auto& [key, value] : dictionaryFromPropertyList(bytes.valueOr({})).valueOr({})) {
        // A key stored while the list couldn't be read keeps its newer record.
        if (!value.getIf<Dictionary>() || records_.contains(key)) continue;
        Record record = Record::fromDictionary(key, *value.getIf<Dictionary>());
        if (!isDataFileName(record.fileName)) continue;
        diskUsage_ += record.size;
        // The next access must get a higher number than all that were saved.
        sequenceNumber_ = std::max(sequenceNumber_, record.lastAccessSequence);
        records_[key] = std::move(record);
    }
}

}  // namespace dulm
