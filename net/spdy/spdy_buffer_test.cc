/*
 * Checks what buffers report to their callbacks, alone and in a queue, by comparing a log of
 * "used" and "dropped" lines. The log has to outlive the buffers, which write to it even while
 * they are destroyed.
 */
#include "net/spdy/spdy_buffer.h"

#include <gtest/gtest.h>

namespace net {
namespace {

/// A buffer that writes down what was consumed of it.
std::unique_ptr<SpdyBuffer> Buffer(std::string_view bytes, std::string* log) {
    auto buffer = std::make_unique<SpdyBuffer>(bytes);
    buffer->AddConsumeCallback([log](size_t size, SpdyBuffer::ConsumeSource source) {
        *log += (source == SpdyBuffer::CONSUME ? "used " : "dropped ") + std::to_string(size) + "\n";
    });
    return buffer;
}

TEST(SpdyBuffer, TellsWhatIsUsedAndWhatIsDropped) {
    std::string log;
    auto buffer = Buffer("abcdef", &log);
    buffer->Consume(2);
    EXPECT_EQ(buffer->GetRemaining(), "cdef");
    // Taken at offset 2 and kept beyond the buffer's end: its share of the frame keeps "cdef"
    // alive.
    const std::shared_ptr<IOBuffer> in_flight = buffer->GetIOBufferForRemainingData();
    buffer.reset();
    EXPECT_EQ(log, "used 2\ndropped 4\n");
    EXPECT_EQ(std::string_view(in_flight->data(), 4), "cdef");

    buffer = Buffer("ab", &log);
    buffer->Consume(2);
    log.clear();
    buffer.reset();
    EXPECT_EQ(log, "");
}

TEST(SpdyReadQueue, ReadsAcrossBuffers) {
    std::string log;
    SpdyReadQueue queue;
    for (const char* bytes : {"ab", "cde", "fg"}) queue.Enqueue(Buffer(bytes, &log));
    char out[10];
    EXPECT_EQ(std::string(out, queue.Dequeue(out, 4)), "abcd");
    // "ab" was read to its end and counts as dropped; of "cde" two bytes were taken, which count
    // as used.
    EXPECT_EQ(log, "dropped 2\nused 2\n");
    EXPECT_EQ(queue.GetTotalSize(), 3u);
    EXPECT_EQ(std::string(out, queue.Dequeue(out, 1)), "e");
    queue.Clear();
    // Reading "e" finishes the second buffer, 1 dropped, and Clear drops "fg", 2 more.
    EXPECT_EQ(log, "dropped 2\nused 2\ndropped 1\ndropped 2\n");
    EXPECT_TRUE(queue.IsEmpty() && queue.GetTotalSize() == 0);
    EXPECT_EQ(queue.Dequeue(out, 5), 0u);
}

}  // namespace
}  // namespace net
