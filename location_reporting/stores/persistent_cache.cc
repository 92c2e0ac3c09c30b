/*
 * Keeps a cache's content in step with its file through jobs on one serial queue. A save goes from
 * `saveCacheContent` through `dispatchIO` to `writeCacheFileContent`, which first takes in what
 * the file held, then copies the content under `lock_` and writes it with the lock released.
 * `performIO` uses the same queue but waits, so its callers must neither hold `lock_` nor be on
 * the queue. A save that lost its background time leaves a flag behind, a failed one a retry, and
 * both lead back to `saveCacheContent`. Clearing a whole class deletes the files first, then tells
 * the living caches by a notification.
 */
#include "location_reporting/stores/persistent_cache.h"

#include "location_reporting/records/record.h"
#include "location_reporting/runtime/logger.h"
#include "platform/base/property.h"
#include "platform/storage/file_manager.h"

namespace dulm {

// A file is an archive of a dictionary with these two entries.
constexpr const char* cacheIdentifierKey = "cacheIdentifier";
constexpr const char* cacheContentKey = "cacheContent";

namespace {

// Shared by the caches, so that the jobs of two of them, or a save and a scrub, don't overlap. The
// records are registered while this is made, and so before the first job can unarchive anything.
struct CacheFileWork : NSObject {
    CacheFileWork() { ULRRegisterArchivedRecords(); }
    const QueueRef queue = Queue::serial("com.quemba.ULR.ULRPersistentCacheIOQueue");
};

// The prefix goes into a name when that is put together. A cache keeps the name it got in
// `didMake`, so a later change doesn't move its file.
struct CacheFileNames : NSObject {
    Property<std::string> testPrefix;
};

/// The object of a class's "clear all" notification.
struct CacheScrub : NSObject {
    std::set<std::string> spared;  // the identifiers that were to be kept, and those whose files couldn't be deleted
};

// With the class in the name, as in "ListCache-clearAllCaches", a scrub reaches the caches of that
// one subclass.
std::string clearAllNotificationOf(Class kind) { return format("%@-clearAllCaches", kind); }

Result<std::string> folderOfCaches(Class kind) {
    auto& files = NSFileManager::defaultManager();
    const std::string folder = files.cachesFolder();
    if (const auto made = files.makeFolder(folder); !made)
        return ULRError(ULRErrorCacheFileSystem, format("%@ failed to obtain path to Caches directory.", kind), made.error());
    return folder;
}

NSError refusalOfBaseCache(const char* text) {
    const std::string message = format(text, "ULRPersistentCache");
    ULRLog(ULRLogLevel::Misuse, "%@", message);
    return ULRError(ULRErrorMisuse, message);
}

/// Goes on after a file that can't be deleted, and gives the last such error.
Result<> scrubCacheFiles(Class kind, const std::set<std::string>& kept) {
    auto& files = NSFileManager::defaultManager();
    const auto folder = folderOfCaches(kind);
    if (!folder) return folder.error();
    const auto names = files.list(*folder);
    if (!names)
        return ULRError(ULRErrorCacheFileSystem, format("%@ clear all caches could not enumerate Caches directory.", kind), names.error());

    const auto scrub = make<CacheScrub>();
    scrub->spared = kept;
    // Stays empty when all goes well, which the caller gets as success.
    NSError error;
    for (auto& name : *names) {
        // For `ListCache`, the file "ListCache-b" gives "b", while "HourCache-b" and a bare
        // "ListCache-" give nothing and are passed over.
        const auto identifier = ULRPersistentCache::cacheIdentifierFromCacheFileName(kind, name);
        if (!identifier || kept.contains(*identifier)) continue;
        const auto removed = files.remove(pathAppending(*folder, name));
        if (removed) continue;
        // The file still holds its content, so its cache must not forget it either, and is treated
        // like one that was to be kept.
        scrub->spared.insert(*identifier);
        error = ULRError(ULRErrorCacheFileSystem, format("%@ clear all caches could not delete cache file.", kind), removed.error());
    }
    // Comes after the deletions, since the receivers need the full list of the spared. If the
    // folder couldn't be listed, the function has returned by now, and no cache forgets anything.
    NSNotificationCenter::defaultCenter().post(clearAllNotificationOf(kind), scrub);
    return error;
}

}  // namespace

// Making one

bool ULRPersistentCache::canBeMade(Class kind, const Setup& setup) {
    ULRRequirements require(kind);
    require(!setup.cacheIdentifier.empty(), "%@ requires a cache identifier.");
    // An empty identifier passes here, as the requirement above has already complained about it.
    require(setup.cacheIdentifier.empty() || cacheFileNameWithCacheIdentifier(kind, setup.cacheIdentifier),
            "%@ requires a valid cache identifier.");
    require(setup.backgroundObserver, "%@ requires a background observer.");
    require(setup.analyticsManager, "%@ requires an analytics manager.");
    return require.met();
}

ULRPersistentCache::ULRPersistentCache(Setup setup)
    : cacheIdentifier(std::move(setup.cacheIdentifier)),
      analyticsManager_(std::move(setup.analyticsManager)),
      backgroundObserver_(std::move(setup.backgroundObserver)) {}

// The names of the file and of the notification contain the subclass, which a base's constructor
// can't know yet in C++. `value()` holds because `canBeMade` has turned down identifiers that give
// no name.
void ULRPersistentCache::didMake() {
    cacheFileName_ = cacheFileNameWithCacheIdentifier(isa(), cacheIdentifier).value();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, clearAllNotificationOf(isa()), nullptr,
                       [this](auto& notification) { clearAllCachesNotification(notification); });
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { makeUpForSkippedSave(); });
}

// `function` and `line` default to the place of the call, so an error names the step that failed
// and not this helper.
NSError ULRPersistentCache::cacheError(int64_t code, const char* text, const NSError& underlying, const char* function, int line) const {
    return ULRError(code, format(text, isa()), underlying, function, line);
}

// Names

void ULRPersistentCache::setTestCacheFileNamePrefix(std::string prefix) { shared<CacheFileNames>().testPrefix = std::move(prefix); }
std::string ULRPersistentCache::testCacheFileNamePrefix() { return shared<CacheFileNames>().testPrefix.get(); }

std::string ULRPersistentCache::cacheFileNamePrefix(Class kind) { return format("%@%@-", testCacheFileNamePrefix(), kind); }

// A slash would lead out of the caches folder, and a NUL would cut the name short. The view is
// given its length of 2, because it would otherwise end before the NUL and not look for it.
std::optional<std::string> ULRPersistentCache::cacheFileNameWithCacheIdentifier(Class kind, const std::string& identifier) {
    // An identifier holds a user's id, which a server chose.
    if (identifier.empty() || identifier.find_first_of(std::string_view("/\0", 2)) != std::string::npos) return std::nullopt;
    return cacheFileNamePrefix(kind) + identifier;
}

// Undoes `cacheFileNameWithCacheIdentifier`, under the test prefix of this moment: with "Test"
// set, "ListCache-a" doesn't start with "TestListCache-" and gives nothing.
std::optional<std::string> ULRPersistentCache::cacheIdentifierFromCacheFileName(Class kind, const std::string& name) {
    const std::string prefix = cacheFileNamePrefix(kind);
    if (!name.starts_with(prefix) || name == prefix) return std::nullopt;
    return name.substr(prefix.size());
}

Result<std::string> ULRPersistentCache::cacheFilePath() {
    const auto folder = folderOfCaches(isa());
    if (!folder) return ULRLogAndTrackError(analyticsManager_.get(), folder.error());
    return pathAppending(*folder, cacheFileName_);
}

// The queue

/// Counts one piece of file work, until it is done with: by its end or by its task's expiry, whichever comes first.
class ULRPersistentCache::OutstandingIO {
public:
    explicit OutstandingIO(ULRPersistentCache* cache) : cache_(strong(cache)) {
        std::lock_guard guard(cache_->outstandingIOLock_);
        ++cache_->outstandingIO_;
    }
    ~OutstandingIO() { doneWith(); }

    // May be called more than once, by the expiry, the end of the job and the destructor; the
    // exchange lets the first call alone lower the count.
    void doneWith() {
        std::lock_guard guard(cache_->outstandingIOLock_);
        if (std::exchange(isCounted_, false) && --cache_->outstandingIO_ == 0) cache_->ioFinished_.wakeAll();
    }

private:
    const std::shared_ptr<ULRPersistentCache> cache_;  // alive until its work has been done
    bool isCounted_ = true;
};

void ULRPersistentCache::dispatchIO(const char* operation, Job work, const Job& whenSkipped) {
    // Counted before it is queued, so that a wait begun right after this call already includes it.
    const auto io = std::make_shared<OutstandingIO>(this);
    // Held weakly, the count doesn't keep the cache alive for the handler's sake. While it can be
    // locked the cache is alive too, which `whenSkipped` needs for its bare `this`.
    const auto onExpiry = [weak = std::weak_ptr(io), whenSkipped] {
        const auto waiting = weak.lock();
        if (!waiting) return;
        // Before the count drops, so that whoever is woken finds the skip already noted.
        whenSkipped();
        waiting->doneWith();
    };
    const auto task = backgroundObserver_->backgroundTaskWithPurpose(format("%@-%@", isa(), operation), onExpiry);
    shared<CacheFileWork>().queue->async([io, task, work = std::move(work), whenSkipped] {
        // Work that has begun isn't stopped by an expiry. A save may then be both written and
        // noted as skipped, which costs one more pass that finds nothing changed.
        if (task.isExpired())
            whenSkipped();  // here too, for the handler may have been dropped
        else
            work();
        task.markFinished();
        io->doneWith();
    });
}

// The work may refer to the caller's locals, as in `clearCache`, since this returns only after it
// has run.
void ULRPersistentCache::performIO(const Job& work) {
    const OutstandingIO io(this);
    shared<CacheFileWork>().queue->sync(work);
}

int64_t ULRPersistentCache::outstandingIOCount() {
    std::lock_guard guard(outstandingIOLock_);
    return outstandingIO_;
}

bool ULRPersistentCache::waitForIOFinishedBeforeDate(Date deadline) {
    // Queues a save that was skipped earlier, which then belongs to what is waited for.
    makeUpForSkippedSave();
    // A deadline that has passed gives 0, which just asks whether all is done by now.
    const Duration atMost = deadline >= Date::distantFuture() ? never : durationFromSeconds(std::max(0.0, deadline.sinceNow()));
    std::lock_guard guard(outstandingIOLock_);
    return ioFinished_.wait(outstandingIOLock_, atMost, [this] { return outstandingIO_ == 0; });
}

// Reading

void ULRPersistentCache::loadPriorCacheInBackground() {
    const auto read = [this] { initialCacheRead(); };
    // Nothing is noted for a skipped read: `initialReadComplete_` stays false, so the next load or
    // save reads the file.
    dispatchIO("loadPriorCacheInBackground", read, [] {});
}

void ULRPersistentCache::loadPriorCacheNow() {
    makeUpForSkippedSave();
    {
        std::lock_guard guard(lock_);  // a read in progress holds it
        if (initialReadComplete_) return;
    }
    // Another thread may have queued a read since the check. `initialCacheRead` looks again, so
    // the later one does nothing.
    performIO([this] { initialCacheRead(); });
}

/// A file that can't be read for the moment is left for the next who asks.
void ULRPersistentCache::initialCacheRead() {
    // Callers such as `clearCache` hold the lock already, and `removeCacheFile` takes it once
    // more, so it has to be re-entrant.
    std::lock_guard guard(lock_);
    if (initialReadComplete_) return;
    auto& files = NSFileManager::defaultManager();
    const auto path = cacheFilePath();
    if (!path) return;
    // Asked first, because a missing file is a normal start without content, while a failed read
    // must leave the question open.
    const bool isThere = files.exists(*path);
    const auto bytes = isThere ? files.read(*path) : Data();
    if (!bytes) {
        ULRLogAndTrackError(analyticsManager_.get(), cacheError(ULRErrorCacheInputOutput, "%@ failed to read cache file.", bytes.error()));
        return;
    }
    // Set before the subclass is told, so the content or the error is handed over once.
    initialReadComplete_ = true;
    if (!isThere) return priorCacheContent({}, {});
    const auto content = contentOfCacheFile(*bytes);
    if (content) return priorCacheContent(*content, {});
    priorCacheContent({}, ULRLogAndTrackError(analyticsManager_.get(), content.error()));
    deleteCacheFile();
}

Result<Value> ULRPersistentCache::contentOfCacheFile(const Data& bytes) {
    if (bytes.empty()) return cacheError(ULRErrorCacheMalformed, "%@ empty cache file.");
    const auto root = NSKeyedUnarchiver::unarchivedObject(bytes);
    if (!root) return cacheError(ULRErrorCacheMalformed, "%@ exception while deserializing cache file.", root.error());
    auto* identifier = (*root)[cacheIdentifierKey].getIf<std::string>();
    const Value& content = (*root)[cacheContentKey];
    if (!identifier || content.isNull()) return cacheError(ULRErrorCacheMalformed, "%@ cache file content validation failure.");
    if (*identifier != cacheIdentifier) return cacheError(ULRErrorCacheIdentifierMismatch, "%@ cache identifier mismatch.");
    return content;
}

// Writing

void ULRPersistentCache::saveCacheContent() {
    const auto write = [this] { writeCacheFileContent(); };
    dispatchIO("saveCacheContent:", write, [this] { saveWasSkipped_ = true; });
}

void ULRPersistentCache::makeUpForSkippedSave() {
    if (saveWasSkipped_.exchange(false)) saveCacheContent();
}

void ULRPersistentCache::writeCacheFileContent() {
    initialCacheRead();
    // Taken back before the content is copied: a skip noted from here on may concern a later
    // change and must stay.
    saveWasSkipped_ = false;
    std::unique_lock locked(lock_);
    if (!initialReadComplete_) return writeAgainLater();  // or what the file holds would be lost
    const Value content = cacheContent();
    // Tested before the comparison, because `lastPersistedCacheContent_` is null too until
    // something has been written, and two equal nulls would leave an old file in place.
    if (content.isNull()) return removeCacheFile() ? retry_.stop() : writeAgainLater();
    // A load doesn't fill in `lastPersistedCacheContent_`, so the first save after a start writes
    // even what the file already holds.
    if (content == lastPersistedCacheContent_) return retry_.stop();

    locked.unlock();  // nobody has to wait for the disk
    const auto written = writeCacheFile(content);
    locked.lock();
    if (!written) {
        failedToWriteCacheContent(written.error());
        return writeAgainLater();
    }
    // Remembers the copy that was written, not the content of now. What changed during the write
    // has a save of its own, which must still see the difference.
    lastPersistedCacheContent_ = content;
    retry_.stop();
}

void ULRPersistentCache::writeAgainLater() {
    // Going through `saveCacheContent` gives the new try its own background time and the content
    // of that moment. The weak reference lets the cache go in the meantime.
    retry_.later(shared<CacheFileWork>().queue, weakly(this, [this] { saveCacheContent(); }));
}

void ULRPersistentCache::failedToWriteCacheContent(const NSError& error) { ULRLogAndTrackError(analyticsManager_.get(), error); }

Result<> ULRPersistentCache::writeCacheFile(const Value& content) {
    const auto bytes = NSKeyedArchiver::archivedData(Dictionary{{cacheIdentifierKey, cacheIdentifier}, {cacheContentKey, content}});
    if (!bytes) return cacheError(ULRErrorCacheSerialization, "%@ exception while serializing cache content.", bytes.error());
    const auto path = cacheFilePath();
    if (!path) return cacheError(ULRErrorCacheFileSystem, "%@ unable to create cache file URL for writing.", path.error());

    auto& files = NSFileManager::defaultManager();
    if (const auto written = files.write(*bytes, *path); !written)
        return cacheError(ULRErrorCacheInputOutput, "%@ failed to write cache file.", written.error());
    // Only labels, which not every disk keeps, and a full one doesn't.
    (void)files.setProtection(*path, NSFileProtectionCompleteUntilFirstUserAuthentication);
    // A failure here is logged, but the write still counts, as the content is on the disk.
    if (const auto excluded = files.excludeFromBackup(*path); !excluded)
        ULRLogError(cacheError(ULRErrorCacheFileSystem, "%@ failed to set backup exclusion attribute on cache file.", excluded.error()));
    return {};
}

// Clearing

Result<> ULRPersistentCache::removeCacheFile() {
    std::lock_guard guard(lock_);
    // Forgotten even if the deletion fails, so that a later save of the same content is written
    // and not taken for done.
    lastPersistedCacheContent_ = {};
    const auto failure = [this](const NSError& error) { return ULRLogAndTrackError(analyticsManager_.get(), error, "deleteCacheFile"); };
    const auto path = cacheFilePath();
    if (!path) return failure(cacheError(ULRErrorCacheFileSystem, "%@ unable to create cache file URL for deletion."));
    auto& files = NSFileManager::defaultManager();
    const auto removed = files.remove(*path);
    // A file that isn't there counts as deleted.
    if (removed || !files.exists(*path)) return {};
    return failure(cacheError(ULRErrorCacheFileSystem, "%@ failed to delete cache file.", removed.error()));
}

Result<> ULRPersistentCache::clearCache() {
    Result<> cleared;
    performIO([&] {
        std::lock_guard guard(lock_);
        // Takes in the prior content before the clearing, so that it doesn't arrive after it. If
        // the file can't be deleted the content stays as well, and the two still agree.
        initialCacheRead();
        cleared = removeCacheFile();
        if (cleared) clearCacheContent();
    });
    return cleared;
}

Result<> ULRPersistentCache::clearAllCaches(Class kind) {
    if (kind == Class(typeid(ULRPersistentCache))) return refusalOfBaseCache("%@ clear all caches can only be used on subclasses.");
    return scrubCachesMissingFromCacheIdentifiers(kind, {});
}

Result<> ULRPersistentCache::scrubCachesMissingFromCacheIdentifiers(Class kind, const std::set<std::string>& kept) {
    if (kind == Class(typeid(ULRPersistentCache))) return refusalOfBaseCache("%@ scrub caches can only be used on subclasses.");
    Result<> scrubbed;
    // Not through `performIO`, which counts the work of one cache, and here there is none. Saves
    // asked for earlier run first, so their files are found too.
    shared<CacheFileWork>().queue->sync([&] { scrubbed = scrubCacheFiles(kind, kept); });
    if (!scrubbed) ULRLogError(scrubbed.error());
    return scrubbed;
}

void ULRPersistentCache::clearAllCachesNotification(const NSNotification& notification) {
    const auto scrub = std::dynamic_pointer_cast<CacheScrub>(notification.object);
    const auto identifier = cacheIdentifierFromCacheFileName(isa(), cacheFileName_);  // none when made under another test prefix
    if (!scrub || !identifier || scrub->spared.contains(*identifier)) return;
    // Also without a file: what a skipped or failed save left in memory must not reach the disk later.
    std::lock_guard guard(lock_);
    deleteCacheFile();
    clearCacheContent();
}

}  // namespace dulm
