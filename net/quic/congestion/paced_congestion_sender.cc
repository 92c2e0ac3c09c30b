/*
 * Puts gaps between packets on top of the wrapped sender's own limits; both methods ask that
 * sender first. TimeUntilSend compares now with ideal_next_packet_send_time_ and notes in
 * was_last_send_delayed_ that it made a packet wait. OnPacketSent reads that note and moves the
 * ideal time on by the packet's transfer time. So TimeUntilSend is no mere query: its answer
 * changes how the next send is booked.
 */
#include "net/quic/congestion/paced_congestion_sender.h"

namespace net {

bool PacedCongestionSender::OnPacketSent(QuicTime sent_time, size_t bytes_in_flight, QuicSequenceNumber number, size_t bytes,
                                         bool has_retransmittable_data) {
    const bool in_flight = sender_->OnPacketSent(sent_time, bytes_in_flight, number, bytes, has_retransmittable_data);
    if (!has_retransmittable_data) return in_flight;
    if (bytes_in_flight == 0) burst_tokens_ = initial_packet_burst_;
    if (burst_tokens_ > 0) {
        --burst_tokens_;
        was_last_send_delayed_ = false;
        last_delayed_packet_sent_time_ = ideal_next_packet_send_time_ = {};
        return in_flight;
    }
    const QuicTimeDelta delay = PacingRate().TransferTime(bytes);
    if (!was_last_send_delayed_) {
        // The max keeps idle time from earning credit: with an ideal time of 90 ms, a send at 100
        // ms and a 5 ms transfer, the next is due at 105 ms, not 95 ms.
        ideal_next_packet_send_time_ = std::max(ideal_next_packet_send_time_, sent_time) + delay;
        return in_flight;
    }
    // Counts on from the old ideal time, so lateness stays as credit: due at 100 ms but sent at
    // 120 ms, with 5 ms a packet, the next is due at 105 ms and may go at once.
    ideal_next_packet_send_time_ = ideal_next_packet_send_time_ + delay;
    // A gap longer than one transfer since the last late packet means that the sender had too
    // little to send, and that ends the credit.
    const bool application_limited = !last_delayed_packet_sent_time_.IsNull() && last_delayed_packet_sent_time_ + delay < sent_time;
    const bool catches_up = sent_time >= ideal_next_packet_send_time_;
    was_last_send_delayed_ = catches_up && !application_limited;
    last_delayed_packet_sent_time_ = was_last_send_delayed_ ? sent_time : QuicTime();
    return in_flight;
}

QuicTimeDelta PacedCongestionSender::TimeUntilSend(QuicTime now, size_t bytes_in_flight, bool has_retransmittable_data) {
    const QuicTimeDelta time_until_send = sender_->TimeUntilSend(now, bytes_in_flight, has_retransmittable_data);
    if (bytes_in_flight == 0 || burst_tokens_ > 0 || time_until_send != QuicTimeDelta() || !has_retransmittable_data)
        return time_until_send;
    // A wait no longer than the alarm's granularity counts as none.
    if (now + alarm_granularity_ >= ideal_next_packet_send_time_) return {};
    was_last_send_delayed_ = true;
    return ideal_next_packet_send_time_ - now;
}

}  // namespace net
