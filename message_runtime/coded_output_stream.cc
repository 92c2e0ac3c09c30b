/*
 * Moves bytes on when the buffer is full; without a sink, a full buffer raises instead.
 */
#include "message_runtime/coded_output_stream.h"

#include "platform/base/result.h"

namespace dulm {

void PBCodedOutputStream::send(std::string_view bytes) {
    if (!bytes.empty() && sink_(bytes) != bytes.size()) throw NSException("WriteFailed", "");
}

void PBCodedOutputStream::empty() {
    if (!sink_) throw NSException("OutOfSpace", "");
    const std::string_view held(reinterpret_cast<char*>(begin_), position_ - begin_);
    position_ = begin_;
    send(held);
}

void PBCodedOutputStream::flush() {
    if (sink_) empty();
}

// With 96 of 4096 bytes free, 5000 bytes fill those 96 and the other 4904, too many for the
// buffer, go straight to the sink.
void PBCodedOutputStream::writeThrough(std::string_view bytes) {
    const size_t fits = end_ - position_;
    writeRaw(bytes.substr(0, fits));
    bytes.remove_prefix(fits);
    empty();
    if (bytes.size() > size_t(end_ - begin_))
        send(bytes);
    else
        writeRaw(bytes);
}

}  // namespace dulm
