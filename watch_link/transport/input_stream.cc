/*
 * Turns a stream of payloads into frames: a payload of exactly four bytes announces a length, the
 * next ones are gathered until that many bytes are there, and the frame goes to the wire protocol.
 */
#include "watch_link/transport/input_stream.h"

#include "foundation/logging/log.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t lengthSize = 4;
constexpr size_t largestFrame = 1 << 16;  // a piece of a message has little more than a thousand bytes

void BXRBTLEInputStream::handleIncomingData(const Data& payload) {
    buffer_ += payload.view();
    if (!payloadSize_) {
        if (buffer_.size() != lengthSize) {
            logError("**** We were supposed to read %lu bytes but %lu were available ****", lengthSize, buffer_.size());
            buffer_.clear();
            return;
        }
        size_t size = 0;
        // Highest byte first, so 00 00 01 02 gives 258. Without the cast, a negative `char` would
        // set all the higher bits.
        for (char byte : buffer_) size = size << 8 | uint8_t(byte);
        buffer_.clear();
        if (size > largestFrame) {
            logError("The watch announced a frame of %zu bytes; asking it to open the link anew #ble", size);
            return BXRWearableService::sharedInstance().requestReconnection();
        }
        payloadSize_ = size;
    }
    // A length of zero passes at once and delivers an empty frame.
    if (buffer_.size() < *payloadSize_) return;
    const Data body(buffer_.substr(0, *payloadSize_));
    buffer_.erase(0, *payloadSize_);
    // Reset before the frame is handed on, so the receiver finds the stream already waiting for a
    // length.
    payloadSize_.reset();
    if (auto wireProtocol = wireProtocol_.lock()) wireProtocol->didReceiveFullPayload(body);
}

}  // namespace dulm
