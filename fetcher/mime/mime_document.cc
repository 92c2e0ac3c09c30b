/*
 * Writes parts as a multipart document and cuts such documents up again, both over lists of blocks
 * rather than one joined string. Writing asks for the boundary first, since it depends on the
 * parts added so far, then lays out boundary, header and body as separate blocks. Taking apart
 * works the other way: searchData finds the boundaries, also those split between blocks, and what
 * lies between two neighbours becomes a part, with bytesAt fetching the bytes.
 */
#include "fetcher/mime/mime_document.h"

#include "platform/base/format.h"
#include "platform/dispatch/process.h"
#include "platform/text/scanner.h"

namespace dulm {

constexpr const char* baseBoundary = "END_OF_PART";
constexpr int mostBoundaryTests = 10;

// Parts

BVKMIMEDocumentPart::BVKMIMEDocumentPart(HTTPHeaderFields fields, Data content)
    : headers(std::move(fields)), headerData(BVKMIMEDocument::dataWithHeaders(headers)), body(std::move(content)) {}

bool BVKMIMEDocumentPart::containsBytes(std::string_view bytes) const {
    return headerData.view().find(bytes) != std::string_view::npos || body.view().find(bytes) != std::string_view::npos;
}

bool BVKMIMEDocumentPart::isEqual(const NSObject& other) const {
    auto* part = dynamic_cast<const BVKMIMEDocumentPart*>(&other);
    return part && (part == this || (part->body == body && part->headers == headers));
}

size_t BVKMIMEDocumentPart::hash() const { return std::hash<Data>()(body) | std::hash<Data>()(headerData); }

std::string BVKMIMEDocumentPart::description() const {
    return format("%@ %p (headers %tu keys, body %tu bytes)", isa(), static_cast<const void*>(this), headers.size(), body.size());
}

// Making a document

void BVKMIMEDocument::addPartWithHeaders(HTTPHeaderFields headers, Data body) {
    parts_.push_back(make<BVKMIMEDocumentPart>(std::move(headers), std::move(body)));
    // The new part may contain the boundary chosen before, so it is chosen anew when next asked
    // for; one given through setBoundary goes as well.
    boundary_.clear();
}

void BVKMIMEDocument::seedRandomWith(uint32_t seed) {
    randomSeed_ = seed;
    boundary_.clear();
}

// With a seed it just counts up: seed 1 gives 1, 2, 3, which is what makes boundaries repeatable.
uint32_t BVKMIMEDocument::random() { return randomSeed_ ? randomSeed_++ : uint32_t(randomBits()); }

std::string BVKMIMEDocument::boundary() {
    if (!boundary_.empty()) return boundary_;
    std::string candidate = baseBoundary;
    // The plain name is tested first, then nine with a random suffix. The one made in the last
    // round is not tested, but it uses up a number: with seed 1 the fallback gets 11 and 12.
    for (int test = 0; test < mostBoundaryTests; ++test) {
        if (std::none_of(parts_.begin(), parts_.end(), [&](auto& part) { return part->containsBytes(candidate); }))
            return boundary_ = candidate;
        candidate = format("%@_%08x", baseBoundary, random());
    }
    // Drawn in separate statements because C++ leaves the order of arguments open, and seeded
    // numbers must come in a fixed order.
    const uint32_t first = random(), second = random();
    return boundary_ = format("%08x_walprin_%08x", first, second);
}

BVKMIMEDocument::Generated BVKMIMEDocument::generateDataArray() {
    Generated document{.boundary = boundary()};
    auto add = [&](const Data& block) {
        document.blocks.push_back(block);
        document.length += block.size();
    };
    // The line break before the dashes belongs to the boundary, not to the body ahead of it, so
    // bodies come back unchanged.
    const Data opening(format("\r\n--%@\r\n", document.boundary));
    for (auto& part : parts_) {
        add(opening);
        add(part->headerData);
        add(part->body);
    }
    add(Data(format("\r\n--%@--\r\n", document.boundary)));
    return document;
}

std::shared_ptr<BVKGatherInputStream> BVKMIMEDocument::generateInputStream(size_t& length, std::string& boundary) {
    Generated document = generateDataArray();
    length = document.length;
    boundary = document.boundary;
    return make<BVKGatherInputStream>(std::move(document.blocks));
}

std::string BVKMIMEDocument::description() const {
    return format("%@ %p (%tu parts)", isa(), static_cast<const void*>(this), parts_.size());
}

// Headers

Data BVKMIMEDocument::dataWithHeaders(const HTTPHeaderFields& headers) {
    std::string text;
    for (auto& [name, value] : headers) text += name + ": " + value + "\r\n";
    return Data(text + "\r\n");
}

/// A field without a value takes the next line for it.
std::optional<HTTPHeaderFields> BVKMIMEDocument::headersWithData(const Data& data) {
    const auto text = textFromUtf8(data.view());
    if (!text) return {};
    HTTPHeaderFields headers;
    NSScanner scanner(*text);
    while (const auto name = scanner.scanUpToString(":")) {
        if (!scanner.scanString(":")) break;
        const auto value = scanner.scanUpToCharactersFromSet(NSCharacterSet::newlineCharacterSet());
        if (!value) break;
        headers.set(*name, value);
    }
    return headers;
}

// Taking a document apart

/// The bytes from there on, out of as many blocks as it takes; shared when one block has them all.
static Data bytesAt(const std::vector<Data>& blocks, size_t block, size_t offset, size_t count) {
    for (; block < blocks.size() && offset >= blocks[block].size(); ++block) offset -= blocks[block].size();
    if (block == blocks.size()) return {};
    const Data first = blocks[block].subdata(offset, count);
    if (first.size() == count) return first;
    std::string joined = first.string();
    while (joined.size() < count && ++block < blocks.size()) joined += blocks[block].view().substr(0, count - joined.size());
    return Data(std::move(joined));
}

std::vector<BVKMIMEDocument::Found> BVKMIMEDocument::searchData(const std::vector<Data>& blocks, std::string_view target) {
    std::vector<Found> found;
    if (target.empty()) return found;
    size_t start = 0, next = 0;  // of the block; of where the next place may begin
    for (size_t i = 0; i < blocks.size(); start += blocks[i++].size()) {
        const std::string_view block = blocks[i].view();
        const size_t end = start + block.size();
        for (size_t at; next < end && (at = block.find(target, std::max(next, start) - start)) != std::string_view::npos;) {
            found.push_back({start + at, i});
            next = start + at + target.size();
        }
        // A target that begins before the last target.size() - 1 bytes would have ended in this
        // block and been found above. What is left is the tail, without bytes that belong to a
        // place already found.
        const size_t tail = std::max({next, start, end - std::min(end, target.size() - 1)});  // one may begin here and end behind
        if (tail >= end || i + 1 == blocks.size()) continue;
        // Just enough bytes for a target that begins on the block's last byte. For "abc" in "xxa",
        // "b", "", "cxabc" the tail starts at 1, the four bytes "xabc" are joined, and the place
        // is 1 + 1 = 2.
        const Data across = bytesAt(blocks, i, tail - start, end - tail + target.size() - 1);
        // It must begin in this block, else the next one finds it; npos fails the same test. One
        // look is enough, as such a place ends behind the block.
        if (const size_t at = across.view().find(target); at < end - tail) {
            found.push_back({tail + at, i});
            next = tail + at + target.size();
        }
    }
    return found;
}

BVKMIMEDocument::Parts BVKMIMEDocument::MIMEPartsWithBoundary(std::string_view boundary, const std::vector<Data>& blocks) {
    constexpr size_t lineEnd = 2, aroundPart = 6;  // CR LF behind a boundary; these, and CR LF and "--" before the next
    const auto boundaries = searchData(blocks, boundary);
    Parts parts;
    size_t block = 0, blockStart = 0;
    for (size_t i = 0; i + 1 < boundaries.size(); ++i) {
        // Places don't overlap, so this can't go below zero. Behind a boundary come CR LF, the
        // part, CR LF and two dashes: 18 bytes between leave a part of 12.
        const size_t between = boundaries[i + 1].offset - boundaries[i].offset - boundary.size();
        // A part has at least the empty line that ends its header, hence the two bytes more.
        if (between < aroundPart + lineEnd) continue;
        for (; block < boundaries[i].block; ++block) blockStart += blocks[block].size();
        const size_t offset = boundaries[i].offset - blockStart + boundary.size() + lineEnd;
        const Data part = bytesAt(blocks, block, offset, between - aroundPart);
        const size_t headerEnd = part.view().find("\r\n\r\n");
        // A line break right at the start means an empty header. It is asked first, because a
        // blank line further on would then belong to the body.
        if (part.view().starts_with("\r\n"))
            parts.push_back(make<BVKMIMEDocumentPart>(HTTPHeaderFields(), part.subdata(lineEnd)));
        else if (headerEnd == std::string_view::npos)
            parts.push_back(make<BVKMIMEDocumentPart>(HTTPHeaderFields(), Data()));
        else
            parts.push_back(make<BVKMIMEDocumentPart>(headersWithData(part.subdata(0, headerEnd)).value_or(HTTPHeaderFields()),
                                                      part.subdata(headerEnd + 2 * lineEnd)));
    }
    return parts;
}

}  // namespace dulm
