#include <gmock/gmock.h>

#include <gtest/gtest.h>
#include <cstring>

#include "net/base/host_port_pair.h"
#include "net/base/io_buffer.h"
#include "net/base/net_errors.h"
#include "net/base/upload_data_stream.h"

namespace net {

TEST(NetErrors, HaveNames) {
    EXPECT_EQ(FormatNetErrorName(OK), "net::OK");
    EXPECT_EQ(FormatNetErrorName(-101), "net::ERR_CONNECTION_RESET");
    for (int error : {-209, -128, 5, -900}) EXPECT_EQ(NetErrorShortName(error), "ERR_<unknown>");
    for (auto [error, of_certificate] :
         {std::pair(-214, false), std::pair(-213, true), std::pair(-200, true), std::pair(-199, false), std::pair(-150, true)})
        EXPECT_EQ(IsCertificateError(error), of_certificate) << error;
}

TEST(NetErrors, ComeFromTheSystem) {
    EXPECT_EQ(MapPosixErrorToNetError(EAGAIN), ERR_IO_PENDING);
    EXPECT_EQ(MapPosixErrorToNetError(ENOBUFS), ERR_OUT_OF_MEMORY);
    testing::internal::CaptureStderr();
    EXPECT_EQ(MapPosixErrorToNetError(EINPROGRESS), ERR_FAILED);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("mapped to net::ERR_FAILED"));
}

TEST(HostPortPair, ReadsAndWritesText) {
    EXPECT_EQ(HostPortPair::Parse(" host : 80 "), (HostPortPair{"host", 80}));
    EXPECT_EQ(HostPortPair::Parse(":80"), (HostPortPair{"", 80}));
    for (const char* text : {"host", "host:", "host:65536", "host:-1", "a:b:80", "[::1]:80"})
        EXPECT_EQ(HostPortPair::Parse(text), HostPortPair()) << text;
    EXPECT_EQ((HostPortPair{"::1", 443}).Text(), "[::1]:443");
}

TEST(IOBuffer, MovesThroughItsBytes) {
    const auto text = std::make_shared<StringIOBuffer>("abcdef");
    ConsumableIOBuffer rest(text, text->size());
    rest.Consume(4);
    EXPECT_EQ(std::string(rest.data(), rest.BytesRemaining()), "ef");
    EXPECT_DEATH(rest.Consume(3), "consumed <= size_");

    ResizableIOBuffer grown;
    grown.SetCapacity(4);
    std::memcpy(grown.data(), "wxyz", 4);
    grown.SetOffset(4);
    grown.SetCapacity(8);
    EXPECT_EQ(grown.RemainingCapacity(), 4);
    grown.SetCapacity(2);
    EXPECT_EQ(grown.offset(), 2);
    EXPECT_EQ(std::string(grown.StartOfBuffer(), 2), "wx");

    PickleBackedIOBuffer record;
    record.pickle().WriteInt(7);
    record.Finish();
    EXPECT_EQ(std::string(record.data(), 8), std::string("\4\0\0\0\7\0\0\0", 8));
}

/// Gives two bytes a read, at once or later.
struct Body : UploadDataStream {
    Body(bool chunked, uint64_t size, bool later) : UploadDataStream(chunked, 1), size(size), later(later) {}
    int DoInitialize() override {
        SetTotalSize(size);
        return later ? ERR_IO_PENDING : OK;
    }
    int DoRead(std::shared_ptr<IOBuffer>, int) override { return later ? ERR_IO_PENDING : 2; }
    void DoReset() override { ++resets; }
    using UploadDataStream::FinishInitialization;
    using UploadDataStream::FinishRead;
    uint64_t size;
    bool later;
    int resets = 0;
};

TEST(UploadDataStream, EndsWithItsLastByte) {
    Body body(false, 4, false);
    EXPECT_EQ(body.Initialize({}), OK);
    EXPECT_EQ(body.ReadBody(nullptr, 9, {}), 2);
    EXPECT_FALSE(body.IsAtEnd());
    EXPECT_EQ(body.ReadBody(nullptr, 9, {}), 2);
    EXPECT_TRUE(body.IsAtEnd());
    EXPECT_EQ(body.ReadBody(nullptr, 9, {}), 0);
    EXPECT_EQ(body.Initialize({}), OK);  // for a second try
    EXPECT_EQ(body.Position(), 0u);

    Body empty(false, 0, false), chunked(true, 0, false);
    empty.Initialize({}), chunked.Initialize({});
    EXPECT_TRUE(empty.IsAtEnd());
    EXPECT_FALSE(chunked.IsAtEnd());
}

TEST(UploadDataStream, CallsBackOnce) {
    Body body(false, 4, true);
    std::vector<int> results;
    const auto note = [&](int result) { results.push_back(result); };
    EXPECT_EQ(body.Initialize(note), ERR_IO_PENDING);
    body.FinishInitialization(OK);
    EXPECT_EQ(body.ReadBody(nullptr, 9, note), ERR_IO_PENDING);
    body.FinishRead(4);
    EXPECT_TRUE(body.IsAtEnd());
    EXPECT_EQ(body.Initialize(note), ERR_IO_PENDING);
    body.Reset();
    body.FinishInitialization(ERR_FAILED);
    EXPECT_EQ(results, (std::vector<int>{OK, 4}));
}

}  // namespace net
