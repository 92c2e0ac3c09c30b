#pragma once
#include "message_runtime/text_form.h"

namespace dulm {

/// `fromText<BFZConnect>("node_id: \"watch\"")`, in the form of text_form.h.
template <class M>
std::shared_ptr<M> fromText(std::string_view text) {
    auto message = make<M>();
    mergeTextForm(*message, text);
    return message;
}

}  // namespace dulm
