#pragma once
#include "api_client/rest/query.h"
#include "fetcher/mime/mime_document.h"

namespace dulm {

// A batch on the wire: a multipart document with one HTTP message for each member, there and back.

inline constexpr const char* PWXDServiceErrorDomain = "com.quemba.PWXDServiceDomain";
enum PWXDServiceError : int64_t {
    PWXDServiceErrorNoBatchResult = noBatchResultCode,
    PWXDServiceErrorBadBatchPart = -3001,     // with the details "body" and "contentID"
    PWXDServiceErrorBatchPartStatus = -3002,  // with the status text under "error"
};

/// Adds the member's request. False when its body can't be written.
bool addBatchRequestPart(BVKMIMEDocument& document, const PWXDQuery& member, const NSURL& partialURL);

struct PWXDBatchResponsePart {
    std::string contentID;   // the member's request ID; empty when the part names none
    int64_t statusCode = 0;  // -1: unreadable
    std::string statusString;
    HTTPHeaderFields headers;
    Value JSON;  // null for a success without a body
    NSError parseError;
};

/// None unless the type is "multipart/mixed" with a boundary.
std::optional<std::string> boundaryOfMultipartType(std::string_view contentType);
PWXDBatchResponsePart responsePartWithMIMEPart(const BVKMIMEDocumentPart& part);
std::shared_ptr<PWXDBatchResult> batchResultWithMIMEParts(const BVKMIMEDocument::Parts& parts, const ClassesByName& batchClassMap,
                                                          const PWXDObject::Resolver& resolver);

}  // namespace dulm
