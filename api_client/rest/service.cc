/*
 * Builds the HTTP request behind a query or a batch and hands it to a ticket to run. executeQuery
 * works on a copy: fetchFor turns it into a Fetch holding request, body and expected class, and a
 * ticket is then made and started with that. URLs grow in one direction, from path to parameters
 * to API key, and the batch code reuses the same steps with relative URLs for its parts. What
 * can't be addressed gives no Fetch and so no ticket, while a body that can't be made travels
 * inside the Fetch as an error.
 */
#include "api_client/rest/service.h"

#include "api_client/common/json_values.h"
#include "api_client/rest/uri_template.h"
#include "fetcher/session/waiting.h"

namespace dulm {

constexpr int restClientVersion = 3;
constexpr const char* restJSONType = "application/json; charset=utf-8";

PWXDService::PWXDService(ClassesByName kindStringToClassMap)
    : APIService(restClientVersion, Queue::serial("com.quemba.PWXDServiceParse")),
      resolver_(make<PWXDObjectClassResolver>(std::move(kindStringToClassMap))) {
    fetcherService()->setSessionDelegateQueue(Queue::serial("com.quemba.PWXDServiceFetcherDelegate"));
}

// Zero means unset and falls back to the virtual default. The setting is read once, so the value
// tested is the value returned even if another thread sets it meanwhile.
uint64_t PWXDService::serviceUploadChunkSize() const {
    const uint64_t size = read(uploadChunkSize_);
    return size ? size : defaultServiceUploadChunkSize();
}

// Executing

PWXDService::TicketRef PWXDService::executeQuery(const std::shared_ptr<PWXDQueryProtocol>& query, Completion completion) {
    if (!query) return nullptr;
    std::shared_ptr<PWXDQueryProtocol> copy;
    if (query->isBatchQuery()) {
        copy = static_cast<PWXDBatchQuery&>(*query).copy();
    } else {
        copy = static_cast<PWXDQuery&>(*query).copy();
        // Done on the copy, so the caller's query doesn't gain the parameter. Batches skip this
        // step, and their parts carry no such parameter.
        askForCompactJSON(static_cast<PWXDQuery&>(*copy));
    }
    // Must follow the copy, because invalidating strips the query of its completion block and
    // execution parameters. It comes before the fetch is built, so a query that gets no ticket is
    // spent as well.
    query->invalidateQuery();

    auto fetch = fetchFor(copy, APIKey());
    // The completion is dropped unheard here. A failed body doesn't end up here, as its Fetch
    // exists and carries the error.
    if (!fetch) return nullptr;
    fetch->completion = std::move(completion);
    const TicketRef ticket = makeTicket(copy->executionParameters());
    ticket->notifyStarting(true);
    ticket->start(strong(this), *fetch);
    return ticket;
}

// An override can supply its own ticket type, but must not return null: executeQuery uses the
// result unchecked.
PWXDService::TicketRef PWXDService::makeTicket(const PWXDServiceExecutionParameters& parameters) {
    return make<PWXDServiceTicket>(strong(this), parameters);
}

void PWXDService::askForCompactJSON(PWXDQuery& query) const {
    const auto names = prettyPrintQueryParameterNames();
    if (names.empty() || !query.downloadAsDataObjectType().empty()) return;
    // A query that sets any of the names has made its choice. With the names prettyPrint and pp, a
    // query's own pp=true keeps prettyPrint=false from being added.
    for (auto& name : names)
        if (query.additionalURLQueryParameters().contains(name)) return;
    query.setAdditionalURLQueryParameters(mergedOver(query.additionalURLQueryParameters(), {{names.front(), "false"}}));
}

// URLs

NSURL PWXDService::URLWithString(const std::string& url, const Dictionary& queryParameters) {
    const Value values = queryParameters;
    auto names = keysIgnoringCase(values);
    // The value has to be looked up before '+' joins the name. The mark makes an array repeat its
    // name: tags with "x y" and "z" becomes tags=x%20y&tags=z.
    for (auto& name : names)
        if (!isBareValue(values[name])) name += '+';
    // The names are checked first so that no empty "{?}" is expanded. Names alone don't guarantee
    // pairs, hence the second check below.
    const std::string pairs = names.empty() ? "" : PWXDURITemplate::expandTemplate("{?" + join(names, ",") + "}", values);
    if (url.empty() || pairs.empty()) return NSURL::fromString(url);
    // The expansion starts with its own '?', which substr(1) drops in favour of the right
    // separator: "/x?a=1" with b=2 becomes "/x?a=1&b=2".
    return NSURL::fromString(format("%@%c%@", url, url.find('?') == std::string::npos ? '?' : '&', pairs.substr(1)));
}

// Adding the key in a second pass puts it behind the sorted parameters, whatever its place in the
// alphabet.
static NSURL withAPIKey(const NSURL& url, const std::string& key) {
    return key.empty() ? url : PWXDService::URLWithString(url.absoluteString(), {{"key", key}});
}

std::string PWXDService::pathOfQuery(const PWXDQuery& query) const {
    const PWXDUploadParameters* upload = query.uploadParameters();
    std::string uploadPath;
    if (upload) {
        const bool isSimple = upload->shouldUploadWithSingleRequest;
        const std::string& own = isSimple ? query.simpleUploadPathURITemplateOverride() : query.resumableUploadPathURITemplateOverride();
        // An override replaces upload path, service path and the query's path together:
        // "media/{noteId}" gives media/n in place of simple/v1/notes/n.
        if (!own.empty()) return PWXDURITemplate::expandTemplate(own, query.JSON());
        uploadPath = isSimple ? simpleUploadPath() : resumableUploadPath();
    }
    return uploadPath + servicePath() + PWXDURITemplate::expandTemplate(query.pathURITemplate(), query.JSON());
}

static Dictionary URLParametersOfQuery(const PWXDQuery& query) {
    const Value json = query.JSON();
    Dictionary parameters = json.getIf<Dictionary>() ? *json.getIf<Dictionary>() : Dictionary();
    // These values are already in the path and would otherwise be sent twice.
    for (auto& name : query.pathParameterNames()) parameters.erase(name);
    const PWXDUploadParameters* upload = query.uploadParameters();
    if (upload && upload->shouldUploadWithSingleRequest) parameters["uploadType"] = upload->shouldSendUploadOnly ? "media" : "multipart";
    if (!query.downloadAsDataObjectType().empty()) parameters["alt"] = query.downloadAsDataObjectType();
    // Merged last, so a query's additional parameters can replace even uploadType and alt.
    return mergedOver(std::move(parameters), query.additionalURLQueryParameters());
}

NSURL PWXDService::URLFromQueryObject(const PWXDQuery& query, bool usePartialPaths, bool includeServiceURLQueryParams) const {
    const bool usesDownloadService = query.useMediaDownloadService() && !query.downloadAsDataObjectType().empty();
    const std::string url = (usePartialPaths ? "/" : rootURLString()) + (usesDownloadService ? "download/" : "") + pathOfQuery(query);
    // A batch puts the service's parameters on its own URL, so its parts ask for theirs without
    // them.
    const Dictionary serviceParameters = includeServiceURLQueryParams ? additionalURLQueryParameters() : Dictionary();
    return URLWithString(url, mergedOver(serviceParameters, URLParametersOfQuery(query)));
}

// Requests

PWXDService::Request PWXDService::requestForQuery(const PWXDQuery& query) const {
    const Request request = requestForURL(withAPIKey(URLFromQueryObject(query, false, true), APIKey()), "", query.httpMethod());
    addHeaders(*request, query.additionalHTTPHeaders());
    return request;
}

PWXDService::Request PWXDService::objectRequestForURL(const NSURL& url, const Body& body, const std::string& ETag,
                                                      const std::string& httpMethod, const HTTPHeaderFields& additionalHeaders) const {
    const Request request = requestForURL(url, ETag, httpMethod);
    setContentHeaders(*request, "application/json", body.contentType);
    // Reading bytes unchecked relies on bodyOfQuery, which sets statesLength only for bodies that
    // it has filled.
    if (body.statesLength) request->setValue(std::to_string(body.bytes->size()), "Content-Length");
    addHeaders(*request, additionalHeaders);
    return request;
}

static Data bytesOfDocument(BVKMIMEDocument& document) {
    std::string bytes;
    for (auto& block : document.generateDataArray().blocks) bytes += block.view();
    return Data(std::move(bytes));
}

// Gives one of three bodies: the JSON alone, the media alone, or both as multipart/related. The
// JSON content type stays even when there is no object, so a plain GET carries it too.
Result<PWXDService::Body> PWXDService::bodyOfQuery(const PWXDQuery& query) const {
    const PWXDUploadParameters* upload = query.uploadParameters();
    Body json{restJSONType};
    if (query.bodyObject() && !(upload && upload->shouldSendUploadOnly)) {
        const auto written = bodyOfObject(*query.bodyObject(), dataWrapperRequired());
        if (!written) return written.error();
        json.bytes = *written;
    }
    // A resumable upload leaves here with just its JSON, and its media isn't read at this point.
    if (!upload || !upload->shouldUploadWithSingleRequest) return json;

    const auto media = upload->bytes();
    if (!media) return media.error();
    if (upload->shouldSendUploadOnly) return Body{upload->MIMEType, *media, true};
    const auto document = make<BVKMIMEDocument>();
    // The JSON part is written even without an object, as "{}", so that the media stays the second
    // part.
    document->addPartWithHeaders({{"Content-Type", json.contentType}}, json.bytes.value_or(Data(std::string("{}"))));
    document->addPartWithHeaders({{"Content-Type", upload->MIMEType}}, *media);
    return Body{format("multipart/related; boundary=%@", document->boundary()), bytesOfDocument(*document), true};
}

std::optional<PWXDService::Fetch> PWXDService::fetchFor(const std::shared_ptr<PWXDQueryProtocol>& query, const std::string& key) const {
    auto fetch = query->isBatchQuery() ? fetchForBatch(static_cast<PWXDBatchQuery&>(*query), key)  //
                                       : fetchForQuery(static_cast<PWXDQuery&>(*query), key);
    if (fetch) fetch->query = query;
    return fetch;
}

std::optional<PWXDService::Fetch> PWXDService::fetchForQuery(const PWXDQuery& query, const std::string& key) const {
    const NSURL url = withAPIKey(URLFromQueryObject(query, false, true), key);
    if (!url) return std::nullopt;
    const auto body = bodyOfQuery(query);
    // Returned as a Fetch, not as none, so the caller gets a ticket and hears the error through
    // the completion.
    if (!body) return Fetch{.bodyError = body.error()};
    // The ETag comes from the object being sent: an etag of "7" in the body object goes out as
    // If-Match: 7.
    const std::string ETag = query.bodyObject() ? ETagOf(*query.bodyObject()) : "";
    return Fetch{.request = objectRequestForURL(url, *body, ETag, query.httpMethod(), query.additionalHTTPHeaders()),
                 .body = body->bytes,
                 .bodyObject = query.bodyObject(),
                 .objectClass = query.expectedObjectClass(),
                 .isDownload = !query.downloadAsDataObjectType().empty()};
}

std::optional<PWXDService::Fetch> PWXDService::fetchForBatch(PWXDBatchQuery& batch, const std::string& key) const {
    const Dictionary parameters = mergedOver(additionalURLQueryParameters(), batch.additionalURLQueryParameters());
    const NSURL url = withAPIKey(URLWithString(rootURLString() + batchPath(), parameters), key);
    if (!url || !batch.canBeSent()) return std::nullopt;
    const auto document = make<BVKMIMEDocument>();
    for (auto& member : batch.queries()) {
        const NSURL partialURL = URLFromQueryObject(*member, true, false);
        // One member that can't be written gives up the whole batch, so no batch goes out with a
        // part left out.
        if (!partialURL || !addBatchRequestPart(*document, *member, partialURL)) return std::nullopt;
    }
    // The boundary in the header has to be the one the document puts between its parts, so both
    // come from the document.
    batch.setBoundary(document->boundary());
    const Body body{format("multipart/mixed; boundary=%@", batch.boundary()), bytesOfDocument(*document)};
    return Fetch{.request = objectRequestForURL(url, body, "", "POST", batch.additionalHTTPHeaders()),
                 .body = body.bytes,
                 .objectClass = &PWXDBatchResult::classTable,
                 .batchClassMap = batch.batchClassMap()};
}

// For tests

std::shared_ptr<PWXDService> PWXDService::mockServiceWithFakedObject(ObjectRef object, NSError error) {
    const auto service = make<PWXDService>();
    service->setRootURLString(mockServiceURL);
    // The block answers each call with the same object and error. The root URL above is still
    // needed, since executeQuery builds the URL before there is a ticket to answer.
    service->setTestBlock([object, error](auto&, const TestResponse& response) { response(object, error); });
    return service;
}

bool PWXDService::waitForTicket(const TicketRef& ticket, double seconds) {
    return ticket && waitUntil([&] { return ticket->hasCalledCallback(); }, seconds, true);
}

}  // namespace dulm
