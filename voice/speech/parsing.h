#pragma once
#include "message_runtime/generated_message.h"

namespace dulm {

/// For bytes that come from the watch or the service: null when they are no such message.
template <class Message>
std::shared_ptr<Message> parsedOrNull(const Data& data, const PBExtensionRegistry& registry) {
    try {
        return parseFromData<Message>(data, &registry);
    } catch (const NSException&) { return nullptr; }
}

}  // namespace dulm
