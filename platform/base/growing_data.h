#pragma once
#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/base/data.h"

namespace dulm {

/// Bytes that arrive in pieces. What is there so far can be handed out at any time without a copy, and stays as it is while more comes.
class GrowingData {
public:
    GrowingData() = default;
    GrowingData(GrowingData&& other) : room_(std::move(other.room_)), size_(std::exchange(other.size_, 0)) {}
    GrowingData& operator=(GrowingData&& other) {
        room_ = std::move(other.room_);
        size_ = std::exchange(other.size_, 0);
        return *this;
    }

    void append(std::string_view bytes) {
        if (bytes.empty()) return;
        if (size_ + bytes.size() > room_.size()) {
            std::string larger(data().view());
            larger.resize(std::max(size_ + bytes.size(), size_ + size_ / 2));
            room_ = Data(std::move(larger));
        }
        std::memcpy(const_cast<uint8_t*>(room_.bytes()) + size_, bytes.data(), bytes.size());  // nobody has been shown this part
        size_ += bytes.size();
    }
    Data data() const { return room_.subdata(0, size_); }

private:
    Data room_;
    size_t size_ = 0;
};

}  // namespace dulm
