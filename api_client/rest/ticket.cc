/*
 * Carries one service call from its first request to its callbacks, including the requests for
 * further pages. A request starts in start, which sends it or hands it to a test block. A fetched
 * reply arrives on the service's parse queue, is parsed, merged with the pages before it, and then
 * either leads back to start for the next page or on to the completions and finish on the callback
 * queue. Because cancelTicket can run between these steps, blocks queued for real replies ask
 * isCancelled again just before they call out.
 */
#include "api_client/rest/ticket.h"

#include "api_client/common/json_values.h"
#include "api_client/rest/service.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/json.h"
#include "platform/system/notification_center.h"

namespace dulm {

// Values in the parameters win over those of the service, one by one. Where neither a parameter
// nor a service value applies, as for the retry interval, the ticket keeps what it already holds.
PWXDServiceTicket::PWXDServiceTicket(const std::shared_ptr<PWXDService>& service, const PWXDServiceExecutionParameters& parameters)
    : TicketOf(service),
      callbackQueue_(parameters.callbackQueue ? parameters.callbackQueue : service->callbackQueue()),
      resolver_(parameters.objectClassResolver ? parameters.objectClassResolver : service->objectClassResolver()),
      fetcherService_(service->fetcherService()),
      testBlock_(parameters.testBlock ? parameters.testBlock : service->testBlock()) {
    ticketProperties_ = mergedOver(ticketProperties_, parameters.ticketProperties);
    setUploadProgressBlock(parameters.uploadProgressBlock ? parameters.uploadProgressBlock : service->uploadProgressBlock());
    setRetryBlock(parameters.retryBlock ? parameters.retryBlock : service->retryBlock());
    // A retry block from either source turns retrying on, even when retryEnabled is explicitly
    // false. This reads the block back, so it must come after setRetryBlock.
    setRetryEnabled(retryBlock() || parameters.retryEnabled.value_or(isRetryEnabled()));
    setMaxRetryInterval(parameters.maxRetryInterval.value_or(maxRetryInterval()));
    setShouldFetchNextPages(parameters.shouldFetchNextPages.value_or(shouldFetchNextPages()));
}

std::shared_ptr<PWXDService> PWXDServiceTicket::service() const { return std::static_pointer_cast<PWXDService>(read(service_)); }

// Null when the executing query is not a batch.
std::shared_ptr<PWXDQuery> PWXDServiceTicket::queryForRequestID(std::string_view requestID) const {
    const auto batch = std::dynamic_pointer_cast<PWXDBatchQuery>(executingQuery());
    return batch ? batch->queryForRequestID(requestID) : nullptr;
}

void PWXDServiceTicket::cancelTicket() {
    // Dropping the callbacks and the fetch can release the last other reference to the ticket, so
    // this one keeps it alive until the method returns.
    const auto alive = strong(this);
    stopFetch();
    write(fetchRequest_, nullptr);
    releaseTicketCallbacks();
    endBackgroundTask();
    invalidate(executingQuery());
    setExecutingQuery(originalQuery());
    invalidate(originalQuery());
    // With the test block and the fetcher service both gone, a start on the parse queue that reads
    // them after this point returns without sending anything.
    write(fetcherService_, nullptr);
    write(testBlock_, nullptr);
}

// Queries have no lock of their own, and the parse queue may be copying one for the next page.
void PWXDServiceTicket::invalidate(const std::shared_ptr<PWXDQueryProtocol>& query) {
    std::lock_guard guard(lock_);
    if (query) query->invalidateQuery();
}

// Fetching

void PWXDServiceTicket::start(const std::shared_ptr<PWXDService>& service, const Fetch& fetch) {
    write(fetchRequest_, fetch.request);
    write(postedObject_, fetch.bodyObject);
    setExecutingQuery(fetch.query);
    // A body that could not be built takes the same path as a failed reply. Going through the
    // parse queue keeps handleParsedObject on its usual queue and lets start return before any
    // outcome is handled.
    if (fetch.bodyError)
        return service->parseQueue()->async([self = strong(this), fetch] { self->handleParsedObject(fetch, fetch.bodyError); });
    if (const TestBlock canned = testBlock()) return simulate(fetch, canned);

    const auto fetchers = fetcherService();
    if (!fetchers) return;
    // An upload that wants a single request travels in the ordinary body, so only the other
    // uploads need the chunking fetcher.
    const PWXDUploadParameters* upload = fetch.query->uploadParameters();
    const Fetcher fetcher = upload && !upload->shouldUploadWithSingleRequest
                                ? uploadFetcherWithRequest(fetch.request, fetchers, *upload, service->serviceUploadChunkSize())
                                : fetchers->fetcherWithRequest(fetch.request);
    const std::string& name = fetch.query->loggingName();
    // The counter holds the pages already received: it is 1 when the second request starts, which
    // is then labelled "page 2". The first page carries the bare name.
    const uint64_t page = pagesFetchedCounter() + 1;
    if (!name.empty()) fetcher->setComment(page > 1 ? name + format(", page %tu", page) : name);
    fetcher->setAuthorizer(fetch.query->shouldSkipAuthorization() ? nullptr : authorizer());
    fetcher->setBodyData(fetch.body);
    fetcher->setCallbackQueue(service->parseQueue());
    // Ends the task that didFetch began for the previous page, just before the new fetch begins.
    // On the first page there is none, and the call does nothing.
    endBackgroundTask();
    beginFetch(fetcher, [this, fetch](const FetchedReply& reply) { didFetch(fetch, reply); });
}

// Without a block the suggestion is returned at once on the calling thread. With one, the answer
// comes later from the callback queue, and a ticket cancelled by then answers no without asking
// the block.
void PWXDServiceTicket::askWhetherToRetry(bool suggested, const NSError& error, const std::function<void(bool)>& response) {
    const RetryBlock block = retryBlock();
    if (!block) return response(suggested);
    callbackQueue_->async(
        [self = strong(this), block, suggested, error, response] { response(!self->isCancelled() && block(self, suggested, error)); });
}

void PWXDServiceTicket::didSendBytes(uint64_t delivered, uint64_t total) {
    const auto block = uploadProgressBlock();
    if (!block) return;
    callbackQueue_->async([self = strong(this), block, delivered, total] {
        if (!self->isCancelled()) block(self, delivered, total);
    });
}

// The reply, on the parse queue

void PWXDServiceTicket::didFetch(const Fetch& fetch, const FetchedReply& reply) {
    // Has to come first: no fetch is running from here on, and this task covers parsing and
    // callbacks until the next start or finish ends it.
    startBackgroundTask();
    const auto service = this->service();
    if (!service) return handleParsedObject(fetch, NSError(NSURLErrorDomain, NSURLErrorCancelled));
    // An "error" dictionary in the reply's JSON gives a more telling error than the transport;
    // without one the original error stands.
    auto errorInJSON = [&](const Value& json) {
        return json["error"].getIf<Dictionary>() ? PWXDObject::objectWithJSON<PWXDErrorObject>(json["error"])->foundationError()
                                                 : reply.error;
    };
    if (reply.error) return handleParsedObject(fetch, reply.explainedError(errorInJSON));
    // An empty body counts as success with a null object, not as an error.
    if (reply.body.empty()) return handleParsedObject(fetch, ObjectRef());

    postOnMainThread(kPWXDServiceTicketParsingStartedNotification);
    NSNotificationCenter::defaultCenter().post(kPWXDServiceTicketParsingStartedForTestNotification, strong(this));
    const auto parsed = resultOf([&] { return parse(fetch, reply, service->dataWrapperRequired()); });
    postOnMainThread(kPWXDServiceTicketParsingStoppedNotification);
    handleParsedObject(fetch, parsed);
}

// The order of the tests matters: a download keeps its raw bytes and content type even if it
// happens to be JSON. A reply that is neither a download, JSON nor multipart with a boundary gives
// a null object without an error.
Result<PWXDServiceTicket::ObjectRef> PWXDServiceTicket::parse(const Fetch& fetch, const FetchedReply& reply, bool isWrapped) const {
    if (fetch.isDownload) {
        const auto download = make<PWXDDataObject>();
        download->setData(reply.body);
        download->setContentType(reply.contentType);
        return ObjectRef(download);
    }
    if (reply.isJSON()) {
        auto json = valueFromJsonData(reply.body);
        if (!json) return json.error();
        // A wrapped reply that lacks "data" ends as a null object, not as an error.
        auto result = isWrapped ? takeMember(*json, "data") : std::optional(std::move(*json));
        return result ? PWXDObject::objectForJSON(std::move(*result), fetch.objectClass, resolver_) : nullptr;
    }
    const auto boundary = boundaryOfMultipartType(reply.contentType);
    if (!boundary) return ObjectRef();
    return ObjectRef(
        batchResultWithMIMEParts(BVKMIMEDocument::MIMEPartsWithBoundary(*boundary, {reply.body}), fetch.batchClassMap, resolver_));
}

// Collections end up in the newer page, so that its own next page token leads on: [a, b] followed
// by [c] returns the newer object holding [a, b, c]. Batches go the other way: the older result
// takes in the page, merging member by member through this same function. If either side is null
// the newer one is returned, so a failed page yields its error without the items fetched before.
static std::shared_ptr<PWXDObject> mergedRESTPages(const std::shared_ptr<PWXDObject>& newer, const std::shared_ptr<PWXDObject>& older) {
    if (!newer || !older) return newer;
    if (const auto batch = std::dynamic_pointer_cast<PWXDBatchResult>(older)) {
        if (const auto page = std::dynamic_pointer_cast<PWXDBatchResult>(newer)) batch->addPage(*page, mergedRESTPages);
        return batch;
    }
    // An object that is not a collection has no pages to join, so the first one received stays.
    if (!older->apiClass().isKindOf(PWXDCollectionObject::classTable)) return older;
    newer->prependItems(*older);
    return newer;
}

void PWXDServiceTicket::handleParsedObject(const Fetch& fetch, const Result<ObjectRef>& parsed) {
    const ObjectRef earlier = fetchedObject();
    const ObjectRef object = mergedRESTPages(parsed.valueOr(nullptr), earlier);
    const NSError error = parsed.error();
    // The outcome and the counter must be stored before fetchNextPage: the next reply reads the
    // object back as its earlier pages, and the page limit and the page label both use the
    // counter.
    setOutcome(object, error);
    if (!error) write(pagesFetchedCounter_, pagesFetchedCounter() + 1);
    const bool goesOn = object && shouldFetchNextPages() && fetchNextPage(fetch.completion, *object);
    // An earlier object means that this query was a copy made for a later page, which nobody needs
    // any more. The first page's query is left for finish.
    if (earlier) invalidate(fetch.query);
    setExecutingQuery(originalQuery());
    if (goesOn) return;

    // Cancellation is tested twice because the query's own completion may cancel the ticket, and
    // then the call's completion must not run. The cleanup in finish happens either way.
    callbackQueue_->async([self = strong(this), completion = fetch.completion, object, error] {
        if (!self->isCancelled()) self->invokeQueryCompletions(object, error);
        if (!self->isCancelled()) self->invokeCompletion(completion, object, error);
        self->finish();
    });
}

static std::shared_ptr<PWXDQuery> nextRESTPageQuery(const PWXDQuery& query, const PWXDObject& result) {
    const bool isList =
        result.apiClass().isKindOf(PWXDCollectionObject::classTable) && result.apiClass().field(result.collectionItemsKey());
    return isList ? queryForNextPageToken(query, result) : nullptr;
}

// False tells handleParsedObject to deliver what it has. Each page is derived from the original
// query plus the token in the merged result, not from the previous page's copy.
bool PWXDServiceTicket::fetchNextPage(const Completion& completion, const PWXDObject& result) {
    const auto service = this->service();
    if (!service || pagesFetchedCounter() > lastPageCount) return false;
    const auto query = std::dynamic_pointer_cast<PWXDQuery>(originalQuery());
    const auto batch = std::dynamic_pointer_cast<PWXDBatchQuery>(originalQuery());
    const auto* batchResult = dynamic_cast<const PWXDBatchResult*>(&result);
    std::shared_ptr<PWXDQueryProtocol> page;
    {
        std::lock_guard guard(lock_);
        if (query) page = nextRESTPageQuery(*query, result);
        if (batch && batchResult) page = batch->withQueries(nextPagesOfMembers(*batch, *batchResult, nextRESTPageQuery));
    }
    auto next = page ? service->fetchFor(page, APIKey()) : std::nullopt;
    if (!next) return false;
    // The caller's completion travels from page to page, so it runs once, after the last.
    next->completion = completion;
    start(service, *next);
    // A ticket cancelled meanwhile reports false, so that the caller still queues finish.
    return !isCancelled();
}

// Calling back, on the callback queue

void PWXDServiceTicket::invokeQueryCompletions(const ObjectRef& object, const NSError& error) {
    const auto self = strong(this);
    if (const auto batch = std::dynamic_pointer_cast<PWXDBatchQuery>(originalQuery()))
        invokeBatchCompletionsWithTicket(self, *batch, dynamic_cast<PWXDBatchResult*>(object.get()), error, PWXDServiceErrorDomain);
    else if (const Completion own = std::static_pointer_cast<PWXDQuery>(originalQuery())->completionBlock())
        own(self, object, error);
}

void PWXDServiceTicket::invokeCompletion(const Completion& completion, const ObjectRef& object, const NSError& error) {
    if (completion) completion(strong(this), object, error);
    write(hasCalledCallback_, true);
}

// The original query is invalidated only here, since further pages are copied from it and its
// completion block is read just before.
void PWXDServiceTicket::finish() {
    releaseTicketCallbacks();
    endBackgroundTask();
    notifyStarting(false);
    invalidate(originalQuery());
}

// The canned object goes straight to the completions: it is neither merged nor followed by further
// pages. The test block may answer later and from another thread, as the work moves to the
// callback queue.
void PWXDServiceTicket::simulate(const Fetch& fetch, const TestBlock& testBlock) {
    testBlock(strong(this), [self = strong(this), fetch](const ObjectRef& object, const NSError& error) {
        self->callbackQueue_->async([self, fetch, object, error] {
            const PWXDUploadParameters* upload = fetch.query->uploadParameters();
            const bool isInBody = upload && upload->shouldUploadWithSingleRequest;
            self->simulateFetch(fetch.body.value_or(Data()), isInBody ? nullptr : upload, error);
            if (!error) {
                self->postOnMainThread(kPWXDServiceTicketParsingStartedNotification);
                self->postOnMainThread(kPWXDServiceTicketParsingStoppedNotification);
            }
            self->invokeQueryCompletions(object, error);
            self->invokeCompletion(fetch.completion, object, error);
            self->finish();
        });
    });
}

// What the application and its system hear

void PWXDServiceTicket::notifyStarting(bool isStarting) {
    std::lock_guard guard(lock_);
    // Only a change of state is posted: start, start, stop gives one Started and one Stopped, and
    // a stop without a start gives nothing.
    if (std::exchange(needsStopNotification_, isStarting) == isStarting) return;
    postOnMainThread(isStarting ? kPWXDServiceTicketStartedNotification : kPWXDServiceTicketStoppedNotification);
}

void PWXDServiceTicket::postOnMainThread(const char* name) {
    mainQueue()->async([self = strong(this), name] { NSNotificationCenter::defaultCenter().post(name, self); });
}

void PWXDServiceTicket::startBackgroundTask() {
    const auto query = executingQuery();
    // typeid on a reference to a polymorphic object yields the concrete class, so the task is
    // named after the actual kind of query.
    const PWXDQueryProtocol& named = *query;
    // Held weakly, so that a pending expiry does not keep the ticket alive.
    Job didExpire = weakly(this, [this] { endBackgroundTask(); });
    write(backgroundTask_,
          BVKSessionFetcher::fetcherUIApplication().beginBackgroundTask(Class(typeid(named)).name(), std::move(didExpire)));
}

void PWXDServiceTicket::endBackgroundTask() {
    std::unique_lock guard(lock_);
    // Cancelling, expiry, the next page and finish may all get here. Swapping the identifier out
    // under the lock lets only one of them end the task, and the lock is released before calling
    // the system.
    const auto task = std::exchange(backgroundTask_, UIApplication::UIBackgroundTaskInvalid);
    guard.unlock();
    if (task != UIApplication::UIBackgroundTaskInvalid) BVKSessionFetcher::fetcherUIApplication().endBackgroundTask(task);
}

}  // namespace dulm
