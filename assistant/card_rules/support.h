#pragma once
#include "message_runtime/generated_message.h"
#include "platform/base/format.h"
#include "platform/text/strings_table.h"

namespace dulm {

// What the rules of all cards share.

/// A text of the table "Vey" under its key, and what stands in where the table has none.
struct VeyText {
    std::string_view key, english = {};

    template <class... A>
    std::string operator()(const A&... arguments) const {
        return format(localizedStringForKey(key, english, "Vey"), arguments...);
    }
};

/// A server can name a time that no calendar reckons with.
inline Date dateOfSeconds(int64_t secondsSince1970) {
    return std::clamp(Date::since1970(double(secondsSince1970)), Date::distantPast(), Date::distantFuture());
}

/// Null when none matches.
template <class M, class Test>
std::shared_ptr<M> firstMessageWhere(const PBArrayOf<std::shared_ptr<M>>& messages, Test matches) {
    for (auto&& message : messages)
        if (matches(*message)) return message;
    return nullptr;
}

/// Shares nothing with the original.
template <class M>
std::shared_ptr<M> deepCopyOf(const M& message) {
    return parseFromData<M>(message.data());
}

}  // namespace dulm
