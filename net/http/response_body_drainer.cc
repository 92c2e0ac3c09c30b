/*
 * Reads on through an unwanted response body and throws it away, up to 16384 bytes and five
 * seconds. If the first reads settle the matter without waiting, Start closes the stream and the
 * drainer dies there. Otherwise ResponseBodyDrainers owns it until a later read or the timer calls
 * Finish, which closes the stream first and then has the drainer destroyed.
 */
#include "net/http/response_body_drainer.h"

#include <algorithm>

namespace net {

static constexpr int kMostBytesToDrain = 16384;
static constexpr auto kLongestDrain = std::chrono::seconds(5);

ResponseBodyDrainers::ResponseBodyDrainers() = default;
ResponseBodyDrainers::~ResponseBodyDrainers() = default;

void ResponseBodyDrainers::AddResponseDrainer(std::unique_ptr<HttpResponseBodyDrainer> drainer) { drainers_.push_back(std::move(drainer)); }

void ResponseBodyDrainers::RemoveResponseDrainer(HttpResponseBodyDrainer* drainer) {
    const auto found = std::find_if(drainers_.begin(), drainers_.end(), [&](const auto& one) { return one.get() == drainer; });
    if (found == drainers_.end()) return;
    // Held until the function returns, so the drainer's destructor runs only after the vector has
    // closed the gap.
    const auto ended = std::move(*found);
    drainers_.erase(found);
}

void HttpResponseBodyDrainer::Start(std::unique_ptr<HttpStreamBase> stream, ResponseBodyDrainers& drainers) {
    std::unique_ptr<HttpResponseBodyDrainer> drainer(new HttpResponseBodyDrainer(std::move(stream), drainers));
    const int result = drainer->ReadOn();
    if (result != ERR_IO_PENDING) return drainer->CloseStream(result);
    drainer->timer_.Start(kLongestDrain, [drainer = drainer.get()] { drainer->Finish(ERR_TIMED_OUT); });
    // The timer and the pending read hold the bare address, which stays the same when the
    // unique_ptr moves.
    drainers.AddResponseDrainer(std::move(drainer));
}

HttpResponseBodyDrainer::HttpResponseBodyDrainer(std::unique_ptr<HttpStreamBase> stream, ResponseBodyDrainers& drainers)
    : stream_(std::move(stream)), drainers_(drainers), read_buf_(std::make_shared<IOBuffer>(size_t(kMostBytesToDrain))) {}

int HttpResponseBodyDrainer::ReadOn() {
    for (;;) {
        const int result =
            stream_->ReadResponseBody(read_buf_, kMostBytesToDrain - total_read_, [this](int later) { OnReadComplete(later); });
        if (result == ERR_IO_PENDING) return result;
        if (const auto end = JudgeRead(result)) return *end;
    }
}

// None: there is more to read.
std::optional<int> HttpResponseBodyDrainer::JudgeRead(int result) {
    if (result < 0) return result;
    total_read_ += result;
    if (stream_->IsResponseBodyComplete()) return OK;
    // Asked after completeness, so a body that ends exactly at byte 16384 still counts as drained.
    // Below the limit, the next read has room for at least one byte.
    if (total_read_ >= kMostBytesToDrain) return ERR_RESPONSE_BODY_TOO_BIG_TO_DRAIN;
    if (result == 0) return ERR_CONNECTION_CLOSED;
    return std::nullopt;
}

void HttpResponseBodyDrainer::OnReadComplete(int result) {
    const auto end = JudgeRead(result);
    const int outcome = end ? *end : ReadOn();
    if (outcome != ERR_IO_PENDING) Finish(outcome);
}

void HttpResponseBodyDrainer::Finish(int result) {
    CloseStream(result);
    drainers_.RemoveResponseDrainer(this);  // and this is gone
}

}  // namespace net
