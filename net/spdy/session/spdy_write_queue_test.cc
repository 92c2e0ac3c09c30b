/*
 * Checks the order of writes by giving each producer a one-letter name and joining the names as
 * they are popped. The same six writes are queued afresh for each case, since reading the result
 * empties the queue. The last case pushes from inside a destructor.
 */
#include "net/spdy/session/spdy_write_queue.h"

#include <gtest/gtest.h>

#include "net/spdy/session/spdy_stream.h"
#include "net/spdy/session/testing/spdy_world.h"

namespace net {
namespace {

// Makes no frame: only its name and the moment of its death matter here.
struct NamedProducer : SpdyFrameProducer {
    explicit NamedProducer(std::string name, Closure when_dropped = nullptr)
        : name(std::move(name)), when_dropped(std::move(when_dropped)) {}
    ~NamedProducer() override {
        if (when_dropped) when_dropped();
    }
    std::unique_ptr<SpdyBuffer> ProduceFrame() override { return nullptr; }
    const std::string name;
    const Closure when_dropped;
};

std::string TakeAll(SpdyWriteQueue& queue) {
    std::string names;
    // The cast holds because each write in this test carries a NamedProducer.
    for (SpdyQueuedWrite write; queue.PopNext(write);) names += static_cast<NamedProducer&>(*write.producer).name;
    return names;
}

TEST(SpdyWriteQueue, TheMostUrgentAndThenTheOldestGoFirst) {
    SpdyWorld world;
    std::vector<std::unique_ptr<SpdyStream>> streams;
    // Id 0 stands for a stream that has not written a frame yet.
    for (const SpdyStreamId id : {0, 5, 7}) {
        streams.push_back(
            std::make_unique<SpdyStream>(SPDY_REQUEST_RESPONSE_STREAM, WeakPtr<SpdySession>(), QURL(), LOW, 0, 0, BoundNetLog()));
        streams.back()->set_stream_id(id);
    }
    SpdyWriteQueue queue;
    const auto fill = [&] {
        const auto push = [&](PriorityLevel priority, const char* name, WeakPtr<SpdyStream> stream = {}) {
            queue.Push(priority, {SpdyFrameType::DATA, std::make_unique<NamedProducer>(name), stream});
        };
        push(LOW, "a", streams[1]->GetWeakPtr());
        push(LOW, "b", streams[2]->GetWeakPtr());
        push(HIGHEST, "c");
        push(LOW, "d", streams[0]->GetWeakPtr());
        push(LOW, "e");
        push(LOW, "f", streams[1]->GetWeakPtr());
    };
    fill();
    EXPECT_EQ(TakeAll(queue), "cabdef");
    fill();
    queue.DropStreamWrites(*streams[1]);
    // Both "a" and "f" belong to streams[1], and go although "b", "d" and "e" lie between them.
    EXPECT_EQ(TakeAll(queue), "cbde");
    fill();
    queue.DropWritesAfterStreamId(5);
    // The limit itself is kept: "a" and "f" have id 5 and stay, "b" with 7 and "d" with 0 go, "c"
    // and "e" have no stream and stay.
    EXPECT_EQ(TakeAll(queue), "caef");

    // What is dropped may bring forth something new.
    queue.Push(LOW, {SpdyFrameType::DATA,
                     std::make_unique<NamedProducer>("old",
                                                     [&] {
                                                         queue.Push(LOW, {SpdyFrameType::DATA, std::make_unique<NamedProducer>("new"), {}});
                                                     }),
                     {}});
    // "old" dies as this call returns, after the queues were emptied, so "new" is not dropped with
    // it.
    queue.DropAll();
    EXPECT_EQ(TakeAll(queue), "new");
}

}  // namespace
}  // namespace net
