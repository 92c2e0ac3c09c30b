#include "platform/base/format.h"

#include <cstdio>
#include <cstdlib>

namespace dulm {

std::string describe(const Value& value) { return value.description(); }

std::string FormatArgument::asText() const {
    switch (kind_) {
        case Nothing:
            return "(null)";
        case Signed:
            return std::to_string(integer_);
        case Unsigned:
            return std::to_string(uint64_t(integer_));
        case Real:
            return Number(real_).description();
        case Text:
            return text_;
        case Object:
            break;
    }
    if (object_) return object_->description();
    char address[32];
    std::snprintf(address, sizeof address, "0x%llx", static_cast<unsigned long long>(integer_));
    return address;
}

int64_t FormatArgument::asSigned() const {
    return kind_ == Real ? Number(real_).int64() : kind_ == Text ? std::atoll(text_.c_str()) : integer_;
}
uint64_t FormatArgument::asUnsigned() const {
    const int64_t value = asSigned();
    return kind_ == Signed && !wide_ ? uint32_t(value) : uint64_t(value);
}
double FormatArgument::asReal() const {
    return kind_ == Real       ? real_
           : kind_ == Text     ? std::atof(text_.c_str())
           : kind_ == Unsigned ? double(uint64_t(integer_))
                               : double(integer_);
}

namespace {

template <class T>
std::string print(const std::string& specification, T value) {
    char small[64];
    const int size = std::snprintf(small, sizeof small, specification.c_str(), value);
    if (size < int(sizeof small)) return small;
    std::string large(size_t(size) + 1, '\0');
    std::snprintf(large.data(), large.size(), specification.c_str(), value);
    large.pop_back();
    return large;
}

constexpr int widest = 100000;  // a format from outside can't ask for memory without end

/// Walks through a pattern once.
class Formatter {
public:
    Formatter(std::string_view pattern, std::span<const FormatArgument> arguments) : pattern_(pattern), arguments_(arguments) {}

    std::string run() {
        while (at_ < pattern_.size()) {
            const size_t percent = std::min(pattern_.find('%', at_), pattern_.size());
            result_ += pattern_.substr(at_, percent - at_);
            at_ = percent;
            if (!isAtEnd()) convert();
        }
        return std::move(result_);
    }

private:
    /// From a "%" to the letter that ends it.
    void convert() {
        const size_t percent = at_++;
        if (isAtEnd() || pattern_[at_] == '%') {
            result_ += '%';
            ++at_;
            return;
        }
        const auto position = readPosition();
        std::string specification = "%";
        while (isAtOneOf("-+ #0'")) specification += pattern_[at_++];
        readSize(specification);
        if (isAtOneOf(".")) {
            specification += pattern_[at_++];
            readSize(specification);
        }
        while (isAtOneOf("hlqjztL")) ++at_;
        if (isAtEnd()) return;
        const char conversion = pattern_[at_++];
        const auto text = textFor(conversion, specification, argument(position ? *position : next_++));
        result_ += text ? *text : pattern_.substr(percent, at_ - percent);
    }

    bool isAtEnd() const { return at_ >= pattern_.size(); }
    bool isAtOneOf(std::string_view characters) const { return !isAtEnd() && characters.find(pattern_[at_]) != characters.npos; }

    int readNumber() {
        int number = 0;
        while (isAtOneOf("0123456789")) number = std::min(number * 10 + (pattern_[at_++] - '0'), widest);
        return number;
    }

    /// Of "%2$d": the second argument.
    std::optional<size_t> readPosition() {
        const size_t start = at_;
        if (const int number = readNumber(); number > 0 && isAtOneOf("$")) {
            ++at_;
            return size_t(number) - 1;
        }
        at_ = start;
        return std::nullopt;
    }

    /// A width or precision.
    void readSize(std::string& specification) {
        if (isAtOneOf("*")) {
            ++at_;
            specification += std::to_string(std::clamp<int64_t>(argument(next_++).asSigned(), -widest, widest));
        } else if (isAtOneOf("0123456789")) {
            specification += std::to_string(readNumber());
        }
    }

    const FormatArgument& argument(size_t index) const {
        static const FormatArgument missing(nullptr);
        return index < arguments_.size() ? arguments_[index] : missing;
    }

    /// None for a letter that means nothing.
    static std::optional<std::string> textFor(char conversion, const std::string& specification, const FormatArgument& argument) {
        switch (conversion) {
            case 'd':
            case 'i':
                return print(specification + "lld", static_cast<long long>(argument.asSigned()));
            case 'D':
            case 'u':
            case 'U':
                return print(specification + "llu", static_cast<unsigned long long>(argument.asUnsigned()));
            case 'x':
            case 'X':
            case 'o':
                return print(specification + "ll" + conversion, static_cast<unsigned long long>(argument.asUnsigned()));
            case 'f':
            case 'F':
            case 'e':
            case 'E':
            case 'g':
            case 'G':
            case 'a':
            case 'A':
                return print(specification + conversion, argument.asReal());
            case 'c':
            case 'C':
                return print(specification + "c", int(argument.asSigned()));
            case 'p':
                return print("%#llx", static_cast<unsigned long long>(argument.asSigned()));
            case '@':
            case 's':
            case 'S':
                return print(specification + "s", argument.asText().c_str());
            default:
                return std::nullopt;
        }
    }

    const std::string_view pattern_;
    const std::span<const FormatArgument> arguments_;
    size_t at_ = 0, next_ = 0;  // in the pattern; among the arguments
    std::string result_;
};

}  // namespace

std::string formatWith(std::string_view pattern, std::span<const FormatArgument> arguments) { return Formatter(pattern, arguments).run(); }

}  // namespace dulm
