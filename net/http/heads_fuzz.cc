// The head of a response from a stranger, in pieces: it ends where it ends as a whole, and what was understood of it survives being
// rewritten and stored.
#include <cstdlib>

#include "net/http/http_response_headers.h"
#include "net/http/http_text.h"

using namespace net;

// Unlike assert, this also stops the run in builds with NDEBUG.
static void Require(bool holds) {
    if (!holds) std::abort();
}

// Searches growing prefixes, each time from two bytes before the new piece, since an end may lie
// across the cut. Pieces of 4 give 4 bytes searched from 0, then 8 from 2, then 12 from 6.
static size_t EndFoundInPieces(std::string_view bytes, size_t piece) {
    for (size_t known = 0; known < bytes.size(); known += piece) {
        const size_t end = FindHeaderBlockEnd(bytes.substr(0, known + piece), known - std::min<size_t>(known, 2));
        if (end != kNotFound) return end;
    }
    return kNotFound;
}

static std::string Lines(const HttpResponseHeaders& headers) {
    std::string lines(headers.StatusLine()), name, value;
    // NextHeaderLine moves i on by itself, so the loop has no step of its own.
    for (size_t i = 0; headers.NextHeaderLine(i, name, value);) lines += "\n" + name + ":" + value;
    return lines;
}

static std::string StoredLines(const HttpResponseHeaders& headers, int32_t options) {
    Pickle pickle;
    headers.SaveToPickle(pickle, options);
    PickleReader reader(pickle);
    std::shared_ptr<HttpResponseHeaders> read;
    Require(HttpResponseHeaders::LoadFromPickle(reader, read));
    return Lines(*read);
}

// Most answers are dropped, as it is enough that the questions return. Only a content range that
// was accepted and the content length, at least -1, have to keep their bounds.
static void AskEverything(const HttpResponseHeaders& headers) {
    int64_t first, last, length;
    MediaType type;
    std::string text;
    const Time now = Time::UnixEpoch();
    if (headers.ParseContentRange(first, last, length)) Require(0 <= first && first <= last && last < length);
    Require(headers.ContentLengthValue() >= -1);
    headers.ValidationNeeded(now, now, now);
    headers.ValidatorsAreStrong();
    headers.KeepsConnectionAlive();
    for (size_t i = 0; headers.NextHeaderValue(i, "content-type", text);) ParseMediaType(text, type);
    headers.DescribeForNetLog(NetLogDetailLevel::Default());
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(bytes + 1), size - 1);
    // The first byte sets the piece size, from 1 to 16, and isn't part of the head.
    Require(EndFoundInPieces(input, 1 + bytes[0] % 16) == FindHeaderBlockEnd(input));

    HttpResponseHeaders headers(NormalizeHeaderBlock(input));
    AskEverything(headers);
    const std::string lines = Lines(headers);
    Require(StoredLines(headers, HttpResponseHeaders::kPersistRaw) == lines);
    Require(StoredLines(headers, HttpResponseHeaders::kPersistAll) == lines);
    headers.AppendHeaderLine("X-Last: a, b");
    // The comma must not split the appended value into two lines.
    Require(Lines(headers) == lines + "\nX-Last:a, b");
    headers.DropHeader("x-last");
    Require(!headers.HasHeaderNamed("X-Last"));
    // The headers are merged with themselves, so the source is also what is being changed.
    headers.MergeValidationResponse(headers);
    return 0;
}
