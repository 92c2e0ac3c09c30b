#pragma once
#include "fetcher/mime/gather_input_stream.h"
#include "platform/url/request.h"

namespace dulm {

/// Some bytes with a header of their own. Never changes.
class BVKMIMEDocumentPart : public NSObject {
public:
    BVKMIMEDocumentPart(HTTPHeaderFields headers, Data body);
    const HTTPHeaderFields headers;
    const Data headerData, body;  // the header as it stands in a document
    size_t length() const { return headerData.size() + body.size(); }
    bool containsBytes(std::string_view bytes) const;

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
};

/// Puts parts together into one multipart document, and takes such documents apart. The boundary between the parts is
/// chosen so that none of them contains it. Bodies are never copied.
class BVKMIMEDocument : public NSObject {
public:
    void addPartWithHeaders(HTTPHeaderFields headers, Data body);

    std::string boundary();
    /// Taken as it is: the caller answers for it that no part contains it.
    void setBoundary(std::string boundary) { boundary_ = std::move(boundary); }

    struct Generated {
        std::vector<Data> blocks;  // one behind the other they are the document
        size_t length = 0;
        std::string boundary;
    };
    Generated generateDataArray();
    std::shared_ptr<BVKGatherInputStream> generateInputStream(size_t& length, std::string& boundary);

    /// Makes the boundaries come out the same each time; 0 goes back to chance.
    void seedRandomWith(uint32_t seed);
    uint32_t random();
    std::string description() const override;

    using Parts = std::vector<std::shared_ptr<BVKMIMEDocumentPart>>;
    /// Empty when there are none between two boundaries. Bodies share the bytes, unless they lie in more than one block.
    static Parts MIMEPartsWithBoundary(std::string_view boundary, const std::vector<Data>& blocks);
    static Data dataWithHeaders(const HTTPHeaderFields& headers);
    static std::optional<HTTPHeaderFields> headersWithData(const Data& data);  // none when that isn't UTF-8

    struct Found {
        size_t offset;  // in all the bytes
        size_t block;   // where it begins
        friend bool operator==(const Found&, const Found&) = default;
    };
    /// Every place where the target stands, also across blocks. Places don't overlap.
    static std::vector<Found> searchData(const std::vector<Data>& blocks, std::string_view target);

private:
    Parts parts_;
    std::string boundary_;  // empty until somebody asks
    uint32_t randomSeed_ = 0;
};

}  // namespace dulm
