#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "net/base/io_buffer.h"
#include "net/http/http_stream.h"
#include "net/runtime/timer.h"

namespace net {

class HttpResponseBodyDrainer;

/// Those that are at work. The session keeps them, and they end with it.
class ResponseBodyDrainers {
public:
    ResponseBodyDrainers();
    ~ResponseBodyDrainers();
    void AddResponseDrainer(std::unique_ptr<HttpResponseBodyDrainer> drainer);
    void RemoveResponseDrainer(HttpResponseBodyDrainer* drainer);  // which is destroyed
    size_t size() const { return drainers_.size(); }

private:
    std::vector<std::unique_ptr<HttpResponseBodyDrainer>> drainers_;
};

/// Reads what is left of a body that nobody wants, if it is little and comes soon, so that the connection can be used again. It decides
/// only that: nobody is told how it went. Lives on the network thread.
class HttpResponseBodyDrainer {
public:
    static void Start(std::unique_ptr<HttpStreamBase> stream, ResponseBodyDrainers& drainers);

private:
    HttpResponseBodyDrainer(std::unique_ptr<HttpStreamBase> stream, ResponseBodyDrainers& drainers);
    int ReadOn();
    std::optional<int> JudgeRead(int result);
    void OnReadComplete(int result);
    void CloseStream(int result) { stream_->Close(result < 0); }
    void Finish(int result);

    const std::unique_ptr<HttpStreamBase> stream_;
    ResponseBodyDrainers& drainers_;
    const std::shared_ptr<IOBuffer> read_buf_;
    int total_read_ = 0;
    OneShotTimer timer_;
};

}  // namespace net
