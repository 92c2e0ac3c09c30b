/*
 * Writes the queries of a batch as parts of a multipart document, and turns the parts of the reply
 * back into a batch result. Each part carries a whole HTTP message, so a reply part is split into
 * status line, headers and JSON body before it is judged. The Content-ID ties the two directions
 * together: a request goes out with the query's request ID, and the answer is filed under that ID.
 * A part that fails becomes an error object under its own ID, and the loop goes on with the
 * others.
 */
#include "api_client/rest/batch_parts.h"

#include "api_client/common/json_values.h"
#include "foundation/logging/log.h"
#include "platform/storage/json.h"
#include "platform/text/scanner.h"

namespace dulm {

// Stripped from the reply's Content-ID, so that "response-pwxd_7" is filed under "pwxd_7", the ID
// that the request had.
constexpr std::string_view responseIDPrefix = "response-", endOfHTTPHead = "\r\n\r\n";

bool addBatchRequestPart(BVKMIMEDocument& document, const PWXDQuery& member, const NSURL& partialURL) {
    const Value json = member.bodyObject() ? member.bodyObject()->JSON() : Value();
    // A query without a body object, or with null JSON, isn't a failure: it gets an empty body and
    // a Content-Length of 0.
    const auto body = json.isNull() ? Result<std::string>(std::string()) : jsonFromValue(json);
    // Leaves before anything is added, so the document is unchanged when the body can't be
    // written.
    if (!body) return false;
    HTTPHeaderFields headers = member.additionalHTTPHeaders();
    headers.set("Content-Type", "application/json");
    headers.set("Content-Length", std::to_string(body->size()));
    const std::string requestLine =
        format("%@ %@\r\n", member.httpMethod().empty() ? "GET" : member.httpMethod(), partialURL.absoluteString());
    document.addPartWithHeaders(
        {{"Content-ID", member.requestID()}, {"Content-Transfer-Encoding", "binary"}, {"Content-Type", "application/http"}},
        Data(requestLine + BVKMIMEDocument::dataWithHeaders(headers).string() + *body));
    return true;
}

// Reading the reply

std::optional<std::string> boundaryOfMultipartType(std::string_view contentType) {
    // "multipart/mixed; boundary=abc" gives "abc": all that follows the equals sign, up to the end
    // of the line, is the boundary.
    NSScanner scanner{std::string(contentType)};
    if (!scanner.scanString("multipart/mixed; boundary=")) return std::nullopt;
    return scanner.scanUpToCharactersFromSet(NSCharacterSet::newlineCharacterSet());
}

// From "HTTP/1.1 404 Not Found" the first scan passes over "HTTP/1.1", the number gives 404 and
// the rest of the line gives "Not Found".
static void readResponseHead(const Data& head, PWXDBatchResponsePart& part) {
    const size_t lineEnd = head.view().find("\r\n");
    NSScanner statusLine(isValidUtf8(head.view()) ? head.subdata(0, lineEnd).string() : "");
    statusLine.scanUpToCharactersFromSet(NSCharacterSet::whitespaceAndNewlineCharacterSet());  // the protocol
    const auto status = statusLine.scanInt();
    part.statusCode = status.value_or(-1);
    part.statusString = status ? statusLine.scanUpToCharactersFromSet(NSCharacterSet::newlineCharacterSet()).value_or("") : "???";
    // The headers begin behind the two characters of the line end. A head that is only a status
    // line has no line end, as the blank line was cut off with it, and leaves the headers empty.
    if (lineEnd != std::string_view::npos)
        part.headers = BVKMIMEDocument::headersWithData(head.subdata(lineEnd + 2)).value_or(HTTPHeaderFields());
}

/// Fills in all but the ID. The error still lacks its details.
static Result<> readResponse(const Data& message, PWXDBatchResponsePart& part) {
    const NSError badPart(PWXDServiceErrorDomain, PWXDServiceErrorBadBatchPart);
    const size_t headEnd = message.view().find(endOfHTTPHead);
    if (headEnd == std::string_view::npos) return badPart;
    // Read before the body, because the test for an empty body needs the status, and so that
    // status and headers are kept when the JSON can't be parsed.
    readResponseHead(message.subdata(0, headEnd), part);
    const Data body = message.subdata(headEnd + endOfHTTPHead.size());
    // A body of nothing but line ends counts as empty. That is fine for 204, since 204 / 100 is 2,
    // but an empty 304 or 404 is a bad part.
    if (body.view().find_first_not_of("\r\n") == std::string_view::npos) return part.statusCode / 100 == 2 ? Result<>() : badPart;
    auto json = valueFromJsonData(body);
    if (!json) return json.error();
    part.JSON = std::move(*json);
    return {};
}

PWXDBatchResponsePart responsePartWithMIMEPart(const BVKMIMEDocumentPart& mimePart) {
    PWXDBatchResponsePart part{.contentID = mimePart.headers.value("Content-ID").value_or("")};
    if (part.contentID.starts_with(responseIDPrefix)) part.contentID.erase(0, responseIDPrefix.size());
    if (const auto read = readResponse(mimePart.body, part); !read) {
        // Domain and code of the error stay as they were; the raw body and the ID are added here,
        // where both are known.
        const Dictionary details{{"body", mimePart.body}, {"contentID", part.contentID}};
        part.parseError = NSError(read.error().domain(), read.error().code(), mergedOver(read.error().userInfo(), details));
    }
    return part;
}

// The order decides which cause is reported: a part that couldn't be read, then an "error" member
// sent by the server, whatever the status, and last the status alone. A 404 whose JSON has no
// "error" thus fails with "Not Found" as its detail.
static std::shared_ptr<PWXDErrorObject> failureOfPart(const PWXDBatchResponsePart& part) {
    if (part.parseError) return PWXDErrorObject::objectWithFoundationError(part.parseError);
    if (!part.JSON["error"].isNull()) return PWXDObject::objectWithJSON<PWXDErrorObject>(part.JSON["error"]);
    if (part.statusCode >= 200 && part.statusCode <= 399) return nullptr;
    const Dictionary details{{"error", part.statusString.empty() ? "<unknown>" : part.statusString}};
    return PWXDErrorObject::objectWithFoundationError(NSError(PWXDServiceErrorDomain, PWXDServiceErrorBatchPartStatus, details));
}

std::shared_ptr<PWXDBatchResult> batchResultWithMIMEParts(const BVKMIMEDocument::Parts& parts, const ClassesByName& batchClassMap,
                                                          const PWXDObject::Resolver& resolver) {
    auto result =
        std::dynamic_pointer_cast<PWXDBatchResult>(PWXDObject::emptyObjectForJSON(Dictionary(), &PWXDBatchResult::classTable, resolver));
    // The resolver may choose a class that isn't a batch result; the cast then gives null, and a
    // plain result takes its place.
    if (!result) result = make<PWXDBatchResult>();
    for (auto& mimePart : parts) {
        PWXDBatchResponsePart part = responsePartWithMIMEPart(*mimePart);
        // Without an ID the part can't be matched to a query, so it is logged and left out of the
        // result.
        if (part.contentID.empty()) {
            logError("Skipping a part without an ID in a batch reply #api");
        } else if (const auto failure = failureOfPart(part)) {
            result->setFailure(failure, part.contentID);
        } else {
            // Must be read before the JSON is moved away below. A success without a body gets no
            // expected class, so that objectForJSON gives null for it and not an empty object of
            // that class.
            const bool isExpected = !part.JSON.isNull() && batchClassMap.contains(part.contentID);
            const APIClass* expected = isExpected ? batchClassMap.at(part.contentID) : nullptr;
            result->setSuccess(PWXDObject::objectForJSON(std::move(part.JSON), expected, resolver), part.contentID);
        }
    }
    return result;
}

}  // namespace dulm
