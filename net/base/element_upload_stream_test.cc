#include "net/base/element_upload_stream.h"

#include <gtest/gtest.h>

namespace net {
namespace {

/// Four bytes long. The test answers for it.
struct SlowReader : UploadElementReader {
    int Initialize(CompletionCallback c) override {
        callback = std::move(c);
        return ERR_IO_PENDING;
    }
    uint64_t ContentLength() const override { return 4; }
    uint64_t BytesRemaining() const override { return remaining; }
    bool IsInMemory() const override { return false; }
    int Read(std::shared_ptr<IOBuffer> b, int, CompletionCallback c) override {
        buffer = std::move(b);
        return Initialize(std::move(c));
    }
    void Answer(int result) { std::exchange(callback, nullptr)(result); }
    void Give(std::string_view bytes) {
        remaining -= bytes.copy(buffer->data(), bytes.size());
        Answer(int(bytes.size()));
    }

    uint64_t remaining = 4;
    std::shared_ptr<IOBuffer> buffer;
    CompletionCallback callback;
};

struct Upload {
    Upload() {
        ElementUploadStream::Readers readers;
        readers.push_back(std::make_unique<OwnedBytesReader>("<"));
        readers.emplace_back(slow = new SlowReader);
        for (const char* bytes : {"", ">>>"}) readers.push_back(std::make_unique<OwnedBytesReader>(bytes));
        stream.emplace(std::move(readers), 0);
        EXPECT_EQ(stream->Initialize(note), ERR_IO_PENDING);
    }
    int Read() { return stream->ReadBody(buffer, 6, note); }

    SlowReader* slow;
    std::optional<ElementUploadStream> stream;
    const std::shared_ptr<IOBuffer> buffer = std::make_shared<IOBuffer>(6);
    std::vector<int> results;
    const CompletionCallback note = [this](int result) { results.push_back(result); };
};

TEST(ElementUploadStream, FillsEachBufferFromItsParts) {
    Upload upload;
    upload.slow->Answer(OK);
    EXPECT_EQ(upload.stream->TotalSize(), 8u);
    EXPECT_FALSE(upload.stream->IsBodyInMemory());
    EXPECT_EQ(upload.Read(), ERR_IO_PENDING);
    upload.slow->Give("ab");
    upload.slow->Give("cd");
    EXPECT_EQ(upload.results, (std::vector<int>{OK, 6}));
    EXPECT_EQ(std::string(upload.buffer->data(), 6), "<abcd>");
    EXPECT_EQ(upload.Read(), 2);
    EXPECT_TRUE(upload.stream->IsAtEnd());
}

TEST(ElementUploadStream, FailsWithAPartThatFailsOrEndsEarly) {
    const std::tuple<int, uint64_t, int> cases[] = {
        {ERR_ACCESS_DENIED, 2, ERR_ACCESS_DENIED}, {0, 2, ERR_UPLOAD_FILE_CHANGED}, {1, 0, ERR_UPLOAD_FILE_CHANGED}};
    for (const auto& [answer, remaining, error] : cases) {
        Upload upload;
        upload.slow->Answer(OK);
        upload.Read();
        upload.slow->Give("ab");
        upload.slow->remaining = remaining;
        upload.slow->Answer(answer);
        EXPECT_EQ(upload.Read(), error);
        EXPECT_FALSE(upload.stream->IsAtEnd());
    }
    Upload upload;
    upload.slow->Answer(ERR_FILE_NOT_FOUND);
    EXPECT_EQ(upload.results, std::vector<int>{ERR_FILE_NOT_FOUND});
}

TEST(ElementUploadStream, IgnoresAnAnswerAfterAReset) {
    Upload upload;
    upload.slow->Answer(OK);
    upload.Read();
    upload.stream->Reset();
    upload.slow->Give("abcd");
    EXPECT_EQ(upload.stream->Position(), 0u);
    EXPECT_EQ(upload.results, std::vector<int>{OK});
}

}  // namespace
}  // namespace net
