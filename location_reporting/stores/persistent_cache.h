#pragma once
#include "location_reporting/runtime/background_observer.h"
#include "location_reporting/runtime/errors.h"
#include "platform/base/retry.h"
#include "platform/system/notification_center.h"

namespace dulm {

inline constexpr const char* ULRAllIdentitiesCacheIdentifier = "allidentities";  // of the caches that belong to no one account

/// The base of the location library's small stores: content in memory, mirrored in one file of the caches folder, which is named after the
/// subclass and an identifier. The file is read once, and deleted when it is damaged; what it holds stays until something newer is whole.
/// May be used on any thread; the file work of all caches is done on one serial queue, in the order in which it was asked for.
///
/// A subclass keeps its content under `lock_`. To read, it calls `loadPriorCacheNow` and only then takes the lock; to change, it takes the
/// lock, changes, and calls `saveCacheContent`, which never waits. Nothing that waits for the queue may be called with the lock held.
class ULRPersistentCache : public NSObject {
public:
    struct Setup {
        std::string cacheIdentifier;
        std::shared_ptr<ULRBackgroundObserver> backgroundObserver;
        std::shared_ptr<ULRErrorTracker> analyticsManager;
    };

    /// `ULRPersistentCache::create<ULRLastReportedLocationCache>({identifier, observer, analytics})`; null when one of them is missing, or
    /// the identifier can't be part of a file's name.
    template <class Cache, class... A>
    static std::shared_ptr<Cache> create(Setup setup, A&&... more) {
        return canBeMade(typeid(Cache), setup) ? make<Cache>(std::move(setup), std::forward<A>(more)...) : nullptr;
    }

    // All files of one subclass. These two wait for the queue; caches that are alive forget their content, saved or not.
    static Result<> scrubCachesMissingFromCacheIdentifiers(Class kind, const std::set<std::string>& kept);
    static Result<> clearAllCaches(Class kind);

    /// Keeps the files of caches made from now on apart from the real ones, where a test runs in a home that is in use.
    static void setTestCacheFileNamePrefix(std::string prefix);
    static std::string testCacheFileNamePrefix();
    static std::string cacheFileNamePrefix(Class kind);
    static std::optional<std::string> cacheFileNameWithCacheIdentifier(Class kind, const std::string& identifier);
    static std::optional<std::string> cacheIdentifierFromCacheFileName(Class kind, const std::string& name);
    Result<std::string> cacheFilePath();

    void loadPriorCacheInBackground();
    void loadPriorCacheNow();  // waits only the first time
    Result<> clearCache();     // the file, then the content; waits for the queue

    int64_t outstandingIOCount();
    void waitForIOFinished() { waitForIOFinishedBeforeDate(Date::distantFuture()); }
    bool waitForIOFinishedBeforeDate(Date deadline);

    const std::string cacheIdentifier;

protected:
    explicit ULRPersistentCache(Setup setup);
    void didMake() override;

    /// Has the file brought up to date with `cacheContent` as it is by then, which is after the prior content has been taken in. When the
    /// background time runs out first, that is made up for at the next use, or when the user comes back; what the disk refuses, a minute
    /// later.
    void saveCacheContent();
    void deleteCacheFile() { (void)removeCacheFile(); }  // at once; what can't be deleted has been logged

    // What a subclass answers, on the queue, with the lock held.

    /// Once: with what the file held, with nothing when there was none, or with the error, after which the file is deleted.
    virtual void priorCacheContent(const Value& content, const NSError& error) = 0;
    virtual Value cacheContent() = 0;                              // null deletes the file
    virtual void failedToWriteCacheContent(const NSError& error);  // logs it
    virtual void clearCacheContent() = 0;

    const std::shared_ptr<ULRErrorTracker> analyticsManager_;
    Lock lock_;

private:
    class OutstandingIO;
    static bool canBeMade(Class kind, const Setup& setup);

    void dispatchIO(const char* operation, Job work, const Job& whenSkipped);
    void performIO(const Job& work);
    void initialCacheRead();
    Result<Value> contentOfCacheFile(const Data& bytes);
    void writeCacheFileContent();
    void writeAgainLater();
    Result<> writeCacheFile(const Value& content);
    Result<> removeCacheFile();
    void makeUpForSkippedSave();
    void clearAllCachesNotification(const NSNotification& notification);
    NSError cacheError(int64_t code, const char* text, const NSError& underlying = {}, const char* function = __builtin_FUNCTION(),
                       int line = __builtin_LINE()) const;

    const std::shared_ptr<ULRBackgroundObserver> backgroundObserver_;
    std::string cacheFileName_;
    std::atomic<bool> saveWasSkipped_ = false;
    bool initialReadComplete_ = false;
    Value lastPersistedCacheContent_;
    Retry retry_{Retry::disk};  // for the queue

    Lock outstandingIOLock_;  // a leaf
    Condition ioFinished_;
    int64_t outstandingIO_ = 0;
};

}  // namespace dulm
