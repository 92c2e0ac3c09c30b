/*
 * Takes one JSON-RPC or REST call from request to completion. start builds the request and begins
 * the fetch, didFetch hands the reply to the parse queue if there is one, and parse turns it into
 * an object or an error. handleParsedObject then merges that object with the earlier pages and
 * either starts the next fetch or calls back. A test block replaces fetching, parsing and paging
 * with an answer of its own. Cancellation is checked again after each hop between queues, because
 * a ticket can be cancelled while a job waits.
 */
#include "api_client/jsonrpc/ticket.h"

#include "api_client/common/json_values.h"
#include "api_client/jsonrpc/service.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/json.h"
#include "platform/system/notification_center.h"

namespace dulm {

// The surrogates and both blocks are taken over when the ticket is made, so setting others on the
// ticket changes this call alone.
PWXServiceTicket::PWXServiceTicket(const std::shared_ptr<PWXService>& service) : TicketOf(service), surrogates_(service->surrogates()) {
    setRetryBlock(service->retryBlock());
    setUploadProgressBlock(service->uploadProgressBlock());
}

std::shared_ptr<PWXService> PWXServiceTicket::service() const { return std::static_pointer_cast<PWXService>(read(service_)); }

std::shared_ptr<PWXQuery> PWXServiceTicket::queryForRequestID(std::string_view requestID) const {
    // Gives null for a single query as well as for an unknown ID, since only a batch has members
    // to search.
    const auto batch = std::dynamic_pointer_cast<PWXBatchQuery>(executingQuery());
    return batch ? batch->queryForRequestID(requestID) : nullptr;
}

void PWXServiceTicket::setProperty(const Value& value, const std::string& key) {
    std::lock_guard guard(lock_);
    setPropertyIn(ticketProperties_, value, key);
}

void PWXServiceTicket::cancelTicket() {
    // Releasing the callbacks may drop the last outside reference to this ticket, so one is held
    // until the method ends.
    const auto alive = strong(this);
    stopFetch();
    releaseTicketCallbacks();
    if (const auto query = executingQuery()) query->executionDidStop();
    setExecutingQuery(originalQuery());
}

// Fetching

void PWXServiceTicket::start(PWXService& service, const Fetch& fetch) {
    write(isREST_, fetch.isREST);
    write(postedObject_, fetch.bodyObject);
    setExecutingQuery(fetch.query);
    const auto original = originalQuery();
    // The query's own test block goes before the service's. With either, no request is built and
    // no fetcher begins.
    if (const TestBlock canned = original && original->testBlock() ? original->testBlock() : service.testBlock())
        return simulate(service, fetch, canned);

    const auto request = service.objectRequestForURL(fetch.url, fetch.bodyObject.get(), fetch.ETag, fetch.httpMethod, fetch.isREST,
                                                     fetch.query ? fetch.query->additionalHTTPHeaders() : HTTPHeaderFields());
    const PWXUploadParameters* upload = fetch.query ? fetch.query->uploadParameters() : nullptr;
    // The header has to be on the request before a fetcher is made from it below.
    if (upload && !upload->slug.empty()) request->setValue(upload->slug, "Slug");
    const Fetcher fetcher = upload ? uploadFetcherWithRequest(request, service.fetcherService(), *upload, service.serviceUploadChunkSize())
                                   : service.fetcherService()->fetcherWithRequest(request);
    // A fetch that may not authorize gets a null authorizer, even if the ticket has one.
    fetcher->setAuthorizer(fetch.mayAuthorize ? authorizer() : nullptr);
    // The counter holds the pages before this one: at 0 the comment stays as it is, at 1 it ends
    // in "(page 2)".
    const uint64_t page = pagesFetchedCounter() + 1;
    if (!fetch.comment.empty()) fetcher->setComment(page > 1 ? format("%@ (page %lu)", fetch.comment, page) : fetch.comment);
    fetcher->setBodyData(fetch.body);
    // The fetch is captured by value, as fetchNextPage passes a local that is gone once it
    // returns.
    beginFetch(fetcher, [this, fetch](const FetchedReply& reply) { didFetch(fetch, reply); });
}

void PWXServiceTicket::askWhetherToRetry(bool suggested, const NSError& error, const std::function<void(bool)>& response) {
    // A retry block has the last word and sees the suggestion only as an argument; without one the
    // suggestion is the answer.
    const RetryBlock block = retryBlock();
    response(block ? block(strong(this), suggested, error) : suggested);
}

void PWXServiceTicket::didSendBytes(uint64_t delivered, uint64_t total) {
    if (const auto block = uploadProgressBlock()) block(strong(this), delivered, total);
}

// The reply

static NSError errorInRPCReply(const Value& reply) { return PWXObject::objectWithJSON<PWXErrorObject>(reply["error"])->foundationError(); }

/// Posts a job to where the service's callbacks belong: to its delegate queue, else to where this was called.
static std::function<void(Job)> wayBackToCallbacks(const PWXService& service) {
    // Has to be called before the job moves to the parse queue, or "current" would mean the parse
    // queue. On the main thread without a delegate queue, the run loop is used so that callbacks
    // run only in the modes the service names.
    if (!service.delegateQueue() && isMainThread())
        return [&loop = RunLoop::current(), mode = service.runLoopModes()](Job job) { loop.perform(std::move(job), mode); };
    return [queue = service.delegateQueue() ? service.delegateQueue() : Queue::current()](Job job) { queue->async(std::move(job)); };
}

void PWXServiceTicket::didFetch(const Fetch& fetch, const FetchedReply& reply) {
    // The jobs below capture this reference, which keeps the ticket alive while they wait in a
    // queue.
    const auto self = strong(this);
    const auto service = this->service();
    if (!service) return;
    // With an error or an empty body there is nothing to parse, so no parsing notification is
    // posted and the completion gets a null object.
    if (reply.error || reply.body.empty()) {
        Job handle = [self, completion = fetch.completion, error = reply.explainedError(errorInRPCReply)] {
            self->handleParsedObject(completion, {nullptr, error});
        };
        if (const QueueRef queue = service->delegateQueue()) return queue->async(std::move(handle));
        return handle();
    }

    NSNotificationCenter::defaultCenter().post(kPWXServiceTicketParsingStartedNotification, self);
    // Whatever the job needs from the service is read now, so that the job itself doesn't touch
    // the service on the parse queue.
    Job parse = [self, fetch, reply, isWrapped = service->isRESTDataWrapperRequired(), goBack = wayBackToCallbacks(*service)] {
        if (self->isCancelled()) return;
        // The parse runs while this capture is initialized, hence still on the parse queue; only
        // its result travels to the callbacks. A failure caught by resultOf becomes the error,
        // with a null object.
        goBack([self, completion = fetch.completion, parsed = resultOf([&] { return self->parse(fetch, reply, isWrapped); })] {
            if (self->isCancelled()) return;
            NSNotificationCenter::defaultCenter().post(kPWXServiceTicketParsingStoppedNotification, self);
            self->handleParsedObject(completion, parsed ? *parsed : Parsed{nullptr, parsed.error()});
        });
    };
    if (const QueueRef queue = service->parseQueue()) return queue->async(std::move(parse));
    parse();
}

PWXServiceTicket::Parsed PWXServiceTicket::parse(const Fetch& fetch, const FetchedReply& reply, bool isWrapped) const {
    if (!reply.isJSON()) return {};
    auto json = valueFromJsonData(reply.body);
    if (!json) return {nullptr, json.error()};
    // An error counts only if there is no result: a reply with both is handled as a success.
    if (!fetch.isREST && (*json)["result"].isNull() && !(*json)["error"].isNull()) return {nullptr, errorInRPCReply(*json)};

    // The whole body is the result for unwrapped REST and for an RPC batch, which is an array of
    // answers. Otherwise it sits in a member, and a reply without that member, such as
    // {"id":"pwx_1"}, gives neither object nor error.
    const bool isWhole = fetch.isREST ? !isWrapped : fetch.batchClassMap.has_value();
    auto result = isWhole ? std::optional(std::move(*json)) : takeMember(*json, fetch.isREST ? "data" : "result");
    if (!result) return {};
    if (fetch.batchClassMap && !result->getIf<Array>()) result = Value();  // no "kind" may make it anything else
    const auto object = PWXObject::objectForJSON(std::move(*result), fetch.objectClass, surrogates());
    const auto batchResult = std::dynamic_pointer_cast<PWXBatchResult>(object);
    if (batchResult) batchResult->createItemsWithClassMap(fetch.batchClassMap.value_or(ClassesByName()));
    return {object, {}};
}

// Pages

static std::shared_ptr<PWXObject> mergedRPCPages(const std::shared_ptr<PWXObject>& newer, const std::shared_ptr<PWXObject>& older) {
    // A batch collects into the older result, merging member by member with this same function, so
    // a page that failed leaves the earlier ones in place.
    if (const auto batch = std::dynamic_pointer_cast<PWXBatchResult>(older)) {
        if (const auto page = std::dynamic_pointer_cast<PWXBatchResult>(newer)) batch->addPage(*page, mergedRPCPages);
        return batch;
    }
    // A list collects into the newer result, which thereby keeps its own next-page token: [a, b]
    // followed by [c] becomes the newer object with [a, b, c]. If the newer page is null, so is
    // the outcome.
    if (newer && older) newer->prependItems(*older);
    return newer;
}

static std::shared_ptr<PWXQuery> nextRPCPageQuery(const PWXQuery& query, const PWXObject& result) {
    if (!result.apiClass().field("items")) return nullptr;
    // A token is preferred to an index. With only a "nextStartIndex" of 26, the copy asks for
    // startIndex 26; with neither, this was the last page.
    if (auto byToken = queryForNextPageToken(query, result)) return byToken;
    const Value index = result.valueForKey("nextStartIndex");
    return index.isNull() ? nullptr : copyWithParameter(query, "startIndex", index);
}

bool PWXServiceTicket::fetchNextPage(const Completion& completion, const PWXObject& result) {
    const auto service = this->service();
    // Ends the paging even if a server hands out tokens forever; the caller then finishes with
    // what has been merged so far.
    if (!service || pagesFetchedCounter() > lastPageCount) return false;
    // Each page's query is derived from the original one, not from the page before.
    const auto query = std::dynamic_pointer_cast<PWXQuery>(originalQuery());
    const auto batch = std::dynamic_pointer_cast<PWXBatchQuery>(originalQuery());
    const auto* batchResult = dynamic_cast<const PWXBatchResult*>(&result);
    std::optional<Fetch> next;
    if (const auto page = query ? nextRPCPageQuery(*query, result) : nullptr) next = service->fetchForQuery(page);
    if (batch && batchResult) next = service->fetchForBatch(batch->withQueries(nextPagesOfMembers(*batch, *batchResult, nextRPCPageQuery)));
    if (!next) return false;
    next->completion = completion;
    // Must precede start, which reads the counter for the page number in the comment.
    write(pagesFetchedCounter_, pagesFetchedCounter() + 1);
    start(*service, *next);
    return true;
}

// Calling back

void PWXServiceTicket::handleParsedObject(const Completion& completion, Parsed parsed) {
    if (isCancelled()) return;
    // Looks at the new page alone: after a failed page a batch still has a merged object, but
    // mustn't go on fetching.
    const bool isPage = parsed.object && shouldFetchNextPages();
    const ObjectRef object = shouldFetchNextPages() ? mergedRPCPages(parsed.object, fetchedObject()) : parsed.object;
    // Stored before the next fetch begins, because the next page is merged with fetchedObject().
    setOutcome(object, parsed.error);
    // isPage guarantees that object isn't null here, as merging a page that exists yields an
    // object.
    const bool goesOn = isPage && fetchNextPage(completion, *object);
    setExecutingQuery(originalQuery());
    if (goesOn) return;

    invokeQueryCompletions(object, parsed.error);
    if (const auto query = originalQuery()) query->executionDidStop();
    // A query's own completion may have cancelled the ticket, and then the ticket's completion
    // mustn't run.
    if (isCancelled()) return;
    if (completion) completion(strong(this), object, parsed.error);
    write(hasCalledCallback_, true);
    // A callback that captured the ticket would otherwise keep it alive in a cycle.
    releaseTicketCallbacks();
}

void PWXServiceTicket::invokeQueryCompletions(const ObjectRef& object, const NSError& error) {
    // The cast gives null when the batch as a whole failed, and the members' completions then have
    // just the error to go by.
    if (const auto batch = std::dynamic_pointer_cast<PWXBatchQuery>(originalQuery()))
        return invokeBatchCompletionsWithTicket(strong(this), *batch, dynamic_cast<PWXBatchResult*>(object.get()), error,
                                                PWXServiceErrorDomain);
    const auto query = std::dynamic_pointer_cast<PWXQuery>(originalQuery());
    if (const Completion own = query ? query->completionBlock() : nullptr) own(strong(this), object, error);
}

void PWXServiceTicket::simulate(PWXService& service, const Fetch& fetch, const TestBlock& testBlock) {
    // Answers are always posted, so a test block that answers at once still doesn't call back from
    // within start.
    const QueueRef queue = service.delegateQueue() ? service.delegateQueue() : mainQueue();
    testBlock(strong(this), [self = strong(this), fetch, queue](const ObjectRef& object, const NSError& error) {
        queue->async([self, fetch, object, error] {
            if (self->isCancelled()) return;
            self->simulateFetch(fetch.body.value_or(Data()), fetch.query ? fetch.query->uploadParameters() : nullptr, error);
            self->invokeQueryCompletions(object, error);
            // As with a real reply, the query's completion may have cancelled the ticket.
            if (self->isCancelled()) return;
            if (fetch.completion) fetch.completion(self, object, error);
            self->write(self->hasCalledCallback_, true);
            if (fetch.query) fetch.query->executionDidStop();
            self->releaseTicketCallbacks();
        });
    });
}

}  // namespace dulm
