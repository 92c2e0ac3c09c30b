#pragma once
#include "message_runtime/generated_message.h"

namespace dulm {

/// For bytes from outside: null when they are no such message.
template <PBMessageClass T>
std::shared_ptr<T> parsedOrNull(const Data& data) {
    try {
        return parseFromData<T>(data);
    } catch (const NSException&) { return nullptr; }
}

/// The same as without the error, which is never written.
template <PBMessageClass T>
std::shared_ptr<T> parseFromData(const Data& data, NSError&) {
    return parseFromData<T>(data);
}

}  // namespace dulm
