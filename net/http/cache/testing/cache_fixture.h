/*
 * Puts a real HttpCache between a scripted origin server and test requests, all in a simulated
 * world. CachedFetch starts a transaction, the cache answers it or turns to the factory, and that
 * calls ResourceServer, which logs the request as a line and builds the reply. Tests change the
 * server's fields between requests and compare TakeRequests with what they expect to have reached
 * it. The fixture has to outlive its fetches, which refer to it.
 */
#pragma once
#include "net/base/testing/await.h"
#include "net/base/testing/recording_net_log.h"
#include "net/disk_cache/testing/scripted_cache.h"
#include "net/http/cache/http_cache.h"
#include "net/http/session/testing/scripted_transactions.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"

namespace net {

/// A server with one resource, that does what HTTP says about validators and ranges.
struct ResourceServer {
    // Further header lines are separated by a bare line feed, as in the replies built below.
    std::string body = "0123456789", etag = "\"1\"", headers = "Cache-Control: max-age=60";
    int error = OK;
    // Counted in the part that is sent, not in the whole body; npos lets everything through.
    size_t breaks_off_after = std::string::npos;
    SSLInfo ssl_info;
    std::vector<std::string> requests;  // "GET bytes=0-3 If-Range"
    // Asked after the request is logged and error has been looked at; nullopt leaves the reply to
    // the rules below.
    std::function<std::optional<ScriptedReply>(const HttpRequestInfo&)> answer_otherwise = [](auto&) { return std::nullopt; };

    // With the usual body, "bytes=2-5" gives a 206 with "2345" and "Content-Range: bytes 2-5/10".
    // If the request also has an If-Range that isn't the current etag, the range is ignored and
    // the whole body comes with a 200.
    ScriptedReply operator()(const HttpRequestInfo& request) {
        std::string line = request.method, range_text, validator;
        const bool has_range = request.extra_headers.FindHeaderValue("Range", range_text);
        if (has_range) line += " " + range_text;
        bool is_unchanged = false, is_another = false;
        for (const char* name : {"If-None-Match", "If-Range", "If-Modified-Since"}) {
            if (!request.extra_headers.FindHeaderValue(name, validator)) continue;
            line += std::string(" ") + name;
            if (name == std::string("If-Range"))
                is_another = validator != etag;
            else
                is_unchanged = is_unchanged || validator == etag || headers.find("Last-Modified: " + validator) != std::string::npos;
        }
        requests.push_back(line);
        // Stands after the logging, so that a request that fails is still found in requests.
        if (error != OK) return {"", "", error};
        if (auto reply = answer_otherwise(request)) return *reply;
        std::string head = headers + (etag.empty() ? "" : "\nETag: " + etag);
        if (is_unchanged) return {"HTTP/1.1 304 Not Modified\n" + head, "", OK, OK, ssl_info};

        std::vector<ByteRange> ranges;
        std::string part = body;
        std::string status = "HTTP/1.1 200 OK";
        if (has_range && !is_another && ParseBytesRangeHeader(range_text, ranges)) {
            // Further ranges in the header are ignored: the first decides what is sent.
            if (!ranges[0].ResolveAgainstSize(int64_t(body.size())))
                return {"HTTP/1.1 416 No\nContent-Length: 0\nContent-Range: bytes */" + std::to_string(body.size()), ""};
            part = body.substr(size_t(ranges[0].first), size_t(ranges[0].last - ranges[0].first + 1));
            // Six characters are cut off because the header value begins with "bytes=", while
            // Content-Range writes a space instead.
            status = "HTTP/1.1 206 Partial Content\nContent-Range: bytes " + ranges[0].RangeHeaderValue().substr(6) + "/" +
                     std::to_string(body.size());
        }
        // The length announced is that of the full part, also when the body is cut short below.
        // With breaks_off_after at 4 and ten bytes to send, the reader gets four and then
        // ERR_CONNECTION_RESET, which is what makes a truncated entry.
        head = status + "\n" + head + "\nContent-Length: " + std::to_string(part.size());
        if (request.method == "HEAD") return {head, ""};
        const bool breaks_off = breaks_off_after < part.size();
        return {head, part.substr(0, breaks_off_after), OK, breaks_off ? ERR_CONNECTION_RESET : OK, ssl_info};
    }
};

/// A cache between such a server and whoever asks. It keeps its entries in memory, and fails when the script says so, or else in files.
struct CacheFixture : dulm::SimulatedWorld {
    // The thread has to be running before MakeCache, which hands its task runner to the backend.
    explicit CacheFixture(int seed = 0, FileCacheBackendMaker make_backend = nullptr)
        : dulm::SimulatedWorld(seed), make_backend(std::move(make_backend)) {
        loop.Attach();
        StatisticsRecorder::Initialize();
        cache_thread.Start();
        MakeCache();
    }
    /// Another one, as after a restart: it finds what the one before it has left in files.
    void MakeCache() {
        const CacheBackendSettings settings{CacheType::kHttp, files.Path("cache"), 50 << 20, cache_thread.task_runner()};
        // Destroyed before the next one is built, so that the two don't use the directory at the
        // same time.
        cache = nullptr;
        cache = std::make_unique<HttpCache>(
            std::make_unique<ScriptedTransactionFactory>([this](const HttpRequestInfo& request) { return server(request); }),
            std::make_unique<DefaultCacheBackendFactory>(settings, make_backend ? make_backend : ScriptedCache::Maker(script)), &log);
    }
    // Empties the log too, so that a test sees just what has arrived since it last asked.
    std::vector<std::string> TakeRequests() { return std::exchange(server.requests, {}); }

    MessageLoop loop;
    RecordingNetLog log;
    const SampleFiles files;
    Thread cache_thread{"Cache"};
    const FileCacheBackendMaker make_backend;
    CacheScript script;
    ResourceServer server;
    // Declared last and thus destroyed first, while the server, the script and the thread still
    // exist.
    std::unique_ptr<HttpCache> cache;
};

/// One request through the cache, and what came of it.
struct CachedFetch {
    using Headers = HttpRequestHeaders::HeaderVector;
    // Creates the transaction without starting it, so a test can still change the request before
    // Begin.
    explicit CachedFetch(CacheFixture& world, const Headers& headers = {}, int load_flags = 0, std::string method = "GET") : world(world) {
        request.url = QURL::FromText("http://a/b");
        request.method = std::move(method);
        request.load_flags = load_flags;
        for (const auto& [name, value] : headers) request.extra_headers.PutHeader(name, value);
        world.cache->CreateTransaction(LOW, transaction);
    }
    void Begin() {  // without waiting for the outcome
        has_begun = true;
        // Either the outcome comes back at once or this is ERR_IO_PENDING, which the callback
        // overwrites later. The callback holds this, so the object has to stay where it is until
        // then.
        result = transaction->Start(
            &request, [this](int later) { result = later; }, BoundNetLog::Create(&world.log, NetLogSourceType::URL_REQUEST));
    }
    // Gives up after a minute, so a request that hangs fails the test instead of blocking it. Once
    // there is a result it returns without starting anything again.
    bool Finish() {
        if (!has_begun) Begin();
        return world.runUntil([this] { return result != ERR_IO_PENDING; }, std::chrono::minutes(1));
    }
    std::string Read(int length) {
        const auto buffer = std::make_shared<IOBuffer>(size_t(length));
        result = Await(world, [&](CompletionCallback callback) { return transaction->Read(buffer, length, callback); });
        // The space sets the error off from the body read before it, as in "200 0123
        // ERR_CONNECTION_RESET".
        return result < 0 ? " " + NetErrorShortName(result) : std::string(buffer->data(), size_t(result));
    }
    // -1 stands for a response without headers.
    int code() const { return transaction->Response()->headers ? transaction->Response()->headers->response_code() : -1; }
    int64_t ContentLength() const { return transaction->Response()->headers->ContentLengthValue(); }
    /// "200 hello", or "ERR_CACHE_MISS".
    std::string Outcome(int buffer_size = 4) {
        Finish();
        if (result < 0) return NetErrorShortName(result);
        std::string all = std::to_string(code()) + " ";
        // A do loop, because result is still OK, which is 0, from the start and would end a while
        // loop before the first read. With four bytes at a time, a body of ten takes at least
        // three reads and one more that finds the end.
        do all += Read(buffer_size);
        while (result > 0);
        return all;
    }

    CacheFixture& world;
    HttpRequestInfo request;
    std::unique_ptr<HttpTransactionBase> transaction;
    int result = ERR_IO_PENDING;
    bool has_begun = false;
};

}  // namespace net
