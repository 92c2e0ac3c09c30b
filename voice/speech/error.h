#pragma once
#include <optional>

#include "platform/base/value.h"

namespace dulm {

inline constexpr const char* kPNTErrorDomain = "kPNTErrorDomain";

enum PNTErrorType : int32_t { PNTErrorTypeNoResult = 0, PNTErrorTypeNetwork = 1, PNTErrorTypeAudio = 2, PNTErrorTypeServer = 3 };

/// Every failure of the speech kit. A value like any error, and false when there is none; whoever takes it as a plain NSError keeps only
/// its domain and code.
class PNTError : public NSError {
public:
    PNTError() = default;
    PNTError(PNTErrorType type, int64_t code, std::optional<std::string> description, NSError underlyingError = {});

    static PNTError errorWithType(PNTErrorType type, std::optional<std::string> description = std::nullopt) {
        return {type, 0, std::move(description)};
    }
    // A failure of the network, around what lies below it.
    static PNTError errorWithNSError(const NSError& error);
    static PNTError errorWithNSError(const PNTError& error);

    PNTErrorType type() const { return type_; }
    const std::optional<std::string>& errorDescription() const { return errorDescription_; }
    const NSError& underlyingError() const { return underlyingError_; }
    std::string description() const;

    /// Whether HTTP might get through where the direct stream has failed so.
    bool mayBeTcpError() const;

private:
    PNTErrorType type_ = PNTErrorTypeNoResult;
    std::optional<std::string> errorDescription_;
    NSError underlyingError_;
};

}  // namespace dulm
