// What a load does with the response that stands: its body goes to the delegate and perhaps the cache, or into a file.

#include "platform/url/loading/load.h"

namespace dulm {

constexpr int64_t mostUnheard = 1 << 20;  // bytes that may wait for the delegate before the server has to
constexpr int64_t mostCacheable = 512 << 10;
constexpr int64_t mostData = 64 << 20;  // that somebody gathers in memory: what is larger, or has no end, belongs into a file

// A stored or local answer takes the same way as one from the network. Dropping cacheable_ first
// makes askAboutCaching return early, so an answer that came from the cache isn't offered to it
// again.
void URLLoad::answerAtOnce(const NSCachedURLResponse& answer) {
    cacheable_.reset();
    didReceiveResponse(answer.response);
    take(answer.data.view());
    finish({});
}

/// What is stored for an address holds no longer once something was changed there.
void URLLoad::forgetChangedAnswer(const std::shared_ptr<NSURLResponse>& response) {
    // An empty method counts as a read. A POST answered with 200 or 303 drops what is stored for
    // the request, while one answered with 404 has changed nothing and leaves it.
    const std::string& method = attempt_.request->HTTPMethod;
    const bool onlyReads = method.empty() || method == "GET" || method == "HEAD" || method == "OPTIONS" || method == "TRACE";
    const Session session = session_.lock();
    const auto cache = session ? session->configuration->URLCache : nullptr;
    if (cache && !onlyReads && statusCodeOf(response) < 400) cache->removeCachedResponseForRequest(attempt_.request);
}

// The phase changes first, so that exchangeGotBytes hands later bytes straight to take. The
// delegate's decision is asked on the same line that carries the data, and goOn is called only
// after becomeDownload has run, so hearData already knows where the bytes belong.
void URLLoad::didReceiveResponse(const std::shared_ptr<NSURLResponse>& response) {
    forgetChangedAnswer(response);
    attempt_.phase = Receiving;
    written_.expected = response->expectedContentLength;
    change([&](Status& status) { status.response = response; });
    if (kind == DownloadLoad) return beginDownload(*response);
    line_->ask([self = strong(this), response](EventLine::Next goOn) {
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.didReceiveResponse(session, task, response, [self, goOn](NSURLSessionResponseDisposition disposition) {
                if (disposition == NSURLSessionResponseCancel) return self->cancel();
                if (disposition == NSURLSessionResponseBecomeDownload) self->becomeDownload();
                goOn();
            });
        });
    });
}

// Runs on the loading queue, while hearData takes the bytes up on the delegate's. Empty input is
// normal here: keepResponse passes on its held bytes even when there are none.
void URLLoad::take(std::string_view bytes) {
    if (over_ || bytes.empty()) return;
    lastActivity_ = loading_->now();
    const auto size = int64_t(bytes.size());
    received_ += size;
    if (kind == DownloadLoad) return write(bytes);
    // Exactly 64 MiB still pass. A load that became a download is exempt, since its bytes don't
    // gather in memory.
    if (received_ > mostData && !becameDownload_)
        return finish(urlError(NSURLErrorDataLengthExceedsMaximum, attempt_.request->URL, "The answer is too large."));
    // Past 512 KiB the whole copy goes, not just the excess: a part must never be stored as the
    // answer.
    if (received_ > mostCacheable) cacheable_.reset();
    if (cacheable_) cacheable_->append(bytes);
    // fetch_add returns the old count, hence the second addition. With 900 KiB waiting, another
    // 200 KiB make 1100, which is over 1024, and the source is paused.
    if (unheard_.fetch_add(size) + size > mostUnheard) setPaused(true);
    line_->tell([self = strong(this), data = Data(bytes.data(), bytes.size())] { self->hearData(data); });
}

// The choice between file and delegate is made here and not in take, because bytes may already
// wait in line while the delegate still decides to have a download.
void URLLoad::hearData(const Data& data) {
    if (becameDownload_)
        write(data.view());
    else
        call([&](auto& delegate, auto& session, auto& task) { delegate.didReceiveData(session, task, data); });
    const int64_t before = unheard_.fetch_sub(int64_t(data.size()));
    // True just for the piece that crosses the half: from 600 KiB down to 500 the source is told
    // to go on, from 500 down to 400 it isn't told again. The gap between 1 MiB and 512 KiB keeps
    // it from stopping and starting with each piece. attempt_ belongs to the loading queue, hence
    // the detour.
    if (before > mostUnheard / 2 && before - int64_t(data.size()) <= mostUnheard / 2)
        loading_->queue->async([self = strong(this)] { self->setPaused(false); });
}

void URLLoad::setPaused(bool paused) {
    // A wish to go on is overruled while too much still waits; hearData then asks again once the
    // delegate has caught up.
    paused = paused || unheard_ > mostUnheard;
    if (attempt_.exchange) attempt_.exchange->setPaused(paused);
    if (attempt_.protocol) attempt_.protocol->setPaused(paused);
}

void URLLoad::askAboutCaching() {
    const Session session = session_.lock();
    const auto cache = session ? session->configuration->URLCache : nullptr;
    const auto response = std::dynamic_pointer_cast<NSHTTPURLResponse>(status().response);
    if (!cache || !response || !cacheable_ || kind != DataLoad || !NSURLCache::mayKeep(*attempt_.request, *response)) return;
    // The bytes are moved out of cacheable_, so a second call would find nothing to propose.
    const NSCachedURLResponse proposed{response, std::exchange(cacheable_, std::nullopt)->data()};
    line_->ask([self = strong(this), cache, request = attempt_.request, proposed](EventLine::Next goOn) {
        // Asked only when its turn comes, as the delegate may have chosen a download after this
        // was queued. Each way out calls goOn, or the line would stand still.
        if (self->becameDownload_) return goOn();
        self->call([&](auto& delegate, auto& session, auto& task) {
            delegate.willCacheResponse(session, task, proposed, [cache, request, goOn](const std::optional<NSCachedURLResponse>& kept) {
                if (kept) cache->storeCachedResponse(*kept, request);
                goOn();
            });
        });
    });
}

// Into a file

std::shared_ptr<URLLoad> URLLoad::fromResumeData(const Session& session, const Data& resumeData) {
    // The pair holds the file begun earlier and the request to make again. Data that can't be
    // understood gives null instead of a load.
    const auto resumed = DownloadFile::fromResumeData(resumeData);
    if (!resumed) return nullptr;
    const auto load = make<URLLoad>(session, DownloadLoad, resumed->second);
    load->file_ = resumed->first;
    return load;
}

void URLLoad::beginDownload(const NSURLResponse& response) {
    if (const auto begun = file_.begin(*attempt_.request, response); !begun) return finish(begun.error());
    const int64_t offset = file_.size();
    if (offset == 0) return;
    // The response counts just what is still to come. With 300 bytes in the file and 700
    // announced, expected becomes 1000 and total 300. A negative length means unknown and stays as
    // it is.
    if (written_.expected >= 0) written_.expected += offset;
    written_.total = offset;
    tell([this, offset](auto& delegate, auto& session, auto& task) {
        // Set on the delegate's side, where reports are made, so that the old bytes don't count as
        // newly written.
        written_.reported = offset;
        delegate.didResumeAtOffset(session, task, offset, written_.expected);
    });
}

/// On the delegate's queue, before it hears any data: what comes goes to a file from here on.
void URLLoad::becomeDownload() {
    // The file is opened before the task is replaced: on failure the delegate keeps its old task,
    // and the load is broken off on its own queue.
    if (const auto opened = file_.open(status().currentRequest->URL); !opened)
        return onQueue([self = strong(this), opened] { self->breakOff(opened.error()); });
    auto download = make<NSURLSessionDownloadTask>(strong(this));
    call([&](auto& delegate, auto& session, auto& old) {
        session->replaceTask(old.get(), download);
        becameDownload_ = true;
        delegate.didBecomeDownloadTask(session, old, download);
    });
    std::lock_guard guard(mutex_);
    task = download;
}

// Called on the loading queue for a download from the start, and on the delegate's queue, through
// hearData, for a load that became one. That is why the latter may report at once and the former
// reports later.
void URLLoad::write(std::string_view bytes) {
    if (const auto written = file_.write(bytes, status().currentRequest->URL); !written) {
        change([&](Status& status) { status.error = written.error(); });  // an end that is on its way mustn't pass for success
        return onQueue([self = strong(this), written] { self->breakOff(written.error()); });
    }
    written_.total = file_.size();
    if (becameDownload_) return reportNow(written_, &NSURLSessionDelegate::didWriteData);
    reportSoon(written_, &NSURLSessionDelegate::didWriteData);
}

void URLLoad::hearFinishedFile() {
    // Closed before the delegate gets the path, so that it finds the complete file. It has to move
    // or read it during the call, for afterwards it is removed.
    file_.close();
    call([&](auto& delegate, auto& session, auto& task) {
        delegate.didFinishDownloadingToURL(session, task, NSURL::fileURL(file_.path()));
    });
    file_.remove();  // unless it has been moved away
}

NSError URLLoad::withResumeData(const NSError& error) {
    // A load that became a download midway keeps its first kind and gets its error back unchanged,
    // as does one that failed before begin had set a request.
    const auto data = kind == DownloadLoad && attempt_.request ? file_.resumeData(*attempt_.request) : std::nullopt;
    if (!data) return error;
    Dictionary info = error.userInfo();
    info[NSURLSessionDownloadTaskResumeData] = *data;
    return NSError(error.domain(), error.code(), std::move(info));
}

}  // namespace dulm
