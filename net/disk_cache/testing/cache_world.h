/*
 * Builds a phone with a message loop, a cache thread and a disk cache for tests, and makes the
 * cache's asynchronous calls look like plain ones. Start sets the layers up from the phone inwards
 * and Close takes them down in the opposite order. The helpers hand a callback to an operation
 * and, if it answers ERR_IO_PENDING, run the phone until the callback has come. Settings and maker
 * are kept, so that each new cache is opened in the same way on the same folder.
 */
#pragma once
#include "net/base/testing/await.h"
#include "net/base/testing/recording_net_log.h"
#include "net/disk_cache/disk_cache.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"

namespace net {

/// A phone whose main thread is the network thread, with a cache. It can be restarted or killed; the cache's folder stays.
struct CacheWorld : dulm::Witness {
    CacheWorld(CacheBackendSettings settings, FileCacheBackendMaker make, uint64_t seed = 1)
        : Witness(seed), engine(seed), settings(std::move(settings)), make(std::move(make)) {
        Start();
    }
    ~CacheWorld() { Close(); }

    void Start() {
        phone.emplace(engine, "phone");
        loop.emplace();
        loop->Attach();
        cache_thread.emplace("Cache");
        cache_thread->Start();
        OpenCache();
    }
    void OpenCache() {
        settings.path = files.Path("cache");
        // Taken anew at each opening, since a restart makes another thread and the former runner
        // belongs to one that Close has destroyed.
        settings.cache_thread = cache_thread->task_runner();
        factory.emplace(settings, make);
        CacheBackendResult made = AwaitResult<CacheBackendResult>([&](auto callback) { return factory->CreateBackend(&log, callback); });
        ASSERT_EQ(made.result, OK);
        cache = std::move(made.backend);
    }
    void ReopenCache() {
        cache.reset();
        OpenCache();
    }
    /// Like a crash: whatever hasn't reached the files is lost.
    void KillAndRestart() {
        // The kill comes before anything is destroyed. The other way round this would be an
        // orderly shutdown, as in the destructor.
        phone->kill();
        Close();
        Start();
    }
    // Users go before what they use: the cache before its factory, both before the thread they
    // work on, and the phone last. Resetting what is already empty does nothing, so a second call
    // does no harm.
    void Close() {
        cache.reset();
        factory.reset();
        cache_thread.reset();
        loop.reset();
        phone.reset();
    }

    bool runUntil(const std::function<bool()>& holds) { return phone->run(std::chrono::minutes(10), holds); }
    void run(dulm::Duration duration) { phone->run(duration); }

    // For results with a member named result; plain numbers go through Await. The place for the
    // late answer is shared with the callback, so a callback that comes after the wait was given
    // up still has somewhere to write. In that case the caller gets the first answer, with
    // ERR_IO_PENDING in it.
    template <class Result>
    Result AwaitResult(const std::function<Result(std::function<void(Result)>)>& operation) {
        const auto later = std::make_shared<std::optional<Result>>();
        Result at_once = operation([later](Result result) { *later = std::move(result); });
        if (at_once.result != ERR_IO_PENDING) return at_once;
        runUntil([&] { return later->has_value(); });
        return *later ? std::move(**later) : std::move(at_once);
    }

    // An entry, or null.
    std::unique_ptr<CacheEntry> Open(const std::string& key) {
        // The error code is dropped here, so a missing key and a failure both come out as null.
        return AwaitResult<CacheEntryResult>([&](auto callback) { return cache->OpenEntry(key, callback); }).entry;
    }
    std::unique_ptr<CacheEntry> Create(const std::string& key) {
        return AwaitResult<CacheEntryResult>([&](auto callback) { return cache->CreateEntry(key, callback); }).entry;
    }
    std::unique_ptr<CacheEntry> Next(CacheIterator& iterator) {
        return AwaitResult<CacheEntryResult>([&](auto callback) { return iterator.OpenNextEntry(callback); }).entry;
    }
    int Doom(const std::string& key) {
        return Await(*this, [&](auto callback) { return cache->DoomEntry(key, callback); });
    }

    int Write(CacheEntry& entry, int stream, int offset, const std::string& bytes, bool truncate = false) {
        return Await(*this, [&](auto callback) {
            return entry.WriteData(stream, offset, std::make_shared<StringIOBuffer>(bytes), int(bytes.size()), callback, truncate);
        });
    }
    /// Or the name of an error.
    std::string Read(CacheEntry& entry, int stream, int offset = 0, int length = 1 << 20) {
        const auto buffer = std::make_shared<IOBuffer>(size_t(length));
        return Text(*buffer, Await(*this, [&](auto callback) { return entry.ReadData(stream, offset, buffer, length, callback); }));
    }
    int WriteSparse(CacheEntry& entry, int64_t offset, const std::string& bytes) {
        return Await(*this, [&](auto callback) {
            return entry.WriteSparseData(offset, std::make_shared<StringIOBuffer>(bytes), int(bytes.size()), callback);
        });
    }
    std::string ReadSparse(CacheEntry& entry, int64_t offset, int length) {
        const auto buffer = std::make_shared<IOBuffer>(size_t(length));
        return Text(*buffer, Await(*this, [&](auto callback) { return entry.ReadSparseData(offset, buffer, length, callback); }));
    }
    std::pair<int64_t, int> AvailableRange(CacheEntry& entry, int64_t offset, int length) {
        const auto range =
            AwaitResult<CacheEntry::AvailableRange>([&](auto callback) { return entry.GetAvailableRange(offset, length, callback); });
        return {range.start, range.result};
    }
    // A result of 0 gives an empty string. Errors and data share one type, so a caller can tell
    // them apart only by the text, as UseEverything does with "ERR_".
    static std::string Text(const IOBuffer& buffer, int result) {
        return result < 0 ? NetErrorShortName(result) : std::string(buffer.data(), size_t(result));
    }

    // Declared first and so destroyed last, after everything that may have files open in the
    // folder.
    const SampleFiles files;
    RecordingNetLog log;
    dulm::Simulation engine;
    std::optional<dulm::Process> phone;
    std::optional<MessageLoop> loop;
    std::optional<Thread> cache_thread;
    CacheBackendSettings settings;
    const FileCacheBackendMaker make;
    std::optional<DefaultCacheBackendFactory> factory;
    std::unique_ptr<CacheBackend> cache;
};

}  // namespace net
