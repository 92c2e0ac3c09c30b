#pragma once
#include <functional>
#include <memory>

namespace dulm {

enum class TAGLoadFailure { NotAvailable = 1, IoError = 2, ServerError = 3 };

/// Hears how the reading of one version of a container goes, from the disk or from the network: the start, then one of the two ends.
template <class Message>
struct TAGLoadCallback {
    std::function<void()> startLoad;
    std::function<void(const std::shared_ptr<Message>&)> onSuccess;
    std::function<void(TAGLoadFailure)> onFailure;
};

}  // namespace dulm
