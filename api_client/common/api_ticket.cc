/*
 * Runs one fetch at a time for a ticket and lets another thread cancel it at any moment. The
 * constructor copies the service's settings, beginFetch hands them to a fetcher and stores it, and
 * the status, pause and progress methods work through that stored fetcher. stopFetch sets the
 * cancelled flag that beginFetch checks, then clears the shared fields.
 */
#include "api_client/common/api_ticket.h"

#include "fetcher/upload/upload_fetcher.h"

namespace dulm {

APITicket::APITicket(const std::shared_ptr<APIService>& service)
    : service_(service),
      APIKey_(service->APIKey()),
      allowInsecureQueries_(service->allowInsecureQueries()),
      ticketProperties_(service->serviceProperties()),
      authorizer_(service->authorizer()),
      shouldFetchNextPages_(service->shouldFetchNextPages()),
      retryEnabled_(service->isRetryEnabled()),
      maxRetryInterval_(service->maxRetryInterval()) {}

/// The process holds the ticket until the last copy of the answer is gone, or until it ends itself.
static std::shared_ptr<void> holdInProcess(const std::shared_ptr<APITicket>& ticket) {
    // The returned pointer is null but still has a deleter, which runs when its last copy goes.
    // The deleter refers to the hold weakly: a strong reference would close a ring from ticket to
    // fetcher to completion and back to the ticket.
    struct Hold : NSObject {
        Process& process = Process::current();
        std::shared_ptr<APITicket> ticket;
    };
    const auto hold = make<Hold>();
    hold->ticket = ticket;
    hold->process.hold(hold);
    return {nullptr, [held = std::weak_ptr(hold)](void*) {
                if (const auto hold = held.lock()) hold->process.letGo(hold.get());
            }};
}

// The fetcher's blocks hold the ticket weakly, since the ticket holds the fetcher. However a fetch ends, the fetcher drops its
// completion, and the process's hold goes with that.
bool APITicket::beginFetch(const Fetcher& fetcher, std::function<void(const FetchedReply&)> didFetch) {
    if (allowInsecureQueries_) {
        fetcher->setAllowLocalhostRequest(true);
        fetcher->setAllowedInsecureSchemes({"http"});
    }
    fetcher->setRetryEnabled(isRetryEnabled());
    fetcher->setMaxRetryInterval(maxRetryInterval());
    if (hasRetryBlock())
        fetcher->setRetryBlock(
            weakly(this, [this](bool suggested, const NSError& error, auto response) { askWhetherToRetry(suggested, error, response); }));
    {
        // The check and the store are one step under the lock, so a cancel is either seen here or
        // comes later and finds the fetcher to stop.
        std::lock_guard guard(lock_);
        if (cancelled_) return false;
        objectFetcher_ = fetcher;
    }
    // Works on the stored fetcher, so it has to come after the assignment above.
    updateObjectFetcherProgressCallbacks();
    // The fetcher is captured as a raw pointer because it owns this completion; a shared one would
    // make it keep itself alive.
    auto completion = [fetcher = fetcher.get(), didFetch, hold = holdInProcess(strong(this))](
                          const std::optional<Data>& data, const NSError& error) { didFetch(FetchedReply(*fetcher, data, error)); };
    fetcher->beginFetchWithCompletionHandler(weakly(this, std::move(completion)));
    // The result is still true in this case: it says that the fetch was begun, not that it is
    // still running.
    if (isCancelled()) fetcher->stopFetching();  // by another thread, before there was anything to stop
    return true;
}

void APITicket::stopFetch() {
    // The flag goes first, so that a beginFetch running at the same time can't start a fetch
    // unnoticed once the fetcher has been looked up.
    write(cancelled_, true);
    if (const Fetcher fetcher = objectFetcher()) fetcher->stopFetching();
    write(objectFetcher_, nullptr);
    write(authorizer_, nullptr);
    write(ticketProperties_, {});
    write(service_, nullptr);
}

// Without a fetcher there is nothing to do yet, since beginFetch calls this again once it has
// stored one.
void APITicket::updateObjectFetcherProgressCallbacks() {
    const Fetcher fetcher = objectFetcher();
    if (!fetcher) return;
    if (!hasUploadProgressBlock()) return fetcher->setSendProgressBlock(nullptr);
    fetcher->setSendProgressBlock(weakly(this, [this](int64_t, int64_t sent, int64_t expected) { didSendBytes(sent, expected); }));
}

int64_t APITicket::statusCode() const {
    const Fetcher fetcher = objectFetcher();
    return fetcher ? fetcher->statusCode() : 0;
}

void APITicket::pauseUpload() {
    // The cast also gives null for a null fetcher, so this does nothing before the fetch or after
    // a cancel.
    if (const auto upload = std::dynamic_pointer_cast<BVKSessionUploadFetcher>(objectFetcher())) upload->pauseFetching();
}

void APITicket::resumeUpload() {
    if (const auto upload = std::dynamic_pointer_cast<BVKSessionUploadFetcher>(objectFetcher())) upload->resumeFetching();
}

bool APITicket::isUploadPaused() const {
    const auto upload = std::dynamic_pointer_cast<BVKSessionUploadFetcher>(objectFetcher());
    return upload && upload->isPaused();
}

std::string APITicket::description() const {
    const Fetcher fetcher = objectFetcher();
    const std::string key = APIKey_.empty() ? "" : format(" devKey:%@", "_snip_");
    // Asks the fetcher, not the ticket, so no authorizer is shown until a fetcher is stored.
    const std::string authorizer = fetcher && fetcher->authorizer() ? format(" authorizer:%@", "_snip_") : "";
    return format("%@ %p: {service:%@%@%@ fetcher:%@ }", isa(), this, read(service_), key, authorizer, fetcher);
}

}  // namespace dulm
