#include <cstdio>
#include <filesystem>

#include "fetcher/session/class_state.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"

namespace dulm {

void BVKSessionFetcher::willPerformHTTPRedirection(const Session&, const Task& task, const std::shared_ptr<NSHTTPURLResponse>& response,
                                                   const std::shared_ptr<NSURLRequest>& newRequest, const RedirectCompletion& completion) {
    setSessionTask(task);
    if (read(userStoppedFetching_)) return completion(nullptr);
    if (!response || !newRequest) return completion(newRequest);
    const auto current = mutableRequest();
    const auto next = current->mutableCopy();
    const std::string_view scheme = current->URL.scheme(), newScheme = newRequest->URL.scheme();
    const bool becomesSafer = equalIgnoringAsciiCase(scheme, "http") && equalIgnoringAsciiCase(newScheme, "https");
    next->URL = newRequest->URL.withScheme(becomesSafer ? newScheme : scheme);
    if (!mayShareCredentials(current->URL, next->URL)) next->allHTTPHeaderFields.removeCredentials();
    for (auto& [name, value] : newRequest->allHTTPHeaderFields) next->setValue(value, name);
    write(response_, response);
    logNowWithError({});

    auto follow = [self = strong(this), completion](const std::shared_ptr<NSURLRequest>& chosen) {
        if (chosen) self->write(self->settings_.request, chosen->mutableCopy());
        completion(chosen);
    };
    if (const auto decide = willRedirectBlock())
        invokeOnCallbackQueue(AfterStop::Run, [decide, response, next, follow] { decide(response, next, follow); });
    else
        follow(next);
}

void BVKSessionFetcher::didReceiveResponse(const Session&, const Task& task, const std::shared_ptr<NSURLResponse>& response,
                                           const ResponseCompletion& completion) {
    setSessionTask(task);
    auto accept = [self = strong(this), completion](NSURLSessionResponseDisposition disposition) {
        AccumulateBlock startsAgain;
        {
            std::lock_guard guard(self->lock_);
            const bool hadBytes = std::exchange(self->downloadedLength_, 0) > 0;
            self->downloaded_.clear();
            if (disposition != NSURLSessionResponseCancel && hadBytes) startsAgain = self->callbacks_.accumulateDataBlock;
        }
        if (startsAgain) self->invokeOnCallbackQueue(AfterStop::Skip, [startsAgain] { startsAgain({}); });
        completion(disposition);
    };
    if (const auto decide = didReceiveResponseBlock())
        invokeOnCallbackQueue(AfterStop::Run, [decide, response, accept] { decide(response, accept); });
    else
        accept(NSURLSessionResponseAllow);
}

void BVKSessionFetcher::didBecomeDownloadTask(const Session&, const Task&, const std::shared_ptr<NSURLSessionDownloadTask>& download) {
    setSessionTask(download);
}

void BVKSessionFetcher::didReceiveChallenge(const Session&, const Task& task, const NSURLAuthenticationChallenge& challenge,
                                            const ChallengeCompletion& completion) {
    setSessionTask(task);
    auto& space = challenge.protectionSpace;
    if (challenge.previousFailureCount >= mostTriesOfACredential)
        return completion(NSURLSessionAuthChallengeCancelAuthenticationChallenge, nullptr);
    if (space.authenticationMethod != NSURLAuthenticationMethodServerTrust) {
        auto answer = space.isProxy && proxyCredential() ? proxyCredential() : credential();
        if (!space.isProxy && !mayHaveCredentials(task->currentRequest()->URL)) answer = nullptr;
        return completion(answer ? NSURLSessionAuthChallengeUseCredential : NSURLSessionAuthChallengePerformDefaultHandling, answer);
    }
    const auto trust = space.serverTrust;
    if (!trust) return completion(NSURLSessionAuthChallengePerformDefaultHandling, nullptr);
    if (allowInvalidServerCertificates()) return completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>(trust));
    process_.global->async([classState = class_, trust, completion] {
        const auto isTrusted = resultOf([&] {
            SecTrustResultType result = kSecTrustResultInvalid;
            std::lock_guard guard(classState->trustEvaluation);
            const OSStatus status = SecTrustEvaluate(trust, result);
            return status == 0 && (result == kSecTrustResultProceed || result == kSecTrustResultUnspecified);
        });
        if (isTrusted.valueOr(false))
            completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>(trust));
        else
            completion(NSURLSessionAuthChallengeCancelAuthenticationChallenge, nullptr);
    });
}

void BVKSessionFetcher::needNewBodyStream(const Session&, const Task& task, const StreamCompletion& completion) {
    setSessionTask(task);
    BodyStreamProvider provider = bodyStreamProvider();
    if (!provider) return completion(nullptr);
    if (const auto logging = class_->currentLogging()) provider = logging->loggedStreamProvider(*this, provider);
    invokeOnCallbackQueue(AfterStop::Skip, [provider, completion] { provider(completion); });
}

void BVKSessionFetcher::didSendBodyData(const Session&, const Task& task, int64_t now, int64_t total, int64_t expected) {
    setSessionTask(task);
    if (!sendProgressBlock()) return;
    invokeOnCallbackQueue(AfterStop::Skip, [this, now, total, expected] {  // it may have been taken back in the meantime
        if (auto report = sendProgressBlock()) report(now, total, expected);
    });
}

void BVKSessionFetcher::didReceiveData(const Session&, const Task& task, const Data& data) {
    setSessionTask(task);
    if (data.empty()) return;
    ReceivedBlock report;
    AccumulateBlock take;
    {
        std::lock_guard guard(lock_);
        take = callbacks_.accumulateDataBlock;
        if (take) {
            downloadedLength_ += int64_t(data.size());
        } else if (!userStoppedFetching_) {
            hasDownloaded_ = true;
            downloaded_.push_back(data);
            downloadedLength_ += int64_t(data.size());
            report = callbacks_.receivedProgressBlock;
        }
    }
    if (take) return invokeOnCallbackQueue(AfterStop::Skip, [take, data] { take(data); });
    if (report) invokeOnCallbackQueue(AfterStop::Skip, [this, report, size = int64_t(data.size())] { report(size, downloadedLength()); });
}

void BVKSessionFetcher::willCacheResponse(const Session&, const Task&, const NSCachedURLResponse& proposed,
                                          const CacheCompletion& completion) {
    if (const auto decide = willCacheURLResponseBlock())
        invokeOnCallbackQueue(AfterStop::Run, [decide, proposed, completion] { decide(proposed, completion); });
    else
        completion(proposed);
}

// Downloads

void BVKSessionFetcher::didWriteData(const Session&, const Task& task, int64_t now, int64_t total, int64_t expected) {
    setSessionTask(task);
    invokeOnCallbackQueue(AfterStop::Skip, [this, now, total, expected] {
        const bool isWrong = expected != NSURLSessionTransferSizeUnknown && expected < total;
        if (auto report = downloadProgressBlock()) report(now, total, isWrong ? NSURLSessionTransferSizeUnknown : expected);
    });
}

void BVKSessionFetcher::didResumeAtOffset(const Session&, const Task& task, int64_t, int64_t) { setSessionTask(task); }

Result<> moveOver(const std::string& from, const std::string& to) {
    auto& files = NSFileManager::defaultManager();
    if (auto made = files.makeFolder(parentOfPath(to)); !made) return made;
    if (std::rename(from.c_str(), to.c_str()) == 0) return {};
    if (errno != EXDEV) return fileError(errno, to, true);
    const std::string beside = to + ".part";  // another disk: first all of it, then in one step
    std::error_code failure;
    std::filesystem::copy_file(from, beside, std::filesystem::copy_options::overwrite_existing, failure);
    if (!failure) std::filesystem::rename(beside, to, failure);
    if (!failure) return {};
    (void)files.remove(beside);
    return fileError(failure.value(), to, true);
}

void BVKSessionFetcher::didFinishDownloadingToURL(const Session&, const Task& task, const NSURL& file) {
    setSessionTask(task);
    const auto attributes = NSFileManager::defaultManager().attributes(file.path());
    const std::string destination = destinationFileURL().path();
    write(downloadedLength_, attributes ? int64_t(attributes->size) : 0);
    if (!destination.empty() && statusCode() < 300) write(downloadFinishedError_, moveOver(file.path(), destination).error());
}

// The end

void BVKSessionFetcher::didCompleteWithError(const Session&, const Task& task, const NSError& taskError) {
    const auto alive = strong(this);
    {
        std::lock_guard guard(lock_);
        if (isUsingTestBlock_ || (sessionTask_ && sessionTask_ != task)) return;  // one that was given up
    }
    setSessionTask(task);
    const int64_t status = statusCode();
    NSError error = taskError;
    {
        std::lock_guard guard(lock_);
        if (!error) error = downloadFinishedError_;
        if (!error && status < 300) bodyLength_ = task->countOfBytesSent();
    }
    if (!error && status < 300) return finishWithError({}, false);

    // In the background nobody can sign the request that a redirect made: it goes once more, to where it was led.
    bool forceAssumeRetry = false;
    const auto request = mutableRequest();
    const auto answer = response();
    if (status == 403 && isUsingBackgroundSession() && answer && request->URL != answer->URL &&
        request->valueForHTTPHeaderField("Authorization") && mayShareCredentials(request->URL, answer->URL)) {
        request->URL = answer->URL;
        setSession(nullptr);
        forceAssumeRetry = true;
    }
    shouldRetryNow(status, error, forceAssumeRetry, [alive, error](bool shouldRetry) { alive->finishWithError(error, shouldRetry); });
}

void BVKSessionFetcher::didBecomeInvalidWithError(const Session& session, const NSError&) {
    std::lock_guard guard(lock_);
    if (session_ == session) session_ = nullptr;
}

}  // namespace dulm
