#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace dulm {

/// Immutable bytes. Copies and slices share them, so both cost next to nothing. Where absent differs from empty, use
/// std::optional<Data>.
class Data {
public:
    Data() = default;
    explicit Data(std::string bytes);
    explicit Data(std::span<const uint8_t> bytes) : Data(std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size())) {}
    Data(const void* bytes, size_t size) : Data(std::string(static_cast<const char*>(bytes), size)) {}
    Data(const Data&) = default;
    Data& operator=(const Data&) = default;
    // What was moved from is empty.
    Data(Data&& other) noexcept : owner_(std::move(other.owner_)), view_(std::exchange(other.view_, {})) {}
    Data& operator=(Data&& other) noexcept {
        view_ = std::exchange(other.view_, {});
        owner_ = std::exchange(other.owner_, nullptr);
        return *this;
    }

    const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(view_.data()); }
    size_t size() const { return view_.size(); }
    bool empty() const { return view_.empty(); }
    uint8_t operator[](size_t index) const { return uint8_t(view_[index]); }
    const uint8_t* begin() const { return bytes(); }
    const uint8_t* end() const { return bytes() + size(); }
    std::string_view view() const { return view_; }
    std::string string() const { return std::string(view_); }

    /// Shares the bytes. What lies beyond the end is left out.
    Data subdata(size_t from, size_t count = std::string::npos) const;

    friend bool operator==(const Data& a, const Data& b) { return a.view_ == b.view_; }
    friend auto operator<=>(const Data& a, const Data& b) { return a.view_ <=> b.view_; }

private:
    std::shared_ptr<const std::string> owner_;
    std::string_view view_;
};

}  // namespace dulm

template <>
struct std::hash<dulm::Data> {
    size_t operator()(const dulm::Data& data) const { return std::hash<std::string_view>()(data.view()); }
};
