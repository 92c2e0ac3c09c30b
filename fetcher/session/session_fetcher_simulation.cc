#include "fetcher/session/class_state.h"
#include "fetcher/session/waiting.h"
#include "platform/storage/file_manager.h"

namespace dulm {

constexpr Duration waitForCallbacks = 100ms;

void BVKSessionFetcher::setGlobalTestBlock(TestBlock block) {
    auto& state = *classState();
    std::lock_guard guard(state.lock);
    state.globalTestBlock = std::move(block);
}

void BVKSessionFetcher::simulateFetch(const TestBlock& answers) {
    answers(strong(this), [self = strong(this)](std::shared_ptr<NSHTTPURLResponse> response, std::optional<Data> data, NSError error) {
        if (response || data || error) return self->simulateBody(std::move(response), std::move(data), std::move(error));
        std::shared_ptr<NSURLSessionTask> task;  // the network shall answer after all
        {
            std::lock_guard guard(self->lock_);
            self->callbacks_.testBlock = nullptr;
            self->isUsingTestBlock_ = false;
            task = self->sessionTask_;
        }
        if (task) task->resume();
    });
}

/// Reads what would have been sent, then answers on the main queue.
void BVKSessionFetcher::simulateBody(std::shared_ptr<NSHTTPURLResponse> response, std::optional<Data> responseData, NSError error) {
    auto replay = [self = strong(this), response, responseData](std::optional<Data> body, const NSError& outcome) {
        self->process_.main->async([=] { self->simulateDataCallbacks(body, response, responseData, outcome); });
    };
    if (const auto provider = bodyStreamProvider()) {
        return provider([self = strong(this), replay, error](std::shared_ptr<NSInputStream> stream) {
            self->invokeOnQueue(self->process_.global, AfterStop::Skip, [replay, error, stream] {
                std::string body;
                char bytes[512];
                if (stream) stream->open();
                for (int64_t count = 0; stream && (count = stream->read(bytes, sizeof bytes)) > 0;) body.append(bytes, size_t(count));
                if (stream) stream->close();
                const NSError failure = stream ? stream->streamError() : NSError();
                replay(failure ? std::nullopt : std::optional(Data(std::move(body))), error ? error : failure);
            });
        });
    }
    if (const NSURL file = bodyFileURL()) {
        auto read = NSFileManager::defaultManager().read(file.path());
        setBodyData(read ? std::optional(*read) : std::nullopt);
        error = read.error();
    }
    replay(bodyData(), error);
}

void BVKSessionFetcher::simulateDataCallbacks(std::optional<Data> body, std::shared_ptr<NSHTTPURLResponse> response,
                                              std::optional<Data> responseData, NSError error) {
    const auto length = int64_t(responseData.value_or(Data()).size());
    if (const auto redirect = willRedirectBlock())
        invokeOnCallbackQueue(AfterStop::Run,
                              [redirect, response, request = mutableRequest()] { redirect(response, request, [](auto) {}); });
    if (const auto receive = didReceiveResponseBlock())
        invokeOnCallbackQueue(AfterStop::Run, [receive, response] { receive(response, [](auto) {}); });
    if (const auto report = sendProgressBlock()) simulateByteTransferReport(int64_t(body.value_or(Data()).size()), report);
    if (const NSURL destination = destinationFileURL()) {
        if (const auto report = downloadProgressBlock()) simulateByteTransferReport(length, report);
        if (!error) error = NSFileManager::defaultManager().write(responseData.value_or(Data()), destination.path()).error();
    } else {
        const auto accumulate = accumulateDataBlock();
        if (!accumulate) {
            setDownloadedData(responseData);
            write(downloadedLength_, length);
        } else if (responseData) {
            invokeOnCallbackQueue(AfterStop::Skip, [accumulate, responseData] { accumulate(responseData); });
        }
        if (const auto report = receivedProgressBlock())
            simulateByteTransferReport(length, [report](int64_t now, int64_t total, int64_t) { report(now, total); });
        if (const auto cache = willCacheURLResponseBlock())
            invokeOnCallbackQueue(AfterStop::Run, [cache, proposed = NSCachedURLResponse{response, responseData.value_or(Data())}] {
                cache(proposed, [](auto) {});
            });
    }
    write(response_, response);
    sessionDelegateQueue()->async([self = strong(this), error] {
        if (!error || (error.code() >= 200 && error.code() < 400)) return self->finishWithError({}, false);
        self->shouldRetryNow(error.code(), error, false, [self, error](bool shouldRetry) { self->finishWithError(error, shouldRetry); });
    });
}

/// As if the bytes came in three pieces.
void BVKSessionFetcher::simulateByteTransferReport(int64_t length, const ProgressBlock& block) {
    const int64_t chunk = length / 3 + 1;
    for (int64_t total = 0; total < length;) {
        const int64_t now = std::min(chunk, length - total);
        total += now;
        invokeOnCallbackQueue(AfterStop::Skip, [block, now, total, length] { block(now, total, length); });
    }
}

bool BVKSessionFetcher::waitForCompletionWithTimeout(double timeout) {
    const QueueRef queue = callbackQueue();
    const bool turnsTheLoop = isMainThread() && (!queue || queue == process_.main);
    auto isOver = [&] {
        {
            std::lock_guard guard(lock_);
            if (sessionTask_ && sessionTask_->state() != NSURLSessionTask::NSURLSessionTaskStateCompleted) return false;
            if (callbacks_.completionHandler || retryTimer_) return false;
        }
        return callbackGroup_->wait(turnsTheLoop ? Duration(0) : waitForCallbacks);
    };
    return waitUntil(isOver, timeout, turnsTheLoop);
}

}  // namespace dulm
